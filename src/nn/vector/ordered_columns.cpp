#include "nn/vector/ordered_columns.h"

#include <algorithm>
#include <utility>

#include "base/numeric.h"

namespace tov::nn::vector {

Status SeenPixels::make(const FloatLayer& l, SeenPixels& seen) {
    seen.out_ = l.out;
    seen.turned_ = l.out.width < kLanes && l.out.height > l.out.width;
    seen.offsets_ = Buf<ptrdiff_t>::alloc(l.window.taps(), l.memory);
    if (!seen.offsets_) return Status::noMemory;
    if (seen.turned_) return seen.turn(l);
    TOV_TRY(Bordered::make(l.window, roundUp(l.out.width, kLanes), l.out.height, l.in.count, l.memory,
                           seen.pixels_));
    for (int c = 0; c < l.in.count; ++c) seen.pixels_.fill(l.in.part(c, 1), c);
    std::copy_n(seen.pixels_.taps(), l.window.taps(), seen.offsets_.data());
    return Status::ok;
}

Status SeenPixels::turn(const FloatLayer& l) {
    Window w = l.window;
    std::swap(w.height, w.width);
    std::swap(w.strideY, w.strideX);
    std::swap(w.dilationY, w.dilationX);
    std::swap(w.top, w.left);
    // Of the input only the columns that the windows reach.
    const int reach = (l.out.width - 1) * w.strideY + (w.height - 1) * w.dilationY + 1;
    const int first = std::clamp(-w.top, 0, l.in.width), end = std::clamp(reach - w.top, first, l.in.width);
    w.top += first;
    const auto turned = Buf<float>::alloc(int64_t{end - first} * l.in.height, l.memory);
    if (!turned) return Status::noMemory;
    TOV_TRY(Bordered::make(w, roundUp(l.out.height, kLanes), l.out.width, l.in.count, l.memory, pixels_));
    const Maps<const float> plane{turned.data(), 1, end - first, l.in.height, 0, l.in.height};
    for (int c = 0; c < l.in.count; ++c) {
        for (int y = 0; y < l.in.height; ++y) {
            const float* const row = l.in.row(c, y) + first;
            for (int x = 0; x < plane.height; ++x) turned[int64_t{x} * l.in.height + y] = row[x];
        }
        pixels_.fill(plane, c);
    }
    const int height = l.window.height, width = l.window.width;
    for (int t = 0; t < height * width; ++t) {
        offsets_[t] = pixels_.taps()[t % width * height + t / width];
    }
    return Status::ok;
}

void SeenPixels::write(int map, int line, int place, Lanes sums) const {
    const int count = std::min(kLanes, places() - place);
    if (!turned_) {
        std::copy_n(reinterpret_cast<const float*>(&sums), count, out_.row(map, line) + place);
        return;
    }
    for (int i = 0; i < count; ++i) out_.row(map, place + i)[line] = sums[i];
}

}  // namespace tov::nn::vector
