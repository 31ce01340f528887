/*
 * Chooses a median for interleaved images: one channel or k = 1 goes to medianFilter, k = 3 to
 * median3x3, and larger windows to slide, which handles the channels in turn.
 */
#include "engine/variants/median_channels.h"

#include <algorithm>

#include "engine/filters/median.h"
#include "engine/filters/window_histogram.h"

namespace tov {
namespace {

template <int channels>
void slide(Plane<const uint8_t> src, Plane<uint8_t> dst, int radius) {
    const int width = src.width / channels;
    for (int c = 0; c < channels; ++c) {
        // Starts at byte c with the width in pixels and the pitch unchanged. Source and target
        // must differ, as later windows still read the source.
        WindowHistogram<channels> window({src.data + c, width, src.height, src.pitch}, radius);
        for (int y = 0; y < src.height; ++y) {
            for (int x = 0; x < width; ++x) dst.at(x * channels + c, y) = windowHistogramMedian(window, x, y);
        }
    }
}

}  // namespace

Status medianFilterMultiChannel(Plane<const uint8_t> src, Plane<uint8_t> dst, int channels, int k) {
    if (channels != 1 && channels != 3 && channels != 4) return Status::invalid;
    if (channels == 1 || k == 1) return medianFilter(nullptr, src, dst, k);
    // The width counts bytes: 40 with 4 channels are 10 pixels, so k / 2 may be 10.
    if (k < 1 || k % 2 == 0 || k / 2 > std::min(src.width / channels, src.height)) return Status::invalid;
    if (k == 3) {
        median3x3(nullptr, src, dst, channels);
    } else if (channels == 3) {
        slide<3>(src, dst, k / 2);
    } else {
        slide<4>(src, dst, k / 2);
    }
    return Status::ok;
}

}  // namespace tov
