/*
 * Shrinks both inputs to working frames with separate luma and chroma planes and measures their
 * light. Each frame goes through the same order: allocate, scale, count the histogram and average
 * the blocks, then derive the mean light from the histogram. The two means are compared only after
 * both frames are done. Scaling is split into bands of rows that write separate rows of the
 * result.
 */
#include "hdr/align/work_frames.h"

#include <algorithm>
#include <cstdlib>

#include "base/vec.h"
#include "hdr/frames/light_tables.h"
#include "imgproc/image/layout.h"
#include "imgproc/parallel/bands.h"

namespace tov {
namespace {

constexpr int kBlock = kHdrBlock / kHdrScale;  // working pixels

/// The even bytes of 8 in a row, as four numbers of 16 bits that can be summed up side by side.
uint64_t evenBytes(uint64_t bytes) { return bytes & 0x00ff00ff00ff00ff; }

/// The mean of 16 bytes, of which each of the four numbers holds the sum of four.
uint8_t meanOf16(uint64_t sums) {
    // The multiplication adds up all four sums in the top 16 bits. They come to 16 * 255 = 4080 at
    // most, so nothing is carried from one number into the next. Adding 8 rounds: a total of 40
    // gives 3.
    const uint64_t total = sums * 0x0001000100010001 >> 48;
    return static_cast<uint8_t>((total + 8) >> 4);
}

void scaleRow(Plane<const uint8_t> in, Plane<const uint8_t> inChroma, int y, uint8_t* luma,
              uint8_t* evenChroma, uint8_t* oddChroma, int width) {
    const ptrdiff_t lumaPitch = in.pitch, chromaPitch = inChroma.pitch;
    const uint8_t* const lumaRow = in.row(y * kHdrScale);
    const uint8_t* const chromaRow = inChroma.row(y * (kHdrScale / 2));
    for (int x = 0; x < width; ++x) {
        uint64_t sum = 0, even = 0, odd = 0;
        for (int i = 0; i < 4; ++i) {
            sum += evenBytes(load<uint64_t>(lumaRow + 2 * i * lumaPitch + x * kHdrScale));
            // A chroma pair takes two bytes and covers two luma columns, so the byte offset is the
            // same as for luma.
            const uint64_t pairs = load<uint64_t>(chromaRow + i * chromaPitch + x * kHdrScale);
            even += evenBytes(pairs);
            odd += evenBytes(pairs >> 8);
        }
        luma[x] = meanOf16(sum);
        evenChroma[x] = meanOf16(even);
        oddChroma[x] = meanOf16(odd);
    }
}

void measureBlocks(const Yuv444& work, ImageMat& blocks) {
    const int cols = work.y.cols / kBlock, rows = work.y.rows / kBlock;
    for (int by = 0; by < rows; ++by) {
        int16_t* const out = blocks.row<int16_t>(by);
        for (int bx = 0; bx < cols; ++bx) {
            // Starting at half the divisor makes the division round.
            int sum = kBlock * kBlock / 2;
            for (int y = by * kBlock; y < (by + 1) * kBlock; ++y) {
                const uint8_t *luma = work.y.row(y), *u = work.u.row(y), *v = work.v.row(y);
                for (int x = bx * kBlock; x < (bx + 1) * kBlock; ++x) {
                    // Luma 100 with U 120 and V 133 adds 100 + (8 + 5 + 1) / 2 = 107.
                    sum += luma[x] + ((std::abs(u[x] - 128) + std::abs(v[x] - 128) + 1) >> 1);
                }
            }
            out[bx] = static_cast<int16_t>(sum / (kBlock * kBlock));
        }
        // Only whole blocks are measured. Without one to repeat, the entries keep what the caller
        // has set them to.
        if (cols > 0 && cols < blocks.cols) out[cols] = out[cols - 1];
    }
    // Comes after the loop, so that the copied row includes the repeated last column.
    if (rows > 0 && rows < blocks.rows) {
        std::copy_n(blocks.row<int16_t>(rows - 1), blocks.cols, blocks.row<int16_t>(rows));
    }
}

// Weights the 256 counts instead of visiting the pixels again, so the histogram has to be filled
// first.
double meanLight(const HdrFrame& frame) {
    double sum = 0;
    for (size_t i = 0; i < 256; ++i) sum += static_cast<double>(frame.histogram[i]) * KME_Degamma_Table[i];
    return sum / static_cast<double>(frame.work.y.total());
}

}  // namespace

void hdrScaleDown(QcvParallelPool* pool, const __tag_PXFR_OFFSCREEN& input, Yuv444& work) {
    const bool vFirst = input.format == TOV_NV21;
    const Plane<const uint8_t> luma = lumaPlane(input), chroma = chromaPlane(input).as<uint8_t>();
    forBands(pool, work.y.rows, bands(8), [&](int first, int end, int) {
        for (int y = first; y < end; ++y) {
            uint8_t *const u = work.u.row(y), *const v = work.v.row(y);
            // NV21 stores V before U; swapping the outputs lets scaleRow() work without knowing
            // the format.
            scaleRow(luma, chroma, y, work.y.row(y), vFirst ? v : u, vFirst ? u : v, work.y.cols);
        }
    });
}

void hdr2FrameAnalyseFrame(HdrFrame& frame) {
    frame.histogram.fill(0);
    for (int y = 0; y < frame.work.y.rows; ++y) {
        const uint8_t* const luma = frame.work.y.row(y);
        for (int x = 0; x < frame.work.y.cols; ++x) ++frame.histogram[luma[x]];
    }
    matSetTo(frame.blocks, {});
    measureBlocks(frame.work, frame.blocks);
}

Status hdrOpenFrames(HdrFrames& run) {
    for (HdrFrame& frame : run.frames) {
        if (!frame.work.create(run.workWidth, run.workHeight) ||
            !matTryCreate(frame.blocks, run.blockRows, run.blockCols, kS16)) {
            return Status::noMemory;
        }
        hdrScaleDown(run.pool, *frame.input, frame.work);
        hdr2FrameAnalyseFrame(frame);
        frame.meanLight = meanLight(frame);
    }
    run.bright = run.frames[0].meanLight < run.frames[1].meanLight ? 1 : 0;
    return Status::ok;
}

}  // namespace tov
