#include "hdr/images/reduce.h"

#include <algorithm>

#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

/// The steps are known when this is compiled, or the sums would take four times as long.
template <int step, int shiftX>
void reduceRow(const uint8_t* const (&rows)[4], uint8_t* out, int width) {
    for (int x = 0; x < width; ++x) {
        int sum = 8;
        for (const uint8_t* row : rows)
            for (int i = 0; i < kReduction; i += 2) sum += row[((kReduction * x + i) >> shiftX) * step];
        out[x] = static_cast<uint8_t>(sum >> 4);
    }
}

void reduceSamples(const Plane<uint8_t>& plane, const Samples& s, int y, uint8_t* out, int width) {
    const uint8_t* rows[4];
    for (int i = 0; i < 4; ++i) rows[i] = plane.row(s.row(kReduction * y + 2 * i)) + s.offset;
    switch (s.step * 2 + s.shiftX) {
        case 2:
            return reduceRow<1, 0>(rows, out, width);
        case 3:
            return reduceRow<1, 1>(rows, out, width);
        case 4:
            return reduceRow<2, 0>(rows, out, width);
        case 5:
            return reduceRow<2, 1>(rows, out, width);
        case 9:
            return reduceRow<4, 1>(rows, out, width);
        default:
            return;
    }
}

}  // namespace

Status reduceFrame(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& frame, const KmeImageAOD& reduced) {
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(frame, planes));
    const Layout& layout = *layoutOf(frame.format);
    if (!layout.u || layout.bytes != 1 || layout.u.shiftX > 1 || layout.y.step > 2)
        return Status::unsupported;
    const int width = std::min(reduced.width, frame.width / kReduction),
              height = std::min(reduced.height, frame.height / kReduction);
    forEachRow(pool, height, [&](int y) {
        int p = 0;
        for (const Samples* s : {&layout.y, &layout.u, &layout.v}) {
            reduceSamples(planes[s->plane], *s, y, reduced.planes[p] + int64_t{y} * reduced.pitches[p],
                          width);
            ++p;
        }
    });
    return Status::ok;
}

}  // namespace tov

int32_t KME_ThreadDownSamlple(const KmeDownSample* images) {
    if (!images || !images->source || !images->destination) return TOV_INVALID;
    return tov::code(tov::reduceFrame(nullptr, *images->source, *images->destination));
}
