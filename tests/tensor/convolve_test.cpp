#include "tensor/convolve.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "support/fail.h"

namespace tov {
namespace {

/// Maps with gaps between rows and planes that must stay as they are.
class TestMaps {
  public:
    TestMaps(int count, int height, int width, int gap, unsigned seed)
        : count_(count), height_(height), width_(width), rowPitch_(width + gap) {
        std::mt19937 random(seed);
        floats_.resize(static_cast<size_t>(count) * static_cast<size_t>(planePitch()));
        for (float& f : floats_) f = std::uniform_real_distribution<float>(-1, 1)(random);
    }
    ptrdiff_t planePitch() const { return height_ * rowPitch_ + 3; }
    Maps<float> maps() { return {floats_.data(), count_, height_, width_, planePitch(), rowPitch_}; }
    const std::vector<float>& floats() const { return floats_; }

  private:
    int count_, height_, width_;
    ptrdiff_t rowPitch_;
    std::vector<float> floats_;
};

#if defined(__FMA__) || defined(__aarch64__)
constexpr bool kFuses = true;
#else
constexpr bool kFuses = false;
#endif

float pixel(Maps<const float> in, int c, int x, int y, const Window& w) {
    if (!w.repeatEdge && (x < 0 || y < 0 || x >= in.width || y >= in.height)) return w.outside;
    return in.row(c, std::clamp(y, 0, in.height - 1))[std::clamp(x, 0, in.width - 1)];
}

void plainConvolve(Maps<const float> in, const Window& w, int groups, const float* weights, const float* bias,
                   Maps<float> out, Rounding rounding) {
    const int from = in.count / groups;
    const bool plain = w.strideY == w.strideX && w.strideX <= 2 && w.dilationY == 1 && w.dilationX == 1;
    const bool byColumns = from == 1 && rounding == Rounding::fused && w.height == 5 && w.width == 5 && plain;
    for (int o = 0; o < out.count; ++o) {
        for (int y = 0; y < out.height; ++y) {
            for (int x = 0; x < out.width; ++x) {
                float sum = bias ? bias[o] : 0;
                const float* weight = weights + o * from * w.taps();
                for (int c = 0; c < from; ++c, weight += w.taps()) {
                    for (int n = 0; n < w.taps(); ++n) {
                        const int i = byColumns ? n / w.height : n % w.width;
                        const int j = byColumns ? n % w.height : n / w.width;
                        const float p = pixel(in, o / (out.count / groups) * from + c,
                                              x * w.strideX - w.left + i * w.dilationX,
                                              y * w.strideY - w.top + j * w.dilationY, w);
                        const float factor = weight[j * w.width + i];
                        sum = kFuses && rounding == Rounding::fused ? std::fma(factor, p, sum)
                                                                    : sum + factor * p;
                    }
                }
                out.row(o, y)[x] = sum;
            }
        }
    }
}

struct Case {
    int in, height, width, out, groups;
    Window window;
    int gap = 0;
    bool bias = true;
    Rounding rounding = Rounding::fused;
};

int outSize(int size, int border, int kernel, int dilation, int stride) {
    return (size + border - (kernel - 1) * dilation - 1) / stride + 1;
}

/// Bit for bit: both add the same terms in the same order.
void expectPlain(const Case& c) {
    const Window& w = c.window;
    TestMaps in(c.in, c.height, c.width, c.gap, 1);
    const int height = outSize(c.height, 2 * w.top, w.height, w.dilationY, w.strideY);
    const int width = outSize(c.width, 2 * w.left, w.width, w.dilationX, w.strideX);
    TestMaps out(c.out, height, width, c.gap, 2), expected(c.out, height, width, c.gap, 2);
    TestMaps weights(1, 1, c.out * c.in / c.groups * w.taps(), 0, 3), bias(1, 1, c.out, 0, 4);
    const float* const b = c.bias ? bias.floats().data() : nullptr;
    ASSERT_EQ(convolve(in.maps(), w, c.groups, weights.floats().data(), b, out.maps(), c.rounding),
              Status::ok);
    plainConvolve(in.maps(), w, c.groups, weights.floats().data(), b, expected.maps(), c.rounding);
    EXPECT_EQ(out.floats(), expected.floats())
        << c.in << " maps of " << c.width << " x " << c.height << " to " << c.out << " in " << c.groups
        << " groups, window " << w.width << " x " << w.height << ", stride " << w.strideX << " x "
        << w.strideY << ", dilation " << w.dilationX << " x " << w.dilationY << ", gap " << c.gap;
}

TEST(Convolve, EqualsThePlainSumAtEveryWidth) {
    for (int width = 1; width <= 50; ++width) {
        for (const int side : {1, 3}) {
            const Window window{.height = side, .width = side, .top = side / 2, .left = side / 2};
            expectPlain({3, 5, width, 6, 1, window});
            expectPlain({3, 5, width, 3, 3, window});
        }
    }
}

TEST(Convolve, SeesWhatIsOutsideBelowTheLastRow) {
    const Window window{.height = 1, .width = 1, .outside = 2};
    TestMaps in(3, 4, 5, 0, 1), out(6, 7, 5, 0, 2), expected(6, 7, 5, 0, 2), weights(1, 1, 18, 0, 3);
    ASSERT_EQ(convolve(in.maps(), window, 1, weights.floats().data(), nullptr, out.maps()), Status::ok);
    plainConvolve(in.maps(), window, 1, weights.floats().data(), nullptr, expected.maps(), Rounding::fused);
    EXPECT_EQ(out.floats(), expected.floats());
}

TEST(Convolve, EqualsThePlainSumForAllWindowsAndGroups) {
    const Window cases[] = {
        {.height = 5, .width = 5, .strideY = 2, .strideX = 2, .top = 2, .left = 2},
        {.height = 1, .width = 7, .left = 3, .outside = 0.5f},
        {.height = 3, .width = 2, .strideY = 1, .strideX = 3, .top = 1, .repeatEdge = true},
        {.height = 3, .width = 3, .dilationY = 2, .dilationX = 4, .top = 5, .left = 5, .repeatEdge = true},
        {.height = 2, .width = 3, .strideY = 3, .strideX = 2, .dilationX = 3, .left = 4},
        {.height = 1, .width = 1, .strideY = 2, .strideX = 2},
        {.height = 4, .width = 4, .strideY = 4, .strideX = 4},
    };
    for (const Window& window : cases) {
        for (const int groups : {1, 2, 6}) {
            expectPlain({6, 13, 41, 12, groups, window});
            expectPlain({6, 13, 41, 18, groups, window, 5, false});
            expectPlain({6, 13, 41, 18, groups, window, 5, true, Rounding::separate});
        }
    }
}

TEST(Convolve, EqualsThePlainSumOnLargeMaps) {
    expectPlain({6, 29, 53, 10, 1, {}});
    expectPlain({2, 90, 120, 5, 1, {.height = 3, .width = 3, .top = 1, .left = 1}});
    expectPlain(
        {2, 90, 121, 2, 2, {.height = 3, .width = 3, .strideY = 2, .strideX = 2, .top = 1, .left = 1}});
}

TEST(Convolve, SumsDeeperThanABlockKeepTheirOrder) {
    expectPlain({300, 9, 23, 5, 1, {}});
    expectPlain({300, 9, 23, 5, 1, {}, 0, true, Rounding::separate});
    expectPlain({40, 9, 23, 9, 1, {.height = 3, .width = 3, .top = 1, .left = 1}});
}

TEST(Convolve, BandsOfRowsGiveTheWhole) {
    TestMaps in(4, 21, 17, 0, 1), whole(4, 11, 9, 0, 2), bands(4, 11, 9, 0, 2),
        weights(1, 1, 4 * 4 * 9, 0, 3);
    for (const int groups : {1, 4}) {
        Window window{.height = 3, .width = 3, .strideY = 2, .strideX = 2, .top = 1, .left = 1};
        ASSERT_EQ(convolve(in.maps(), window, groups, weights.floats().data(), nullptr, whole.maps()),
                  Status::ok);
        for (const int first : {0, 5}) {
            Maps<float> band = bands.maps();
            band.data = band.row(0, first);
            band.height = first ? 6 : 5;
            window.top = 1 - first * 2;
            ASSERT_EQ(convolve(in.maps(), window, groups, weights.floats().data(), nullptr, band),
                      Status::ok);
        }
        EXPECT_EQ(bands.floats(), whole.floats());
    }
}

TEST(Convolve, ReportsMissingMemory) {
    TestMaps in(2, 20, 20, 0, 1), out(2, 20, 20, 0, 2), weights(1, 1, 36, 0, 3);
    const Window window{.height = 3, .width = 3, .top = 1, .left = 1};
    for (const int groups : {1, 2}) {
        for (int n = 1;; ++n) {
            const test::FailAllocation fail(n);
            const Status status =
                convolve(in.maps(), window, groups, weights.floats().data(), nullptr, out.maps());
            if (!fail.happened()) break;
            EXPECT_EQ(status, Status::noMemory) << "allocation " << n;
        }
    }
}

}  // namespace
}  // namespace tov
