// Reads the weights of each layer, from memory or from a file. Counts stand before the arrays and have to be
// those that the prototype led to.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

constexpr uint32_t kHalfPrecision = 0x01306B47;

bool readBytes(Weights& from, void* to, int64_t bytes) {
    if (from.file)
        return std::fread(to, 1, static_cast<size_t>(bytes), from.file) == static_cast<size_t>(bytes);
    if (bytes > from.left) return false;
    std::memcpy(to, from.data, static_cast<size_t>(bytes));
    from.data += bytes;
    if (from.left != kUnknownLength) from.left -= bytes;
    return true;
}

uint32_t cutShort(const Weights& from, const char* array) {
    QCNN_LOG("%s read failed \n", array);
    return from.file ? QCNN_BAD_FILE : QCNN_BAD_PARAM;
}

/// Reads `count` floats behind those of the layers before.
uint32_t readFloats(WeightWalk& at, int64_t count, float*& data, const char* name) {
    if (count < 0 || count > at.space) return QCNN_BAD_PARAM;
    if (!readBytes(at.from, at.to, count * 4)) return cutShort(at.from, name);
    data = at.to;
    at.to += count;
    at.space -= count;
    return 0;
}

uint32_t readCount(WeightWalk& at, int32_t& count, const char* name) {
    return readBytes(at.from, &count, 4) ? 0 : cutShort(at.from, name);
}

#define QCNN_TRY(call)                               \
    do {                                             \
        if (const uint32_t word = call) return word; \
    } while (false)

/// A count, which has to be `wanted`, and that many floats.
uint32_t readArray(WeightWalk& at, int64_t wanted, float*& data, const char* name) {
    int32_t count;
    QCNN_TRY(readCount(at, count, name));
    if (count != wanted) {
        QCNN_LOG("%s: %d, wanted: %d \n", name, count, static_cast<int>(wanted));
        return QCNN_BAD_PARAM;
    }
    return readFloats(at, count, data, name);
}
uint32_t readArray(WeightWalk& at, QCNNVECT& vector, const char* name) {
    return readArray(at, vector.iVectLenth, vector.pfVectData, name);
}

/// A flag that tells the precision, the matrix and the bias. Only floats can be used; of others just the flag
/// is there, and the network is refused in the end.
uint32_t readMatrix(WeightWalk& at, QCNNMAT& matrix, int32_t biasTerm, QCNNVECT& bias) {
    uint32_t flag;
    if (!readBytes(at.from, &flag, 4)) return cutShort(at.from, "flag_struct");
    if (flag == 0)
        QCNN_TRY(readArray(at, int64_t{matrix.iMatHgt} * matrix.iMatWth, matrix.pfMatData, "weight_data"));
    else
        QCNN_LOG(flag == kHalfPrecision ? "half-precision weight data \n" : "quantized weight data \n");
    return biasTerm == 1 ? readArray(at, bias, "bias_data") : 0;
}

// ---- read(): the weights of one layer ----

uint32_t read(WeightWalk& at, QCNNBNPARAM& r, const QCNNLAYERUNIT&) {
    QCNN_TRY(readArray(at, r.stBnB, "iBParamSize"));
    return readArray(at, r.stBnA, "iAParamSize");
}

uint32_t read(WeightWalk& at, QCNNCONVPARAM& r, const QCNNLAYERUNIT&) {
    return readMatrix(at, r.stKnlMat, r.iBiasTerm, r.stBias);
}

/// Without weights a sum stays plain.
uint32_t read(WeightWalk& at, QCNNELTWISEPARAM& r, const QCNNLAYERUNIT&) {
    const int32_t wanted = r.stCoeff.iVectLenth;
    if (!wanted) return 0;
    int32_t& count = r.stCoeff.iVectLenth;
    QCNN_TRY(readCount(at, count, "coeffnum"));
    if (count != 0 && count != wanted) {
        QCNN_LOG("iInpImgNum: %d, iCoeffNum: %d \n", wanted, count);
        return QCNN_BAD_PARAM;
    }
    return count ? readFloats(at, count, r.stCoeff.pfVectData, "coeff_data") : 0;
}

uint32_t read(WeightWalk& at, QCNNFCPARAM& r, const QCNNLAYERUNIT&) {
    return readMatrix(at, r.stWeightMat, r.iBiasTerm, r.stBias);
}

/// One slope for all, for each channel or for each column. Their number isn't repeated here.
uint32_t read(WeightWalk& at, QCNNRELUPARAM& r, const QCNNLAYERUNIT& u) {
    const QCNNIMG& in = u.pstInpTens[0];
    const int32_t slopes = r.stSlope.iVectLenth;
    if (slopes != 1 && slopes != in.iImgChnl && slopes != in.iImgWth) {
        QCNN_LOG("iSlopeLen: %d, iInpChnl: %d \n", slopes, in.iImgChnl);
        return QCNN_BAD_PARAM;
    }
    return readFloats(at, slopes, r.stSlope.pfVectData, "slope_data");
}

/// Framework 170 stores a group's kernels by input and then output; the layer wants them the other way round.
uint32_t read(WeightWalk& at, QCNNDECONVPARAM& r, const QCNNLAYERUNIT& u) {
    QCNN_TRY(readMatrix(at, r.stKnlMat, r.iBiasTerm, r.stBias));
    const int64_t taps = int64_t{r.iKnlHgt} * r.iKnlWth, inputs = u.pstInpTens[0].iImgChnl / r.iGroup,
                  outputs = u.pstOutTens[0].iImgChnl / r.iGroup;
    if (r.enFramework != 170 || !r.stKnlMat.pfMatData || inputs * outputs == 0) return 0;
    const Buf<float> group = Buf<float>::alloc(inputs * outputs * taps);
    if (!group) return QCNN_NO_MEMORY;
    for (int64_t g = 0; g < r.iGroup; ++g) {
        float* const kernels = r.stKnlMat.pfMatData + g * group.size();
        std::copy_n(kernels, group.size(), group.data());
        for (int64_t i = 0; i < inputs; ++i)
            for (int64_t o = 0; o < outputs; ++o)
                std::copy_n(group.data() + (i * outputs + o) * taps, taps, kernels + (o * inputs + i) * taps);
    }
    return 0;
}

uint32_t read(WeightWalk& at, QCNNSCALEPARAM& r, const QCNNLAYERUNIT&) {
    QCNN_TRY(readArray(at, r.stScale, "iScaleParam"));
    return r.iBiasTerm == 1 ? readArray(at, r.stBias, "iBiasParam") : 0;
}

uint32_t read(WeightWalk& at, QCNNUPSAMPLEPARAM& r, const QCNNLAYERUNIT&) {
    return readArray(at, r.stUpWeight, "upsample");
}

uint32_t read(WeightWalk& at, QCNNNORMALIZEPARAM& r, const QCNNLAYERUNIT&) {
    return readArray(at, r.stScaleData, "normalize");
}

uint32_t read(WeightWalk& at, QCNNPRIORBOXPARAM& r, const QCNNLAYERUNIT&) {
    QCNN_TRY(readArray(at, r.stMinSizesVec, "iMinSizeSize"));
    QCNN_TRY(readArray(at, r.stMaxSizesVec, "iMaxSizeSize"));
    return readArray(at, r.stAspectRatiosVec, "iAspectRateNum");
}

uint32_t read(WeightWalk& at, QCNNPROPOSALPARAM& r, const QCNNLAYERUNIT&) {
    constexpr uint32_t kOtherNumber = 0x374;
    if (readArray(at, r.iRatioNum, r.pfRatios, "RatiosNum")) return kOtherNumber;
    return readArray(at, r.iScaleNum, r.pfScales, "ScaleNum") ? kOtherNumber : 0;
}

/// Means and norms come with the description of the input; a file has them itself, one for each channel.
uint32_t read(WeightWalk& at, QCNNINPIMGPARAM& r, const QCNNLAYERUNIT& u) {
    QCNNMEANNORM& m = r.stMeanNorm;
    const QCNNIMG& map = u.pstOutTens[0];
    if (at.from.file) {
        if (m.iHasMean == 1) QCNN_TRY(readFloats(at, map.iImgChnl, m.pfMean, "MeanVal"));
        return m.iHasNorm == 1 ? readFloats(at, map.iImgChnl, m.pfNorm, "NormVal") : 0;
    }
    const int64_t values = meanNormValues(m.enMeanNormShape, map);
    const auto copy = [&](const float* given, float*& kept) -> uint32_t {
        if (!given || values > at.space) return QCNN_BAD_PROTO;
        kept = std::copy_n(given, values, at.to) - values;
        at.to += values;
        at.space -= values;
        return 0;
    };
    for (int i = 0; i < at.from.inpImgNum; ++i) {
        const QCNNINPIMGINF& given = at.from.inputs[i];
        if (qcCheckImgIDByName_Sgl(given.acImgName, at.net->iInpImgNum,
                                   at.net->pstNetInputImgIDMapTable.data()) != mapOf(map.iImgID))
            continue;
        if (given.iMeanNormNum && given.iMeanNormNum < values) return QCNN_BAD_PROTO;
        if (m.iHasMean == 1) QCNN_TRY(copy(given.pfMean, m.pfMean));
        return m.iHasNorm == 1 ? copy(given.pfNorm, m.pfNorm) : 0;
    }
    QCNN_LOG("No Matched Input Image ID \n");
    return QCNN_BAD_PROTO;
}

template <class Record>  // the others have none
uint32_t read(WeightWalk&, Record&, const QCNNLAYERUNIT&) {
    return 0;
}

constexpr uint32_t kLastInFiles = 0x550E;

template <class Record>
uint32_t readWeights(WeightWalk& at, QCNNLAYERUNIT& unit) {
    return read(at, *static_cast<Record*>(unit.pvdLayerParam), unit);
}

/// The most that the descriptions of the inputs bring.
int64_t inputValues(const QCNNNET& net) {
    int64_t values = 0;
    for (const QCNNLAYERUNIT& unit : net.pstLayerUnitHead) {
        if (unit.enLayerType != kImageInput) continue;
        const auto& param = *static_cast<const QCNNINPIMGPARAM*>(unit.pvdLayerParam);
        values += 2 * meanNormValues(param.stMeanNorm.enMeanNormShape, unit.pstOutTens[0]);
    }
    return values;
}

/// The same from a file, which `function` does.
template <class Record>
uint32_t readWeightFile(WeightWalk& at, QCNNLAYERUNIT& unit, std::string_view function) {
    if (unit.enLayerType <= kLastInFiles) return readWeights<Record>(at, unit);
    function = function.substr(0, function.find("_Sgl"));
    QCNN_LOG("Error: Not support the function of %.*s.\n", static_cast<int>(function.size()),
             function.data());
    return 0;
}

/// All layers' weights into one buffer.
uint32_t readModelWeights(const Weights& from, int64_t paramBytes, QCNNNET& net) {
    // A damaged prototype may ask for gigabytes: there can't be more weights than bytes that hold them.
    int64_t floats = paramBytes / 4;
    if (!from.file && from.left != kUnknownLength)
        floats = std::min(floats, from.left / 4 + inputValues(net));
    net.pvdParamBuffer = Buf<float>::alloc(floats);
    if (!net.pvdParamBuffer) {
        QCNN_LOG("%d \n", static_cast<int>(paramBytes));
        return QCNN_NO_MEMORY;
    }
    WeightWalk at{from, net.pvdParamBuffer.data(), floats, &net};
    for (QCNNLAYERUNIT& unit : net.pstLayerUnitHead) {
        const LayerKind& kind = *layerKind(static_cast<int32_t>(unit.enLayerType));
        if (const uint32_t word = (from.file ? kind.readWeightFile : kind.readWeights)(&at, &unit)) {
            QCNN_LOG(kind.weightsFailed, unit.iLayerIdx);
            return word;
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

#define NO_LAYER
#define LAYER(setup, fromArray, fromFile, Record, ...)             \
    uint32_t fromArray(tov::WeightWalk* at, QCNNLAYERUNIT* unit) { \
        return tov::readWeights<Record>(*at, *unit);               \
    }                                                              \
    uint32_t fromFile(tov::WeightWalk* at, QCNNLAYERUNIT* unit) {  \
        return tov::readWeightFile<Record>(*at, *unit, #fromFile); \
    }
#include "qcnn/layers.def"

uint32_t qcCreateModelParam_array_Sgl(const void* blob, int64_t blobBytes, int64_t paramBytes,
                                      int32_t inpImgNum, const QCNNINPIMGINF* inputs, QCNNNET* net) {
    return tov::readModelWeights({static_cast<const uint8_t*>(blob), blobBytes, nullptr, inpImgNum, inputs},
                                 paramBytes, *net);
}

uint32_t qcCreateModelParam_File_Sgl(std::FILE* file, int64_t paramBytes, QCNNNET* net) {
    return tov::readModelWeights({nullptr, 0, file, 0, nullptr}, paramBytes, *net);
}
