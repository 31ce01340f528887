/*
 * Checks the calibration of camera pairs on its way from a maker's data into a container and out
 * again as records of 24 numbers. Helpers build containers from a simulated phone or from 32 plain
 * doubles, and the tests decode them in both camera orders, flipped, damaged or written with the
 * other byte order. Status 0 stands for success and 2 for refused input. Random blobs then go
 * through the decoders, which must neither change their input nor report success with numbers that
 * are not finite.
 */
#include "tovalin/calibration.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>
#include <random>
#include <vector>

#include "calib/container.h"
#include "calib/rotation.h"
#include "support/scene/scene.h"

namespace tov {
namespace {

using Bytes = std::vector<uint8_t>;

// With mainFirst false, the encoder puts the other camera first, which exchanges the halves of the
// record and inverts the pose.
Bytes moduleContainer(bool mainFirst = true) {
    const Bytes module = scene::moduleCalibration(scene::phoneRig());
    Bytes out(kContainerSize);
    EXPECT_EQ(TOV_GEOMKIT_Encode4QZ(module.data(), 512, mainFirst, out.data(), kContainerSize), 0);
    return out;
}

/// The transpose of Rx(a) Ry(b) Rz(c).
Mat3 turnOf(const scene::Rig& rig) {
    // The angles of the rig are in degrees, the rotation vectors in radians.
    const Vec3 a = scaled(rig.angles, std::numbers::pi / 180);
    return transposed(rotationFromVector({a[0], 0, 0}) * rotationFromVector({0, a[1], 0}) *
                      rotationFromVector({0, 0, a[2]}));
}

TEST(Calibration, ModuleDataComesBack) {
    const scene::Rig rig = scene::phoneRig();
    for (const bool mainFirst : {true, false}) {
        CalibRecordD24 d{};
        CalibRecordF24 f{};
        const Bytes container = moduleContainer(mainFirst);
        ASSERT_EQ(TOV_GEOMKIT_DecodeD(container.data(), kContainerSize, &d), 0);
        ASSERT_EQ(TOV_GEOMKIT_DecodeF(container.data(), kContainerSize, &f), 0);
        // The first camera has its focal lengths and centre at 16 to 19 and its distortion from 6,
        // the second at 20 to 23 and from 11. The pose comes before both: rotation vector at 0 to
        // 2, translation at 3 to 5.
        EXPECT_NEAR(d.v[mainFirst ? 16 : 20], rig.main.focal, 1e-3);
        EXPECT_NEAR(d.v[mainFirst ? 18 : 22], rig.main.cx, 1e-6);
        EXPECT_EQ(d.v[8], 400000);
        EXPECT_NEAR(d.v[3], mainFirst ? -20 : 20, 1e-5);
        EXPECT_NEAR(d.v[mainFirst ? 6 : 11], rig.main.k1, 1e-6);
        // Compared as matrices. With the cameras exchanged the rotation is the inverse, which for
        // a rotation is the transpose, and the tolerance is wider.
        const Mat3 turn = rotationFromVector({d.v[0], d.v[1], d.v[2]}), expected = turnOf(rig);
        for (int i = 0; i < 9; ++i)
            EXPECT_NEAR(turn.m[i], (mainFirst ? expected : transposed(expected)).m[i],
                        mainFirst ? 1e-7 : 1e-3);
        for (int i = 0; i < 24; ++i) EXPECT_FLOAT_EQ(f.v[i], static_cast<float>(d.v[i])) << i;

        CalibRecordD24 swapped{}, flipped{};
        ASSERT_EQ(TOV_GEOMKIT_DecodeD_sc(container.data(), kContainerSize, &swapped), 0);
        // Exchanging while decoding moves the second camera to the front and negates the pose.
        EXPECT_EQ(swapped.v[16], d.v[20]);
        EXPECT_EQ(swapped.v[3], -d.v[3]);
        EXPECT_NEAR(swapped.v[0], -d.v[0], 1e-4);
        ASSERT_EQ(TOV_GEOMKIT_DecodeDWithFlip(container.data(), kContainerSize, 1, &flipped), 0);
        // Mirroring moves the centre to the other side of an image 4000 wide, but leaves this part
        // of the rotation as it is.
        EXPECT_EQ(flipped.v[18], 4000 - d.v[18]);
        EXPECT_EQ(flipped.v[2], d.v[2]);
    }
}

TEST(Calibration, ContainersAreCheckedToTheLastByte) {
    const Bytes good = moduleContainer();
    ASSERT_TRUE(CalibContainer(good.data()).valid());
    const Bytes before = good;
    // The payload, its directory entry, the count and the trailer are covered; filler is free.
    for (size_t i = 0; i < good.size(); ++i) {
        // Containers are stored back to front: logical byte 0 is the last one in memory.
        const size_t logical = kContainerSize - 1 - i;
        // The payload is 32 doubles, thus logical bytes 0 to 255. Its directory entry is at 2024
        // to 2031, and the bytes from 2038 on close the container.
        if ((logical >= 256 && logical < 2024) || (logical >= 2032 && logical < 2038)) continue;
        Bytes bad = good;
        bad[i] ^= 0x40;
        EXPECT_FALSE(CalibContainer(bad.data()).valid()) << "byte " << logical;
    }
    // The check must not write to the caller's bytes.
    EXPECT_EQ(good, before);

    // The largest payload for a single segment, since its directory entry starts at 2024. One byte
    // more must be refused, and so must an empty segment or none at all.
    const Bytes payload(2024);
    const Segment fits{kSameView, payload}, empty{kSameView, {}};
    uint8_t out[kContainerSize];
    EXPECT_EQ(composeContainer({&fits, 1}, out), Status::ok);
    const Bytes larger(2025);
    const Segment over{kSameView, larger};
    EXPECT_EQ(composeContainer({&over, 1}, out), kSegmentsDontFit);
    EXPECT_EQ(composeContainer({&empty, 1}, out), Status::invalid);
    EXPECT_EQ(composeContainer({}, out), Status::invalid);
}

/// A pair as its 32 doubles: two different cameras without a word on their kind.
std::vector<double> plainPair() {
    // Ten numbers for each camera: focal lengths, centre, then the distortion, with the image size
    // in the last two.
    std::vector<double> v = {3000, 3001, 1990.5, 1500, 0, 0.1, 0.2, 0.3, 400000, 300000,
                             1500, 1501, 1000,   750,  0, 0.4, 0.5, 0.6, 200000, 150000};
    // From 20 on: the rotation vector, three angles left at zero, the translation, and three more,
    // of which number 30 tells the kind.
    v.insert(v.end(), {0.01, 0.02, 0.03, 0, 0, 0, -20, 1, 2, 0, 0, 0});
    return v;
}

Bytes pairContainer(uint32_t type, const std::vector<double>& values) {
    Bytes out(kContainerSize);
    EXPECT_EQ(TovCalibDataCompose(type, values.data(), 256, out.data()), 0);
    return out;
}

TEST(Calibration, PairsOfEveryOrigin) {
    std::vector<double> v = plainPair();
    CalibRecordD24 d{}, swapped{};
    // These two types name the kind themselves, so the zero at 30 does no harm.
    for (const uint32_t type : {kSameView, kWideTele}) {
        ASSERT_EQ(TOV_GEOMKIT_DecodeD(pairContainer(type, v).data(), kContainerSize, &d), 0);
        EXPECT_EQ(d.v[16], 3000);
    }
    // Any pair has to say itself which kind it is.
    EXPECT_EQ(TOV_GEOMKIT_DecodeD(pairContainer(kPair, v).data(), kContainerSize, &d), 2);
    // The mark stays set for the rest of this test.
    v[30] = 1;
    EXPECT_EQ(TOV_GEOMKIT_DecodeD(pairContainer(kPair, v).data(), kContainerSize, &d), 0);

    // Without angles, the rotation of exchanged cameras comes from the vector.
    ASSERT_EQ(TOV_GEOMKIT_DecodeD_sc(pairContainer(kSameView, v).data(), kContainerSize, &swapped), 0);
    // The translation is only negated, not turned as well.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(swapped.v[i], -d.v[i]);
    EXPECT_EQ(swapped.v[16], 1500);
    EXPECT_EQ(swapped.v[20], 3000);

    // Written by a big-endian device.
    std::vector<double> turned = v;
    // Reverses the bytes of each double, as the other byte order would store them.
    TovCalibUtils_ReverseDoubleEndianess(turned.data(), 32);
    Bytes big = pairContainer(kSameView, turned);
    // Logical byte 2037 tells the byte order. No checksum covers it, so it can be set after
    // composing.
    big[kContainerSize - 1 - 2037] = 1;
    CalibRecordD24 same{};
    ASSERT_EQ(TOV_GEOMKIT_DecodeD(big.data(), kContainerSize, &same), 0);
    EXPECT_EQ(std::memcmp(&same, &d, sizeof d), 0);

    // With a damaged directory the pair is still read from the start.
    Bytes damaged = pairContainer(kSameView, v);
    // Logical byte 2030 belongs to the directory entry, so this container no longer passes its
    // check.
    damaged[kContainerSize - 1 - 2030] ^= 1;
    ASSERT_EQ(TOV_GEOMKIT_DecodeD(damaged.data(), kContainerSize, &same), 0);
    EXPECT_EQ(std::memcmp(&same, &d, sizeof d), 0);

    // A focal length of 9.9 is too small; the others are not finite, the last of them in the
    // translation.
    for (const auto& [at, value] :
         {std::pair{0, 9.9}, {1, std::nan("")}, {15, HUGE_VAL}, {27, std::nan("")}}) {
        std::vector<double> bad = v;
        bad[at] = value;
        const Bytes stored = pairContainer(kSameView, bad);
        EXPECT_EQ(TOV_GEOMKIT_DecodeD(stored.data(), kContainerSize, &d), 2) << at;
        // A refusal does not clear the record.
        EXPECT_EQ(d.v[20], 1500);
    }
}

TEST(Calibration, TablesOfADepthRecord) {
    double record[64], first[10], second[10];
    // Each number equals its index, so the tables show where they were taken from: ten from 18 and
    // ten from 46.
    std::iota(record, record + 64, 0.0);
    ASSERT_EQ(TOV_GEOMKIT_GetDistortionTable(record, first, second), 0);
    EXPECT_EQ(first[0], 18);
    EXPECT_EQ(first[9], 27);
    EXPECT_EQ(second[0], 46);
    EXPECT_EQ(second[9], 55);
    EXPECT_EQ(TOV_GEOMKIT_GetDistortionTable(record, first, nullptr), 2);
}

TEST(Calibration, RawFloats) {
    const std::vector<double> v = plainPair();
    // 1028 floats are 4112 bytes, the largest size read below. The pair starts at the second
    // float.
    std::vector<float> raw(1028);
    std::copy(v.begin(), v.end(), raw.begin() + 1);
    CalibRecordF24 a{}, b{};
    ASSERT_EQ(TOV_GEOMKIT_DecodeF(raw.data() + 1, 388, &a), 0);
    EXPECT_EQ(a.v[3], -20);
    EXPECT_EQ(a.v[13], 200000);
    for (const int32_t size : {200, 512, 4112}) {
        // For 4112 bytes the decoder gets the whole vector and has to skip the leading float
        // itself; for the smaller sizes the pointer already stands on the pair.
        ASSERT_EQ(TOV_GEOMKIT_DecodeF(raw.data() + (size != 4112), size, &b), 0);
        EXPECT_EQ(std::memcmp(&a, &b, sizeof a), 0) << size;
    }
    // Number 10 of the pair, the first focal length of the second camera.
    raw[11] = 5;
    EXPECT_EQ(TOV_GEOMKIT_DecodeF(raw.data() + 1, 200, &b), 2);
    // The record is filled in although the status is 2, so callers must look at the status before
    // they use it.
    EXPECT_EQ(b.v[20], 5);
}

void decodeEverything(const Bytes& blob) {
    const auto size = static_cast<int32_t>(blob.size());
    CalibRecordF24 f{};
    CalibRecordD24 d{};
    float floats[59];
    uint32_t count;
    // A decoder may refuse a blob, but once it returns 0 all 24 numbers have to be finite.
    const auto finite = [](const auto& r) {
        return std::all_of(r.v, r.v + 24, [](auto x) { return std::isfinite(x); });
    };
    EXPECT_TRUE(TOV_GEOMKIT_DecodeF(blob.data(), size, &f) || finite(f));
    EXPECT_TRUE(TOV_GEOMKIT_DecodeF_sc(blob.data(), size, &f) || finite(f));
    EXPECT_TRUE(TOV_GEOMKIT_DecodeDWithFlip(blob.data(), size, 1, &d) || finite(d));
    EXPECT_TRUE(TOV_GEOMKIT_DecodeD_scWithFlip(blob.data(), size, 1, &d) || finite(d));
    // These results are not looked at; the calls only have to stay within the blob and their
    // outputs.
    TOV_GEOMKIT_DecodeForMTK(blob.data(), size, floats);
    TOV_GEOMKIT_DecodeForMTK59(blob.data(), size, floats);
    TOV_GEOMKIT_Decode_RGBD_TOF(blob.data(), size, floats, &count);
    TOV_GEOMKIT_Decode_RGBD_TOF_ZQ(blob.data(), size, floats, &count);
    TOV_GEOMKIT_DecodeF_RGBD_V2_ZQ(blob.data(), size, floats, &count);
    // Several of the calls below are not told the size and read a whole container, so smaller
    // blobs must stop here.
    if (size != kContainerSize) return;
    _tagCALIBRATIONDATA all;
    double raw[82];
    TOV_GEOMKIT_DecodeF_RGBD(blob.data(), &all);
    TOV_GEOMKIT_DecodeD_RGBD(blob.data(), &d);
    TOV_GEOMKIT_DecodeF_RGBD_V2_F30(blob.data(), size, &all);
    TOV_GEOMKIT_Decode_V3(blob.data(), 0, 3, raw);
    TOV_GEOMKIT_Decode_EX(blob.data(), 0, raw, 8, 1);
    TOV_GEOMKIT_Decode_sc(blob.data(), size, raw, 64);
}

TEST(Calibration, AnyContentIsSafe) {
    // A fixed seed, so that a failure comes back in the next run.
    std::mt19937 random(3);
    const Bytes good = moduleContainer();
    for (int round = 0; round < 400; ++round) {
        for (const int32_t size : {0, 1, 199, 200, 316, 388, 389, 512, 2047, 2048, 4112}) {
            Bytes blob(static_cast<size_t>(size));  // exactly as large as said
            for (uint8_t& b : blob) b = static_cast<uint8_t>(random());
            // Pure noise hardly ever passes a checksum. Every other round therefore starts from a
            // good container and damages up to five bytes.
            if (size == kContainerSize && round % 2) {
                blob = good;
                for (int i = 0; i < 5; ++i) blob[random() % 2048] = static_cast<uint8_t>(random());
            }
            const Bytes before = blob;
            decodeEverything(blob);
            ASSERT_EQ(blob, before);
        }
        // Wild numbers behind a right checksum.
        std::vector<double> wild(32);
        for (double& x : wild) {
            // Any bit pattern can occur, including infinities and NaN.
            const uint64_t bits = uint64_t{random()} << 32 | random();
            std::memcpy(&x, &bits, sizeof x);
        }
        decodeEverything(pairContainer(round % 2 ? kSameView : kWideTele, wild));
    }
    CalibRecordF24 f;
    // Each size is one beside an accepted one: 200, 388, 512 and 2048.
    for (const int32_t size : {199, 389, 513, 2047}) EXPECT_EQ(TOV_GEOMKIT_DecodeF(good.data(), size, &f), 2);
}

TEST(Calibration, EveryMakersLayoutEncodes) {
    const struct {
        uint32_t layout;
        // Sizes are exact, not minimums: layout 4 takes 1675 and 2450 bytes, but 2449 are refused.
        int32_t size;
    } cases[] = {{0, 512},  {1, 528},  {2, 512},  {3, 512},  {4, 1675}, {4, 2450}, {4, 3102},
                 {4, 3690}, {4, 3946}, {4, 4257}, {4, 7988}, {5, 2300}, {6, 512}};
    for (const auto& c : cases) {
        Bytes input(static_cast<size_t>(c.size)), out(kContainerSize);
        // Fills whole doubles only; with 1675 bytes the last three stay zero. The values rise from
        // 100, so none is zero or negative.
        for (size_t i = 0; i + 8 <= input.size(); i += 8) {
            const double value = 100.0 + static_cast<double>(i);
            std::memcpy(&input[i], &value, 8);
        }
        EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(c.layout, input.data(), c.size, out.data(), kContainerSize), 0)
            << c.layout << ", " << c.size;
        EXPECT_TRUE(CalibContainer(out.data()).valid());
        // Layout 5 is stored as three segments, the others as one.
        EXPECT_EQ(CalibContainer(out.data()).count(), c.layout == 5 ? 3 : 1);
        EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(c.layout, input.data(), c.size - 1, out.data(), kContainerSize), 2);
        EXPECT_EQ(TOV_GEOMKIT_Encode4OEM(c.layout, input.data(), c.size, out.data(), 2047), 2);
    }
    // Lengths on the sensor: 4.2 mm at 0.0014 mm a pixel.
    std::vector<double> d(64);
    // 5.6 mm over 4000 pixels is 0.0014 mm each. The focal length is then 4.2 / 0.0014 = 3000
    // pixels, and the centre, given as an offset from the middle, 2000 + 1 = 2001.
    d[0] = d[1] = 4.2, d[14] = 5.6, d[15] = 4000, d[16] = 3000, d[2] = 0.0014, d[42] = 5.6, d[43] = 4000;
    Bytes out(kContainerSize);
    double record[32];
    ASSERT_EQ(TOV_GEOMKIT_Encode4OEM_Tesk(d.data(), 512, out.data(), kContainerSize), 0);
    ASSERT_EQ(TOV_GEOMKIT_Decode(out.data(), kContainerSize, record, 32), 0);
    EXPECT_NEAR(record[0], 3000, 1e-6);
    EXPECT_NEAR(record[2], 2001, 1e-6);
    // Turned by a quarter.
    d = std::vector<double>(64);
    d[0] = 3000, d[1] = 3100, d[2] = 1990, d[3] = 1500, d[15] = 4000, d[16] = 3000;
    ASSERT_EQ(TOV_GEOMKIT_Encode4OEM_Quarro(d.data(), 512, out.data(), kContainerSize), 0);
    ASSERT_EQ(TOV_GEOMKIT_Decode(out.data(), kContainerSize, record, 32), 0);
    // The axes change places: the focal lengths are exchanged, the old row 1500 becomes the
    // column, and the new row is 4000 - 1990 = 2010. The width is now 3000, stored a hundredfold.
    EXPECT_EQ(record[0], 3100);
    EXPECT_EQ(record[2], 1500);
    EXPECT_EQ(record[3], 2010);
    EXPECT_EQ(record[8], 300000);
}

TEST(Calibration, ShortSegmentsLeaveNothingOfTheLastOne) {
    // The sevens stand for an earlier result. A pair fills 32 numbers, and the other 32 must be
    // cleared.
    std::vector<double> read(64, 7.0);
    ASSERT_EQ(TOV_GEOMKIT_Decode_RGBD(pairContainer(kPair, plainPair()).data(), read.data()), 0);
    EXPECT_EQ(read[0], 3000);
    EXPECT_EQ(std::count(read.begin() + 32, read.end(), 0.0), 32);
}

TEST(Calibration, DepthCameraModulesHaveMoreCoefficients) {
    for (const int count : {32, 38, 40}) {
        std::vector<double> values(static_cast<size_t>(count));
        // A value is 100 plus its index, so the record shows where each number came from: 120 is
        // number 20.
        for (int i = 0; i < count; ++i) values[static_cast<size_t>(i)] = 100 + i;
        // The segment only refers to the values, which have to live until the container is
        // composed.
        const Segment s{kPair, {reinterpret_cast<const uint8_t*>(values.data()), values.size() * 8}};
        uint8_t out[kContainerSize];
        ASSERT_EQ(composeContainer({&s, 1}, out), Status::ok);
        _tagCALIBRATIONDATA d;
        // No field starts at zero, so the zeros expected for 32 numbers must really be written.
        std::memset(&d, 0xFF, sizeof d);
        ASSERT_EQ(TOV_GEOMKIT_DecodeF_RGBD(out, &d), 0);
        EXPECT_EQ(d.v[0], 120);
        EXPECT_EQ(d.v[10], 107);
        EXPECT_EQ(d.v[29], 113);
        // The extra coefficients start at 32 when there are 38 numbers, but at 33 when there are
        // 40.
        EXPECT_EQ(d.v[11], count == 32 ? 0 : count == 38 ? 132 : 133);
        EXPECT_EQ(d.v[21], count == 32 ? 0 : count == 38 ? 137 : 138);
    }
}

}  // namespace
}  // namespace tov
