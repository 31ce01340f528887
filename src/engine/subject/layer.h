// A mask or map that goes through filters one after the other.
#pragma once

#include <utility>

#include "engine/filters/morphology.h"
#include "mat/image_mat.h"

namespace tov {

/// The part of a plane that lies in a window of it.
template <class T>
Plane<T> part(Plane<T> plane, const MatRect& r) {
    return plane.window(r.x, r.y, r.width, r.height);
}

using Morph = void (*)(QcvParallelPool*, Plane<const uint8_t>, Plane<uint8_t>);

/// Filters `mask` that many times; `scratch` has its size.
inline void applyMorph(QcvParallelPool* pool, ImageMat& mask, ImageMat& scratch, Morph morph, int times = 1) {
    for (int i = 0; i < times; ++i) {
        morph(pool, std::as_const(mask).plane(), scratch.plane());
        std::swap(mask, scratch);
    }
}

class Layer {
  public:
    Status make(int width, int height) {
        return matTryCreate(now_, height, width, kU8) && matTryCreate(next_, height, width, kU8)
                   ? Status::ok
                   : Status::noMemory;
    }
    Status makeFrom(Plane<const uint8_t> source) {
        TOV_TRY(make(source.width, source.height));
        each([&](int x, int y) { return source.at(x, y); });
        return Status::ok;
    }

    void apply(QcvParallelPool* pool, Morph morph, int times = 1) {
        applyMorph(pool, now_, next_, morph, times);
    }

    /// Sets every pixel to value(x, y).
    template <class Value>
    void each(Value value) {
        const Plane<uint8_t> p = now_.plane();
        for (int y = 0; y < p.height; ++y)
            for (int x = 0; x < p.width; ++x) p.at(x, y) = static_cast<uint8_t>(value(x, y));
    }

    Plane<uint8_t> plane() { return now_.plane(); }
    uint8_t& at(int x, int y) { return now_.row(y)[x]; }

  private:
    ImageMat now_, next_;
};

}  // namespace tov
