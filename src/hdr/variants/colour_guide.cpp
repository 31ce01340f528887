// Filters a plane along the edges of all three channels of a guide.
#include <algorithm>
#include <array>
#include <cmath>

#include "base/numeric.h"
#include "hdr/frames/window_fits.h"
#include "imgproc/image/layout.h"
#include "tovalin/toolkit/hdr_filters.h"

using namespace tov;

namespace {

// Smooths a plane but keeps the edges that a guide shows in any of its three channels. For each
// window, fill supplies the samples to be summed and fit turns the sums into three slopes and an
// offset that predict the input from the guide. The last function passed to forMeanFits applies
// the averaged coefficients to the guide's own bytes at each pixel. Channels hides the guide's
// format from both entry points and has to be opened before it is read.
constexpr double kEps = 16;
// The largest window has 101 * 101 = 10201 pixels. Even with products of 255 * 255 its sum is
// 663320025, well within 32 bits.
constexpr int kMostRadius = 50;  // sums of a window's offsets fit 32 bits

using Vector = std::array<double, 3>;

/// The covariances of the channels: 00, 01, 02, 11, 12, 22.
using Symmetric = std::array<double, 6>;

/// Solves s x = v. Zeros for a singular s.
Vector solve(const Symmetric& s, const Vector& v) {
    // These are the cofactors of the matrix. They are symmetric like the matrix itself, so six of
    // them make up the whole inverse once divided by the determinant.
    const double k00 = s[3] * s[5] - s[4] * s[4], k01 = s[2] * s[4] - s[1] * s[5],
                 k02 = s[1] * s[4] - s[2] * s[3], k11 = s[0] * s[5] - s[2] * s[2],
                 k12 = s[1] * s[2] - s[0] * s[4], k22 = s[0] * s[3] - s[1] * s[1];
    const double a = s[2] * k02, b = s[4] * k12, c = s[5] * k22, determinant = a + b + c;
    // The limit is relative to the terms of the determinant, so it works for small and large
    // covariances alike. The comparison includes equality to catch a matrix of zeros, where both
    // sides are 0.
    if (std::fabs(determinant) <= 1e-15 * (std::fabs(a) + std::fabs(b) + std::fabs(c))) return {};
    return {(k00 * v[0] + k01 * v[1] + k02 * v[2]) / determinant,
            (k01 * v[0] + k11 * v[1] + k12 * v[2]) / determinant,
            (k02 * v[0] + k12 * v[1] + k22 * v[2]) / determinant};
}

/// What is summed up in windows: the channels, the input, its products with them, and theirs.
enum Sample { kChannel = 0, kInput = 3, kWithInput = 4, kProduct = 7, kSamples = 13 };

/// The three bytes that belong to each pixel of a guide.
class Channels {
  public:
    /// Unsupported: a format without three channels of bytes.
    Status open(const __tag_PXFR_OFFSCREEN* guide) {
        if (!guide) return Status::invalid;
        switch (guide->format) {
            case TOV_NV12:
            case TOV_NV21:
            case TOV_YUV:
            case TOV_I444: {
                const Layout& layout = *layoutOf(guide->format);
                samples_ = {layout.y, layout.u, layout.v};
                break;
            }
            case TOV_BGR888:
            case TOV_RGB888:
                // All channels share plane 0, start at bytes 0, 1 and 2 and advance by 3. They
                // keep the order in memory, so BGR and RGB differ only in which channel comes
                // first, and the fit treats all channels alike.
                samples_ = {{{0, 0, 3}, {0, 1, 3}, {0, 2, 3}}};
                break;
            default:
                return Status::unsupported;
        }
        width_ = guide->width;
        height_ = guide->height;
        return planesOf(*guide, planes_);
    }

    /// Edge pixels repeat outside, and the last chroma sample serves an odd row or column, too.
    int at(int channel, int x, int y) const {
        const Samples& s = samples_[static_cast<size_t>(channel)];
        const Plane<uint8_t>& plane = planes_[s.plane];
        // The pixel is clamped before it is scaled down to a chroma sample, and the sample is
        // limited again below. In a guide 5 wide with halved chroma, x = 4 leads to column 2; if a
        // chroma row holds only 4 bytes in steps of 2, column 1 is used.
        const int column = clampTo(x, 0, width_ - 1) >> s.shiftX, row = s.row(clampTo(y, 0, height_ - 1));
        return plane.row(
            std::min(row, plane.height - 1))[s.offset + std::min(column, plane.width / s.step - 1) * s.step];
    }

  private:
    std::array<Samples, 3> samples_{};
    Plane<uint8_t> planes_[4];
    int width_ = 0, height_ = 0;
};

}  // namespace

// Each output needs room for width + 2 * radius bytes, the first of them for column left - radius.
// With left = 0 and radius = 2, the first two bytes repeat column 0. A guide that cannot be opened
// leaves the outputs untouched.
void GuidedFilter3D_SplitRow(const __tag_PXFR_OFFSCREEN* guide, int32_t radius, int32_t left, int32_t width,
                             int32_t row, uint8_t* c0, uint8_t* c1, uint8_t* c2) {
    Channels channels;
    if (channels.open(guide) != Status::ok) return;
    uint8_t* const out[] = {c0, c1, c2};
    for (int c = 0; c < 3; ++c) {
        for (int32_t i = 0; i < width + 2 * radius; ++i) {
            out[c][i] = static_cast<uint8_t>(channels.at(c, left - radius + i, row));
        }
    }
}

int32_t GuidedFilter3D(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* guide,
                       const __tag_PXFR_OFFSCREEN* input, int32_t radius, const __tag_rect* rect,
                       const __tag_PXFR_OFFSCREEN* output) {
    const WorkMemory callers(memory);
    Channels channels;
    const Status status = channels.open(guide);
    if (status != Status::ok) return code(status);
    const int width = guide->width, height = guide->height;
    const auto bytesOf = [&](const __tag_PXFR_OFFSCREEN* image) {
        // An image without a first plane, or smaller than the guide, becomes an empty plane, which
        // the check below turns into TOV_INVALID.
        if (!image || !image->planes[0] || image->width < width || image->height < height)
            return Plane<uint8_t>{};
        return Plane<uint8_t>{image->planes[0], width, height,
                              image->pitches[0] ? image->pitches[0] : image->width};
    };
    const Plane<uint8_t> in = bytesOf(input), out = bytesOf(output);
    if (!in || !out || radius < 0 || radius > kMostRadius) return TOV_INVALID;

    FilteredPart part{width, height, {0, 0, width, height}};
    if (rect) {
        part.rect = {std::max(rect->left, 0), std::max(rect->top, 0), std::min(rect->right, width),
                     std::min(rect->bottom, height)};
    }
    const auto fill = [&](int y, int first, int end, int32_t* s) {
        for (int x = first; x < end; ++x, s += kSamples) {
            s[kInput] = in.at(x, y);
            // The products are written in the order 00, 01, 02, 11, 12, 22, which fit copies
            // straight into a Symmetric.
            int32_t* product = s + kProduct;
            for (int c = 0; c < 3; ++c) s[kChannel + c] = channels.at(c, x, y);
            for (int c = 0; c < 3; ++c) {
                s[kWithInput + c] = s[kChannel + c] * s[kInput];
                for (int d = c; d < 3; ++d) *product++ = s[kChannel + c] * s[kChannel + d];
            }
        }
    };
    const int count = (2 * radius + 1) * (2 * radius + 1);
    const auto fit = [&](const auto& sum, int32_t* to) {
        to[0] = to[1] = to[2] = 0;
        to[3] = static_cast<int32_t>(int64_t{16} * sum(kInput) / count);
        // A window that is all 0 or all 255 needs no slopes. For 255 the offset is 16 * 255 =
        // 4080, and the last step gives 4080 * 64 >> 10 = 255 exactly.
        if (sum(kInput) <= 0 || sum(kInput) >= 255 * count) return;
        const double share = 1.0 / count, level = sum(kInput) * share;
        Vector mean, with;
        Symmetric covariance;
        for (int c = 0; c < 3; ++c) mean[static_cast<size_t>(c)] = sum(kChannel + c) * share;
        size_t i = 0;
        for (size_t c = 0; c < 3; ++c) {
            with[c] = sum(kWithInput + static_cast<int>(c)) * share - mean[c] * level;
            for (size_t d = c; d < 3; ++d, ++i) {
                // kEps on the diagonal keeps the system solvable where the guide is flat, and
                // pulls slopes towards 0 where it varies little. If one channel varies by 48, the
                // others are flat and the input equals that channel, its slope is 48 / (48 + 16) =
                // 0.75.
                covariance[i] =
                    sum(kProduct + static_cast<int>(i)) * share - mean[c] * mean[d] + (c == d ? kEps : 0);
            }
        }
        const Vector a = solve(covariance, with);
        // Slopes are kept in units of 1/1024 and the offset in units of 1/16, so 0.75 becomes 768.
        for (size_t c = 0; c < 3; ++c) to[c] = truncSat<int32_t>(a[c] * 1024);
        to[3] = truncSat<int32_t>((level - (a[0] * mean[0] + a[1] * mean[1] + a[2] * mean[2])) * 16);
    };
    return code(forMeanFits<kSamples, 4>(nullptr, part, radius, fill, fit, [&](int y, const auto& mean) {
        for (int x = part.rect.left; x < part.rect.right; ++x) {
            // The factor 64 lifts the offset from sixteenths to the 1/1024 of the slopes, so that
            // one shift by 10 serves the whole sum.
            int value = mean(x, 3) * 64;
            for (int c = 0; c < 3; ++c) value += mean(x, c) * channels.at(c, x, y);
            out.at(x, y) = clampU8(value >> 10);
        }
    }));
}
