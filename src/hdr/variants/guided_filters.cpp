// The guided filters of tovalin/toolkit/hdr_filters.h that see all of the picture around their rectangle.
#include <algorithm>
#include <climits>
#include <optional>

#include "base/numeric.h"
#include "hdr/frames/window_fits.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_filters.h"

using namespace tov;

namespace {

// The largest sum is that of products. Radius 90 has 181 * 181 pixels of at most 255 * 255,
// together 2130284025, just under the limit of 2147483647; 91 would pass it. Radius 63 has 127 *
// 127 pixels of up to 510 * 255, together 2097576450.
constexpr int kMostRadius = 90, kMostRadius16 = 63;  // sums of a window fit 32 bits
constexpr int kBands = 8;
constexpr int kTop8 = 255, kTop16 = 510;

/// Without it, a window whose guide has one level divides by 0.
double positive(double eps) { return std::max(1e-9, eps); }

/// One kind of sample of an image: a byte every `step` bytes.
struct Channel {
    // channelOf fills in the layout, while data and pitch stay empty until readFrom has found an
    // image.
    int plane = 0, offset = 0, step = 1;
    int width = 0, height = 0;
    int shift = 0;  ///< 1: half the picture's size
    uint8_t* data = nullptr;
    ptrdiff_t pitch = 0;

    uint8_t& at(int x, int y) const { return data[y * pitch + ptrdiff_t{x} * step]; }
};

/// Nothing for a format that has no such channel of bytes. The samples themselves come from an image.
std::optional<Channel> channelOf(const __tag_PXFR_OFFSCREEN& guide, int channel) {
    const int width = guide.width, height = guide.height;
    switch (guide.format) {
        case TOV_NV12:
        case TOV_NV21:
            if (channel == 0) return Channel{0, 0, 1, width, height};
            // The chroma bytes share plane 1 in pairs. Channel 1 is the first byte of a pair
            // whichever of the two formats it is, so a channel means a place and not a colour.
            return Channel{1, channel - 1, 2, width / 2, height / 2, 1};
        case TOV_BGR888:
        case TOV_YUV:
            return Channel{0, channel, 3, width, height};
        case TOV_GRAY8:
            // Gray has a single channel; that one lies as the first plane of I444 does, so the
            // case falls through.
            if (channel > 0) return {};
            [[fallthrough]];
        case TOV_I444:
            return Channel{channel, 0, 1, width, height};
        default:
            return {};
    }
}

/// Reads the channel from an image of any format that has its samples in the same places, such as a mask.
bool readFrom(const __tag_PXFR_OFFSCREEN* image, Channel& channel) {
    if (!image || !image->planes[channel.plane]) return false;
    // Width in samples of this channel. A pitch of 0 stands for rows without padding: an NV12
    // image 640 wide has 320 chroma pairs, so 640 bytes.
    const int pixels = image->width >> channel.shift, pitch = image->pitches[channel.plane];
    channel.data = image->planes[channel.plane] + channel.offset;
    channel.pitch = pitch ? pitch : ptrdiff_t{pixels} * channel.step;
    // The image may be larger than the guide, never smaller, since the filter visits positions by
    // the guide's size.
    return pixels >= channel.width && image->height >> channel.shift >= channel.height &&
           channel.pitch >= ptrdiff_t{channel.width} * channel.step;
}

/// The rectangle, or the whole picture, as far as it exists; at half the size for `shift` 1.
__tag_rect partOf(const __tag_rect* rect, int width, int height, int shift) {
    if (!rect) return {0, 0, width, height};
    // Shifting rounds down at both ends, so with shift 1 a rectangle from 5 to 101 becomes 2 to
    // 50.
    return {std::max(rect->left >> shift, 0), std::max(rect->top >> shift, 0),
            std::min(rect->right >> shift, width), std::min(rect->bottom >> shift, height)};
}

template <class Input>
auto samplesOf(const Channel& guide, const Input& input) {
    // Writes four values for each pixel, in the order in which the fits below read their sums. The
    // closure refers to both channels, which must outlive it.
    return [&guide, &input](int y, int first, int end, int32_t* out) {
        for (int x = first; x < end; ++x, out += 4) {
            const int i = guide.at(x, y), p = input.at(x, y);
            out[0] = p;
            out[1] = i;
            out[2] = i * p;
            out[3] = i * i;
        }
    };
}

auto lineFit(int radius, double eps, int top) {
    // count is the number of pixels in a window and turns sums into means, so the radius has to be
    // the one given to forMeanFits.
    return [count = (2 * radius + 1) * (2 * radius + 1), eps, top](const auto& sum, int32_t* out) {
        const FittedLine line = fitLine(sum(0), sum(1), sum(2), sum(3), count, eps, top);
        out[0] = line.a;
        out[1] = line.b;
    };
}

/// The same in whole numbers, both in 1/256. Limits keep the sum of a window's fits within 32 bits.
auto wholeFit(int radius) {
    return [count = (2 * radius + 1) * (2 * radius + 1)](const auto& sum, int32_t* out) {
        const int p = sum(0) / count, i = sum(1) / count, ip = sum(2) / count, ii = sum(3) / count;
        // A window whose input lies wholly at either end of the range gets slope 0, and its fit is
        // then simply its mean.
        const bool flat = sum(0) <= 0 || sum(0) >= kTop16 * count;
        // For radius 63 the limit is 2147483647 / 16129 = 133144, and 16129 such values still fit
        // 32 bits.
        const int limit = INT_MAX / count;
        // Covariance over variance. With p = 100, i = 50, ip = 5100 and ii = 2595, a is 100 * 256
        // / 100 = 256 and b is 25600 - 12800 = 12800, which is slope 1 plus 50. The 5 keeps the
        // divisor above 0, since ii is never less than i * i.
        const int64_t a = flat ? 0 : int64_t{ip - p * i} * 256 / (ii - i * i + 5);
        out[0] = static_cast<int32_t>(clampTo<int64_t>(a, -limit, limit));
        out[1] = static_cast<int32_t>(clampTo<int64_t>(p * 256 - a * i, -limit, limit));
    };
}

/// Filters a channel into an image, with each value as narrow(value).
template <class Narrow>
Status filterInto(const __tag_PXFR_OFFSCREEN* output, const __tag_PXFR_OFFSCREEN* guide,
                  const __tag_PXFR_OFFSCREEN* input, int channel, int radius, const __tag_rect* rect,
                  int bands, double eps, const Narrow& narrow) {
    if (!guide || radius < 0 || radius > kMostRadius) return Status::invalid;
    const auto known = channelOf(*guide, channel);
    if (!known) return Status::unsupported;
    // All three start from the guide's layout, and readFrom adds only data and pitch. Input and
    // output are thus read as the guide's format, whatever their own says.
    Channel i = *known, p = i, out = i;
    if (!readFrom(guide, i) || !readFrom(input, p) || !readFrom(output, out)) return Status::invalid;
    // Halved for chroma after the range check, so that the window covers about the same part of
    // the picture: 17 becomes 8.
    radius >>= i.shift;
    const FilteredPart part{i.width, i.height, partOf(rect, i.width, i.height, i.shift), bands};
    return forMeanFits<4, 2>(nullptr, part, radius, samplesOf(i, p), lineFit(radius, positive(eps), kTop8),
                             [&](int y, const auto& mean) {
                                 for (int x = part.rect.left; x < part.rect.right; ++x) {
                                     // Slopes come in 1/1024 and offsets in 1/16; times 64 brings
                                     // both to 1/1024. With a = 512, b = 800 and a guide of 100
                                     // this is (51200 + 51200) >> 10 = 100.
                                     const int value = (mean(x, 0) * i.at(x, y) + mean(x, 1) * 64) >> 10;
                                     out.at(x, y) = narrow(value);
                                 }
                             });
}

// Negative values are stored in two's complement, so -1 becomes the byte 255.
uint8_t signedByte(int value) { return static_cast<uint8_t>(clampTo(value, -128, 127)); }

/// What the functions on planes of 16 bits have in common. `use` as in forMeanFits.
template <class Use>
int32_t filter16(const __tag_PXFR_OFFSCREEN* guide, const int16_t* input, int radius, const __tag_rect* rect,
                 int mode, int pitch, double eps, const Use& use) {
    // pitch counts values, not bytes, and may not be less than the guide's width.
    if (!guide || !input || radius < 0 || radius > kMostRadius16 || pitch < guide->width) return TOV_INVALID;
    // Formats with three bytes to a pixel are refused; of the others only the first channel
    // guides.
    const bool known = guide->format != TOV_BGR888 && guide->format != TOV_YUV && channelOf(*guide, 0);
    if (!known || mode < 0 || mode > 1) return TOV_UNSUPPORTED;
    Channel i = *channelOf(*guide, 0);
    if (!readFrom(guide, i)) return TOV_INVALID;
    const Plane<const int16_t> p{input, i.width, i.height, ptrdiff_t{2} * pitch};
    const FilteredPart part{i.width, i.height, partOf(rect, i.width, i.height, 0), kBands};
    const auto rows = [&](int y, const auto& mean) {
        for (int x = part.rect.left; x < part.rect.right; ++x) use(x, y, i.at(x, y), mean(x, 0), mean(x, 1));
    };
    // Mode 0 fits in whole numbers and does not use eps; mode 1 fits in floating point. Their
    // results are scaled differently, which each `use` has to undo by mode.
    if (mode == 0)
        return code(forMeanFits<4, 2>(nullptr, part, radius, samplesOf(i, p), wholeFit(radius), rows));
    return code(forMeanFits<4, 2>(nullptr, part, radius, samplesOf(i, p),
                                  lineFit(radius, positive(eps), kTop16), rows));
}

}  // namespace

int32_t KME_GuidedFilter1D(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                           const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                           const __tag_PXFR_OFFSCREEN* output, double eps) {
    const WorkMemory callers(memory);
    // eps loses its fraction here, so 0.9 becomes 0, which positive then lifts to 1e-9.
    return code(filterInto(output, guide, input, 0, radius, rect, kBands, truncSat<int>(eps), clampU8));
}

int32_t KME_GuidedFilter1DS(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                            const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                            const __tag_PXFR_OFFSCREEN* output, double eps) {
    const WorkMemory callers(memory);
    // Unlike the function above, this one keeps the fraction of eps and writes signed bytes.
    return code(filterInto(output, guide, input, 0, radius, rect, 1, eps, signedByte));
}

int32_t GuidedFilter1D_3C(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                          const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                          const __tag_PXFR_OFFSCREEN* output) {
    const WorkMemory callers(memory);
    // Refused up front, because otherwise channel 0 would be filtered and written before channel 1
    // failed.
    if (guide && guide->format == TOV_GRAY8) return TOV_UNSUPPORTED;
    for (int channel = 0; channel < 3; ++channel) {
        const Status status = filterInto(output, guide, input, channel, radius, rect, 1, 4, clampU8);
        if (status != Status::ok) return code(status);
    }
    return TOV_OK;
}

int32_t KME_GuidedFilter1DS16(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide, const int16_t* input,
                              int32_t radius, const __tag_rect* rect, int16_t* output, int32_t mode,
                              int32_t pitch, double eps) {
    const WorkMemory callers(memory);
    if (!output) return TOV_INVALID;
    return filter16(guide, input, radius, rect, mode, pitch, eps, [=](int x, int y, int i, int a, int b) {
        // Mode 0 has both parts in 1/256. Mode 1 has them in 1/1024 and 1/16, as filterInto does.
        // The product is taken in 64 bits because a slope can be large.
        const int64_t value = mode == 0 ? (int64_t{a} * i + b) >> 8 : (int64_t{a} * i + b * 64) >> 10;
        output[int64_t{y} * pitch + x] = static_cast<int16_t>(value);
    });
}

int32_t KME_GuidedFilter1DS16_AB(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                                 const int16_t* input, int32_t radius, const __tag_rect* rect, int16_t* meanA,
                                 int32_t* meanB, int32_t mode, int32_t pitch, float eps) {
    const WorkMemory callers(memory);
    if (!meanA || !meanB) return TOV_INVALID;
    return filter16(guide, input, radius, rect, mode, pitch, double{eps},
                    [=](int x, int y, int, int a, int b) {
                        const int64_t i = int64_t{y} * pitch + x;
                        meanA[i] = static_cast<int16_t>(clampTo(a, -32768, 32767));
                        // Times 64 puts the offset on the slope's scale, so a reader computes a *
                        // i + b in either mode and shifts by 8 for mode 0 or by 10 for mode 1.
                        meanB[i] = mode == 0 ? b : b * 64;
                    });
}

int32_t GuidedFilter_circle(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                            const __tag_PXFR_OFFSCREEN* input, const __tag_PXFR_OFFSCREEN* output,
                            int32_t iterations, int32_t plane, double eps) {
    constexpr int kRadius = 16;
    Plane<uint8_t> planes[3][4];
    const __tag_PXFR_OFFSCREEN* const images[] = {guide, input, output};
    for (int i = 0; i < 3; ++i) {
        if (!images[i] || plane < 0 || plane > 3) return TOV_INVALID;
        const Status status = planesOf(*images[i], planes[i]);
        if (status != Status::ok) return code(status);
        const Plane<uint8_t>& p = planes[i][plane];
        // The plane must have the full size of its image, so halved chroma planes are turned away.
        if (!p || p.width != images[i]->width || p.height != images[i]->height) return TOV_UNSUPPORTED;
        if (p.width != guide->width || p.height != guide->height) return TOV_INVALID;
    }
    const Plane<uint8_t> i = planes[0][plane], p = planes[1][plane], out = planes[2][plane];
    const int64_t pixels = int64_t{i.width} * i.height;
    const WorkMemory callers(memory);
    // One block holds three pictures: the guide filtered by itself, the latest filtered result and
    // the running result.
    const auto block = Buf<uint8_t>::alloc(3 * pixels);
    if (!block) return TOV_NO_MEMORY;
    // Dresses up a bare plane as a gray image, which lets filterInto work on any plane of any
    // format.
    const auto gray = [&](uint8_t* data, ptrdiff_t pitch) {
        return __tag_PXFR_OFFSCREEN{TOV_GRAY8, i.width, i.height, {data}, {static_cast<int32_t>(pitch)}};
    };
    const auto self = gray(block.data(), i.width), filtered = gray(block.data() + pixels, i.width),
               result = gray(block.data() + 2 * pixels, i.width), by = gray(i.data, i.pitch);
    // Signed bytes would end at 127 here.
    const auto filter = [&](const __tag_PXFR_OFFSCREEN& from, const __tag_PXFR_OFFSCREEN& to) {
        return filterInto(&to, &by, &from, 0, kRadius, nullptr, 1, eps, clampU8);
    };
    Status status = filter(by, self);
    for (int y = 0; y < i.height; ++y)
        std::copy_n(p.row(y), i.width, result.planes[0] + int64_t{y} * i.width);
    // Each pass filters the previous result again. With no iterations the input comes out
    // unchanged.
    for (int32_t pass = 0; pass < iterations && status == Status::ok; ++pass) {
        status = filter(result, filtered);
        for (int64_t k = 0; k < pixels; ++k) {
            const int own = i.at(static_cast<int>(k % i.width), static_cast<int>(k / i.width));
            // Adds back 8/10 of the detail that the guide loses when filtered by itself. With
            // filtered 100, self 90 and own 110 this is (1000 - 720 + 880) / 10 = 116.
            result.planes[0][k] =
                clampU8((10 * filtered.planes[0][k] - 8 * self.planes[0][k] + 8 * own) / 10);
        }
    }
    // The output is written only after every pass has succeeded, so a failed filter leaves it
    // untouched and it may share memory with the guide or the input.
    if (status != Status::ok) return code(status);
    for (int y = 0; y < i.height; ++y)
        std::copy_n(result.planes[0] + int64_t{y} * i.width, i.width, out.row(y));
    return TOV_OK;
}

int32_t BilateralFilter1D(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image, int32_t radius,
                          int32_t range, const __tag_rect* rect, const __tag_PXFR_OFFSCREEN* output) {
    const WorkMemory callers(memory);
    Plane<uint8_t> from[4], to[4];
    if (!image || !output) return TOV_INVALID;
    if (!channelOf(*image, 0)) return TOV_UNSUPPORTED;
    if (planesOf(*image, from) != Status::ok || planesOf(*output, to) != Status::ok ||
        output->format != image->format || output->width != image->width || output->height != image->height) {
        return TOV_INVALID;
    }
    // Carries over the other planes and what lies outside the rectangle. When output and image are
    // the same memory this is already in place.
    for (int p = 0; p < 4 && from[0].data != to[0].data; ++p) copyPlane(from[p], to[p]);
    // The square is unsigned, so a negative range acts like a positive one. A quarter of it is the
    // square of half the range: 20 gives 400 >> 2 = 100 as eps.
    const auto squared = static_cast<uint32_t>(range) * static_cast<uint32_t>(range);
    // The image is its own guide, so steps much larger than the range survive while smaller
    // differences are smoothed.
    return code(filterInto(output, image, image, 0, radius, rect, 1, squared >> 2, clampU8));
}
