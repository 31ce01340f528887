// Resizes that also convert into I420. Luma maps pixel centres; chroma has a mapping of its own.
#include "imgproc/resize/arguments.h"
#include "imgproc/resize/chroma.h"
#include "tovalin/toolkit/resize.h"

namespace tov {
namespace {

/// Rounded fixed-point steps from the corner, and the sample at or before each position.
class ChromaSteps {
  public:
    // Half the divisor is added to round the step: 2 to 3 gives 43691, not 43690. Both sizes must
    // be positive. With source sizes up to 65535 and destination chroma sizes up to 32767 the sum
    // stays below 2^32.
    ChromaSteps(int source, int destination)
        : step_(((static_cast<uint32_t>(source) << 16) + static_cast<uint32_t>(destination) / 2) /
                static_cast<uint32_t>(destination)),
          last_(source - 1) {}
    int operator()(int i) const {
        // A step that was rounded up can drift past the end, hence the limit to the last sample.
        return std::min(static_cast<int>((static_cast<uint32_t>(i) * step_) >> 16), last_);
    }

  private:
    uint32_t step_;
    int last_;
};

// copyChromaRow expects luma positions and halves them itself, so pairs are doubled and rows
// shifted up first: pair 7 is stored as 14 and read back as 7. Only even entries of columns are
// filled, as only those are read.
void resizeChroma(const ChromaView<const uint8_t>& src, const ChromaView<uint8_t>& dst, uint16_t* columns) {
    const ChromaSteps across(src.pairs, dst.pairs), down(src.rows, dst.rows);
    for (int k = 0; k < dst.pairs; ++k) columns[2 * k] = static_cast<uint16_t>(2 * across(k));
    for (int r = 0; r < dst.rows; ++r) {
        copyChromaRow(src, down(r) << src.rowShift, columns, dst, r << dst.rowShift);
    }
}

// Below 65536, column numbers fit the 16-bit table and the shift in ChromaSteps fits 32 bits.
constexpr bool sideFits(int side) { return side > 2 && side < 65536; }

// Luma must come first: its resize uses the scratch as work space, and the chroma pass then
// overwrites it with its own column table. If luma fails, chroma is left untouched.
int32_t resizeToI420(void* scratch, uint32_t scratchBytes, int64_t scratchNeeded, Plane<const uint8_t> srcY,
                     const ChromaView<const uint8_t>& srcChroma, Plane<uint8_t> dstY,
                     const ChromaView<uint8_t>& dstChroma) {
    if (anyNull(scratch, srcY.data, srcChroma.u, dstY.data, dstChroma.u, dstChroma.v)) return -1;
    if (scratchNeeded > scratchBytes) return -2;
    if (!sideFits(srcY.width) || !sideFits(srcY.height) || !sideFits(dstY.width) || !sideFits(dstY.height)) {
        return -2;
    }
    const int32_t result =
        qcvResizeSingleComponentBilinear(scratch, static_cast<int32_t>(scratchNeeded), srcY.data, srcY.width,
                                         srcY.height, static_cast<int32_t>(srcY.pitch), dstY.data, dstY.width,
                                         dstY.height, static_cast<int32_t>(dstY.pitch));
    if (result == 0) resizeChroma(srcChroma, dstChroma, static_cast<uint16_t*>(scratch));
    return result;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvResizeNV21ToI420Bilinear(void* scratch, uint32_t scratchBytes, const uint8_t* srcY,
                                    uint32_t srcYPitch, const uint8_t* srcVU, uint32_t srcVUPitch,
                                    uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY, uint32_t dstYPitch,
                                    uint8_t* dstU, uint32_t dstUPitch, uint8_t* dstV, uint32_t dstVPitch,
                                    uint32_t dstWidth, uint32_t dstHeight) {
    // vuPairs sets u to the plane plus one byte, so the null check in resizeToI420 could not
    // notice a null plane.
    if (!srcVU) return -1;
    // Sizes of 2^31 and more turn negative here and are refused by sideFits.
    const int from[] = {static_cast<int>(srcWidth), static_cast<int>(srcHeight)};
    const int to[] = {static_cast<int>(dstWidth), static_cast<int>(dstHeight)};
    // Ten bytes per column plus the width rounded down to even: 641 needs 6410 + 640 = 7050.
    return resizeToI420(scratch, scratchBytes, 10 * int64_t{dstWidth} + dstWidth / 2 * 2,
                        {srcY, from[0], from[1], srcYPitch}, vuPairs(srcVU, srcVUPitch, from[0], from[1], 1),
                        {dstY, to[0], to[1], dstYPitch},
                        uvPlanes(dstU, dstUPitch, dstV, dstVPitch, to[0], to[1], 1));
}

// The source has a chroma row per luma row and the destination one per two. At an unchanged height
// of 1080 the step is exactly 2, so chroma row r comes from source row 2r and the odd rows are
// dropped. Here u is the plane pointer itself, so the shared null check covers it.
int32_t qcvResizeLPI422HToI420Bilinear(void* scratch, uint32_t scratchBytes, const uint8_t* srcY,
                                       uint32_t srcYPitch, const uint8_t* srcUV, uint32_t srcUVPitch,
                                       uint32_t srcWidth, uint32_t srcHeight, uint8_t* dstY,
                                       uint32_t dstYPitch, uint8_t* dstU, uint32_t dstUPitch, uint8_t* dstV,
                                       uint32_t dstVPitch, uint32_t dstWidth, uint32_t dstHeight) {
    const int from[] = {static_cast<int>(srcWidth), static_cast<int>(srcHeight)};
    const int to[] = {static_cast<int>(dstWidth), static_cast<int>(dstHeight)};
    return resizeToI420(scratch, scratchBytes, 10 * int64_t{dstWidth}, {srcY, from[0], from[1], srcYPitch},
                        uvPairs(srcUV, srcUVPitch, from[0], from[1], 0), {dstY, to[0], to[1], dstYPitch},
                        uvPlanes(dstU, dstUPitch, dstV, dstVPitch, to[0], to[1], 1));
}
