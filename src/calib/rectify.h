// How a camera pair is brought onto equal rows: each camera's rotation and the projection of its new image,
// and the maps that follow from them. The exported functions in tovalin/toolkit/rectification.h choose the
// options.
#pragma once

#include "base/status.h"
#include "calib/camera_model.h"
#include "calib/maps.h"

namespace tov {

struct RectifyOptions {
    enum class Mode {
        centred,    ///< both cameras turn half way; the main image's corners are centred
        mainStays,  ///< the second camera turns to the main one
        anyAngle,   ///< as centred, in the middle of a canvas that holds a turned image
    };
    enum class Lens {
        polynomial,
        measured,                ///< the tables as they are
        measuredOutside,         ///< the polynomial, and towards the corners the tables
        polynomialThenMeasured,  ///< both, one after the other
    };
    Mode mode = Mode::mainStays;
    ImageSize in[2] = {};  ///< the cameras' images
    ImageSize map[2] = {};
    ImageSize out = {};  ///< gives the scale; without it, the first map does

    Lens lens = Lens::polynomial;
    const float* tables[2] = {nullptr, nullptr};  ///< 11 values each; the first one counts as 0

    /// How earlier versions rectified: both images take the longer focal length, the camera that has it
    /// centres them, and the margins of a larger second image shrink with the scale.
    bool olderRules = false;

    ImageSize scaledSize() const { return out.width ? out : map[0]; }

    /// Lenses by their tables: all of them, or, unless `complete` is set and both are there, the outer
    /// entries.
    void useTables(bool complete, const float* first, const float* second) {
        lens = complete && first && second ? Lens::measured : Lens::measuredOutside;
        tables[0] = first, tables[1] = second;
    }
    /// The polynomial corrected by the tables, or left as it is when one is missing.
    void correctByTables(const float* first, const float* second) {
        lens = Lens::polynomialThenMeasured;
        if (first && second) tables[0] = first, tables[1] = second;
    }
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

/// Calibrated translations hold noise, which would tilt the baseline: what is at most 0.05 becomes 0. Earlier
/// versions asked for two such components, one of them the depth.
Vec3 withoutNoise(Vec3 translation, bool onlyWithDepth = false);

/// `pair` already refers to the images of `options.in`.
Rectification rectificationOf(const CameraPair& pair, const RectifyOptions& options);

/// The curve that distorts a camera's rays unless the lens is a polynomial: what the tables say, or 0 where a
/// lens without its table counts as ideal.
DistortionCurve curveFor(const CameraPair& pair, const RectifyOptions& options, int camera);

/// Both cameras' maps, and what the inverse map needs to know. A map without planes is left out. `record` as
/// in tovalin/toolkit/rectification.h; invalid when it has no focal length or a size isn't positive.
Status buildRectifyMaps(QcvParallelPool* pool, const float* record, const RectifyOptions& options,
                        const MapPlanes maps[2], _tagRecParameters& found);

/// The main camera's map at the scale of the map itself. Of the options, only the lens and its table count.
Status buildInverseMap(QcvParallelPool* pool, const _tagRecParameters& found, const RectifyOptions& options,
                       const MapPlanes& map);

/// The size of the main image after its rectifying rotation, from its undistorted corners.
ImageSize rotatedCanvas(const float* record, ImageSize image);

}  // namespace tov
