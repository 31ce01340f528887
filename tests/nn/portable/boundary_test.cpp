/*
 * Checks the operators that carry values between a caller's buffer and the network's blobs:
 * InputOp, run as class 10, and OutputOp, run as class 11. A test fills the operator's fields
 * through describe(), sets the blob's layout and then runs the network. The caller's buffers are
 * numbered by position, so a value in a result tells which index it was read from. The round trips
 * check both directions against the same set of pixels, and the refusals are tried on both
 * operators too.
 */
#include <algorithm>

#include "one_operator.h"

namespace tov::nn {
namespace {

using test::Dims;
using test::OneOperator;

/// The index inside a caller's buffer that pixel (n, c, d, y, x) has, for alignments of 4, 8, 16 and 32.
struct Case {
    const char* name;
    uint32_t userLayout, blobLayout;
    Dims dims;
    // Distances count elements, not bytes, and size is the length of the whole buffer. A plane
    // distance of 0 belongs to pictures without depth, whose only d is 0. In "planes", pixel (1,
    // 2, 0, 1, 4) lies at 80 + 48 + 8 + 4 = 140.
    int item, channel, plane, row, pixel, size;
};

// 2 x 3 x 3 x 5 has rows of 8, planes of 24 and images of 80; interleaved, pixels of 4, rows of 24 and images
// of 80.
const Case kCases[] = {
    {"planes", TOVN_LAYOUT_NCHW, TOVN_LAYOUT_NCHW, {2, 3, 3, 5}, 80, 24, 0, 8, 1, 160},
    {"interleaved", TOVN_LAYOUT_NHWC, TOVN_LAYOUT_NCHW, {2, 3, 3, 5}, 80, 1, 0, 24, 4, 160},
    {"volumes", TOVN_LAYOUT_NCDHW, TOVN_LAYOUT_NCDHW, {2, 3, 3, 5, 2}, 160, 48, 24, 8, 1, 320},
    {"interleaved volumes", TOVN_LAYOUT_NDHWC, TOVN_LAYOUT_NCDHW, {2, 3, 3, 5, 2}, 160, 1, 80, 24, 4, 320},
};

template <class Op>
void describe(Op& op, void* data, DataType type, uint32_t layout, bool aligned = true) {
    // The operator gets the address as a bare number and holds no share in the buffer, so the
    // vector behind it must outlive run() and must not reallocate before it.
    op.user_data = reinterpret_cast<uint64_t>(data);
    op.user_data_type = type;
    op.user_layout = layout;
    // Gives 4, 8, 16 and 32, or 1 four times, which leaves no gaps.
    for (int i = 0; i < 4; ++i) op.align[i] = aligned ? 4 << i : 1;
}

template <class T>
void expectRoundTrip(const Case& c) {
    SCOPED_TRACE(c.name);
    std::vector<T> user(static_cast<size_t>(c.size)), expected;
    // The remainder is at most 250, so the same numbers fit bytes, 16-bit values and floats
    // without loss, even in the buffers of 320.
    for (size_t i = 0; i < user.size(); ++i) user[i] = static_cast<T>(i % 251);
    // 77 marks the elements that belong to no pixel. The copy in wanted is overwritten below at
    // the pixels alone, so a stray write into a gap shows up as a difference.
    std::vector<T> back(user.size(), T{77}), wanted = back;
    for (int n = 0; n < c.dims.n; ++n)
        for (int ch = 0; ch < c.dims.c; ++ch)
            for (int d = 0; d < c.dims.d; ++d)
                for (int y = 0; y < c.dims.h; ++y)
                    for (int x = 0; x < c.dims.w; ++x) {
                        // The loops run in the order of the packed result, whatever the caller's
                        // layout: "planes" reads 0 to 4 and then 8 onwards, "interleaved" reads 0,
                        // 4, 8, 12, 16 and then 24.
                        const auto i = static_cast<size_t>(n * c.item + ch * c.channel + d * c.plane +
                                                           y * c.row + x * c.pixel);
                        expected.push_back(user[i]);
                        wanted[i] = user[i];
                    }

    OneOperator<InputOp> in;
    describe(in.op, user.data(), test::typeOf<T>(), c.userLayout);
    in.output<T>(c.dims).layout = c.blobLayout;
    ASSERT_EQ(in.run(10), NetStatus::ok);
    EXPECT_EQ(in.result<T>(), expected);

    OneOperator<OutputOp> out;
    describe(out.op, back.data(), test::typeOf<T>(), c.userLayout);
    // Takes the expected values rather than what the input operator produced, so the way out is
    // judged on its own.
    out.input(c.dims, expected).layout = c.blobLayout;
    ASSERT_EQ(out.run(11), NetStatus::ok);
    EXPECT_EQ(back, wanted) << "gaps stay as they were";
}

TEST(Boundary, CopiesFromAndToBuffersWithGaps) {
    for (const Case& c : kCases) {
        expectRoundTrip<float>(c);
        // Bytes and 16-bit values are tried on flat pictures only; the refusals below expect
        // unsupported for bytes in volumes.
        if (c.blobLayout == TOVN_LAYOUT_NCHW) {
            expectRoundTrip<uint8_t>(c);
            expectRoundTrip<uint16_t>(c);
        }
    }
}

struct Picture {
    const char* name;
    uint32_t userLayout, blobLayout;
    Dims dims;
    /// Indices of the caller's bytes that the network's ones come from, without alignment.
    std::vector<uint8_t> order;
};

// Where two rows share their chroma, the end of the blob stays unused: NV21 at 2 x 2 has 4 bytes
// of Y and one pair, 6 of the 8 values that its dims count. Between NV21 and NV12 the two bytes of
// a pair change places, hence 9, 8, 11, 10.
const Picture kPictures[] = {
    {"the same pairs", TOVN_LAYOUT_NV21, TOVN_LAYOUT_NV21, {1, 2, 2, 2}, {0, 1, 2, 3, 4, 5}},
    {"the other pairs",
     TOVN_LAYOUT_NV21,
     TOVN_LAYOUT_NV12,
     {1, 2, 2, 4},
     {0, 1, 2, 3, 4, 5, 6, 7, 9, 8, 11, 10}},
    {"three planes",
     TOVN_LAYOUT_I420,
     TOVN_LAYOUT_I420,
     {1, 2, 2, 4},
     {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11}},
    {"full height", TOVN_LAYOUT_YUV422P, TOVN_LAYOUT_YUV422P, {1, 2, 2, 2}, {0, 1, 2, 3, 4, 5, 6, 7}},
    {"one plane", TOVN_LAYOUT_YUYV, TOVN_LAYOUT_YUYV, {1, 1, 2, 3}, {0, 1, 2, 3, 4, 5}},
};

TEST(Boundary, CopiesPicturesInPlanes) {
    for (const Picture& p : kPictures) {
        SCOPED_TRACE(p.name);
        std::vector<uint8_t> user(static_cast<size_t>(p.dims.count()));
        for (size_t i = 0; i < user.size(); ++i) user[i] = static_cast<uint8_t>(i);
        OneOperator<InputOp> in;
        describe(in.op, user.data(), kU8, p.userLayout, false);
        in.output<uint8_t>(p.dims).layout = p.blobLayout;
        ASSERT_EQ(in.run(10), NetStatus::ok);
        std::vector<uint8_t> result = in.result<uint8_t>();
        // Keeps the full length that the dims count, for use as the input of the way back; only
        // the compared copy is cut to the bytes that the layout uses.
        const std::vector<uint8_t> inside = result;
        result.resize(p.order.size());
        EXPECT_EQ(result, p.order);

        std::vector<uint8_t> back(user.size(), 0);
        OneOperator<OutputOp> out;
        describe(out.op, back.data(), kU8, p.userLayout, false);
        out.input(p.dims, inside).layout = p.blobLayout;
        ASSERT_EQ(out.run(11), NetStatus::ok);
        // Only the length of order counts here. The second range is user, where element i holds i,
        // so its value serves as the index into back. Pairs swapped on the way in must be swapped
        // again on the way out for this to hold.
        EXPECT_TRUE(std::equal(p.order.begin(), p.order.end(), user.begin(),
                               [&](uint8_t, uint8_t i) { return back[i] == user[i]; }));
    }
}

TEST(Boundary, FindsPlanesBehindGaps) {
    // Rows of 4, second plane at 16, its rows 4 apart, third at 24: alignments of 4 and 8.
    std::vector<uint8_t> user(64);
    for (size_t i = 0; i < user.size(); ++i) user[i] = static_cast<uint8_t>(i);
    OneOperator<InputOp> net;
    describe(net.op, user.data(), kU8, TOVN_LAYOUT_YV12);
    net.output<uint8_t>({1, 2, 4, 2}).layout = TOVN_LAYOUT_YV12;
    ASSERT_EQ(net.run(10), NetStatus::ok);
    std::vector<uint8_t> result = net.result<uint8_t>();
    // Four rows of 2 and two chroma planes of 2 bytes make 12 values; the blob has room for 16.
    result.resize(12);
    EXPECT_EQ(result, (std::vector<uint8_t>{0, 1, 4, 5, 8, 9, 12, 13, 16, 20, 24, 28}));
}

TEST(Boundary, RefusesWhatItCannotCopy) {
    struct Refused {
        uint32_t type, layout, blobLayout;
        int channels;
        bool buffer;
        // The two directions differ for kNone alone: invalid on the way in, unsupported on the way
        // out.
        NetStatus in, out;
    };
    // The blob holds bytes in each case, so kU16 is refused here although the round trip copies it
    // between 16-bit sides. The last case is a combination that works above, with a null buffer as
    // its only flaw.
    for (const Refused& r : {
             Refused{kNone, TOVN_LAYOUT_NCHW, TOVN_LAYOUT_NCHW, 2, true, NetStatus::invalid,
                     NetStatus::unsupported},
             Refused{kI32, TOVN_LAYOUT_NCHW, TOVN_LAYOUT_NCHW, 2, true, NetStatus::unsupported,
                     NetStatus::unsupported},
             Refused{kU16, TOVN_LAYOUT_NCHW, TOVN_LAYOUT_NCHW, 2, true, NetStatus::unsupported,
                     NetStatus::unsupported},
             Refused{kU8, TOVN_LAYOUT_NCDHW, TOVN_LAYOUT_NCDHW, 2, true, NetStatus::unsupported,
                     NetStatus::unsupported},
             Refused{kU8, TOVN_LAYOUT_NCHW, TOVN_LAYOUT_NV21, 2, true, NetStatus::unsupported,
                     NetStatus::unsupported},
             Refused{kU8, TOVN_LAYOUT_NV21, TOVN_LAYOUT_NCHW, 2, true, NetStatus::unsupported,
                     NetStatus::unsupported},
             Refused{kU8, TOVN_LAYOUT_NV21, TOVN_LAYOUT_NV21, 1, true, NetStatus::invalid,
                     NetStatus::invalid},
             Refused{kU8, TOVN_LAYOUT_YUYV, TOVN_LAYOUT_YUYV, 2, true, NetStatus::invalid,
                     NetStatus::invalid},
             Refused{kU8, TOVN_LAYOUT_NCHW, TOVN_LAYOUT_NCHW, 2, false, NetStatus::invalid,
                     NetStatus::invalid},
         }) {
        const Dims dims{1, r.channels, 2, 2};
        std::vector<uint8_t> user(64);
        OneOperator<InputOp> in;
        describe(in.op, r.buffer ? user.data() : nullptr, static_cast<DataType>(r.type), r.layout, false);
        in.output<uint8_t>(dims).layout = r.blobLayout;
        EXPECT_EQ(in.run(10), r.in) << r.type << ", " << r.layout;
        OneOperator<OutputOp> out;
        describe(out.op, r.buffer ? user.data() : nullptr, static_cast<DataType>(r.type), r.layout, false);
        out.input(dims, std::vector<uint8_t>(static_cast<size_t>(dims.count()))).layout = r.blobLayout;
        EXPECT_EQ(out.run(11), r.out) << r.type << ", " << r.layout;
    }
}

}  // namespace
}  // namespace tov::nn
