// Blurs every pixel with the kernel of its own blur level: a mean over the kernel in which strongly blurred
// and bright pixels weigh more. Summed-area tables make its cost depend on the kernel's outline only.
//
//     GatherBlur blur(refocus);
//     TOV_TRY(blur.setWeights());
//     TOV_TRY(blur.setPicture(luma, chroma));
//     blur.luma(levels, table, blend, sharp, out);
#pragma once

#include "engine/refocus/level_table.h"
#include "engine/refocus/refocus_object.h"

namespace tov {

/// Where a pixel between two kernels gets a mixture of both.
struct LevelBlend {
    bool everywhere = false;
    Plane<const uint8_t> where;  ///< instead: where this isn't 0
};

class GatherBlur {
  public:
    explicit GatherBlur(const RefocusObject& refocus) : refocus_(refocus) {}

    /// Takes over tpRadiusMap16 and the kernels.
    Status setWeights();
    /// The picture to take means of, at working size.
    Status setPicture(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma);

    /// `levels` has the size of `out`. Sharp pixels are copied from `sharp`.
    void luma(Plane<const uint8_t> levels, const LevelTable& table, const LevelBlend& blend,
              Plane<const uint8_t> sharp, Plane<uint8_t> out) const;
    /// Without mixtures; `levels` has twice the size of `out`.
    void chroma(Plane<const uint8_t> levels, const LevelTable& table, Plane<const ChromaPair> sharp,
                Plane<ChromaPair> out) const;

  private:
    /// Offsets of a rectangle's corners in the tables, from a pixel's own entry.
    struct Corners {
        int32_t topLeft, topRight, bottomLeft, bottomRight;
    };
    /// Weights and up to two channels of weighted values, with a border as wide as the largest kernel.
    struct Tables {
        int width = 0, height = 0, border = 0, pitch = 0;
        Buf<int16_t> borderedWeights;
        Buf<uint32_t> weights, values[2];
        Buf<Corners> corners;

        Status make(const KernelShapes& shapes, Plane<const int16_t> inner, bool mirrorWeights);
        int64_t entry(int x, int y) const { return int64_t{y + border} * pitch + x + border; }
    };
    template <int Channels, class Value>
    static void sumUp(const Tables& t, Buf<uint32_t>* sums, Value value);
    template <int Channels>
    static void means(const Tables& t, const KernelShapes& shapes, int kernel, int x, int y, int count,
                      float rounding, uint8_t* out);

    const RefocusObject& refocus_;
    Tables luma_, chroma_;
};

}  // namespace tov
