// Where the samples of a picture lie, so that every step is written once for all layouts.
#pragma once

#include <array>

#include "base/plane.h"
#include "base/status.h"
#include "platform/log.h"
#include "tovalin/light.h"

namespace tov {

/// One kind of sample. Those of a row stand in groups of 2^shift bytes, one group every `step` bytes.
struct LightSamples {
    uint8_t* data = nullptr;
    ptrdiff_t pitch = 0;
    int step = 1;
    int shift = 0;

    uint8_t* row(int y) const { return data + y * pitch; }
    ptrdiff_t offset(int x) const { return ptrdiff_t{x >> shift} * step + (x & ((1 << shift) - 1)); }
    uint8_t at(int x, int y) const { return row(y)[offset(x)]; }
};

struct LightImage {
    int width = 0, height = 0;
    int64_t format = 0;
    std::array<Plane<uint8_t>, 3> planes;  ///< every byte; planes that the layout lacks are empty
    LightSamples luma;                     ///< of KDL_BGR24: none
    LightSamples u, v;                     ///< one for two pixels of a row; none in KDL_Y8_PACKED
    int chromaRows = 0;                    ///< for two rows of pixels: 1 or 2
};

/// Status::invalid for what isn't a layout, odd sizes, rows that overlap and missing planes; the system's log
/// hears which.
Status describe(const _tag_KDL_OFFSCREEN& image, LightImage& out);

/// Returns `status`, and says in the log why a host's call ends with it.
inline Status refuseLight(Status status, const char* why) { return refuse(status, why, "Light"); }

}  // namespace tov
