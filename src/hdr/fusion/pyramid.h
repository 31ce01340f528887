// The Laplacian pyramid behind every fusion of pictures by weights. How planes are halved and doubled, and
// how numbers are rounded on the way, is said by `Rules`:
//
//     static constexpr size_t kPictures;
//     static int halved(int side, int width, int height);  // a side on the next level
//     static void halveRow(Plane<int16_t> fine, int y, int16_t* spare, Plane<int16_t> coarse);
//     static void doubleRow(Plane<int16_t> coarse, int y, int width, int height, int16_t* out);
//     static int detail(int difference);   // as it is kept
//     static int rebuilt(int value);       // a picture's value on top of a mixture
//     static int mixed(int sum, int weights, int last);
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/buf.h"
#include "base/independent.h"
#include "base/plane.h"
#include "base/status.h"
#include "imgproc/parallel/bands.h"

namespace tov {

template <class Rules>
class FusionPyramid {
  public:
    using Values = Plane<int16_t>;
    static constexpr size_t kPictures = Rules::kPictures;
    static constexpr int kMostLevels = 32;

    struct Level {
        int width, height;
        std::array<Values, kPictures> image, weight;
    };

    Status create(QcvParallelPool* pool, int width, int height, int count);

    /// For the caller to fill: level 0. Afterwards its first image is the mixture.
    Level& finest() { return levels_[0]; }
    void fuse() {
        for (int l = 0; l + 1 < count_; ++l) split(l);
        for (int l = count_ - 1; l >= 0; --l) join(l);
    }

  private:
    void split(int l);
    void join(int l);

    template <class Row>
    void forRows(int rows, const Row& row) const {
        const int64_t spare = levels_[0].width + 1;
        forBands(pool_, rows, bands(8), [&](int first, int end, int band) {
            for (int y = first; y < end; ++y) row(y, spareRows_ + band * spare);
        });
    }

    std::array<Level, kMostLevels> levels_;
    int count_ = 0;
    Buf<int16_t> memory_;
    int16_t* spareRows_ = nullptr;  ///< one for each band
    QcvParallelPool* pool_ = nullptr;
};

template <class Rules>
Status FusionPyramid<Rules>::create(QcvParallelPool* pool, int width, int height, int count) {
    pool_ = pool;
    count_ = std::clamp(count, 1, kMostLevels);
    int64_t size = 8 * (int64_t{width} + 1);
    for (int l = 0; l < count_; ++l) {
        levels_[l].width = width;
        levels_[l].height = height;
        size += 2 * static_cast<int64_t>(kPictures) * width * height;
        const int w = width, h = height;
        width = Rules::halved(w, w, h);
        height = Rules::halved(h, w, h);
    }
    memory_ = Buf<int16_t>::alloc(size);
    if (!memory_) return Status::noMemory;
    int16_t* next = memory_.data();
    for (int l = 0; l < count_; ++l) {
        Level& level = levels_[l];
        for (auto* planes : {&level.image, &level.weight})
            for (Values& p : *planes) {
                p = {next, level.width, level.height, ptrdiff_t{level.width} * ptrdiff_t{sizeof(int16_t)}};
                next += int64_t{level.width} * level.height;
            }
    }
    spareRows_ = next;
    return Status::ok;
}

/// Leaves in level `l` what level l + 1 doesn't show.
template <class Rules>
void FusionPyramid<Rules>::split(int l) {
    const Level &fine = levels_[l], &coarse = levels_[l + 1];
    forRows(coarse.height, [&](int y, int16_t* spare) {
        for (size_t i = 0; i < kPictures; ++i) {
            Rules::halveRow(fine.image[i], y, spare, coarse.image[i]);
            Rules::halveRow(fine.weight[i], y, spare, coarse.weight[i]);
        }
    });
    forRows(fine.height, [&](int y, int16_t* spare) {
        for (size_t i = 0; i < kPictures; ++i) {
            Rules::doubleRow(coarse.image[i], y, fine.width, fine.height, spare);
            int16_t* const row = fine.image[i].row(y);
            for (int x = 0; x < fine.width; ++x)
                row[x] = static_cast<int16_t>(Rules::detail(row[x] - spare[x]));
        }
    });
}

/// Mixes level `l` on top of the mixture below it, into the place of its first image.
template <class Rules>
void FusionPyramid<Rules>::join(int l) {
    const Level& level = levels_[l];
    forRows(level.height, [&](int y, int16_t* base) {
        if (l + 1 < count_) {
            Rules::doubleRow(levels_[l + 1].image[0], y, level.width, level.height, base);
        } else {
            std::fill_n(base, level.width, int16_t{0});
        }
        std::array<const int16_t*, kPictures> image, weight;
        for (size_t i = 0; i < kPictures; ++i) {
            image[i] = level.image[i].row(y);
            weight[i] = level.weight[i].row(y);
        }
        int16_t* const out = level.image[0].row(y);
        TOV_INDEPENDENT
        for (int x = 0; x < level.width; ++x) {
            int sum = 0, weights = 0, last = 0;
            for (size_t i = 0; i < kPictures; ++i) {
                last = Rules::rebuilt(image[i][x] + base[x]);
                sum += last * weight[i][x];
                weights += weight[i][x];
            }
            out[x] = static_cast<int16_t>(Rules::mixed(sum, weights, last));
        }
    });
}

}  // namespace tov
