// The steps behind refineBlurMapGF. It puts them together as most pictures need it; the forms in
// engine/variants/ put them together in other ways.
#pragma once

#include "engine/refocus/layer_passes.h"
#include "engine/refocus/refocus_object.h"
#include "mat/scratch_maps.h"

namespace tov {

/// The refinement of one level map, face by face. Later faces win where windows overlap.
class SubjectRefinement {
  public:
    /// What a form of the refinement goes by.
    struct Options {
        bool usesMask;       ///< segMask
        bool fineRange;      ///< a widened range of sharp depths keeps the levels as they are
        bool smoothsLevels;  ///< around the faces, at the end
    };
    static Options usualOptions(const RefocusObject& refocus);

    SubjectRefinement(RefocusObject& refocus, Plane<uint8_t> levels, const Options& options);

    Status run();

  protected:
    /// Clears the results and saves the levels.
    Status begin();
    Status placeSubject();
    Status refineFace(const Face& face);
    /// Smooths the levels around the faces and passes on where these are.
    Status finish() const;

    enum class Outcome { skip, keep, blend };
    struct Verdict {
        Outcome outcome;
        bool useMask;
    };
    /// The levels up to which a pixel of a window counts as sharp, and as nearly so.
    struct Thresholds {
        int sharp, deep;
    };
    Thresholds thresholds(Plane<const uint8_t> levels, double depth) const;
    /// Whether the levels alone show a clear outline.
    Status hasClearOutline(Plane<const uint8_t> levels, const Thresholds& at, bool& clear) const;
    /// Whether to refine a window, and whether the silhouette can be trusted there.
    Status judge(const __tag_rect& window, Verdict& verdict) const;

    /// Works out the in-focus weight of a window from its levels and lets its edges follow the picture's.
    Status guidedRefineWindow(const __tag_rect& window) const;
    /// The same from levels and silhouette.
    Status refineFaceWindowTables(const __tag_rect& window) const;
    /// The second half of both, from a rough weight of the window's size.
    Status followPicture(const __tag_rect& window, int radius, Plane<uint8_t> rough) const;
    /// How levels become rough weights.
    LevelRamp rampFor(bool useMask) const;

    /// Widens the blurred parts, so that the refined weight alone decides on the outline.
    Status keepLevels(const __tag_rect& window) const;
    // Where levels and silhouette contradict each other, only what is near the silhouette counts: of the
    // weight, and of the widened levels.
    Status gateByMaskPresence(const __tag_rect& window) const;
    Status mergeMaskWindow(const __tag_rect& window) const;

    static Plane<uint8_t> view(Plane<uint8_t> plane, const __tag_rect& r) {
        return plane.window(r.left, r.top, r.right - r.left, r.bottom - r.top);
    }
    bool twoPass() const { return r_.settings.refocusMethod == 2; }
    Plane<uint8_t> weight() const { return r_.subjectWeight.plane(); }
    Plane<uint8_t> saved() const { return maps_.planes[0]; }    // the levels as they came
    Plane<uint8_t> handled() const { return maps_.planes[1]; }  // 255 around accepted faces
    Plane<uint8_t> subject() const { return subjectMaps_.planes[0]; }
    Plane<uint8_t> softened() const { return subjectMaps_.planes[1]; }
    Plane<uint8_t> fringe() const { return subjectMaps_.planes[2]; }
    int largestFace() const;

    /// What the levels of this rendering mean for the refinement.
    struct Scale {
        int steps;   ///< of blur between the sharpest and the most blurred level
        float step;  ///< levels from one to the next
        float halved;

        explicit Scale(const RefocusObject& r);
        float of(int range) const { return static_cast<float>(range) / static_cast<float>(steps) * halved; }
    };

    RefocusObject& r_;
    Options options_;
    Scale scale_;
    Plane<uint8_t> levels_;
    ScratchMaps<2> maps_;
    ScratchMaps<3> subjectMaps_;
    LevelRamp ramp_;
};

}  // namespace tov
