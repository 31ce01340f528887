// A person drawn before a wall, with the planes that the passes around people read.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/subject/face_region.h"

namespace tov::test {

inline constexpr ChromaPair kSkinColour{152, 110}, kGrayColour{128, 128};
inline constexpr int kPersonLevel = 60, kWallLevel = 200;

/// Head and shoulders on level 60, the wall on 200, all of it well matched. A gap between an arm and the
/// body.
struct DrawnPerson {
    static constexpr int kWidth = 400, kHeight = 300;
    static constexpr MatRect kGap = {140, 210, 14, 50};

    DrawnPerson() {
        for (ImageMat* m : {&luma, &person, &plain, &texture, &map, &second})
            matCreate(*m, kHeight, kWidth, kU8);
        matCreate(chroma, kHeight, kWidth, kU8C2);
        matCreate(weights, kHeight, kWidth, kS32);
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const bool own = isPerson(x, y);
                luma.row(y)[x] = own ? 170 : 70;
                chroma.row<ChromaPair>(y)[x] = isHead(x, y) ? kSkinColour : kGrayColour;
                person.row(y)[x] = plain.row(y)[x] = own ? 255 : 0;
                texture.row(y)[x] = 40;
                map.row(y)[x] = second.row(y)[x] = own ? kPersonLevel : kWallLevel;
                weights.row<uint32_t>(y)[x] = 4096;
            }
        }
    }

    static bool isHead(int x, int y) {
        const double dx = (x - 200) / 34.0, dy = (y - 110) / 46.0;
        return dx * dx + dy * dy < 1;
    }
    static bool isPerson(int x, int y) {
        const bool gap = x >= kGap.x && x < kGap.x + kGap.width && y >= kGap.y && y < kGap.y + kGap.height;
        return isHead(x, y) || (x >= 180 && x < 220 && y >= 130 && y < 180) ||
               (x >= 110 && x < 290 && y >= 170 && !gap);
    }

    /// Sets a part of a plane.
    template <class T>
    static void paint(ImageMat& m, MatRect r, T value) {
        for (int y = r.y; y < r.y + r.height; ++y) std::fill_n(m.row<T>(y) + r.x, r.width, value);
    }
    /// How much of a part has a level from `low` to `high`.
    double share(MatRect r, int low, int high) const {
        int count = 0;
        for (int y = r.y; y < r.y + r.height; ++y)
            for (int x = r.x; x < r.x + r.width; ++x) count += map.row(y)[x] >= low && map.row(y)[x] <= high;
        return static_cast<double>(count) / (r.width * r.height);
    }

    MatchedDepth depth() { return {map.plane(), second.plane(), weights.plane<uint32_t>()}; }
    PeopleEvidence evidence(Faces faces) const {
        return {.pictures = {luma.plane(), chroma.plane<ChromaPair>(), person.plane()},
                .plain = plain.plane(),
                .texture = texture.plane(),
                .netMask = person.plane(),
                .netMaskRect = {0, 0, kWidth, kHeight},
                .faces = faces,
                .disparityRange = 64};
    }

    const Face face{{172, 78, 228, 146}, Head::up};
    ImageMat luma, chroma, person, plain, texture, map, second, weights;
};

}  // namespace tov::test
