// The Blowfish block cipher.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tov {

/// Eight bytes, the most significant first in both halves.
struct SBlock {
    uint32_t left = 0, right = 0;
    bool operator==(const SBlock&) const = default;
};

class MyBlowFish {
  public:
    /// Chains begin with a block of zeros.
    enum class Mode { ecb, cbc, cfb };

    /// Only the first 56 bytes count; at least one is needed.
    MyBlowFish(const uint8_t* key, size_t length) { SetKey(key, length); }
    void SetKey(const uint8_t* key, size_t length);

    SBlock Encrypt(SBlock block) const;
    SBlock Decrypt(SBlock block) const;

    /// `out` may be `in`. False, with nothing written, when the length isn't a multiple of 8.
    bool Encrypt(const uint8_t* in, uint8_t* out, size_t length, Mode mode = Mode::ecb) const;
    bool Decrypt(const uint8_t* in, uint8_t* out, size_t length, Mode mode = Mode::ecb) const;

  private:
    uint32_t mix(uint32_t x) const;

    std::array<uint32_t, 18> p_;
    std::array<std::array<uint32_t, 256>, 4> s_;
};

}  // namespace tov
