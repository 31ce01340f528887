/*
 * Searches one frame per call and remembers where the followed body was, so that a later call can
 * look at its surroundings only. A call crops the frame into the input of one of two networks,
 * runs it and hands the records to `report`, which turns them into frame rectangles, steadies the
 * followed one and, except in HBD_FIND mode, holds results back until enough recent calls found
 * somebody. The crop writes the transform that `toFrame` reads, so both must belong to the same
 * call.
 */
#include "bodies/body_detector.h"

#include <algorithm>
#include <bit>
#include <new>

#include "base/numeric.h"
#include "bodies/frame_input.h"
#include "platform/log.h"

namespace tov {
namespace {

/// The last body with a quarter of its size around it, inside the frame.
__tag_rect grown(const __tag_rect& r, const __tag_PXFR_OFFSCREEN& frame) {
    const int32_t dx = (r.right - r.left) / 4, dy = (r.bottom - r.top) / 4;
    // The inner max keeps the upper limit from falling below 0, which std::clamp doesn't allow. A
    // body from 100 to 200 becomes 75 to 225 in a frame that is wide enough.
    const auto inside = [](int32_t v, int32_t size) { return std::clamp(v, 0, std::max(size, 0)); };
    return {inside(r.left - dx, frame.width), inside(r.top - dy, frame.height),
            inside(r.right + dx, frame.width), inside(r.bottom + dy, frame.height)};
}

/// A record's box in the frame, whose corners may have changed places while it was turned.
__tag_rect toFrame(const float (&t)[6], const HbdRecord& r, int32_t side) {
    const auto size = static_cast<float>(side);
    // A limit far outside of any frame, so that sizes can still be computed.
    const auto pixel = [](float v) { return truncSat<int32_t>(std::clamp(v, -1e6f, 1e6f)); };
    const auto corner = [&](float dx, float dy) -> __tag_point {
        const float x = (r.x + dx * r.width) * size, y = (r.y + dy * r.height) * size;
        return {pixel(t[0] * x + t[1] * y + t[2]), pixel(t[3] * x + t[4] * y + t[5])};
    };
    // Two opposite corners are enough: the crop turns by quarters only, so the sides of a box stay
    // parallel to those of the frame.
    const __tag_point a = corner(-0.5f, -0.5f), b = corner(0.5f, 0.5f);
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

float overlapOf(const __tag_rect& a, const __tag_rect& b) {
    // In float, because sides of up to two million pixels, which `toFrame` lets through, have a
    // product beyond 32 bits.
    const auto area = [](const __tag_rect& r) {
        return static_cast<float>(r.right - r.left) * static_cast<float>(r.bottom - r.top);
    };
    const __tag_rect both{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                          std::min(a.bottom, b.bottom)};
    // Leaving here for an empty intersection also keeps two empty rectangles from dividing zero by
    // zero.
    if (both.right <= both.left || both.bottom <= both.top) return 0;
    return area(both) / (area(a) + area(b) - area(both));
}

/// Moves the rectangle nearest to the last body only a part of the way, and to the front.
void steady(const __tag_rect& last, HbdResult& result) {
    int best = 0;
    float overlap = 0;
    for (int i = 0; i < result.count; ++i) {
        const float o = overlapOf(last, result.rects[i]);
        if (o > overlap) overlap = o, best = i;
    }
    // The share of the old place. A nearly unmoved body gets 0.95, which hides jitter; with 0.75,
    // a left edge going from 100 to 120 is reported at 105. If nothing overlaps, `best` is still
    // 0, so the surest box is the one that is moved, with 0.9. The result must hold at least one
    // rectangle.
    const float keep = overlap > 0.85f ? 0.95f : overlap > 0.4f ? overlap : overlap > 0.1f ? 0.75f : 0.9f;
    const auto mix = [&](int32_t before, int32_t& now) {
        now = truncSat<int32_t>(static_cast<float>(before) * keep + static_cast<float>(now) * (1 - keep));
    };
    __tag_rect& r = result.rects[best];
    mix(last.left, r.left), mix(last.top, r.top), mix(last.right, r.right), mix(last.bottom, r.bottom);
    std::swap(result.rects[0], r);
    std::swap(result.confidences[0], result.confidences[best]);
}

/// The network's boxes, without those that are covered or too small, into the result.
void collect(const TovBodyDetector& d, HbdNet& net, HbdResult& result) {
    const std::span records(net.records, static_cast<size_t>(net.recordNum));
    suppressWeaker(records, net.model->overlap);
    // In fractions of the input. A box goes only if both sides are too short, so a tall, narrow
    // body stays. `suppressWeaker` has sorted the records, so the result starts with the surest.
    const float least = &net == d.wholeFrame ? 0.2f : 0.4f;
    for (const HbdRecord& r : records) {
        if (r.confidence == 0 || (r.width < least && r.height < least)) continue;
        result.confidences[result.count] = r.confidence;
        result.rects[result.count++] = toFrame(d.transform, r, net.model->side);
    }
}

constexpr char kOtherMemory[] = "the detector was made with other memory";

/// Single finds and single misses don't show: nobody is reported until most of the last calls found somebody.
void gate(TovBodyDetector& d, HbdResult& result) {
    // At least six of the last eight calls must have found somebody. After a reset, the sixth find
    // in a row is the first one reported. An odd number also ends the following, so in HBD_VIDEO
    // mode the next call searches the whole frame again.
    const int found = std::popcount(d.history);
    if (found > 5) return;
    result.count = 0;
    if (found % 2) d.following = false;
}

}  // namespace

void report(TovBodyDetector& d, HbdNet& net, int32_t mode, const __tag_rect& last, HbdResult& result) {
    collect(d, net, result);
    d.following = result.count > 0;
    if (d.following) {
        d.history |= 1;
        if (&net == d.surroundings && last.right > last.left && last.bottom > last.top) steady(last, result);
        // Stored before `gate` may empty the result, so that a body can be followed while it isn't
        // reported yet.
        d.last = result.rects[0];
    }
    if (mode != HBD_FIND) gate(d, result);
}

}  // namespace tov

int32_t Tovalin_HBD_InitEngine(PlatMemHandle memory, TovBodyDetector** engine) {
    if (!engine) return tov::refuseNull();
    void* const block = PlatMemAlloc(memory, sizeof(TovBodyDetector));
    *engine = block ? new (block) TovBodyDetector{} : nullptr;
    if (!block) return TOV_NO_MEMORY;
    (*engine)->memory = memory;
    (*engine)->orientation = 3;
    int32_t status = Tovalin_BodyDetection_Detection_Init(memory, &(*engine)->wholeFrame);
    if (status == TOV_OK) status = Tovalin_BodyDetection_Tracking_Init(memory, &(*engine)->surroundings);
    // Both network pointers start as null and a failed init leaves its own null, so this releases
    // just what was made, and sets `*engine` to null.
    if (status != TOV_OK) Tovalin_HBD_UinitEngine(memory, engine);
    return status;
}

int32_t Tovalin_HBD_UinitEngine(PlatMemHandle memory, TovBodyDetector** engine) {
    if (!engine || !*engine) return tov::refuseNull();
    if ((*engine)->memory != memory) return tov::refuse(TOV_INVALID, tov::kOtherMemory);
    Tovalin_BodyDetection_UnInit(memory, &(*engine)->wholeFrame);
    Tovalin_BodyDetection_UnInit(memory, &(*engine)->surroundings);
    PlatMemFree(memory, *engine);
    *engine = nullptr;
    return TOV_OK;
}

int32_t Tovalin_HBD_SetOrt(TovBodyDetector* engine, uint8_t orientation) {
    if (!engine) return tov::refuseNull();
    // The crop turns the picture for 4, 5 and 6 and leaves it upright for other values, such as
    // the initial 3.
    engine->orientation = orientation;
    return TOV_OK;
}

int32_t Tovalin_HBD_Detection(PlatMemHandle memory, TovBodyDetector* engine,
                              const __tag_PXFR_OFFSCREEN* frame, int32_t mode, HbdResult* result) {
    using namespace tov;
    if (!engine || !frame || !result) return refuseNull();
    if (engine->memory != memory) return refuse(TOV_INVALID, kOtherMemory);
    TovBodyDetector& d = *engine;
    *result = {};
    if (frame->width != d.frameWidth || frame->height != d.frameHeight) {
        // A place in frames of another size says nothing about this one.
        d.last = {}, d.following = false, d.history = 0;
        d.frameWidth = frame->width, d.frameHeight = frame->height;
    }
    // Makes room for this call's bit. It stays 0 unless `report` sets it, so a call that fails
    // further down counts as a miss.
    d.history = static_cast<uint8_t>(d.history << 1);
    // A copy from before the growing below, since `steady` has to compare with the body itself and
    // not with the search area.
    const __tag_rect last = d.last;
    const bool whole = mode == HBD_FIND || (mode == HBD_VIDEO && !d.following);
    HbdNet& net = whole ? *d.wholeFrame : *d.surroundings;
    // When nobody is found, the grown area stays in `d.last`, and a further search of the
    // surroundings is wider: 100 pixels become 150, then 224.
    if (!whole) d.last = grown(last, *frame);
    const int32_t prepared =
        whole ? crop_img_raw_hbd(frame, &net.input, d.orientation, d.transform)
              : crop_img_raw_roi_hbd(frame, &net.input, d.orientation, &d.last, d.transform);
    if (prepared != TOV_OK)
        return refuse(prepared, prepared == TOV_UNSUPPORTED
                                    ? "bodies aren't looked for in frames of this format"
                                    : "the frame lacks pixels");
    if (const int32_t status = Tovalin_BodyDetection_Forward(memory, &net)) return status;
    report(d, net, mode, last, *result);
    return TOV_OK;
}
