// Weights of three exposures where the frames disagree: there one of them has to dominate, or what moved
// shows twice.
#include <algorithm>
#include <array>

#include "base/buf.h"
#include "base/numeric.h"
#include "hdr/fusion/exposure_fusion.h"
#include "hdr/fusion/ghost_grid.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;
using ConstBytes = Plane<const uint8_t>;

using Triple = std::array<int, 3>;

/// The exposure with the most votes, the first of equals.
size_t winner(const Triple& votes) {
    return static_cast<size_t>(std::max_element(votes.begin(), votes.end()) - votes.begin());
}

// `votesAt` gives the three votes in the order of `weights`, and `kept` says how much of the
// winner's old weight survives. Votes 10, 60 and 20 with nothing kept give 5, 120 and 10; with an
// old weight of 100 kept, the winner gets 220. The losers' old weights are dropped in either case.
template <class Votes, class Keep>
void decide(std::array<Bytes, 3>& weights, const Votes& votesAt, const Keep& kept) {
    for (int y = 0; y < weights[0].height; ++y)
        for (int x = 0; x < weights[0].width; ++x) {
            const Triple votes = votesAt(x, y);
            // Without a vote the weights stay as they came in. Past this line the winner has at
            // least one vote and so a weight of at least 2, which keeps the three from all being
            // 0.
            if (votes[0] + votes[1] + votes[2] == 0) continue;
            const size_t first = winner(votes);
            for (size_t i = 0; i < 3; ++i) {
                uint8_t& w = weights[i].row(y)[x];
                w = static_cast<uint8_t>(i == first ? std::min(kept(w) + 2 * votes[i], 255) : votes[i] >> 1);
            }
        }
}

std::array<Bytes, 3> planes(uint8_t* w1, uint8_t* w2, uint8_t* w3, int width, int height, int pitch) {
    return {{{w1, width, height, pitch}, {w2, width, height, pitch}, {w3, width, height, pitch}}};
}

void decideByGrids(std::array<Bytes, 3> weights, const std::array<ConstBytes, 3>& grids) {
    const auto votes = [&](int x, int y) -> Triple {
        return {upsampleGhostGrid4x(grids[0], x, y), upsampleGhostGrid4x(grids[1], x, y),
                upsampleGhostGrid4x(grids[2], x, y)};
    };
    // Nothing of the old weight is kept, so where there are votes the grids alone decide.
    decide(weights, votes, [](int) { return 0; });
}

/// Faces come from the third exposure, with a soft edge.
void preferFaces(std::array<Bytes, 3> weights, ConstBytes face) {
    for (int y = 0; y < face.height; ++y)
        for (int x = 0; x < face.width; ++x) {
            const int f = face.row(y)[x];
            if (f == 0) continue;
            const bool edge = f <= 32;
            // The weights add up to 128: a face value of 20 gives 48, 0 and 80, and 32 gives 0, 0
            // and 128, the same as inside the face. The second exposure gets nothing even at the
            // edge.
            weights[0].row(y)[x] = static_cast<uint8_t>(edge ? 128 - 4 * f : 0);
            weights[1].row(y)[x] = 0;
            weights[2].row(y)[x] = static_cast<uint8_t>(edge ? 4 * f : 128);
        }
}

}  // namespace
}  // namespace tov

using namespace tov;

// The grid of the third exposure comes before that of the second in the arguments; the call below
// puts them back in the order of the weights. `KME_GhostPreMask8` and `KME_GhostPreMaskFace` take
// them in the same order, `KME_FinalFusionMask` doesn't.
int32_t KME_GhostPreMask(PlatMemHandle, uint8_t* w1, uint8_t* w2, uint8_t* w3, int32_t width, int32_t height,
                         int32_t pitch, const uint8_t* q1, const uint8_t* q3, const uint8_t* q2,
                         int32_t gridWidth, int32_t gridHeight, int32_t gridPitch) {
    const auto grid = [=](const uint8_t* q) { return ConstBytes{q, gridWidth, gridHeight, gridPitch}; };
    decideByGrids(planes(w1, w2, w3, width, height, pitch), {grid(q1), grid(q2), grid(q3)});
    return TOV_OK;
}

// Here the votes come from masks of full size with a pitch of their own, and the winner adds them
// to its old weight.
int32_t KME_GhostPreMask8(PlatMemHandle, uint8_t* w1, uint8_t* w2, uint8_t* w3, int32_t width, int32_t height,
                          int32_t weightPitch, const uint8_t* m1, const uint8_t* m3, const uint8_t* m2,
                          int32_t maskPitch) {
    auto weights = planes(w1, w2, w3, width, height, weightPitch);
    const auto votes = [=](int x, int y) -> Triple {
        const ptrdiff_t at = ptrdiff_t{y} * maskPitch + x;
        return {m1[at], m2[at], m3[at]};
    };
    decide(weights, votes, [](int w) { return w; });
    return TOV_OK;
}

int32_t KME_GhostPreMaskFace(PlatMemHandle, uint8_t* w1, uint8_t* w2, uint8_t* w3, int32_t width,
                             int32_t height, int32_t pitch, const uint8_t* q1, const uint8_t* q3,
                             const uint8_t* q2, const __tag_PXFR_OFFSCREEN* face, int32_t gridWidth,
                             int32_t gridHeight, int32_t gridPitch) {
    // Without a face plane the weights stay untouched; the grids aren't applied either.
    if (!face || !face->planes[0]) return TOV_OK;
    KME_GhostPreMask(nullptr, w1, w2, w3, width, height, pitch, q1, q3, q2, gridWidth, gridHeight, gridPitch);
    // Faces are written last, over what the grids decided. The plane is read with the size and
    // pitch of the weights, so it has to share them.
    preferFaces(planes(w1, w2, w3, width, height, pitch), {face->planes[0], width, height, pitch});
    return TOV_OK;
}

// Writes the upsampled values themselves, with no winner chosen: halfway between cells of 0 and
// 100 in one row the result is 50.
int32_t KME_FinalFusionMask(PlatMemHandle, uint8_t* out1, uint8_t* out2, uint8_t* out3, int32_t width,
                            int32_t height, int32_t pitch, const uint8_t* q1, const uint8_t* q2,
                            const uint8_t* q3, int32_t gridWidth, int32_t gridHeight, int32_t gridPitch) {
    const auto out = planes(out1, out2, out3, width, height, pitch);
    const uint8_t* const grids[] = {q1, q2, q3};
    for (size_t i = 0; i < 3; ++i)
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                out[i].row(y)[x] = static_cast<uint8_t>(
                    upsampleGhostGrid4x({grids[i], gridWidth, gridHeight, gridPitch}, x, y));
    return TOV_OK;
}

void KME_DirectFusion(PlatMemHandle, const uint8_t* i1, const uint8_t* i2, const uint8_t* i3, uint8_t* out,
                      int32_t width, int32_t height, int32_t pitch, const uint8_t* w1, const uint8_t* w2,
                      const uint8_t* w3, int32_t weightPitch) {
    const auto image = [=](const uint8_t* p) { return ConstBytes{p, width, height, pitch}; };
    const auto weight = [=](const uint8_t* p) { return ConstBytes{p, width, height, weightPitch}; };
    meanOfExposures(nullptr, {{{image(i1), weight(w1)}, {image(i2), weight(w2)}, {image(i3), weight(w3)}}},
                    {out, width, height, pitch});
}

void KME_DirectFusionBayer(PlatMemHandle, const uint8_t* i1, const uint8_t* i2, const uint8_t* i3,
                           uint8_t* outHigh, uint8_t* outLow, int32_t width, int32_t height, int32_t pitch,
                           const uint8_t* w1, const uint8_t* w2, const uint8_t* w3, int32_t weightPitch) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const ptrdiff_t i = ptrdiff_t{y} * pitch + x, w = ptrdiff_t{y} * weightPitch + x;
            const int sum = i1[i] * w1[w] + i2[i] * w2[w] + i3[i] * w3[w];
            // Four times the sum gives a 10-bit level, so that the mean keeps two more bits than
            // the inputs. Levels 100, 101 and 103 with weights 1, 1 and 2 give 407, stored as 1
            // and 151. With no weight the third exposure is scaled alike.
            const int level = weightedMean(4 * sum, w1[w] + w2[w] + w3[w], 4 * i3[i]);
            outHigh[i] = static_cast<uint8_t>(level >> 8);
            outLow[i] = static_cast<uint8_t>(level);
        }
}
