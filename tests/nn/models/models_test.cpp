// The portrait networks as they are linked in, against what numpy makes of the lists of operators.
#include "nn/models/models.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "tovalin/network.h"

namespace {
// Reset before the run that is to be measured, and raised by the posix_memalign below.
int heapRequests = 0;
}

/// What the library's memory functions call. The definition of a program comes before the system's.
extern "C" int posix_memalign(void** block, size_t alignment, size_t size) noexcept {
    // Counts the request before it is known to succeed. The size is then rounded up to a multiple
    // of the alignment, as aligned_alloc may demand: 100 bytes at 64 become 128.
    ++heapRequests;
    *block = std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    // posix_memalign reports failure by its return value, not through errno.
    return *block ? 0 : ENOMEM;
}

namespace tov::nn {
namespace {

/// Buffers as an application has them.
class Portrait {
  public:
    // The linked graph is constant, so the net gets a writable copy, in a buffer of the size that
    // the library asks for, with zeros behind the copied bytes. The weights are passed as they are
    // linked in. The vector must not be resized afterwards, since the library was given its
    // address.
    Portrait(uint32_t id, uint32_t device) {
        const LinkedModel m = linkedModel(id, device);
        graph.assign(TovN_GetModelMemSize(m.graph, TOVN_GRAPH_SIZE), 0);
        std::copy_n(m.graph, m.graphSize, graph.begin());
        status = TovN_CreateNetNoWorkspace(&net, graph.data(), static_cast<int64_t>(graph.size()), m.weights,
                                           m.weightSize, nullptr);
    }
    // Runs before the members are destroyed, so the graph's bytes are still there when the net is
    // released.
    ~Portrait() { TovN_ReleaseNet(net); }
    // A copy would release the same net a second time.
    Portrait(const Portrait&) = delete;
    Portrait& operator=(const Portrait&) = delete;

    std::vector<uint8_t> graph;
    TovN_NetHandle* net = nullptr;
    uint32_t status = 0;
};

/// Head and shoulders in front of stripes; tools/portrait/interpreter.py draws the same.
std::vector<float> figure(int size) {
    // Colours by channel. The result is planar: all rows of the first channel, then those of the
    // next.
    const int head[] = {120, 150, 200}, cloth[] = {90, 60, 50}, wall[] = {150, 170, 160};
    std::vector<float> planes;
    for (int c = 0; c < 3; ++c) {
        for (int row = 0; row < size; ++row) {
            for (int column = 0; column < size; ++column) {
                // Positions are mapped to a grid of 320, so both model sizes see the same figure:
                // row 224 of 448 is row 160 here.
                const int y = row * 320 / size, x = column * 320 / size;
                const int above = y - 110, below = y - 330, side = x - 160;
                // An ellipse around column 160 and row 110, about 78 wide and 90 high to each
                // side.
                const bool isHead = side * side * 4 + above * above * 3 < 110 * 110 * 2;
                // Its centre, row 330, lies below the picture, so only the upper part shows, from
                // row 201 on.
                const bool isBody = side * side + below * below * 2 < 130 * 130 * 2;
                // The head is tested first and covers the body where they overlap. The stripes add
                // 0, 10, 20 or 30, which keeps the values below 255.
                const int value = isHead ? head[c] : isBody ? cloth[c] : wall[c] + (x / 8 + y / 16) % 4 * 10;
                planes.push_back(static_cast<float>(value) / 255);
            }
        }
    }
    return planes;
}

struct Sample {
    uint32_t id;
    int size;
    /// Logits of every eighth column and row, from half of that on: interpreter.py --sample.
    float logits[64];
};
// Each line of eight numbers is one row of the grid.
const Sample kSamples[] = {
    {60,
     448,
     {-141.0854f, -132.6987f, -162.4636f, -155.6140f, -171.9277f, -144.8414f, -127.0047f, -121.8103f,
      -94.2414f,  -141.6496f, -1.9089f,   -0.8205f,   -4.1958f,   -35.4104f,  -125.6908f, -106.5672f,
      -78.4211f,  -160.1151f, -1.1700f,   -0.1790f,   -0.2569f,   -0.5745f,   -139.6755f, -111.4846f,
      -89.8452f,  -120.5494f, -1.1228f,   0.1772f,    -0.3193f,   -1.1294f,   -145.4641f, -116.2928f,
      -120.3361f, -180.6604f, -215.3334f, -14.1610f,  -15.2323f,  -93.1625f,  -144.0393f, -110.6012f,
      -137.9227f, -95.6516f,  -96.8269f,  -71.5011f,  -70.9923f,  -80.2575f,  -97.1689f,  -138.3789f,
      -104.7599f, -131.2914f, -77.8944f,  -56.5676f,  -47.7525f,  -66.0055f,  -87.0845f,  -123.4489f,
      -89.2384f,  -86.7438f,  -104.6814f, -106.4240f, -107.4056f, -75.9696f,  -38.0657f,  -64.0270f}},
    {35,
     320,
     {-111.2046f, -106.6653f, -132.5506f, -116.3280f, -126.7875f, -108.7913f, -103.7435f, -102.9008f,
      -87.1905f,  -120.4778f, -0.9677f,   -0.7976f,   -0.9326f,   -4.4413f,   -106.4261f, -89.4077f,
      -70.3720f,  -137.8156f, -0.9368f,   -0.0553f,   -0.0353f,   0.0046f,    -111.5155f, -96.2285f,
      -79.5207f,  -103.1683f, -0.7455f,   0.3578f,    -0.2670f,   -0.5146f,   -118.0253f, -98.5111f,
      -94.1795f,  -147.5060f, -169.1210f, -2.1135f,   -2.4360f,   -82.5812f,  -118.7613f, -94.8439f,
      -108.2283f, -85.5053f,  -72.4885f,  -54.3828f,  -57.9081f,  -66.5562f,  -69.8086f,  -118.0728f,
      -98.8809f,  -100.3867f, -64.2619f,  -47.2005f,  -41.3944f,  -55.8055f,  -74.1482f,  -100.2685f,
      -73.8934f,  -71.2591f,  -75.9908f,  -77.1755f,  -76.0280f,  -60.2990f,  -34.0942f,  -49.2854f}},
};

TEST(LinkedModels, ComputeWhatTheirListsSay) {
    for (const Sample& s : kSamples) {
        for (const uint32_t device : {kHost, kNeon}) {
            SCOPED_TRACE(testing::Message() << "model " << s.id << ", device " << device);
            Portrait portrait(s.id, device);
            ASSERT_EQ(portrait.status, 0u);
            const std::vector<float> picture = figure(s.size);
            // Two planes, filled with a number that the check of out[0] would notice if nothing
            // were written.
            std::vector<float> out(static_cast<size_t>(2 * s.size * s.size), -1.0f);
            TovN_SetInputData(portrait.net, 0, picture.data());
            TovN_SetOutputData(portrait.net, 0, out.data());
            ASSERT_EQ(TovN_Forward(portrait.net, nullptr), 0u);

            EXPECT_EQ(out[0], 0.0f);
            // The second plane holds the logits that the samples were taken from.
            const float* const person = out.data() + s.size * s.size;
            const int step = s.size / 8;
            for (int i = 0; i < 64; ++i) {
                // For a size of 320 the step is 40, and sample 10 lies in row 1 * 40 + 20 = 60 and
                // column 2 * 40 + 20 = 100, which is inside the head.
                const float value = person[(i / 8 * step + step / 2) * s.size + i % 8 * step + step / 2];
                // Means of whole planes add up to 25600 floats, which costs them their last digits.
                EXPECT_NEAR(value, s.logits[i], 0.02f + 1e-4f * std::abs(s.logits[i])) << i;
            }

            const std::vector<float> first = out;
            // The first run may still ask for memory, so counting starts after it.
            heapRequests = 0;
            EXPECT_EQ(TovN_Forward(portrait.net, nullptr), 0u);
#ifndef __SANITIZE_ADDRESS__  // there working memory comes from the heap
            EXPECT_EQ(heapRequests, 0);
#endif
            // Compared exactly: a second run over the same input must not depend on what the first
            // one left behind.
            EXPECT_EQ(out, first);
        }
    }
}

TEST(LinkedModels, OthersAreNotThere) { EXPECT_EQ(linkedModel(61).graph, nullptr); }

}  // namespace
}  // namespace tov::nn
