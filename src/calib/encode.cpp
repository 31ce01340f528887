// The encoders of tovalin/calibration.h: one function for each maker's layout, most of them a list of where
// the maker keeps what.
#include <algorithm>
#include <array>
#include <cstring>
#include <numbers>

#include "base/numeric.h"
#include "calib/answer.h"
#include "calib/container.h"
#include "calib/encode.h"
#include "calib/pair_record.h"
#include "calib/rotation.h"
#include "tovalin/calibration.h"

namespace {

using tov::PairRecord;
using tov::scaled;
using tov::Status;
using tov::Vec3;

/// Unaligned numbers of a maker's block.
class Block {
  public:
    explicit Block(const void* data) : data_(static_cast<const uint8_t*>(data)) {}

    template <class T>
    T at(int offset) const {
        T value;
        std::memcpy(&value, data_ + offset, sizeof value);
        return value;
    }
    double real(int offset) const { return at<float>(offset); }
    double whole(int offset) const { return at<int32_t>(offset); }
    Vec3 vector(int offset) const { return {real(offset), real(offset + 4), real(offset + 8)}; }

  private:
    const uint8_t* data_;
};

Vec3 degrees(const Vec3& radians) {
    const auto of = [](double x) { return x / std::numbers::pi * 180; };
    return {of(radians[0]), of(radians[1]), of(radians[2])};
}

template <size_t N>
Status compose(uint16_t type, const std::array<double, N>& values, void* out) {
    const tov::Segment segment{type, {reinterpret_cast<const uint8_t*>(values.data()), sizeof values}};
    return tov::composeContainer({&segment, 1}, static_cast<uint8_t*>(out));
}

void setTranslation(PairRecord& r, const Vec3& t) { std::copy(t.begin(), t.end(), r.v.begin() + 26); }

/// 64 doubles, camera 2 at 28: what the double layouts have in common.
struct DoubleLayout {
    std::array<double, 64> d;

    explicit DoubleLayout(const void* input) { std::memcpy(d.data(), input, sizeof d); }
    Vec3 angles() const { return {d[56], d[57], d[58]}; }
    Vec3 translation() const { return {d[59], d[60], d[61]}; }

    PairRecord record() const {
        PairRecord r;
        for (size_t camera = 0; camera < 2; ++camera) {
            const double* const from = &d[28 * camera];
            double* const to = &r.v[10 * camera];
            std::copy_n(from, 8, to);
            to[8] = from[8] + from[15] * 100;
            to[9] = from[9] + from[16] * 100;
        }
        r.setAngles(angles());
        setTranslation(r, translation());
        return r;
    }
};

Status encodeDouble(const void* input, void* out) {
    PairRecord r = DoubleLayout(input).record();
    r.setRotationVector(scaled(tov::angleToVector(r.angles()), -1));
    return compose(tov::kSameView, r.v, out);
}

/// The same with both cameras turned by a quarter.
Status encodeQuarro(const void* input, void* out) {
    PairRecord r = DoubleLayout(input).record();
    Vec3 v;  // here the angles are those of Rz(a) Ry(b) Rx(c)
    KSSC_Angle2Rad_Convert2(r[23], r[24], r[25], v.data());
    for (const size_t camera : {0, 10}) {
        const double width = DoubleLayout(input).d[camera == 0 ? 15 : 43];
        std::swap(r[camera], r[camera + 1]);
        const double cx = r[camera + 2];
        r[camera + 2] = r[camera + 3];
        r[camera + 3] = width - cx;
        std::swap(r[camera + 8], r[camera + 9]);
    }
    const auto turned = [](const Vec3& x) { return Vec3{x[1], -x[0], x[2]}; };
    r.setRotationVector(turned(v));
    r.setAngles(turned(r.angles()));
    setTranslation(r, turned({r[26], r[27], r[28]}));
    return compose(tov::kSameView, r.v, out);
}

/// Where a packed layout keeps its cameras, and with which signs its rotation and translation count.
struct PackedLayout {
    int32_t size;
    int first, second, rotation;
    int vectorSign, angleSign, translationSign;
};
constexpr PackedLayout kPelar[] = {
    {1675, 1580, 63, 1647, -1, 1, -1}, {2450, 1580, 63, 2422, 1, -1, 1}, {3102, 63, 1580, 3074, 1, -1, 1},
    {3690, 63, 1580, 3662, 1, 1, -1},  {3946, 63, 1580, 3918, 1, -1, 1}, {4257, 33, 2135, 4216, 1, -1, 1},
    {7988, 26, 4230, 7861, 1, -1, 1},
};

/// The maker's own 512-byte block as 48 doubles, in a segment of 64.
std::array<double, 64> _getParams_Tov512B(const Block& in) {
    std::array<double, 64> o{};
    o[0] = 55;
    const struct {
        size_t to;
        int from, count;
    } runs[] = {{1, 4, 2},    {3, 76, 8},  {11, 116, 10}, {21, 164, 2}, {32, 184, 8},
                {40, 220, 2}, {42, 28, 2}, {44, 216, 1},  {45, 72, 1},  {46, 52, 2}};
    for (const auto& run : runs) {
        for (int i = 0; i < run.count; ++i) o[run.to + static_cast<size_t>(i)] = in.real(run.from + 4 * i);
    }
    const tov::Mat3 rotation = tov::rotationFromVector(in.vector(172));
    std::copy(rotation.m.begin(), rotation.m.end(), o.begin() + 23);
    return o;
}

Status encodeVardane(const void* input, void* out) {
    std::array<std::array<double, 64>, 3> blocks;
    std::array<tov::Segment, 3> segments;
    for (size_t i = 0; i < 3; ++i) {
        blocks[i] = _getParams_Tov512B(Block(static_cast<const uint8_t*>(input) + 740 + 520 * i));
        segments[i] = {tov::kMakers, {reinterpret_cast<const uint8_t*>(blocks[i].data()), sizeof blocks[i]}};
    }
    return tov::composeContainer(segments, static_cast<uint8_t*>(out));
}

/// Checks what every encoder asks for; `expected` 0 leaves the size to the layout.
bool accepted(const void* input, int32_t size, int32_t expected, const void* out, int32_t outSize) {
    return input && out && outSize == tov::kContainerSize && (expected == 0 || size == expected);
}

}  // namespace

/// Lengths in millimetres on the sensor, from its middle.
Status tov::encodeTesk(const void* input, void* out) {
    const DoubleLayout in(input);
    PairRecord r = in.record();
    for (size_t camera = 0; camera < 2; ++camera) {
        const double* const from = &in.d[28 * camera];
        double* const to = &r.v[10 * camera];
        const double pitch = from[14] / tov::truncSat<int>(from[15]);
        for (int i = 0; i < 4; ++i) to[i] = from[i] / pitch;
        to[2] += from[15] * 0.5;
        to[3] += from[16] * 0.5;
    }
    r.setAngles({in.d[56], in.d[57], -in.d[58]});
    r.setRotationVector(tov::angleToVector(r.angles()));
    setTranslation(r, scaled(in.translation(), -1));
    return compose(tov::kSameView, r.v, out);
}

Status tov::encodePelar(const void* input, int32_t size, void* out) {
    const auto* const l = std::find_if(std::begin(kPelar), std::end(kPelar),
                                       [&](const PackedLayout& x) { return x.size == size; });
    if (l == std::end(kPelar)) return Status::invalid;
    const Block in(input);
    PairRecord r;
    for (const auto& [from, to] : {std::pair{l->first, size_t{0}}, {l->second, size_t{10}}}) {
        constexpr size_t places[] = {0, 1, 2, 3, 5, 6, 7};  // there is no skew
        for (int i = 0; i < 7; ++i) r[to + places[i]] = in.real(from + 4 * i);
        r[to + 8] = in.whole(from - 4) * 100 + in.real(from + 32);
        r[to + 9] = in.whole(from - 8) * 100 + in.real(from + 36);
        if (size == 7988) {  // this maker packs in single precision
            r[to + 8] = tov::narrow(r[to + 8]);
            r[to + 9] = tov::narrow(r[to + 9]);
        }
    }
    const Vec3 rotation = in.vector(l->rotation);
    r.setRotationVector(scaled(rotation, l->vectorSign));
    r.setAngles(scaled(degrees(rotation), l->angleSign));
    setTranslation(r, scaled(in.vector(l->rotation + 12), l->translationSign));
    return compose(tov::kSameView, r.v, out);
}

Status tov::encodeQz(const void* input, bool mainFirst, void* out) {
    const Block in(input);
    struct Camera {
        int focal, centre, size, distortion;
    };
    constexpr Camera kA{12, 16, 184, 216}, kB{40, 44, 188, 228};
    PairRecord r;
    for (const auto& [camera, to] :
         {std::pair{mainFirst ? kA : kB, size_t{0}}, {mainFirst ? kB : kA, size_t{10}}}) {
        r[to] = r[to + 1] = in.real(camera.focal);
        r[to + 2] = in.at<int16_t>(camera.centre);
        r[to + 3] = in.at<int16_t>(camera.centre + 2);
        for (int i = 0; i < 3; ++i) r[to + 5 + static_cast<size_t>(i)] = in.real(camera.distortion + 4 * i);
        r[to + 8] = 100.0 * in.at<int16_t>(camera.size + 2);
        r[to + 9] = 100.0 * in.at<int16_t>(camera.size);
    }
    const double sign = mainFirst ? 1 : -1;
    const Vec3 angles = degrees(scaled(in.vector(160), sign));
    r.setAngles({tov::narrow(angles[0]), tov::narrow(angles[1]), tov::narrow(angles[2])});
    r.setRotationVector(tov::angleToVector(r.angles()));
    setTranslation(r, scaled(in.vector(172), sign));
    r[31] = mainFirst ? 1 : 0;
    std::transform(r.v.begin(), r.v.end(), r.v.begin(),
                   tov::narrow);  // modules are written in single precision
    return compose(tov::kWideTele, r.v, out);
}

int32_t TOV_GEOMKIT_Encode4QZ(const void* input, int32_t size, int32_t mainFirst, void* out,
                              int32_t outSize) {
    return accepted(input, size, 512, out, outSize) ? tov::answer(tov::encodeQz(input, mainFirst != 0, out))
                                                    : tov::refuseArgument();
}

int32_t TOV_GEOMKIT_Encode4Norvik(const void* input, int32_t size, void* out, int32_t outSize) {
    if (!accepted(input, size, 528, out, outSize)) return tov::refuseArgument();
    std::array<double, 66> d;
    std::memcpy(d.data(), input, sizeof d);
    PairRecord r;
    for (size_t camera = 0; camera < 2; ++camera) {
        const double* const from = &d[1 + 28 * camera];
        double* const to = &r.v[10 * camera];
        std::copy_n(from, 8, to);
        to[8] = from[15] * 100 + from[8];
        to[9] = from[16] * 100 + from[9];
    }
    r.setRotationVector({d[57], d[58], d[59]});
    setTranslation(r, {d[60], d[61], d[62]});
    return tov::answer(compose(tov::kSameView, r.v, out));
}

int32_t TOV_GEOMKIT_Encode4OEM_Quarro(const void* input, int32_t size, void* out, int32_t outSize) {
    return accepted(input, size, 512, out, outSize) ? tov::answer(encodeQuarro(input, out))
                                                    : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Tesk(const void* input, int32_t size, void* out, int32_t outSize) {
    return accepted(input, size, 512, out, outSize) ? tov::answer(tov::encodeTesk(input, out))
                                                    : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar(const void* input, int32_t size, void* out, int32_t outSize) {
    return accepted(input, size, 0, out, outSize) ? tov::answer(tov::encodePelar(input, size, out))
                                                  : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar_1675(const void* input, int32_t size, void* out, int32_t outSize) {
    return size == 1675 ? TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar_2450(const void* input, int32_t size, void* out, int32_t outSize) {
    return size == 2450 ? TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar_3102(const void* input, int32_t size, void* out, int32_t outSize) {
    return size == 3102 ? TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar_3690(const void* input, int32_t size, void* out, int32_t outSize) {
    return size == 3690 ? TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar_3946(const void* input, int32_t size, void* out, int32_t outSize) {
    return size == 3946 ? TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Pelar_4257(const void* input, int32_t size, void* out, int32_t outSize) {
    return size == 4257 ? TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize) : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Vardane(const void* input, int32_t size, void* out, int32_t outSize) {
    return accepted(input, size, 2300, out, outSize) ? tov::answer(encodeVardane(input, out))
                                                     : tov::refuseArgument();
}
int32_t TOV_GEOMKIT_Encode4OEM_Tovalin(const void* input, int32_t size, void* out, int32_t outSize) {
    if (!accepted(input, size, 512, out, outSize)) return tov::refuseArgument();
    return tov::answer(compose(tov::kMakers, _getParams_Tov512B(Block(input)), out));
}

int32_t TOV_GEOMKIT_Encode4OEM(uint32_t layout, const void* input, int32_t size, void* out, int32_t outSize) {
    switch (layout) {
        case 0:
            return accepted(input, size, 512, out, outSize) ? tov::answer(encodeDouble(input, out))
                                                            : tov::refuseArgument();
        case 1:
            return TOV_GEOMKIT_Encode4Norvik(input, size, out, outSize);
        case 2:
            return TOV_GEOMKIT_Encode4OEM_Quarro(input, size, out, outSize);
        case 3:
            return TOV_GEOMKIT_Encode4OEM_Tesk(input, size, out, outSize);
        case 4:
            return TOV_GEOMKIT_Encode4OEM_Pelar(input, size, out, outSize);
        case 5:
            return TOV_GEOMKIT_Encode4OEM_Vardane(input, size, out, outSize);
        case 6:
            return TOV_GEOMKIT_Encode4OEM_Tovalin(input, size, out, outSize);
        default:
            return tov::refuseArgument();
    }
}

int32_t TOV_GEOMKIT_Encode4OEM_64(uint32_t layout, const void* input, int32_t size, void* out,
                                  int32_t outSize) {
    if (layout != 4 || !accepted(input, size, 0, out, outSize)) return tov::refuseArgument();
    if (size != 3690) return tov::refuse(TOV_FAILED, "this layout has 3690 bytes");
    const Block in(input);
    std::array<double, 64> o{};
    o[0] = 55, o[1] = 1000, o[42] = 5000;
    for (const auto& [from, to] : {std::pair{1580, size_t{3}}, {63, size_t{13}}}) {
        constexpr size_t places[] = {0, 1, 2, 3, 5, 6, 7};
        for (int i = 0; i < 7; ++i) o[to + places[i]] = in.real(from + 4 * i);
        o[to + 8] = in.whole(from - 4);
        o[to + 9] = in.whole(from - 8);
    }
    const Vec3 rotation = in.vector(3662), angles = degrees(rotation),
               translation = scaled(in.vector(3674), -1);
    const tov::Mat3 matrix = tov::rotationFromVector(scaled(rotation, -1));
    std::copy(matrix.m.begin(), matrix.m.end(), o.begin() + 23);
    std::copy(angles.begin(), angles.end(), o.begin() + 32);
    std::copy(translation.begin(), translation.end(), o.begin() + 35);
    return tov::answer(compose(tov::kSameView, o, out));
}

int32_t TOV_GEOMKIT_Encode4OEM_64_Pelar(const void* input, int32_t size, void* out, int32_t outSize) {
    return TOV_GEOMKIT_Encode4OEM_64(4, input, size, out, outSize);
}
int32_t TOV_GEOMKIT_Encode4OEM_64_Pelar_3690(const void* input, int32_t size, void* out, int32_t outSize) {
    return TOV_GEOMKIT_Encode4OEM_64(4, input, size, out, outSize);
}
