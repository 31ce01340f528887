// Conversions between pictures as cameras give them and planes of red, green and blue. Only the first image
// of a batch is converted. Chroma is centred on 128 and covers the full range.
#include <algorithm>

#include "base/numeric.h"
#include "nn/graph/log.h"
#include "nn/graph/scratch.h"
#include "nn/portable/crop.h"
#include "nn/portable/operators.h"

namespace tov::nn::portable {
namespace {

// Width comes first here, whereas yuvPicture and pictureIn take the height first.
struct Size {
    int w, h;
};

/// Where the samples of a YUV picture lie, for a pixel (x, y) of its luma.
struct Yuv {
    // u and v point at their first samples, so one offset from chromaAt serves both, even where
    // their bytes alternate.
    uint8_t *luma, *u, *v;
    ptrdiff_t lumaPitch, lumaStep;
    ptrdiff_t chromaPitch, chromaStep;  ///< from one row or pair of columns to the next
    int rowsPerChroma;
    int firstU, firstV;  ///< their places in a row of chroma

    uint8_t& y(int x, int y) const { return luma[y * lumaPitch + x * lumaStep]; }
    ptrdiff_t chromaAt(int x, int y) const {
        // The row is divided before it is multiplied, so that rows sharing chroma get the same
        // offset. In an NV21 picture 6 wide, pixel (5, 3) gives 1 * 6 + 2 * 2 = 10.
        return y / rowsPerChroma * chromaPitch + static_cast<ptrdiff_t>(x / 2) * chromaStep;
    }
    /// Whether the row has a sample for this column: the last one of an odd width has half a pair or none.
    bool hasSample(int first, int x) const {
        // In NV21 of width 5, column 4 has its V at place 4, but its U would be at 5, which is
        // already the next row. In I420 of that width a chroma row has 2 samples, and column 4 has
        // neither.
        return first + static_cast<ptrdiff_t>(x / 2) * chromaStep < chromaPitch;
    }
    /// The pixels of a picture that have both: where sides are odd, the last ones don't.
    Size coloured(int w, int h) const { return {w / 2 * 2, h / rowsPerChroma * rowsPerChroma}; }
};

/// A picture of h x w pixels without gaps. Rows of packed ones have `bytes` bytes.
Yuv yuvPicture(YuvLayout layout, uint8_t* data, int h, int w, int bytes) {
    const ptrdiff_t luma = static_cast<ptrdiff_t>(h) * w;
    uint8_t* const chroma = data + luma;
    switch (layout) {
        case YuvLayout::nv21:
            // V comes first in each pair, so u starts one byte later; NV12 below is the reverse.
            return {data, chroma + 1, chroma, w, 1, w, 2, 2, 1, 0};
        case YuvLayout::nv12:
            return {data, chroma, chroma + 1, w, 1, w, 2, 2, 0, 1};
        case YuvLayout::i420:
            // Each chroma plane has a quarter of the luma's size, and YV12 only swaps the two.
            // YUV422P halves the columns but not the rows, hence luma / 2 and one row per chroma
            // row.
            return {data, chroma, chroma + luma / 4, w, 1, w / 2, 1, 2, 0, 0};
        case YuvLayout::yv12:
            return {data, chroma + luma / 4, chroma, w, 1, w / 2, 1, 2, 0, 0};
        case YuvLayout::yuv422p:
            return {data, chroma, chroma + luma / 2, w, 1, w / 2, 1, 1, 0, 0};
        case YuvLayout::yuyv:
            // Four bytes hold two pixels as Y U Y V, so luma advances by 2 and chroma by 4 within
            // the same rows.
            return {data, data + 1, data + 3, bytes, 2, bytes, 4, 1, 1, 3};
    }
    return {};
}

/// Planes of colours.
template <class T>
struct Rgb {
    T *r, *g, *b;
    int h, w;

    // Order 0 puts red in plane 0, any other value puts blue there, so callers must refuse orders
    // above 1 beforehand. An empty batch gets no rows, which leaves the pixel loops nothing to do.
    Rgb(const Tensor<T>& t, uint32_t order)
        : r(t.planeAt(0, order == 0 ? 0 : 2)),
          g(t.planeAt(0, 1)),
          b(t.planeAt(0, order == 0 ? 2 : 0)),
          h(t.n > 0 ? t.h : 0),
          w(t.w) {}
};

/// Fixed-point numbers with 16 bits after the point.
constexpr int kPoint = 16;

uint8_t colorOf(int t) {
    // This is 254.5: from here on rounding would reach 255 or more, and larger values would wrap
    // in the cast. Below it, half is added before the shift, so 1.5 becomes 2, and negative
    // results end at 0.
    constexpr int kWhite = 0xFE8000;
    return t >= kWhite ? 255 : static_cast<uint8_t>(std::max((t + (1 << (kPoint - 1))) >> kPoint, 0));
}

template <class T>
void toRgb(int y, int u, int v, const Rgb<T>& rgb, ptrdiff_t i) {
    u -= 128;
    v -= 128;
    // Floats are stored as computed and may leave 0..255: y = 255 with v = 255 gives a red of
    // about 433. Bytes are rounded and limited by colorOf.
    if constexpr (std::is_floating_point_v<T>) {
        const float fy = static_cast<float>(y), fu = static_cast<float>(u), fv = static_cast<float>(v);
        rgb.r[i] = fy + 1.402f * fv;
        rgb.g[i] = fy - 0.34414f * fu - 0.71414f * fv;
        rgb.b[i] = fy + 1.772f * fu;
    } else {
        const int base = y << kPoint;
        // The factors are the float ones times 65536, such as 91881 for 1.402. Even the extremes
        // of y, u and v stay well within an int.
        rgb.r[i] = colorOf(base + 91881 * v);
        rgb.g[i] = colorOf(base - 22544 * u - 46793 * v);
        rgb.b[i] = colorOf(base + 116130 * u);
    }
}

struct YuvPixel {
    uint8_t y, u, v;
};

// Expects colours from 0 to 255. The results must saturate: pure blue of 255 gives a chroma of
// 255.5.
YuvPixel toYuv(float r, float g, float b) {
    return {truncSat<uint8_t>(0.299f * r + 0.587f * g + 0.114f * b),
            truncSat<uint8_t>(-0.1687f * r - 0.3313f * g + 0.5f * b + 128),
            truncSat<uint8_t>(0.5f * r - 0.4187f * g - 0.0813f * b + 128)};
}

YuvPixel toYuv(uint8_t r, uint8_t g, uint8_t b) {
    const auto chroma = [](int t) {
        // These are 126.5 and 128.5, the latter being the centre plus one half for rounding. Pure
        // blue gives t = 127.5, which would sum to 256 and wrap to 0 without the limit. The lowest
        // t is -127.5 and ends at 1, so no lower limit is needed.
        constexpr int kMost = 0x7E8000, kMiddle = 0x808000;
        return t >= kMost ? uint8_t{255} : static_cast<uint8_t>((t + kMiddle) >> kPoint);
    };
    // The luma factors add up to 65536, so white stays exactly 255; those of each chroma add up to
    // 0, so every grey gives 128.
    return {colorOf(19595 * r + 38470 * g + 7471 * b), chroma(-11056 * r - 21712 * g + 32768 * b),
            chroma(32768 * r - 27440 * g - 5328 * b)};
}

/// The picture of h x w pixels that the tensor holds; no luma if it doesn't.
Yuv pictureIn(const TovN_Blob_Stru* blob, YuvLayout layout, int h, int w) {
    const auto t = tensor<uint8_t>(blob);
    // The tensor's width serves as the number of bytes in a packed row; the planar layouts ignore
    // it.
    const Yuv yuv = yuvPicture(layout, t.data, h, w, t.w);
    // Without pixels there is no last sample to look for, and the callers' loops do nothing.
    if (h < 1 || w < 1) return yuv;
    const auto lastSample = [&](int first) {
        const Size coloured = yuv.coloured(w, h);
        // Takes the last column if it has a sample of its own, else the last full pair. For a side
        // of one pixel the coordinate can be -1, which the division by 2 turns into 0.
        return yuv.chromaAt(yuv.hasSample(first, w - 1) ? w - 1 : coloured.w - 1, coloured.h - 1);
    };
    // Which plane lies last depends on the layout, so the highest of the three addresses is
    // compared with the end of the first image.
    const uint8_t* const last =
        std::max({&yuv.y(w - 1, h - 1), yuv.u + lastSample(yuv.firstU), yuv.v + lastSample(yuv.firstV)});
    return last < t.data + t.item ? yuv : Yuv{};
}

/// Pixels without chroma take that before them.
template <class T>
NetStatus convertToRgb(const TovN_Blob_Stru* in, const TovN_Blob_Stru* out, YuvLayout layout,
                       uint32_t order) {
    // Rgb would take any order but 0 for blue first, so others have to be stopped here.
    if (order > 1) return NetStatus::unsupported;
    if (out->dims[1] < 3) return NetStatus::badShape;
    // The picture's size is that of the colour planes; pictureIn then checks that the YUV tensor
    // is large enough for it.
    const Rgb<T> rgb(tensor<T>(out), order);
    const auto yuv = pictureIn(in, layout, rgb.h, rgb.w);
    if (!yuv.luma) return NetStatus::badShape;
    const Size coloured = yuv.coloured(rgb.w, rgb.h);
    for (int y = 0; y < rgb.h; ++y) {
        for (int x = 0; x < rgb.w; ++x) {
            // With a width of 5, column 4 is limited to 3 and reads chroma column 1.
            const ptrdiff_t chroma = yuv.chromaAt(std::min(x, coloured.w - 1), std::min(y, coloured.h - 1));
            toRgb(yuv.y(x, y), yuv.u[chroma], yuv.v[chroma], rgb, static_cast<ptrdiff_t>(y) * rgb.w + x);
        }
    }
    return NetStatus::ok;
}

/// Pixels that share their chroma leave that of the last one.
template <class T>
NetStatus convertToYuv(const TovN_Blob_Stru* in, const TovN_Blob_Stru* out, YuvLayout layout,
                       uint32_t order) {
    if (order > 1) return NetStatus::unsupported;
    if (in->dims[1] < 3) return NetStatus::badShape;
    const Rgb<T> rgb(tensor<T>(in), order);
    const auto yuv = pictureIn(out, layout, rgb.h, rgb.w);
    if (!yuv.luma) return NetStatus::badShape;
    const Size coloured = yuv.coloured(rgb.w, rgb.h);
    for (int y = 0; y < rgb.h; ++y) {
        for (int x = 0; x < rgb.w; ++x) {
            const ptrdiff_t i = static_cast<ptrdiff_t>(y) * rgb.w + x, chroma = yuv.chromaAt(x, y);
            // The type of the planes picks the overload: floats or fixed point.
            const YuvPixel pixel = toYuv(rgb.r[i], rgb.g[i], rgb.b[i]);
            yuv.y(x, y) = pixel.y;
            // Luma is already written at this point; a last odd row has no chroma row to write to.
            if (y >= coloured.h) continue;
            // U and V are tested separately, because an odd width can leave room for one of them
            // alone.
            if (yuv.hasSample(yuv.firstU, x)) yuv.u[chroma] = pixel.u;
            if (yuv.hasSample(yuv.firstV, x)) yuv.v[chroma] = pixel.v;
        }
    }
    return NetStatus::ok;
}

/// `from` and `to` name the operator between them.
NetStatus refuseType(bool fixedPoint, const char* from, const char* to) {
    // For bytes from NV21 to RGB the name reads "FixedBits NV21ToRGB".
    logMessage("Unsupported data type in %s%sTo%s OpEnv!\n", fixedPoint ? "FixedBits " : "", from, to);
    return NetStatus::unsupported;
}

template <class T>
NetStatus nv21ToRgbAs(TovN_Net_Stru* net, const NV21ToRGBOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<uint8_t>(in) || !holds<T>(out)) return refuseType(sizeof(T) == 1, "NV21", "RGB");
    // The operator is named after NV21 but takes NV12 too; the blob's layout tells where U and V
    // are.
    if (in->layout != TOVN_LAYOUT_NV21 && in->layout != TOVN_LAYOUT_NV12) return NetStatus::unsupported;
    return convertToRgb<T>(in, out, in->layout == TOVN_LAYOUT_NV21 ? YuvLayout::nv21 : YuvLayout::nv12,
                           op.channel_order);
}

template <class T>
NetStatus rgbToNv21As(TovN_Net_Stru* net, const NV21ToRGBOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<T>(in) || !holds<uint8_t>(out)) return refuseType(sizeof(T) == 1, "RGB", "NV21");
    return convertToYuv<T>(in, out, YuvLayout::nv21, op.channel_order);
}

/// The layouts in the names of operators.
constexpr const char* kLayoutNames[] = {"NV21", "NV12", "I420", "YV12", "YUV422P", "YUYV"};

}  // namespace

NetStatus nv21ToRgb(TovN_Net_Stru* net, NV21ToRGBOp& op) { return nv21ToRgbAs<float>(net, op); }
NetStatus nv21ToRgbQuant(TovN_Net_Stru* net, NV21ToRGBOp& op) { return nv21ToRgbAs<uint8_t>(net, op); }
NetStatus rgbToNv21(TovN_Net_Stru* net, NV21ToRGBOp& op) { return rgbToNv21As<float>(net, op); }
NetStatus rgbToNv21Quant(TovN_Net_Stru* net, NV21ToRGBOp& op) { return rgbToNv21As<uint8_t>(net, op); }

template <YuvLayout kLayout>
NetStatus yuvToRgb(TovN_Net_Stru* net, ColorOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<uint8_t>(in) || !holds<uint8_t>(out)) {
        // The index is the enumerator's value, so the names must stay in the order of YuvLayout.
        return refuseType(true, kLayoutNames[static_cast<int>(kLayout)], "RGB");
    }
    return convertToRgb<uint8_t>(in, out, kLayout, op.channel_order);
}

template <YuvLayout kLayout>
NetStatus rgbToYuv(TovN_Net_Stru* net, ColorOp& op) {
    const TovN_Blob_Stru *const in = bottom(net, op), *const out = top(net, op);
    if (!holds<uint8_t>(in) || !holds<uint8_t>(out)) {
        return refuseType(true, "RGB", kLayoutNames[static_cast<int>(kLayout)]);
    }
    return convertToYuv<uint8_t>(in, out, kLayout, op.channel_order);
}

template <YuvLayout kLayout>
NetStatus cropResizeToRgb(TovN_Net_Stru* net, CropResizeToRGBOp& op) {
    const TovN_Blob_Stru *const inBlob = bottom(net, op), *const outBlob = top(net, op);
    if (!holds<uint8_t>(inBlob) || !holds<uint8_t>(outBlob) || op.resize_mode > 1 || op.channel_order > 1 ||
        outBlob->dims[1] < 3) {
        return NetStatus::invalid;
    }
    const auto in = tensor<uint8_t>(inBlob);
    // The window has to lie within the picture, since the sampling below starts from its corner.
    if (!cropFits(op.offset_x, op.crop_w, in.w) || !cropFits(op.offset_y, op.crop_h, in.h)) {
        return NetStatus::invalid;
    }
    // The whole picture is checked, not just the window.
    const auto yuv = pictureIn(inBlob, kLayout, in.h, in.w);
    if (!yuv.luma) return NetStatus::badShape;
    const Rgb<uint8_t> rgb(tensor<uint8_t>(outBlob), op.channel_order);
    CropTables tables(scratch(net));
    if (!tables.make(op.resize_mode, op.crop_h, op.crop_w, rgb.h, rgb.w)) return NetStatus::noMemory;

    int left = op.offset_x, up = op.offset_y;
    if (op.resize_mode == kCropNearest) {
        // The chroma of these samples is that of the pixel in the whole picture. Blended ones count luma and
        // chroma from the window's corner.
        for (int x = 0; x < rgb.w; ++x) tables.column(x).lo = tables.column(x).hi += left;
        for (int y = 0; y < rgb.h; ++y) tables.row(y).lo = tables.row(y).hi += up;
        // The offsets are in the tables now and would otherwise be added twice.
        left = up = 0;
    }
    const uint8_t* const luma = &yuv.y(left, up);
    // For blended samples with left = 3, luma starts at column 3 and chroma at column 3 / 2 = 1.
    const ptrdiff_t chroma = yuv.chromaAt(left, up);
    // The last chroma column and row, counted from where the window's chroma starts. A width of
    // 640 with left = 101 gives 319 - 50 = 269.
    const int lastX = in.w / 2 - 1 - left / 2, lastY = in.h / 2 - 1 - up / 2;
    const auto chromaSample = [&](const uint8_t* plane, int x, int y) {
        return tables.halfSample(plane + chroma, yuv.chromaPitch, x, y, lastX, lastY);
    };
    for (int y = 0; y < rgb.h; ++y) {
        for (int x = 0; x < rgb.w; ++x) {
            toRgb(tables.sample(luma, yuv.lumaPitch, x, y), chromaSample(yuv.u, x, y),
                  chromaSample(yuv.v, x, y), rgb, static_cast<ptrdiff_t>(y) * rgb.w + x);
        }
    }
    return NetStatus::ok;
}

// The templates are defined in this source file, so each layout that others use must be
// instantiated here.
template NetStatus yuvToRgb<YuvLayout::i420>(TovN_Net_Stru*, ColorOp&);
template NetStatus yuvToRgb<YuvLayout::yv12>(TovN_Net_Stru*, ColorOp&);
template NetStatus yuvToRgb<YuvLayout::yuv422p>(TovN_Net_Stru*, ColorOp&);
template NetStatus yuvToRgb<YuvLayout::yuyv>(TovN_Net_Stru*, ColorOp&);
template NetStatus rgbToYuv<YuvLayout::i420>(TovN_Net_Stru*, ColorOp&);
template NetStatus rgbToYuv<YuvLayout::yv12>(TovN_Net_Stru*, ColorOp&);
template NetStatus rgbToYuv<YuvLayout::yuv422p>(TovN_Net_Stru*, ColorOp&);
template NetStatus rgbToYuv<YuvLayout::yuyv>(TovN_Net_Stru*, ColorOp&);
// Sampling is given pitches but no steps, which suits these two layouts: their luma and chroma
// samples lie side by side.
template NetStatus cropResizeToRgb<YuvLayout::i420>(TovN_Net_Stru*, CropResizeToRGBOp&);
template NetStatus cropResizeToRgb<YuvLayout::yv12>(TovN_Net_Stru*, CropResizeToRGBOp&);

}  // namespace tov::nn::portable
