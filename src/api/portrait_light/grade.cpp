#include "api/portrait_light/grade.h"

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// What the chroma of a block adds to the luma of its pixels.
class BlockColour {
  public:
    BlockColour(int u, int v)
        : r_((22987 * (v - 128) + 8192) >> 14),
          g_((-11698 * (v - 128) - 5636 * (u - 128) + 8192) >> 14),
          b_((29049 * (u - 128) + 8192) >> 14) {}
    Graded graded(int luma, const LookTable& look) const {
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
    static void grade(uint8_t* top, uint8_t* bottom, uint8_t& u, uint8_t& v, Blend blend,
                      const LookTable& look) {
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
    static void grade(uint8_t* top, uint8_t* bottom, uint8_t& u, uint8_t& v, Blend blend,
                      const LookTable& look) {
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

template <class Blocks>
void gradeRows(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask, float intensity,
               const LookTable& look) {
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

}  // namespace

void PortraitLightFilterOperating(QcvParallelPool* pool, const YuvImage& image, Plane<const uint8_t> mask,
                                  float intensity, const LookTable& look) {
    gradeRows<StillBlocks>(pool, image, mask, intensity, look);
}

void PortraitLightFilterOperating_video(QcvParallelPool* pool, const YuvImage& image,
                                        Plane<const uint8_t> mask, float intensity, const LookTable& look) {
    gradeRows<VideoBlocks>(pool, image, mask, intensity, look);
}

}  // namespace tov
