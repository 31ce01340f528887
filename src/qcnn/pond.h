// The pond: the buffers that a network's maps live in. Maps whose times don't overlap share one.
#pragma once

#include "qcnn/net.h"

/// While the pond is planned: a buffer, as large as the map that first needed it. The next one is null at the
/// end.
struct QCNNIMGNODE {
    int32_t iInUse;
    int32_t iImgDim;
    int32_t iSlot;
    int32_t iImgChnl;
    int32_t iImgHgt;
    int32_t iImgWth;
    int32_t iImgPitch;
    QCNNIMGNODE* pstNext;
};

TOV_C_BEGIN

/// Plans and makes the buffers, checks every layer, and gives each of its maps its place.
TOV_API uint32_t qcCreateFeaturMapPond_Sgl(QCNNNET* net);
/// The framework of the network that was made last.
extern TOV_API uint32_t gNetTrainFrame_Sgl;

/// Finds a free buffer for the map, or adds one to a list that isn't empty, and writes its slot into the
/// map's ID. There are 255 slots. Without memory for a second one the word is QCNN_BAD_OUTPUT, for later ones
/// QCNN_BAD_PROTO.
TOV_API uint32_t qcGetImgFromImgNodeList_Sgl(QCNNIMG* map, int32_t* lastSlot, int32_t* nodeNum,
                                             QCNNIMGNODE* head);
/// Frees the buffer with this slot for the maps that follow.
TOV_API uint32_t qcThrowImgToImgList_Sgl(int32_t slot, int32_t nodeNum, QCNNIMGNODE* head);
/// Deletes all nodes: they were made with new.
TOV_API void qcReleaseImgNodeList_Sgl(int32_t* nodeNum, QCNNIMGNODE** head);

/// Gives the map the buffer of its slot. A map with ID 0 gets the smallest one that is free and large enough.
TOV_API uint32_t qcPickImgFromPond(int32_t pondNum, QCNNPONDIMG* pond, QCNNIMG* map);

TOV_C_END
