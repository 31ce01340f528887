/*
 * Computes rectangles in pixels from the picture's size and its faces. The window functions differ
 * in how far they grow the face, in how much of the middle they fall back to, and in whether the
 * head's direction matters; around and aroundAnyFace make the choice between face and middle. An
 * empty rectangle means that there is nowhere to look. topBandRects stands apart and depends on
 * size and turn alone.
 */
#include "engine/subject/subject_windows.h"

#include "engine/subject/face_list.h"

namespace tov {
namespace {

int part(float fraction, int side) { return static_cast<int>(fraction * static_cast<float>(side) + 0.5f); }

/// How far beside the middle a window begins in a wide picture; in a tall one the two change places.
struct Middle {
    // Fractions of the long and the short side left out at either end: 0.25 keeps the middle half.
    float alongLong, alongShort;
};

// With {0.25, 0.2}, a 1000x800 picture gives x 250, y 160 and a size of 500x480. A square picture
// counts as tall.
MatRect middleOf(MatSize image, Middle m) {
    const auto inside = [](float from, int side) { return part(1 - 2 * from, side); };
    const bool wide = image.width > image.height;
    const float left = wide ? m.alongLong : m.alongShort, top = wide ? m.alongShort : m.alongLong;
    return {part(left, image.width), part(top, image.height), inside(left, image.width),
            inside(top, image.height)};
}

/// A head that points along the long side would grow a window far beyond the subject.
bool headFits(Head head, MatSize image) {
    // In a square picture no known direction fits, and the caller falls back to the middle.
    if (head == Head::unknown) return true;
    const bool upright = head == Head::up || head == Head::down;
    return upright ? image.height < image.width : image.width < image.height;
}

MatRect aroundFace(MatSize image, Faces faces, FaceGrowth growth) {
    __tag_rect inner, outer;
    expandFaceRect(faces[0], growth, 4, image, inner, outer);
    const MatRect r{outer.left, outer.top, outer.right - outer.left, outer.bottom - outer.top};
    return r.width > 0 && r.height > 0 ? r : MatRect{};
}

MatRect around(MatSize image, Faces faces, FaceGrowth growth, Middle middle) {
    if (faces.size() > 1) return {};
    const bool face = faces.size() == 1 && headFits(faces[0].head, image);
    return face ? aroundFace(image, faces, growth) : middleOf(image, middle);
}

/// As far from the left as from the right, and from the top as from the bottom.
MatRect evenMiddleOf(MatSize image, Middle middle) {
    const MatRect r = middleOf(image, middle);
    // middleOf rounds start and length apart: for a side of 10 and 0.25 it starts at 3 with length
    // 5, leaving 2 behind. Here the length becomes 4, so that the picture's middle is the window's
    // too.
    return {r.x, r.y, image.width - 2 * r.x, image.height - 2 * r.y};
}

MatRect aroundAnyFace(MatSize image, Faces faces, FaceGrowth growth, Middle middle, __tag_point* centre) {
    if (faces.size() > 1) return {};
    const bool face = !faces.empty();
    const MatRect window = face ? aroundFace(image, faces, growth) : evenMiddleOf(image, middle);
    // With several faces the function has returned before this, and `centre` keeps its old value.
    if (centre) {
        const __tag_rect all = face ? faces[0].rect : __tag_rect{0, 0, image.width, image.height};
        *centre = {(all.left + all.right) / 2 - window.x, (all.top + all.bottom) / 2 - window.y};
    }
    return window;
}

constexpr FaceGrowth kWindow = {0.65f, 0.65f, 1.05f, 0};

}  // namespace

MatRect subjectWindowRect(MatSize image, Faces faces) { return around(image, faces, kWindow, {0.25f, 0.2f}); }

MatRect faceWindowRect(MatSize image, Faces faces, __tag_point* centre) {
    return aroundAnyFace(image, faces, kWindow, {0.25f, 0.2f}, centre);
}

MatRect wideFaceWindowRect(MatSize image, Faces faces, __tag_point* centre) {
    return aroundAnyFace(image, faces, {1.1f, 1.1f, 1.25f, 0}, {0.2f, 0.15f}, centre);
}

MatRect faceSearchRect(MatSize image, Faces faces) {
    return around(image, faces, {1, 1, 1.35f, 0}, {0.2f, 0.15f});
}

TopBand topBandRects(MatSize image, int degree) {
    const int w = image.width, h = image.height;
    const auto x = [w](float f) { return part(f, w); };
    const auto y = [h](float f) { return part(f, h); };
    switch (degree) {
        case 0:
            // Subtracting rounded ends makes `inner` end where `outer` does: for a height of 50
            // that is 10 - 3 = 7, while rounding 0.15 gives 8 and would pass the end by one.
            return {{x(0.25f), 0, x(0.4f), y(0.2f)}, {x(0.25f), y(0.05f), x(0.4f), y(0.2f) - y(0.05f)}};
        case 90:
            return {{x(0.8f), y(0.25f), x(0.2f), y(0.4f)}, {x(0.8f), y(0.25f), x(0.15f), y(0.4f)}};
        case 180:
            // The band covers 0.25 to 0.65 of the scene's width, which becomes 0.35 to 0.75 once
            // the image is upside down.
            return {{x(0.35f), y(0.8f), x(0.4f), y(0.2f)}, {x(0.35f), y(0.8f), x(0.4f), y(0.15f)}};
        case 270:
            return {{0, y(0.35f), x(0.2f), y(0.4f)}, {x(0.05f), y(0.35f), x(0.2f) - x(0.05f), y(0.4f)}};
        default:
            return {};
    }
}

}  // namespace tov
