// A made-up room with known depths, photographed by two known cameras. Tests compare with its truth, the
// example program uses its pictures. The same arguments always give the same pixels.
//
// Lengths are millimetres, x right, y down, z away from the main camera.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <vector>

#include "tovalin/types.h"

namespace tov::scene {

using Vec3 = std::array<double, 3>;

/// A pinhole camera; a ray at radius r from the axis (in focal lengths) lands at r (1 + k1 r^2 + k2 r^4 + k3
/// r^6).
struct Camera {
    int width = 0, height = 0;
    double focal = 0;       ///< pixels
    double cx = 0, cy = 0;  ///< whole pixels, as module calibrations store them
    double k1 = 0, k2 = 0, k3 = 0;
};

/// A point X before the main camera lies at R X + T before the auxiliary one, with R the transpose of
/// Rx(a) Ry(b) Rz(c).
struct Rig {
    Camera main, aux;
    Vec3 angles{};  ///< degrees, as calibrated
    Vec3 translation{};
    Vec3 drift{};  ///< degrees by which the auxiliary camera has turned since its calibration
};

/// Two cameras 20 mm apart, as in a phone: unlike focal lengths and distortions, slightly turned.
Rig phoneRig(int width = 4000, int height = 3000);

/// A photograph of something cut out of its surroundings.
struct Photo {
    int size = 0;                     ///< of its sides
    const uint8_t* luma = nullptr;    ///< a byte a pixel
    const uint8_t* vu = nullptr;      ///< a pair for 2 x 2 pixels
    std::vector<uint8_t> solid = {};  ///< a bit a pixel; the rest is transparent

    /// What of it lies where shows(x, y) is true, in pixels.
    Photo part(const std::function<bool(int, int)>& shows) const;
};

/// A woman in a space suit, from the waist up. See NOTICE.txt.
const Photo& astronaut();

/// A rectangle at `corner` between two edges at right angles to each other.
struct Panel {
    Vec3 corner, right, down;
    std::array<float, 3> colour;   ///< R, G, B from 0 to 1; of a photo, what is left of its light
    float grain;                   ///< wavelength of the finest texture, mm
    const Photo* photo = nullptr;  ///< in place of the texture
    float contrast = 1;            ///< of the texture: 0 is a plain colour
};

/// A disc of light that faces the main camera.
struct Light {
    Vec3 centre;
    double radius;
    std::array<float, 3> colour;
};

/// How far a person's chest and shoulders lie behind the face.
struct Relief {
    double chest, shoulders;
};

struct World {
    std::vector<Panel> panels;
    std::vector<Light> lights;

    /// The five visible sides of a box, turned about the vertical by `degrees`.
    void addBox(Vec3 frontCentre, Vec3 size, double degrees, std::array<float, 3> colour);
    /// A square cut-out that faces the camera.
    void addPhoto(const Photo& photo, Vec3 centre, double size);
    /// The astronaut with her face at `distance` and the rest of her behind it. To the main camera she looks
    /// like her flat photo in portraitRoom, however far she is.
    void addPerson(double distance, const Relief& relief);
    /// Turns everything clockwise before the camera, as one that is held the other way sees it.
    void turn(int quarters);
};

/// A near subject left of the middle, boxes at growing distances, a floor, a wall and small lights before it.
World livingRoom();

/// A person 1.1 m away before a room with shelves and lights, and a second one 2.2 m away, or nobody.
World portraitRoom(int people = 1);

struct Frame {
    std::vector<uint8_t> pixels;
    __tag_PXFR_OFFSCREEN image{};  ///< points into `pixels`
};

struct Shot {
    Frame main, aux;
    std::vector<float> depth;      ///< z of every pixel of the main frame
    std::vector<uint8_t> visible;  ///< 1 where the auxiliary camera sees the same point
};

/// `format` is TOV_NV21 or TOV_NV12; widths and heights are even.
Shot photograph(const World& world, const Rig& rig, uint32_t format = TOV_NV21);

/// How the auxiliary camera is turned, as calibrated: the axis, as long as the angle in radians.
Vec3 rotationVector(const Rig& rig);

/// The rig as the camera module's own 512-byte calibration record, which TOV_GEOMKIT_Encode4QZ reads.
std::vector<uint8_t> moduleCalibration(const Rig& rig);

}  // namespace tov::scene
