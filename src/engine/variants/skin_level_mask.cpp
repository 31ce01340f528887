/*
 * Corrects depth levels around the face in two passes, first for skin-coloured regions and then
 * for thin parts on the face's level. The second pass classifies a cleaned copy of the second
 * estimate, floods from the face, and finds what is thin by what erosion removes. FaceLevel keeps
 * its views and layers between steps, so the order in run matters: levels_ and flat_ feed parts_,
 * which the later steps read and relabel. The labels link the passes, since thin parts that touch
 * a labelled pixel are dropped.
 */
#include "engine/variants/skin_level_mask.h"

#include <algorithm>
#include <utility>

#include "engine/subject/layer.h"
#include "engine/subject/map_holes.h"
#include "engine/subject/subject_windows.h"
#include "imgproc/image/layout.h"
#include "mat/box_filter.h"
#include "mat/colour.h"
#include "mat/edges.h"
#include "mat/percentiles.h"
#include "mat/regions.h"
#include "mat/resize.h"
#include "mat/rotate.h"
#include "mat/smooth.h"

namespace tov {
namespace {

constexpr uint8_t kSet = 255;

/// The picture in colour, as the map lies.
Status colourOf(QcvParallelPool* pool, const SkinLevelScene& scene, ImageMat& colour) {
    const __tag_PXFR_OFFSCREEN& image = scene.colour;
    if (image.format != TOV_NV12 && image.format != TOV_NV21) return Status::unsupported;
    Plane<uint8_t> planes[4];
    TOV_TRY(planesOf(image, planes));
    const int width = scene.luma.width, height = scene.luma.height;
    const bool onSide = scene.degree == 90 || scene.degree == 270;
    ImageMat straight, turned;
    // For a map of 480 x 640 at 90 degrees the chroma is first resized to 640 x 480, and the turn
    // then gives it the map's size.
    if (!matTryCreate(straight, onSide ? width : height, onSide ? height : width, kU8C2) ||
        !matTryCreate(colour, height, width, kU8C3))
        return Status::noMemory;
    TOV_TRY(resizeBilinear(pool, chromaPlane(image), straight.plane<ChromaPair>()));
    TOV_TRY(rotateMat(pool, onSide || scene.degree == 180 ? scene.degree : 0, straight, turned));
    (image.format == TOV_NV21 ? convertYuvToBgr : convertYuvUvToBgr)(
        pool, scene.luma, std::as_const(turned).plane<ChromaPair>(), colour.plane<Bgr>());
    return Status::ok;
}

/// The surroundings of the face, layer by layer.
class FaceLevel {
  public:
    // The planes are cut to the window, so coordinates in each step count from its corner, while
    // middle comes from the whole map.
    FaceLevel(QcvParallelPool* pool, const SkinLevelScene& scene, const MatchedDepth& depth,
              Plane<uint8_t> labels, const MatRect& window, int middle)
        : pool_(pool),
          degree_(scene.degree),
          luma_(part(scene.luma, window)),
          texture_(part(scene.texture, window)),
          depth_(depth.window(window)),
          labels_(part(labels, window)),
          width_(window.width),
          height_(window.height),
          middle_(middle) {}

    /// `second` is the second estimate without holes.
    Status run(Plane<const uint8_t> second, __tag_point face, int tolerance) {
        TOV_TRY(classify(second, face, tolerance));
        TOV_TRY(findFlat());
        TOV_TRY(markThin());
        TOV_TRY(pushFlatAway());
        TOV_TRY(dropSmall());
        return keepThin();
    }

  private:
    static constexpr uint8_t kNearOther = 32, kFace = 127, kFlat = 128, kSmall = 254;

    Status classify(Plane<const uint8_t> second, __tag_point face, int tolerance);
    Status findFlat();
    Status markThin();
    Status pushFlatAway();
    Status dropSmall();
    Status keepThin();

    QcvParallelPool* pool_;
    int degree_;
    Plane<const uint8_t> luma_, texture_;
    MatchedDepth depth_;
    Plane<uint8_t> labels_;
    int width_, height_, middle_;
    Layer levels_;  ///< kFace: connected to the face, and on its level
    Layer flat_, parts_;
};

// With level 60, tolerance 8 and middle 100, levels 1 to 52 and 68 to 99 become kNearOther, 53 to
// 67 kSet, and 100 and above 0. A level of 0 also becomes kSet.
Status FaceLevel::classify(Plane<const uint8_t> second, __tag_point face, int tolerance) {
    const int level = second.at(face.x, face.y);
    const int far = std::min(level + tolerance, middle_), near = std::max(level - tolerance, 0);
    TOV_TRY(levels_.make(width_, height_));
    levels_.each([&](int x, int y) -> uint8_t {
        const int l = second.at(x, y);
        if (l > 0 && l <= near) return kNearOther;
        return l < far ? kSet : l < middle_ ? kNearOther : 0;
    });
    // Without the flood no pixel is kFace, so no thin parts are found later, but flat surfaces are
    // still pushed away.
    if (levels_.at(face.x, face.y) != kSet) return Status::ok;  // a face in the background has no parts
    FloodFill fill(levels_.plane());
    fill(face, kFace, 8);
    return fill ? Status::ok : Status::noMemory;
}

/// Surfaces that hardly change from top to bottom, although there was structure to match.
Status FaceLevel::findFlat() {
    constexpr uint8_t kCap = 31;
    TOV_TRY(flat_.make(width_, height_));
    // markThin reads this layer at every angle, so it must be 0 when the next line returns early.
    flat_.each([](int, int) { return 0; });
    if (degree_ != 0 && degree_ != 180) return Status::ok;
    Layer smooth, edges;
    TOV_TRY(smooth.make(width_, height_));
    TOV_TRY(edges.make(width_, height_));
    TOV_TRY(blur3Tap(pool_, luma_, smooth.plane()));
    edgeGradientThreshold2(pool_, smooth.plane(), edges.plane(), 3, kCap);
    // Raises the averages near the first and last rows, so surfaces there are less easily taken
    // for flat.
    for (const int y : {0, height_ - 1}) std::fill_n(edges.plane().row(y), width_, kCap);
    TOV_TRY(boxFilter(pool_, edges.plane(), smooth.plane(), 4));
    flat_.each([&](int x, int y) { return texture_.at(x, y) > 24 && smooth.at(x, y) < 8 ? kSet : 0; });
    flat_.apply(pool_, dilate5x5);
    return Status::ok;
}

/// Thin parts on the face's level (kSet), and what is flat (kFlat).
Status FaceLevel::markThin() {
    Layer solid;
    // Erosion takes the lowest value around, so a narrow face part bordered by 32 or 0 loses its
    // 127 in this copy, while the dilation restores broad parts.
    TOV_TRY(solid.makeFrom(levels_.plane()));
    solid.apply(pool_, erodeDisc9x9, 4);
    solid.apply(pool_, dilateDisc9x9, 4);
    TOV_TRY(parts_.make(width_, height_));
    parts_.each([&](int x, int y) -> uint8_t {
        const bool flat = flat_.at(x, y) == kSet;
        if (levels_.at(x, y) == kNearOther) return flat ? kFlat : 0;
        if (levels_.at(x, y) != kFace || solid.at(x, y) == kFace || labels_.at(x, y) != 0) return 0;
        return flat ? kFlat : kSet;
    });
    parts_.apply(pool_, erode3x3);
    parts_.apply(pool_, dilate3x3);
    return Status::ok;
}

Status FaceLevel::pushFlatAway() {
    Layer around;
    // Copied before any change, so that a corrected pixel doesn't spread to its neighbours.
    TOV_TRY(around.makeFrom(depth_.map));
    around.apply(pool_, dilate5x5);
    for (int y = 0; y < height_; ++y) {
        for (int x = 0; x < width_; ++x) {
            if (parts_.at(x, y) != kFlat) continue;
            uint8_t& level = depth_.map.at(x, y);
            // With middle 100, a flat pixel of level 60 takes 130 if that is the highest level
            // around it; with 90 as the highest it becomes 0.
            if (around.at(x, y) > middle_) {
                level = around.at(x, y);
                depth_.weights.at(x, y) = 4096;
            } else if (level != 0 && level < middle_) {
                level = 0;
                depth_.weights.at(x, y) = 1;
            }
        }
    }
    return Status::ok;
}

// The first fill measures a part and also marks it as seen; one under 450 pixels is filled again
// with kSmall. Seeds leave out a tenth at each side, so with width 200 they lie in columns 20 to
// 179. Parts wholly outside stay kSet, and keepThin passes them over.
Status FaceLevel::dropSmall() {
    FloodFill fill(parts_.plane());
    for (int y = height_ / 10; y < height_ - height_ / 10; ++y)
        for (int x = width_ / 10; x < width_ - width_ / 10; ++x)
            if (parts_.at(x, y) == kSet && fill({x, y}, kFace, 8).area < 450) fill({x, y}, kSmall, 8);
    return fill ? Status::ok : Status::noMemory;
}

Status FaceLevel::keepThin() {
    constexpr uint8_t kMeasured = 1;
    Layer solid, thin;
    TOV_TRY(solid.makeFrom(levels_.plane()));
    TOV_TRY(thin.make(width_, height_));
    solid.apply(pool_, erode7x7, 3);
    solid.apply(pool_, dilate7x7, 3);
    // Labelled pixels join the layer so that the flood from them takes away the found parts they
    // touch.
    thin.each([&](int x, int y) {
        const bool found = levels_.at(x, y) == kFace && solid.at(x, y) != kFace && parts_.at(x, y) == kFace;
        return found || labels_.at(x, y) != 0 ? kSet : 0;
    });
    // What touches a skin part has been decided with it.
    FloodFill fill(thin.plane());
    for (int y = 0; y < height_; ++y)
        for (int x = 0; x < width_; ++x)
            if (labels_.at(x, y) != 0 && thin.at(x, y) == kSet) fill({x, y}, 0, 8);
    if (!fill) return Status::noMemory;
    // An area of 300 with filling 0.5 stays; with filling 0.9 it is too compact and goes.
    const auto judge = [](const FloodStats& s) -> uint8_t {
        const float filling = s.filling();
        return s.area >= 150 && s.area <= 1050 && filling >= 0.24f && filling <= 0.8f ? kFace : 0;
    };
    TOV_TRY(judgeRegions(thin.plane(), {kSet, kMeasured}, 8, judge));
    for (int y = 0; y < height_; ++y)
        for (int x = 0; x < width_; ++x)
            if (thin.at(x, y) == kFace) labels_.at(x, y) = kThinFacePart;
    // Widened only after labelling: the labels keep the exact shape, while levels are corrected up
    // to 3 pixels further out.
    thin.apply(pool_, dilate7x7);
    for (int y = 0; y < height_; ++y)
        for (int x = 0; x < width_; ++x)
            if (thin.at(x, y) == kFace && texture_.at(x, y) >= 13) keepNearLevel(depth_, x, y, middle_);
    return Status::ok;
}

/// The second estimate without specks and holes.
Status withoutHoles(QcvParallelPool* pool, Plane<const uint8_t> second, int tolerance, Layer& map) {
    TOV_TRY(map.makeFrom(second));
    TOV_TRY(removeMapSpeckles(pool, map.plane(), tolerance));
    // Holes become 255 so that the erosion, which takes the lowest value, fills narrow ones from
    // their surroundings. Wide ones survive both filters as 255, turn back to 0 and are left to
    // fillAlongRows.
    map.each([&](int x, int y) { return map.at(x, y) == 0 ? 255 : map.at(x, y); });
    map.apply(pool, erode7x7);
    map.apply(pool, dilate7x7);
    map.each([&](int x, int y) { return map.at(x, y) == 255 ? 0 : map.at(x, y); });
    fillAlongRows(map.plane());
    return Status::ok;
}

}  // namespace

Status subjectMaskSkinLevel(QcvParallelPool* pool, const SkinLevelScene& scene, const MatchedDepth& depth,
                            Plane<uint8_t> labels) {
    if (scene.faces.size() > 1) return Status::ok;
    const MatSize image{depth.map.width, depth.map.height};
    const Percentiles range = mapPercentileRange(depth.map, 20);
    // Taken before any correction and used by both passes: low 40 and high 160 give 100.
    const int middle = range.low + (range.high - range.low) / 2;
    ImageMat colour;
    TOV_TRY(colourOf(pool, scene, colour));
    if (const MatRect r = faceWindowRect(image, scene.faces); r.width > 0) {
        const MatchedDepth near = depth.window(r);
        TOV_TRY(pullRedRegions(pool, part(std::as_const(colour).plane<Bgr>(), r),
                               {scene.skin, middle, near.map, !scene.faces.empty(), kSkinPart}, near,
                               part(labels, r)));
    }

    __tag_point face;
    const MatRect r = wideFaceWindowRect(image, scene.faces, &face);
    // The face is given relative to the window; an empty window ends here too.
    if (face.x < 0 || face.y < 0 || face.x >= r.width || face.y >= r.height) return Status::ok;
    // A range of 64 gives 8 and one of 128 gives 4; the range must not be 0.
    const int tolerance = static_cast<int>(510.0f / static_cast<float>(scene.disparityRange) + 0.5f);
    Layer second;
    // Cleaned as a whole and cut afterwards, so specks and holes at the window's border are judged
    // with what lies beyond it.
    TOV_TRY(withoutHoles(pool, depth.second, tolerance, second));
    return FaceLevel(pool, scene, depth, labels, r, middle).run(part(second.plane(), r), face, tolerance);
}

}  // namespace tov
