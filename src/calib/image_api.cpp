// The exported functions of tovalin/toolkit/rectification.h that draw images.
#include "base/buf.h"
#include "calib/api.h"
#include "calib/rotation.h"
#include "imgproc/image/layout.h"

using tov::Buf;
using tov::drawPair;
using tov::ImageSize;
using tov::MapPlanes;
using tov::RectifyOptions;
using tov::Sampling;
using tov::Status;
using Image = __tag_PXFR_OFFSCREEN;
using Mode = RectifyOptions::Mode;

namespace {

ImageSize sizeOf(const Image& i) { return {i.width, i.height}; }

template <class... Images>
bool present(const Images*... images) {
    return ((images && images->planes[0] && images->width > 0 && images->height > 0) && ...);
}

/// Both planes of a map.
class MapBuffer {
  public:
    explicit MapBuffer(ImageSize size)
        : size_(size), data_(Buf<float>::alloc(2 * int64_t{size.width} * size.height)) {}

    explicit operator bool() const { return static_cast<bool>(data_); }
    MapPlanes planes(uint8_t* mask = nullptr) const {
        const tov::Plane<float> both = data_.plane(size_.width, 2 * size_.height);
        return {both.rows(0, size_.height),
                both.rows(size_.height, 2 * size_.height),
                {mask, size_.width, size_.height, size_.width}};
    }

  private:
    ImageSize size_;
    Buf<float> data_;
};

Status draw(const tov::ImagePair& images, const float* record, const RectifyOptions& o, Sampling sampling,
            _tagRecParameters& found, uint8_t* const masks[2]) {
    const MapBuffer first(o.map[0]), second(o.map[1]);
    if (!first || !second) return Status::noMemory;
    const MapPlanes maps[] = {first.planes(masks[0]), second.planes(masks[1])};
    const tov::OwnPool pool;
    TOV_TRY(buildRectifyMaps(pool, record, o, maps, found));
    for (int i = 0; i < 2; ++i)
        TOV_TRY(findRectifyIMGMultiThread(pool, *images.src[i], maps[i], *images.dst[i], sampling));
    return Status::ok;
}

/// Carries a gray image back through the inverse map.
int32_t drawBack(const Image* src, Image* dst, const RectifyOptions& lens, const _tagRecParameters* found) {
    if (!present(src, dst) || !found) return TOV_INVALID;
    const MapBuffer map(sizeOf(*src));
    if (!map) return TOV_NO_MEMORY;
    const Status built = buildInverseMap(tov::OwnPool(), *found, lens, map.planes());
    return built == Status::ok ? tovRemapBack_Gray(src, dst, map.planes().x.data, map.planes().y.data)
                               : code(built);
}

}  // namespace

int32_t tov::drawPair(const ImagePair& images, const float* record, RectifyOptions o, Sampling sampling,
                      _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2) {
    if (!record || !found) return TOV_INVALID;
    for (int i = 0; i < 2; ++i) {
        if (!present(images.src[i], images.dst[i])) return TOV_INVALID;
        o.in[i] = sizeOf(*images.src[i]);
        o.map[i] = sizeOf(*images.dst[i]);
    }
    uint8_t* const masks[] = {mask1, mask2};
    return code(draw(images, record, o, sampling, *found, masks));
}

int32_t KSSC_WTRectification(const Image* src1, const Image* src2, const float* record, Image* dst1,
                             Image* dst2, _tagRecParameters* found) {
    return drawPair({{src1, src2}, {dst1, dst2}}, record, {Mode::centred}, Sampling::bilinear, found);
}

int32_t KSSC_WTRectification_W(const Image* src1, const Image* src2, const float* record, Image* dst1,
                               Image* dst2, _tagRecParameters* found) {
    return drawPair({{src1, src2}, {dst1, dst2}}, record, {Mode::mainStays}, Sampling::bilinear, found);
}

int32_t KSSC_WTRectificationUsingTable(const Image* src1, const Image* src2, const float* record, Image* dst1,
                                       Image* dst2, _tagRecParameters* found, bool complete,
                                       const float* table1, const float* table2) {
    RectifyOptions o{Mode::centred};
    o.useTables(complete, table1, table2);
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found);
}

int32_t KSSC_WTRectification_WUsingTable(const Image* src1, const Image* src2, const float* record,
                                         Image* dst1, Image* dst2, _tagRecParameters* found, bool complete,
                                         const float* table1, const float* table2) {
    RectifyOptions o{Mode::mainStays};
    o.useTables(complete, table1, table2);
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found);
}

int32_t KSSC_WTRectification_WTUsingTableUndistortFirst(const Image* src1, const Image* src2,
                                                        const float* record, Image* dst1, Image* dst2,
                                                        _tagRecParameters* found, const float* table1,
                                                        const float* table2) {
    RectifyOptions o{Mode::mainStays};
    o.correctByTables(table1, table2);
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::bilinear, found);
}

int32_t KSSC_WTRectification_WTUsingMap(const Image* src1, const Image* src2, const float* record,
                                        const void*, const void*, const void*, const void*, const void*,
                                        const void*, Image* dst1, Image* dst2, _tagRecParameters* found) {
    if (!present(src1, src2, dst1, dst2) || !record || !found) return TOV_INVALID;
    const MapPlanes none[2];
    const RectifyOptions o{Mode::mainStays, {sizeOf(*src1), sizeOf(*src2)}, {sizeOf(*dst1), sizeOf(*dst2)}};
    return code(buildRectifyMaps(nullptr, record, o, none, *found));
}

int32_t KSSC_WTRectification_diagonal(const Image* src1, const Image* src2, const float* record, int32_t outW,
                                      int32_t outH, Image* dst1, Image* dst2, _tagRecParameters* found,
                                      uint8_t* mask1, uint8_t* mask2) {
    RectifyOptions o{Mode::anyAngle};
    o.out = {outW, outH};
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found, mask1, mask2);
}

int32_t KSSC_WTRectification_diagonal_UsingTable(const Image* src1, const Image* src2, const float* record,
                                                 int32_t outW, int32_t outH, Image* dst1, Image* dst2,
                                                 _tagRecParameters* found, uint8_t* mask1, uint8_t* mask2,
                                                 bool complete, const float* table1, const float* table2) {
    RectifyOptions o{Mode::anyAngle};
    o.out = {outW, outH};
    o.useTables(complete, table1, table2);
    return drawPair({{src1, src2}, {dst1, dst2}}, record, o, Sampling::box, found, mask1, mask2);
}

void WarpLocalRectImage(const Image* src, const tag_TovMatf* mapx, const tag_TovMatf* mapy, Image* dst) {
    if (!present(src, dst) || !mapx || !mapy || mapx->cols != mapy->cols || mapx->rows != mapy->rows) return;
    const auto plane = [](const tag_TovMatf& m) {
        return tov::Plane<float>{m.data, m.cols, m.rows, m.cols * ptrdiff_t{sizeof(float)}};
    };
    // A format that can't be drawn leaves `dst` alone.
    static_cast<void>(
        findRectifyIMGMultiThread(nullptr, *src, {plane(*mapx), plane(*mapy), {}}, *dst, Sampling::box));
}

int32_t KSSC_RotateImage(const Image* src, const float* record, const float* degrees, Image* dst) {
    if (!present(src, dst) || !record || !degrees) return TOV_INVALID;
    tov::CameraPair pair(record);
    pair.centreOn(pair.calibrated[0], sizeOf(*src));
    const tov::CameraModel& c = pair.camera[1];
    const tov::CameraModel ideal{c.fx, c.fy, c.cx, c.cy};
    const tov::Mat3 projection{{c.fx, 0, c.cx, 0, c.fy, c.cy, 0, 0, 1}};
    const tov::Mat3 turn = tov::rotationFromAngles({degrees[0], degrees[1], degrees[2]});
    const MapBuffer map(sizeOf(*dst));
    if (!map) return TOV_NO_MEMORY;
    const tov::OwnPool pool;
    mapByPolynomial(pool, {inverse(projection * turn), ideal, sizeOf(*src)}, map.planes());
    return code(findRectifyIMGMultiThread(pool, *src, map.planes(), *dst, Sampling::box));
}

int32_t tovRemapBack_Gray(const Image* src, Image* dst, const float* columns, const float* rows) {
    if (!present(src, dst) || !columns || !rows) return TOV_INVALID;
    if (src->format != TOV_GRAY8 || dst->format != TOV_GRAY8) return TOV_UNSUPPORTED;
    const auto places = [&](const float* p) {
        return tov::Plane<const float>{p, src->width, src->height, src->width * ptrdiff_t{sizeof(float)}};
    };
    return code(scatterPlane(tov::lumaPlane(*src), places(columns), places(rows), tov::lumaPlane(*dst)));
}

int32_t KSSC_WTiRectTele(const Image* src, Image* dst, const _tagRecParameters* found) {
    return drawBack(src, dst, {}, found);
}

int32_t KSSC_WTiRectTele_UsingTable(const Image* src, const float* table, bool complete, Image* dst,
                                    const _tagRecParameters* found) {
    RectifyOptions o;
    o.useTables(complete, table, table);
    return drawBack(src, dst, o, found);
}

int32_t KSSC_WTiRectTele_WTUsingTableUndistortFirst(const Image* src, Image* dst, const float* table,
                                                    const _tagRecParameters* found) {
    RectifyOptions o;
    o.correctByTables(table, table);
    return drawBack(src, dst, o, found);
}

int32_t KSSC_WTiRectTele_WTUsingMap(const Image*, Image*, const void*, const void*, const void*,
                                    const _tagRecParameters*) {
    return TOV_UNSUPPORTED;
}
