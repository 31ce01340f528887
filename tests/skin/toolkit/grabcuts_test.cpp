/*
 * Checks that the mask cut out by kfvideomskd_Grabcuts_Img costs as little as a mask can. A random
 * Scene supplies picture, seeds and prior, and keeps the colours in plain rows. From these, Prices
 * works out with integers what each pixel costs as skin or as something else, and what it costs to
 * part two neighbours. The price of the returned mask must then equal the maximum flow through a
 * graph with the same prices, which is the price of the cheapest cut.
 */
#include <gtest/gtest.h>

#include <vector>

#include "pictures.h"
#include "tovalin/toolkit/skin_matting.h"

namespace tov::test {
namespace {

int64_t square(int64_t x) { return x * x; }

/// A small picture with all that its cut goes by, pixel after pixel.
struct Scene {
    int64_t format;
    int width, height;
    OwnPicture image{nullptr};
    OwnImage seeds, prior;
    std::vector<std::array<int64_t, 3>> colours;

    // Needs a width of 2 or more, so that both sides of the edge get a column.
    Scene(int64_t f, int w, int h, Random& random)
        : format(f), width(w), height(h), seeds(nullptr, w, h), prior(nullptr, w, h, 32) {
        const int grain = random(0, 60), edge = random(1, w - 1);
        std::vector<Yuv> noisy(static_cast<size_t>(w * h));
        for (size_t i = 0; i < noisy.size(); ++i) {
            // The largest base value is 150 and the largest grain 60, so the sum of 210 still fits
            // a byte.
            const auto about = [&](int c) { return static_cast<uint8_t>(c + random(0, grain)); };
            const bool skin = static_cast<int>(i) % w < edge;
            noisy[i] = {about(skin ? 130 : 60), about(skin ? 90 : 150), about(skin ? 150 : 100)};
        }
        const auto at = [&](int x, int y) { return noisy[static_cast<size_t>(y * w + x)]; };
        fillPicture(image, format, w, h, at);
        // A view into the prior's own memory: the seed callback below fills both images in one
        // pass.
        const auto far = skin::wordsOf(*prior);
        fill(seeds, [&](int x, int y) {
            far.at(x, y) = random(-4, 4);
            // Left of the edge three pixels in four become sure seeds of 255; the others, and
            // those right of the edge, get 0, 50 or 100.
            return x < edge && random(0, 3) ? 255 : random(0, 2) * 50;
        });
        skin::forPlacesOf(far, [&](int x, int y) {
            // Two YUYV pixels share one chroma pair, so pixel 5 is kept with the chroma of pixel
            // 4.
            const Yuv p = at(x, y), pair = format == MSKD_YUYV ? at(x & ~1, y) : p;
            colours.push_back({p.y, pair.u, pair.v});
        });
    }
    const std::array<int64_t, 3>& at(int x, int y) const {
        return colours[static_cast<size_t>(y * width + x)];
    }
};

/// The price of a pixel as skin and as something else, and that of an edge between two neighbours.
struct Prices {
    // Price as skin first, as something else second. The place in this list is also the node
    // number in least().
    std::vector<std::array<int64_t, 2>> pixels;
    struct Edge {
        int a, b;
        int64_t price;
    };
    std::vector<Edge> edges;

    explicit Prices(const Scene& s) {
        const bool yuyv = s.format == MSKD_YUYV;
        int64_t model[6] = {};
        EXPECT_EQ(kfvideomskd_Regn_Gauss(&s.image, s.seeds.get(), model), 0);
        std::vector<int64_t> counters[2] = {std::vector<int64_t>(8192), std::vector<int64_t>(8192)};
        // 8 x 32 x 32 makes 8192 bins and 16 x 16 x 16 makes 4096, so the counters suffice for
        // both.
        const std::array<int64_t, 3> bins =
            yuyv ? std::array<int64_t, 3>{8, 32, 32} : std::array<int64_t, 3>{16, 16, 16};
        MskdHist skin{bins[0], bins[1], bins[2], 0, counters[0].data()}, rest = skin;
        // The copy of skin still points to the counters of skin; without its own, both histograms
        // would add up in one.
        rest.data = counters[1].data();
        EXPECT_EQ((yuyv ? kfvideomskd_Hist_TriLinear_YUYV : kfvideomskd_Histo_TriLinear_BGR)(
                      &s.image, s.seeds.get(), &skin, &rest),
                  0);
        for (int y = 0; y < s.height; ++y)
            for (int x = 0; x < s.width; ++x) {
                const auto& c = s.at(x, y);
                int64_t away = 0, bin = 0;
                for (size_t k = 0; k < 3; ++k) {
                    // The added 1 keeps the division defined where the model's spread is 0.
                    away += square(c[k] - model[k]) * (65536 / (model[3 + k] + 1));
                    // Builds the bin number digit by digit: with 16 bins, the colour 130, 90, 150
                    // falls into 8, 5 and 9, which gives (8 * 16 + 5) * 16 + 9 = 2137.
                    bin = bin * bins[k] + c[k] * bins[k] / 256;
                }
                // Rounded logarithm of how much rarer the bin is than the fullest one: 2 against a
                // peak of 40 gives 3, and an empty bin counts as 15.
                const int64_t n = skin.data[bin], seed = s.seeds->rows[y][x],
                              rare = n ? static_cast<int64_t>(LLOG(skin.peak) - LLOG(n) + 0.5) : 15;
                // Distance and rarity weigh about 0.2 and 0.8. The other price runs the opposite
                // way: it rises as the colour nears the model or its bin fills up.
                int64_t asSkin = ((away >> 17) * 13107 + rare * 52428) >> 16,
                        asRest = ((10 << 24) / ((away >> 16) + 1) +
                                  n * ((yuyv ? 20 : 10) * (1 << 24) / skin.peak)) >>
                                 24;
                if (seed == 255) asRest += 100;
                if (!yuyv && seed == 0) {
                    asRest = 0;
                    asSkin += 50;
                }
                if (yuyv) asSkin += 2 * std::max(skin::wordsOf(*s.prior).at(x, y), 0);
                const bool counts = !yuyv || x < s.width / 2 * 2;  // half a pair has no colour
                // The shift brings pixel prices to the scale of the edges. Pixels without a colour
                // are stored too, at no cost either way, or later node numbers would slip.
                pixels.push_back({counts ? asSkin << 16 : 0, counts ? asRest << 16 : 0});
                addEdges(s, x, y);
            }
    }
    // Looks right and down only, so that no pair of neighbours is counted twice.
    void addEdges(const Scene& s, int x, int y) {
        const bool yuyv = s.format == MSKD_YUYV, lastX = x == s.width - 1, lastY = y == s.height - 1;
        const auto add = [&](int x2, int y2) {
            const auto &a = s.at(x, y), &b = s.at(x2, y2);
            // YUYV neighbours are compared by luma alone. A difference of 9 costs 29491200 / 82 =
            // 359648 to cut, equal ones the full 29491200.
            const int64_t luma = square(a[0] - b[0]), all = luma + square(a[1] - b[1]) + square(a[2] - b[2]);
            edges.push_back(
                {y * s.width + x, y2 * s.width + x2, yuyv ? 29491200 / (luma + 1) : 147456000 / (all + 1)});
        };
        // The first column of BGR images hangs together in its last row only, the last row and column of
        // YUYV ones don't at all.
        if (!lastY && (yuyv ? !lastX : x > 0)) add(x, y + 1);
        if (!lastX && (yuyv ? !lastY : x > 0 || lastY)) add(x + 1, y);
    }
    int64_t of(const OwnImage& mask) const {
        int64_t sum = 0;
        const auto isSkin = [&](int i) { return mask->rows[i / mask->width][i % mask->width] == 255; };
        for (size_t i = 0; i < pixels.size(); ++i) sum += pixels[i][isSkin(static_cast<int>(i)) ? 0 : 1];
        for (const Edge& e : edges) sum += isSkin(e.a) != isSkin(e.b) ? e.price : 0;
        return sum;
    }
    int64_t least() const {
        MskdGraph graph;
        const auto count = static_cast<uint32_t>(pixels.size());
        // At most two edges start at a pixel, so this is room for twice their number.
        EXPECT_EQ(kfvideomskd_Alloc_Fgraph(nullptr, &graph, count, 4 * count), 0);
        for (uint32_t i = 0; i < count; ++i) {
            kfvideomskd_Add_Node(&graph);
            kfvideomskd_Set_t_Weight(&graph, i, pixels[i][1], pixels[i][0]);
        }
        // The price is the same in both directions, as a border costs the same whichever side is
        // skin.
        for (const Edge& e : edges)
            kfvideomskd_Add_Edge(&graph, static_cast<uint32_t>(e.a), static_cast<uint32_t>(e.b), e.price,
                                 e.price);
        EXPECT_EQ(kfvideomskd_MaxFlow(nullptr, &graph), 0);
        const int64_t flow = graph.flow;
        kfvideomskd_Free_Fgraph(nullptr, &graph);
        return flow;
    }
};

TEST(Grabcuts, FindTheCheapestMask) {
    Random random(61);
    for (int i = 0; i < 200; ++i) {
        const Scene scene(i % 2 ? MSKD_YUYV : MSKD_BGR, random(3, 14), random(3, 12), random);
        const OwnImage mask(nullptr, scene.width, scene.height);
        const __tag_rect all{0, 0, scene.width, scene.height};
        ASSERT_EQ(kfvideomskd_Grabcuts_Img(nullptr, &scene.image, scene.seeds.get(), &all, mask.get(),
                                           scene.prior.get()),
                  0);
        const Prices prices(scene);
        // Prices are compared and not pixels, since different masks can be equally cheap.
        ASSERT_EQ(prices.of(mask), prices.least()) << i << ": " << scene.width << " x " << scene.height;
    }
}

}  // namespace
}  // namespace tov::test
