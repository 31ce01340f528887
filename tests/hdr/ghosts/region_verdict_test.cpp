/*
 * Pins down the limits at which judgeRegion changes its verdict on a region of cells. One table
 * pairs the facts about a region with a scene and the verdict expected, and a single loop runs
 * through it. Neighbouring cases often differ in just one number, so that a limit which shifts by
 * one makes a case fail.
 */
#include "hdr/ghosts/region_verdict.h"

#include <gtest/gtest.h>

namespace tov {
namespace {

constexpr auto lost = RegionVerdict::lostByReference, exposure = RegionVerdict::exposure,
               ghost = RegionVerdict::ghost, large = RegionVerdict::largeGhost;

/// Just below and above every limit, on a grid of 80 x 60 cells.
TEST(RegionVerdict, ChangesAtItsLimits) {
    // All scenes share a grid of 80 x 60 = 4800 cells. The night and people scenes each turn on
    // one flag of the day scene, and dim differs from people only in its last number, 16 for 17.
    // That alone turns the same face from exposure into largeGhost.
    static constexpr RegionScene day = {4800, 80, 60, false, false, 17},
                                 night = {4800, 80, 60, false, true, 17},
                                 people = {4800, 80, 60, true, false, 17},
                                 dim = {4800, 80, 60, true, false, 16};
    // A case without a scene is judged by day, and facts that it leaves out keep their defaults.
    // Designated initializers must follow the order in which the fields are declared. For the
    // limits, take 101 black cells with 150 white ones: a quarter of 403 is 100.75, which 101
    // exceeds, but a quarter of 404 is exactly 101, so only the first is a large ghost. At size
    // 399, 100 black cells are also more than a quarter, yet the verdict stays exposure, since
    // more than 100 are needed as well.
    const struct {
        RegionFacts region;
        RegionVerdict verdict;
        RegionScene scene = day;
    } cases[] = {
        // What the darkest frame shows in full, or what is small and not black there.
        {{.size = 900, .detail = 900, .black = 400}, lost},
        {{.size = 24, .detail = 1, .brightDiff = 1, .black = 1}, lost},
        {{.size = 25, .detail = 1, .brightDiff = 1, .black = 1}, ghost},
        {{.size = 24, .detail = 1, .black = 2}, ghost},
        {{.size = 24}, ghost},
        {{.size = 39, .detail = 1, .black = 1}, lost},
        {{.size = 40, .detail = 1, .black = 1}, ghost},
        // Something white in it: small regions,
        {{.size = 99, .cols = 19, .rows = 14, .detail = 1, .black = 9, .white = 3}, lost},
        {{.size = 100, .cols = 19, .rows = 14, .detail = 1, .black = 9, .white = 3}, exposure},
        {{.size = 99, .cols = 20, .rows = 14, .detail = 1, .white = 3}, exposure},
        {{.size = 99, .cols = 19, .rows = 15, .detail = 1, .white = 3}, exposure},
        {{.size = 99, .cols = 19, .rows = 14, .detail = 1, .black = 10, .white = 10}, exposure},
        {{.size = 99, .cols = 19, .rows = 14, .detail = 1, .white = 2}, ghost},
        {{.size = 99, .cols = 19, .rows = 14, .detail = 1, .white = 3}, exposure, people},
        // lamps at night,
        {{.size = 150, .cols = 30, .detail = 1, .lights = 1, .white = 3}, lost, night},
        {{.size = 150, .cols = 30, .detail = 1, .lights = 0, .white = 3}, exposure, night},
        {{.size = 150, .cols = 30, .detail = 1, .lights = 1, .white = 3}, exposure},
        // and the whiter, the larger.
        {{.size = 133, .cols = 30, .detail = 1, .white = 11}, lost},
        {{.size = 133, .cols = 30, .detail = 1, .white = 10}, exposure},
        {{.size = 134, .cols = 30, .detail = 1, .white = 11}, exposure},
        {{.size = 199, .cols = 30, .detail = 1, .white = 31}, lost},
        {{.size = 199, .cols = 30, .detail = 1, .white = 30}, exposure},
        {{.size = 200, .cols = 30, .detail = 1, .white = 31}, exposure},
        {{.size = 479, .cols = 30, .detail = 1, .white = 51}, lost},
        {{.size = 479, .cols = 30, .detail = 1, .white = 50}, exposure},
        {{.size = 480, .cols = 30, .detail = 1, .white = 51}, exposure},
        // The rest.
        {{.size = 100, .white = 3}, ghost},
        {{.size = 101, .white = 3}, exposure},
        {{.size = 101, .detail = 1, .white = 2}, exposure},
        {{.size = 101, .detail = 2, .white = 2}, ghost},
        {{.size = 1000, .detail = 1, .black = 180, .white = 200}, exposure},
        {{.size = 1000, .detail = 1, .black = 181, .white = 200}, large},
        {{.size = 1000, .detail = 1, .black = 100, .white = 100}, exposure},
        {{.size = 1000, .detail = 1, .black = 101, .white = 100}, large},
        {{.size = 403, .detail = 1, .black = 101, .white = 150}, large},
        {{.size = 404, .detail = 1, .black = 101, .white = 150}, exposure},
        {{.size = 399, .detail = 1, .black = 100, .white = 150}, exposure},
        // Faces that the darkest frame doesn't show.
        {{.size = 150, .detail = 1, .black = 10, .face = 1, .white = 20}, exposure, people},
        {{.size = 150, .detail = 1, .black = 10, .face = 1, .white = 20}, large, dim},
        {{.size = 150, .detail = 1, .black = 10, .face = 0, .white = 20}, exposure, dim},
        {{.size = 100, .detail = 1, .black = 11, .face = 1, .white = 10}, large, people},
    };
    // EXPECT lets the loop go on, so one run shows all cases that fail. The number in the message
    // counts from zero through the table and shifts when a case is inserted before it.
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(judgeRegion(cases[i].region, cases[i].scene), cases[i].verdict)
            << "case " << i << ", size " << cases[i].region.size;
}

}  // namespace
}  // namespace tov
