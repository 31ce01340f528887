/*
 * Counts the colours of an image into histograms, mostly split into foreground and background by a
 * map with one value per pixel. The exported functions check pointers and formats, then pass the
 * work to a few counting routines. Some of these share a pixel's weight out through
 * SharedCounters, while others raise a single counter by one. An MskdHist brings its own counters,
 * whereas an MskdHistPair or MskdRegionHist receives a new array that the caller must free. Grey
 * and plain colour histograms go to a bare array that the caller has made large enough.
 */
#include "skin/toolkit/shared_counters.h"
#include "tovalin/toolkit/skin_images.h"
#include "tovalin/toolkit/skin_statistics.h"

namespace {

using namespace tov::skin;

// Fails unless the image has exactly the format the caller counts, so the routines below can rely
// on it and on counters being there.
int32_t checkPair(const MskdImg* image, const MskdMyImg* map, const MskdHist* fg, const MskdHist* bg,
                  int64_t format) {
    if (!image || !map || !fg || !bg) return MSKD_NULL;
    return image->format == format && fg->data && bg->data ? 0 : MSKD_INVALID;
}

// Each selected pixel counts with the same weight, all others with none. If both values are equal
// the pixels go to the foreground alone, since the second pass leaves out fgValue.
int32_t countSharedWhere(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue, uint8_t bgValue,
                         MskdHist* fg, MskdHist* bg, int64_t format, int64_t weight) {
    MSKD_TRY(checkPair(image, map, fg, bg, format));
    countShared(*image, *map, *fg, [=](uint8_t value) { return value == fgValue ? weight : 0; });
    countShared(*image, *map, *bg,
                [=](uint8_t value) { return value == bgValue && value != fgValue ? weight : 0; });
    return 0;
}

// Splits each pixel between the two histograms by its alpha, 255 in total: an alpha of 200 adds
// 200 to the foreground and 55 to the background.
int32_t countSharedBy(const MskdImg* image, const MskdMyImg* alpha, MskdHist* fg, MskdHist* bg,
                      int64_t format) {
    MSKD_TRY(checkPair(image, alpha, fg, bg, format));
    countShared(*image, *alpha, *fg, [](uint8_t value) { return value; });
    countShared(*image, *alpha, *bg, [](uint8_t value) { return 255 - value; });
    return 0;
}

// Clears both histograms, then counts each selected pixel once. `peak` ends up as the number of
// pixels counted, not as the largest counter.
int32_t countWhole(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue, uint8_t bgValue, MskdHist* fg,
                   MskdHist* bg, int64_t format) {
    MSKD_TRY(checkPair(image, map, fg, bg, format));
    for (MskdHist* h : {fg, bg}) {
        // The lower bound of zero keeps a negative product of bins from reaching fill_n.
        std::fill_n(h->data, std::max<int64_t>(h->bins0 * h->bins1 * h->bins2, 0), 0);
        h->peak = 0;
    }
    const auto values = bytesOf(*map);
    forColours(*image, [&](int x, int y, Colour p) {
        const uint8_t value = values.at(x, y);
        if (value != fgValue && value != bgValue) return;
        // The foreground is tested first, so it gets the pixel when both values are the same.
        MskdHist& h = value == fgValue ? *fg : *bg;
        ++h.data[binOf(p, h.bins0, h.bins1, h.bins2)];
        ++h.peak;
    });
    return 0;
}

// Makes two new histograms of bins^3 counters. The pair is written only once both exist, so it
// stays as it was when memory runs out. Arrays it already held are overwritten without being
// freed, so the caller must free them beforehand.
int32_t countPair(PlatMemHandle memory, const MskdImg& image, const MskdMyImg& map, uint8_t fgValue,
                  uint8_t bgValue, MskdHistPair& pair) {
    // The limit keeps the product small, at most 256^3 = 16777216. Any other number of bins gives
    // `all` = 0, and then no pixel is counted.
    const int64_t n = pair.bins, all = n > 0 && n <= 256 ? n * n * n : 0;
    auto fg = tov::Buf<int64_t>::zeroed(all, memory), bg = tov::Buf<int64_t>::zeroed(all, memory);
    if (!fg || !bg) return MSKD_NO_MEMORY;
    pair.fgCount = pair.bgCount = 0;
    const auto values = bytesOf(map);
    forColours(image, [&](int x, int y, Colour p) {
        // Unlike countWhole, this counts a pixel in both histograms when the two values are equal.
        const bool isFg = values.at(x, y) == fgValue, isBg = values.at(x, y) == bgValue;
        if (all == 0 || (!isFg && !isBg)) return;
        const int64_t bin = binOf(p, n, n, n);
        fg[bin] += isFg;
        bg[bin] += isBg;
        pair.fgCount += isFg;
        pair.bgCount += isBg;
    });
    // Ownership passes to the pair here; until then an early return frees the arrays.
    pair.fg = fg.release();
    pair.bg = bg.release();
    return 0;
}

// Brings the image to one grey channel in a temporary copy, then counts its 256 levels. The
// counters are cleared after the conversion, so they keep their contents on failure.
int32_t countGrey(PlatMemHandle memory, const MskdMyImg& image, const MskdMyImg* mask, uint32_t* counters) {
    if (image.channels != 1 && image.channels != 3) return MSKD_INVALID;
    const OwnImage grey(memory, image.width, image.height);
    if (!grey) return MSKD_NO_MEMORY;
    if (image.channels == 3) {
        MSKD_TRY(kfvideomskd_RGB2Grey(&image, grey.get()));
    } else {
        copyPixels(image, *grey);
    }
    std::fill_n(counters, 256, 0u);
    const auto luma = bytesOf(*grey);
    forPlacesOf(luma, [&](int x, int y) {
        // Without a mask every pixel counts; with one, only those where it is exactly 255.
        if (!mask || bytesOf(*mask).at(x, y) == 255) ++counters[luma.at(x, y)];
    });
    return 0;
}

}  // namespace

// Takes the colour packed into one number, first channel in bits 16 to 23: 0x102030 is split into
// 16, 32 and 48. A null pointer gives 0.
int64_t kfvideomskd_Hist_AddTriLinear(uint32_t colour, int64_t* counters, int64_t weight,
                                      const int64_t* bins) {
    if (!counters || !bins) return 0;
    const auto part = [=](int shift) { return static_cast<int>(colour >> shift & 255); };
    return SharedCounters(counters, bins).add({part(16), part(8), part(0)}, weight);
}

int32_t kfvideomskd_Hist_YUYV_TriLinear(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue,
                                        uint8_t bgValue, MskdHist* fg, MskdHist* bg) {
    return countSharedWhere(image, map, fgValue, bgValue, fg, bg, MSKD_YUYV, 255);
}
int32_t kfvideomskd_Histo_BGR_TriLinear(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue,
                                        uint8_t bgValue, MskdHist* fg, MskdHist* bg) {
    return countSharedWhere(image, map, fgValue, bgValue, fg, bg, MSKD_BGR, 800);
}
int32_t kfvideomskd_Hist_TriLinear_YUYV(const MskdImg* image, const MskdMyImg* alpha, MskdHist* fg,
                                        MskdHist* bg) {
    return countSharedBy(image, alpha, fg, bg, MSKD_YUYV);
}
int32_t kfvideomskd_Histo_TriLinear_BGR(const MskdImg* image, const MskdMyImg* alpha, MskdHist* fg,
                                        MskdHist* bg) {
    return countSharedBy(image, alpha, fg, bg, MSKD_BGR);
}
int32_t kfvideomskd_Hist_YUYV(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue, uint8_t bgValue,
                              MskdHist* fg, MskdHist* bg) {
    return countWhole(image, map, fgValue, bgValue, fg, bg, MSKD_YUYV);
}
int32_t kfvideomskd_Histo_BGR(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue, uint8_t bgValue,
                              MskdHist* fg, MskdHist* bg) {
    return countWhole(image, map, fgValue, bgValue, fg, bg, MSKD_BGR);
}
// Takes the format from the image itself. One that is neither BGR nor YUYV returns 0 with both
// histograms untouched, so success doesn't prove that anything was counted.
int32_t kfvideomskd_CalcHistogram(const MskdImg* image, const MskdMyImg* map, uint8_t fgValue,
                                  uint8_t bgValue, MskdHist* fg, MskdHist* bg) {
    if (!image) return MSKD_NULL;
    if (image->format != MSKD_BGR && image->format != MSKD_YUYV) return 0;
    return countWhole(image, map, fgValue, bgValue, fg, bg, image->format);
}

// Accepts all three formats and reports others as MSKD_UNSUPPORTED, where the two functions after
// it return MSKD_INVALID. The caller sets pair->bins beforehand.
int32_t kfvideomskd_GetHistgram(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* map,
                                uint8_t fgValue, uint8_t bgValue, MskdHistPair* pair) {
    if (!image || !map || !pair) return MSKD_NULL;
    if (image->format != MSKD_BGR && image->format != MSKD_YUV444 && image->format != MSKD_YUYV)
        return MSKD_UNSUPPORTED;
    return countPair(memory, *image, *map, fgValue, bgValue, *pair);
}
int32_t kfvideomskd_Histgram_3Chnls(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* map,
                                    uint8_t fgValue, uint8_t bgValue, MskdHistPair* pair) {
    if (!image || !map || !pair) return MSKD_NULL;
    if (image->format != MSKD_BGR && image->format != MSKD_YUV444) return MSKD_INVALID;
    return countPair(memory, *image, *map, fgValue, bgValue, *pair);
}
int32_t kfvideomskd_Histo_YUYV(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* map,
                               uint8_t fgValue, uint8_t bgValue, MskdHistPair* pair) {
    if (!image || !map || !pair) return MSKD_NULL;
    if (image->format != MSKD_YUYV) return MSKD_INVALID;
    return countPair(memory, *image, *map, fgValue, bgValue, *pair);
}

int32_t kfvideomskd_Histgram_Grey(PlatMemHandle memory, const MskdMyImg* image, uint32_t* counters) {
    return image && counters ? countGrey(memory, *image, nullptr, counters) : MSKD_INVALID;
}
int32_t kfvideomskd_Histgram_Grey_Local(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* mask,
                                        uint32_t* counters) {
    return image && mask && counters ? countGrey(memory, *image, mask, counters) : MSKD_INVALID;
}

// The caller provides n^3 counters, where n is 256 / binWidth: a width of 8 means 32 bins a
// channel and 32768 counters. A width below 1 or above 256 gives n = 0 and leaves the array alone.
int32_t kfvideomskd_Histgram_RBG(const MskdMyImg* image, int32_t binWidth, int64_t* counters) {
    if (!image || !counters) return MSKD_INVALID;
    const int64_t n = binWidth > 0 ? 256 / binWidth : 0;
    std::fill_n(counters, n * n * n, 0);
    if (n == 0) return 0;
    const auto colours = coloursOf(*image);
    forPlacesOf(*image, [&](int x, int y) {
        const tov::Bgr p = colours.at(x, y);
        ++counters[binOf({p.r, p.g, p.b}, n, n, n)];
    });
    return 0;
}

// Counts the pixels whose mask equals `value`, with red as the slowest index. On success the new
// array belongs to the histogram, and an array it held before isn't freed.
int32_t kfvideomskd_Region_Histgram(PlatMemHandle memory, const MskdMyImg* image, const MskdMyImg* mask,
                                    uint8_t value, MskdRegionHist* histogram) {
    if (!image || !mask || !histogram) return MSKD_NULL;
    const int64_t n = histogram->bins;
    if (n < 1 || n > 256) return MSKD_INVALID;
    // Rounds down, which makes the cap in `bin` necessary. For n = 10 the step is 25, and 255 / 25
    // = 10 would lie past the end, so the last counter takes 225 to 255.
    const int64_t step = 256 / n;
    auto counts = tov::Buf<int64_t>::zeroed(n * n * n, memory);
    if (!counts) return MSKD_NO_MEMORY;
    histogram->count = 0;
    const auto colours = coloursOf(*image);
    const auto selected = bytesOf(*mask);
    // When n doesn't divide 256, the last counter also takes what is left above it.
    const auto bin = [=](uint8_t c) { return std::min(c / step, n - 1); };
    forPlacesOf(*image, [&](int x, int y) {
        if (selected.at(x, y) != value) return;
        const tov::Bgr p = colours.at(x, y);
        // With n = 10, red 255, green 30 and blue 60 fall into bins 9, 1 and 2, which is counter
        // 912.
        ++counts[(bin(p.r) * n + bin(p.g)) * n + bin(p.b)];
        ++histogram->count;
    });
    histogram->counts = counts.release();
    return 0;
}
