#include "engine/variants/features/ordinal.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kMargin = 8;  ///< of a patch around its disc

/// Calls body(x, y) for the pixels of a disc around (0, 0).
template <class Body>
void forDisc(int size, Body body) {
    const int r = size / 2;
    for (int y = -r; y < size - r; ++y)
        for (int x = -r; x < size - r; ++x)
            if (x * x + y * y <= r * r) body(x, y);
}

/// Where a patch begins that has the point in its middle, or as near as the image allows.
int patchStart(float centre, int size, int length) {
    const int start = truncSat<int>(std::floor(centre - static_cast<float>(size / 2)));
    if (start < 1) return 0;
    return start + size >= length ? length - 1 - size : start;
}

bool fitTogether(const DescribeParams& p) {
    if (p.patchSize < 1 || p.centreBins < 4 || p.levelBins < 4 || p.sampleCount < 0 || p.sampleCount > 8 ||
        p.sampleRadius < 0 || p.sampleRadius > kMargin)
        return false;
    return p.centreBins * std::pow(p.levelBins, p.sampleCount) == p.descriptorLength;
}

/// The disc's pixels and their neighbours, as steps from the disc's middle in one image.
class Disc {
  public:
    Status build(const DescribeParams& params, ptrdiff_t pitch) {
        const int size = params.patchSize;
        neighbours_ = params.sampleCount;
        base_ = params.levelBins;
        centreBins_ = params.centreBins;
        codes_ = params.descriptorLength / params.centreBins;
        const Buf<Offset> table = Buf<Offset>::alloc(int64_t{size} * size * neighbours_);
        steps_ = Buf<ptrdiff_t>::alloc(int64_t{size} * size * (1 + neighbours_));
        if (!table || !steps_) return Status::noMemory;
        buildRotatedOffsetTable(table.data(), neighbours_, size, params.sampleRadius);
        ptrdiff_t* out = steps_.data();
        forDisc(size, [&](int x, int y) {
            const int r = size / 2;
            const Offset* const around = table.data() + (int64_t{x + r} * size + y + r) * neighbours_;
            *out++ = y * pitch + x;
            for (int k = 0; k < neighbours_; ++k) *out++ = around[k].y * pitch + around[k].x;
            ++pixels_;
        });
        return Status::ok;
    }

    void describePatch(const uint8_t* middle, float* descriptor) const {
        if (pixels_ < centreBins_) return;
        uint8_t level[256];
        rankLevels(middle, level);
        const ptrdiff_t* step = steps_.data();
        for (int i = 0; i < pixels_; ++i) {
            int bin = level[middle[*step++]] * codes_;
            for (int k = 0, weight = 1; k < neighbours_; ++k, weight *= base_)
                bin += level[middle[*step++]] * weight;
            ++descriptor[bin];
        }
        normalizeClipDescriptor(descriptor, centreBins_ * codes_, 1);
    }

  private:
    /// Four levels that each have about as many of the disc's pixels.
    void rankLevels(const uint8_t* middle, uint8_t (&level)[256]) const {
        int count[256] = {};
        for (int i = 0; i < pixels_; ++i) ++count[middle[steps_[int64_t{i} * (1 + neighbours_)]]];
        const int part = pixels_ / base_;
        int sum = 0;
        for (int g = 0; g < 256; ++g) {
            sum += count[g];
            level[g] = static_cast<uint8_t>((sum > part - 1) + (sum > 2 * part - 1) + (sum > 3 * part - 1));
        }
    }

    int neighbours_ = 0, base_ = 0, centreBins_ = 0, codes_ = 0;
    int pixels_ = 0;
    Buf<ptrdiff_t> steps_;
};

}  // namespace

void buildRotatedOffsetTable(Offset* table, int count, int size, int distance) {
    const int r = size / 2;
    forDisc(size, [&](int x, int y) {
        auto angle = static_cast<float>(std::atan2(double(y), double(x)));
        // One direction, not two that round apart.
        if (std::fabs(angle - std::numbers::pi) < 0x1p-23) angle = -std::numbers::pi_v<float>;
        for (int k = 0; k < count; ++k) {
            const float a = angle + static_cast<float>(2 * std::numbers::pi / count) * static_cast<float>(k);
            table[(int64_t{x + r} * size + y + r) * count + k] = {
                x + static_cast<int>(std::cos(a) * static_cast<float>(distance)),
                y + static_cast<int>(std::sin(a) * static_cast<float>(distance))};
        }
    });
}

Status describeFeatureSet(QcvParallelPool* pool, FeatureSet& set, const DescribeParams& params) {
    if (!fitTogether(params) || set.dim != params.descriptorLength) return Status::invalid;
    const int size = (params.patchSize | 1) + 2 * kMargin;
    Disc disc;
    TOV_TRY(disc.build(params, set.image.pitch));
    if (set.image.width <= size || set.image.height <= size) return Status::ok;
    forBands(pool, set.count, bands(4), [&](int first, int end, int) {
        for (int i = first; i < end; ++i) {
            const int left = patchStart(set.points[i].x, size, set.image.width);
            const int top = patchStart(set.points[i].y, size, set.image.height);
            disc.describePatch(&set.image.at(left + size / 2, top + size / 2), set.descriptor(i));
        }
    });
    return Status::ok;
}

void extractPatch(Plane<const uint8_t> image, int size, const FeaturePoint& point, uint8_t* patch) {
    const int left = patchStart(point.x, size, image.width), top = patchStart(point.y, size, image.height);
    for (int y = 0; y < size; ++y) std::copy_n(image.row(top + y) + left, size, patch + int64_t{y} * size);
}

void normalizeClipDescriptor(float* vector, int count, float clip) {
    const auto scale = [&](float most) {
        float square = 0;
        for (int i = 0; i < count; ++i) square += vector[i] * vector[i];
        const float norm = std::sqrt(square);
        if (norm > 0)
            for (int i = 0; i < count; ++i) vector[i] = std::min(vector[i] / norm, most);
    };
    if (clip < 1) scale(clip);
    scale(1);
}

}  // namespace tov
