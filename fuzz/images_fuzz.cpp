// Images of any size, pitch and format, also with planes missing, through the functions that take
// descriptors: each does its work or refuses, within the images' own bytes.
#include <cmath>

#include "fuzz/input.h"
#include "tovalin/portrait_light.h"
#include "tovalin/toolkit/bitmap.h"
#include "tovalin/toolkit/bokeh_base.h"
#include "tovalin/toolkit/color.h"
#include "tovalin/toolkit/engine.h"
#include "tovalin/toolkit/geometry.h"
#include "tovalin/toolkit/resize.h"

namespace {

using tov::Chroma;
using tov::Input;
using tov::Picture;
using Image = __tag_PXFR_OFFSCREEN;

// Sends images of random format, size and pitch through conversion, resizing, rotation, bitmap,
// mask, portrait and engine functions. The entry point lets the input choose a group and repeats
// this until the bytes run out, so one input can chain several groups. Each group makes its own
// images and mostly ignores the statuses, leaving it to the sanitizer to notice an access outside
// a plane. The portrait filter and the engine context are static and carry their state from one
// run to the next.
constexpr uint32_t kFormats[] = {
    TOV_GRAY8,    TOV_NV21, TOV_NV12,    TOV_BGR888,     TOV_RGB888, TOV_I420,   TOV_YUYV, TOV_BGRA8888,
    TOV_RGBA8888, TOV_YV12, TOV_LPI422H, TOV_ARGB8888,   TOV_I422H,  TOV_I422V,  TOV_I444, TOV_YV24,
    TOV_GRAY16,   TOV_YUV,  TOV_YVYU,    TOV_PLANAR8888, TOV_BGR565, TOV_RGB565, TOV_UYVY, TOV_VYUY};

/// Formats that a function knows, and now and then another.
uint32_t formatFrom(Input& in, std::initializer_list<uint32_t> known) {
    // The upper end is one past the last known format and stands for the whole table: with one
    // known format, about half of the picks come from there, with four about a fifth.
    const auto i = in.ConsumeIntegralInRange<size_t>(0, known.size());
    return i < known.size() ? known.begin()[i] : in.PickValueInArray(kFormats);
}

void convert(Input& in) {
    Picture from(in, in.PickValueInArray(kFormats), 40, Chroma::whole),
        to(in, in.PickValueInArray(kFormats), 40, Chroma::whole);
    qcvColorCvt(&from, &to, 255);
    // The first target had a size of its own. This one repeats its format at the source's size, so
    // that both equal and unequal sides get their turn.
    Picture same(in, to->format, from->width, from->height, Chroma::whole);
    qcvColorCvt(&from, &same, 255);
}

void resize(Input& in) {
    // What a function of two images accepts as formats of the first and the second.
    struct Resize {
        // Scratch memory, its size in bytes, then source and target. The lambdas below fit
        // functions with other parameters to this order; they capture nothing, as otherwise they
        // wouldn't convert to a function pointer.
        int32_t (*run)(void*, int32_t, const Image*, Image*);
        uint32_t from, to;
    };
    static constexpr Resize kResizes[] = {
        {[](void* s, int32_t n, const Image* a, Image* b) { return qcvResize(s, n, a, b, 1, 0, b->height); },
         TOV_NV21, TOV_NV21},
        {[](void* s, int32_t n, const Image* a, Image* b) { return qcvResize(s, n, a, b, 2, 0, b->height); },
         TOV_GRAY8, TOV_GRAY8},
        {[](void* s, int32_t n, const Image* a, Image* b) {
             return qcvResizeSingleComponentBilinearByRows(s, n, a, b, 0, b->height);
         },
         TOV_GRAY8, TOV_GRAY8},
        {qcvResizeNV21Nearest, TOV_NV21, TOV_NV21},
        {qcvResizeNV21Bilinear, TOV_NV21, TOV_NV21},
        {qcvResizeI420Bilinear, TOV_I420, TOV_I420},
        {qcvResizeNV21ToLPI422HBilinear, TOV_NV21, TOV_LPI422H},
        {qcvResizeYUYVToLPI422HBilinear, TOV_YUYV, TOV_LPI422H},
        {[](void* s, int32_t n, const Image* a, Image* b) { return qcvResizeNV21toYUYVBilinear(a, b, s, n); },
         TOV_NV21, TOV_YUYV},
        {[](void*, int32_t, const Image* a, Image* b) { return qcvResizeMeanX16(a, b, 1); }, TOV_NV21,
         TOV_NV21},
    };
    const Resize& r = in.PickValueInArray(kResizes);
    Picture from(in, r.from, 70, Chroma::pitch0), to(in, r.to, 70, Chroma::pitch0);
    // From nothing to 2000 bytes, regardless of what the chosen function needs. Elements of 32
    // bits keep the memory aligned for such words, and the call below turns their number into
    // bytes.
    std::vector<uint32_t> scratch(in.ConsumeIntegralInRange<size_t>(0, 500));
    r.run(scratch.data(), static_cast<int32_t>(scratch.size() * 4), &from, &to);
}

void turn(Input& in) {
    Picture from(in, formatFrom(in, {TOV_NV21}), 40);
    Picture upright(in, TOV_NV21, from->width, from->height), turned(in, TOV_NV21, from->height, from->width);
    qcvflip_horizontal_nv21(&from, &upright);
    qcvflip_vertical_nv21(&from, &upright);
    const int mode = in.ConsumeIntegralInRange(0, 3);
    // Odd modes write into the picture with swapped sides: a source of 40 by 30 goes into one of
    // 30 by 40. Even modes keep the sides.
    qcvRotate(&from, mode & 1 ? &turned : &upright, mode);
}

void toolkit(Input& in) {
    const uint32_t format = formatFrom(in, {TOV_GRAY8, TOV_NV21, TOV_NV12, TOV_BGR888});
    // The first two share a format but not a size, for copying and resizing; `converted` has the
    // size of `a` and a format picked separately.
    Picture a(in, format, 50, Chroma::whole), b(in, format, 50, Chroma::whole),
        converted(in, formatFrom(in, {TOV_NV21, TOV_NV12, TOV_BGR888}), a->width, a->height, Chroma::whole);
    bitmapCopy(&b, &a);
    bitmapResize_MT(nullptr, nullptr, &a, &b);
    bitmapColorConvert_MT(nullptr, nullptr, &a, &converted);
    Image view{};
    const __tag_rect part = tov::rectFrom(in);
    // The view starts out empty, so it is filled only after a successful crop.
    if (bitmapCropRect(&view, &a, &part) == TOV_OK) bitmapSetValue(&view, 1);
    uint8_t table[256] = {};
    bitmapAdjust_Table(&a, table, in.ConsumeIntegralInRange(-1, 60), in.ConsumeIntegralInRange(-1, 60));
    bitmapSetValue(&a, 7);
}

void masks(Input& in) {
    Picture mask(in, formatFrom(in, {TOV_GRAY8}), 50), out(in, TOV_GRAY8, mask->width, mask->height);
    const int kernel = in.ConsumeIntegralInRange(-1, 30);
    // The size depends on neither the image nor the kernel, so the buffer may be too small for the
    // work, or empty.
    std::vector<uint8_t> buffer(in.ConsumeIntegralInRange<size_t>(0, 9000));
    const auto size = static_cast<int32_t>(buffer.size());
    bitmapErosion_MT(nullptr, nullptr, &mask, &out, kernel, buffer.data(), size);
    bitmapDilation_MT(nullptr, nullptr, &mask, &out, kernel, buffer.data(), size);
    bitmapGetEdge(nullptr, &mask, &out);
    _tag_KNS_BOKEHBASE_HANDLE* handle = nullptr;
    if (BOKEHBASE_KNS_Init(nullptr, &handle) != TOV_OK) return;
    BOKEHBASE_KNS_SetForeMaskImg(handle, &mask);
    BOKEHBASE_KNS_Uninit(&handle);
}

void layout(Input& in) {
    Image image{};
    image.format = in.PickValueInArray(kFormats);
    // The sides may be negative or so large that their product exceeds 32 bits, which is what the
    // size calculation has to face.
    image.width = in.ConsumeIntegral<int32_t>();
    image.height = in.ConsumeIntegral<int32_t>();
    int32_t size;
    bitmapGetMemSize(&image, &size);
    // Keeps the low ten bits, which turns any number into 0 to 1023, -1 into 1023 for example. At
    // four bytes a pixel the allocation then stays near 4 MB.
    image.width &= 1023;
    image.height &= 1023;
    if (bitmapAlloc(nullptr, &image) != TOV_OK) return;
    bitmapSetValue(&image, 3);
    bitmapFree(nullptr, &image);
}

void look(Input& in) {
    // Made on first use and kept for the life of the process, so a mask or intensity set by one
    // input may still be there for the next.
    static PortraitFilter* const filter = [] {
        PortraitFilter* made = nullptr;
        PortraitFilter_Init(nullptr, 3, 0, 0, 0, 0, 0, &made);
        return made;
    }();
    Picture picture(in, formatFrom(in, {TOV_NV21, TOV_NV12}), 60), mask(in, formatFrom(in, {TOV_GRAY8}), 60),
        stretched(in, TOV_GRAY8, mask->width, mask->height);
    // Ordered comparisons with NAN are false, so a limit built from them can let it through.
    PortraitFilter_SetIntensity(filter, in.ConsumeBool() ? 0.7f : NAN);
    PortraitFilter_SetMask(filter, &mask);
    PortraitFilter_SetFaceFocus(filter, in.ConsumeBool(), {});
    PortraitFilter_Process(filter, &picture);
    // An empty range to begin with, low above high. The second call gets whatever the first one
    // left in these two.
    int32_t low = 255, high = 0;
    PortraitLight_SetMTMinMax(filter, &mask, nullptr, 0, &low, &high);
    PortraitLight_SetMTMinMax(filter, &mask, &stretched, 1, &low, &high);
}

void engineInputs(Input& in) {
    // Also made once and kept, so the disparity map, camera images and bokeh mask of earlier runs
    // can meet those of later ones.
    static TovZvkContext* const context = [] {
        TovZvkContext* made = nullptr;
        TOVZVK_Init(&made, 1);
        return made;
    }();
    const uint32_t format = formatFrom(in, {TOV_NV21, TOV_NV12});
    // The first two get independent sizes, so a target of exactly twice the source's size comes up
    // only by chance.
    Picture from(in, format, 60), to(in, format, 60), gray(in, formatFrom(in, {TOV_GRAY8}), 150),
        deep(in, formatFrom(in, {TOV_GRAY16}), 50);
    TOVZVK_ImageResizeCubic2X(context, &from, &to);
    TOVZVK_LoadDisparityMap(context, &gray);
    TOVZVK_SetDepthFromDepthCam(context, &deep);
    TOVZVK_SetIRFromDepthCam(context, &deep);
    // The shape is a square of exactly 71 or 142, a size that random sides would rarely hit; the
    // gray image below stands for all other shapes.
    const int side = in.ConsumeBool() ? 71 : 142;
    Picture shape(in, TOV_GRAY8, side, side);
    TOVZVK_SetVyrBokehMask(context, in.ConsumeBool() ? &shape : &gray);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Input in(data, size);
    constexpr void (*kGroups[])(Input&) = {convert, resize, turn, toolkit, masks, layout, look, engineInputs};
    // Runs one group even for an empty input. The loop ends because the choice among eight groups
    // uses up a byte as long as there is one.
    do in.PickValueInArray(kGroups)(in);
    while (in.remaining_bytes() > 0);
    return 0;
}
