// Describes what an image looks like around its points by the order of brightness alone, so that exposure
// doesn't matter, nor a turn of the camera: every pixel of a disc is one of four levels, and its neighbours
// are taken at fixed angles from the direction in which it lies.
#pragma once

#include "engine/variants/features/feature_context.h"
#include "tovalin/parallel.h"

namespace tov {

struct DescribeParams {
    int patchSize = 41;          ///< diameter of the disc
    int centreBins = 4;          ///< levels of the pixel itself; 4 or more
    int levelBins = 4;           ///< levels of the neighbours; 4 or more
    int sampleCount = 3;         ///< neighbours of each pixel
    int sampleRadius = 6;        ///< their distance, up to 8 pixels
    int descriptorLength = 256;  ///< centreBins levelBins^sampleCount
    int matchRadius = 160;       ///< how far apart matching points may be along either side, in pixels
};

struct Offset {
    int x, y;
};

/// Where the `count` neighbours of each disc pixel lie, from the disc's middle. Pixel (x, y) has entries
/// ((x + size / 2) size + y + size / 2) count and on; those outside the disc are left alone.
void buildRotatedOffsetTable(Offset* table, int count, int size, int distance);

/// Fills the set's descriptors, each of length 1. They stay 0 when the image is too small for a patch, which
/// reaches 8 pixels beyond the disc. Near the image's edge the disc moves inwards. Invalid for parameters
/// that don't fit together.
Status describeFeatureSet(QcvParallelPool* pool, FeatureSet& set, const DescribeParams& params);

/// The size x size pixels around a point, moved inside the image, which is larger.
void extractPatch(Plane<const uint8_t> image, int size, const FeaturePoint& point, uint8_t* patch);

/// Scales a vector to length 1. A `clip` below 1 first cuts larger parts of the scaled vector off.
void normalizeClipDescriptor(float* vector, int count, float clip);

}  // namespace tov
