// What the fuzzers make out of their bytes: images and depth blobs.
#pragma once

#include <fuzzer/FuzzedDataProvider.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "engine/disparity_blob.h"
#include "tovalin/toolkit/engine.h"
#include "tovalin/types.h"

namespace tov {

using Input = FuzzedDataProvider;

/// How a 4:2:0 or 4:2:2 image of odd sides ends.
enum class Chroma {
    cut,    ///< without samples for the last row and column
    whole,  ///< with them
    pitch0  ///< cut, and all planes share the first one's pitch; separate U and V planes have half of it
};

/// An image whose planes lie in a block each, which ends with the last byte that belongs to the image: the
/// sanitizer sees every access beyond.
class Picture {
  public:
    /// Sides up to `most`; now and then a plane is missing, or a side isn't positive.
    Picture(Input& in, uint32_t format, int most, Chroma chroma = Chroma::cut)
        : Picture(in, format, in.ConsumeIntegralInRange(1, most), in.ConsumeIntegralInRange(1, most),
                  chroma) {
        const int harm = in.ConsumeIntegralInRange(0, 31);
        if (harm < 4) image_.planes[harm] = nullptr;
        if (harm == 4) image_.width = -in.ConsumeIntegralInRange(0, 2);
        if (harm == 5) image_.height = -in.ConsumeIntegralInRange(0, 2);
    }
    Picture(Input& in, uint32_t format, int width, int height, Chroma chroma = Chroma::cut) {
        image_.format = format;
        image_.width = std::max(width, 0);
        image_.height = std::max(height, 0);
        lay(in, chroma);
    }

    /// Shows what `other` shows, moved to the left and darker; for two NV12 or NV21 images of one size, else
    /// nothing happens.
    void resemble(const Picture& other, int columns, int darker) {
        const __tag_PXFR_OFFSCREEN &from = other.image_, &to = image_;
        if (from.width != to.width || from.height != to.height || from.width < 2) return;
        for (int p = 0; p < 2; ++p) {
            const int step = p + 1, last = from.width / step * step - step;
            for (int y = 0; from.planes[p] && to.planes[p] && y < from.height >> p; ++y)
                for (int x = 0; x < last + step; ++x)
                    to.planes[p][int64_t{y} * to.pitches[p] + x] = static_cast<uint8_t>(
                        from.planes[p][int64_t{y} * from.pitches[p] +
                                       std::min(x / step * step + columns / step * step, last) + x % step] /
                        (p ? 1 : darker));
        }
    }

    __tag_PXFR_OFFSCREEN* operator&() { return &image_; }
    __tag_PXFR_OFFSCREEN* operator->() { return &image_; }

  private:
    void plane(Input& in, int index, int rowBytes, int rows, int pitch = -1) {
        if (pitch < rowBytes) pitch = rowBytes + in.ConsumeIntegralInRange(0, 5);
        const int64_t size = rows > 0 ? int64_t{pitch} * (rows - 1) + rowBytes : 0;
        blocks_[index] = std::make_unique<uint8_t[]>(static_cast<size_t>(size));
        image_.planes[index] = blocks_[index].get();
        image_.pitches[index] = pitch;
        const int slope = in.ConsumeIntegralInRange(0, 9), noise = in.ConsumeIntegralInRange(0, 255);
        uint32_t random = 1;
        for (int64_t i = 0; i < size; ++i) {
            random = random * 1664525 + 1013904223;
            image_.planes[index][i] =
                static_cast<uint8_t>(i % pitch * slope + (random >> 24 & static_cast<uint32_t>(noise)));
        }
    }
    void lay(Input& in, Chroma chroma) {
        const int w = image_.width, h = image_.height, add = chroma == Chroma::whole;
        const int halfW = (w + add) / 2, halfH = (h + add) / 2;
        switch (image_.format) {
            case TOV_NV12:
            case TOV_NV21:
            case TOV_LPI422H:
                plane(in, 0, w, h);
                plane(in, 1, 2 * halfW, image_.format == TOV_LPI422H ? h : halfH,
                      chroma == Chroma::pitch0 ? image_.pitches[0] : -1);
                break;
            case TOV_I420:
            case TOV_YV12:
            case TOV_I422H:
            case TOV_I422V:
            case TOV_I444:
            case TOV_YV24: {
                const uint32_t f = image_.format;
                const bool fullW = f == TOV_I422V || f == TOV_I444 || f == TOV_YV24,
                           fullH = f == TOV_I422H || f == TOV_I444 || f == TOV_YV24;
                plane(in, 0, w, h);
                for (const int p : {1, 2})
                    plane(in, p, fullW ? w : halfW, fullH ? h : halfH,
                          chroma == Chroma::pitch0 ? image_.pitches[0] / 2 : -1);
                break;
            }
            case TOV_GRAY16:
            case TOV_BGR565:
            case TOV_RGB565:
                plane(in, 0, 2 * w, h);
                image_.pitches[0] &= ~1;  // whole samples
                break;
            case TOV_YUYV:
            case TOV_YVYU:
            case TOV_UYVY:
            case TOV_VYUY:
                plane(in, 0, (w + add) / 2 * 4 + (w & 1 & ~add) * 2, h);
                break;
            case TOV_YUV:
            case TOV_BGR888:
            case TOV_RGB888:
                plane(in, 0, 3 * w, h);
                break;
            case TOV_BGRA8888:
            case TOV_ARGB8888:
            case TOV_RGBA8888:
                plane(in, 0, 4 * w, h);
                break;
            default:
                plane(in, 0, w, h);
        }
    }

    __tag_PXFR_OFFSCREEN image_{};
    std::unique_ptr<uint8_t[]> blocks_[4];
};

inline __tag_rect rectFrom(Input& in) {
    const bool near = in.ConsumeBool();
    const auto side = [&] {
        return near ? in.ConsumeIntegralInRange(-2, 300) : in.ConsumeIntegral<int32_t>();
    };
    return {side(), side(), side(), side()};
}

/// A depth blob that is in order as far as its parser can tell: every number in it is anything.
inline std::vector<uint8_t> blobFrom(Input& in, int leastSide, int mostSide) {
    std::vector<uint8_t> blob;
    const auto put = [&](auto value) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(&value);
        blob.insert(blob.end(), bytes, bytes + sizeof value);
    };
    const auto side = [&] { return in.ConsumeIntegralInRange(leastSide, mostSide); };
    struct Size {
        int width, height, pitch;
    };
    const auto size = [&] {
        const int width = side();
        return Size{width, side(), width + in.ConsumeIntegralInRange(0, 5)};
    };
    const auto pixels = [&](const Size& s) {
        const int from = in.ConsumeIntegral<uint8_t>(), right = in.ConsumeIntegralInRange(-4, 4),
                  down = in.ConsumeIntegralInRange(-4, 4), block = in.ConsumeIntegralInRange(1, 64);
        for (int y = 0; y < s.height; ++y)
            for (int x = 0; x < s.pitch; ++x)
                put(static_cast<uint8_t>(from + x / block * block * right + y / block * block * down));
    };

    const auto flags = in.ConsumeIntegralInRange(0u, 3u);
    const Size depth = size(), mask = flags & DisparityBlob::kHasMask ? size() : Size{};
    const int faces = in.ConsumeIntegralInRange(0, 20);
    if (flags) put(DisparityBlob::kMarker | flags);
    put(depth);
    if (flags & DisparityBlob::kHasMask) put(mask);
    put(faces);
    for (int i = 0; i < faces; ++i) {
        put(in.ConsumeIntegralInRange(-1, 5));
        put(rectFrom(in));
    }
    if (flags & DisparityBlob::kHasRange) {
        const bool likely = in.ConsumeBool();
        for (int i = 0; i < 2; ++i)
            put(likely ? in.ConsumeIntegralInRange(-64, 200) : in.ConsumeIntegral<int32_t>());
    }
    if (flags & DisparityBlob::kHasMask) {
        put(rectFrom(in));
        put(in.ConsumeIntegral<int64_t>());
        put(int64_t{in.ConsumeBool()});
        pixels(mask);
    }
    pixels(depth);
    return blob;
}

/// Whatever went in: what the engine gives out as depth, it can read again.
inline void expectReadableDepth(TovZvkContext* context) {
    uint32_t size;
    if (TOVZVK_GetDispMapSize(context, &size) != TOV_OK) return;
    std::vector<uint8_t> stored(size);
    TOVZVK_GetDisparityMap(context, stored.data());
    if (!DisparityBlob::parse(stored.data(), size)) std::abort();
}

}  // namespace tov
