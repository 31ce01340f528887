// Parts of frames at the size of whole ones: what is left after a crop, and zoomed frames.
#include <algorithm>

#include "base/buf.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"
#include "imgproc/resize/bicubic_2x.h"
#include "tovalin/toolkit/hdr_images.h"

namespace tov {
namespace {

// resizePart refuses sides below kSmallest, which also keeps Places from dividing by 0.
constexpr int kSmallest = 5, kThreads = 8;

// Takes its memory from WorkMemory::current(), so the caller's WorkMemory has to be set up first
// and outlive the pool. Starting can fail: test the pool before use.
class OwnPool {
  public:
    OwnPool() : pool_(qcvParallelInit(WorkMemory::current(), kThreads)) {}
    ~OwnPool() { qcvParallelUninit(pool_); }
    // A copy would shut the same pool down twice.
    OwnPool(const OwnPool&) = delete;
    OwnPool& operator=(const OwnPool&) = delete;
    operator QcvParallelPool*() const { return pool_; }

  private:
    QcvParallelPool* pool_;
};

// ---- luma ----

Status resize(QcvParallelPool* pool, Plane<const uint8_t> from, const __tag_rect& part, Plane<uint8_t> to) {
    if (part.left == 0 && part.top == 0 && part.right == from.width && part.bottom == from.height)
        return resizeBicubic(pool, from, to, WorkMemory::current());
    return resizeBicubicPart(pool, from, part, to, WorkMemory::current());
}

/// Luma between bytes of colour is taken out for it.
Status resizeLuma(QcvParallelPool* pool, const Samples& y, Plane<uint8_t> from, const __tag_rect& part,
                  Plane<uint8_t> to) {
    // Luma without gaps needs no buffers of its own.
    if (y.step == 1) return resize(pool, from, part, to);
    const int width = from.width / y.step, outWidth = to.width / y.step;
    const auto own = Buf<uint8_t>::alloc(int64_t{width} * from.height),
               result = Buf<uint8_t>::alloc(int64_t{outWidth} * to.height);
    if (!own || !result) return Status::noMemory;
    const auto luma = own.plane(width, from.height), out = result.plane(outWidth, to.height);
    for (int row = 0; row < luma.height; ++row)
        for (int x = 0; x < width; ++x) luma.at(x, row) = from.row(row)[y.column(x)];
    // part counts pixels, so it fits the extracted luma unchanged.
    TOV_TRY(resize(pool, luma, part, out));
    // Writes back luma bytes alone; the chroma bytes between them are left to Nearby.
    for (int row = 0; row < out.height; ++row)
        for (int x = 0; x < outWidth; ++x) to.row(row)[y.column(x)] = out.at(x, row);
    return Status::ok;
}

// ---- chroma ----

/// Source columns or rows of the destination's, from the first one of the part to its last.
struct Places {
    Buf<int32_t> at;

    Places(int first, int end, int count) : at(Buf<int32_t>::alloc(count)) {
        const int64_t last = int64_t{end} - first - 1;
        // First and last places are hit exactly, those between are cut off: 10 to 20 over 5 places
        // gives 10, 12, 14, 16 and 19. count must be at least 2.
        for (int64_t i = 0; i < at.size(); ++i) at[i] = static_cast<int32_t>(first + last * i / (count - 1));
    }
};

// Chroma isn't interpolated: each sample is taken from the one source place that columns and rows
// name.
struct Nearby {
    const Layout& layout;
    const Places &columns, &rows;

    /// Chroma row `row` of the destination. With chroma in every second row, the pixel right below counts; in
    /// pairs of bytes the one to the right does, too.
    void copy(const Samples& s, Plane<uint8_t> from, Plane<uint8_t> to, int row) const {
        const bool halfRows = s.shiftY == 1, pairs = halfRows && s.step == 2;
        const int64_t below =
            std::min<int64_t>(int64_t{row} * (halfRows ? 2 : 1) + halfRows, rows.at.size() - 1);
        // With halved rows, destination row 3 looks up place 7 and halves the luma row found
        // there.
        const uint8_t* const in = from.row(std::min(rows.at[below] >> s.shiftY, from.height - 1)) + s.offset;
        uint8_t* const out = to.row(row) + s.offset;
        const int count = static_cast<int>(columns.at.size() / 2), last = from.width / s.step - 1;
        // For pairs, adding 1 before halving makes source column 3 give chroma 2, where it would
        // give 1 otherwise.
        for (int i = 0; i < count; ++i)
            out[i * s.step] = in[std::min((columns.at[2 * i] + pairs) >> 1, last) * s.step];
    }
};

// ---- the part ----

/// Clamps it to both images, and cuts it to the destination's shape.
void trim(__tag_rect& r, const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& to) {
    // Changes the caller's rectangle, which thereby learns the part that was really used.
    r.left = std::max(r.left, 0);
    r.top = std::max(r.top, 0);
    r.right = std::min({r.right, source.width, to.width});
    r.bottom = std::min({r.bottom, source.height, to.height});
    const int64_t width = int64_t{r.right} - r.left, height = int64_t{r.bottom} - r.top;
    if (width <= 0 || height <= 0 || (width == to.width && height == to.height)) return;
    // The side that is too long for the destination's shape is cut, from its far end. For 1920 x
    // 1080, a part of 1000 x 800 gets height 562, made even; one of 1600 x 600 gets width 1066,
    // cut to 1064 as a multiple of 8.
    if (width * to.height <= height * to.width)
        r.bottom = r.top + static_cast<int32_t>(width * to.height / to.width / 2 * 2);
    else
        r.right = r.left + static_cast<int32_t>(height * to.width / to.height / 8 * 8);
}

Status resizePart(const __tag_PXFR_OFFSCREEN& source, const __tag_PXFR_OFFSCREEN& to, __tag_rect& part) {
    Plane<uint8_t> in[4], out[4];
    TOV_TRY(planesOf(source, in));
    TOV_TRY(planesOf(to, out));
    const Layout& layout = *layoutOf(source.format);
    if (source.format != to.format) return Status::invalid;
    const bool grey = source.format == TOV_GRAY8;
    // Besides grey, this takes bytes with chroma at half the columns and at full or half the rows.
    if (!grey && (!layout.u || layout.bytes != 1 || layout.u.shiftX != 1 || layout.u.shiftY > 1))
        return Status::unsupported;
    trim(part, source, to);
    // Measured after trim, which can make the part smaller or find it empty.
    if (std::min({part.right - part.left, part.bottom - part.top, to.width, to.height}) < kSmallest)
        return Status::invalid;

    const Places columns(part.left, part.right, to.width), rows(part.top, part.bottom, to.height);
    const OwnPool pool;
    if (!columns.at || !rows.at || !pool) return Status::noMemory;
    TOV_TRY(resizeLuma(pool, layout.y, in[0], part, out[0]));
    if (grey) return Status::ok;
    const Nearby nearby = {layout, columns, rows};
    // Runs over chroma rows. Luma is complete by now, and U and V go to bytes of their own, so
    // rows can be shared out freely.
    forEachRow(pool, out[layout.u.plane].height, [&](int row) {
        for (const Samples* s : {&layout.u, &layout.v}) nearby.copy(*s, in[s->plane], out[s->plane], row);
    });
    return Status::ok;
}

}  // namespace
}  // namespace tov

using namespace tov;

int32_t KME_ImageResizeBasedRect(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                                 const __tag_PXFR_OFFSCREEN* destination, __tag_rect* part) {
    if (!source || !destination || !part) return TOV_INVALID;
    // In force before resizePart allocates anything, as the buffers and the pool ask for the
    // current memory.
    const WorkMemory callers(memory);
    return code(resizePart(*source, *destination, *part));
}

// Resizes the first plane alone, as grey, whatever the format says. Unlike
// KME_ImageResizeBasedRect it uses the part as given, without trimming it to the destination's
// shape.
int32_t KSH_KRS_KMR_Img_Resize(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* source,
                               const __tag_PXFR_OFFSCREEN* destination, const __tag_rect* part,
                               int32_t mode) {
    if (!source || !destination || !part || mode != 1) return TOV_INVALID;
    Plane<uint8_t> in[4], out[4];
    if (planesAs(TOV_GRAY8, *source, in) != Status::ok ||
        planesAs(TOV_GRAY8, *destination, out) != Status::ok)
        return TOV_INVALID;
    __tag_rect r = *part;
    // From the origin, a right or bottom of 0 stands for the full side.
    if (r.left == 0 && r.top == 0 && (r.right == 0 || r.right == source->width) &&
        (r.bottom == 0 || r.bottom == source->height))
        r = {0, 0, source->width, source->height};
    const WorkMemory callers(memory);
    const OwnPool pool;
    return pool ? code(resize(pool, in[0], r, out[0])) : TOV_NO_MEMORY;
}
