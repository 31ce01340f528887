// Blurs every pixel with the kernel of its own blur level: a mean over the kernel in which strongly blurred
// and bright pixels weigh more. Summed-area tables make its cost depend on the kernel's outline only.
//
//     GatherBlur blur(refocus);
//     TOV_TRY(blur.buildGatherIntegrals(luma, chroma));
//     blur.integralKernelBlurMT(levels, table, where, sharp, out);
#pragma once

#include "engine/refocus/level_table.h"
#include "engine/refocus/refocus_object.h"

namespace tov {

class GatherBlur {
  public:
    explicit GatherBlur(const RefocusObject& refocus) : refocus_(refocus) {}

    /// Takes over gatherWeights, the kernels and the picture to take means of, at working size.
    Status buildGatherIntegrals(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma);
    /// Another picture, with the weights and kernels of before.
    void buildGatherIntegralsTp(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma);

    // The luma. `levels` has the size of `out`; sharp pixels are copied from `sharp`. A pixel between two
    // kernels gets a mixture of both where `mixed` isn't 0, everywhere, or nowhere.
    void integralKernelBlurMT(Plane<const uint8_t> levels, const LevelTable& table,
                              Plane<const uint8_t> mixed, Plane<const uint8_t> sharp,
                              Plane<uint8_t> out) const {
        blurLuma(levels, table, {false, mixed}, sharp, out);
    }
    void integralKernelBlurMT2(Plane<const uint8_t> levels, const LevelTable& table,
                               Plane<const uint8_t> sharp, Plane<uint8_t> out) const {
        blurLuma(levels, table, {true, {}}, sharp, out);
    }
    void integralKernelBlurMT3(Plane<const uint8_t> levels, const LevelTable& table,
                               Plane<const uint8_t> sharp, Plane<uint8_t> out) const {
        blurLuma(levels, table, {false, {}}, sharp, out);
    }
    /// The chroma, without mixtures; `levels` has twice the size of `out`.
    void integralKernelBlurMT4(Plane<const uint8_t> levels, const LevelTable& table,
                               Plane<const ChromaPair> sharp, Plane<ChromaPair> out) const;

  private:
    struct LevelBlend {
        bool everywhere;
        Plane<const uint8_t> where;
    };
    void blurLuma(Plane<const uint8_t> levels, const LevelTable& table, const LevelBlend& blend,
                  Plane<const uint8_t> sharp, Plane<uint8_t> out) const;
    /// Offsets of a rectangle's corners in the tables, from a pixel's own entry.
    struct Corners {
        int32_t topLeft, topRight, bottomLeft, bottomRight;
    };
    static void flattenRectLists(const KernelShapes& shapes, int pitch, const Buf<Corners>& corners);
    /// Sums of weights and of up to two channels of weighted values over all rows above and all columns to
    /// the left, modulo 2^32, with a border as wide as the largest kernel.
    struct Tables {
        int width = 0, height = 0, border = 0, pitch = 0;
        Plane<const int16_t> inner;  ///< the pixels' weights
        bool mirrored = false;       ///< beyond them the same again; else nothing counts there
        Buf<uint32_t> weights, values[2];
        Buf<Corners> corners;
        Buf<int16_t> weightRows;  ///< with borders, one for each band
        Buf<uint8_t> valueRows;

        Status make(const KernelShapes& shapes);
        int rowSize() const { return width + 2 * border; }
        int rows() const { return height + 2 * border; }
        int64_t entry(int x, int y) const { return int64_t{y + border} * pitch + x + border; }
        const int16_t* weightRow(int y, int band) const;
        template <class Pixel>
        const uint8_t* valueRow(Plane<const Pixel> picture, int y, int band) const;
    };
    template <int Channels, class ValueRow>
    static void sumUp(QcvParallelPool* pool, const Tables& t, const Buf<uint32_t>* sums, ValueRow valueRow);
    template <int Channels>
    static void means(const Tables& t, const KernelShapes& shapes, int kernel, int x, int y, int count,
                      float rounding, uint8_t* out);

    Status setWeights();

    const RefocusObject& refocus_;
    ImageMat halfWeights_;
    Tables luma_, chroma_;
};

}  // namespace tov
