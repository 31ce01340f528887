/*
 * Checks the gains that CellGains interpolates for each sample against meanGain, which works them
 * out in floating point from the definition. A gain is the mean over the nine cells around a
 * place, weighted by how near each cell is and by how much its level is like the place's own.
 * create() takes the mosaic and the grid once, then fill() writes one line of gains at a time.
 */
#include "hdr/merge/cell_gains.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

constexpr int kBlack = 64;

/// A level of the samples in a square, whose edges may lie beyond the mosaic's.
double levelOf(Plane<const uint16_t> mosaic, int x0, int y0, int size) {
    // Samples past the right or lower edge repeat the last one, so squares that stick out still
    // have size * size samples.
    int sum = 0;
    for (int y = y0; y < y0 + size; ++y)
        for (int x = x0; x < x0 + size; ++x)
            sum += mosaic.at(std::min(x, mosaic.width - 1), std::min(y, mosaic.height - 1));
    // The mean is scaled by 4 to index the table: 564 throughout gives 2256 - 256 = 2000. Levels
    // below black count as 0.
    return KME_Gamma_Table8[std::clamp(4 * sum / (size * size) - 4 * kBlack, 0, 4095)];
}

double meanGain(Plane<const uint16_t> mosaic, Plane<const int16_t> gains, int x, int y) {
    // The four samples of a 2 x 2 square share one level, and hence one gain.
    const double own = levelOf(mosaic, x & ~1, y & ~1, 2);
    // A quadratic spline over three cells, at the middle of the pair of samples.
    const auto nearness = [](int sample, int cell) {
        // `t` is 0.125, 0.375, 0.625 or 0.875 for the four pairs in a cell. In the first pair the
        // cell before gets 0.383, the own cell 0.609 and the one after 0.008, which make 1.
        const double t = (sample % 8 / 2 + 0.5) / 4, before = (1 - t) * (1 - t) / 2, after = t * t / 2;
        return cell < 0 ? before : cell > 0 ? after : 1 - before - after;
    };
    double all = 0, sum = 0;
    for (int j = -1; j <= 1; ++j)
        for (int i = -1; i <= 1; ++i) {
            // Beyond the grid the outermost cell stands in, so it may count several times.
            const int col = std::clamp(x / 8 + i, 0, gains.width - 1),
                      row = std::clamp(y / 8 + j, 0, gains.height - 1);
            const double apart = own - levelOf(mosaic, 8 * col, 8 * row, 8);
            // Levels that are 30 apart give 1 + 900 / 300 = 4, which leaves a sixteenth of the
            // weight.
            const double weight = nearness(x, i) * nearness(y, j) / std::pow(1 + apart * apart / 300, 2);
            all += weight;
            sum += weight * gains.at(col, row);
        }
    // Unlike cells lose weight, so the sum has to be divided by what is left.
    return sum / all;
}

/// Between cells of black, white and noise, whose gains have nothing in common; at sizes that end within a
/// cell, and where the gains end before the mosaic.
TEST(CellGains, AreTheMeanOfCellsThatAreNearAndAlike) {
    std::mt19937 random(3);
    const struct {
        int width, height, cols, rows, x0, x1;
    } cases[] = {
        {200, 40, 25, 5, 0, 200}, {93, 21, 12, 3, 13, 90}, {94, 30, 10, 2, 0, 94}, {6, 4, 1, 1, 0, 6}};
    for (const auto& c : cases) {
        std::vector<uint16_t> samples(static_cast<size_t>(c.width * c.height));
        for (int i = 0; i < c.width * c.height; ++i) {
            // Patches of 11 x 7 samples don't line up with cells of 8 x 8, so many cells hold a
            // mixture.
            const int kind = (i % c.width / 11 + i / c.width / 7) % 3;
            samples[static_cast<size_t>(i)] = static_cast<uint16_t>(kind == 0   ? random() % 1024
                                                                    : kind == 1 ? random() % kBlack
                                                                                : 1023 - random() % 8);
        }
        std::vector<int16_t> grid(static_cast<size_t>(c.cols * c.rows));
        for (int16_t& gain : grid) gain = static_cast<int16_t>(random() % 1000);
        const Plane<const uint16_t> mosaic = {samples.data(), c.width, c.height, 2 * c.width};
        // Pitches are in bytes, two for each value.
        const Plane<const int16_t> gains = {grid.data(), c.cols, c.rows, 2 * c.cols};

        CellGains cells;
        ASSERT_EQ(cells.create(nullptr, mosaic, gains, kBlack), Status::ok);
        std::vector<int16_t> line(static_cast<size_t>(c.width + CellGains::kMargin));
        for (int y = 0; y < c.height; ++y) {
            // Rows 2n and 2n + 1 both ask for the line of row 2n.
            cells.fill(mosaic, y & ~1, c.x0, c.x1, line.data());
            // Rounding to a whole number accounts for 0.5 of the tolerance.
            for (int x = c.x0; x < c.x1; ++x)
                ASSERT_NEAR(line[static_cast<size_t>(x)], meanGain(mosaic, gains, x, y), 0.501)
                    << c.width << " wide, at " << x << ", " << y;
        }
    }
}

}  // namespace
}  // namespace tov
