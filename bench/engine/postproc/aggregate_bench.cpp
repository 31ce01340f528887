// The cost aggregation of the default matcher, at its usual size and range, in place.
#include "engine/postproc/aggregate.h"

#include <algorithm>

#include "images.h"

namespace tov::bench {
namespace {

// The costs of a pixel lie side by side, so a row of the volume has kWorkWidth * kDisparities
// bytes.
constexpr int kDisparities = 128;

/// Arms as photographs give them: some areas flat, some busy.
class Arms {
  public:
    Arms() {
        for (int y = 0; y < kWorkHeight; ++y) {
            for (int x = 0; x < kWorkWidth; ++x) {
                // Blocks of 40 x 40 pixels; a third of them, along diagonals, get long arms of 33,
                // the others 5 to 16. At (80, 40), 2 + 1 = 3 gives 33; at (50, 0) the arm is 5 +
                // 350 % 12 = 7.
                const int arm = (x / 40 + y / 40) % 3 == 0 ? 33 : 5 + (x * 7 + y * 3) % 12;
                // No arm may leave the picture: at x = 3 the left one is at most 3 long.
                const auto cut = [&](int room) { return static_cast<uint8_t>(std::min(arm, room)); };
                left_.plane().at(x, y) = cut(x);
                right_.plane().at(x, y) = cut(kWorkWidth - 1 - x);
                up_.plane().at(x, y) = cut(y);
                down_.plane().at(x, y) = cut(kWorkHeight - 1 - y);
            }
        }
    }
    operator CrossArms() { return {left_, right_, up_, down_}; }

  private:
    Image<uint8_t> left_{kWorkWidth, kWorkHeight}, right_{kWorkWidth, kWorkHeight},
        up_{kWorkWidth, kWorkHeight}, down_{kWorkWidth, kWorkHeight};
};

// Both orders of the passes have the same signature, so one body serves them as a template
// argument.
template <auto aggregate>
void aggregateInPlace(benchmark::State& state) {
    Arms arms;
    Image<uint8_t> costs(kWorkWidth * kDisparities, kWorkHeight);
    const CostVolume<uint8_t> volume{costs.plane().data, kDisparities, kWorkWidth * kDisparities};
    for (auto _ : state) {
        if (aggregate(pool(), nullptr, volume, volume, arms, {kWorkWidth, kWorkHeight}) != Status::ok) {
            state.SkipWithError("");
        }
    }
}
BENCHMARK(aggregateInPlace<crossAggregateVH>)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(aggregateInPlace<crossAggregateHV>)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tov::bench
