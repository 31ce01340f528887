// Blurs every pixel with the kernel of its own blur level: a mean over the kernel in which strongly blurred
// and bright pixels weigh more. Summed-area tables make its cost depend on the kernel's outline only.
//
//     GatherBlur blur(refocus);
//     TOV_TRY(blur.setPicture(luma, chroma));
//     blur.integralKernelBlurMT(levels, table, where, sharp, out);
#pragma once

#include "engine/refocus/level_table.h"
#include "engine/refocus/refocus_object.h"

namespace tov {

class GatherBlur {
  public:
    explicit GatherBlur(const RefocusObject& refocus) : refocus_(refocus) {}

    /// What to take means of, at working size, with gatherWeights and the kernels as they are now.
    Status setPicture(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma);
    /// Another picture under the same weights. Its sums, too, are made strip by strip while it's blurred.
    void buildGatherIntegralsTp(Plane<const uint8_t> luma, Plane<const ChromaPair> chroma) {
        lumaPicture_ = luma;
        chromaPicture_ = chroma;
    }

    // The luma. `levels` has the size of `out`, which isn't the picture; sharp pixels are copied from
    // `sharp`. A pixel between two kernels gets a mixture of both where `mixed` isn't 0, everywhere, or
    // nowhere.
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
    /// Sums over all rows above and all columns to the left, modulo 2^32, with a border as wide as the
    /// largest kernel: of the weights in layer 0, and of each channel's weighted values in those behind.
    /// They cover one strip of the picture at a time, which the cache can hold.
    struct Tables {
        int width = 0, height = 0, border = 0, pitch = 0;
        int strips = 0;
        Plane<const int16_t> inner;  ///< the pixels' weights
        bool mirrored = false;       ///< beyond them the same again; else nothing counts there
        Buf<uint32_t> sums[3];
        Buf<uint32_t> columnSums;  ///< of all rows above a band
        Buf<Corners> corners;
        Buf<int16_t> weightRows;  ///< mirrored ones, one for each band
        Buf<uint8_t> valueRows;
        Buf<int32_t> mirrorColumns;  ///< the border's, left and right

        Status make(const KernelShapes& shapes, int channels);
        int first(int strip) const { return static_cast<int>(int64_t{height} * strip / strips); }
        uint32_t* entries(int layer, int row) const { return sums[layer].data() + int64_t{row} * pitch; }
    };
    /// A part of a table's row. There are no weights beyond it.
    struct Row {
        const int16_t* weights;
        const uint8_t* values;
        int first, count;
    };
    template <class Pixel>
    static Row rowOf(const Tables& t, Plane<const Pixel> picture, int y, int band);
    template <class Pixel>
    static void buildGatherIntegrals(QcvParallelPool* pool, const Tables& t, Plane<const Pixel> picture,
                                     int top, int bottom);
    template <class Pixel, class Body>
    void forStrips(const Tables& t, Plane<const Pixel> picture, const Body& body) const;

    static constexpr int kChunk = 64;  ///< pixels that are averaged before they are mixed and stored
    using Means = int32_t[kChunk];
    template <int Channels>
    static void means(const Tables& t, const KernelShapes& shapes, int kernel, int x, int row, int count,
                      float rounding, Means (&out)[Channels]);

    const RefocusObject& refocus_;
    ImageMat halfWeights_;
    Tables luma_, chroma_;
    Plane<const uint8_t> lumaPicture_;
    Plane<const ChromaPair> chromaPicture_;
};

}  // namespace tov
