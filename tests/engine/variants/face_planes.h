// A person in front of a wall, drawn as every plane that the face passes read.
#pragma once

#include <gtest/gtest.h>

#include "engine/subject/face_candidates.h"
#include "mat/image_mat.h"

namespace tov::test {

// The wrapped part shares the pixels of m, so setting it writes into m itself. The second value is
// for the second channel of two-channel planes.
inline void paint(ImageMat& m, MatRect r, double a, double b = 0) {
    ImageMat part;
    matWrapRoi(part, m, r);
    matSetTo(part, {{a, b}});
}

// Wall at level 200, person at level 60, with full weights and strong texture everywhere. Tests
// paint their disturbance over this and then hand out evidence() and depth(), whose planes point
// into the members, so the fixture must outlive the call.
struct FacePlanes {
    static constexpr int kFar = 200, kNear = 60;
    static constexpr uint32_t kFull = 4096;

    FacePlanes() {
        for (ImageMat* m : {&map, &second, &luma, &person, &texture, &labels, &edge})
            matCreate(*m, 480, 640, kU8);
        matCreate(chroma, 480, 640, kU8C2);
        matCreate(weights, 480, 640, kS32);
        matSetTo(map, {{kFar}});
        matSetTo(luma, {{90}});
        matSetTo(chroma, {{128, 128}});
        matSetTo(texture, {{40}});
        matSetTo(weights, {{kFull}});
        for (ImageMat* m : {&person, &labels, &edge}) matSetTo(*m, {});
        // The head, then the body, which starts in the row where the head ends and reaches the
        // bottom of the picture.
        for (const MatRect& r : {MatRect{280, 100, 80, 100}, {240, 200, 160, 280}}) {
            paint(map, r, kNear);
            paint(person, r, 255);
            paint(luma, r, 170);
        }
        // Copied only after the person is drawn. What a test paints into map later does not show
        // up in second.
        EXPECT_EQ(matCopyTo(map, second), Status::ok);
    }

    // The same mask serves as both person planes.
    FaceEvidence evidence() const {
        return {luma.plane(),    chroma.plane<ChromaPair>(),
                person.plane(),  person.plane(),
                texture.plane(), labels.plane(),
                edge.plane()};
    }
    // The passes write their results through these planes, and level() and weight() read them
    // back.
    MatchedDepth depth() { return {map.plane(), second.plane(), weights.plane<uint32_t>()}; }
    int level(int x, int y) const { return map.row(y)[x]; }
    uint32_t weight(int x, int y) const { return weights.row<uint32_t>(y)[x]; }

    ImageMat map, second, luma, chroma, person, texture, labels, edge, weights;
    // The same head as above, given by its edges instead of its width and height.
    Face face{{280, 100, 360, 200}, Head::up};
    __tag_rect area{200, 20, 440, 290};  ///< around the face
};

}  // namespace tov::test
