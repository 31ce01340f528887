// How a camera pair is brought onto equal rows: each camera's rotation and the projection of its new image,
// and the maps that follow from them. The exported functions in tovalin/rectification.h choose the options.
#pragma once

#include <optional>

#include "base/plane.h"
#include "base/status.h"
#include "calib/camera_model.h"

namespace tov {

struct RectifyOptions {
    enum class Mode {
        centred,    ///< both cameras turn half way; the main image's corners are centred
        mainStays,  ///< the second camera turns to the main one
        anyAngle,   ///< as centred, in the middle of a canvas that holds a turned image
    };
    Mode mode = Mode::mainStays;
    ImageSize in[2];  ///< the cameras' images
    ImageSize out;    ///< gives the scale
    ImageSize map[2];

    /// Distortion from tables instead of the polynomial; `complete` takes them as they are, else only their
    /// outer entries count.
    const float* tables[2] = {nullptr, nullptr};
    bool useTables = false;
    bool complete = false;
    bool polynomialFirst = false;  ///< both, one after the other
};

struct RectifiedCamera {
    Mat3 rotation;
    Mat3 projection;
};

struct Rectification {
    RectifiedCamera camera[2];
    bool verticalBaseline = false;
    double rollDegrees = 0;  ///< of the second camera about its axis
};

/// `pair` already refers to the images of `options.in`.
Rectification rectify(const CameraPair& pair, const RectifyOptions& options);

/// Where the rectified image's pixels lie in the camera's image. `mask` may be empty; it is 255 where that is
/// inside `source`.
struct MapPlanes {
    Plane<float> x, y;
    Plane<uint8_t> mask;
};

/// Both cameras' maps, and what the inverse map needs to know.
Status buildRectifyMaps(const _tagRecCalibParam& record, const RectifyOptions& options,
                        const MapPlanes maps[2], _tagRecParameters& found);

/// The main camera's map at the scale of the map itself. `table` as in RectifyOptions.
Status buildInverseMap(const _tagRecParameters& found, const RectifyOptions& distortion,
                       const MapPlanes& map);

/// The size of the main image after its rectifying rotation, from its undistorted corners.
ImageSize rotatedCanvas(const _tagRecCalibParam& record, ImageSize image);

}  // namespace tov
