#include "engine/selfcalib/track.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "imgproc/parallel/bands.h"
#include "mat/borders.h"
#include "mat/edges.h"
#include "mat/smooth.h"

namespace tov {
namespace {

constexpr int kMarginX = TrackingPyramid::kMostWindow.width, kMarginY = TrackingPyramid::kMostWindow.height;
constexpr int kStride = 32;  ///< window rows are worked on in whole vectors, and read too far

constexpr float kToAndFro = 0.01f;  ///< two steps that cancel out but for this many pixels

/// A plane inside a block that goes on by the margins on all sides.
template <class T>
Plane<T> insideMargins(const Buf<T>& block, int64_t offset, int width, int height) {
    const ptrdiff_t row = width + 2 * kMarginX;
    return {block.data() + offset + kMarginY * row + kMarginX, width, height,
            row * static_cast<ptrdiff_t>(sizeof(T))};
}

void fillPyramidBorder(Plane<uint8_t> image) {
    reflectRowMargins(image, kMarginX, kMarginX);
    const auto copyRow = [&](int from, int to) {
        std::copy_n(image.row(from) - kMarginX, image.width + 2 * kMarginX, image.row(to) - kMarginX);
    };
    for (int i = 1; i <= kMarginY; ++i) {
        copyRow(i, -i);
        copyRow(image.height - 1 - i, image.height - 1 + i);
    }
}

void scharrDerivLevel(QcvParallelPool* pool, Plane<const uint8_t> image, Plane<int16_t> dx,
                      Plane<int16_t> dy) {
    scharrDx(pool, image, dx);
    scharrDy(pool, image, dy);
}

/// Mixes the four pixels around places between them.
struct Blend {
    int left, top;  ///< the first pixel
    int w00, w01, w10, w11;

    Blend(float x, float y) : left(static_cast<int>(std::floor(x))), top(static_cast<int>(std::floor(y))) {
        const float fx = x - static_cast<float>(left), fy = y - static_cast<float>(top);
        const auto fixed = [](float w) { return static_cast<int>(w * 16384 + 0.5f); };
        w00 = fixed((1 - fx) * (1 - fy));
        w01 = fixed(fx * (1 - fy));
        w10 = fixed((1 - fx) * fy);
        w11 = 16384 - w00 - w01 - w10;
    }
    /// Row y of a window, divided by 2^shift.
    template <int shift, class T>
    void row(const Plane<const T>& plane, int y, int16_t* __restrict out) const {
        const T *const row = plane.row(top + y) + left, *const next = plane.row(top + y + 1) + left;
        const int a = w00, b = w01, c = w10, d = w11;
        for (int x = 0; x < kStride; ++x)
            out[x] = static_cast<int16_t>(
                (a * row[x] + b * row[x + 1] + c * next[x] + d * next[x + 1] + (1 << (shift - 1))) >> shift);
    }
};

/// A row's sum of products, each below 2^25.
int64_t dot(const int16_t* a, const int16_t* b) {
    int sum = 0;
    for (int x = 0; x < kStride; ++x) sum += a[x] * b[x];
    return sum;
}
float toUnit(int64_t sum) { return static_cast<float>(sum) * 0x1p-20f; }

/// The window around one point in the picture that it comes from.
class Patch {
  public:
    explicit Patch(const TrackRule& rule)
        : window_(rule.window),
          halfX_(static_cast<float>(window_.width - 1) / 2),
          halfY_(static_cast<float>(window_.height - 1) / 2),
          leastStructure_(rule.leastStructure) {}

    /// False when the window has left the picture.
    bool covers(const Plane<const uint8_t>& image, Point p) const {
        const float x = std::floor(p.x - halfX_), y = std::floor(p.y - halfY_);
        return x >= static_cast<float>(-window_.width) && x < static_cast<float>(image.width) &&
               y >= static_cast<float>(-window_.height) && y < static_cast<float>(image.height);
    }
    /// Reads the window around a point that it covers. False without structure to hold on to.
    bool take(const TrackingPyramid::Level& level, Point p);
    float structure() const { return structure_; }
    /// How far the window at q in another picture is from the best place nearby.
    Point step(const Plane<const uint8_t>& image, Point q) const;

  private:
    MatSize window_;
    float halfX_, halfY_;
    float leastStructure_;
    float structure_ = 0;
    float xx_, xy_, yy_, determinant_;
    // Rows end with derivatives of 0, so that what is read too far doesn't count.
    alignas(32) int16_t values_[kMarginY][kStride];  ///< 32 for each step of brightness
    alignas(32) int16_t dx_[kMarginY][kStride];
    alignas(32) int16_t dy_[kMarginY][kStride];
};

bool Patch::take(const TrackingPyramid::Level& level, Point p) {
    const Blend blend(p.x - halfX_, p.y - halfY_);
    int64_t xx = 0, xy = 0, yy = 0;
    for (int y = 0; y < window_.height; ++y) {
        blend.row<9>(level.image, y, values_[y]);
        blend.row<14>(level.dx, y, dx_[y]);
        blend.row<14>(level.dy, y, dy_[y]);
        std::fill(dx_[y] + window_.width, std::end(dx_[y]), int16_t{0});
        std::fill(dy_[y] + window_.width, std::end(dy_[y]), int16_t{0});
        xx += dot(dx_[y], dx_[y]);
        xy += dot(dx_[y], dy_[y]);
        yy += dot(dy_[y], dy_[y]);
    }
    xx_ = toUnit(xx);
    xy_ = toUnit(xy);
    yy_ = toUnit(yy);
    determinant_ = xx_ * yy_ - xy_ * xy_;
    const float difference = xx_ - yy_;
    structure_ = (xx_ + yy_ - std::sqrt(difference * difference + 4 * xy_ * xy_)) /
                 static_cast<float>(2 * window_.width * window_.height);
    return determinant_ >= FLT_EPSILON && structure_ >= leastStructure_;
}

Point Patch::step(const Plane<const uint8_t>& image, Point q) const {
    const Blend blend(q.x - halfX_, q.y - halfY_);
    int64_t sumX = 0, sumY = 0;
    for (int y = 0; y < window_.height; ++y) {
        alignas(32) int16_t difference[kStride];
        blend.row<9>(image, y, difference);
        for (int x = 0; x < kStride; ++x) difference[x] = static_cast<int16_t>(difference[x] - values_[y][x]);
        sumX += dot(difference, dx_[y]);
        sumY += dot(difference, dy_[y]);
    }
    const float bx = toUnit(sumX), by = toUnit(sumY);
    return {(xy_ * by - yy_ * bx) / determinant_, (xy_ * bx - xx_ * by) / determinant_};
}

/// Moves q on one level. False when the point is lost there.
bool lkTrackLevel(const TrackRule& rule, Patch& patch, const TrackingPyramid::Level& from,
                  const Plane<const uint8_t>& to, Point p, Point& q) {
    if (!patch.covers(from.image, p) || !patch.take(from, p)) return false;
    Point before{};
    for (int i = 0; i < rule.mostSteps; ++i) {
        if (!patch.covers(to, q)) return false;
        const Point d = patch.step(to, q);
        q = {q.x + d.x, q.y + d.y};
        if (d.x * d.x + d.y * d.y <= rule.smallStep * rule.smallStep) break;
        if (i > 0 && std::fabs(d.x + before.x) < kToAndFro && std::fabs(d.y + before.y) < kToAndFro) {
            // To and fro: the best place is in the middle.
            q = {q.x - d.x / 2, q.y - d.y / 2};
            break;
        }
        before = d;
    }
    return true;
}

}  // namespace

Status TrackingPyramid::buildPaddedPyramid(QcvParallelPool* pool, Plane<const uint8_t> picture,
                                           bool withDerivatives) {
    levels_ = 0;
    int width = picture.width, height = picture.height;
    for (size_t i = 0; i < kMostLevels && width > kMostWindow.width && height > kMostWindow.height; ++i) {
        const int64_t size = (int64_t{width} + 2 * kMarginX) * (height + 2 * kMarginY);
        pixels_[i] = Buf<uint8_t>::alloc(size + kStride);
        if (!pixels_[i]) return Status::noMemory;
        const Plane<uint8_t> image = insideMargins(pixels_[i], 0, width, height);
        if (i == 0)
            copyPlane(picture, image);
        else
            TOV_TRY(pyrDownLevel(pool, parts_[i - 1].image, image));
        fillPyramidBorder(image);
        parts_[i].image = image;
        if (withDerivatives) {
            derivatives_[i] = Buf<int16_t>::zeroed(2 * size + kStride);
            if (!derivatives_[i]) return Status::noMemory;
            const Plane<int16_t> dx = insideMargins(derivatives_[i], 0, width, height),
                                 dy = insideMargins(derivatives_[i], size, width, height);
            scharrDerivLevel(pool, image, dx, dy);
            parts_[i].dx = dx;
            parts_[i].dy = dy;
        }
        ++levels_;
        width = (width + 1) / 2;
        height = (height + 1) / 2;
    }
    return levels_ > 0 ? Status::ok : Status::invalid;
}

void pyrLKTrack(QcvParallelPool* pool, const TrackingPyramid& from, const TrackingPyramid& to,
                const TrackRule& rule, const Point* start, int count, Point* end, uint8_t* found,
                float* structure) {
    forBands(pool, count, fineBands(count), [&](int first, int behind, int) {
        Patch patch(rule);
        for (int i = first; i < behind; ++i) {
            const int top = std::min(from.levels(), rule.mostLevels) - 1;
            float scale = 1 / static_cast<float>(1 << top);
            Point q{end[i].x * scale, end[i].y * scale};
            for (int level = top; level >= 0; --level) {
                const Point p{start[i].x * scale, start[i].y * scale};
                // Lost on a coarse level, a point may be found on the next one.
                found[i] = lkTrackLevel(rule, patch, from[level], to[level].image, p, q);
                if (level > 0) q = {2 * q.x, 2 * q.y}, scale *= 2;
            }
            end[i] = q;
            if (structure) structure[i] = patch.covers(from[0].image, start[i]) ? patch.structure() : 0;
        }
    });
}

}  // namespace tov
