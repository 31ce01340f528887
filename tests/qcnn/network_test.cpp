// Whole networks: what they compute, what is refused, and that nothing stays behind.
#include "tovalin/toolkit/qcnn.h"

#include <gtest/gtest.h>
#include <malloc.h>

#include <cmath>
#include <cstdio>
#include <numeric>
#include <random>

#include "qcnn/net.h"
#include "qcnn/pond.h"
#include "support/captured_log.h"
#include "support/fail.h"
#include "support/qcnn_writer.h"
#include "support/temp_folder.h"

namespace tov::test {
namespace {

using Floats = std::vector<float>;

// Owns a handle to one network, so an ASSERT that leaves a test early still releases it. Creation
// may give null, which the tests check themselves; the release is then skipped. The count of 1 has
// to be the same in both calls.
struct Nets {
    explicit Nets(const QCNNSUPERNETINF& record) : handle(qcSuperNetCreateFromArray_Sgl(1, &record)) {}
    ~Nets() {
        if (handle) qcSuperNetRelease_Sgl(1, handle);
    }
    // A copy would release the same handle twice.
    Nets(const Nets&) = delete;
    QCNNNETCL* handle;
};

// Runs a handle of one network with a single input and returns the word of the call. The copy into
// the request's fixed array has no bounds check, so `out` must not be longer than astOutImg.
uint32_t run(QCNNNETCL* nets, const QCNNEXTIMG& in, const std::vector<QCNNEXTIMG>& out) {
    QCNNNETINFERINF request{};
    request.iInpImgNum = 1;
    request.astInpImg[0] = in;
    request.iOutImgNum = static_cast<int32_t>(out.size());
    std::copy(out.begin(), out.end(), request.astOutImg);
    return qcSuperNetForward_Sgl(nets, 1, &request);
}

// Takes the generator's raw output, whose sequence the standard fixes, rather than a distribution,
// whose results may differ between libraries. The values are thousandths from -1 to 1: a remainder
// of 1250 becomes 0.25.
Floats noise(size_t n, unsigned seed) {
    std::mt19937 random(seed);
    Floats values(n);
    for (float& v : values) v = static_cast<float>(random() % 2001) / 1000 - 1;
    return values;
}

/// y = clip(conv(x)), up-sampled and joined with a product of the same map: a skip connection.
struct Skip {
    static constexpr int kSide = 6;
    // Two output channels, one input channel and nine weights per kernel make 18 values. The
    // kernel of channel 1 starts at index 9.
    Floats weights = noise(2 * 1 * 9, 1), bias = {0.25f, -0.5f};
    QcnnWriter writer;

    Skip() {
        const QcnnMap in = writer.input("data", 1, kSide, kSide);
        QcnnMap a = writer.conv(in, 2, 3, 1, weights, bias);
        // This layer overwrites the map it reads, so both later readers, the product and the
        // up-sampling, see the clipped values.
        a = writer.inPlace(0x5507, {0, 1}, a, {{0}});
        // The same map goes in twice, which makes each sample its own square. With {1, 2} in place
        // of {0, 2} the same kind adds, as the random networks below use it.
        const QcnnMap square = writer.layer(0x5503, {0, 2}, {a, a}, {2, kSide, kSide});
        // The factors 1 and 3 differ by channel, so swapped channels would show in the output.
        const QcnnMap up = writer.layer(0x5510, {2, 2}, {a}, {2, 2 * kSide, 2 * kSide}, {{1, 3}});
        const QcnnMap upSquare = writer.layer(0x5510, {2, 2}, {square}, {2, 2 * kSide, 2 * kSide}, {{1, 1}});
        // The order of the inputs sets the order of the channels: 0 and 1 are the squares, 2 and 3
        // the scaled maps.
        const QcnnMap all = writer.layer(0x550B, {2}, {upSquare, up}, {4, 2 * kSide, 2 * kSide}, {}, {0x300});
        writer.name(all, "all");
    }

    // One sample of the clipped convolution, worked out from its definition. The kernel isn't
    // mirrored: for channel 1 the neighbour to the right (i = 0, j = 1) takes weight 9 + 3 + 2 =
    // 14.
    float convolved(const Floats& x, int channel, int row, int column) const {
        float sum = bias[static_cast<size_t>(channel)];
        for (int i = -1; i <= 1; ++i)
            for (int j = -1; j <= 1; ++j) {
                const int y = row + i, z = column + j;
                // Neighbours outside the map count as zero, which is what lets the output keep the
                // input's size.
                if (y < 0 || z < 0 || y >= kSide || z >= kSide) continue;
                sum += weights[static_cast<size_t>(9 * channel + 3 * (i + 1) + j + 1)] *
                       x[static_cast<size_t>(y * kSide + z)];
            }
        return std::max(sum, 0.0f);
    }
};

TEST(QcnnNetwork, ComputesWhatPlainLoopsDo) {
    const Skip skip;
    const Floats proto = skip.writer.finished();
    const Nets nets(qcnnRecord(proto, skip.writer.param));
    ASSERT_NE(nets.handle, nullptr);
    constexpr int kOut = 2 * Skip::kSide;
    // Kept to check that making the buffers anew gives as many as creation did.
    const int buffers = (*nets.handle)->iPondImgNum;
    for (const unsigned seed : {7u, 8u, 9u}) {  // the second run finds the first one's buffers
        if (seed == 9) {
            ASSERT_EQ(qcCreateFeaturMapPond_Sgl(*nets.handle), 0u);  // new ones instead of those
            ASSERT_EQ((*nets.handle)->iPondImgNum, buffers);
        }
        Floats x = noise(Skip::kSide * Skip::kSide, seed), y(4 * kOut * kOut);
        ASSERT_EQ(run(nets.handle, qcnnImage("data", 1, Skip::kSide, Skip::kSide, x.data()),
                      {qcnnImage("all", 4, kOut, kOut, y.data())}),
                  0u);
        for (int c = 0; c < 4; ++c)
            for (int r = 0; r < kOut; ++r)
                for (int k = 0; k < kOut; ++k) {
                    // Up-sampling repeats samples, so output rows 4 and 5 both come from row 2.
                    // Channels 0 and 2 come from convolution channel 0, and 1 and 3 from channel
                    // 1.
                    const float a = skip.convolved(x, c % 2, r / 2, k / 2);
                    // If the clipped sample is 2, the four channels should hold 4, 4, 2 and 6,
                    // each at the places its source channel covers.
                    const float wanted = c < 2 ? a * a : c == 2 ? a : 3 * a;
                    ASSERT_NEAR(y[static_cast<size_t>((c * kOut + r) * kOut + k)], wanted, 1e-5)
                        << c << ' ' << r << ' ' << k;
                }
    }
}

/// Random sums and in-place scalings: a buffer given away too early shows in the output.
TEST(QcnnNetwork, BuffersAreOnlySharedByMapsThatDoNotMeet) {
    // The seed alone decides the network, so the one printed with a failure is enough to build it
    // again.
    for (unsigned seed = 1; seed <= 60; ++seed) {
        std::mt19937 random(seed);
        QcnnWriter w;
        std::vector<QcnnMap> maps{w.input("data", 1, 1, 4)};
        std::vector<double> factors{1};  // each map is the input times this
        std::vector<bool> changed{false};
        // Picks one of the five newest maps: with 7 maps, an index from 2 to 6. Older maps thus
        // fall out of use and their buffers become free for new ones, which is the case under
        // test.
        const auto pick = [&] {
            return random() % std::min<size_t>(maps.size(), 5) + (maps.size() > 5 ? maps.size() - 5 : 0);
        };
        for (int i = 0; i < 25; ++i) {
            // Both may be the same map; a sum then doubles it.
            const size_t a = pick(), b = pick();
            if (random() % 3 == 0) {
                w.inPlace(0x550C, {0}, maps[a], {{0.5f}});
                // The map itself changes, so its factor does too. Sums made earlier keep the
                // factor they were given, because they read the map before this layer runs.
                factors[a] *= 0.5;
                continue;
            }
            maps.push_back(w.layer(0x5503, {1, 2}, {maps[a], maps[b]}, {1, 1, 4}, {{}}));
            // Adding a map of factor 1 to itself gives 2; halving that in place brings it back to
            // 1.
            factors.push_back(factors[a] + factors[b]);
        }
        w.name(maps.back(), "last");
        // An output from the middle has to keep its buffer until the run ends, although the layers
        // after it may long have stopped reading it.
        w.name(maps[maps.size() / 2], "middle");
        const Floats proto = w.finished();
        const Nets nets(qcnnRecord(proto, w.param));
        ASSERT_NE(nets.handle, nullptr) << seed;
        Floats x{1, 2, 3, 4}, last(4), middle(4);
        ASSERT_EQ(run(nets.handle, qcnnImage("data", 1, 1, 4, x.data()),
                      {qcnnImage("last", 1, 1, 4, last.data()), qcnnImage("middle", 1, 1, 4, middle.data())}),
                  0u);
        // The fourth input sample is 4, hence the 4 here, while middle[0] comes from an input of
        // 1. The tolerance grows with the factor, since repeated sums can make it large.
        EXPECT_NEAR(last[3], 4 * factors.back(), 1e-4 * std::abs(factors.back())) << seed;
        EXPECT_NEAR(middle[0], factors[maps.size() / 2], 1e-4 * factors[maps.size() / 2]) << seed;
    }
}

TEST(QcnnNetwork, FilesGiveTheSameNetwork) {
    const Skip skip;
    const Floats proto = skip.writer.finished();
    const TempFolder folder;
    std::string text;
    // std::to_string writes six digits after the point, so this carries over only values that need
    // no more than that.
    for (const float v : proto) text += std::to_string(v) + ' ';
    const std::string protoFile = folder.write("proto", text),
                      paramFile = folder.write("param", {skip.writer.param.begin(), skip.writer.param.end()});

    const QCNNSUPERNETINF inMemory = qcnnRecord(proto, skip.writer.param);
    // The record points into the two strings, which therefore have to outlive it. Its input
    // description is the one used in memory, so the two networks differ only in where their data
    // comes from.
    QCNNSUPERNETFILEINF record{0, 1, protoFile.c_str(), paramFile.c_str(), {inMemory.astInpImg[0]}};
    QCNNNETCL* const nets = qcSuperNetCreateFromFile_Sgl(1, &record);
    ASSERT_NE(nets, nullptr);
    const Nets other(inMemory);
    constexpr int kOut = 2 * Skip::kSide;
    Floats x = noise(Skip::kSide * Skip::kSide, 3), y(4 * kOut * kOut), z = y;
    const QCNNEXTIMG in = qcnnImage("data", 1, Skip::kSide, Skip::kSide, x.data());
    EXPECT_EQ(run(nets, in, {qcnnImage("all", 4, kOut, kOut, y.data())}), 0u);
    EXPECT_EQ(run(other.handle, in, {qcnnImage("all", 4, kOut, kOut, z.data())}), 0u);
    // Compared without a tolerance: the same weights through the same layers must give the same
    // bits.
    EXPECT_EQ(y, z);
    // This handle has no owner object. From its null check to here the test uses only EXPECT,
    // which doesn't return early, so the release is reached.
    qcSuperNetRelease_Sgl(1, nets);

    std::FILE* const file = std::fopen(protoFile.c_str(), "rb");
    // Reads the layers alone, without weights. The seven are the input, the convolution, the
    // clipping, the product, two up-samplings and the join.
    QCNNNET net{};
    int64_t bytes = 0;
    EXPECT_EQ(qcCreateModelProto_File_Sgl(file, 1, inMemory.astInpImg, &net, &bytes), 0u);
    EXPECT_EQ(net.iLayerNum, 7);
    EXPECT_GT(bytes, 80);
    std::fclose(file);
    EXPECT_EQ(qcCreateModelProto_File_Sgl(nullptr, 1, inMemory.astInpImg, &net, &bytes), QCNN_BAD_PROTO);

    // A missing parameter file must give no handle at all, even though the layers could be read.
    record.pcParamFile = "/nowhere";
    EXPECT_EQ(qcSuperNetCreateFromFile_Sgl(1, &record), nullptr);

    for (const int contents : {1, 2}) {
        const FailAllocation fail(contents);
        // Left without a value on purpose: the check for null below passes reliably only if the
        // failing call wrote the pointer itself.
        QCNNNET* none;
        EXPECT_EQ(qcCreateNet_File_Sgl(protoFile.c_str(), paramFile.c_str(), 1, inMemory.astInpImg, &none),
                  QCNN_NO_MEMORY);
        EXPECT_EQ(none, nullptr);
    }
}

// Makes a network straight from arrays and returns the word that says why it failed, which a
// handle from qcSuperNetCreateFromArray_Sgl can't tell. It also checks that there is a network
// exactly when the word is 0, and releases it.
uint32_t wordOf(const Floats& proto, const std::vector<uint8_t>& param, const QCNNSUPERNETINF& record) {
    QCNNNET* net;
    const uint32_t word =
        createNet(proto.data(), static_cast<int32_t>(proto.size()), param.data(),
                  static_cast<int64_t>(param.size()), record.iInpImgNum, record.astInpImg, &net);
    // EXPECT rather than ASSERT, because ASSERT returns without a value and so can't be used in a
    // function that has a result.
    EXPECT_EQ(net == nullptr, word != 0);
    if (net) qcReleaseNet_Sgl(&net);
    return word;
}

TEST(QcnnNetwork, SaysWhatIsWrongWithADamagedOne) {
    const Skip skip;
    const Floats good = skip.writer.finished();
    const QCNNSUPERNETINF record = qcnnRecord(good, skip.writer.param);
    ASSERT_EQ(wordOf(good, skip.writer.param, record), 0u);
    constexpr size_t kConv = 13;  // behind the head and the input layer
    // The positions in the table count from this layer. If the writer placed it elsewhere, the
    // cases would damage other values than the ones they name.
    ASSERT_EQ(good[kConv], 0x5501);
    const struct {
        const char* what;
        size_t at;
        float value;
        uint32_t word;
    } cases[] = {
        {"another platform", 5, 2, UINT32_MAX},
        {"more layers than there are", 6, 9, QCNN_BAD_PROTO},
        {"no such kind", kConv, 0x550F, QCNN_BAD_PROTO},
        {"no groups", kConv + 8, 0, QCNN_BAD_PROTO},
        {"a wider kernel than the output allows", kConv + 2, 5, QCNN_BAD_PARAM},
        {"a map that nobody writes", kConv + 17, 0x88000 + 77, QCNN_BAD_PROTO},
        {"an input larger than the map", kConv + 21, 7, QCNN_BAD_PROTO},
        {"a framework without such layers", 0, 5, QCNN_BAD_PROTO},
        {"not a number", kConv + 1, NAN, QCNN_BAD_PROTO},
    };
    for (const auto& c : cases) {
        // Each case starts from the good network, so one wrong value alone has to account for the
        // word. Identifiers are stored as floats too; 0x88000 + 77 is 557133, far below 2^24, up
        // to which floats hold whole numbers exactly.
        Floats bad = good;
        bad[c.at] = c.value;
        EXPECT_EQ(wordOf(bad, skip.writer.param, record), c.word) << c.what;
    }
    // Wherever the description is cut, even to nothing, it must be refused. The word isn't fixed
    // here because it may depend on the place of the cut.
    for (size_t length = 0; length < good.size(); ++length)
        EXPECT_NE(wordOf(Floats(good.begin(), good.begin() + static_cast<ptrdiff_t>(length)),
                         skip.writer.param, record),
                  0u)
            << length;
    // Cut weights always give the same word, down to no weights at all, since the layers
    // themselves are still in order.
    for (size_t length = 0; length < skip.writer.param.size(); ++length)
        EXPECT_EQ(wordOf(good, {skip.writer.param.data(), skip.writer.param.data() + length}, record),
                  QCNN_BAD_PARAM)
            << length;
    // The caller's inputs must match the network's own input, both by name and in number.
    EXPECT_EQ(wordOf(good, skip.writer.param, qcnnRecord(good, skip.writer.param, "other")), QCNN_BAD_PROTO);
    QCNNSUPERNETINF twoInputs = record;
    twoInputs.iInpImgNum = 2;
    EXPECT_EQ(wordOf(good, skip.writer.param, twoInputs), QCNN_BAD_PROTO);
    QCNNSUPERNETINF weightless = record;
    weightless.pvdParam = nullptr;
    weightless.iParamLen = 0;
    EXPECT_EQ(qcSuperNetCreateFromArray_Sgl(1, &weightless), nullptr);
}

/// Whether a last window counts that is only partly inside depends on the framework that the network comes
/// from.
TEST(QcnnNetwork, PoolingRoundsAsItsFrameworkDoes) {
    // Five columns under windows of two in steps of two leave one over: (5 - 2) / 2 + 1 is 2.5.
    // Frameworks 170 and 1 count the partial window and make 3 columns; 17 and 187 drop it and
    // make 2. The other count is refused.
    const struct {
        float framework;
        int columns;
        uint32_t word;
    } cases[] = {{170, 3, 0}, {1, 3, 0},   {170, 2, QCNN_BAD_PROTO}, {17, 2, 0}, {17, 3, QCNN_BAD_PROTO},
                 {187, 2, 0}, {5, 2, 0x24}};
    for (const auto& c : cases) {
        QcnnWriter w;
        w.proto[0] = c.framework;
        const QcnnMap in = w.input("data", 1, 2, 5);
        w.name(w.layer(0x5506, {2, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0, 0}, {in}, {1, 1, c.columns}), "out");
        const Floats proto = w.finished();
        CapturedLog log;
        EXPECT_EQ(wordOf(proto, w.param, qcnnRecord(proto, w.param)), c.word)
            << c.framework << ' ' << c.columns;
        // The message and the word 0x24 must go together, so a plain mismatch of sizes may not log
        // it either.
        EXPECT_EQ(log.take().starts_with("ERROR: Training Frame Only Support"), c.word == 0x24);
    }
}

TEST(QcnnNetwork, RunsSayWhatIsMissing) {
    const Skip skip;
    const Floats proto = skip.writer.finished();
    const Nets nets(qcnnRecord(proto, skip.writer.param));
    constexpr int kOut = 2 * Skip::kSide;
    Floats x(Skip::kSide * Skip::kSide), y(4 * kOut * kOut);
    const QCNNEXTIMG in = qcnnImage("data", 1, Skip::kSide, Skip::kSide, x.data()),
                     out = qcnnImage("all", 4, kOut, kOut, y.data());
    // One handle serves all these runs, so the good one further down also shows that a refused
    // request leaves the network usable.
    EXPECT_EQ(run(nets.handle, qcnnImage("date", 1, Skip::kSide, Skip::kSide, x.data()), {out}),
              QCNN_BAD_PLACE);
    // The wanted name is the beginning of a real one, which a comparison of only the shorter
    // length would accept.
    EXPECT_EQ(run(nets.handle, in, {qcnnImage("al", 4, kOut, kOut, y.data())}), QCNN_BAD_OUTPUT);
    EXPECT_EQ(run(nets.handle, in, {qcnnImage("all", 4, kOut, kOut - 1, y.data())}), QCNN_BAD_OUTPUT);
    EXPECT_EQ(run(nets.handle, in, {}), QCNN_BAD_OUTPUT);
    EXPECT_EQ(run(nets.handle, in, {out}), 0u);
    EXPECT_EQ(qcSuperNetForward_Sgl(nets.handle, 1, nullptr), UINT32_MAX);
    EXPECT_EQ(qcSuperNetForward_Sgl(nullptr, 1, nullptr), UINT32_MAX);
}

/// A caller that got 0 would take what its buffer held before for the result.
TEST(QcnnNetwork, RunsSayWhenNoLayerMakesAnOutput) {
    QcnnWriter w;
    const QcnnMap in = w.input("data", 1, 1, 2);
    w.name(w.layer(0x5515, {}, {in}, {1, 2, 1}), "made");
    // Names a map with an identifier that no layer writes. Creation accepts this, as the ASSERT
    // shows, and only the run refuses it.
    w.name({1, 1, 2, 77}, "missing");
    const Floats proto = w.finished();
    const Nets nets(qcnnRecord(proto, w.param));
    ASSERT_NE(nets.handle, nullptr);
    Floats x{1, 2}, y(2), z(2);
    EXPECT_EQ(run(nets.handle, qcnnImage("data", 1, 1, 2, x.data()),
                  {qcnnImage("made", 1, 2, 1, y.data()), qcnnImage("missing", 1, 1, 2, z.data())}),
              QCNN_BAD_OUTPUT);
}

/// One that can't run keeps none of the others from it, and still shows in what the call returns.
TEST(QcnnNetwork, NetworksOfAHandleRunOneByOne) {
    const Skip skip;
    const Floats proto = skip.writer.finished();
    const QCNNSUPERNETINF records[] = {qcnnRecord(proto, skip.writer.param),
                                       qcnnRecord(proto, skip.writer.param)};
    // Request i belongs to network i. The release has to be given the same count of 2.
    QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(2, records);
    ASSERT_NE(nets, nullptr);
    constexpr int kOut = 2 * Skip::kSide;
    Floats x = noise(Skip::kSide * Skip::kSide, 5), y(4 * kOut * kOut);
    QCNNNETINFERINF requests[2]{};
    for (QCNNNETINFERINF& r : requests) {
        r.iInpImgNum = r.iOutImgNum = 1;
        r.astInpImg[0] = qcnnImage("data", 1, Skip::kSide, Skip::kSide, x.data());
        r.astOutImg[0] = qcnnImage("all", 4, kOut, kOut, y.data());
    }
    // Spoils the first request, not the last, so that stopping at the first error would leave the
    // second undone.
    requests[0].astInpImg[0].acImgName[0] = 'x';
    EXPECT_EQ(qcSuperNetForward_Sgl(nets, 2, requests), QCNN_BAD_PLACE);
    // Both requests share one result buffer, which starts as zeros. Only the second can have
    // filled it.
    EXPECT_NE(y, Floats(y.size()));
    qcSuperNetRelease_Sgl(2, nets);
}

TEST(QcnnNetwork, AHandleMayBeEmpty) {
    const QCNNSUPERNETINF none{};
    // With a count of 0 the handle is still not null and has to be released, so null remains the
    // sign of failure.
    QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(0, &none);
    ASSERT_NE(nets, nullptr);
    const QCNNNETINFERINF request{};
    EXPECT_EQ(qcSuperNetForward_Sgl(nets, 0, &request), 0u);
    qcSuperNetRelease_Sgl(0, nets);
    EXPECT_EQ(qcSuperNetCreateFromArray_Sgl(1, nullptr), nullptr);
}

/// Makes two networks of which the second is damaged, and makes and runs good ones. What remains after a
/// failed allocation shows under the address sanitizer.
TEST(QcnnNetwork, LeavesNoMemoryBehind) {
    const Skip skip;
    const Floats proto = skip.writer.finished();
    const QCNNSUPERNETINF good = qcnnRecord(proto, skip.writer.param);
    QCNNSUPERNETINF records[2] = {good, good};
    // With half of its weights the second network fails after the first one has been made, so the
    // call has to take the first one down again.
    records[1].iParamLen /= 2;
    constexpr int kOut = 2 * Skip::kSide;
    Floats x(Skip::kSide * Skip::kSide), y(4 * kOut * kOut);
    const auto round = [&] {
        EXPECT_EQ(qcSuperNetCreateFromArray_Sgl(2, records), nullptr);
        const Nets nets(good);
        EXPECT_EQ(run(nets.handle, qcnnImage("data", 1, Skip::kSide, Skip::kSide, x.data()),
                      {qcnnImage("all", 4, kOut, kOut, y.data())}),
                  0u);
    };
    for (int i = 0; i < 10; ++i) round();  // until the heap's own caches are full
    // Bytes in blocks that are in use, as glibc counts them. The limit below allows 1600 bytes of
    // growth over 100 rounds.
    const size_t before = mallinfo2().uordblks;
    for (int i = 0; i < 100; ++i) round();
    // The heap's own caches count too, but one block left in each round would be more.
    EXPECT_LT(mallinfo2().uordblks, before + 100 * 16);

    int failures = 0;
    // Lets allocation n fail for n = 1, 2 and so on. The loop ends at the first n that creation
    // doesn't reach, when there is nothing left to fail.
    for (int n = 1;; ++n) {
        const FailAllocation fail(n);
        const Nets nets(good);
        if (!fail.happened()) break;
        EXPECT_EQ(nets.handle, nullptr) << n;
        ++failures;
    }
    // Without this the test would also pass if no allocation had ever been made to fail.
    EXPECT_GT(failures, 8);
}

/// Vectors also go into the first samples of planes, and those into vectors.
TEST(QcnnNetwork, OutputsTakeTheCallersShape) {
    // A network put together by hand, with one output and no layers, so that only the copying out
    // is tested. The identifier 1 links the name to the map.
    QCNNNET net{};
    net.iOutImgNum = net.iInnerNetOutImgNum = 1;
    net.pstNetOutputImgIDMapTable = Buf<QCNNIMGNAMEID>::zeroed(1);
    net.pstNetOutputImgIDMapTable[0] = {1, "out"};
    net.pstNetOutImgArray = Buf<QCNNIMG>::zeroed(1);
    Floats data(12);
    std::iota(data.begin(), data.end(), 1.0f);
    Floats out(12);
    // The samples are 1, 2, 3 and so on. Three planes of one sample, 4 apart, are therefore 1, 5
    // and 9. In the case with pitches 3 and 6, channel 1, row 1 starts at 6 + 3 = 9, where 7 is
    // expected. The last case has the right number of samples but another shape, and is refused.
    const struct {
        QCNNIMG map;
        int channels, rows, columns, rowPitch, planePitch;
        uint32_t word;
        Floats wanted;
    } cases[] = {
        {{1, 1, 1, 1, 3, 4, nullptr}, 1, 1, 5, 5, 5, 0, {1, 2, 3, 0}},
        {{1, 1, 1, 1, 3, 4, nullptr}, 3, 1, 1, 1, 4, 0, {1, 0, 0, 0, 2, 0, 0, 0, 3}},
        {{3, 1, 3, 1, 1, 4, nullptr}, 1, 1, 3, 3, 3, 0, {1, 5, 9, 0}},
        {{3, 1, 2, 2, 2, 4, nullptr}, 2, 2, 2, 3, 6, 0, {1, 2, 0, 3, 4, 0, 5, 6, 0, 7, 8}},
        {{3, 1, 2, 2, 2, 4, nullptr}, 1, 2, 4, 4, 8, QCNN_BAD_OUTPUT, {0}},
    };
    for (const auto& c : cases) {
        net.pstNetOutImgArray[0] = c.map;
        net.pstNetOutImgArray[0].pfImgData = data.data();
        // Zeros show which gaps between rows and planes were left alone. The comparison covers
        // only as many samples as `wanted` lists.
        out.assign(12, 0);
        QCNNEXTIMG to = qcnnImage("out", c.channels, c.rows, c.columns, out.data());
        to.iRowPitch = c.rowPitch;
        to.iPlanePitch = c.planePitch;
        EXPECT_EQ(qcGetTheNetOutImgData_Sgl(1, &to, &net), c.word);
        EXPECT_TRUE(std::equal(c.wanted.begin(), c.wanted.end(), out.begin()))
            << c.channels << c.rows << c.columns;
    }
}

}  // namespace
}  // namespace tov::test
