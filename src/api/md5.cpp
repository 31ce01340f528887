/*
 * Computes the MD5 digest of a buffer held in memory. md5 feeds the data in blocks of 64 bytes to
 * MD5Transform, then does the same with a padded tail. Each block starts from the state that the
 * one before it left, so their order matters.
 */
#include "api/md5.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace tov {
namespace {

static_assert(std::endian::native == std::endian::little, "words are copied as they lie in memory");

using State = std::array<uint32_t, 4>;

/// 2^32 |sin(i + 1)| rounded down.
const std::array<uint32_t, 64>& sines() {
    // Filled once, on first use, which C++ makes safe across threads. Entry 0 is sin(1) * 2^32, or
    // 0xd76aa478.
    static const auto table = [] {
        std::array<uint32_t, 64> t;
        for (size_t i = 0; i < t.size(); ++i)
            t[i] = static_cast<uint32_t>(std::fabs(std::sin(static_cast<double>(i + 1))) * 0x1p32);
        return t;
    }();
    return table;
}

void MD5Transform(const uint8_t* data, State& state) {
    // A row for each 16 steps; within a row the four turns repeat.
    constexpr int turns[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
    uint32_t words[16];
    std::memcpy(words, data, sizeof words);
    auto [a, b, c, d] = state;
    for (uint32_t i = 0; i < 64; ++i) {
        uint32_t mixed, word;
        switch (i / 16) {
            case 0:
                mixed = (b & c) | (~b & d), word = i;
                break;
            case 1:
                // `word` may pass 15 and is reduced where it is used: step 16 gives 81, so word 1.
                mixed = (b & d) | (c & ~d), word = 5 * i + 1;
                break;
            case 2:
                mixed = b ^ c ^ d, word = 3 * i + 5;
                break;
            default:
                mixed = c ^ (b | ~d), word = 7 * i;
                break;
        }
        const uint32_t turned = std::rotl(a + mixed + sines()[i] + words[word % 16], turns[i / 16][i % 4]);
        // The order matters: each variable is passed on before it is overwritten.
        a = d, d = c, c = b, b += turned;
    }
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
}

}  // namespace

MD5Digest md5(const uint8_t* data, size_t length) {
    State state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    size_t left = length;
    for (; left >= 64; left -= 64, data += 64) MD5Transform(data, state);

    // What is left, a one bit, zeros, and the number of bits at the end of a block.
    uint8_t last[128] = {};
    std::memcpy(last, data, left);
    last[left] = 0x80;
    // The one bit takes a byte and the length eight, so 55 bytes still fit in one block (55 + 1 +
    // 8 = 64) and 56 need a second.
    const size_t size = left < 56 ? 64 : 128;
    const uint64_t bits = uint64_t{length} * 8;
    std::memcpy(last + size - 8, &bits, 8);
    for (size_t at = 0; at < size; at += 64) MD5Transform(last + at, state);
    return std::bit_cast<MD5Digest>(state);
}

}  // namespace tov
