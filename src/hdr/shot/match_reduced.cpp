// Before the reduced frames are fused, the darkest one is brought to the brightness around each place of the
// reference.
#include <algorithm>
#include <cstdlib>

#include "base/numeric.h"
#include "hdr/frames/plane_tools.h"
#include "hdr/fusion/chroma_scale.h"
#include "hdr/shot/context.h"
#include "hdr/shot/steps.h"
#include "mat/map_pixels.h"
#include "tovalin/toolkit/hdr_steps.h"

namespace tov {
namespace {

using Bytes = Plane<uint8_t>;
using Signed = Plane<int8_t>;

// Values beyond the range stop at its ends instead of wrapping: 200 becomes 127, not -56.
int8_t toInt8(int v) { return static_cast<int8_t>(clampTo(v, -128, 127)); }

/// A running mean along one line that ends where the guide changes too much. `at` gives the place of a
/// sample.
struct LineSmoother {
    // `sums` needs one entry more than the line has samples. `way` adds up the absolute steps of
    // the guide, so it never falls along the line, and `run` relies on that.
    Buf<int32_t> way, sums;  ///< of the guide and of the values, before each sample

    // The window of a sample holds the neighbours whose `way` lies at most `reachBack` below and
    // `reachOn` above its own. With the guide 10, 12, 90 `way` is 0, 2, 80, so a reach of 63 from
    // the first sample ends at the second. Values can be overwritten in place because the means
    // come from `sums`.
    template <class Guide, class Value>
    void run(int count, int reachBack, int reachOn, const Guide& guide, const Value& value) {
        way[0] = sums[0] = 0;
        for (int x = 0; x < count; ++x) {
            sums[x + 1] = sums[x] + value(x);
            if (x + 1 < count) way[x + 1] = way[x] + std::abs(guide(x + 1) - guide(x));
        }
        // Since `way` never falls, both ends only move forward, and the cost stays linear however
        // wide the windows get.
        for (int x = 0, left = 0, right = 0; x < count; ++x) {
            while (way[left] < way[x] - reachBack) ++left;
            while (right + 1 < count && way[right + 1] <= way[x] + reachOn) ++right;
            // Sample x meets both limits itself, so n is at least 1.
            const int n = right + 1 - left;
            value(x) = toInt8((sums[right + 1] - sums[left] + n / 2) / n);
        }
    }
};

// One pair of line buffers serves every pass, so the lines are smoothed one after another.
Status smoothAlongEdges(Signed d, Bytes guide) {
    const int64_t longest = std::max(d.width, d.height) + 1;
    LineSmoother line = {Buf<int32_t>::alloc(longest), Buf<int32_t>::alloc(longest)};
    if (!line.way || !line.sums) return Status::noMemory;
    const auto alongRows = [&](int back, int on) {
        for (int y = 0; y < d.height; ++y)
            line.run(
                d.width, back, on, [&](int x) { return int{guide.row(y)[x]}; },
                [&](int x) -> int8_t& { return d.row(y)[x]; });
    };
    alongRows(64, 63);
    for (int x = 0; x < d.width; ++x)
        line.run(
            d.height, 64, 63, [&](int y) { return int{guide.row(y)[x]}; },
            [&](int y) -> int8_t& { return d.row(y)[x]; });
    alongRows(4, 3);
    return Status::ok;
}

/// Adds what the darkest frame lacks around each place.
Status matchAround(QcvParallelPool* pool, Plane<const uint8_t> reference, Signed d, Bytes darkest) {
    mapPixels(pool, d, reference, darkest, [](int r, int own) { return toInt8(r - own); });
    // Without the blur, the sum below would rebuild the reference pixel by pixel instead of moving
    // the brightness around it.
    TOV_TRY(KME_BoxBlur_Int8(pool, d, 64));
    mapPixels(pool, darkest, darkest, d, [](int own, int more) { return clampU8(own + more); });
    return Status::ok;
}

/// The difference doesn't flow across outlines: those of faces would show.
Status matchWithinOutlines(QcvParallelPool* pool, Plane<const uint8_t> reference, Signed d, Bytes darkest) {
    // Border pixels are repeated, so the sum has nine samples everywhere.
    const auto around = [](Plane<const uint8_t> p, int x, int y) {
        int sum = 0;
        for (int j = y - 1; j <= y + 1; ++j)
            for (int i = x - 1; i <= x + 1; ++i)
                sum += p.row(std::clamp(j, 0, p.height - 1))[std::clamp(i, 0, p.width - 1)];
        return sum;
    };
    forEachRow(pool, d.height, [&](int y) {
        // 7282 / 65536 is about one ninth: a difference of 90 between the sums gives 10. The sign
        // is opposite to that in `matchAround`, hence the subtraction at the end.
        for (int x = 0; x < d.width; ++x)
            d.row(y)[x] = toInt8((around(darkest, x, y) - around(reference, x, y)) * 7282 >> 16);
    });
    // The guide must still be the unchanged darkest frame, so this comes before the frame is
    // written.
    TOV_TRY(smoothAlongEdges(d, darkest));
    mapPixels(pool, darkest, darkest, d, [](int own, int less) { return clampU8(own - less); });
    return Status::ok;
}

}  // namespace

Status matchReduced(KmeExpContext& c) {
    const Bytes darkest = c.matched(kDarkest);
    const auto differences = Buf<int8_t>::alloc(int64_t{darkest.width} * darkest.height);
    if (!differences) return Status::noMemory;
    const bool faces = c.faceList && c.faceList->count > 0;
    TOV_TRY((faces ? matchWithinOutlines : matchAround)(
        c.pool, c.matched(kReference), differences.plane(darkest.width, darkest.height), darkest));
    if (!c.frames.bayerInput)
        adjustChroma(c.pool, c.matched(kBrightest, 1), c.matched(kBrightest, 2), c.reduced(kBrightest),
                     c.matched(kBrightest));
    return Status::ok;
}

}  // namespace tov

using namespace tov;

// Without a fused image there is nothing to match, which counts as success.
int32_t Adjust_SmallImg(PlatMemHandle, KmeExpContext* context, KmeImageAOD* const*) {
    if (!context || !context->work.fused) return TOV_OK;
    const WorkMemory callers(context->memory);
    return code(matchReduced(*context));
}
