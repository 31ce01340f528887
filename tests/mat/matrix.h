// Small byte matrices for tests, and what is in them.
#pragma once

#include <algorithm>
#include <vector>

#include "mat/image_mat.h"

namespace tov::test {

using Bytes = std::vector<uint8_t>;

inline ImageMat matrix(int rows, const Bytes& values, uint32_t type = kU8) {
    ImageMat m;
    matCreate(m, rows, static_cast<int>(values.size()) / rows / matElementSize(type), type);
    std::copy(values.begin(), values.end(), m.data);
    return m;
}

inline Bytes bytes(const ImageMat& m) { return {m.data, m.data + m.rows * m.step}; }

}  // namespace tov::test
