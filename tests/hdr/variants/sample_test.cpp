/*
 * Compares the samplers that bring a line of a shifted frame onto a reference with a slow model
 * that works pixel by pixel. Frame holds random pixels in one layout, Plain computes the expected
 * values for four pixels, and the adapters PLANAR, PAIRS and packed give the samplers one
 * signature and choose between whole and fractional displacements. For a group of four pixels the
 * samplers write eight values, luma at even and chroma at odd positions, into the first half of
 * sixteen; the test also checks that the second half stays untouched.
 */
#include "hdr/merge/sample.h"

#include <gtest/gtest.h>

#include "hdr/shot/context.h"
#include "imgproc/image/layout.h"
#include "support/hdr/many_frames.h"
#include "support/hdr/merge_rows.h"

namespace tov {
namespace {

struct Frame {
    Frame(uint32_t format, int width, int height, uint32_t seed) : layout(*layoutOf(format)) {
        image.format = format;
        image.width = width;
        image.height = height;
        // The planes point into pixels, so it needs its full size before placePlanes and mustn't
        // be resized afterwards. A copied Frame would still point into the first one's pixels.
        pixels.resize(static_cast<size_t>(layOut(image, 1)));
        placePlanes(image, pixels.data());
        std::mt19937 random(seed);
        for (uint8_t& p : pixels) p = static_cast<uint8_t>(random());
    }
    int luma(int x, int y) const { return image.planes[0][y * image.pitches[0] + layout.y.column(x)]; }
    /// Of a pair, in the order in which it is stored.
    int chroma(int kind, int pair, int y) const {
        // NV21 stores V before U, so kind 0 means V there and U in the other layouts.
        const bool swapped = layout.format == TOV_NV21;
        const Samples& s = (kind == 0) != swapped ? layout.u : layout.v;
        return image.planes[s.plane][s.row(y) * image.pitches[s.plane] + s.column(2 * pair)];
    }
    const Layout& layout;
    Image image{};
    std::vector<uint8_t> pixels;
};

struct Place {
    // Displacements count 1/65536 pixel, so 3 * 65536 moves the picture by three pixels. The steps
    // are added once for each further group of four pixels along the line.
    int dispX, dispY, stepX, stepY;
};

/// One stretch the way the buffer should have it.
struct Plain {
    const Frame &frame, &reference;
    int width, height;

    static int clamp(int v, int most) { return v < 0 ? 0 : v > most ? most : v; }

    void chroma(int column, int row, uint16_t* out) const {
        // Two-plane layouts round an odd column up to the next pair, the others down: column 5
        // gives pair 3 or pair 2. Two pairs are read, so the last start is width / 2 - 2.
        int pair = frame.layout.planes == 2 ? (column + 1) / 2 : column / 2;
        pair = std::min(pair, width / 2 - 2);
        // With 15 rows the last one has no chroma row of its own and takes that of row 13.
        if (frame.layout.u.shiftY) row = std::min(row, height / 2 * 2 - 1);
        for (int i = 0; i < 4; ++i)
            out[2 * i + 1] = static_cast<uint16_t>(frame.chroma(i % 2, pair + i / 2, row));
    }
    void whole(int dx, int dy, int x, int y, uint16_t* out) const {
        const int column = clamp(x - dx, width - 4), row = clamp(y - dy, height - 1);
        chroma(column, row, out);
        const bool inside = column == x - dx && row == y - dy;
        // In a single plane the comparison below starts at an even column: column 5 becomes 4.
        const int first = frame.layout.planes == 1 ? column & ~1 : column;
        int more = 0;
        for (int k = 0; k < 4; ++k)
            more += frame.luma(first + k, row) -
                    reference.luma(clamp(column + dx, width - 4) + k, clamp(row + dy, height - 1));
        // Outside the frame the reference's own luma stands in, moved by the mean difference at
        // the nearest place inside: four differences that sum to 18 add 18 >> 2 = 4. A sum of -18
        // subtracts 5, because the shift rounds down.
        for (int k = 0; k < 4; ++k)
            out[2 * k] = static_cast<uint16_t>(inside ? frame.luma(column + k, row)
                                                      : clamp(reference.luma(x + k, y) + (more >> 2), 255));
    }
    void between(Place p, int x, int y, int group, uint16_t* out) const {
        // Places in sixteenths of a pixel, since 65536 >> 12 is 16. With x = 4 and a displacement
        // of 36864 that is 64 - 9 = 55: column 3 and fraction 7.
        const int px = 16 * x - ((p.dispX + group * p.stepX) >> 12),
                  py = 16 * y - ((p.dispY + group * p.stepY) >> 12);
        // The interpolation reads one column and one row further, so the limits are one lower than
        // for whole pixels. The fractions come from the unclamped place and still count outside
        // the frame.
        const int column = clamp(px >> 4, width - 5), row = clamp(py >> 4, height - 2), fx = px & 15,
                  fy = py & 15;
        chroma(column, row, out);
        for (int k = 0; k < 4; ++k) {
            const int c = column + k;
            out[2 * k] = static_cast<uint16_t>(
                ((16 - fx) * (16 - fy) * frame.luma(c, row) + fx * (16 - fy) * frame.luma(c + 1, row) +
                 (16 - fx) * fy * frame.luma(c, row + 1) + fx * fy * frame.luma(c + 1, row + 1)) /
                256);
        }
    }
};

/// Both samplers of a layout.
using Call = void (*)(const KmeExpContext*, const Frame&, const Frame&, Place, int x0, int y, int x1,
                      uint16_t* out);

// The low 16 bits of both displacements and both steps have to be zero for the _x0 sampler, which
// also gets the reference's luma to fill in what lies outside. Anything else goes to the _x
// sampler, which works without the reference. The lambda captures nothing and so converts to Call.
#define PLANAR(name)                                                                                        \
    [](const KmeExpContext* c, const Frame& f, const Frame& r, Place p, int x0, int y, int x1,              \
       uint16_t* out) {                                                                                     \
        const auto* const i = &f.image;                                                                     \
        const int w = i->width, h = i->height;                                                              \
        const int32_t* const pitch = i->pitches;                                                            \
        const auto* const s = i->planes;                                                                    \
        if (((p.dispX | p.dispY) & 65535) == 0 && !p.stepX && !p.stepY)                                     \
            KME_BlendingImage##name##Interleave_Line_256_x0(c, w, h, p.dispX, p.dispY, 0, 0, x0, y, x1,     \
                                                            pitch[0], pitch[1], pitch[2], s[0], s[1], s[2], \
                                                            r.image.planes[0], nullptr, nullptr, out);      \
        else                                                                                                \
            KME_BlendingImage##name##Interleave_Line_256_x(c, w, h, p.dispX, p.dispY, p.stepX, p.stepY, x0, \
                                                           y, x1, pitch[0], pitch[1], pitch[2], s[0], s[1], \
                                                           s[2], nullptr, nullptr, nullptr, out);           \
    }
// The samplers for paired chroma take a single pitch for both planes.
#define PAIRS(name)                                                                                         \
    [](const KmeExpContext* c, const Frame& f, const Frame& r, Place p, int x0, int y, int x1,              \
       uint16_t* out) {                                                                                     \
        const auto* const i = &f.image;                                                                     \
        const int w = i->width, h = i->height, pitch = i->pitches[0];                                       \
        if (((p.dispX | p.dispY) & 65535) == 0 && !p.stepX && !p.stepY)                                     \
            KME_BlendingImage##name##Interleave_Line_256_x0(c, w, h, p.dispX, p.dispY, 0, 0, x0, y, x1,     \
                                                            pitch, i->planes[0], i->planes[1],              \
                                                            r.image.planes[0], nullptr, out);               \
        else                                                                                                \
            KME_BlendingImage##name##Interleave_Line_256_x(c, w, h, p.dispX, p.dispY, p.stepX, p.stepY, x0, \
                                                           y, x1, pitch, i->planes[0], i->planes[1],        \
                                                           nullptr, nullptr, out);                          \
    }

void packed(const KmeExpContext* c, const Frame& f, const Frame& r, Place p, int x0, int y, int x1,
            uint16_t* out) {
    const int w = f.image.width, h = f.image.height, pitch = f.image.pitches[0];
    if (((p.dispX | p.dispY) & 65535) == 0 && !p.stepX && !p.stepY) {
        KME_BlendingImageYUYV422Interleave_Line_256_x0(c, w, h, p.dispX, p.dispY, 0, 0, x0, y, x1, pitch,
                                                       f.image.planes[0], r.image.planes[0], out);
    } else {
        KME_BlendingImageYUYV422Interleave_Line_256_x(c, w, h, p.dispX, p.dispY, p.stepX, p.stepY, x0, y, x1,
                                                      pitch, f.image.planes[0], out);
    }
}

TEST(Sampler, BringsEveryLayoutOntoTheReference) {
    struct Case {
        uint32_t format;
        Call call;
    };
    const Case cases[] = {{TOV_I420, PLANAR(YUVI420P)},
                          {TOV_I422H, PLANAR(YUVI422H)},
                          {TOV_NV21, PAIRS(NV21NV12)},
                          {TOV_LPI422H, PAIRS(LPI422H)},
                          {TOV_YUYV, packed}};
    constexpr int kOne = 65536;
    // No shift, small whole ones, one that leaves the frame altogether, then fractions, once with
    // steps along the line and once far outside.
    const Place places[] = {{0, 0, 0, 0},
                            {3 * kOne, -2 * kOne, 0, 0},
                            {-6 * kOne, 5 * kOne, 0, 0},
                            {500 * kOne, -500 * kOne, 0, 0},
                            {kOne / 2 + 4096, -kOne / 4, 0, 0},
                            {-7 * kOne + 999, 9 * kOne, 5000, -3000},
                            {90 * kOne + 1, -90 * kOne + 1, 0, 0}};
    const test::Context context = test::makeContext();
    for (const auto& [width, height] : {std::pair{32, 14}, {35, 15}})
        for (const Case& c : cases) {
            // Both planes of these have one pitch, which an odd width doesn't give them.
            const bool pairs = c.format == TOV_NV21 || c.format == TOV_LPI422H;
            const Frame frame(c.format, pairs ? width & ~1 : width, height, 1),
                reference(c.format, frame.image.width, height, 2);
            const Plain plain = {frame, reference, frame.image.width, height};
            for (const Place& p : places)
                for (int y = 0; y < height; ++y) {
                    // From 4 to 29 there are seven groups of four, the last one reaching past x1.
                    // They fill 7 * 16 = 112 of the 144 values.
                    uint16_t out[16 * 9], expected[8];
                    std::fill_n(out, std::size(out), uint16_t{999});
                    const int x0 = 4, x1 = 29;
                    c.call(context.get(), frame, reference, p, x0, y, x1, out);
                    for (int x = x0; x < x1; x += 4) {
                        const bool whole = ((p.dispX | p.dispY) & 65535) == 0 && !p.stepX;
                        // Groups are counted from x0, so the steps start with the line's first
                        // pixel and not at column 0.
                        whole ? plain.whole(p.dispX / kOne, p.dispY / kOne, x, y, expected)
                              : plain.between(p, x, y, (x - x0) / 4, expected);
                        for (int i = 0; i < 16; ++i)
                            ASSERT_EQ(out[(x - x0) * 4 + i], i < 8 ? expected[i] : 999)
                                << std::hex << c.format << std::dec << " at " << x << ", " << y << ": " << i
                                << " for " << p.dispX << ", " << p.dispY;
                    }
                }
        }
}

}  // namespace
}  // namespace tov
