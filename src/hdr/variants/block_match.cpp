// Follows points between two pictures, without a track that outlives the call.
#include <cmath>

#include "hdr/align/pyramid.h"
#include "hdr/align/small_images.h"

using namespace tov;

namespace {

constexpr int kLevels = 3;
constexpr int kRadius = 8;

// Owns the levels of both pictures and the gradients. The handle is taken once, so images go back
// to the memory that was current when the object was made.
struct BlockLevels {
    PlatMemHandle memory = WorkMemory::current();
    // Null from the start, so after a make() that stopped halfway the destructor doesn't meet wild
    // pointers.
    KmeImageU8 *from[kLevels]{}, *to[kLevels]{};
    KmeImageS8 *dx[kLevels]{}, *dy[kLevels]{};

    BlockLevels() = default;
    ~BlockLevels() {
        for (int l = 0; l < kLevels; ++l) {
            for (KmeImageU8* image : {from[l], to[l]}) KME__FreeImageU8(memory, image);
            for (KmeImageS8* image : {dx[l], dy[l]}) KME__FreeImageS8(memory, image);
        }
    }
    // A copy would free the same images a second time.
    BlockLevels(const BlockLevels&) = delete;
    BlockLevels& operator=(const BlockLevels&) = delete;

    bool make(int width, int height) {
        return makeLevels(KME_CreateImageU8, width, height, kLevels, from) &&
               makeLevels(KME_CreateImageU8, width, height, kLevels, to) &&
               makeLevels(KME_CreateImageS8, width, height, kLevels, dx) &&
               makeLevels(KME_CreateImageS8, width, height, kLevels, dy);
    }
    // Needs a successful make(). The picture fills level 0, from which the smaller ones are
    // derived.
    static void take(Plane<const uint8_t> picture, KmeImageU8* const* levels) {
        copyPlane(picture, planeOf(*levels[0]));
        halveLevels(levels, kLevels);
    }
};

int rounded(float x) { return static_cast<int>(std::lround(x)); }

}  // namespace

// Returns how many points were found. The coordinate arrays must hold `count` entries; `results`
// and `dets` may be null.
int32_t KME_BlockMatch(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image1,
                       const __tag_PXFR_OFFSCREEN* image2, const float* xs, const float* ys, float* outX,
                       float* outY, int32_t* results, int32_t* dets, int32_t count) {
    const Plane<const uint8_t> from = grayPlane(image1), to = grayPlane(image2);
    if (!from || !to || from.width != to.width || from.height != to.height) return 0;
    const WorkMemory callers(memory);
    BlockLevels levels;
    if (!levels.make(from.width, from.height)) return 0;
    levels.take(from, levels.from);
    levels.take(to, levels.to);
    // Only the first picture needs gradients, as points are followed from it into the second. Its
    // levels must be filled by now.
    findGradients(levels.from, levels.dx, levels.dy, kLevels);

    int32_t found = 0;
    for (int32_t i = 0; i < count; ++i) {
        int32_t result =
            TrackGrayPoint(levels.from, levels.dx, levels.dy, levels.to, kLevels, kRadius, outX + i, outY + i,
                           nullptr, nullptr, dets ? dets + i : nullptr, xs[i], ys[i]);
        // Counts before `result` is replaced by a distance, which needn't be zero for a point that
        // was found.
        found += result == 0;
        if (!results) continue;
        if (result == 0) {
            // A found point reports how much its surroundings differ, measured in the full
            // pictures at whole pixels; a lost one keeps the tracker's code.
            result = KME_GetImageBriefDist(image1, image2, rounded(xs[i]), rounded(ys[i]), rounded(outX[i]),
                                           rounded(outY[i]));
        }
        results[i] = result;
    }
    return found;
}
