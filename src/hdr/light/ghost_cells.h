// Decides about regions of marked cells: has something moved there, and which frame shows it best?
#pragma once

#include "hdr/light/cell_maps.h"
#include "hdr/shot/context.h"

namespace tov {

using LabelMap = Plane<uint16_t>;

struct CellBox {
    int minX, maxX, minY, maxY;
    int width() const { return maxX - minX + 1; }
    int height() const { return maxY - minY + 1; }
    /// Without the border of a map.
    CellBox inside(int mapWidth, int mapHeight) const;
    bool empty() const { return minX > maxX || minY > maxY; }
};

struct CellRegion {
    int size = 0;
    CellBox box{};
    const __tag_point* cells = nullptr;
};

/// Which cells join a region.
enum class Joins { atLeast, atMost, equal };

/// All unlabelled cells that are connected with `seed` get the label. `queue` has room for every cell.
CellRegion growRegion(CellMap map, LabelMap labels, int label, __tag_point seed, int connectivity,
                      Joins joins, int value, const Buf<__tag_point>& queue);

/// What tells moved things from light.
struct GhostScene {
    Plane<const uint16_t> luma;      ///< means of the reference's cells, without a border
    Plane<const int16_t> lumaDelta;  ///< corrections of the dark end, with one; may be null
    const ToneThresholds& tone;
    const SceneLight& light;

    GhostScene(const ShotBlocks& blocks, int reference, const ShotCorrections& corrections,
               const AlignState& align);
};

/// Turns the marks of the others' weights into weights, or into the mark of a mismatch; marks of the
/// reference are left for where another frame takes over. `brightest` may be null. Where almost everything is
/// marked, the frames can't be merged: the outcome's `fallbackCode`.
Status settleGhosts(const GhostScene& scene, CellMap reference, CellMap darkest, CellMap brightest,
                    LabelMap scratch, ShotOutcome& outcome);

}  // namespace tov
