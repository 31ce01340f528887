/*
 * Checks how results computed on the rectified picture are carried back to the places their pixels
 * came from. A fixture supplies four result maps and rectifying maps that point each pixel at
 * itself; the tests shift those maps or fill them with extreme positions and then carry the
 * results back, which changes them in place. Turned requests are covered by giving the results the
 * turned size. The last test turns a pair of maps on its own.
 */
#include "engine/rectify/derectify.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "support/guarded_plane.h"
#include "support/pools.h"

namespace tov {
namespace {

constexpr int kWidth = 61, kHeight = 43;

/// Results whose every pixel has a value of its own, and maps that leave them in place.
struct Results {
    explicit Results(int degree = 0) {
        context.bandPool = pool;
        RectifyMaps& m = context.maps;
        m.mainMapSize = m.resultSize = {kWidth, kHeight};
        m.mainMapX = Buf<float>::alloc(kWidth * kHeight);
        m.mainMapY = Buf<float>::alloc(kWidth * kHeight);
        for (int i = 0; i < kWidth * kHeight; ++i) {
            m.mainMapX[i] = static_cast<float>(i % kWidth);
            m.mainMapY[i] = static_cast<float>(i / kWidth);
        }
        for (int i = 0; i < 4; ++i) {
            // Rows come before columns here, and a quarter turn swaps them. Map 1 holds 32-bit
            // values, the others bytes.
            matCreate(maps[i], degree % 180 ? kWidth : kHeight, degree % 180 ? kHeight : kWidth,
                      i == 1 ? kS32 : kU8);
            // The 32-bit values start at 1, so a 0 in that map after carrying back means that
            // nothing was put there. The bytes wrap around at 256.
            for (int64_t k = 0; k < maps[i].total(); ++k)
                if (i == 1)
                    reinterpret_cast<int32_t*>(maps[i].data)[k] = static_cast<int32_t>(k + 1);
                else
                    maps[i].data[k] = static_cast<uint8_t>(k * 7 + i);
        }
    }
    Status carryBack(int degree) {
        return derectifyResult(context.bandPool, context.maps, maps[0], maps[1], maps[2], maps[3], degree);
    }

    // Members are destroyed in reverse order, so the pool declared first outlives the context that
    // was given it.
    test::Pool pool;
    TovZvkContext context;
    ImageMat maps[4];
};

TEST(Derectify, LeavesWhatIsInPlace) {
    Results before, after;
    ASSERT_EQ(after.carryBack(0), Status::ok);
    for (int i = 0; i < 4; ++i) {
        const ImageMat &a = before.maps[i], &b = after.maps[i];
        EXPECT_TRUE(std::equal(a.data, a.data + a.total() * matElementSize(a.type), b.data)) << i;
    }
}

TEST(Derectify, CarriesASingleMapLikeAllFour) {
    for (const int degree : {0, 90, 180, 270}) {
        Results all(degree), one(degree);
        for (Results* r : {&all, &one}) {
            // A shift by a fraction of a pixel, the same for both, makes the positions differ from
            // the identity.
            for (int i = 0; i < kWidth * kHeight; ++i) r->context.maps.mainMapX[i] += 2.7f;
        }
        ASSERT_EQ(all.carryBack(degree), Status::ok);
        ASSERT_EQ(derectifyPlaneU8(nullptr, one.context.maps, one.maps[3], degree), Status::ok);
        EXPECT_TRUE(std::equal(one.maps[3].data, one.maps[3].data + one.maps[3].total(), all.maps[3].data));
        // Map 1 has 32-bit elements, which the function for bytes refuses.
        EXPECT_EQ(derectifyPlaneU8(nullptr, one.context.maps, one.maps[1], degree), Status::invalid);
    }
}

TEST(Derectify, DropsWhatWouldLieOutside) {
    constexpr float kWild[] = {1e30f, -1e30f, 32767, -32768, -3, kWidth + 2, INFINITY, 65536};
    for (const int degree : {0, 90, 180, 270}) {
        Results r(degree);
        RectifyMaps& m = r.context.maps;
        // Odd pixels get a wild column and even ones a wild row, while the other coordinate stays
        // valid, so one bad coordinate must be enough to drop a pixel. 63 lies beyond both the
        // width of 61 and the height of 43.
        for (int i = 0; i < kWidth * kHeight; ++i) (i % 2 ? m.mainMapX : m.mainMapY)[i] = kWild[i / 2 % 8];
        ASSERT_EQ(r.carryBack(degree), Status::ok);
        const auto* const values = reinterpret_cast<const int32_t*>(r.maps[1].data);
        EXPECT_TRUE(std::all_of(values, values + kWidth * kHeight, [](int v) { return v == 0; })) << degree;
    }
}

// The entries of the maps change places, but the coordinates stored in them stay as they are. At
// 90 degrees the rows 0 1 2 and 3 4 5 become 3 0, 4 1 and 5 2, a clockwise turn.
TEST(Derectify, TurnsMapsButNotTheirPositions) {
    test::GuardedPlane<float> x(3, 2), y(3, 2, 2);
    const struct {
        int degree, width;
        std::array<int, 6> from;  // the pixels of the maps in the order of the turned ones
    } cases[] = {{90, 2, {3, 0, 4, 1, 5, 2}}, {180, 3, {5, 4, 3, 2, 1, 0}}, {270, 2, {2, 5, 1, 4, 0, 3}}};
    for (const auto& c : cases) {
        test::GuardedPlane<float> outX(c.width, 6 / c.width), outY(c.width, 6 / c.width);
        ASSERT_EQ(transposeMapPair(nullptr, c.degree, x, y, outX, outY), Status::ok);
        for (int i = 0; i < 6; ++i) {
            EXPECT_EQ(outX.pixels()[i], x.pixels()[c.from[i]]) << c.degree;
            EXPECT_EQ(outY.pixels()[i], y.pixels()[c.from[i]]) << c.degree;
        }
    }
}

}  // namespace
}  // namespace tov
