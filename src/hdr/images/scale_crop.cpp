/*
 * Cuts a rectangle out of a frame and writes it, smaller by a whole factor, as full-sized planes
 * of Y, U and V. The part is cut and the room for the result checked first; then scale picks rules
 * by format and factor, and for each output plane a Reader gathers the samples they name and
 * averages them with meanOf. A reduction by kReduction goes to reduceFrame unless the format is
 * YUYV, and KME_ScaleCropImage gives mosaics at 8 to scaleBayer. The functions made by macros
 * differ in format and factor alone.
 */
#include "hdr/images/scale_crop.h"

#include <algorithm>
#include <array>
#include <utility>

#include "hdr/images/reduce.h"
#include "imgproc/image/layout.h"

namespace tov {
namespace {

// ---- which samples make a pixel ----

enum class Mean : uint8_t {
    one,
    two,
    four,
    six,      ///< of the mean of the first four and that of the last two
    nine,     ///< of equal values: one less than them
    eight1,   ///< nine as well, the first eight of which are rounded down first
    twelve,   ///< of equal values: one less than them
    sixteen,  ///< rounded down
};

// The values come row by row from Reader::read, so a Rule's rowCount * colCount has to be the
// number its mean reads, which is 9 for eight1.
int meanOf(const int* v, Mean mean) {
    // 1/12 is cut and 1/6 rounded up: twelve values of 100 give 1200 * 87381 >> 20 = 99, six of
    // them 600 * 174763 >> 20 = 100. Sums of bytes times these stay within 32 bits.
    constexpr uint32_t kTwelfth = 87381, kSixth = 174763;  // in 1/2^20
    const auto sum = [v](int n) {
        int s = 0;
        for (int i = 0; i < n; ++i) s += v[i];
        return static_cast<uint32_t>(s);
    };
    switch (mean) {
        case Mean::one:
            return v[0];
        case Mean::two:
            return (v[0] + v[1]) >> 1;
        case Mean::four:
            return static_cast<int>(sum(4) >> 2);
        case Mean::six:
            // Values 10, 10, 10, 11 and 20, 21 are first rounded down to 10 and 20; weighted 4 to
            // 2 they make 80, and 80 / 6 gives 13.
            return static_cast<int>(
                (2 * (static_cast<uint32_t>(v[4] + v[5]) >> 1) + 4 * (sum(4) >> 2)) * kSixth >> 20);
        case Mean::nine:
            return static_cast<int>(sum(9) * kNinth >> 20);
        case Mean::eight1:
            return static_cast<int>((8 * (sum(8) >> 3) + static_cast<uint32_t>(v[8])) * kNinth >> 20);
        case Mean::twelve:
            return static_cast<int>(sum(12) * kTwelfth >> 20);
        case Mean::sixteen:
            return static_cast<int>(sum(16) >> 4);
    }
    return 0;
}

/// Rows and columns of the frame, from the first of a pixel's block, and for columns from the first of two
/// blocks side by side. Chroma samples are named by a column and row that they belong to.
struct Rule {
    Mean mean;
    int rowCount, colCount;
    int rows[4];
    // The first set serves pixels with an even x, the second those with an odd x. Both count from
    // the even pixel's block.
    int cols[2][4];
};

// The same spacing in both blocks: factor 5, count 3 and step 2 give rows 0, 2, 4 and columns 0,
// 2, 4 or 5, 7, 9.
constexpr Rule grid(int factor, int count, int step, Mean mean) {
    Rule r{mean, count, count, {}, {}};
    for (int i = 0; i < count; ++i) {
        r.rows[i] = i * step;
        r.cols[0][i] = i * step;
        r.cols[1][i] = factor + i * step;
    }
    return r;
}

struct Rules {
    Rule y, u, v;

    constexpr Rules(const Rule& all) : y(all), u(all), v(all) {}
    constexpr Rules(const Rule& luma, const Rule& chroma) : y(luma), u(chroma), v(chroma) {}
    constexpr Rules(const Rule& luma, const Rule& ofU, const Rule& ofV) : y(luma), u(ofU), v(ofV) {}
};

constexpr Rule kOwn = grid(1, 1, 1, Mean::one);
/// U and V take turns in belonging to one pair and lying between two.
constexpr Rule kWithLast[] = {{Mean::two, 1, 2, {0}, {{0, 0}, {-2, 0}}},
                              {Mean::two, 1, 2, {0}, {{-2, 0}, {0, 0}}}};
constexpr Rule kWithNext = {Mean::two, 1, 2, {0}, {{0, 0}, {0, 2}}};
constexpr Rule kFour = grid(2, 2, 1, Mean::four);
// In 4:2:0 a 2 x 2 block has one chroma sample, so the upper row is enough. TOV_LPI422H uses this
// rule too.
constexpr Rule kUpper = grid(2, 1, 1, Mean::one);
// For 4:2:2, where both rows of the block have chroma of their own.
constexpr Rule kBoth = {Mean::two, 2, 1, {0, 1}, {{0}, {2}}};

/// By factor; 0 isn't one, and by 8 reduceFrame does it.
constexpr Rules kPlanar[] = {kOwn,
                             {kOwn, kWithLast[0], kWithLast[1]},
                             {kFour, kUpper},
                             grid(3, 2, 2, Mean::four),
                             grid(4, 2, 2, Mean::four),
                             grid(5, 3, 2, Mean::nine),
                             grid(6, 3, 2, Mean::nine),
                             grid(7, 3, 3, Mean::nine),
                             kOwn,
                             grid(9, 3, 3, Mean::nine),
                             grid(10, 3, 4, Mean::nine),
                             grid(11, 4, 3, Mean::sixteen),
                             grid(12, 4, 3, Mean::sixteen),
                             grid(13, 4, 4, Mean::sixteen),
                             grid(14, 4, 4, Mean::sixteen)};
constexpr Rules kHalves422 = {kFour, kBoth};

// Indexed by factor like kPlanar, but with a working entry at 8, as YUYV doesn't go to
// reduceFrame. From 3 on one rule serves Y, U and V; for chroma its columns are halved, so that 1,
// 4, 7, 10 name the chroma samples 0, 2, 3, 5.
constexpr Rules kPacked[] = {
    kOwn,
    {kOwn, kWithNext, kWithLast[1]},
    {kFour, kBoth},
    Rule{Mean::six, 3, 2, {0, 1, 2}, {{0, 2}, {3, 5}}},
    Rule{Mean::four, 2, 2, {0, 2}, {{0, 2}, {4, 6}}},
    Rule{Mean::eight1, 3, 3, {0, 2, 4}, {{0, 2, 4}, {5, 7, 9}}},
    Rule{Mean::eight1, 3, 3, {0, 2, 4}, {{0, 2, 4}, {6, 8, 10}}},
    Rule{Mean::eight1, 3, 3, {0, 3, 6}, {{0, 2, 6}, {6, 10, 12}}},
    Rule{Mean::eight1, 3, 3, {0, 3, 6}, {{0, 2, 6}, {8, 10, 14}}},
    Rule{Mean::eight1, 3, 3, {0, 3, 6}, {{0, 2, 6}, {9, 13, 15}}},
    Rule{Mean::eight1, 3, 3, {0, 4, 8}, {{0, 4, 8}, {10, 14, 18}}},
    Rule{Mean::twelve, 3, 4, {0, 4, 8}, {{1, 4, 7, 10}, {12, 15, 18, 21}}},
    Rule{Mean::twelve, 3, 4, {0, 4, 8}, {{1, 4, 7, 10}, {13, 16, 19, 22}}},
    Rule{Mean::twelve, 3, 4, {0, 4, 8}, {{1, 4, 7, 10}, {14, 17, 20, 23}}},
    Rule{Mean::twelve, 3, 4, {0, 4, 8}, {{1, 4, 7, 10}, {15, 18, 21, 24}}},
};

// The factor indexes the tables unchecked and must be 1 to 14. KME_ScaleCropImage stops at 8, and
// the macros pass literals in that range.
const Rules& rulesFor(uint32_t format, int factor) {
    if (format == TOV_YUYV) return kPacked[factor];
    if (factor == 2 && format == TOV_I422H) return kHalves422;
    return kPlanar[factor];
}

// ---- reading them ----

class Reader {
  public:
    Reader(const Plane<uint8_t>& plane, const Samples& s, const FramePart& part, int factor)
        : plane_(plane), samples_(s), part_(part), factor_(factor) {}

    void read(const Rule& rule, const __tag_PXFR_OFFSCREEN& out, int p) const {
        // Index of the last sample in a row: 16 bytes with offset 3 and step 4 give 3, which is
        // byte 15.
        const int last = (static_cast<int>(plane_.width) - 1 - samples_.offset) / samples_.step;
        for (int y = 0; y < part_.height / factor_; ++y) {
            const uint8_t* rows[4];
            // Rows need a limit at the bottom only, because tops and row offsets are never
            // negative.
            for (int a = 0; a < rule.rowCount; ++a)
                rows[a] = plane_.row(std::min(rowOf(y, rule.rows[a]), plane_.height - 1)) + samples_.offset;
            uint8_t* const to = out.planes[p] + int64_t{y} * out.pitches[p];
            for (int x = 0; x < part_.width / factor_; ++x) {
                // Pixels go in pairs: at factor 5, x = 3 has block 10 and takes columns 15, 17 and
                // 19. For chroma, left is halved before the columns are added, whatever the
                // factor.
                const int first = (part_.left >> samples_.shiftX), block = (x & ~1) * factor_;
                int values[16], n = 0;
                for (int a = 0; a < rule.rowCount; ++a)
                    for (int b = 0; b < rule.colCount; ++b) {
                        // The chroma rules for factor 1 reach one pair back or ahead, which at the
                        // frame's sides would leave the row; there the outermost sample is
                        // repeated.
                        const int at = first + ((block + rule.cols[x & 1][b]) >> samples_.shiftX);
                        values[n++] = rows[a][std::clamp(at, 0, last) * samples_.step];
                    }
                to[x] = static_cast<uint8_t>(meanOf(values, rule.mean));
            }
        }
    }

  private:
    /// For odd tops it matters what is halved.
    int rowOf(int y, int a) const {
        // With a shift of 1, top 0, factor 9, y = 1 and a = 3 give (9 >> 1) + (3 >> 1) = 5, where
        // the last line would give 12 >> 1 = 6. At factor 1, top 1 and y = 1 give row 0, not 1.
        const int shift = samples_.shiftY, block = y * factor_;
        if (factor_ == 1) return (part_.top >> shift) + (block >> shift);
        if (factor_ == 9 || factor_ == 11 || factor_ == 12)
            return ((part_.top + block) >> shift) + (a >> shift);
        return (part_.top + block + a) >> shift;
    }

    const Plane<uint8_t>& plane_;
    const Samples& samples_;
    const FramePart& part_;
    int factor_;
};

Status scale(__tag_PXFR_OFFSCREEN source, uint32_t format, const __tag_PXFR_OFFSCREEN& to,
             const FramePart& part, int factor) {
    __tag_PXFR_OFFSCREEN out = threePlanes(to);
    if (factor == kReduction && format != TOV_YUYV) {
        source.format = format;
        out.width = part.width / factor;
        out.height = part.height / factor;
        return reduceFrame(nullptr, source, out, {part.left, part.top});
    }
    Plane<uint8_t> planes[4];
    // The planes follow the format passed in, not source.format; this is what lets a mosaic be
    // read as YUYV.
    TOV_TRY(planesAs(format, source, planes));
    const Layout& layout = *layoutOf(format);
    const Rules& rules = rulesFor(format, factor);
    const std::pair<const Samples&, const Rule&> kinds[] = {
        {layout.y, rules.y}, {layout.u, rules.u}, {layout.v, rules.v}};
    for (int p = 0; p < 3; ++p) {
        const auto& [samples, rule] = kinds[p];
        Reader(planes[samples.plane], samples, part, factor).read(rule, out, p);
    }
    return Status::ok;
}

// Null plane pointers are refused even for an empty part, which asks for no width or height.
bool hasRoom(const __tag_PXFR_OFFSCREEN* planes, int width, int height) {
    if (!planes || planes->width < width || planes->height < height) return false;
    const __tag_PXFR_OFFSCREEN out = threePlanes(*planes);
    for (int p = 0; p < 3; ++p)
        if (!out.planes[p] || out.pitches[p] < width) return false;
    return true;
}

/// One of the named functions. TOV_BAYER_RGGB stands for every mosaic.
void scaleAs(uint32_t format, int factor, const __tag_PXFR_OFFSCREEN* source,
             const __tag_PXFR_OFFSCREEN* planes, const __tag_rect* crop) {
    // Nothing is returned to the caller: when the crop leaves the frame or the planes are too
    // small, the output stays as it was.
    FramePart part;
    if (cutFor(source, planes, crop, factor, part) != Status::ok) return;
    (void)scale(*source, format == TOV_BAYER_RGGB ? uint32_t{TOV_YUYV} : format, *planes, part, factor);
}

bool isMosaic(uint32_t format) { return format >= TOV_BAYER_RGGB && format <= TOV_BAYER_BGGR; }

bool isKnown(uint32_t format) {
    constexpr std::array<uint32_t, 7> kFormats = {TOV_NV12, TOV_NV21,  TOV_LPI422H, TOV_I420,
                                                  TOV_YV12, TOV_I422H, TOV_YUYV};
    return isMosaic(format) || std::find(kFormats.begin(), kFormats.end(), format) != kFormats.end();
}

}  // namespace

Status FramePart::cut(const __tag_PXFR_OFFSCREEN* source, const __tag_rect* part, int unit) {
    if (!source) return Status::invalid;
    const __tag_rect r = part ? *part : __tag_rect{0, 0, source->width - 1, source->height - 1};
    if (r.left < 0 || r.top < 0 || r.right >= source->width || r.bottom >= source->height)
        return Status::invalid;
    left = r.left;
    top = r.top;
    // right and bottom belong to the part: left 3 and right 102 are 100 pixels, which a unit of 16
    // cuts to 96. A right before left gives an empty part, not an error. left and top aren't
    // aligned.
    width = std::max(r.right + 1 - left, 0) / unit * unit;
    height = std::max(r.bottom + 1 - top, 0) / unit * unit;
    if (width == 0 || height == 0) width = height = 0;
    return Status::ok;
}

Status cutFor(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes, const __tag_rect* crop,
              int factor, FramePart& part) {
    // Twice the factor leaves whole pairs of pixels for Reader: at factor 5, 64 columns are cut to
    // 60 and become 12.
    TOV_TRY(part.cut(source, crop, 2 * factor));
    return hasRoom(planes, part.width / factor, part.height / factor) ? Status::ok : Status::invalid;
}

}  // namespace tov

using namespace tov;

int32_t KME_ScaleCropImage(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes,
                           const __tag_rect* crop, int32_t factor, BayerBlockStats* stats) {
    if (!source || !planes || factor < 1) return TOV_INVALID;
    // Larger factors and unknown formats count as success, with nothing written.
    if (factor > 8 || !isKnown(source->format)) return TOV_OK;
    FramePart part;
    if (const Status s = cutFor(source, planes, crop, factor, part); s != Status::ok) return code(s);
    if (!isMosaic(source->format)) return code(scale(*source, source->format, *planes, part, factor));
    // Below 8 the mosaic's bytes are read as if they were YUYV. At 8 scaleBayer takes over, and
    // stats must be given.
    if (factor < 8) return code(scale(*source, TOV_YUYV, *planes, part, factor));
    return stats ? code(scaleBayer(*source, *planes, part, BayerOutput::brightness, *stats)) : TOV_INVALID;
}

#define SCALE(name, format, factor)                                                   \
    void name(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* planes, \
              const __tag_rect* part) {                                               \
        scaleAs(format, factor, source, planes, part);                                \
    }
#define SCALE_1_TO_7(prefix, layout, format) \
    SCALE(prefix##1_##layout, format, 1)     \
    SCALE(prefix##2_##layout, format, 2)     \
    SCALE(prefix##3_##layout, format, 3)     \
    SCALE(prefix##4_##layout, format, 4)     \
    SCALE(prefix##5_##layout, format, 5)     \
    SCALE(prefix##6_##layout, format, 6)     \
    SCALE(prefix##7_##layout, format, 7)
// These factors are reached by name alone, as KME_ScaleCropImage does nothing above 8.
#define SCALE_9_TO_14(layout, format)           \
    SCALE(ResampleImage9_##layout, format, 9)   \
    SCALE(ResampleImage10_##layout, format, 10) \
    SCALE(ResampleImage11_##layout, format, 11) \
    SCALE(ResampleImage12_##layout, format, 12) \
    SCALE(ResampleImage13_##layout, format, 13) \
    SCALE(ResampleImage14_##layout, format, 14)

SCALE_1_TO_7(KME_ResampleImage, YCBCR420_YPUV, TOV_NV12)
SCALE(KME_ResampleImage8_YCBCR420_YPUV, TOV_NV12, 8)
SCALE_1_TO_7(KME_ResampleImage, YCBCR420_YPVU, TOV_NV21)
SCALE(KME_ResampleImage8_YCBCR420_YPVU, TOV_NV21, 8)
SCALE(ResampleImage9_YCBCR420_YPVU, TOV_NV21, 9)
SCALE(ResampleImage10_YCBCR420_YPVU, TOV_NV21, 10)
SCALE_1_TO_7(ResampleImage, YCBCR422_YPUV, TOV_LPI422H)
SCALE(ResampleImage8_YCBCR422_YPUV, TOV_LPI422H, 8)
SCALE_1_TO_7(KME_ResampleImage, YCBCR420_P, TOV_I420)
SCALE(KME_ResampleImage8_YCBCR420_P, TOV_I420, 8)
SCALE_9_TO_14(YCBCR420_P, TOV_I420)
SCALE_1_TO_7(KME_ResampleImage, YCBCR422_P, TOV_I422H)
SCALE(KME_ResampleImage8_YCBCR422_P, TOV_I422H, 8)
SCALE_1_TO_7(KME_ResampleImage, YCBYCR, TOV_YUYV)
SCALE(KME_ResampleImage8_YCBYCR, TOV_YUYV, 8)
SCALE_9_TO_14(YCBYCR, TOV_YUYV)
SCALE_1_TO_7(KME_ResampleImage, BAYER, TOV_BAYER_RGGB)
SCALE_9_TO_14(BAYER, TOV_BAYER_RGGB)

void ResampleImage_4_3_YCBCR420_P(const __tag_PXFR_OFFSCREEN* source, const __tag_PXFR_OFFSCREEN* to,
                                  const __tag_rect* crop) {
    // Of every four rows or columns the second is skipped, without averaging: output 4 is in the
    // second group and reads 1 * 4 + 2 = 6.
    constexpr int kTaken[] = {0, 2, 3};
    FramePart part;
    Plane<uint8_t> planes[4];
    if (part.cut(source, crop, 4) != Status::ok) return;
    const int width = part.width / 4 * 3, height = part.height / 4 * 3;
    if (!hasRoom(to, width, height) || planesAs(TOV_I420, *source, planes) != Status::ok) return;
    const __tag_PXFR_OFFSCREEN out = threePlanes(*to);
    for (int p = 0; p < 3; ++p)
        for (int y = 0; y < height; ++y) {
            // U and V have half the rows and columns but fill planes as large as Y's, so
            // neighbouring outputs may repeat a sample.
            const int shift = p ? 1 : 0,
                      row = std::min((part.top + y / 3 * 4 + kTaken[y % 3]) >> shift, planes[p].height - 1);
            uint8_t* const line = out.planes[p] + int64_t{y} * out.pitches[p];
            for (int x = 0; x < width; ++x)
                line[x] = planes[p].row(row)[(part.left >> shift) + ((x / 3 * 4 + kTaken[x % 3]) >> shift)];
        }
}
