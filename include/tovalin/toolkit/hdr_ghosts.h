/*
 * Masks of what moved between two frames, and how their edges are found. The HDR engine uses these tools
 * itself; hosts need them for stages of their own. KME_Deghost_HardMask in hdr_steps.h does the whole work
 * for a run.
 *
 * Masks are 0 or 255, in rows without gaps unless there is a pitch. Functions return TOV_OK, or one of the
 * codes in types.h.
 */
#ifndef TOVALIN_HDR_GHOSTS_H
#define TOVALIN_HDR_GHOSTS_H

#include "tovalin/export.h"
#include "tovalin/memory.h"
#include "tovalin/types.h"

TOV_C_BEGIN

/* Takes back what belongs to normal regions: where one of them shares more than a third of a ghost, the ghost
 * goes from the rectangle around the region. */
TOV_API int32_t RefineGhostSetAsNormal(PlatMemHandle memory, const uint8_t* normal, uint8_t* ghosts,
                                       int32_t width, int32_t height);

/* ---- the cheapest cut through a grid ----
 *
 *     GraphCutsGrid graph;
 *     if (CreateGraphCuts(&graph, memory, width, height) != TOV_OK) return;
 *     GraphCuts_SetSTCap(&graph, node, 5, 0);          any number of ties and links
 *     GraphCuts_SetNeighborCap(&graph, node, 1, 3, 3);
 *     GraphCuts_ComputeMaxflow(&graph);                once
 *     if (get_segment(&graph, node)) ...
 *     FreeGraphyCuts(memory, &graph);
 *
 * Nodes lie in tiles of 8 x 8. With gx = x + 1 and gy = y + 1, pixel (x, y) is node
 * ((gy / 8) * tilesPerRow + gx / 8) * 64 + gy % 8 * 8 + gx % 8. Other numbers are ignored. */
typedef struct GraphCutsGrid {
    void* cut;
    int32_t paddedWidth, paddedHeight; /* with the nodes around the pixels, multiples of 8 */
    int32_t tilesPerRow;
} GraphCutsGrid;

TOV_API int32_t CreateGraphCuts(GraphCutsGrid* graph, PlatMemHandle memory, int32_t width, int32_t height);
/* Ties a node to the source and the sink; only the difference counts. The last call for a node holds, but
 * equal capacities leave it as it was. */
TOV_API void GraphCuts_SetSTCap(GraphCutsGrid* graph, int32_t node, uint32_t source, uint32_t sink);
/* Links a node with its right neighbour (direction 1) or the one below (2), there and back. */
TOV_API void GraphCuts_SetNeighborCap(GraphCutsGrid* graph, int32_t node, int32_t direction,
                                      uint32_t capacity, uint32_t reverse);
TOV_API int32_t GraphCuts_ComputeMaxflow(GraphCutsGrid* graph);
/* 1 on the side of the sink, which gets as few nodes as possible. */
TOV_API uint32_t get_segment(const GraphCutsGrid* graph, int32_t node);
TOV_API void FreeGraphyCuts(PlatMemHandle memory, GraphCutsGrid* graph);

/* GraphCuts_ComputeMaxflow in steps: two trees of nodes grow from the source and the sink. */

/* Once: takes the ties and links over, and queues the nodes that trees can grow from. */
TOV_API void FindActive(GraphCutsGrid* graph);
/* Grows and lets flow until nothing more does. */
TOV_API int32_t MaxFlow(GraphCutsGrid* graph);
/* Grows until the trees touch, and returns 1: then `s` hangs on the source, `t` on the sink, and t lies to
 * the right of s, left, above or below (d from 0 to 3). 0 when they can't grow any further. */
TOV_API int32_t growing(GraphCutsGrid* graph, int32_t* s, int32_t* t, int32_t* d);
/* Finds new parents for the nodes that flow has cut off, or sets them free. */
TOV_API void orphans_adopt(GraphCutsGrid* graph);
/* 1 when the node hangs on a terminal. */
TOV_API int32_t back_to_terminal(GraphCutsGrid* graph, int32_t node);
/* The queue of nodes that may still grow; a node waits in it once. */
TOV_API void active_push_back(GraphCutsGrid* graph, int32_t node);
TOV_API void active_pop_front(GraphCutsGrid* graph);

/* ---- masks that follow what is in the picture ----
 * Images and masks are 8-bit planes of one size; `out` gets 255 on the foreground. Where `sure` is 255 is
 * foreground and where `possible` is 0 is background, which wins; `out` may be `possible`. The two outermost
 * rows and columns stay 0. The edge runs where neighbours hold together least: */

/* where colours differ; U and V are planes 1 and 2 of the image, at full size; */
TOV_API int32_t lazy_snapping_uvmask(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                     const __tag_PXFR_OFFSCREEN* sure, const __tag_PXFR_OFFSCREEN* possible,
                                     const __tag_PXFR_OFFSCREEN* out);
/* where the picture is flat; */
TOV_API int32_t lazy_snapping_mask(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* image,
                                   const __tag_PXFR_OFFSCREEN* sure, const __tag_PXFR_OFFSCREEN* possible,
                                   const __tag_PXFR_OFFSCREEN* out);
/* where two images agree or have edges. */
TOV_API int32_t lazy_snapping_diffmask(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* a,
                                       const __tag_PXFR_OFFSCREEN* b, const __tag_PXFR_OFFSCREEN* sure,
                                       const __tag_PXFR_OFFSCREEN* possible, const __tag_PXFR_OFFSCREEN* out);

/* Where two images agree, between the inner rectangle, which is foreground, and the outer one without its
 * outermost pixels, whose edge is background; hardly ever where the luma of `b` is 0. By luma, or by all of
 * three planes at full size. Single pixels of either may change sides where the images differ most. */
TOV_API int32_t lazy_snapping_gray(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* a,
                                   const __tag_PXFR_OFFSCREEN* b, const __tag_PXFR_OFFSCREEN* out,
                                   __tag_rect outer, __tag_rect inner);
TOV_API int32_t lazy_snapping(PlatMemHandle memory, const __tag_PXFR_OFFSCREEN* a,
                              const __tag_PXFR_OFFSCREEN* b, const __tag_PXFR_OFFSCREEN* out,
                              __tag_rect outer, __tag_rect inner);

TOV_C_END

#endif
