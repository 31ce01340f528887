/*
 * Encodes several calibration layouts into containers and compares the decoded doubles with values
 * worked out by hand. Inputs are built so that a result shows its origin, by numbers equal to
 * their index or offset or by two unlike cameras. In the common form a camera takes ten doubles,
 * the last two of which hold an image size times 100 plus a coefficient; rotation and translation
 * follow from index 20. Later tests compare the named functions with the numbered one, and check
 * the long form together with its depth decoder.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>
#include <vector>

#include "calib/container.h"
#include "tovalin/calibration.h"

namespace tov {
namespace {

using Bytes = std::vector<uint8_t>;
using Doubles = std::vector<double>;

/// The values that a layout is encoded to.
Doubles encoded(uint32_t layout, const Bytes& input, uint32_t segment = 0) {
    // out starts with zeros and has room for 64 doubles, so what a shorter segment leaves unfilled
    // compares as 0.
    Bytes stored(kContainerSize);
    Doubles out(64);
    EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(layout, input.data(), static_cast<int32_t>(input.size()), stored.data(),
                                     kContainerSize),
              0);
    EXPECT_EQ(TOV_GEOMKIT_Decode_EX(stored.data(), 0, out.data(), 64, segment), 0);
    return out;
}

template <class T>
void put(Bytes& to, int offset, std::initializer_list<T> values) {
    // Some offsets are odd, such as 63, so the values are copied bytewise; a float pointer to
    // there would be misaligned.
    std::memcpy(&to[static_cast<size_t>(offset)], values.begin(), values.size() * sizeof(T));
}

void expectNear(const Doubles& found, size_t from, const Doubles& expected, double tolerance = 1e-5) {
    for (size_t i = 0; i < expected.size(); ++i)
        EXPECT_NEAR(found[from + i], expected[i], tolerance) << from + i;
}

TEST(Encode, DoublesInOrder) {
    Doubles d(66);
    std::iota(d.begin(), d.end(), 0.0);
    Bytes input(528);
    std::memcpy(input.data(), d.data(), 528);
    Doubles r = encoded(1, input);
    // 1609 is 16 * 100 + 9, the size from d[16] and the coefficient from d[9]. Layout 1 begins at
    // d[1]; layout 0 below takes its values one place earlier, hence 1508.
    expectNear(r, 0, {1, 2, 3, 4, 5, 6, 7, 8, 1609, 1710, 29, 30, 31, 32, 33, 34, 35, 36, 4437, 4538});
    expectNear(r, 20, {57, 58, 59, 0, 0, 0, 60, 61, 62, 0, 0, 0});

    // With the other two angles at 0 the rotation is about a single axis, where the vector is
    // simply the angle in radians: 30 degrees are pi / 6. Layout 0 gives vector and angles, while
    // layout 1 leaves the angles at 0.
    d[56] = 30, d[57] = d[58] = 0;
    input.resize(512);
    std::memcpy(input.data(), d.data(), 512);
    r = encoded(0, input);
    expectNear(r, 0, {0, 1, 2, 3, 4, 5, 6, 7, 1508, 1609, 28, 29, 30, 31, 32, 33, 34, 35, 4336, 4437});
    expectNear(r, 20, {std::numbers::pi / 6, 0, 0, 30, 0, 0, 59, 60, 61, 0, 0, 0});
}

/// Two unlike cameras in pixels or millimetres, and a translation between them.
TEST(Encode, DoublesOfOtherUnitsAndOrientations) {
    Doubles d(64);
    // Overwrites just as many values as are given, so the later calls keep the rest of each
    // camera.
    const auto set = [&](size_t from, Doubles values) { std::copy(values.begin(), values.end(), &d[from]); };
    const auto encode = [&](uint32_t layout) {
        Bytes input(512);
        std::memcpy(input.data(), d.data(), 512);
        return encoded(layout, input);
    };
    set(56, {10, 20, 30, 1, 2, 3});
    set(0, {3000, 3010, 1990, 1500, 0.5, 0.1, 0.2, 0.3, 0.25, 0.75, 0, 0, 0, 0, 0, 4000, 3000});
    set(28, {2000, 2020, 1580, 1210, 0.6, 0.4, 0.5, 0.6, -0.25, 0.5, 0, 0, 0, 0, 0, 3200, 2400});
    // Layout 2 comes out turned by a quarter: the focal lengths change places and the centre
    // becomes (1500, 4000 - 1990 = 2010). Width and height are exchanged with their coefficients,
    // and the angles 10, 20, 30 become 20, -10, 30.
    Doubles r = encode(2);
    expectNear(r, 0, {3010, 3000, 1500, 2010, 0.5, 0.1, 0.2, 0.3, 300000.75, 400000.25});
    expectNear(r, 10, {2020, 2000, 1210, 1620, 0.6, 0.4, 0.5, 0.6, 240000.5, 319999.75});
    expectNear(r, 20, {0.38485157, -0.48647923, 0.07752532, 20, -10, 30, 2, -1, 3, 0, 0, 0});

    // Sensors of 5.6 and 4.8 mm.
    set(0, {4.2, 4.34, 0.014, -0.028}), set(28, {3, 3.03, -0.03, 0.015});
    // A pixel is 5.6 / 4000 = 0.0014 mm wide, so 4.2 mm are 3000 pixels. The centre is measured
    // from the middle of the image: 0.014 mm are 10 pixels, which gives 2000 + 10 = 2010.
    d[14] = 5.6, d[42] = 4.8;
    r = encode(3);
    expectNear(r, 0, {3000, 3100, 2010, 1480, 0.5, 0.1, 0.2, 0.3, 400000.25, 300000.75});
    expectNear(r, 10, {2000, 2020, 1580, 1210, 0.6, 0.4, 0.5, 0.6, 319999.75, 240000.5});
    expectNear(r, 20, {-0.07752532, -0.38485157, 0.48647923, 10, 20, -30, -1, -2, -3, 0, 0, 0});
}

TEST(Encode, PackedLayoutsOfEverySize) {
    constexpr double deg = 180 / std::numbers::pi;
    // The size of the input alone tells where cameras and rotation stand and which signs are
    // turned. Camera 1 is the one that comes first in the result; for 1675 and 2450 it stands
    // behind the other one in the input.
    const struct {
        int32_t size;
        int camera1, camera2, rotation;
        double vector, angle, translation;  ///< signs
    } cases[] = {{1675, 1580, 63, 1647, -1, 1, -1}, {2450, 1580, 63, 2422, 1, -1, 1},
                 {3102, 63, 1580, 3074, 1, -1, 1},  {3690, 63, 1580, 3662, 1, 1, -1},
                 {3946, 63, 1580, 3918, 1, -1, 1},  {4257, 33, 2135, 4216, 1, -1, 1},
                 {7988, 26, 4230, 7861, 1, -1, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        Bytes input(static_cast<size_t>(c.size));
        for (const auto& [at, focal] : {std::pair{c.camera1, 3000.f}, {c.camera2, 1500.f}}) {
            // The height stands before the width here, while the result has the width first.
            put<int32_t>(input, at - 8, {3000, 4000});
            // 99 marks a place that is skipped and must not turn up in the result.
            put<float>(input, at, {focal, focal + 1, 2000, 1500, 0.1f, 0.2f, 0.3f, 99, 0.5f, 0.25f});
        }
        put<float>(input, c.rotation, {0.01f, 0.02f, 0.03f, 10, 20, 30});
        const Doubles r = encoded(4, input);
        // 0.01 rad is about 0.573 degrees. Vector, angles and translation have signs of their own:
        // for 1675 only the angles keep theirs.
        const double v = c.vector / 100, a = c.angle * deg / 100, t = c.translation * 10;
        expectNear(r, 0, {3000, 3001, 2000, 1500, 0, 0.1, 0.2, 0.3, 400000.5, 300000.25, 1500, 1501});
        expectNear(r, 20, {v, 2 * v, 3 * v, a, 2 * a, 3 * a, t, 2 * t, 3 * t, 0, 0, 0});
    }
}

/// What is stored must not depend on how the compiler arranges the arithmetic.
TEST(Encode, PackedSizesAreOfSinglePrecisionWhereTheMakersAre) {
    Bytes input(7988);
    put<int32_t>(input, 18, {3000, 4000});
    // Between 262144 and 524288 floats are 1/32 apart, so 400000.7 becomes 400000.6875 and
    // 300000.3 becomes 300000.3125. Adding in doubles would keep the fractions near 0.7 and 0.3.
    put<float>(input, 26 + 32, {0.7f, 0.3f});
    const Doubles r = encoded(4, input);
    EXPECT_EQ(r[8], 400000.6875);
    EXPECT_EQ(r[9], 300000.3125);
}

TEST(Encode, MakersOwnParameters) {
    // Floats that are their own offset, in three blocks of which each has another sign.
    Bytes input(2300);
    for (int block = 0; block < 3; ++block) {
        for (int at = 0; at < 512; at += 4) {
            // The floats at 172 to 183 are the rotation; being 0, they give the identity matrix
            // expected in places 23 to 31.
            const float value = at >= 172 && at < 184 ? 0 : static_cast<float>(block == 1 ? -at : at);
            put<float>(input, 740 + 520 * block + at, {value});
        }
    }
    const Doubles expected = {55,  4,   8,   76,  80,  84,  88,  92,  96,  100, 104, 116, 120,
                              124, 128, 132, 136, 140, 144, 148, 152, 164, 168, 1,   0,   0,
                              0,   1,   0,   0,   0,   1,   184, 188, 192, 196, 200, 204, 208,
                              212, 220, 224, 28,  32,  216, 72,  52,  56,  0};
    expectNear(encoded(5, input, 0), 0, expected);
    // Place 0 is left out, since the 55 expected there in the other segments isn't one of the
    // input's values.
    expectNear(encoded(5, input, 1), 1, {-4, -8, -76});
    expectNear(encoded(5, input, 2), 0, expected);
    // Layout 6 is one such block by itself, without the 740 bytes before it.
    expectNear(encoded(6, Bytes(input.begin() + 740, input.begin() + 1252)), 0, expected);
}

TEST(Encode, EachMakersFunctionWritesItsLayout) {
    const struct {
        uint32_t layout;
        int32_t size;
        decltype(&TOV_GEOMKIT_Encode4Norvik) encode;
    } cases[] = {{1, 528, TOV_GEOMKIT_Encode4Norvik},          {2, 512, TOV_GEOMKIT_Encode4OEM_Quarro},
                 {3, 512, TOV_GEOMKIT_Encode4OEM_Tesk},        {4, 1675, TOV_GEOMKIT_Encode4OEM_Pelar},
                 {4, 1675, TOV_GEOMKIT_Encode4OEM_Pelar_1675}, {4, 2450, TOV_GEOMKIT_Encode4OEM_Pelar_2450},
                 {4, 3102, TOV_GEOMKIT_Encode4OEM_Pelar_3102}, {4, 3690, TOV_GEOMKIT_Encode4OEM_Pelar_3690},
                 {4, 3946, TOV_GEOMKIT_Encode4OEM_Pelar_3946}, {4, 4257, TOV_GEOMKIT_Encode4OEM_Pelar_4257},
                 {5, 2300, TOV_GEOMKIT_Encode4OEM_Vardane},    {6, 512, TOV_GEOMKIT_Encode4OEM_Tovalin}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        Bytes input(static_cast<size_t>(c.size)), named(kContainerSize), numbered(named);
        // The bytes stay below 61, so no float or double read from them can be infinite or NaN.
        for (size_t i = 0; i < input.size(); ++i) input[i] = static_cast<uint8_t>(i % 61);
        EXPECT_EQ(c.encode(input.data(), c.size, named.data(), kContainerSize), 0);
        EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(c.layout, input.data(), c.size, numbered.data(), kContainerSize), 0);
        EXPECT_TRUE(named == numbered);
        EXPECT_EQ(c.encode(input.data(), c.size - 1, named.data(), kContainerSize), 2);
    }
    const Bytes input(5000);
    Bytes out(kContainerSize);
    EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(7, input.data(), 512, out.data(), kContainerSize), 2);
    // Having more bytes than a known size isn't enough; the number has to match.
    EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(4, input.data(), 5000, out.data(), kContainerSize), 2);
}

TEST(Encode, LongFormOfThePackedLayout) {
    Bytes input(3690), stored(kContainerSize);
    // The camera at 1580 comes first in the long form, whereas the short form of the same 3690
    // bytes starts with the one at 63.
    put<int32_t>(input, 1572, {3000, 4000});
    put<float>(input, 1580, {3000, 3001, 2000, 1500, 0.1f, 0.2f, 0.3f});
    put<int32_t>(input, 55, {1200, 1600});
    put<float>(input, 63, {1500, 1501, 800, 600, 0.4f, 0.5f, 0.6f});
    // A quarter turn tells a matrix from its inverse. The one expected below, read by rows,
    // belongs to -pi / 2, though the angle after it is 90.
    put<float>(input, 3662, {0, 0, static_cast<float>(std::numbers::pi / 2), 10, 20, 30});
    ASSERT_EQ(TOV_GEOMKIT_Encode4OEM_64(4, input.data(), 3690, stored.data(), kContainerSize), 0);
    Doubles r(64);
    ASSERT_EQ(TOV_GEOMKIT_Decode_RGBD(stored.data(), r.data()), 0);
    expectNear(r, 0, {55,   1000, 0,    3000, 3001, 2000, 1500, 0,   0.1, 0.2,  0.3, 4000,
                      3000, 1500, 1501, 800,  600,  0,    0.4,  0.5, 0.6, 1600, 1200});
    expectNear(r, 23, {0, 1, 0, -1, 0, 0, 0, 0, 1, 0, 0, 90, -10, -20, -30, 0, 0, 0, 0, 5000, 0});
    for (const auto encode : {TOV_GEOMKIT_Encode4OEM_64_Pelar, TOV_GEOMKIT_Encode4OEM_64_Pelar_3690}) {
        Bytes same(kContainerSize);
        ASSERT_EQ(encode(input.data(), 3690, same.data(), kContainerSize), 0);
        EXPECT_TRUE(same == stored);
    }
    EXPECT_EQ(TOV_GEOMKIT_Encode4OEM_64(3, input.data(), 3690, stored.data(), kContainerSize), 2);
    // A wrong size gives status 1 here, not the 2 of the short form.
    EXPECT_EQ(TOV_GEOMKIT_Encode4OEM_64(4, input.data(), 3689, stored.data(), kContainerSize), 1);

    // The same module's depth decoder reads what stands there.
    CalibRecordD24 d{};
    ASSERT_EQ(TOV_GEOMKIT_DecodeD_RGBD(stored.data(), &d), 0);
    // The same numbers in another order: each camera's size stands amid its coefficients, and the
    // rotation is given as a vector again.
    expectNear(Doubles(d.v, d.v + 24), 0, {0,    0,    -std::numbers::pi / 2,
                                           -10,  -20,  -30,
                                           0.1,  0.2,  4000,
                                           3000, 0.3,  0.4,
                                           0.5,  1600, 1200,
                                           0.6,  3000, 3001,
                                           2000, 1500, 1500,
                                           1501, 800,  600});
}

}  // namespace
}  // namespace tov
