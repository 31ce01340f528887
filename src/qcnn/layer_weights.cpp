// Reads the weights of each layer, from memory or from a file. Counts stand before the arrays and have to be
// those that the prototype led to.
#include <algorithm>
#include <cstring>

#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

/// What stands before a matrix.
constexpr uint8_t kFloats[4] = {}, kHalfPrecision[] = {0x47, 0x6B, 0x30, 0x01};

// Takes the next bytes from the file if there is one, otherwise from memory. Memory that is too
// short is left untouched, and an unknown length isn't counted down.
bool readBytes(Weights& from, void* to, int64_t bytes) {
    if (from.file)
        return std::fread(to, 1, static_cast<size_t>(bytes), from.file) == static_cast<size_t>(bytes);
    if (bytes > from.left) return false;
    std::memcpy(to, from.data, static_cast<size_t>(bytes));
    from.data += bytes;
    if (from.left != kUnknownLength) from.left -= bytes;
    return true;
}

/// What the log says about one of a layer's arrays.
const ArrayTexts& textsOf(const QCNNLAYERUNIT& u, int array) {
    // No test for null: set-up has already found this code in the table, or the unit wouldn't have
    // its record.
    return layerKind(static_cast<int32_t>(u.enLayerType))->arrays[array];
}

// The word tells the source that ran out, and a kind without a text for the case fails silently.
uint32_t cutShort(const Weights& from, const char* text) {
    if (text) QCNN_LOG("%s", text);
    return from.file ? QCNN_BAD_FILE : QCNN_BAD_PARAM;
}

/// Reads `count` floats behind those of the layers before.
uint32_t readFloats(WeightWalk& at, int64_t count, float*& data, const ArrayTexts& texts) {
    // The space is counted in floats. Testing the count here keeps a length from the data from
    // writing past the shared buffer.
    if (count < 0 || count > at.space) return QCNN_BAD_PARAM;
    if (!readBytes(at.from, at.to, count * 4)) return cutShort(at.from, texts.noValues);
    // The record only points into the network's buffer and doesn't own its weights.
    data = at.to;
    at.to += count;
    at.space -= count;
    return 0;
}

uint32_t readLength(WeightWalk& at, int32_t& length, const ArrayTexts& texts) {
    if (readBytes(at.from, &length, 4)) return 0;
    // Some arrays have no text of their own for a missing length; the one for missing values
    // stands in.
    return cutShort(at.from, texts.noLength ? texts.noLength : texts.noValues);
}

// Leaves the calling function with any word but 0. The loop makes the macro a single statement, so
// it can follow an if without braces.
#define QCNN_TRY(call)                               \
    do {                                             \
        if (const uint32_t word = call) return word; \
    } while (false)

/// A length, which has to be `wanted`, and that many floats. `refuse(text, length)` logs another length.
template <class Refuse>
uint32_t readArray(WeightWalk& at, int64_t wanted, float*& data, const ArrayTexts& texts, Refuse refuse) {
    int32_t length;
    QCNN_TRY(readLength(at, length, texts));
    // The comparison is in 64 bits, as the size of a matrix is, and a negative length can't equal
    // a wanted one that set-up accepted.
    if (length == wanted) return readFloats(at, length, data, texts);
    if (texts.otherLength) refuse(texts.otherLength, length);
    return QCNN_BAD_PARAM;
}

/// Messages differ in which of the two lengths they name first.
enum class First { wanted, found };
uint32_t readArray(WeightWalk& at, int32_t wanted, float*& data, const ArrayTexts& texts, First first) {
    // The text from the table is itself the format, so its two numbers have to stand in the order
    // that `first` names.
    return readArray(at, wanted, data, texts, [=](const char* text, int32_t found) {
        first == First::wanted ? QCNN_LOG(text, wanted, found) : QCNN_LOG(text, found, wanted);
    });
}
uint32_t readArray(WeightWalk& at, QCNNVECT& vector, const ArrayTexts& texts, First first) {
    return readArray(at, vector.iVectLenth, vector.pfVectData, texts, first);
}

/// A flag that tells the precision, the matrix and the bias. Only floats can be used; of others just the flag
/// is there, and the network is refused in the end.
template <class Refuse>
uint32_t readMatrix(WeightWalk& at, QCNNMAT& matrix, int32_t biasTerm, QCNNVECT& bias, const QCNNLAYERUNIT& u,
                    Refuse refuse) {
    // For a layer with a matrix, text 0 is about the matrix, 1 about the bias and 2 about this
    // flag.
    const ArrayTexts& aboutFlag = textsOf(u, 2);
    uint8_t flag[4];
    if (!readBytes(at.from, flag, 4)) return cutShort(at.from, aboutFlag.noValues);
    if (std::equal(flag, flag + 4, kFloats)) {
        const int64_t wanted = int64_t{matrix.iMatHgt} * matrix.iMatWth;
        QCNN_TRY(readArray(at, wanted, matrix.pfMatData, textsOf(u, 0), refuse));
    } else if (std::equal(flag, flag + 4, kHalfPrecision)) {
        // pfMatData isn't set on this way, and that is what checkWeights looks for later.
        QCNN_LOG("half-precision weight data \n");
    } else {
        // The log gets the sum of the four bytes as one number.
        if (aboutFlag.otherLength) QCNN_LOG(aboutFlag.otherLength, flag[0] + flag[1] + flag[2] + flag[3]);
        QCNN_LOG("quantized weight data \n");
    }
    return biasTerm == 1 ? readArray(at, bias, textsOf(u, 1), First::wanted) : 0;
}

// ---- read(): the weights of one layer ----

uint32_t read(WeightWalk& at, QCNNBNPARAM& r, const QCNNLAYERUNIT& u) {
    // B stands before A in the data, so the two reads can't change places.
    QCNN_TRY(readArray(at, r.stBnB, textsOf(u, 0), First::wanted));
    return readArray(at, r.stBnA, textsOf(u, 1), First::wanted);
}

uint32_t read(WeightWalk& at, QCNNCONVPARAM& r, const QCNNLAYERUNIT& u) {
    return readMatrix(at, r.stKnlMat, r.iBiasTerm, r.stBias, u, [&](const char* text, int32_t length) {
        QCNN_LOG(text, u.pstInpTens[0].iImgChnl, u.pstOutTens[0].iImgChnl, r.iKnlHgt, r.iKnlWth, r.iGroup,
                 r.stKnlMat.iMatHgt, r.stKnlMat.iMatWth, length);
    });
}

/// Without weights a sum stays plain. Files only have those of a weighted sum.
uint32_t read(WeightWalk& at, QCNNELTWISEPARAM& r, const QCNNLAYERUNIT& u) {
    constexpr uint32_t kWeightedSum = 1;
    // A reference into the record: a 0 written here is what tells the layer that it has no
    // coefficients. `wanted` keeps the number that set-up counted.
    int32_t& count = r.stCoeff.iVectLenth;
    const int32_t wanted = count;
    if (at.from.file && r.enEltOp != kWeightedSum) count = 0;
    if (!count) return 0;
    const ArrayTexts& texts = textsOf(u, 0);
    QCNN_TRY(readLength(at, count, texts));
    // A stored length of 0 is accepted beside the wanted one, and the room counted for the
    // coefficients is then left over.
    if (count != 0 && count != wanted) {
        QCNN_LOG(texts.otherLength, wanted, count);
        return QCNN_BAD_PARAM;
    }
    return count ? readFloats(at, count, r.stCoeff.pfVectData, texts) : 0;
}

uint32_t read(WeightWalk& at, QCNNFCPARAM& r, const QCNNLAYERUNIT& u) {
    return readMatrix(at, r.stWeightMat, r.iBiasTerm, r.stBias, u, [&](const char* text, int32_t length) {
        const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
        QCNN_LOG(text, in.iImgChnl, out.iImgChnl, out.iImgHgt, out.iImgWth, in.iImgHgt, in.iImgWth, length);
    });
}

/// One slope for all, for each channel or for each column. Their number isn't repeated here.
uint32_t read(WeightWalk& at, QCNNRELUPARAM& r, const QCNNLAYERUNIT& u) {
    const QCNNIMG& in = u.pstInpTens[0];
    const ArrayTexts& texts = textsOf(u, 0);
    const int32_t slopes = r.stSlope.iVectLenth;
    // As no length stands in the data, this test takes the place of the usual comparison.
    if (slopes != 1 && slopes != in.iImgChnl && slopes != in.iImgWth) {
        QCNN_LOG(texts.otherLength, slopes, in.iImgChnl);
        return QCNN_BAD_PARAM;
    }
    return readFloats(at, slopes, r.stSlope.pfVectData, texts);
}

/// Framework 170 stores a group's kernels by input and then output; the layer wants them the other way round.
uint32_t read(WeightWalk& at, QCNNDECONVPARAM& r, const QCNNLAYERUNIT& u) {
    QCNN_TRY(readMatrix(at, r.stKnlMat, r.iBiasTerm, r.stBias, u, [&](const char* text, int32_t length) {
        QCNN_LOG(text, r.stKnlMat.iMatHgt * r.stKnlMat.iMatWth, length);
    }));
    // Sizes within one group: a kernel never leaves its group, so each group can be reordered on
    // its own.
    const int64_t taps = int64_t{r.iKnlHgt} * r.iKnlWth, inputs = u.pstInpTens[0].iImgChnl / r.iGroup,
                  outputs = u.pstOutTens[0].iImgChnl / r.iGroup;
    // Weights of another precision left no data to reorder, and an empty group needs no copy.
    if (r.enFramework != 170 || !r.stKnlMat.pfMatData || inputs * outputs == 0) return 0;
    // Kernels change places within the group, so the old order has to be kept aside while the new
    // one is written over it.
    const Buf<float> group = Buf<float>::alloc(inputs * outputs * taps);
    if (!group) return QCNN_NO_MEMORY;
    for (int64_t g = 0; g < r.iGroup; ++g) {
        float* const kernels = r.stKnlMat.pfMatData + g * group.size();
        std::copy_n(kernels, group.size(), group.data());
        // With 2 inputs and 3 outputs, the kernel of input 1 and output 0 moves from place 1 * 3 +
        // 0 = 3 to place 0 * 2 + 1 = 1. The taps inside a kernel keep their order.
        for (int64_t i = 0; i < inputs; ++i)
            for (int64_t o = 0; o < outputs; ++o)
                std::copy_n(group.data() + (i * outputs + o) * taps, taps, kernels + (o * inputs + i) * taps);
    }
    return 0;
}

uint32_t read(WeightWalk& at, QCNNSCALEPARAM& r, const QCNNLAYERUNIT& u) {
    QCNN_TRY(readArray(at, r.stScale, textsOf(u, 0), First::found));
    return r.iBiasTerm == 1 ? readArray(at, r.stBias, textsOf(u, 1), First::wanted) : 0;
}

uint32_t read(WeightWalk& at, QCNNUPSAMPLEPARAM& r, const QCNNLAYERUNIT& u) {
    return readArray(at, r.stUpWeight, textsOf(u, 0), First::found);
}

uint32_t read(WeightWalk& at, QCNNNORMALIZEPARAM& r, const QCNNLAYERUNIT& u) {
    return readArray(at, r.stScaleData, textsOf(u, 0), First::found);
}

uint32_t read(WeightWalk& at, QCNNPRIORBOXPARAM& r, const QCNNLAYERUNIT& u) {
    // The order of the three lists is the order in the data, the same in which set-up counted
    // them.
    QCNN_TRY(readArray(at, r.stMinSizesVec, textsOf(u, 0), First::found));
    QCNN_TRY(readArray(at, r.stMaxSizesVec, textsOf(u, 1), First::found));
    return readArray(at, r.stAspectRatiosVec, textsOf(u, 2), First::found);
}

uint32_t read(WeightWalk& at, QCNNPROPOSALPARAM& r, const QCNNLAYERUNIT& u) {
    constexpr uint32_t kOtherNumber = 0x374;
    // Whatever goes wrong with either list, the caller gets this one word; what exactly it was
    // shows in the log at most.
    if (readArray(at, r.iRatioNum, r.pfRatios, textsOf(u, 0), First::found)) return kOtherNumber;
    return readArray(at, r.iScaleNum, r.pfScales, textsOf(u, 1), First::found) ? kOtherNumber : 0;
}

/// Means and norms come with the description of the input; a file has them itself, one for each channel.
uint32_t read(WeightWalk& at, QCNNINPIMGPARAM& r, const QCNNLAYERUNIT& u) {
    QCNNMEANNORM& m = r.stMeanNorm;
    const QCNNIMG& map = u.pstOutTens[0];
    // The number of values is one for each channel here, whatever shape the description gave to
    // the means.
    if (at.from.file) {
        if (m.iHasMean == 1) QCNN_TRY(readFloats(at, map.iImgChnl, m.pfMean, textsOf(u, 0)));
        return m.iHasNorm == 1 ? readFloats(at, map.iImgChnl, m.pfNorm, textsOf(u, 1)) : 0;
    }
    const QCNNINPIMGINF* const given = descriptionOf(map, at.from.inpImgNum, at.from.inputs, *at.net);
    const int64_t values = meanNormValues(m.enMeanNormShape, map);
    // A description that says 0 values is taken as not telling their number, and only another
    // number is compared.
    if (!given || (given->iMeanNormNum && given->iMeanNormNum < values)) return QCNN_BAD_PROTO;
    const auto copy = [&](const float* from, float*& kept) -> uint32_t {
        if (!from || values > at.space) return QCNN_BAD_PROTO;
        // copy_n returns the end of what it wrote, so going back gives the start. The values are
        // copied so that the record points into the network's buffer and not to the caller's
        // arrays.
        kept = std::copy_n(from, values, at.to) - values;
        at.to += values;
        at.space -= values;
        return 0;
    };
    if (m.iHasMean == 1) QCNN_TRY(copy(given->pfMean, m.pfMean));
    return m.iHasNorm == 1 ? copy(given->pfNorm, m.pfNorm) : 0;
}

template <class Record>  // the others have none
uint32_t read(WeightWalk&, Record&, const QCNNLAYERUNIT&) {
    return 0;
}

template <class Record>
uint32_t readWeights(WeightWalk& at, QCNNLAYERUNIT& unit) {
    // The record has to be the type that set-up made, which holds as long as both functions come
    // from the same line of layers.def.
    return read(at, *static_cast<Record*>(unit.pvdLayerParam), unit);
}

/// The most that the descriptions of the inputs bring.
int64_t inputValues(const QCNNNET& net) {
    int64_t values = 0;
    for (const QCNNLAYERUNIT& unit : net.pstLayerUnitHead) {
        if (unit.enLayerType != kImageInput) continue;
        const auto& param = *static_cast<const QCNNINPIMGPARAM*>(unit.pvdLayerParam);
        // Counts means and norms whether or not both are there, as only an upper bound is needed.
        values += 2 * meanNormValues(param.stMeanNorm.enMeanNormShape, unit.pstOutTens[0]);
    }
    return values;
}

template <class Record>
uint32_t readWeightFile(WeightWalk& at, QCNNLAYERUNIT& unit) {
    const char* const unsupported = layerKind(static_cast<int32_t>(unit.enLayerType))->notInFiles;
    // A kind with a text in notInFiles logs it and succeeds without reading, so the layers behind
    // it still get their weights.
    if (!unsupported) return readWeights<Record>(at, unit);
    QCNN_LOG("%s", unsupported);
    return 0;
}

/// All layers' weights into one buffer.
uint32_t readModelWeights(const Weights& from, int64_t paramBytes, QCNNNET& net) {
    // A damaged prototype may ask for gigabytes: there can't be more weights than bytes that hold them.
    int64_t floats = paramBytes / 4;
    // Means and norms in memory come from the descriptions and not from the blob, so they are
    // added to its bound: 4000 bytes and one input with 3 values allow 1000 + 6 floats.
    if (!from.file && from.left != kUnknownLength)
        floats = std::min(floats, from.left / 4 + inputValues(net));
    net.pvdParamBuffer = Buf<float>::alloc(floats);
    if (!net.pvdParamBuffer) {
        if (from.file)
            QCNN_LOG("%x \n", 0u);
        else
            QCNN_LOG("%d \n", static_cast<int>(paramBytes));
        return QCNN_NO_MEMORY;
    }
    WeightWalk at{from, net.pvdParamBuffer.data(), floats, &net};
    // Nothing in the data marks where a layer begins, so the layers have to be read in their
    // order, and each has to take exactly its own part.
    for (QCNNLAYERUNIT& unit : net.pstLayerUnitHead) {
        const LayerKind& kind = *layerKind(static_cast<int32_t>(unit.enLayerType));
        // A kind without this text isn't read from files at all: it is logged and passed over, and
        // the rest goes on.
        if (from.file && !kind.weightFileFailed) {
            QCNN_LOG("Error: Not Supported Layer.\n");
            continue;
        }
        // The first word other than 0 ends the reading. Layers before it keep their weights, those
        // behind it have none.
        if (const uint32_t word = (from.file ? kind.readWeightFile : kind.readWeights)(&at, &unit)) {
            QCNN_LOG(from.file ? kind.weightFileFailed : kind.weightsFailed, loggedNumber(unit.iLayerIdx));
            return word;
        }
    }
    return 0;
}

}  // namespace
}  // namespace tov

#define NO_LAYER
// Each kind gets two functions, one for memory and one for files, under the names that the table
// of kinds refers to.
#define LAYER(setup, fromArray, fromFile, Record, ...)             \
    uint32_t fromArray(tov::WeightWalk* at, QCNNLAYERUNIT* unit) { \
        return tov::readWeights<Record>(*at, *unit);               \
    }                                                              \
    uint32_t fromFile(tov::WeightWalk* at, QCNNLAYERUNIT* unit) {  \
        return tov::readWeightFile<Record>(*at, *unit);            \
    }
#include "qcnn/layers.def"

uint32_t qcCreateModelParam_array_Sgl(const void* blob, int64_t blobBytes, int64_t paramBytes,
                                      int32_t inpImgNum, const QCNNINPIMGINF* inputs, QCNNNET* net) {
    // blobBytes becomes the number of bytes left, so kUnknownLength switches off both the counting
    // and the bound on the buffer.
    return tov::readModelWeights({static_cast<const uint8_t*>(blob), blobBytes, nullptr, inpImgNum, inputs},
                                 paramBytes, *net);
}

uint32_t qcCreateModelParam_File_Sgl(std::FILE* file, int64_t paramBytes, QCNNNET* net) {
    // With a file, neither the length nor the descriptions are used, hence the 0 and null. Reading
    // starts at the file's current position, and the file stays open for the caller to close.
    return tov::readModelWeights({nullptr, 0, file, 0, nullptr}, paramBytes, *net);
}
