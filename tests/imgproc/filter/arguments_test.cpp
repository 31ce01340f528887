/*
 * Expects -1 from the box, Gaussian, pyramid, threshold, dilate and erode filters when a pointer
 * they need is null. The calls share one small set of buffers.
 */
#include "support/refuses_null.h"
#include "tovalin/toolkit/filter.h"

namespace {

TEST(FilterArguments, NullIsRefused) {
    // Four bytes for each of 8 x 8 pixels; the YUYV calls, with rows of 16 bytes, need 128 of the
    // 256.
    uint8_t pixels[8 * 8 * 4] = {};
    uint8_t* const p = pixels;
    const uint8_t* const in = pixels;
    uint32_t sums[1000] = {};
    void* const scratch = sums;
    float reals[64] = {};
    uint16_t words[64] = {};

    // The null in front is the pool, which may be missing: the filter then runs without it.
    REFUSES_NULL(-1, qcvBoxFilterU8, nullptr, in, p, 8, 8, 8, 8, 1);
    REFUSES_NULL(-1, qcvFilterBoxu8, in, p, scratch, 3, 8, 8, 8);
    REFUSES_NULL(-1, qcvFilterBoxYUYVInplaceLuma, p, scratch, 3, 8, 8, 16);
    REFUSES_NULL(-1, qcvFilterBoxYUYV, p, sums, sums, sums, 16, 8, 8, 2);
    REFUSES_NULL(-1, qcvFilterBox3x3u8, in, p, p, 8, 8);
    REFUSES_NULL(-1, qcvFilterBox3x3u8_2D, in, p, 8, 8, 8, 8);
    REFUSES_NULL(-1, qcvFilterGaussian5x5u8, in, p, p, 8, 8);
    REFUSES_NULL(-1, qcvFilterGaussian7x7f32, reals, reals, reals, 8, 8);
    REFUSES_NULL(-1, qcvFilterGaussian7x7u16, words, words, words, 8, 8);
    REFUSES_NULL(-1, qcvFilterGaussian7x7f32_2D, reals, reals, 8, 8);
    REFUSES_NULL(-1, qcvFilterGaussian7x7u16_2D, words, words, 8, 8);
    REFUSES_NULL(-1, qcvPyrDownGauss5x5u8c1, p, in, 8, 8, 8, p, 4);
    REFUSES_NULL(-1, qcvFilterThresholdu8, in, p, 9, 8, 8, 8);
    REFUSES_NULL(-1, qcvFilterDilate3x3u8, in, p, p, 8, 8);
    REFUSES_NULL(-1, qcvFilterErode3x3u8, in, p, p, 8, 8);
}

}  // namespace
