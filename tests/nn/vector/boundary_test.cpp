/*
 * Runs the operators at the two ends of a net, which copy between a caller's buffer and a tensor.
 * The tests describe the buffer in the operator's fields, run the input operator and compare the
 * tensor, then feed a tensor to the output operator and compare the buffer. Float and byte tensors
 * with gaps are covered, pictures whose chroma is stored in several ways, and combinations that
 * one or both directions refuse. Buffers are filled with counting numbers, so that a misplaced
 * value tells where it came from.
 */
#include <numeric>

#include "judge.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;
using test::typeOf;

// The classes that run is asked for, one for each direction.
constexpr uint32_t kInput = 107, kOutput = 108;

// Describes the caller's buffer to either operator. Only its address is stored, so the buffer has
// to live until the net has run. The alignments are 4, 8, 16 and 32, or 1 for none.
template <class Op>
void describe(Op& op, void* data, uint32_t type, uint32_t layout, bool aligned) {
    op.user_data = reinterpret_cast<uint64_t>(data);
    op.user_data_type = type;
    op.user_layout = layout;
    for (int i = 0; i < 4; ++i) op.align[i] = aligned ? 4 << i : 1;
}

/// Where element (n, c, y, x) of 2 x 3 x 3 x 5 lies in the caller's buffer for alignments of 4, 8 and 16.
struct Layout {
    uint32_t code;
    int item, channel, row, pixel;
};
// With planes, a row of 5 takes 8, three rows take 24, and three planes of 24 make 72, padded to
// 80. With channels last, a pixel of 3 takes 4, a row of 5 * 4 = 20 takes 24, and three rows are
// again padded from 72 to 80.
const Layout kLayouts[] = {{TOVN_LAYOUT_NCHW, 80, 24, 8, 1}, {TOVN_LAYOUT_NHWC, 80, 1, 24, 4}};
const Dims kSize{2, 3, 3, 5};

// Takes a tensor in from a buffer with gaps and out to another, checking each direction against
// positions computed from the steps.
template <class T>
void expectRoundTrip(const Layout& l) {
    // Two items of 80 make 160, few enough for each byte to have its own value.
    std::vector<T> user(160), back(160, T{77}), wanted = back, expected;
    for (size_t i = 0; i < user.size(); ++i) user[i] = static_cast<T>(i);
    // Goes through the elements in the tensor's own order, so expected becomes the packed tensor
    // and wanted the buffer with only the elements replaced.
    for (int n = 0; n < kSize.n; ++n)
        for (int c = 0; c < kSize.c; ++c)
            for (int y = 0; y < kSize.h; ++y)
                for (int x = 0; x < kSize.w; ++x) {
                    const auto i = static_cast<size_t>(n * l.item + c * l.channel + y * l.row + x * l.pixel);
                    expected.push_back(user[i]);
                    wanted[i] = user[i];
                }
    OneOperator<InputOp> in;
    describe(in.op, user.data(), typeOf<T>(), l.code, true);
    in.output<T>(kSize);
    ASSERT_EQ(in.run(kInput), NetStatus::ok);
    EXPECT_EQ(in.result<T>(), expected);

    OneOperator<OutputOp> out;
    describe(out.op, back.data(), typeOf<T>(), l.code, true);
    // Gets the computed tensor and not the one just read, so that the two directions are judged
    // apart.
    out.input(kSize, expected);
    ASSERT_EQ(out.run(kOutput), NetStatus::ok);
    EXPECT_EQ(back, wanted) << "gaps stay as they were";
}

TEST(VectorBoundary, CopiesFromAndToBuffersWithGaps) {
    for (const Layout& l : kLayouts) {
        expectRoundTrip<float>(l);
        expectRoundTrip<uint8_t>(l);
    }
}

TEST(VectorBoundary, ReadsBytesAsFloats) {
    std::vector<uint8_t> user{0, 10, 20, 255, 30, 40};
    OneOperator<InputOp> in;
    describe(in.op, user.data(), kU8, TOVN_LAYOUT_NHWC, false);
    in.output<float>({1, 3, 1, 2});
    ASSERT_EQ(in.run(kInput), NetStatus::ok);
    // The bytes are sorted from pixels into planes, and their values are not scaled: 255 stays
    // 255.
    EXPECT_THAT(in.result<float>(), testing::ElementsAre(0, 255, 10, 30, 20, 40));
}

// A picture in the caller's layout and the layout the tensor keeps it in. With chroma it has two
// channels, the second having room for 24 bytes even if fewer are used.
struct Picture {
    const char* name;
    uint32_t userLayout, blobLayout;
    int channels;
    /// The caller's bytes by row of the tensor, 6 wide and 4 high; -1 where the tensor has none.
    std::vector<std::vector<int>> rows;
};

// A row of n counting numbers from first on, with the rest of its six places marked as unused.
std::vector<int> run(int first, int n) {
    std::vector<int> v(6, -1);
    for (int i = 0; i < n; ++i) v[static_cast<size_t>(i)] = first + i;
    return v;
}

// Luma always fills the first four rows. Half-height chroma has 12 bytes: as pairs they fill two
// rows, as planes of 3 x 2 they take the first half of four. The other pairs are swapped on the
// way in, so byte 25 comes before 24.
const Picture kPictures[] = {
    {"the same pairs",
     TOVN_LAYOUT_NV21,
     TOVN_LAYOUT_NV21,
     2,
     {run(0, 6), run(6, 6), run(12, 6), run(18, 6), run(24, 6), run(30, 6)}},
    {"the other pairs",
     TOVN_LAYOUT_NV12,
     TOVN_LAYOUT_NV21,
     2,
     {run(0, 6), run(6, 6), run(12, 6), run(18, 6), {25, 24, 27, 26, 29, 28}, {31, 30, 33, 32, 35, 34}}},
    {"two planes",
     TOVN_LAYOUT_YV12,
     TOVN_LAYOUT_YV12,
     2,
     {run(0, 6), run(6, 6), run(12, 6), run(18, 6), run(24, 3), run(27, 3), run(30, 3), run(33, 3)}},
    {"two rows in one",
     TOVN_LAYOUT_YUV422P,
     TOVN_LAYOUT_YUV422P,
     2,
     {run(0, 6), run(6, 6), run(12, 6), run(18, 6), run(24, 6), run(30, 6), run(36, 6), run(42, 6)}},
    {"one plane", TOVN_LAYOUT_YUYV, TOVN_LAYOUT_YUYV, 1, {run(0, 6), run(6, 6), run(12, 6), run(18, 6)}},
};

TEST(VectorBoundary, KeepsPicturesPlaneByPlane) {
    for (const Picture& p : kPictures) {
        SCOPED_TRACE(p.name);
        const Dims dims{1, p.channels, 4, 6};
        std::vector<uint8_t> user(64);
        for (size_t i = 0; i < user.size(); ++i) user[i] = static_cast<uint8_t>(i);
        OneOperator<InputOp> in;
        describe(in.op, user.data(), kU8, p.userLayout, false);
        in.output<uint8_t>(dims).layout = p.blobLayout;
        ASSERT_EQ(in.run(kInput), NetStatus::ok);
        const auto inside = in.result<uint8_t>();
        // Counts the caller's bytes that the table names: 36 with half-height chroma, 48 with
        // full, 24 without.
        size_t used = 0;
        for (size_t y = 0; y < p.rows.size(); ++y) {
            for (size_t x = 0; x < 6; ++x) {
                // What the tensor holds in unused places is left open.
                if (p.rows[y][x] < 0) continue;
                EXPECT_EQ(inside[y * 6 + x], p.rows[y][x]) << y << ", " << x;
                ++used;
            }
        }
        std::vector<uint8_t> back(64, 0);
        OneOperator<OutputOp> out;
        describe(out.op, back.data(), kU8, p.userLayout, false);
        out.input(dims, inside).layout = p.blobLayout;
        ASSERT_EQ(out.run(kOutput), NetStatus::ok);
        // The named bytes are the first ones of the buffer without a gap, so comparing that many
        // covers the picture. Swapped pairs must have been swapped back.
        EXPECT_TRUE(std::equal(back.begin(), back.begin() + static_cast<ptrdiff_t>(used), user.begin()));
    }
}

// With a height of one, chroma still has its own row: 8 bytes of luma and 4 + 4 of chroma make 16.
TEST(VectorBoundary, GivesEachRowOfPicturesWithFullHeightChromaItsOwn) {
    std::vector<uint8_t> user(16), back(16);
    // Starts at 1, so that a byte never written, which is 0 in back, cannot pass for a copied one.
    std::iota(user.begin(), user.end(), uint8_t{1});
    OneOperator<InputOp> in;
    describe(in.op, user.data(), kU8, TOVN_LAYOUT_YUV422P, false);
    in.output<uint8_t>({1, 2, 1, 8});
    ASSERT_EQ(in.run(kInput), NetStatus::ok);
    EXPECT_EQ(in.result<uint8_t>(), user);
    OneOperator<OutputOp> out;
    describe(out.op, back.data(), kU8, TOVN_LAYOUT_YUV422P, false);
    out.input({1, 2, 1, 8}, user);
    ASSERT_EQ(out.run(kOutput), NetStatus::ok);
    EXPECT_EQ(back, user);
}

TEST(VectorBoundary, RefusesWhatItCannotCopy) {
    // One combination and what each direction makes of it; the two often differ.
    struct Refused {
        uint32_t userType, layout;
        DataType blobType;
        uint32_t blobLayout;
        int channels;
        bool buffer;
        NetStatus in, out;
    };
    constexpr auto ok = NetStatus::ok, invalid = NetStatus::invalid, unsupported = NetStatus::unsupported;
    // Pairs can be swapped into an NV12 tensor but not written from one. The wrong numbers of
    // channels are 3 for pairs, 1 for separate chroma planes and 2 for a packed picture.
    for (const Refused& r : {
             Refused{kFloat32, 7, kFloat32, 0, 2, true, unsupported, ok},
             Refused{kFloat32, 0, kU8, 0, 2, true, unsupported, unsupported},
             Refused{kU8, TOVN_LAYOUT_NV21, kFloat32, 0, 2, true, invalid, unsupported},
             Refused{kU8, 30, kU8, 0, 2, true, unsupported, unsupported},
             Refused{kU8, TOVN_LAYOUT_NV21, kU8, TOVN_LAYOUT_NV12, 2, true, ok, unsupported},
             Refused{kU8, TOVN_LAYOUT_NV21, kU8, TOVN_LAYOUT_YV12, 2, true, unsupported, unsupported},
             Refused{kU8, TOVN_LAYOUT_NV21, kU8, TOVN_LAYOUT_NV21, 3, true, invalid, invalid},
             Refused{kU8, TOVN_LAYOUT_I420, kU8, TOVN_LAYOUT_I420, 1, true, invalid, invalid},
             Refused{kU8, TOVN_LAYOUT_YUYV, kU8, TOVN_LAYOUT_YUYV, 2, true, invalid, invalid},
             Refused{kU8, 0, kU8, 0, 2, false, invalid, invalid},
             Refused{kU16, 0, kU8, 0, 2, true, unsupported, unsupported},
         }) {
        SCOPED_TRACE(testing::Message() << r.userType << ", " << r.layout << ", " << r.blobLayout);
        const Dims dims{1, r.channels, 2, 2};
        // 64 floats are more than any of these sizes needs, including those that are copied.
        std::vector<float> user(64);
        void* const data = r.buffer ? user.data() : nullptr;
        OneOperator<InputOp> in;
        OneOperator<OutputOp> out;
        describe(in.op, data, r.userType, r.layout, false);
        describe(out.op, data, r.userType, r.layout, false);
        const auto count = static_cast<size_t>(dims.count());
        if (r.blobType == kU8) {
            in.output<uint8_t>(dims).layout = r.blobLayout;
            out.input(dims, std::vector<uint8_t>(count)).layout = r.blobLayout;
        } else {
            // Float tensors keep their default layout; blobLayout matters for bytes only.
            in.output<float>(dims);
            out.input(dims, std::vector<float>(count));
        }
        EXPECT_EQ(in.run(kInput), r.in);
        EXPECT_EQ(out.run(kOutput), r.out);
    }
}

}  // namespace
}  // namespace tov::nn
