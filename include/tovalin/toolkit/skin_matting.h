/*
 * Cuts the skin of one face out of a small image around it; part of the skin toolkit. tovalin/skin.h does so
 * for every face of a picture.
 *
 * Images are YUYV, BGR or 4:4:4; masks have their size, 8 bits and one channel: 255 is skin, 0 is none. Where
 * a mask has three values, 128 is open. The layouts of points are those of MskdFaceFeat.
 */
#ifndef TOVALIN_SKIN_MATTING_H
#define TOVALIN_SKIN_MATTING_H

#include "tovalin/toolkit/skin_geometry.h"
#include "tovalin/toolkit/skin_masks.h"
#include "tovalin/toolkit/skin_statistics.h"

TOV_C_BEGIN

/* ---- the whole matting ---- */

/* Finds the face's skin in a single image. Mode 0 also completes the forehead (YUYV only); 1 is for the first
 * image of a film. */
TOV_API int32_t kfvideomskd_Facematting_Img(PlatMemHandle memory, const MskdImg* image,
                                            const MskdFaceFeat* face, const MskdMyImg* mask, int32_t mode);
/* Starts from the mask of the image before, or null, and from colours counted so far. */
TOV_API int32_t kfvideomskd_FaceMatting_video(PlatMemHandle memory, const MskdImg* image,
                                              const MskdFaceFeat* face, const MskdMyImg* before,
                                              const MskdHistPair* colours, const MskdMyImg* mask);
/* For 11 points: both ends of the jaw are the first and seventh, the chin is the fourth. */
TOV_API int32_t FaceMaskFromFaceRect(PlatMemHandle memory, const MskdImg* image, const MskdFaceFeat* face,
                                     const MskdMask* mask);

/* ---- where to begin ---- */

/* A first guess: the lower face, freed from other colours and grown to the forehead and the neck. */
TOV_API int32_t kfvideomskd_Init_Face_Rgn(PlatMemHandle memory, const MskdImg* image,
                                          const MskdFaceFeat* face, const MskdMyImg* region);
/* With its colours. The caller releases the region and frees both arrays of the pair. */
TOV_API int32_t kfvideomskd_InitRegionHist(PlatMemHandle memory, const MskdImg* image,
                                           const MskdFaceFeat* face, MskdHistPair* pair, MskdMyImg** region);
/* Add what resembles a colour inside a box. The model is three means and three largest squared differences.
 */
TOV_API int32_t kfvideomskd_GrowRegion_3Chnls(const MskdImg* image, const __tag_rect* box,
                                              const int64_t* model, const MskdMyImg* region);
TOV_API int32_t kfvideomskd_GrowRegion_YUYV(const MskdImg* image, const __tag_rect* box, const int64_t* model,
                                            const MskdMyImg* region);
/* Open a mask along its edge: `width` pixels each way, by steps across and down; in crosses; in crosses of 4.
 */
TOV_API int32_t kfvideomskd__BandWidth(PlatMemHandle memory, const MskdMyImg* mask, int32_t width);
TOV_API int32_t kfvideomskd__BandWidth2(PlatMemHandle memory, const MskdMyImg* mask, int32_t width);
TOV_API int32_t kfvideomskd__BandWidth3(PlatMemHandle memory, const MskdMyImg* mask);

TOV_API int32_t kfvideomskd_NeckCircle_16pts(const __tag_point* points, __tag_point* centre, int64_t* radius);
/* As three points (tovalin/toolkit/skin_shapes.h), enlarged across and towards the chin. */
TOV_API int32_t kfvideomskd_FaceEllipse_16pts(const __tag_point* points, __tag_point* ellipse, float across,
                                              float along);

/* ---- the cheapest cut between skin and the rest ---- */

typedef struct MskdGraphNode {
    uint32_t first;  /* half-edge, or 0xFFFFFFFF */
    uint32_t parent; /* half-edge to it; 0xFFFFFFFF none, ...FE a terminal, ...FD lost */
    uint32_t next;
    uint32_t distance;
    int64_t terminal; /* what is left towards the source, or negative towards the sink */
    uint32_t timestamp;
    uint32_t flags; /* bit 0: on the side of the sink */
} MskdGraphNode;

typedef struct MskdHalfEdge {
    uint32_t head;
    uint32_t next;
    uint32_t sister;
    int64_t residual;
} MskdHalfEdge;

typedef struct MskdOrphan {
    uint32_t node;
    struct MskdOrphan* next;
} MskdOrphan;

/* A graph is used once: allocate, add nodes, weights and edges, solve, read the flags, free. */
typedef struct MskdGraph {
    uint32_t nodeCount;
    uint32_t halfEdgeCount; /* also of those that found no room */
    MskdGraphNode* nodes;
    MskdHalfEdge* halfEdges;
    uint32_t nodeCapacity;
    uint32_t halfEdgeCapacity;
    uint32_t newFirst; /* empty: one queue does */
    uint32_t newLast;
    uint32_t activeFirst; /* the nodes that may still grow */
    uint32_t activeLast;
    uint32_t time;
    int64_t flow;
    MskdOrphan* orphanFirst;
    MskdOrphan* orphanLast;
    MskdOrphan* freeOrphans;
    MskdOrphan* orphanBlocks;
} MskdGraph;

TOV_API int32_t kfvideomskd_Alloc_Fgraph(PlatMemHandle memory, MskdGraph* graph, uint32_t nodes,
                                         uint32_t halfEdges);
TOV_API int32_t kfvideomskd_Free_Fgraph(PlatMemHandle memory, MskdGraph* graph);
/* Returns the index, or 0xFFFFFFFF when there is no room. */
TOV_API uint32_t kfvideomskd_Add_Node(MskdGraph* graph);
/* Takes two half-edges; without room for them nothing is added. */
TOV_API int32_t kfvideomskd_Add_Edge(MskdGraph* graph, uint32_t from, uint32_t to, int64_t capacity,
                                     int64_t reverseCapacity);
/* Adds to what a node has already. */
TOV_API int32_t kfvideomskd_Set_t_Weight(MskdGraph* graph, uint32_t node, int64_t source, int64_t sink);
/* Up to 81920 nodes. */
TOV_API int32_t kfvideomskd_MaxFlow(PlatMemHandle memory, MskdGraph* graph);

/* Cuts by colours. The seeds are 255 for skin and lower for less certain skin; `out` may be the same image.
 * `rect` is only checked. `prior` has 32 bits a pixel and makes skin less likely where it is above 0; only
 * for YUYV. */
TOV_API int32_t kfvideomskd_Grabcuts_Img(PlatMemHandle memory, const MskdImg* image, const MskdMyImg* seeds,
                                         const __tag_rect* rect, const MskdMyImg* out,
                                         const MskdMyImg* prior);
/* Cuts what is 128 in a mask of three values, by colours counted before. */
TOV_API int32_t kfvideomskd_Grabcuts_video(PlatMemHandle memory, const MskdImg* image,
                                           const MskdMyImg* trimap, const MskdHistPair* colours,
                                           const MskdMyImg* out);

/* ---- likeness of colours ---- */

/* Packed as 0xYYUUVV. */
TOV_API int64_t _GetDist(int64_t y, int64_t u, int64_t v, uint32_t packed);
TOV_API int64_t _GetDist_Opti(int64_t y, int64_t u, int64_t v, int64_t y2, int64_t u2, int64_t v2);
/* Lowers a mask towards the likelihood of skin, from one corner up to the other; a 4:4:4 image. `weight` /
 * 256 is the share of the likelihood. */
TOV_API int32_t kfvideomskd_WeightBySkinTable(const MskdImg* image, __tag_point corner0, __tag_point corner1,
                                              uint8_t weight, const MskdMask* mask);

TOV_C_END

#endif
