/*
 * Runs neural networks that the library's converter has written: a graph and its weights, two buffers. The
 * graph's buffer is the net at run time, and belongs to it until its release. The library runs its own
 * networks by itself; most hosts never need this.
 *
 *     uint32_t bytes = TovN_GetModelMemSize(file, TOVN_GRAPH_SIZE);      // copy the graph into as many
 *     TovN_CreateNetNoWorkspace(&net, graph, bytes, weights, weightBytes, NULL);
 *     TovN_SetInputData(net, 0, pixels);
 *     TovN_SetOutputData(net, 0, scores);
 *     TovN_Forward(net, NULL);
 *     TovN_ReleaseNet(net);
 *
 * Statuses: 0 success; 1 a buffer is too small or memory ran out; 2 an argument, a damaged graph or a net
 * that isn't there; 3 nothing runs graphs for this device; 4 tensors whose sizes don't fit; 5 another
 * version, or weights of another graph; 6 interrupted; 101 not supported. The system's log says what is wrong
 * with a call.
 *
 * A net belongs to one thread at a time. Different nets are independent.
 */
#ifndef TOVALIN_NETWORK_H
#define TOVALIN_NETWORK_H

#include <stdint.h>

#include "tovalin/export.h"

TOV_C_BEGIN

typedef struct TovN_NetHandle TovN_NetHandle;

typedef struct TovN_Option {
    uint32_t size;
    uint32_t device; /* 2 */
    uint8_t reserved0[16];
    uint32_t flag; /* a forward run with a flag set is refused */
    uint32_t reserved1;
    uint8_t op_mask[32];
} TovN_Option;

/* Clears `size` bytes and sets the defaults. Returns the block, or null for fewer than 64 bytes. */
TOV_API TovN_Option* TovN_InitOption(void* block, uint32_t size);
TOV_API uint32_t TovN_SetOptionDevice(TovN_Option* option, uint32_t device);
/* n is 0 to 255. */
TOV_API uint32_t TovN_EnableOpBit(TovN_Option* option, uint32_t n);
TOV_API uint32_t TovN_DisableOpBit(TovN_Option* option, uint32_t n);
TOV_API uint32_t TovN_EnableFlag(TovN_Option* option);
TOV_API uint32_t TovN_DisableFlag(TovN_Option* option);

enum { TOVN_GRAPH_SIZE = 1, TOVN_WEIGHT_SIZE = 2, TOVN_WORKSPACE_SIZE = 3 };
/* The bytes of a graph file that TovN_GetModelMemSize needs. */
TOV_API uint32_t TovN_GetModelHeaderSize(void);
/* Bytes that a net needs of a kind: one of the above. The graph's buffer may have to be larger than its file.
 */
TOV_API uint32_t TovN_GetModelMemSize(const void* header, uint32_t kind);

/*
 * The workspace may be null where the graph needs none; the second version allocates one itself. That of a
 * vector net begins at a multiple of 16, or has up to 15 bytes more than TovN_GetModelMemSize says. Between
 * runs it is the caller's. `option` may be null. After a failure a net that isn't null can be released, but
 * does nothing else.
 */
TOV_API uint32_t TovN_CreateNet(TovN_NetHandle** net, void* graph, int64_t graphSize, const void* weights,
                                int64_t weightSize, void* workspace, int64_t workspaceSize,
                                const TovN_Option* option);
TOV_API uint32_t TovN_CreateNetNoWorkspace(TovN_NetHandle** net, void* graph, int64_t graphSize,
                                           const void* weights, int64_t weightSize,
                                           const TovN_Option* option);
/* Runs the net. `option` may be null. */
TOV_API uint32_t TovN_Forward(TovN_NetHandle* net, const TovN_Option* option);
TOV_API uint32_t TovN_ReleaseNet(TovN_NetHandle* net);

/*
 * What the caller's buffers hold. Sizes are N, C, H, W, D; a value below 1 keeps the stored one and those
 * after it. Rows are padded to a multiple of the first alignment, planes of the second, images of the third;
 * with a depth, and always in OpenCL nets, channels of the third and images of the fourth. Vulkan nets take
 * planes without gaps whatever the alignments say.
 *
 * Types: 20 float, 49 uint8_t, 68 int32_t, 82 uint16_t. Layouts: 0 planes, 4 interleaved channels, 16 NV21,
 * 17 NV12, 23 YV12, 24 I420, 25 planar 4:2:2, 26 bytes in rows. An index that the net doesn't have changes
 * nothing.
 */
TOV_API void TovN_SetInputData(TovN_NetHandle* net, uint32_t index, const void* data);
TOV_API void TovN_SetInputShape(TovN_NetHandle* net, uint32_t index, const int32_t dims[5]);
TOV_API void TovN_SetInputParam4(TovN_NetHandle* net, uint32_t index, const int32_t alignment[4]);
TOV_API void TovN_SetInputDataType(TovN_NetHandle* net, uint32_t index, uint32_t type);
TOV_API void TovN_SetInputLayout(TovN_NetHandle* net, uint32_t index, uint32_t layout);
TOV_API float TovN_GetInputScale(TovN_NetHandle* net, uint32_t index);
TOV_API int32_t TovN_GetInputZeroPoint(TovN_NetHandle* net, uint32_t index);
TOV_API void TovN_SetOutputData(TovN_NetHandle* net, uint32_t index, void* data);
TOV_API void TovN_SetOutputShape(TovN_NetHandle* net, uint32_t index, const int32_t dims[5]);
TOV_API void TovN_SetOutputParam4(TovN_NetHandle* net, uint32_t index, const int32_t alignment[4]);
TOV_API void TovN_SetOutputDataType(TovN_NetHandle* net, uint32_t index, uint32_t type);
TOV_API void TovN_SetOutputLayout(TovN_NetHandle* net, uint32_t index, uint32_t layout);
TOV_API float TovN_GetOutputScale(TovN_NetHandle* net, uint32_t index);
TOV_API int32_t TovN_GetOutputZeroPoint(TovN_NetHandle* net, uint32_t index);

/* Without `dims` the number of sizes that matter, else how many of them were copied. Sizes of outputs follow
 * from those of the inputs. */
TOV_API int32_t TovN_GetInputShape(TovN_NetHandle* net, uint32_t index, int32_t* dims, int32_t capacity);
TOV_API int32_t TovN_GetOutputShape(TovN_NetHandle* net, uint32_t index, int32_t* dims, int32_t capacity);

/* Writes a number that the graph offers under an id. Vector nets have none. */
TOV_API uint32_t TovN_SetOpParam(TovN_NetHandle* net, uint32_t id, const void* value, uint32_t type);
/* Not supported. */
TOV_API uint32_t TovN_ReservedOp(TovN_NetHandle* net, void* argument);

/* {major, minor, patch, build}; returns `version`. */
TOV_API uint32_t* TovN_GetVersion(uint32_t version[4]);

TOV_C_END

#endif
