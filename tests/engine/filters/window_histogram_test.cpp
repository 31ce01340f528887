/*
 * Walks a window over a small image and compares its running median with that of a sorted list of
 * the same pixels. One window object serves all 500 steps of a radius, so an error in its update
 * would carry into later positions.
 */
#include "engine/filters/window_histogram.h"

#include "support/guarded_plane.h"

namespace tov {
namespace {

TEST(WindowHistogram, FindsTheMedianWhereverItGoesNext) {
    test::GuardedPlane<uint8_t> image(23, 11);
    for (const int radius : {1, 2, 7}) {
        WindowHistogram window(image.view(), radius);
        // The fixed seed makes a failure repeatable.
        std::mt19937 random(1);
        int x = 5, y = 5;
        for (int step = 0; step < 500; ++step) {
            // Mostly one to the right, which is the quick way, and now and then anywhere.
            if (x < 22 && random() % 8 != 0) {
                ++x;
            } else {
                x = static_cast<int>(random() % 23);
                y = static_cast<int>(random() % 11);
            }
            std::vector<uint8_t> values;
            for (int v = y - radius; v <= y + radius; ++v) {
                // Positions outside the image repeat the nearest edge pixel. The count is odd, 9
                // values for radius 1, so the element at index size / 2 is the exact middle.
                for (int u = x - radius; u <= x + radius; ++u)
                    values.push_back(image.plane().at(std::clamp(u, 0, 22), std::clamp(v, 0, 10)));
            }
            std::sort(values.begin(), values.end());
            ASSERT_EQ(windowHistogramMedian(window, x, y), values[values.size() / 2]) << x << ", " << y;
        }
    }
}

}  // namespace
}  // namespace tov
