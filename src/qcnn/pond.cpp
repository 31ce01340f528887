#include "qcnn/pond.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>
#include <utility>

#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

uint32_t gNetTrainFrame_Sgl;

namespace tov {
namespace {

constexpr int32_t kAlign = 16;
constexpr int32_t kMostSlots = 255;  // a slot has 8 bits and isn't 0

/// The buffers that are planned so far.
struct ImageList {
    int32_t lastSlot = 0;
    int32_t nodeNum = 0;
    QCNNIMGNODE* head = nullptr;

    ImageList() = default;
    ImageList(const ImageList&) = delete;
    ImageList& operator=(const ImageList&) = delete;
    ~ImageList() { qcReleaseImgNodeList_Sgl(&nodeNum, &head); }
};

int64_t floats(const QCNNIMG& map) { return int64_t{map.iImgPitch} * map.iImgChnl; }
bool sameMap(const QCNNIMG& a, const QCNNIMG& b) { return mapOf(a.iImgID) == mapOf(b.iImgID); }
bool sameSize(const QCNNIMG& a, const QCNNIMG& b) {
    return a.iImgChnl == b.iImgChnl && a.iImgHgt == b.iImgHgt && a.iImgWth == b.iImgWth;
}

std::span<QCNNIMG> inputs(const QCNNLAYERUNIT& layer) {
    return {layer.pstInpTens, static_cast<size_t>(layer.iInpTensNum)};
}
std::span<QCNNIMG> outputs(const QCNNLAYERUNIT& layer) {
    return {layer.pstOutTens, static_cast<size_t>(layer.iOutTensNum)};
}
/// The inputs of all layers behind this one. They lie one behind the other.
std::span<QCNNIMG> laterInputs(const QCNNNET& net, const QCNNLAYERUNIT& layer) {
    return {layer.pstInpTens + layer.iInpTensNum, net.pvdLayerInpTensorBuffer.end()};
}

QCNNIMGNODE* newNode(const QCNNIMG& map, int32_t slot) {
    auto* const node = new (std::nothrow)
        QCNNIMGNODE{1, map.iImgDim, slot, map.iImgChnl, map.iImgHgt, map.iImgWth, map.iImgPitch, nullptr};
    if (!node) QCNN_LOG("malloc the new node err: %p \n", static_cast<void*>(node));
    return node;
}

void setSlot(QCNNIMG& map, int32_t slot) {
    map.iImgID = (map.iImgID & ~(0xFFu << 12)) | static_cast<uint32_t>(slot) << 12;
}

uint32_t giveBuffer(QCNNIMG& map, ImageList& list) {
    if (list.nodeNum) return qcGetImgFromImgNodeList_Sgl(&map, &list.lastSlot, &list.nodeNum, list.head);
    list.head = newNode(map, 1);
    if (!list.head) return QCNN_BAD_PROTO;
    list.lastSlot = list.nodeNum = 1;
    setSlot(map, 1);
    return 0;
}

/// Each output its own buffer, or the one of the input.
uint32_t placeOutputs(QCNNLAYERUNIT& layer, int32_t framework, ImageList& list) {
    for (QCNNIMG& out : outputs(layer)) out.iImgPitch = pitchOf(out);
    for (const QCNNIMG& in : inputs(layer))
        if (in.iImgPitch == 0) return QCNN_BAD_PROTO;  // no layer before this one makes such a map
    const LayerKind& kind = *layerKind(static_cast<int32_t>(layer.enLayerType));
    if (const uint32_t word = kind.check(layer, framework)) return word;
    if (!layer.iOutPlace) {
        constexpr uint32_t kMapAndSlot = 0xFFFFF;
        uint32_t& id = layer.pstOutTens[0].iImgID;
        id = (id & ~kMapAndSlot) | (layer.pstInpTens[0].iImgID & kMapAndSlot);
        return 0;
    }
    for (QCNNIMG& out : outputs(layer)) {
        if (const uint32_t word = giveBuffer(out, list)) {
            QCNN_LOG("qcGetImgFromImgNodeList Err: %x \n", word);
            return word;
        }
    }
    return 0;
}

/// Frees the buffers of what nobody reads any more. Outputs of the network stay.
uint32_t freeInputs(const QCNNNET& net, const QCNNLAYERUNIT& layer, ImageList& list) {
    if (!layer.iOutPlace) return 0;
    for (const QCNNIMG& in : inputs(layer)) {
        const auto later = laterInputs(net, layer);
        const auto same = [&](const QCNNIMG& other) { return sameMap(in, other); };
        if (std::any_of(later.begin(), later.end(), same)) continue;
        if (isNetOutput(in.iImgID)) {
            QCNN_LOG("This Image Is The Output Image Of Net! %x \n", in.iImgID);
            continue;
        }
        if (const uint32_t word = qcThrowImgToImgList_Sgl(slotOf(in.iImgID), list.nodeNum, list.head))
            return word;
    }
    return 0;
}

void passOn(const QCNNNET& net, const QCNNLAYERUNIT& layer) {
    for (const QCNNIMG& out : outputs(layer))
        for (QCNNIMG& later : laterInputs(net, layer))
            if (sameMap(out, later) && sameSize(out, later)) later = out;
}

/// Remembers what the caller will ask for. A layer in place writes a map once more that has been noted.
uint32_t noteNetOutputs(QCNNNET& net, const QCNNLAYERUNIT& layer) {
    const auto& names = net.pstNetOutputImgIDMapTable;
    for (const QCNNIMG& out : outputs(layer)) {
        const auto named = [&](const QCNNIMGNAMEID& name) { return mapOf(name.iImgID) == mapOf(out.iImgID); };
        if (!isNetOutput(out.iImgID) || std::none_of(names.begin(), names.end(), named)) continue;
        QCNNIMG* const noted = net.pstNetOutImgArray.data();
        QCNNIMG* const end = noted + net.iInnerNetOutImgNum;
        QCNNIMG* const place =
            std::find_if(noted, end, [&](const QCNNIMG& map) { return sameMap(map, out); });
        if (place == end && net.iInnerNetOutImgNum++ == net.iOutImgNum) {
            QCNN_LOG("Too Many Net Output Image! \n");
            return QCNN_BAD_PROTO;
        }
        *place = out;
    }
    return 0;
}

uint32_t plan(QCNNNET& net, ImageList& list) {
    for (QCNNLAYERUNIT& layer : net.pstLayerUnitHead) {
        if (const uint32_t word = placeOutputs(layer, net.enFramework, list)) {
            QCNN_LOG(layerKind(static_cast<int32_t>(layer.enLayerType))->bufferFailed, word);
            QCNN_LOG("qcSetLayerOutFeatureMapInfo Err: %x \n", word);
            return word;
        }
        uint32_t word = freeInputs(net, layer, list);
        if (word) QCNN_LOG("qcThrowImgToImgList Err: %x \n", word);
        passOn(net, layer);
        if (!word) word = noteNetOutputs(net, layer);
        if (word) {
            QCNN_LOG("qcUpdateLatterLayeInpImgDim Err: %x \n", word);
            return word;
        }
    }
    return 0;
}

uint32_t allocate(QCNNNET& net, const ImageList& list) {
    qcReleaseNetArmImgPond_Sgl(&net);  // callers may plan a network's buffers anew
    if (!list.nodeNum) {
        QCNN_LOG("Img Pond Is %d \n", 0);
        return 0;
    }
    net.pstPondImg = Buf<QCNNPONDIMG>::zeroed(list.nodeNum);
    if (!net.pstPondImg) {
        QCNN_LOG("Img Pond %d %d \n", list.nodeNum, 0);
        return QCNN_NO_MEMORY;
    }
    for (const QCNNIMGNODE* node = list.head; node; node = node->pstNext) {
        const int32_t bytes = node->iImgHgt * ((node->iImgWth + 3) & ~3) * node->iImgChnl * 4;
        auto* const buffer = static_cast<float*>(qcFastMalloc_Align16Byte_Sgl(static_cast<uint64_t>(bytes)));
        if (!buffer) {
            QCNN_LOG("qcFastMalloc_Align16Byte Err: %p \n", static_cast<void*>(buffer));
            return QCNN_NO_MEMORY;
        }
        std::memset(buffer, 0, static_cast<size_t>(bytes));  // kernels also read the gaps between planes
        net.pstPondImg[net.iPondImgNum++] = {kAlign, node->iSlot, bytes, 0, buffer};
    }
    return 0;
}

/// A map keeps its buffer for good, so this is done once.
uint32_t bindMaps(QCNNNET& net) {
    const auto bind = [&](std::span<QCNNIMG> maps) {
        uint32_t word = 0;
        for (QCNNIMG& map : maps) word |= qcPickImgFromPond(net.iPondImgNum, net.pstPondImg.data(), &map);
        return word;
    };
    const QCNNLAYERUNIT* const layers = net.pstLayerUnitHead.data();
    uint32_t word = bind({net.pstNetOutImgArray.data(), static_cast<size_t>(net.iInnerNetOutImgNum)});
    for (int i = 0; i < net.iLayerNum; ++i) word |= bind(inputs(layers[i])) | bind(outputs(layers[i]));
    for (QCNNPONDIMG& buffer : net.pstPondImg) buffer.iInUse = 0;
    return word;
}

}  // namespace
}  // namespace tov

uint32_t qcCreateFeaturMapPond_Sgl(QCNNNET* net) {
    __atomic_store_n(&gNetTrainFrame_Sgl, static_cast<uint32_t>(net->enFramework), __ATOMIC_RELAXED);
    tov::ImageList list;
    uint32_t word = tov::plan(*net, list);
    if (!word) word = tov::allocate(*net, list);
    if (!word) word = tov::bindMaps(*net);
    return word;
}

uint32_t qcGetImgFromImgNodeList_Sgl(QCNNIMG* map, int32_t* lastSlot, int32_t* nodeNum, QCNNIMGNODE* head) {
    QCNNIMGNODE** end = &head;
    for (; *end; end = &(*end)->pstNext) {
        QCNNIMGNODE& node = **end;
        // The first buffer alone is never shared: it holds the picture that came from outside.
        if (*nodeNum == 1 || node.iInUse || int64_t{node.iImgPitch} * node.iImgChnl < tov::floats(*map))
            continue;
        node.iInUse = 1;
        tov::setSlot(*map, node.iSlot);
        return 0;
    }
    if (*lastSlot >= tov::kMostSlots) {
        QCNN_LOG("Too Many Image In Pond , Pond Is Out!!!!\n");
        return QCNN_BAD_PROTO;
    }
    *end = tov::newNode(*map, *lastSlot + 1);
    if (!*end) {
        QCNN_LOG("qcAddImgNode Err \n");
        return *nodeNum == 1 ? QCNN_BAD_OUTPUT : QCNN_BAD_PROTO;
    }
    tov::setSlot(*map, ++*lastSlot);
    ++*nodeNum;
    return 0;
}

uint32_t qcThrowImgToImgList_Sgl(int32_t slot, int32_t nodeNum, QCNNIMGNODE* head) {
    QCNNIMGNODE* node = head;
    while (node && node->iSlot != slot) node = node->pstNext;
    if (node) {
        node->iInUse = 0;
        return 0;
    }
    if (nodeNum == 1)
        QCNN_LOG("Throw Img Err: %d  %d \n", slot, head->iSlot);
    else
        QCNN_LOG("Throw Img To Pond Err: %d \n", slot);
    return QCNN_UNKNOWN_BUFFER;
}

void qcReleaseImgNodeList_Sgl(int32_t* nodeNum, QCNNIMGNODE** head) {
    if (!*nodeNum) QCNN_LOG("Img Node List Is Null Err!!!\n");
    while (*head) delete std::exchange(*head, (*head)->pstNext);
    *nodeNum = 0;
}

uint32_t qcPickImgFromPond(int32_t pondNum, QCNNPONDIMG* pond, QCNNIMG* map) {
    const int64_t bytes = 4 * tov::floats(*map);
    QCNNPONDIMG* found = nullptr;
    for (QCNNPONDIMG* p = pond; p != pond + pondNum; ++p) {
        if (p->iBufSize < bytes) continue;
        if (map->iImgID ? p->iSlot == tov::slotOf(map->iImgID)
                        : !p->iInUse && (!found || p->iBufSize < found->iBufSize))
            found = p;
    }
    if (!found) {
        if (map->iImgID)
            QCNN_LOG("Pick Img Buffer Err: %x \n", map->iImgID);
        else
            QCNN_LOG("Pick Img Buffer Err: %d %d  %p \n", pondNum, static_cast<int32_t>(bytes),
                     static_cast<void*>(pond));
        return QCNN_NO_BUFFER;
    }
    found->iInUse = 1;
    map->pfImgData = found->pfBuf;
    return 0;
}
