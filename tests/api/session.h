// What most tests of the exported functions begin with: two photographs, and a handle that knows their
// cameras.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "support/scene/scene.h"
#include "tovalin/calibration.h"
#include "tovalin/refocus.h"

namespace tov::test {

using Image = __tag_PXFR_OFFSCREEN;

// Replaces the translation and drift that phoneRig gives, so that rigs made here differ by image
// size alone.
inline scene::Rig rigOf(int width, int height) {
    scene::Rig r = scene::phoneRig(width, height);
    r.translation = {-20, 0, 0};
    r.drift = {};
    return r;
}

inline scene::Shot photographOf(const scene::Rig& rig) { return photograph(scene::livingRoom(), rig); }

inline std::vector<uint8_t> packedCalibration(const scene::Rig& rig) {
    // The encoder is told to read 512 bytes, so the module's calibration must be at least that
    // long.
    const std::vector<uint8_t> module = moduleCalibration(rig);
    std::vector<uint8_t> container(2048);
    EXPECT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, 1, container.data(), 2048), 0);
    return container;
}

/// A handle that knows the rig.
class Session {
  public:
    // The handle comes first because the sizes and the calibration are set on it. The checks are
    // EXPECT since ASSERT returns from the function, which a constructor doesn't allow; a failed
    // call is recorded and the next one still runs.
    explicit Session(const scene::Rig& r, int32_t mode = 1) {
        EXPECT_EQ(TOV_ZVKP_Init(&handle_, mode), 0);
        const std::vector<uint8_t> container = packedCalibration(r);
        const _tagTOV_REFOCUSCAMERAIMAGE_PARAM sizes = {r.main.width, r.main.height, r.aux.width,
                                                        r.aux.height};
        const _tagTOV_ZV_CALDATA calibration = {container.data(), 2048};
        EXPECT_EQ(TOV_ZVKP_SetCameraImageInfo(handle_, &sizes), 0);
        EXPECT_EQ(TOV_ZVKP_SetCaliData(handle_, &calibration), 0);
    }
    ~Session() {
        EXPECT_EQ(TOV_ZVKP_Uninit(&handle_), 0);
        EXPECT_EQ(handle_, nullptr);
    }
    // A copy would release the same handle a second time.
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;
    // Lends the handle to the exported functions; releasing it stays with the session.
    operator _tag_TOV_ZVKP_Handle*() const { return handle_; }

    // Returns the first status that isn't zero. When the calculation fails, `depth` keeps what it
    // held.
    int32_t measure(const scene::Shot& s, std::vector<uint8_t>& depth, int degree = 0) const {
        const _tag_TOV_ZVKP_METADATA metadata = {degree, nullptr, nullptr, 0};
        if (const int32_t status =
                TOV_ZVKP_CalcDisparityData(handle_, &s.main.image, &s.aux.image, &metadata))
            return status;
        return fetch(depth);
    }
    // The size has to be asked for first: the second call gets a bare pointer and can't tell how
    // much room is behind it.
    int32_t fetch(std::vector<uint8_t>& depth) const {
        uint32_t size;
        if (const int32_t status = TOV_ZVKP_GetDisparityDataSize(handle_, &size)) return status;
        depth.resize(size);
        return TOV_ZVKP_GetDisparityData(handle_, depth.data());
    }

  private:
    _tag_TOV_ZVKP_Handle* handle_ = nullptr;
};

/// An image of its own with the pixels of a frame.
struct Picture {
    std::vector<uint8_t> pixels;
    Image image;

    explicit Picture(const scene::Frame& frame) : pixels(frame.pixels), image(frame.image) {
        // Gives both planes the same offset in the copied pixels: one that began 480000 bytes into
        // the frame begins 480000 bytes into `pixels`. Otherwise writing to the picture would
        // write into the frame it was made from.
        for (int i = 0; i < 2; ++i) image.planes[i] = pixels.data() + (image.planes[i] - frame.pixels.data());
    }
};

}  // namespace tov::test
