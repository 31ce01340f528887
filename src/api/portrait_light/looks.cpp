#include "api/portrait_light/looks.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/numeric.h"

namespace tov {
namespace {

/// How a colour moves: luma and chroma, in levels.
struct Shift {
    int8_t y, u, v;
};

/// A curve that each of red, green and blue follows, in 16 steps from black to white; the chroma that middle
/// greys take; and how the six pure colours move.
struct Look {
    uint8_t curve[17];
    Shift tint;
    Shift red, yellow, green, cyan, blue, magenta;
};

// clang-format off
constexpr Look kLooks[] = {
    // Clear: strong contrast, colours as they are.
    {{0, 0, 19, 38, 59, 79, 101, 122, 142, 164, 183, 202, 219, 236, 249, 254, 255}, {0, -3, 3},
     {}, {}, {}, {}, {}, {}},
    // Film: soft shadows, restrained greens and blues.
    {{0, 15, 33, 49, 66, 84, 102, 119, 137, 155, 172, 188, 203, 217, 230, 244, 255}, {0, -4, 2},
     {1, 2, -7}, {0, 23, 0}, {0, 1, 29}, {0, -18, 41}, {0, -45, 21}, {0, -13, -2}},
    // Fresh.
    {{0, 15, 32, 48, 66, 84, 102, 119, 137, 155, 172, 188, 203, 218, 231, 243, 255}, {},
     {0, 0, 0}, {0, 12, 7}, {2, 15, 19}, {0, -6, 19}, {0, -13, 2}, {0, -4, -5}},
    // Rose: warm tones turn to pink.
    {{0, 16, 32, 48, 66, 84, 102, 120, 138, 155, 172, 188, 203, 218, 231, 243, 255}, {},
     {2, -8, -6}, {-2, 28, 14}, {0, 23, 49}, {0, -12, 36}, {2, -22, -8}, {2, 0, 0}},
    // Vivid.
    {{0, 15, 31, 46, 64, 82, 100, 119, 138, 156, 173, 190, 205, 219, 232, 244, 255}, {},
     {-2, -3, 10}, {0, -13, 2}, {-4, -8, -11}, {-4, 4, -13}, {-2, 15, -2}, {-2, 7, 9}},
    // Teal: greens and blues meet.
    {{0, 15, 33, 49, 66, 84, 102, 120, 138, 155, 172, 188, 203, 218, 231, 243, 255}, {},
     {0, 2, -6}, {0, 19, -3}, {-4, 43, 6}, {-4, 5, 24}, {2, -25, 29}, {0, -17, -21}},
    // Airy: bright and light.
    {{0, 18, 38, 57, 77, 98, 119, 141, 161, 180, 197, 213, 225, 236, 244, 251, 255}, {},
     {6, 6, -19}, {2, 30, 2}, {4, 25, 32}, {2, -12, 36}, {8, -36, 6}, {6, -17, -21}},
    // Cool.
    {{0, 16, 33, 48, 66, 84, 102, 119, 137, 155, 172, 188, 203, 218, 231, 243, 255}, {0, 5, -3},
     {0, 3, -10}, {0, 19, -3}, {0, 26, 7}, {0, -11, 4}, {0, -3, 0}, {0, -15, -6}},
    // Matte.
    {{0, 15, 30, 46, 63, 80, 98, 115, 133, 151, 168, 185, 200, 216, 230, 242, 255}, {},
     {4, 8, -23}, {0, 36, -6}, {2, 34, 43}, {0, -17, 51}, {6, -49, 8}, {4, -25, -32}},
    // Golden: evening light.
    {{0, 15, 31, 46, 64, 82, 100, 119, 138, 157, 174, 191, 206, 221, 234, 245, 255}, {0, -7, 5},
     {2, 8, 5}, {-4, -3, 15}, {-2, 4, 45}, {0, -13, 38}, {0, -32, 5}, {0, -13, -16}},
    // Berry: deep reds before muted greens.
    {{0, 16, 34, 50, 69, 88, 106, 123, 141, 159, 175, 191, 205, 220, 232, 244, 255}, {},
     {-4, -16, 1}, {0, 25, 19}, {-4, 38, 48}, {-4, -15, 45}, {0, -17, -14}, {-2, 7, 9}},
    // Stage: deep shadows, little colour.
    {{0, 10, 25, 40, 58, 76, 97, 116, 137, 156, 175, 192, 207, 221, 234, 245, 255}, {},
     {0, 16, -49}, {0, 65, -6}, {0, 55, 70}, {0, -28, 83}, {0, -77, 12}, {0, -42, -54}},
};
// clang-format on

/// The colour of a mixture of black, white, one pure colour and the next: everything between grows evenly
/// from one to the other.
Graded grade(const Look& look, double r, double g, double b) {
    const double high = std::max({r, g, b}), low = std::min({r, g, b}), middle = r + g + b - high - low;
    const Shift& pure = high == r ? look.red : high == g ? look.green : look.blue;
    const Shift& mixed = low == b ? look.yellow : low == r ? look.cyan : look.magenta;
    const double tint = 4 * low * (1 - high);  // 1 for middle grey, 0 for every pure colour, black and white
    const auto channel = [&](double plain, int8_t Shift::*c) {
        const double moved =
            plain + (high - middle) * pure.*c + (middle - low) * mixed.*c + tint * look.tint.*c;
        return Graded{clampU8(static_cast<int>(std::lround(moved)))};
    };
    const double y = 0.299 * r + 0.587 * g + 0.114 * b;
    return channel(255 * y, &Shift::y) | channel(128 + 256 * (b - y) / 1.772, &Shift::u) << 16 |
           channel(128 + 256 * (r - y) / 1.402, &Shift::v) << 32;
}

}  // namespace

Status LookTable::build(int number, PlatMemHandle memory) {
    entries_ = Buf<Graded>::alloc(int64_t{kLevels} * kPlane, memory);
    if (!entries_) return Status::noMemory;
    const Look& look = kLooks[number >= 1 && number <= 12 ? number - 1 : 0];
    const auto level = [&](int i) { return look.curve[i] / 255.0; };
    Graded* out = entries_.data();
    for (int b = 0; b < kLevels; ++b) {
        for (int g = 0; g < kLevels; ++g) {
            std::array<Graded, kLevels> reds;
            for (int r = 0; r < kLevels; ++r)
                reds[static_cast<size_t>(r)] = grade(look, level(r), level(g), level(b));
            for (size_t r = 0; r < kRow; ++r)
                *out++ = mixGraded(reds[r >> 4], reds[(r >> 4) + 1], static_cast<unsigned>(r & 15));
        }
    }
    return Status::ok;
}

}  // namespace tov
