// The first head of two-stage detectors: boxes that may hold something, and the part of a map under each.
#include <algorithm>
#include <cmath>

#include "base/buf.h"
#include "base/numeric.h"
#include "qcnn/kernels/boxes.h"
#include "qcnn/kernels/detection.h"
#include "qcnn/kernels/log.h"
#include "qcnn/kernels/maps.h"

namespace tov {
namespace {

/// Everything about one map of boxes that doesn't change from cell to cell.
struct Frame {
    // The last column and row that a box may reach, and the least side it may have. Image values
    // of 600, 1000 and 2 with iMinSize 16 give right 999, bottom 599 and smallest 32.
    float right, bottom, smallest;

    Box clip(const Box& b) const {
        const auto within = [](float v, float end) { return std::max(std::min(v, end), 0.0f); };
        return {within(b.x1, right), within(b.y1, bottom), within(b.x2, right), within(b.y2, bottom)};
    }
    // Sides count both end pixels, so a box from 10 to 25 is 16 wide. Run it on the clipped box:
    // one that lies mostly outside the image can shrink below the limit.
    bool largeEnough(const Box& b) const {
        return b.x2 - b.x1 + 1 >= smallest && b.y2 - b.y1 + 1 >= smallest;
    }
};

/// Anchor at (x, y), moved and grown by the four values that the network gave for it.
Box decode(const Box& anchor, float x, float y, const float* delta, ptrdiff_t pitch) {
    // Sides are plain differences here, without the extra pixel that largeEnough adds.
    const float width = anchor.x2 - anchor.x1, height = anchor.y2 - anchor.y1;
    // Shifts are fractions of the anchor's side. An anchor 16 wide at x = 32 with a first delta of
    // 0.25 has its middle at 8 + 32 + 4 = 44. The four deltas of a cell lie in neighbouring
    // planes, hence the steps of pitch.
    const float middleX = (width * 0.5f + x) + width * delta[0];
    const float middleY = (height * 0.5f + y) + height * delta[pitch];
    // The network gives the logarithm of the growth, so 0 keeps the side. The result is half the
    // new side, ready to be laid off from the middle: side 16 and delta 0 give 8, so 44 becomes 36
    // to 52.
    const auto grow = [](float by, float side) {
        return static_cast<float>(std::exp(static_cast<double>(by)) * static_cast<double>(side)) * 0.5f;
    };
    const float halfWidth = grow(delta[2 * pitch], width), halfHeight = grow(delta[3 * pitch], height);
    return {middleX - halfWidth, middleY - halfHeight, middleX + halfWidth, middleY + halfHeight};
}

/// Boxes large enough, with their scores. Returns how many.
int collect(const QCNNIMG& scores, const QCNNIMG& deltas, const Buf<Box>& anchors, float stride,
            const Frame& frame, Box* boxes, float* found) {
    int count = 0;
    const int anchorCount = static_cast<int>(anchors.size());
    for (int a = 0; a < anchorCount; ++a) {
        // The first anchorCount planes of scores are skipped; plane anchorCount + a belongs to
        // anchor a, as do the four delta planes from 4 * a.
        const float* score = planeOf(scores, anchorCount + a);
        const float* delta = planeOf(deltas, 4 * a);
        float y = anchors[a].y1;
        for (int h = 0; h < scores.iImgHgt; ++h, y += stride) {
            float x = anchors[a].x1;
            // score and delta run on over the row ends, which works because rows have no gaps.
            // They must advance for dropped boxes too, so the steps stand in the loop header.
            for (int w = 0; w < scores.iImgWth; ++w, x += stride, ++score, ++delta) {
                const Box box = frame.clip(decode(anchors[a], x, y, delta, deltas.iImgPitch));
                if (!frame.largeEnough(box)) continue;
                // Boxes and scores share an index. At most one pair is stored per anchor and cell,
                // which is the size that propose allocates.
                boxes[count] = box;
                found[count++] = *score;
            }
        }
    }
    return count;
}

uint32_t propose(const QCNNIMG& scores, const QCNNIMG& deltas, const float* about, const QCNNPROPOSALPARAM& p,
                 QCNNIMG& out) {
    // Negative counts become 0, and the product is formed in 64 bits so that it can't overflow
    // before the allocation.
    const int64_t anchorCount = int64_t{std::max(p.iRatioNum, 0)} * std::max(p.iScaleNum, 0);
    const auto anchors = Buf<Box>::alloc(anchorCount);
    if (!anchors) {
        QCNN_LOG("Error: Malloc the memory of anchors.\n");
        return 883;
    }
    qcGenerateAnchors(p.iBaseSize, p.iRatioNum, p.pfRatios, p.iScaleNum, p.pfScales,
                      reinterpret_cast<float*>(anchors.data()));
    // Three ratios and three scales make 9 anchors, which need 36 delta planes and 18 score
    // planes. collect picks planes by anchor number and relies on this.
    if (deltas.iImgChnl != 4 * anchorCount || scores.iImgChnl != 2 * anchorCount) {
        QCNN_LOG("Error: The channel of BBox(%d), Score(%d), AnchorNum(%d).\n", deltas.iImgChnl,
                 scores.iImgChnl, static_cast<int>(anchorCount));
        return 884;
    }
    // Both are read cell by cell.
    if (deltas.iImgHgt != scores.iImgHgt || deltas.iImgWth != scores.iImgWth) return 884;
    const int64_t most = anchorCount * pixelsOf(scores);
    const auto boxes = Buf<Box>::alloc(most);
    if (!boxes) {
        QCNN_LOG("Error: Malloc memory of pfProposalRects.\n");
        return 883;
    }
    const auto found = Buf<float>::alloc(most);
    if (!found) {
        QCNN_LOG("Error: Malloc memory of pfProposalScales.\n");
        return 883;
    }
    const auto kept = Buf<int>::alloc(most);
    if (!kept) return 883;

    const Frame frame{about[1] - 1, about[0] - 1, about[2] * static_cast<float>(p.iMinSize)};
    int count = collect(scores, deltas, anchors, static_cast<float>(p.iFeatStride), frame, boxes.data(),
                        found.data());
    // The end is inclusive, so no boxes means -1. The sort must come before the cut below, which
    // keeps just the front of the list.
    qcSortAnchorsByScore(reinterpret_cast<float*>(boxes.data()), found.data(), 0, count - 1);
    if (p.iPreNmsTopN > 0) count = std::min(count, p.iPreNmsTopN);
    // Unlike iPreNmsTopN, where 0 or less means no limit, a limit of 0 or less here leaves no
    // rows.
    const int wanted = std::max(p.iPostNmsTopN, 0);
    const int rows = std::min(thinOut(boxes.data(), count, p.fProposalParam, 1, kept.data()), wanted);

    // The output needs room for wanted boxes of four floats, however few survive: with 300 wanted
    // and 120 left, 180 zero boxes follow, while the height becomes 120.
    Box* const to = reinterpret_cast<Box*>(out.pfImgData);
    for (int k = 0; k < rows; ++k) to[k] = boxes[kept[k]];
    // The next layer goes by the described size.
    std::fill(to + rows, to + wanted, Box{});
    out.iImgChnl = 1;
    out.iImgHgt = rows;
    out.iImgWth = 4;
    out.iImgPitch = 4 * rows;
    return 0;
}

// ---- pooling of regions ----

struct Span {
    // Half open: end is one past the last, and end <= first means empty.
    int first, end;
};

/// Part i of a region that starts at `start`, within the map.
Span partOf(int i, float part, int start, int size) {
    // The start is added in 64 bits and clamped afterwards, so a region far outside the map ends
    // up as an empty span at its edge.
    const auto bound = [=](float v) {
        return static_cast<int>(std::clamp<int64_t>(int64_t{truncSat<int>(v)} + start, 0, size));
    };
    // Starts round down and ends round up, so neighbours may share a row or column: 5 columns in 2
    // parts of 2.5 give 0 to 3 and 2 to 5.
    return {bound(static_cast<float>(i) * part), bound(std::ceil(static_cast<float>(i + 1) * part))};
}

float poolPart(const Maps<const float>& in, int c, Span rows, Span columns, bool maximum) {
    // A part off the map yields 0. Without this exit the next line would read outside the map and
    // the average would divide by zero.
    if (rows.end <= rows.first || columns.end <= columns.first) return 0;
    // Starting from a real sample instead of 0 keeps the maximum right where all samples are
    // negative.
    float most = in.row(c, rows.first)[columns.first], sum = 0;
    for (int y = rows.first; y < rows.end; ++y) {
        for (int x = columns.first; x < columns.end; ++x) {
            const float v = in.row(c, y)[x];
            most = v > most ? v : most;
            sum += v;
        }
    }
    return maximum ? most : sum / static_cast<float>((rows.end - rows.first) * (columns.end - columns.first));
}

void poolRegion(const QCNNIMG& in, const float* region, const QCNNROIPOOLHEAD& p, const QCNNIMG& out) {
    int corner[4];
    // Adding a half before cutting rounds to the nearest cell: at a scale of 1/16, 111 becomes
    // 6.9375 and then 7.
    for (int i = 0; i < 4; ++i) corner[i] = truncSat<int>(region[i] * p.fSpatialScale + 0.5f);
    const auto side = [&](int i) {
        // Both corners belong to the region, so 0 to 7 is 8 cells. A reversed or single-cell
        // region counts as 1, which keeps the part sizes positive.
        return corner[i + 2] > corner[i] ? static_cast<float>(int64_t{corner[i + 2]} - corner[i] + 1) : 1.0f;
    };
    const float width = side(0) / static_cast<float>(out.iImgWth);
    const float height = side(1) / static_cast<float>(out.iImgHgt);
    for (int c = 0; c < in.iImgChnl; ++c) {
        for (int y = 0; y < out.iImgHgt; ++y) {
            const Span rows = partOf(y, height, corner[1], in.iImgHgt);
            for (int x = 0; x < out.iImgWth; ++x) {
                mapsOf(out).row(c, y)[x] = poolPart(
                    mapsOf(in), c, rows, partOf(x, width, corner[0], in.iImgWth), p.iPooledSize == 0);
            }
        }
    }
}

}  // namespace
}  // namespace tov

void qcSortAnchorsByScore(float* boxes, float* scores, int32_t lo, int32_t hi) {
    // Each swap moves four floats and one score together, otherwise boxes would lose their scores.
    tov::sortByScore(scores, lo, hi, [=](int i, int j) {
        std::swap_ranges(boxes + 4 * i, boxes + 4 * i + 4, boxes + 4 * j);
        std::swap(scores[i], scores[j]);
    });
}

uint32_t qcGenerateAnchors(int32_t baseSize, int32_t ratioCount, const float* ratios, int32_t scaleCount,
                           const float* scales, float* anchors) {
    const float middle = static_cast<float>(baseSize) * 0.5f;
    for (int r = 0; r < ratioCount; ++r) {
        // A ratio is height over width at roughly constant area. Base 16 and ratio 0.5 give 22.6,
        // rounded to 23, and a height of 11.5, rounded to 12. Scale 8 then makes the anchor -84,
        // -40, 100, 56 around the middle 8.
        const auto width =
            static_cast<float>(std::round(baseSize / std::sqrt(static_cast<double>(ratios[r]))));
        const float height = std::round(ratios[r] * width);
        // Scales vary fastest, so an anchor's number is r * scaleCount + s. The planes of the
        // network's maps must follow the same order.
        for (int s = 0; s < scaleCount; ++s) {
            const float halfWidth = scales[s] * width * 0.5f, halfHeight = scales[s] * height * 0.5f;
            for (const float v :
                 {middle - halfWidth, middle - halfHeight, middle + halfWidth, middle + halfHeight}) {
                *anchors++ = v;
            }
        }
    }
    return 0;
}

uint32_t qcProposal_c(const QCNNIMG* scores, const QCNNIMG* deltas, const QCNNIMG* about,
                      const QCNNPROPOSALPARAM* param, QCNNIMG* out) {
    if (!scores || !deltas || !about || !param || !out) {
        QCNN_LOG("pstInImg0: %p, pstInImg1: %p, pstImgInfo: %p, pstProposalParam: %p, pstOutImg: %p\n",
                 scores, deltas, about, param, out);
        return 882;
    }
    if (!scores->pfImgData || !deltas->pfImgData || !about->pfImgData || !out->pfImgData) return 883;
    return tov::propose(*scores, *deltas, about->pfImgData, *param, *out);
}

uint32_t qcRoiPooling_c_Sgl(const QCNNIMG* in, const QCNNIMG* regions, QCNNROIPOOLHEAD param,
                            const QCNNIMG* out) {
    // This must precede the address of the last region, which would otherwise lie before the data.
    if (regions->iImgHgt < 1) {
        QCNN_LOG("Error: The number of ROIs is 0.\n");
        return 884;
    }
    if (regions->iImgWth < 4) return 20;
    if (in->iImgChnl != out->iImgChnl) {
        QCNN_LOG("Error: InpImgC(%d) != OutImgC(%d)\n", in->iImgChnl, out->iImgChnl);
        return 20;
    }
    if (!in->pfImgData || !regions->pfImgData || !out->pfImgData) return 18;
    // All regions share one output, where the last one stays.
    const ptrdiff_t last = regions->iImgHgt - 1;
    tov::poolRegion(*in, regions->pfImgData + last * regions->iImgWth, param, *out);
    return 0;
}
