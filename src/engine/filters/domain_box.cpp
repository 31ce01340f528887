/*
 * Averages each sample of a row with those whose positions lie close to its own, and writes the
 * means as a column of the output. forWindows finds the window of each sample and hands over its
 * sum and count, which meanOf turns into the mean. The explicit instantiations at the end are the
 * type combinations that callers can link against.
 */
#include "engine/filters/domain_box.h"

#include <algorithm>

#include "engine/filters/domain_windows.h"
#include "imgproc/parallel/bands.h"

namespace tov {

template <class Sample, class Position, MeanRounding rounding>
void domainBoxPass(QcvParallelPool* pool, Plane<const Sample> in, Plane<Sample> out,
                   Plane<const Position> positions,
                   std::conditional_t<std::is_floating_point_v<Position>, float, int> radius) {
    using Sum = std::conditional_t<std::is_floating_point_v<Sample>, float,
                                   std::conditional_t<std::is_signed_v<Sample>, int32_t, uint32_t>>;
    // Half of 2^15, the fixed-point unit of the mean. Two samples of 10 and 11 have a mean of
    // 10.5, which becomes 11 with it and 10 without.
    constexpr int kHalf = rounding == MeanRounding::nearest ? 16384 : 0;
    // A negative radius counts as 0.
    const auto reach = std::max<decltype(radius)>(0, radius);
    // Row y writes only column y of `out`, so that rows can run in parallel. `out` must not
    // overlap `in`, which other rows may still be reading.
    forEachRow(pool, in.height, [=](int y) {
        forWindows<Sum>(in.row(y), positions.row(y), in.width, reach, [=](int x, Sum sum, int count) {
            out.at(y, x) = static_cast<Sample>(meanOf<kHalf>(sum, count));
        });
    });
}

// The template's body is visible only here, so each alias in the header needs its instantiation
// below; a new combination would compile at the caller but fail to link.
template void domainBoxPass<uint8_t, uint16_t, MeanRounding::nearest>(QcvParallelPool*, Plane<const uint8_t>,
                                                                      Plane<uint8_t>, Plane<const uint16_t>,
                                                                      int);
template void domainBoxPass<uint8_t, uint16_t, MeanRounding::down>(QcvParallelPool*, Plane<const uint8_t>,
                                                                   Plane<uint8_t>, Plane<const uint16_t>,
                                                                   int);
template void domainBoxPass<uint16_t, uint16_t, MeanRounding::nearest>(QcvParallelPool*,
                                                                       Plane<const uint16_t>, Plane<uint16_t>,
                                                                       Plane<const uint16_t>, int);
template void domainBoxPass<int16_t, int16_t, MeanRounding::down>(QcvParallelPool*, Plane<const int16_t>,
                                                                  Plane<int16_t>, Plane<const int16_t>, int);
template void domainBoxPass<float, float, MeanRounding::nearest>(QcvParallelPool*, Plane<const float>,
                                                                 Plane<float>, Plane<const float>, float);

}  // namespace tov
