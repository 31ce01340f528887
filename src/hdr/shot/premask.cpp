// How far each pixel of the reference belongs to highlights, shadows and midtones: the weights with which the
// reduced frames are fused.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;
using Weights = std::array<int, 3>;  ///< of highlights, shadows, midtones

// The three weights add up to 255 or 256 at every level, and the pieces meet with steps of at most
// one: 100 gives 36, 92 and 128, and 255 gives 190, 0 and 65.
Weights weigh(int v) {
    if (v < 65) return {0, 255 - 2 * v, 2 * v};
    return v < 192 ? Weights{v - 64, 192 - v, 128} : Weights{v - 65, 0, 320 - v};
}
// Here no weight exceeds 128, and the sum drops towards both ends: level 20 gives 0, 128 and 40,
// level 255 gives 128, 0 and 65.
Weights weighBayer(int v) {
    if (v < 64) return {0, 128, 2 * v};
    return v < 193 ? Weights{v - 64, 192 - v, 128} : Weights{128, 0, 320 - v};
}

/// Calls each(x, y) for all pixels that have neighbours on every side at a distance of `border`.
template <class Each>
void forInner(QcvParallelPool* pool, const Bytes& plane, int border, const Each& each) {
    // Bands count the inner rows from 0, so the border is added back to get rows of the plane.
    forBands(pool, plane.height - 2 * border, bands(8), [&](int first, int end, int) {
        for (int y = first + border; y < end + border; ++y)
            for (int x = border; x < plane.width - border; ++x) each(x, y);
    });
}

// Reads all four direct neighbours, so it may only be called for pixels off the edge. With 10
// above, 30 below and equal sides the result is 10.
int contrast(Plane<const uint8_t> p, int x, int y) {
    return (std::abs(p.row(y - 1)[x] - p.row(y + 1)[x]) + std::abs(p.row(y)[x - 1] - p.row(y)[x + 1])) >> 1;
}

// The buffers start at zero because `forInner` skips the edge pixels, which would otherwise stay
// undefined. `spare` serves twice: first for the gradient, then for the sharp copy of the weights.
struct PremaskRoom {
    std::array<Buf<uint8_t>, 3> weights;
    Buf<uint8_t> texture, spare, flat;

    Status create(int64_t pixels) {
        for (Buf<uint8_t>* b : {&weights[0], &weights[1], &weights[2], &texture, &spare, &flat})
            if (!(*b = Buf<uint8_t>::zeroed(pixels))) return Status::noMemory;
        return Status::ok;
    }
};

/// Textured pixels take soft weights, so that no edge shows, flat ones keep theirs.
Status soften(QcvParallelPool* pool, Bytes weights, Bytes sharp, Bytes flat) {
    // The blur works in place, so the sharp weights are saved first.
    copyPlane<uint8_t>(pool, weights, sharp);
    TOV_TRY(KME_BoxBlur_Byte(pool, weights, 16));
    // Below 9 there is no pixel with four neighbours on each side. The blurred weights then stand
    // everywhere, as they do along the edge of larger planes.
    if (weights.width < 9 || weights.height < 9) return Status::ok;
    forInner(pool, weights, 4, [&](int x, int y) {
        // From 64 on `flat` gives the sharp weight alone. At 32 t is 128, and a blurred 100 with a
        // sharp 200 makes 150.
        const int t = std::min(4 * flat.row(y)[x], 256);
        uint8_t& w = weights.row(y)[x];
        w = static_cast<uint8_t>(((256 - t) * w + t * sharp.row(y)[x] + 128) >> 8);
    });
    return Status::ok;
}

Status findTexture(QcvParallelPool* pool, Plane<const uint8_t> reference, Bytes gradient, Bytes texture,
                   Bytes flat) {
    TOV_TRY(KME_BoxBlur_Byte(pool, gradient, 4));
    forInner(pool, gradient, 1, [&](int x, int y) {
        const int g = gradient.row(y)[x];
        // Between the limits the texture climbs in steps: 5, 6, 7 and 8 give 63, 126, 189 and 252.
        texture.row(y)[x] = static_cast<uint8_t>(g >= 9 ? 255 : g <= 4 ? 0 : (g - 4) * 63);
        // Strongly textured pixels count as flat too where the reference is above 192, so they
        // keep their sharp weights.
        flat.row(y)[x] = g <= 4 || (g >= 9 && reference.row(y)[x] > 192) ? 255 : 0;
    });
    // The blurs turn the hard marks into a slope, which `soften` reads as its mixing share.
    TOV_TRY(KME_BoxBlur_Byte(pool, flat, 8, BoxGain::twice));
    return KME_BoxBlur_Byte(pool, flat, 8);
}

int32_t premasks(KmeExpContext* context, bool bayer) {
    if (!context || !context->work.reducedFrames[static_cast<size_t>(context->exposures.evMiddleIndex)])
        return TOV_NO_MEMORY;
    const WorkMemory callers(context->memory);
    return code(makePremasks(context->pool, context->byRole(), bayer, context->premasks));
}

}  // namespace

Status makePremasks(QcvParallelPool* pool, const ShotByRole& shot, bool bayer, ShotPremasks& out) {
    const Plane<const uint8_t> reference = shot.reduced(kReference), darkest = shot.reduced(kDarkest),
                               brightest = shot.reduced(kBrightest);
    const ReducedSize size = {reference.width, reference.height};
    PremaskRoom m;
    TOV_TRY(m.create(size.pixels()));
    const Bytes gradient = size.plane(m.spare), flat = size.plane(m.flat);
    forInner(pool, gradient, 1, [&](int x, int y) {
        // The strongest contrast of the three frames counts, so an edge that only one of them
        // shows isn't missed.
        const int g =
            std::max({contrast(reference, x, y), contrast(darkest, x, y), contrast(brightest, x, y)});
        gradient.row(y)[x] = static_cast<uint8_t>(g);
        // With a Bayer input the highlight weight shrinks with the darkest frame: 100 at a dark
        // level of 32 becomes 50.
        Weights w = bayer ? weighBayer(reference.row(y)[x]) : weigh(reference.row(y)[x]);
        // Too dark a frame has no colours to give.
        if (const int dark = darkest.row(y)[x]; bayer && dark < 64) w[0] = w[0] * dark >> 6;
        for (size_t i = 0; i < 3; ++i) size.plane(m.weights[i]).row(y)[x] = clampU8(w[i]);
    });
    // This has to finish before `soften`, which overwrites the gradient with its sharp copy.
    TOV_TRY(findTexture(pool, reference, gradient, size.plane(m.texture), flat));
    for (const Buf<uint8_t>& w : m.weights) TOV_TRY(soften(pool, size.plane(w), gradient, flat));
    // Handed over only after every step has succeeded, so a failure leaves the earlier masks in
    // place.
    out = {std::move(m.weights[0]), std::move(m.weights[1]), std::move(m.weights[2]), std::move(m.texture)};
    return Status::ok;
}

}  // namespace tov

using namespace tov;

int32_t CalculatePremask(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*) {
    return premasks(context, false);
}
int32_t CalculatePremaskForBayer(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*) {
    return premasks(context, true);
}

// Masks stay as they are for luma from 25 to 170 and become hard outside it. At luma 20 the
// weights 200, 40 and 128 give 255, 0 and 0. One `pitch`, counted in entries, serves masks,
// weights and luma alike.
void adjustUVpreMask(uint8_t* maskA, uint8_t* maskB, uint8_t* maskC, int32_t width, int32_t height,
                     int32_t pitch, const int16_t* weightA, const int16_t* weightB, const int16_t* weightC,
                     const uint8_t* luma) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const int64_t i = int64_t{y} * pitch + x;
            if (luma[i] >= 25 && luma[i] <= 170) continue;
            maskA[i] = weightA[i] > 128 ? 255 : 0;
            maskB[i] = weightB[i] > 128 ? 255 : 0;
            maskC[i] = weightC[i] > 128 ? 255 : 0;
        }
}
