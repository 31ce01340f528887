// Runs a network once: the caller's images go in, the layers run in their order, the outputs are copied out.
#include <algorithm>
#include <cstring>
#include <span>

#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

/// The caller's image for an input layer.
uint32_t bindInput(const QCNNLAYERUNIT& layer, std::span<const QCNNEXTIMG> images, const QCNNNET& net) {
    // A reference, not a copy: what is set here has to land in the record that the layer function
    // reads next. The cast holds only for an input layer, which the caller has tested.
    auto& param = *static_cast<QCNNINPIMGPARAM*>(layer.pvdLayerParam);
    // The first image whose name leads to this layer's output map wins; later ones with the same
    // name are not looked at.
    for (const QCNNEXTIMG& image : images) {
        const uint32_t id =
            qcCheckImgIDByName_Sgl(image.acImgName, net.iInpImgNum, net.pstNetInputImgIDMapTable.data());
        if (id != mapOf(param.stOutImg.iImgID)) continue;
        param.enExtPixelFmt = image.enPixelFmt;
        param.iExtChnl = image.iImgChnl;
        param.iExtHgt = image.iImgHgt;
        param.iExtWth = image.iImgWth;
        // Only the pointer is kept, so the caller's pixels have to stay in place until the layer
        // has run.
        param.pvdExtData = image.pvdData;
        return 0;
    }
    QCNN_LOG("No Matching Input Image\n");
    QCNN_LOG("qcPreExeInpImgSet Err: %x \n", static_cast<uint32_t>(QCNN_BAD_PLACE));
    return QCNN_BAD_PLACE;
}

/// Rows into the caller's rows. Two more shapes are taken: a vector as the first samples of planes, and those
/// as a vector.
uint32_t copyOut(const QCNNIMG& map, const QCNNEXTIMG& to) {
    auto* const out = static_cast<float*>(to.pvdData);
    const auto samples = [](int64_t c, int64_t h, int64_t w) { return c * h * w; };
    // Compares whole sample counts, in 64 bits so that large sides don't overflow. A larger target
    // passes, and the shape is judged further down.
    if (!out || to.iImgChnl < 1 || to.iImgHgt < 1 || to.iImgWth < 1 ||
        samples(map.iImgChnl, map.iImgHgt, map.iImgWth) > samples(to.iImgChnl, to.iImgHgt, to.iImgWth)) {
        QCNN_LOG("Error: The external memory size is too small to save output data.\n");
        return QCNN_BAD_OUTPUT;
    }
    const bool vector = map.iImgDim == 1;
    // Each side fits, so the map goes into the corner of the caller's planes and the rest of them
    // stays untouched. Pitches count floats: with `iPlanePitch` 20 and `iRowPitch` 5, row 1 of
    // plane 1 starts at 1 * 20 + 1 * 5 = 25.
    if (map.iImgChnl <= to.iImgChnl && map.iImgHgt <= to.iImgHgt && map.iImgWth <= to.iImgWth) {
        // A vector is a single row, whatever its channel and height fields say.
        for (int64_t c = 0; c < (vector ? 1 : map.iImgChnl); ++c)
            for (int64_t y = 0; y < (vector ? 1 : map.iImgHgt); ++y)
                std::copy_n(map.pfImgData + c * map.iImgPitch + y * map.iImgWth, map.iImgWth,
                            out + c * to.iPlanePitch + y * to.iRowPitch);
        return 0;
    }
    const bool turned = map.iImgChnl == to.iImgWth && map.iImgHgt == to.iImgHgt;
    // A vector of 1 x 1 x 10 for a target of 10 x 1 x 1: one value goes to the start of each
    // plane, `iPlanePitch` floats apart.
    if (turned && vector && to.iImgHgt == 1 && to.iImgWth == 1 && map.iImgWth == to.iImgChnl) {
        for (int64_t i = 0; i < map.iImgWth; ++i) out[i * to.iPlanePitch] = map.pfImgData[i];
        return 0;
    }
    // The reverse case, a map of 10 x 1 x 1 for a target of 1 x 1 x 10. The source values lie
    // `iImgPitch` apart, so one block copy wouldn't do.
    if (turned && map.iImgDim == 3 && map.iImgWth == 1 && to.iImgHgt == 1 && to.iImgChnl == 1) {
        for (int64_t i = 0; i < to.iImgWth; ++i) out[i] = map.pfImgData[i * map.iImgPitch];
        return 0;
    }
    // Equal counts are not enough: a map of 4 x 2 x 3 and a target of 2 x 3 x 4 both have 24
    // samples, yet end here.
    QCNN_LOG("Error: Not Supported Shape of Output.\n");
    return QCNN_BAD_OUTPUT;
}

}  // namespace
}  // namespace tov

// The comparison stops after `QCNN_NAME_LENGTH` characters, so a name that fills its field without
// a closing zero still works. The table must have at least `n` entries; the first match counts.
uint32_t qcCheckImgIDByName_Sgl(const char* name, int32_t n, const QCNNIMGNAMEID* table) {
    for (int32_t i = 0; i < n; ++i)
        if (std::strncmp(name, table[i].acImgName, QCNN_NAME_LENGTH) == 0) return tov::mapOf(table[i].iImgID);
    // Stands for "not found", which is also the answer for an empty table.
    return UINT32_MAX;
}

uint32_t qcGetTheNetOutImgData_Sgl(int32_t outNum, const QCNNEXTIMG* outputs, QCNNNET* net) {
    // The caller has to ask for exactly as many outputs as the network has, since `outNum` also
    // bounds the search of the name table below.
    if (net->iInnerNetOutImgNum != outNum || net->iOutImgNum != outNum) {
        QCNN_LOG("iInnerNetOutImgNum != iOutImgNum: %d %d \n", net->iInnerNetOutImgNum, outNum);
        return QCNN_BAD_OUTPUT;
    }
    for (int i = 0; i < outNum; ++i) {
        // Outputs are found by name, so the caller may list them in another order than the network
        // does.
        const uint32_t id =
            qcCheckImgIDByName_Sgl(outputs[i].acImgName, outNum, net->pstNetOutputImgIDMapTable.data());
        if (id == UINT32_MAX) {
            QCNN_LOG("Get Net Output ImgID Err!\n");
            return QCNN_BAD_OUTPUT;
        }
        const auto& maps = net->pstNetOutImgArray;
        const QCNNIMG* const map = std::find_if(maps.begin(), maps.end(),
                                                [&](const QCNNIMG& m) { return tov::mapOf(m.iImgID) == id; });
        if (map == maps.end()) {
            QCNN_LOG("Cant Find Matching Output Image: %.20s \n", outputs[i].acImgName);
            // An output without a map is logged and passed over; its buffer isn't written, and the
            // others are still copied.
            continue;
        }
        // The first copy that fails ends the call, but outputs before it have already been
        // written.
        if (const uint32_t word = tov::copyOut(*map, outputs[i])) return word;
    }
    return 0;
}

uint32_t qcNetForward_Sgl(int32_t inpImgNum, const QCNNEXTIMG* inputs, int32_t, QCNNNET* net,
                          int32_t outImgNum, const QCNNEXTIMG* outputs) {
    using namespace tov;
    // An empty network succeeds at once without touching the outputs. The test also has to come
    // before the first layer is read.
    if (net->iLayerNum == 0) return 0;
    if (net->pstLayerUnitHead[0].enLayerType != kImageInput) return QCNN_NO_INPUT_LAYER;
    // A negative count becomes 0, as it would turn into a huge size in the cast. Images beyond
    // `QCNN_MAX_IMAGES` are ignored.
    const std::span images(inputs, static_cast<size_t>(std::clamp(inpImgNum, 0, int{QCNN_MAX_IMAGES})));
    for (const QCNNLAYERUNIT& layer : net->pstLayerUnitHead) {
        const auto kind = static_cast<int32_t>(layer.enLayerType);
        // The records are filled anew each time: some layers write the size of their result into theirs.
        layerKind(kind)->bind(layer);
        // Has to come after `bind`, which fills the record anew, and before the layer function
        // reads the image from it. An input layer further down the list is served in the same way.
        if (layer.enLayerType == kImageInput) {
            if (const uint32_t word = bindInput(layer, images, *net)) {
                QCNN_LOG("Before the Layer ERR: %d %d @@@ %d \n", loggedNumber(layer.iLayerIdx), kind & 0xFF,
                         word);
                return word;
            }
        }
        if (const uint32_t word = layer.pfLayerFunc(layer.pvdLayerParam)) {
            QCNN_LOG("Layer ERR: %d %d ### %x \n", loggedNumber(layer.iLayerIdx), kind & 0xFF, word);
            return word;
        }
    }
    // Reached only when each layer has returned 0, so a failed run leaves the caller's outputs as
    // they were.
    const uint32_t word = qcGetTheNetOutImgData_Sgl(outImgNum, outputs, net);
    if (word) QCNN_LOG("qcGetTheNetOutImgData Err: %x \n", word);
    return word;
}
