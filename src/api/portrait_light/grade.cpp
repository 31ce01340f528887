#include "api/portrait_light/grade.h"

#include <algorithm>

#include "base/numeric.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "platform/log.h"
#include "tovalin/portrait_light.h"

namespace tov {
namespace {

/// What the chroma of a block adds to the luma of its pixels.
class BlockColour {
  public:
    BlockColour(int u, int v)
        : r_((22987 * (v - 128) + 8192) >> 14),
          g_((-11698 * (v - 128) - 5636 * (u - 128) + 8192) >> 14),
          b_((29049 * (u - 128) + 8192) >> 14) {}
    template <class Look>
    Graded graded(int luma, const Look& look) const {
        return look(clampU8(luma + r_), clampU8(luma + g_), clampU8(luma + b_));
    }

  private:
    int r_, g_, b_;
};

/// Weight w / 255 of the look.
struct Blend {
    int w;
    uint8_t luma(int old, int graded) const {
        return static_cast<uint8_t>(((255 - w) * old + w * graded) >> 8);
    }
    template <int Rounding>
    uint8_t chroma(int old, int graded) const {
        const int s = (255 - w) * old + w * graded;
        return static_cast<uint8_t>((s + (s >> 8) + Rounding) >> 8);
    }
};

struct StillBlocks {
    template <class Look>
    static void grade(uint8_t* top, uint8_t* bottom, uint8_t& u, uint8_t& v, Blend blend, const Look& look) {
        const BlockColour colour(u, v);
        Graded sum = 0;
        for (uint8_t* const luma : {top, top + 1, bottom, bottom + 1}) {
            const Graded graded = colour.graded(*luma, look);
            sum += graded;
            *luma = blend.luma(*luma, lumaOf(graded));
        }
        v = blend.chroma<127>(v, vOf(sum) >> 2);
        u = blend.chroma<127>(u, uOf(sum) >> 2);
    }

    static int weight(int mask, float intensity, int, int) {
        return static_cast<int>(static_cast<float>(mask) * intensity);
    }
};

struct VideoBlocks {
    template <class Look>
    static void grade(uint8_t* top, uint8_t* bottom, uint8_t& u, uint8_t& v, Blend blend, const Look& look) {
        const BlockColour colour(u, v);
        const Graded left = colour.graded(top[0], look), right = colour.graded(top[1], look);
        for (const int i : {0, 1}) {
            const int luma = lumaOf(i == 0 ? left : right), below = clampU8(bottom[i] + luma - top[i]);
            top[i] = blend.luma(top[i], luma);
            bottom[i] = blend.luma(bottom[i], below);
        }
        v = blend.chroma<128>(v, vOf(left));
        u = blend.chroma<128>(u, uOf(left));
    }

    /// The intensity in whole 255ths, except for the last one to eight blocks of a row.
    static int weight(int mask, float intensity, int x, int blocks) {
        return x < (blocks - 1) / 8 * 8 ? static_cast<int>(255 * intensity) * mask >> 8
                                        : static_cast<int>(static_cast<float>(mask) * intensity);
    }
};

template <class Blocks, class Look>
void gradeRows(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask, float intensity,
               const Look& look) {
    const int uAt = image.uFirst ? 0 : 1;
    forBands(pool, mask.height, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t* const top = image.luma.row(2 * y);
            uint8_t* const bottom = image.luma.row(2 * y + 1);
            uint8_t* const chroma = image.chroma.as<uint8_t>().row(y);
            const uint8_t* const weights = mask.row(y);
            for (int x = 0; x < mask.width; ++x) {
                const Blend blend{Blocks::weight(weights[x], intensity, x, mask.width)};
                Blocks::grade(top + 2 * x, bottom + 2 * x, chroma[2 * x + uAt], chroma[2 * x + 1 - uAt],
                              blend, look);
            }
        }
    });
}

/// A look as hosts hand it over: see portrait_light.h.
struct HostLook {
    const uint8_t* entries;

    Graded operator()(int r, int g, int b) const {
        constexpr int kRow = 256 * 3, kPlane = 256 * kRow;
        const uint8_t* const at = entries + (b >> 4) * kPlane + g * kRow + 3 * r;
        const auto colour = [](const uint8_t* p) {
            return Graded{p[0]} | Graded{p[1]} << 16 | Graded{p[2]} << 32;
        };
        return mixGraded(colour(at), colour(at + kPlane), static_cast<unsigned>(b & 15));
    }
};

template <class Blocks>
int32_t gradeForHost(int firstRow, int endRow, float intensity, const __tag_PXFR_OFFSCREEN* mask,
                     const __tag_PXFR_OFFSCREEN* image, const uint8_t* look,
                     const char* call = __builtin_FUNCTION()) {
    if (!mask || !image || !look) return refuseNull(call);
    if (firstRow < 0 || mask->format != TOV_GRAY8)
        return refuse(TOV_INVALID, "the first row lies before the picture, or the mask isn't TOV_GRAY8",
                      call);
    if (!isNv12OrNv21(*image)) return refuse(TOV_UNSUPPORTED, kOtherPicture, call);
    Plane<uint8_t> planes[4], weights[4];
    if (planesOf(*image, planes) != Status::ok || planesOf(*mask, weights) != Status::ok)
        return refuse(TOV_INVALID, "the picture or its mask lacks pixels", call);
    const int width = std::min(weights[0].width, image->width / 2);
    const int first = firstRow / 2, end = std::min({endRow / 2, image->height / 2, weights[0].height});
    if (first >= end) return TOV_OK;
    const YuvImage rows{planes[0].rows(2 * first, 2 * end), planes[1].as<ChromaPair>().rows(first, end),
                        image->format == TOV_NV12};
    gradeRows<Blocks>(nullptr, rows, weights[0].window(0, first, width, end - first),
                      intensity > 0 ? std::min(intensity, 1.0f) : 0.0f, HostLook{look});
    return TOV_OK;
}

}  // namespace

void gradeStill(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask, float intensity,
                const LookTable& look) {
    gradeRows<StillBlocks>(pool, image, mask, intensity, look);
}

void gradeVideo(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask, float intensity,
                const LookTable& look) {
    gradeRows<VideoBlocks>(pool, image, mask, intensity, look);
}

}  // namespace tov

int32_t PortraitLightFilterOperating(int64_t, int32_t firstRow, int32_t endRow, uint8_t, uint8_t, uint8_t,
                                     float intensity, const __tag_PXFR_OFFSCREEN* mask,
                                     const __tag_PXFR_OFFSCREEN* image, const uint8_t* look) {
    return tov::gradeForHost<tov::StillBlocks>(firstRow, endRow, intensity, mask, image, look);
}

int32_t PortraitLightFilterOperating_video(int64_t, int32_t firstRow, int32_t endRow, uint8_t, uint8_t,
                                           uint8_t, float intensity, const __tag_PXFR_OFFSCREEN* mask,
                                           const __tag_PXFR_OFFSCREEN* image, const uint8_t* look) {
    return tov::gradeForHost<tov::VideoBlocks>(firstRow, endRow, intensity, mask, image, look);
}
