#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tov {

using MD5Digest = std::array<uint8_t, 16>;

/// The MD5 digest, for checksums; it protects nothing.
MD5Digest md5(const uint8_t* data, size_t length);

}  // namespace tov
