#include "skin/toolkit/likelihood.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace tov {
namespace {

constexpr int kBands = 16, kCells = 128;

/// In each band skin fills an ellipse, drawn out from orange to red. It is widest at medium luma, and moves
/// toward gray in bright skin.
void fillBand(int band, uint8_t* cells) {
    const double bright = std::min(band / 8.0, 1.0);
    const double centreU = 31.5 + 10 * bright, centreV = 94 - 4.5 * bright;
    const double size = 0.7 + 0.32 * std::sin(M_PI * (band + 0.5) / kBands);
    constexpr double kEdge = 1.76;  ///< nothing beyond, in radii
    for (int u = 0; u < kCells; ++u) {
        for (int v = 0; v < kCells; ++v) {
            const double along = ((v - centreV) - (u - centreU)) * M_SQRT1_2,
                         across = ((v - centreV) + (u - centreU)) * M_SQRT1_2;
            const double r = std::hypot(along / (24.5 * size), across / (17 * size));
            cells[u * kCells + v] = r <= 1 ? 255
                                    : r < kEdge
                                        ? static_cast<uint8_t>(190 * std::pow((kEdge - r) / (kEdge - 1), 4.1))
                                        : 0;
        }
    }
}

struct Table {
    uint8_t cells[kBands * kCells * kCells];
    Table() {
        for (int band = 0; band < kBands; ++band) fillBand(band, cells + band * kCells * kCells);
    }
};

}  // namespace

const uint8_t* kseSkinLikelihoodTable() {
    static const Table table;
    return table.cells;
}

}  // namespace tov
