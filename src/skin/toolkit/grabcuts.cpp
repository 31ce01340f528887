// Every pixel hangs on skin and on the rest as strongly as its colour resembles theirs, and on its neighbours
// as strongly as it resembles them. The cheapest cut goes where colours change.
#include "skin/toolkit/shared_counters.h"
#include "tovalin/toolkit/skin_math.h"
#include "tovalin/toolkit/skin_matting.h"

namespace {

using namespace tov::skin;
using tov::div0;
using tov::truncSat;

// Owns the arrays of a flow graph and frees them on every way out, including the early returns of
// MSKD_TRY. The base starts zeroed, and copying is forbidden because two copies would free the
// same arrays.
struct Graph : MskdGraph {
    PlatMemHandle memory;
    explicit Graph(PlatMemHandle m) : MskdGraph{}, memory(m) {}
    ~Graph() { kfvideomskd_Free_Fgraph(memory, this); }
    Graph(const Graph&) = delete;
    Graph& operator=(const Graph&) = delete;

    // Has a meaning once kfvideomskd_MaxFlow has run. Nodes are numbered in the order they were
    // added, so callers add them all before they tie or join any.
    bool onSinkSide(uint32_t i) const { return nodes[i].flags & 1; }
};

bool isKnown(const MskdImg& image) {
    return image.format == MSKD_BGR || image.format == MSKD_YUV444 || image.format == MSKD_YUYV;
}

/// How strongly two neighbours hold together: by luma alone in YUYV images.
struct Likeness {
    const MskdImg& image;
    int64_t packed, luma;

    // Divides a constant by the squared colour difference plus one, so equal pixels get the whole
    // constant and there is no division by zero. With packed = 147456000, a difference of 10 in
    // each of three channels gives d = 300 and 147456000 / 301 = 489887.
    int64_t operator()(int x, int y, int x2, int y2) const {
        const uint8_t* const a = image.plane[0] + int64_t{y} * image.pitch[0];
        const uint8_t* const b = image.plane[0] + int64_t{y2} * image.pitch[0];
        // YUYV takes two bytes a pixel with luma in the even ones, hence 2 * x, where the other
        // formats take three.
        if (image.format == MSKD_YUYV) return luma / (squared(a[2 * x] - b[2 * x2]) + 1);
        int64_t d = 0;
        for (int c = 0; c < 3; ++c) d += squared(a[3 * x + c] - b[3 * x2 + c]);
        return packed / (d + 1);
    }
};

void join(MskdGraph& graph, uint32_t a, uint32_t b, int64_t strength) {
    if (strength > 0) kfvideomskd_Add_Edge(&graph, a, b, strength, strength);
}

/// How much rarer than the most common colour; 15 for one that never occurs.
int64_t rarity(int64_t most, int64_t count) {
    // Zero is tested first because it has no logarithm. Adding 0.5 before the cast rounds to the
    // nearest whole number. The video cut passes the number of counted pixels as `most`, so there
    // the result tells how small the colour's share is.
    return count == 0 ? 15 : static_cast<int64_t>(static_cast<double>(LLOG(most) - LLOG(count)) + 0.5);
}

/// The seeds' colours: mean, spread and histogram.
struct SeedColours {
    int64_t mean[3], reciprocal[3];
    const MskdHist& histogram;
    int64_t common;  ///< strength of the most common colour
    bool yuyv;

    // The model holds three means, then three spreads. 167772160 is 10 * 2^24, so after the shift
    // by 24 in tie() a colour whose count equals the peak adds about 10 to the source, and about
    // 20 in YUYV.
    SeedColours(const int64_t* model, const MskdHist& h, bool isYuyv)
        : histogram(h), common(div0<int64_t>(isYuyv ? 335544320 : 167772160, h.peak)), yuyv(isYuyv) {
        for (int i = 0; i < 3; ++i) {
            mean[i] = model[i];
            // Fixed point with 16 fractional bits; the added one covers a spread of zero. A spread
            // of 63 gives 65536 / 64 = 1024.
            reciprocal[i] = 65536 / (model[3 + i] + 1);
        }
    }

    // The sink weight is 0.2 of half the scaled distance plus 0.8 of the rarity, as 13107 and
    // 52428 are those shares of 65536. With reciprocal 1024, a pixel 32 off in one channel has
    // away = 16 << 16. If its colour never occurs, sink is (8 * 13107 + 15 * 52428) >> 16 = 13,
    // and source is (167772160 / 17) >> 24 = 0.
    void tie(MskdGraph& graph, uint32_t node, Colour p, uint8_t seed, int32_t prior) const {
        const int64_t away = squared(p.a - mean[0]) * reciprocal[0] + squared(p.b - mean[1]) * reciprocal[1] +
                             squared(p.c - mean[2]) * reciprocal[2];
        const MskdHist& h = histogram;
        const int64_t count = h.data[binOf(p, h.bins0, h.bins1, h.bins2)];
        int64_t sink = ((away >> 17) * 13107 + rarity(h.peak, count) * 52428) >> 16;
        int64_t source = (167772160 / ((away >> 16) + 1) + count * common) >> 24;
        if (seed == 255) source += 100;
        // Outside YUYV a seed of 0 wipes the source weight, so colour can't pull the pixel to
        // skin; only its neighbours still can. In YUYV the prior takes that part.
        if (!yuyv && seed == 0) {
            source = 0;
            sink += 50;
        }
        if (prior > 0) sink += 2 * int64_t{prior};
        // The shift brings both weights to the scale of Likeness, whose largest value here is 2250
        // << 16, or 450 << 16 in YUYV.
        kfvideomskd_Set_t_Weight(&graph, node, source << 16, sink << 16);
    }
};

/// Ties every pixel to skin and the rest.
int32_t tieAll(PlatMemHandle memory, const MskdImg& image, const MskdMyImg& seeds, const MskdMyImg* prior,
               MskdGraph& graph) {
    if (image.format == MSKD_YUV444) return MSKD_INVALID;  // the weights below are for the other formats
    const bool yuyv = image.format == MSKD_YUYV;
    int64_t model[6] = {};
    MSKD_TRY(kfvideomskd_Regn_Gauss(&image, &seeds, model));
    const MskdHist empty = yuyv ? MskdHist{8, 32, 32, 0, nullptr} : MskdHist{16, 16, 16, 0, nullptr};
    OwnHist skin(memory, empty);
    MSKD_TRY(kfvideomskd_HistCreate(memory, &skin));
    // The seed's value is its weight, so pixels with seed 0 leave no trace in the histogram.
    countShared(image, seeds, skin, [](uint8_t seed) { return seed; });
    if (yuyv && skin.peak == 0) return MSKD_NO_SCALE;
    const SeedColours colours(model, skin, yuyv);
    const auto seed = bytesOf(seeds);
    forColours(image, [&](int x, int y, Colour p) {
        // The prior is read for YUYV alone, where the caller has checked that it isn't null.
        const int32_t far = yuyv ? wordsOf(*prior).at(x, y) : 0;
        colours.tie(graph, static_cast<uint32_t>(y * image.width + x), p, seed.at(x, y), far);
    });
    return 0;
}

}  // namespace

int32_t kfvideomskd_Grabcuts_Img(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* seeds,
                                 const __tag_rect* rect, const MskdMyImg* out, const MskdMyImg* prior) {
    if (!image || !seeds || !rect || !out) return MSKD_NULL;
    const bool yuyv = image->format == MSKD_YUYV;
    if (yuyv && !prior) return MSKD_NULL;
    const int width = image->width, height = image->height;
    const int64_t pixels = int64_t{width} * height;
    // At most 81910 pixels pass: 320 x 240 = 76800 does, 360 x 240 = 86400 doesn't.
    if (pixels + 10 > 81920) return MSKD_TOO_LARGE;
    const auto result = bytesOf(*out);
    if (!isKnown(*image)) {
        // An image of another format counts as skin everywhere, and that is a success.
        forPlacesOf(result, [&](int x, int y) { result.at(x, y) = 255; });
        return 0;
    }
    Graph graph(memory);
    // Each pixel joins at most two neighbours, right and below, and each join carries a strength
    // both ways, hence four per pixel.
    MSKD_TRY(kfvideomskd_Alloc_Fgraph(memory, &graph, static_cast<uint32_t>(pixels + 10),
                                      static_cast<uint32_t>(4 * pixels)));
    for (int64_t i = 0; i < pixels; ++i) kfvideomskd_Add_Node(&graph);
    MSKD_TRY(tieAll(memory, *image, *seeds, prior, graph));

    const Likeness likeness{*image, 147456000, 29491200};
    forPlacesOf(*image, [&](int x, int y) {
        const auto i = static_cast<uint32_t>(y * width + x);
        // In YUYV the last column has no links downwards and the last row none sideways, so the
        // bottom right pixel stands alone. In BGR the first column stands alone except in the last
        // row, where it joins to the right.
        const bool lastX = x == width - 1, lastY = y == height - 1;
        // Which pixels at the edges stand alone was tuned into the weights above.
        const bool down = !lastY && (yuyv ? !lastX : x > 0),
                   right = !lastX && (yuyv ? !lastY : x > 0 || lastY);
        if (down) join(graph, i, i + static_cast<uint32_t>(width), likeness(x, y, x, y + 1));
        if (right) join(graph, i, i + 1, likeness(x, y, x + 1, y));
    });
    MSKD_TRY(kfvideomskd_MaxFlow(memory, &graph));
    forPlacesOf(result, [&](int x, int y) {
        result.at(x, y) = graph.onSinkSide(static_cast<uint32_t>(y * width + x)) ? 0 : 255;
    });
    return 0;
}

// Cuts just the open pixels of the trimap, those of value 128; the others keep their side and take
// no part in the graph. The result may be written over the trimap, since each pixel reads its own
// value before it is written.
int32_t kfvideomskd_Grabcuts_video(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* trimap,
                                   const MskdHistPair* colours, const MskdMyImg* out) {
    if (!image || !trimap || !colours || !out || !colours->fg || !colours->bg) return MSKD_NULL;
    constexpr uint8_t kOpen = 128;
    const auto open = bytesOf(*trimap), result = bytesOf(*out);
    const OwnImage places(memory, image->width, image->height, 32);
    if (!places) return MSKD_NO_MEMORY;
    const auto node = wordsOf(*places);
    int32_t count = 0;
    // Open pixels get consecutive node numbers, and -1 marks the settled ones.
    forPlacesOf(open, [&](int x, int y) { node.at(x, y) = open.at(x, y) == kOpen ? count++ : -1; });
    Graph graph(memory);
    MSKD_TRY(kfvideomskd_Alloc_Fgraph(memory, &graph, static_cast<uint32_t>(count) + 50,
                                      4 * static_cast<uint32_t>(count) + 50));
    for (int32_t i = 0; i < count; ++i) kfvideomskd_Add_Node(&graph);

    if (isKnown(*image)) {
        // YUYV histograms must have been made with 32 bins a channel, whatever `bins` says.
        const int64_t n = image->format == MSKD_YUYV ? 32 : colours->bins;
        forColours(*image, [&](int x, int y, Colour p) {
            if (node.at(x, y) < 0) return;
            const int64_t bin = binOf(p, n, n, n);
            // A colour rare in the background pulls to skin, and one rare in the foreground pulls
            // away. One that never occurs gives 15 * 65536 = 983040, a tenth of the strongest link
            // of 9830400 below.
            kfvideomskd_Set_t_Weight(&graph, static_cast<uint32_t>(node.at(x, y)),
                                     rarity(colours->bgCount, colours->bg[bin]) * 65536,
                                     rarity(colours->fgCount, colours->fg[bin]) * 65536);
        });
        const Likeness likeness{*image, 9830400, 3276800};
        // Stops one short of the right and bottom edges because each step reads x + 1 and y + 1.
        // Pixels there are still linked to from the left or from above.
        forPlaces({0, 0, image->width - 1, image->height - 1}, [&](int x, int y) {
            const int32_t own = node.at(x, y), below = node.at(x, y + 1), right = node.at(x + 1, y);
            const auto tie = [&](int32_t other, int64_t strength) {
                join(graph, static_cast<uint32_t>(own), static_cast<uint32_t>(other), strength);
            };
            if (own >= 0 && below >= 0) tie(below, likeness(x, y, x, y + 1));
            if (own >= 0 && right >= 0) tie(right, likeness(x, y, x + 1, y));
        });
    }
    MSKD_TRY(kfvideomskd_MaxFlow(memory, &graph));
    forPlacesOf(result, [&](int x, int y) {
        const bool skin = node.at(x, y) < 0 ? open.at(x, y) == 255
                                            : !graph.onSinkSide(static_cast<uint32_t>(node.at(x, y)));
        result.at(x, y) = skin ? 255 : 0;
    });
    return 0;
}
