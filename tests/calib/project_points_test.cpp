/*
 * Checks the rigid motion and the projection of 3-D points, the first by coordinates worked out by
 * hand, the second by a round trip through the camera model.
 */
#include "calib/project_points.h"

#include <gtest/gtest.h>

#include <numbers>
#include <utility>

#include "calib/camera_model.h"

namespace tov {
namespace {

TEST(ProjectPoints, TurnsBeforeItMoves) {
    const float turn[] = {0, 0, std::numbers::pi_v<float> / 2}, shift[] = {1, 2, 3};
    Point3 p[] = {{1, 0, 0}, {0, 1, 5}};
    // Reads and writes the same array. A quarter turn about z takes (1, 0, 0) to (0, 1, 0), and
    // the shift then gives (1, 3, 3); shifting first would end at (-2, 2, 3).
    tovRigidMotion(p, 2, turn, shift, p);
    const Point3 expected[] = {{1, 3, 3}, {0, 2, 8}};
    for (size_t i = 0; i < 2; ++i) {
        for (size_t k = 0; k < 3; ++k) EXPECT_NEAR(p[i][k], expected[i][k], 1e-6);
    }
}

// The camera model finds the rays of pixels on its own way; projected, they land on the same pixels.
TEST(ProjectPoints, IsTheWayBackFromARay) {
    const float focal[] = {1000, 1010}, centre[] = {640, 480}, none[3] = {};
    const float lens[] = {0.05f, -0.02f, 0.003f, 0.001f, -0.002f, 0.01f, -0.004f, 0.001f};
    const CameraModel camera{focal[0], focal[1], centre[0], centre[1], lens[0], lens[1], lens[2],
                             lens[3],  lens[4],  lens[5],   lens[6],   lens[7], 0.01};
    for (const auto& [u, v] : {std::pair{640.0, 480.0}, {20.0, 30.0}, {1250.0, 100.0}, {700.0, 950.0}}) {
        const Vec3 ray = camera.rayOf(u, v);
        // Moving the point along its ray to depth 3 must leave the pixel unchanged, as projection
        // divides by depth.
        const Point3 p{static_cast<float>(3 * ray[0]), static_cast<float>(3 * ray[1]), 3};
        float pixel[2];
        tovProjectPoint(&p, 1, none, none, focal, centre, lens, 0.01f, pixel);
        EXPECT_NEAR(pixel[0], u, 0.01);
        EXPECT_NEAR(pixel[1], v, 0.01);
    }
}

}  // namespace
}  // namespace tov
