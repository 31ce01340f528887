/*
 * Checks region labelling and what is built on the labels: filters, overlap, growth, outlines and
 * hole filling. Drawings of # and . stand for masks, Regions labels one and frees it, and drawn
 * turns the labels back into text, so that expected maps read as pictures. Random masks are
 * compared with the flood fill in flood, which shares no code with the labelling.
 */
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>
#include <vector>

#include "support/fail.h"
#include "tovalin/toolkit/hdr_regions.h"

namespace {

using Drawing = std::vector<std::string>;
using Bytes = std::vector<uint8_t>;

Bytes pixelsOf(const Drawing& rows) {
    Bytes pixels;
    for (const std::string& row : rows) {
        for (const char c : row) pixels.push_back(c == '#' ? 255 : 0);
    }
    return pixels;
}

// Owns the buffers that Init makes and Clear frees, hence no copies. most limits the labels, and
// label n belongs to regions[n - 1].
struct Regions : KME_TRegionLabel {
    Regions(int w, int h, int most = 256) {
        EXPECT_EQ(KME_TRegionLabel_Init(nullptr, this, 0, 0, w, h, w, h, most), 0);
    }
    explicit Regions(const Drawing& rows, int connectivity = 8, int most = 256)
        : Regions(static_cast<int>(rows[0].size()), static_cast<int>(rows.size()), most) {
        // 255 is the value of the pixels to label; other tests pass 9 or 0.
        KME_TRegionLabel_RegionLabel(nullptr, this, pixelsOf(rows).data(), connectivity, 255, 1);
    }
    ~Regions() { KME_TRegionLabel_Clear(nullptr, this); }
    Regions(const Regions&) = delete;

    /// The map with a digit for each label.
    Drawing drawn() const {
        Drawing rows;
        for (int y = 0; y < height; ++y) {
            rows.emplace_back();
            for (int x = 0; x < width; ++x) {
                // Readable up to label 9; beyond it come the characters that follow the digits.
                rows.back() += labels[y * width + x] ? static_cast<char>('0' + labels[y * width + x]) : '.';
            }
        }
        return rows;
    }
};

struct Found {
    int area, left, top, right, bottom;
    bool operator==(const Found&) const = default;
};

/// The region around a pixel, which it removes from the mask.
Found flood(Bytes& mask, int width, int height, int x, int y, int connectivity) {
    // top stays at y, so the start must be a pixel of the region's first row, as a scan from the
    // top finds it.
    Found found{0, x, y, x, y};
    std::vector<__tag_point> open{{x, y}};
    mask[static_cast<size_t>(y * width + x)] = 0;
    while (!open.empty()) {
        const __tag_point p = open.back();
        open.pop_back();
        found = {found.area + 1, std::min(found.left, p.x), found.top, std::max(found.right, p.x),
                 std::max(found.bottom, p.y)};
        for (int dy = -1; dy <= 1; ++dy) {
            for (int dx = -1; dx <= 1; ++dx) {
                const int nx = p.x + dx, ny = p.y + dy;
                if ((connectivity == 4 && dx && dy) || nx < 0 || ny < 0 || nx >= width || ny >= height)
                    continue;
                uint8_t& pixel = mask[static_cast<size_t>(ny * width + nx)];
                if (pixel) open.push_back({nx, ny});
                // Cleared when pushed and not when popped, or a pixel with several neighbours
                // would be counted more than once.
                pixel = 0;
            }
        }
    }
    return found;
}

TEST(RegionLabel, FindsWhatAFloodFillFinds) {
    std::mt19937 random(7);
    for (int round = 0; round < 300; ++round) {
        const int width = 1 + static_cast<int>(random() % 40), height = 1 + static_cast<int>(random() % 30);
        const int connectivity = round % 2 ? 4 : 8;
        Bytes mask(static_cast<size_t>(width * height));
        for (uint8_t& pixel : mask) pixel = random() % 100 < 30 + random() % 40 ? 9 : 0;

        // No mask has more than 40 * 30 = 1200 pixels, so the limit of 2000 is never met.
        Regions rec(width, height, 2000), self(width, height, 2000);
        KME_TRegionLabel_RegionLabel(nullptr, &rec, mask.data(), connectivity, 9, 1);
        // The Self variant takes its mask from the labels and overwrites it with numbers.
        std::copy(mask.begin(), mask.end(), self.labels);
        ASSERT_EQ(KME_TRegionLabel_RegionLabel_Self(nullptr, &self, connectivity), rec.count);
        Bytes left = mask;
        int regions = 0;
        for (int y = 0; y < height; ++y) {
            for (int x = 0; x < width; ++x) {
                const int at = y * width + x;
                ASSERT_EQ(rec.labels[at] != 0, mask[static_cast<size_t>(at)] != 0);
                // flood has cleared the regions met before, so each one is compared once, at its
                // first pixel in reading order.
                if (!left[static_cast<size_t>(at)]) continue;
                const Found expected = flood(left, width, height, x, y, connectivity);
                ++regions;
                // Self numbers regions in that order, while the other starts from the right, so
                // for rec only the region behind the label is compared and not the number.
                ASSERT_EQ(self.labels[at], regions);
                for (const KmeRegionItem& r :
                     {rec.regions[rec.labels[at] - 1], self.regions[self.labels[at] - 1]}) {
                    ASSERT_EQ((Found{r.area, r.left, r.top, r.right, r.bottom}), expected) << x << ' ' << y;
                }
            }
        }
        ASSERT_EQ(rec.count, regions);
    }
}

TEST(RegionLabel, NumbersFromTheRightAndStopsAtItsLimit) {
    const Drawing rows{"#.#.#", "#...#", ".#.#."};
    EXPECT_EQ(Regions(rows).drawn(), (Drawing{"3.2.1", "3...1", ".3.1."}));
    EXPECT_EQ(Regions(rows, 4).drawn(), (Drawing{"3.2.1", "3...1", ".5.4."}));
    // A limit of 3 leaves labels 1 and 2, and the pixels of the third region get none.
    EXPECT_EQ(Regions(rows, 8, 3).drawn(), (Drawing{"..2.1", "....1", "...1."}));
}

TEST(RegionLabel, LabelsAPartOfAnImage) {
    const Bytes image = pixelsOf({"######", "#....#", "#.##.#", "######"});
    Regions rec(3, 2);
    // The map is 3 x 2 but reads from column 1, row 1 of an image with rows 6 apart, and the value
    // 0 picks its background.
    rec.left = 1;
    rec.top = 1;
    rec.pitch = 6;
    KME_TRegionLabel_RegionLabel(nullptr, &rec, image.data(), 8, 0, 1);
    EXPECT_EQ(rec.drawn(), (Drawing{"111", "1.."}));
}

TEST(RegionLabel, RemovesRegionsBySizeAndShape) {
    const Drawing rows{"##.###..", "##.###..", "...###..", "........", "#......."};
    Regions rec(rows);
    EXPECT_EQ(KME_GetMaxRegionArea(&rec), 9);
    // With 0 at the end all three regions stay, and with 1 only the 3 x 3 block does.
    EXPECT_EQ(KME_SD_Filter_Size(nullptr, &rec, 100, 1, 2, 3, 0), 3);
    EXPECT_EQ(KME_SD_Filter_Size(nullptr, &rec, 100, 1, 2, 3, 1), 1);
    EXPECT_EQ(rec.drawn(), (Drawing{"...111..", "...111..", "...111..", "........", "........"}));
    EXPECT_EQ(rec.regions[0].area, 9);

    // With 8 neighbours the diagonal is one region, 40 pixels in a box of 1600.
    Drawing line(40, std::string(40, '.'));
    for (size_t i = 0; i < 40; ++i) line[i][i] = '#';
    Regions diagonal(line, 8);
    EXPECT_EQ(KME_SD_Filter_Shape(nullptr, &diagonal, 0, 1), 0);
}

TEST(RegionLabel, ComparesAndCopiesRegions) {
    Regions a({"....##", "....##", "#.....", "#....."}), b({"......", "....##", "....##", "......"});
    __tag_point centre{};
    EXPECT_EQ(KME_GetRegionCentroid(&a, 1, &centre), 0);
    EXPECT_EQ(centre.x, 0);
    // Rows 2 and 3 average 2.5, which is rounded down.
    EXPECT_EQ(centre.y, 2);
    EXPECT_EQ(KME_GetRegionCentroid(&a, 2, &centre), TOV_INVALID);
    EXPECT_EQ(KME_AndRegion(&a, 0, &b, 0), 2);
    EXPECT_EQ(KME_AndRegion(&a, 1, &b, 0), 0);
    EXPECT_EQ(KME_CountRegionOverlap(&b, 0, &a), 2);
    int32_t similar = 0;
    EXPECT_EQ(KME_IsRegionSimilar(&a, 0, &b, 0, &similar), 0);
    EXPECT_EQ(similar, 1);

    const __tag_point up{-1, -2}, away{6, 0};
    EXPECT_EQ(KME_CopyRegion(&a, &b, 0, &away), TOV_INVALID);
    // The square moves to columns 3 and 4 and rows -1 and 0, so only its lower row lands on the
    // map. There it becomes region 3 and takes one pixel from region 1.
    EXPECT_EQ(KME_CopyRegion(&a, &b, 0, &up), 0);
    EXPECT_EQ(a.drawn(), (Drawing{"...331", "....11", "2.....", "2....."}));
    EXPECT_EQ(a.regions[2].bottom, 0);
    ASSERT_EQ(KME_GetRegionCentroid(&a, 2, &centre), 0);
    EXPECT_EQ(centre.x, 3) << "b knew its own";
    EXPECT_EQ(centre.y, 0);
    EXPECT_EQ(KME_CopyRegionAllItems(&b, &a), 0);
    EXPECT_EQ(b.drawn(), a.drawn());
    Regions small(3, 2);
    EXPECT_EQ(KME_CopyRegionAllItems(&small, &a), TOV_INVALID);
}

TEST(RegionLabel, MeasuresTheWayToOtherRegions) {
    Regions rec({"#.......", "........", "........", ".......#"});
    const __tag_point from{0, 0};
    // The search starts from point, which need not lie in the region. Another region met at step k
    // gives k + 1: the three steps from 4, 0 to 7, 3 give 4. If none is met within most steps, the
    // result is most + 1.
    const auto radius = [&](int position, __tag_point point, int most) {
        KME_GetMaxRegionGrowRadius(&rec, position, &point, 1, most, 1);
        return rec.regions[position].growRadius;
    };
    EXPECT_EQ(radius(0, from, 20), 21);   // neither on a line nor on a diagonal
    EXPECT_EQ(radius(0, {4, 0}, 20), 4);  // three steps down right
    EXPECT_EQ(radius(0, {4, 0}, 2), 3);
    EXPECT_EQ(radius(0, {4, 0}, 0), 1);
    // A region tagged like this no longer stops the search.
    rec.regions[1].tag = 1;
    EXPECT_EQ(radius(0, {4, 0}, 20), 21);
}

TEST(RegionLabel, WalksAlongEdges) {
    const auto edge = [](const Drawing& rows, int most) {
        const Regions rec(rows);
        std::vector<__tag_point> points(static_cast<size_t>(most));
        points.resize(static_cast<size_t>(KME_TRegionLabel_GetEdgePointList(&rec, points.data(), most, 1)));
        std::string walk;
        // Each point becomes one number, so 23 is column 2, row 3. The walk goes down the left
        // side, along the bottom and up the right.
        for (const __tag_point& p : points) walk += std::to_string(10 * p.x + p.y) + ' ';
        return walk;
    };
    const Drawing square{".....", ".###.", ".###.", ".###."};
    EXPECT_EQ(edge(square, 20), "11 12 13 23 33 32 31 21 ");
    EXPECT_EQ(edge(square, 3), "11 12 13 ");
    EXPECT_EQ(edge({"...", ".#."}, 9), "11 ");
    EXPECT_EQ(edge({"..."}, 9), "");
}

TEST(RegionLabel, FillsHoles) {
    const Drawing ring{"######", "#....#", "#....#", "#.####", "###..."};
    const Regions rec(ring);
    Bytes mask = pixelsOf(ring);
    // The hole of 9 pixels is filled, while the 3 at the lower right touch the border and stay.
    EXPECT_EQ(KME_FillHoleInRegion(&rec, mask.data()), 0);
    EXPECT_EQ(mask, pixelsOf({"######", "######", "######", "######", "###..."}));
    EXPECT_EQ(KME_FillHoleInRegion(nullptr, mask.data()), TOV_INVALID);

    Bytes most = pixelsOf(ring), other(most.size(), 7);
    // Here size decides: a limit of 8 fills the 3 pixels at the border but not the hole of 9. With
    // 9 both go, and other is 0 at all 12.
    EXPECT_EQ(KME_FillCloseHoleInRegion(nullptr, &rec, most.data(), other.data(), 8), 0);
    EXPECT_EQ(most, pixelsOf({"######", "#....#", "#....#", "#.####", "######"}));
    EXPECT_EQ(KME_FillCloseHoleInRegion(nullptr, &rec, most.data(), other.data(), 9), 0);
    EXPECT_EQ(most, Bytes(most.size(), 255));
    EXPECT_EQ(std::count(other.begin(), other.end(), 0), 12);
}

TEST(RegionLabel, MakesMasks) {
    const Regions rec({"#.#", ".#."}, 4);
    Bytes mask(8, 7);
    __tag_PXFR_OFFSCREEN image{TOV_GRAY8, 3, 2, {mask.data()}, {4}};
    EXPECT_EQ(KME_cvtAllRegionToMask(&rec, &image), 0);
    // The fourth byte of each row is padding and keeps its 7.
    EXPECT_EQ(mask, (Bytes{255, 0, 255, 7, 0, 255, 0, 7}));
    image.width = 2;
    EXPECT_EQ(KME_cvtAllRegionToMask(&rec, &image), TOV_INVALID);

    Bytes seeds{1, 0, 3, 4, 0, 5};
    const __tag_rect part{1, 0, 9, 9};
    // Column 0 lies left of part, so 1 and 4 stay, and part may reach past the 3 x 2 map.
    EXPECT_EQ(RegionGrowInRect(nullptr, seeds.data(), mask.data(), 3, 2, 3, 10, &part), 2);
    EXPECT_EQ(seeds, (Bytes{1, 0, 255, 4, 0, 255}));
}

TEST(RegionLabel, SaysWhenMemoryIsMissing) {
    const Drawing rows{"#.#"};
    const int allocations = tov::test::failEachAllocation([&] {
        // Clear runs even if Init fails, so rec has to start zeroed.
        KME_TRegionLabel rec{};
        int status = KME_TRegionLabel_Init(nullptr, &rec, 0, 0, 3, 1, 3, 1, 256);
        if (!status) {
            KME_TRegionLabel_RegionLabel(nullptr, &rec, pixelsOf(rows).data(), 8, 255, 1);
            // Labelling reports failure as a negative count, which is turned into a status here.
            if (rec.count < 0 || KME_TRegionLabel_RegionLabel_Self(nullptr, &rec, 8) < 0) status = 4;
        }
        Bytes mask = pixelsOf(rows);
        if (!status) status = KME_FillCloseHoleInRegion(nullptr, &rec, mask.data(), nullptr, 5);
        KME_TRegionLabel_Clear(nullptr, &rec);
        return status;
    });
    EXPECT_GE(allocations, 6);
}

}  // namespace
