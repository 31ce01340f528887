// What the kernels share: records as planes, and twins.
#pragma once

#include "base/independent.h"
#include "qcnn/kernels/records.h"
#include "tensor/maps.h"

/// Declares twins that return nothing.
#define QCNN_LOOPS(c, neon, ...) \
    TOV_API void c(__VA_ARGS__); \
    TOV_API void neon(__VA_ARGS__)

/// Exports a kernel under a second name, when its twin does just the same.
#define QCNN_ALSO(twin, kernel) extern "C" decltype(kernel) twin __attribute__((alias(#kernel)))

namespace tov {

/// The two forms of a kernel compute the same. The engine runs the vector form; where only that one explains
/// its refusals in the log, or their order differs, a kernel takes the form as a parameter.
enum class Form { portable, vector };

inline int pixelsOf(const QCNNIMG& map) { return map.iImgHgt * map.iImgWth; }
inline float* planeOf(const QCNNIMG& map, int c) {
    return map.pfImgData + static_cast<ptrdiff_t>(c) * map.iImgPitch;
}

inline Maps<float> mapsOf(const QCNNIMG& m) {
    return {m.pfImgData, m.iImgChnl, m.iImgHgt, m.iImgWth, m.iImgPitch, m.iImgWth};
}

inline bool sameShape(const QCNNIMG& a, const QCNNIMG& b) {
    return a.iImgChnl == b.iImgChnl && a.iImgHgt == b.iImgHgt && a.iImgWth == b.iImgWth;
}

/// out[i] = f(in[i], i). Input and output may be the same.
template <class F>
void mapValues(int n, const float* in, float* out, F f) {
    TOV_INDEPENDENT
    for (int i = 0; i < n; ++i) out[i] = f(in[i], i);
}

struct ChannelLine {
    float added, factor;
};

/// added + factor x, with lineOf(c) for channel c.
template <class LineOf>
void affineMaps(const QCNNIMG& in, const QCNNIMG& out, LineOf lineOf) {
    for (int c = 0; c < in.iImgChnl; ++c) {
        const ChannelLine line = lineOf(c);
        mapValues(pixelsOf(in), planeOf(in, c), planeOf(out, c),
                  [=](float x, int) { return line.added + line.factor * x; });
    }
}

/// Planes start at multiples of 4 floats.
constexpr int planePitch(int pixels) { return (pixels + 3) & ~3; }

}  // namespace tov
