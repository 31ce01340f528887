/*
 * Times the body detector on one synthetic picture of a person in a room, once with HBD_FIND and
 * once with HBD_FOLLOW. A run keeps one detector for its whole loop, so starting and closing the
 * engine stay out of the time.
 */
#include <benchmark/benchmark.h>

#include "bodies/figure.h"
#include "tovalin/bodies.h"

namespace tov::bench {

/// A 12-megapixel frame, as the depth of a pair asks for it.
static void findBodies(benchmark::State& state) {
    test::Picture person = test::personInRoom(4000, 3000);
    const __tag_PXFR_OFFSCREEN frame = person.frame();
    TovBodyDetector* detector;
    if (Tovalin_HBD_InitEngine(nullptr, &detector) != TOV_OK) return state.SkipWithError("no detector");
    HbdResult result;
    for (auto _ : state) {
        Tovalin_HBD_Detection(nullptr, detector, &frame, static_cast<int32_t>(state.range(0)), &result);
    }
    Tovalin_HBD_UinitEngine(nullptr, &detector);
}
BENCHMARK(findBodies)->Arg(HBD_FIND)->Arg(HBD_FOLLOW)->Unit(benchmark::kMillisecond);

}  // namespace tov::bench
