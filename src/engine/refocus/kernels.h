// Blur kernels as lists of rectangles, so that a mean over a kernel of any size costs a few reads of an
// integral image; and as small pictures, for painting highlights.
#pragma once

#include "base/buf.h"
#include "base/plane.h"
#include "base/status.h"

namespace tov {

/// Relative to the kernel's centre; bottom and right lie outside.
struct KernelRect {
    int32_t top, bottom, left, right;
};

struct KernelShape {
    int32_t radius = 0;  ///< it lies in a square of 2 radius + 1
    int32_t area = 0;    ///< pixels
    int32_t firstRect = 0;
    int32_t rectCount = 0;
};

/// Kernels of the radii 1, 2, 3, ... of one rendering; their rectangles don't overlap.
struct KernelShapes {
    Buf<KernelShape> shapes;  ///< entry i has the radius i + 1
    Buf<KernelRect> rects;

    int count() const { return static_cast<int>(shapes.size()); }
    const KernelRect* begin(const KernelShape& s) const { return rects.data() + s.firstRect; }
    const KernelRect* end(const KernelShape& s) const { return begin(s) + s.rectCount; }
};

enum class LineDirection { across, down };

/// The shapes of all odd diameters from 3 to `diameter`. A mask is scaled to each of them; what is above 128
/// belongs to the kernel, and if nothing is, the centre alone.
Status buildDiscShapes(KernelShapes& shapes, int diameter);
Status buildMaskShapes(KernelShapes& shapes, int diameter, Plane<const uint8_t> mask);
Status buildLineShapes(KernelShapes& shapes, int diameter, LineDirection direction);
// Luma and chroma differ in the list and in its diameter.
inline constexpr auto &buildLumaDiscShapes = buildDiscShapes, &buildChromaDiscShapes = buildDiscShapes;
inline constexpr auto &buildLumaMaskShapes = buildMaskShapes, &buildChromaMaskShapes = buildMaskShapes;
inline constexpr auto &buildLumaLineShapes = buildLineShapes, &buildChromaLineShapes = buildLineShapes;

/// Square pictures of a kernel with the sides 3, 5, 7, ..., one below the other.
struct KernelImages {
    static constexpr int kRowMultiple = 16;  ///< each row ends with zeros up to a multiple of this

    Buf<uint8_t> pixels;
    int32_t count = 0;
    int32_t pitch = 0;

    /// Rows of all images before the i-th.
    static constexpr int rowsBefore(int i) { return i * (i + 2); }
    static constexpr int radius(int i) { return i + 1; }
    Plane<uint8_t> operator[](int i) const {
        const int side = 2 * radius(i) + 1;
        return {pixels.data() + int64_t{pitch} * rowsBefore(i), side, side, pitch};
    }
};

/// Empty pictures, all 0.
Status allocKernelImages(KernelImages& images, int count);
Status buildMaskImages(KernelImages& images, int count, Plane<const uint8_t> mask);
Status buildLineImages(KernelImages& images, int count, LineDirection direction);

}  // namespace tov
