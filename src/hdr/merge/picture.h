// The merge of a whole run, on all threads.
#pragma once

#include "hdr/shot/context.h"

namespace tov {

/// Merges the frames into the reference, with the tone that the fusion grids lead to. `frames` are the
/// registered ones; KME_PrepareBlend has run. Every layout with 8-bit chroma for two columns. Over time when
/// the callback ended it.
Status mergePicture(KmeExpContext& context, const __tag_PXFR_OFFSCREEN* frames, KmeProgressCallback callback,
                    void* userData);

/// Weights of blocks of 32 x 32 pixels for the merge of mosaics: the means of `deghostWeights`, which it
/// makes add up first. KME_BlendingImageYUYV422Interleave_Stage1 has run.
void weighBlocks(QcvParallelPool* pool, ReducedSize size, const ShotBlocks& blocks, ShotGhosts& ghosts,
                 ShotBlockWeights& weights);

}  // namespace tov
