// What a skin engine keeps between calls.
#pragma once

#include <array>

#include "skin/toolkit/records.h"
#include "tovalin/skin.h"

namespace tov::skin {

/// An 8-bit mask that can change its size.
class FrameMask {
  public:
    /// Cleared. False without memory, and empty then.
    [[nodiscard]] bool create(PlatMemHandle memory, int width, int height) {
        pixels_ = Buf<uint8_t>::zeroed(int64_t{width} * height, memory);
        width_ = width;
        height_ = height;
        return static_cast<bool>(pixels_);
    }
    [[nodiscard]] bool copy(PlatMemHandle memory, Plane<const uint8_t> from);
    void reset() { *this = FrameMask(); }

    explicit operator bool() const { return static_cast<bool>(pixels_); }
    Plane<uint8_t> plane() const { return pixels_.plane(width_, height_); }
    MskdMask record() const { return {pixels_.data(), width_, width_, height_, 0, 0, 0, 0}; }

  private:
    Buf<uint8_t> pixels_;
    int width_ = 0, height_ = 0;
};

/// What is known of a face from the images before.
struct FaceHistory {
    bool valid = false;       ///< its last mask was plausible
    bool placed = false;      ///< `rect` holds
    __tag_rect rect{};        ///< in the working frame
    Buf<int64_t> skin, rest;  ///< colours, 32 counters a component; older images count less
    int64_t skinTotal = 0, restTotal = 0;
};

struct FaceSlot {
    FaceHistory history;
    FrameMask mask;    ///< the one that is shown as long as the face hardly moves
    FrameMask smooth;  ///< of one face a call: what was shown last
    std::array<__tag_point, 95> points{};
};

/// The masks of a film lie in a working frame, which is 360 pixels wide.
struct FilmState {
    static constexpr int kWidth = 360, kMostFaces = 20;

    bool begun = false, ownMasks = false;  ///< the caller's own
    bool anyValid = false;                 ///< in this image
    bool byLandmarks = false;
    std::array<FaceSlot, kMostFaces> slots;
    FrameMask current, previous;  ///< of all faces, in this image and the one before
    FrameMask smooth;             ///< what was shown last
    FrameMask output;             ///< made for the caller
};

/// Forgets one face, but not the mask that is shown, and everything that comes from earlier images.
void KSE_ReleaseFaceSlot(FaceSlot& slot);
void KSE_ReleaseVideoState(FilmState& film);

/// Returns `status`, and tells the system's log why a host's call ends with it.
int32_t refuse(int32_t status, const char* why);
constexpr char kMissing[] = "the engine, the image or the mask is missing";
constexpr char kOtherMask[] = "the mask's proportions aren't the image's, or its pitch is shorter than a row";

/// An image from outside, with the pitches that its rows really have. Refuses unknown formats, sides without
/// pixels, missing planes and rows that overlap.
int32_t openImage(const MskdImg& given, MskdImg& image);
/// Passes the status of the work on one face on. Unless memory is short, the face can't be right: so says the
/// log.
int32_t endOfFace(int32_t status);
/// Whether a caller's mask has the proportions of the image.
bool fits(const MskdMsk& mask, const MskdImg& image);

struct MaskSize {
    int width, height;
};
/// Of a mask that the engine makes for an image: the largest face is at most 70 pixels wide in it.
MaskSize maskSizeFor(const MskdFaceInfo& faces, int width, int height);

/// Both become the mixture of what was shown last and what was found now; darker values win.
void KSE_BlendWithPrevMask(Plane<uint8_t> before, Plane<uint8_t> now);
/// The larger value, in `to`.
void KSE_MergeMaskMax(Plane<const uint8_t> from, Plane<uint8_t> to);

}  // namespace tov::skin

/// A mask that the engine made for a caller.
struct KseGivenMask {
    uint8_t* pixels;
    KseGivenMask* next;
};

struct KseEngine {
    PlatMemHandle memory;
    KseGivenMask* given = nullptr;
    int32_t currentFaceNo = -1;
    tov::skin::FilmState film;
    tov::skin::FrameMask allSkin;  ///< what KSE_Video_AllSkinExtract showed last

    explicit KseEngine(PlatMemHandle m) : memory(m) {}
    ~KseEngine();
    KseEngine(const KseEngine&) = delete;
    KseEngine& operator=(const KseEngine&) = delete;

    /// A cleared mask, which the engine frees at its end.
    int32_t give(MskdMsk& mask, int64_t width, int64_t height);
};
