/*
 * Draws a kernel at every size and either keeps the pictures or cuts them into rectangles. For
 * shapes, buildShapes calls a drawing function for each radius, traceDisc or traceRuns reads the
 * picture row by row, and a RectBuilder merges the runs it is handed. This is done twice with the
 * same drawings: once to learn how long the list of rectangles is, once to fill it. Kernel images
 * skip the tracing and are written straight into one zeroed buffer.
 */
#include "engine/refocus/kernels.h"

#include <algorithm>

#include "base/numeric.h"
#include "mat/draw.h"
#include "mat/image_mat.h"
#include "mat/resize.h"

namespace tov {
namespace {

// Set pixels of one row, counted from the image's left edge; `end` lies outside.
struct Run {
    int begin, end;

    bool operator==(const Run&) const = default;
    int length() const { return end - begin; }
};

/// Joins equal runs of neighbouring rows to rectangles. Without room for them it only counts.
class RectBuilder {
  public:
    RectBuilder(KernelShape& shape, KernelRect* rects, int radius)
        : shape_(shape), rects_(rects), radius_(radius) {}

    void add(int y, Run run) {
        shape_.area += run.length();
        // The row check keeps equal runs apart when a row between them was left out. A second run
        // within one row fails it as well and starts a rectangle of its own.
        if (shape_.rectCount > 0 && run == last_ && y == nextRow_) {
            ++nextRow_;
            if (rects_) ++rects_[shape_.rectCount - 1].bottom;
            return;
        }
        // Image coordinates become relative to the centre here: at radius 2, pixel 0 turns into
        // -2.
        if (rects_)
            rects_[shape_.rectCount] = {y - radius_, y - radius_ + 1, run.begin - radius_, run.end - radius_};
        ++shape_.rectCount;
        last_ = run;
        nextRow_ = y + 1;
    }

  private:
    KernelShape& shape_;
    KernelRect* rects_;
    int radius_;
    Run last_{};
    int nextRow_ = 0;
};

/// Rows that the drawn disc leaves with a single pixel only count in the smallest ones; in the others the
/// middle row is as wide as the one above, without the pixel that sticks out on each side.
void traceDisc(Plane<const uint8_t> disc, int radius, RectBuilder& rects) {
    Run last{};
    for (int y = 0; y < disc.height; ++y) {
        const uint8_t* const row = disc.row(y);
        const auto set = [](uint8_t p) { return p != 0; };
        const auto* const begin = std::find_if(row, row + disc.width, set);
        if (begin == row + disc.width) continue;
        // Only the outermost set pixels are looked for, so a gap between them would count as part
        // of the disc.
        Run run{static_cast<int>(begin - row), disc.width};
        while (!row[run.end - 1]) --run.end;
        if (radius >= 4) {
            if (run.length() < 2) continue;
            if (y == radius) run = last;
        }
        rects.add(y, run);
        last = run;
    }
}

void traceRuns(Plane<const uint8_t> image, int shortest, RectBuilder& rects) {
    for (int y = 0; y < image.height; ++y) {
        const uint8_t* const row = image.row(y);
        for (int x = 0; x < image.width; ++x) {
            const int begin = x;
            while (x < image.width && row[x] > 128) ++x;
            // After a run, x is at an unset pixel or at the end, so the loop's own step skips
            // nothing. `shortest` must be at least 1 to keep empty runs out.
            if (x - begin >= shortest) rects.add(y, {begin, x});
        }
    }
}

/// buildShape(image, rects) for every radius, once to count the rectangles and once to keep them. The image
/// is the kernel's empty square.
template <class BuildShape>
Status buildShapes(KernelShapes& out, int diameter, BuildShape buildShape) {
    const int count = diameter / 2;
    out.shapes = Buf<KernelShape>::alloc(count);
    if (!out.shapes) return Status::noMemory;
    // Both passes must produce the same runs: the total of the first is all the room the second
    // has, and RectBuilder doesn't check it.
    for (const bool keep : {false, true}) {
        int total = 0;
        for (int i = 0; i < count; ++i) {
            const int radius = i + 1, side = 2 * radius + 1;
            ImageMat image;
            if (!matTryCreate(image, side, side, kU8)) return Status::noMemory;
            matSetTo(image, {});
            // Starting afresh in each pass keeps area and rectCount from being counted twice.
            KernelShape& shape = out.shapes[i] = {radius, 0, total, 0};
            RectBuilder rects(shape, keep ? out.rects.data() + total : nullptr, radius);
            TOV_TRY(buildShape(image, rects));
            // No kernel is left with an area of 0; the centre becomes a rectangle from 0 to 1 both
            // ways.
            if (shape.area == 0) rects.add(radius, {radius, radius + 1});
            total += shape.rectCount;
        }
        if (keep) break;
        out.rects = Buf<KernelRect>::alloc(total);
        if (!out.rects) return Status::noMemory;
    }
    return Status::ok;
}

/// A filled circle whose outermost rows and columns are less pointed than drawn.
Status buildDiscKernelShape(ImageMat& image, RectBuilder& rects) {
    const int radius = image.cols / 2;
    drawCircle(image, {radius, radius}, radius, {{255}}, true);
    // Radius 5 widens by 2, which sets pixels 3 to 7 of the 11 in the first and last row and
    // column. With 0 the loop below runs from 0 to -1, so not at all.
    const int widen = radius == 3 || radius == 4 ? 1 : radius == 5 || radius == 6 ? 2 : 0;
    for (int i = widen ? radius - widen : 0; i <= (widen ? radius + widen : -1); ++i)
        image.row(0)[i] = image.row(2 * radius)[i] = image.row(i)[0] = image.row(i)[2 * radius] = 255;
    traceDisc(image.plane(), radius, rects);
    return Status::ok;
}

// Each size is scaled from the full mask, not from the size before. Single pixels are dropped, so
// a thin mask may leave nothing at small radii, and buildShapes then puts in the centre.
Status buildMaskKernelShape(ImageMat& image, Plane<const uint8_t> mask, RectBuilder& rects) {
    TOV_TRY(resizeArea8(nullptr, mask, image.plane()));
    traceRuns(image.plane(), 2, rects);
    return Status::ok;
}

// Needs a square image that is already 0: the width serves as length in both directions, and only
// the line itself is written.
void paintLine(Plane<uint8_t> image, LineDirection direction) {
    const int middle = image.width / 2;
    for (int i = 0; i < image.width; ++i)
        (direction == LineDirection::across ? image.at(i, middle) : image.at(middle, i)) = 255;
}

// Runs of one pixel must count, since a line going down has no longer ones. At radius 2 its five
// rows join to one rectangle: top -2, bottom 3, left 0, right 1.
Status buildLineKernelShape(ImageMat& image, LineDirection direction, RectBuilder& rects) {
    paintLine(image.plane(), direction);
    traceRuns(image.plane(), 1, rects);
    return Status::ok;
}

}  // namespace

Status buildDiscShapes(KernelShapes& shapes, int diameter) {
    return buildShapes(shapes, diameter, buildDiscKernelShape);
}

Status buildMaskShapes(KernelShapes& shapes, int diameter, Plane<const uint8_t> mask) {
    return buildShapes(shapes, diameter, [&](ImageMat& image, RectBuilder& rects) {
        return buildMaskKernelShape(image, mask, rects);
    });
}

Status buildLineShapes(KernelShapes& shapes, int diameter, LineDirection direction) {
    return buildShapes(shapes, diameter, [&](ImageMat& image, RectBuilder& rects) {
        return buildLineKernelShape(image, direction, rects);
    });
}

Status allocKernelImages(KernelImages& images, int count) {
    // All images share the pitch of the widest. For 50 images that is 101 rounded up to 112, with
    // 50 * 52 = 2600 rows in total.
    images.pitch = roundUp(2 * count + 1, KernelImages::kRowMultiple);
    images.pixels = Buf<uint8_t>::zeroed(int64_t{images.pitch} * KernelImages::rowsBefore(count));
    // Without memory the count is 0, so a loop over the images finds none.
    images.count = images.pixels ? count : 0;
    return images.pixels ? Status::ok : Status::noMemory;
}

Status buildMaskImages(KernelImages& images, int count, Plane<const uint8_t> mask) {
    TOV_TRY(allocKernelImages(images, count));
    // The grey values of the scaled mask stay, whereas the shapes are cut at 128.
    for (int i = 0; i < count; ++i) TOV_TRY(resizeArea8(nullptr, mask, images[i]));
    return Status::ok;
}

Status buildLineImages(KernelImages& images, int count, LineDirection direction) {
    TOV_TRY(allocKernelImages(images, count));
    for (int i = 0; i < count; ++i) paintLine(images[i], direction);
    return Status::ok;
}

}  // namespace tov
