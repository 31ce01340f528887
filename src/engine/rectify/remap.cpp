#include "engine/rectify/remap.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr uint8_t dark(uint8_t) { return 0; }
constexpr ChromaPair dark(ChromaPair) { return {128, 128}; }

/// A pixel that may lie beyond the edges, where the plane is mirrored or dark.
template <class T>
T pixelAt(Plane<const T> src, int x, int y, bool mirrored) {
    if (x >= 0 && y >= 0 && x < src.width && y < src.height) return src.at(x, y);
    if (!mirrored) return dark(T{});
    return src.at(borderInterpolate(x, src.width, kBorderReflect101),
                  borderInterpolate(y, src.height, kBorderReflect101));
}

/// Far beyond any frame, and safe to add to.
int whole(float position) {
    constexpr float far = 1 << 28;
    position = position == position ? position : 0;
    position = position > -far ? position : -far;
    return static_cast<int>(position < far ? position : far);
}

constexpr int kChunk = 256;

/// Some positions of a map row and what the frame shows there. Fetching it first leaves the arithmetic to
/// loops without scattered reads, which run in vectors.
template <class Two>
struct Chunk {
    const float *x, *y;
    int count;
    int32_t column[kChunk], row[kChunk];
    Two upper[kChunk], lower[kChunk];  ///< two neighbouring pixels as one number, the left one lowest

    /// `shift` is 1 for planes of half the size that the positions refer to.
    template <class T>
    void fetch(Plane<const T> src, int shift, bool mirrored) {
        static_assert(sizeof(Two) == 2 * sizeof(T));
        for (int i = 0; i < count; ++i) {
            column[i] = whole(x[i]) >> shift;
            row[i] = whole(y[i]) >> shift;
        }
        const auto right = static_cast<uint32_t>(src.width - 1),
                   bottom = static_cast<uint32_t>(src.height - 1);
        uint32_t outside = 0;
        for (int i = 0; i < count; ++i)
            outside |=
                (static_cast<uint32_t>(column[i]) >= right) | (static_cast<uint32_t>(row[i]) >= bottom);
        if (!outside) {  // as nearly everywhere: a loop that asks nothing
            for (int i = 0; i < count; ++i) fetchInside(src, i);
            return;
        }
        for (int i = 0; i < count; ++i) {
            if (static_cast<uint32_t>(column[i]) >= right || static_cast<uint32_t>(row[i]) >= bottom) {
                upper[i] = pair(src, column[i], row[i], mirrored);
                lower[i] = pair(src, column[i], row[i] + 1, mirrored);
            } else {
                fetchInside(src, i);
            }
        }
    }

  private:
    template <class T>
    void fetchInside(Plane<const T> src, int i) {
        const auto* const p = reinterpret_cast<const uint8_t*>(src.row(row[i]) + column[i]);
        std::memcpy(&upper[i], p, sizeof(Two));
        std::memcpy(&lower[i], p + src.pitch, sizeof(Two));
    }

    template <class T>
    static Two pair(Plane<const T> src, int x, int y, bool mirrored) {
        const T two[] = {pixelAt(src, x, y, mirrored), pixelAt(src, x + 1, y, mirrored)};
        Two together;
        std::memcpy(&together, two, sizeof together);
        return together;
    }
};

void writeMeans(const Chunk<uint16_t>& c, uint8_t* __restrict out) {
    for (int i = 0; i < c.count; ++i) {
        const int sum = (c.upper[i] & 255) + (c.upper[i] >> 8) + (c.lower[i] & 255) + (c.lower[i] >> 8);
        out[i] = static_cast<uint8_t>((sum + 2) >> 2);
    }
}

/// The weight of the left or upper neighbour in 1/1024. Whole positions are cut towards 0, so just outside it
/// is above 1: the edge goes on as it comes.
int weightOf(int32_t whole, float position) {
    const float weight = (static_cast<float>(whole + 1) - position) * 1024;
    return static_cast<int>(weight > 0 ? std::min(weight, 2048.0f) : 0.0f);
}

void writeBlends(const Chunk<uint16_t>& c, uint8_t* __restrict out) {
    for (int i = 0; i < c.count; ++i) {
        const int across = weightOf(c.column[i], c.x[i]), down = weightOf(c.row[i], c.y[i]);
        const int upper = across * (c.upper[i] & 255) + (1024 - across) * (c.upper[i] >> 8);
        const int lower = across * (c.lower[i] & 255) + (1024 - across) * (c.lower[i] >> 8);
        out[i] = clampU8((upper * down + lower * (1024 - down) + (1 << 19)) >> 20);
    }
}

void writePairMeans(const Chunk<uint32_t>& c, ChromaPair* __restrict out) {
    for (int i = 0; i < c.count; ++i) {
        // Both sums side by side: ten bits are enough for each.
        constexpr uint32_t kFirst = 0x00ff00ff;
        const uint32_t a = c.upper[i], b = c.lower[i];
        const uint32_t v = (a & kFirst) + (b & kFirst), u = (a >> 8 & kFirst) + (b >> 8 & kFirst);
        out[i] = {static_cast<uint8_t>(((v >> 16) + (v & 0xffff) + 2) >> 2),
                  static_cast<uint8_t>(((u >> 16) + (u & 0xffff) + 2) >> 2)};
    }
}

/// Calls write(chunk, where it goes) for every row's valid columns, and clears the others.
template <class Two, class T, class Write>
void forChunks(QcvParallelPool* pool, Plane<const T> src, int shift, Plane<T> dst, const FrameMap& map,
               Write write) {
    forBands(pool, dst.height, fineBands(dst.height), [&](int first, int end, int) {
        Chunk<Two> chunk;
        for (int y = first; y < end; ++y) {
            const Range columns = map.columns(y);
            std::fill(dst.row(y), dst.row(y) + columns.begin, T{});
            for (int x = columns.begin; x < columns.end; x += kChunk) {
                chunk.x = map.x.row(y) + x;
                chunk.y = map.y.row(y) + x;
                chunk.count = std::min(columns.end - x, kChunk);
                chunk.fetch(src, shift, !map.spans);
                write(chunk, dst.row(y) + x);
            }
            std::fill(dst.row(y) + columns.end, dst.row(y) + dst.width, T{});
        }
    });
}

}  // namespace

template <LumaSampling how>
void remapLuma(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, const FrameMap& map) {
    forChunks<uint16_t>(pool, src, 0, dst, map, how == LumaSampling::mean ? writeMeans : writeBlends);
}
template void remapLuma<LumaSampling::mean>(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>,
                                            const FrameMap&);
template void remapLuma<LumaSampling::bilinear>(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>,
                                                const FrameMap&);

void remapChromaFullSpansMT(QcvParallelPool* pool, Plane<const ChromaPair> src, Plane<ChromaPair> dst,
                            const FrameMap& map) {
    forChunks<uint32_t>(pool, src, 1, dst, map, writePairMeans);
}

int mapValueRange(const FrameMap& map, int width, int height) {
    const int right = map.x.width - 1, bottom = map.x.height - 1;
    // A map with spans may be far larger than the frame that it shows.
    float minX = 0, minY = 0, maxX = map.spans ? 0 : static_cast<float>(right - 1),
          maxY = map.spans ? 0 : static_cast<float>(bottom - 1);
    const auto look = [&](int x, int y) {
        const float u = map.x.at(x, y), v = map.y.at(x, y);
        minX = std::min(minX, u), maxX = std::max(maxX, u);
        minY = std::min(minY, v), maxY = std::max(maxY, v);
    };
    for (int y = 0; y <= bottom; ++y) {
        const Range columns = map.columns(y);
        if (!columns.empty()) look(columns.begin, y), look(columns.end - 1, y);
    }
    for (const int y : {0, bottom}) {
        const Range columns = map.columns(y);
        for (int x = columns.begin; x < columns.end; ++x) look(x, y);
    }
    return std::max({0, whole(std::ceil(maxX)) + 2 - width, -whole(std::floor(minX)),
                     -whole(std::floor(minY)), whole(std::ceil(maxY)) + 2 - height});
}

Status checkReach(const FrameMap& map, int width, int height) {
    return mapValueRange(map, width, height) > std::max(width, height) / 2 ? Status::outOfRange : Status::ok;
}

}  // namespace tov
