#include "engine/postproc/smooth.h"

#include <algorithm>

#include "base/buf.h"
#include "engine/postproc/mirror.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

void boxMeanRow(const uint8_t* above, const uint8_t* at, const uint8_t* below, int width, uint16_t* sums,
                uint8_t* out) {
    uint16_t* const column = sums + 1;
    for (int x = 0; x < width; ++x) column[x] = static_cast<uint16_t>(above[x] + at[x] + below[x]);
    column[-1] = column[mirrored(-1, width)];
    column[width] = column[mirrored(width, width)];
    for (int x = 0; x < width; ++x) {
        // 7282 / 65536 is just above 1 / 9, and exact for sums of nine bytes.
        const auto sum = static_cast<uint16_t>(column[x - 1] + column[x] + column[x + 1] + 4);
        out[x] = static_cast<uint8_t>(sum * 7282u >> 16);
    }
}

/// `column` holds the five rows' weighted sums, at most 16 x 255.
template <int kChannels>
void halveRow(const uint16_t* column, int srcWidth, uint8_t* out, int dstWidth) {
    const auto at = [&](int x, int c) { return column[x * kChannels + c]; };
    const auto edge = [&](int x) {
        const int last = 2 * x + 2 < srcWidth ? srcWidth - 1 : std::min(std::max(2 * x, 1), srcWidth - 1);
        const auto inside = [&](int i) { return std::clamp(i, 0, last); };
        for (int c = 0; c < kChannels; ++c) {
            const int sum = at(inside(2 * x - 2), c) + at(inside(2 * x + 2), c) +
                            4 * (at(inside(2 * x - 1), c) + at(inside(2 * x + 1), c)) +
                            6 * at(inside(2 * x), c);
            out[x * kChannels + c] = static_cast<uint8_t>((sum + 128) >> 8);
        }
    };
    const int inner = std::min((srcWidth - 1) / 2, dstWidth);  // the first column whose window doesn't fit
    for (int x = 1; x < inner; ++x) {
        for (int c = 0; c < kChannels; ++c) {
            const int sum = at(2 * x - 2, c) + at(2 * x + 2, c) + 4 * (at(2 * x - 1, c) + at(2 * x + 1, c)) +
                            6 * at(2 * x, c);
            out[x * kChannels + c] = static_cast<uint8_t>((sum + 128) >> 8);
        }
    }
    edge(0);
    for (int x = std::max(inner, 1); x < dstWidth; ++x) edge(x);
}

}  // namespace

Status boxMean3x3MT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst) {
    const BandRule rule = bands(8);
    const int64_t perBand = int64_t{src.width} + 2;
    const Buf<uint16_t> scratch = Buf<uint16_t>::alloc(rule.count * perBand);
    if (!scratch) return Status::noMemory;
    forBands(pool, src.height, rule, [&](int first, int end, int band) {
        for (int y = first; y < end; ++y) {
            boxMeanRow(src.row(mirrored(y - 1, src.height)), src.row(y), src.row(mirrored(y + 1, src.height)),
                       src.width, scratch.data() + band * perBand, dst.row(y));
        }
    });
    return Status::ok;
}

Status pyrDownMT(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int channels) {
    if (channels != 1 && channels != 3) return Status::unsupported;
    const BandRule rule = bands(8);
    const Buf<uint16_t> scratch = Buf<uint16_t>::alloc(rule.count * int64_t{src.width});
    if (!scratch) return Status::noMemory;
    forBands(pool, dst.height, rule, [&](int first, int end, int band) {
        uint16_t* const column = scratch.data() + int64_t{band} * src.width;
        for (int y = first; y < end; ++y) {
            const auto row = [&](int i) { return src.row(std::clamp(2 * y + i, 0, src.height - 1)); };
            const uint8_t *a = row(-2), *b = row(-1), *c = row(0), *d = row(1), *e = row(2);
            for (int x = 0; x < src.width; ++x) {
                column[x] = static_cast<uint16_t>(a[x] + e[x] + 4 * (b[x] + d[x]) + 6 * c[x]);
            }
            if (channels == 1) {
                halveRow<1>(column, src.width, dst.row(y), dst.width);
            } else {
                halveRow<3>(column, src.width / 3, dst.row(y), dst.width / 3);
            }
        }
    });
    return Status::ok;
}

}  // namespace tov
