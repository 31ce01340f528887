#include "hdr/masks/lazy_snapping.h"

#include <algorithm>
#include <cmath>

#include "images.h"

namespace tov::bench {
namespace {

constexpr int kWidth = 500, kHeight = 374;  // an eighth of a 12-megapixel frame

/// Discs of three sizes on a grid: sure within the inner ring, possible within the outer one. `open` is the
/// width in pixels of what the cut has to decide.
struct Masks {
    explicit Masks(int open) : sure(kWidth, kHeight), possible(kWidth, kHeight) {
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const double r = std::hypot(x % 125 - 62, y % 125 - 62), radius = 20 + 10 * (x / 125 % 3);
                sure.plane().at(x, y) = r < radius - open / 2.0 ? 255 : 0;
                possible.plane().at(x, y) = r < radius + open / 2.0 ? 255 : 0;
            }
        }
    }
    Image<uint8_t> sure, possible;
};

/// Soft shapes with noise, as in photographs.
Image<uint8_t> photo(int noise, unsigned seed) {
    Image<uint8_t> image(kWidth, kHeight, seed);
    for (int y = 0; y < kHeight; ++y) {
        for (int x = 0; x < kWidth; ++x) {
            uint8_t& p = image.plane().at(x, y);
            p = static_cast<uint8_t>(128 + 80 * std::sin(x * 0.11) * std::cos(y * 0.07) + p % noise);
        }
    }
    return image;
}

void snapDifference(benchmark::State& state) {
    const Masks masks(static_cast<int>(state.range(0)));
    Image<uint8_t> a = photo(8, 1), b = photo(24, 2), out(kWidth, kHeight);
    Image<uint8_t> sure = masks.sure, possible = masks.possible;
    for (auto _ : state) {
        if (lazy_snapping_diffmask(a, b, sure, possible, out) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(snapDifference)->Arg(10)->Arg(30)->UseRealTime()->Unit(benchmark::kMillisecond);

void snapColour(benchmark::State& state) {
    const Masks masks(static_cast<int>(state.range(0)));
    Image<uint8_t> u = photo(4, 1), v = photo(4, 2), out(kWidth, kHeight);
    Image<uint8_t> sure = masks.sure, possible = masks.possible;
    for (auto _ : state) {
        if (lazy_snapping_uvmask(u, v, sure, possible, out) != Status::ok) state.SkipWithError("");
    }
}
BENCHMARK(snapColour)->Arg(10)->Arg(30)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tov::bench
