// Reads a prototype: how many layers and maps there are, the names, then layer by layer.
#include <cstdio>

#include "base/numeric.h"
#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

// The values from 0 to 6 are single numbers at fixed positions: the framework at 0, the platform
// at 5 and the layer count at 6. The first layer begins at 7.
enum Head : int32_t { kFramework, kPlatform = 5, kLayers, kFirstLayer };
// The value kNames marks where the names begin. A name takes kNameValues values because two
// characters are packed in one.
constexpr int32_t kNames = 0xAAAA, kThisPlatform = 3, kNameValues = QCNN_NAME_LENGTH / 2;

// Counts and codes are stored as floats like everything else, so they are converted here. There is
// no check of i against the length, which is the caller's task.
int32_t valueAt(const float* proto, int32_t i) { return truncSat<int32_t>(proto[i]); }

/// What a network's tables have to hold.
struct Totals {
    // 64 bits wide, so that adding up many 32-bit counts can't overflow.
    int64_t inputs, outputs, records;
};

/// Goes through the layers without reading more than their sizes.
bool countLayers(const float* proto, int32_t protoLen, int32_t layers, Totals& totals) {
    int32_t position = kFirstLayer;
    for (int i = 0; i < layers; ++i) {
        LayerValues layer;
        // A layer that can't be read ends the count. The totals are then incomplete, and the
        // caller must not size anything by them.
        if (!readLayer(proto, protoLen, position, layer)) return false;
        totals.inputs += layer.inpNum;
        totals.outputs += layer.outNum;
        totals.records += layerKind(valueAt(proto, position))->recordSize;
        position = layer.next;
    }
    return true;
}

template <class T>
bool reserve(Buf<T>& table, int64_t count, const char* name) {
    // Zeroed memory gives the layer set-up a known state to start from. The name is passed in for
    // the message alone, to tell which of the four tables failed.
    table = Buf<T>::zeroed(count);
    if (!table) QCNN_LOG("ERR: NULL == pstNet->%s!\n", name);
    return static_cast<bool>(table);
}

/// Two characters a value, the first one in the lower byte. Blanks only fill.
void readName(const float* values, char* name) {
    // For example, 25153 is 0x6241: the lower byte 0x41 gives 'A', the upper one 0x62 gives 'b'.
    // The value 0x2041 gives 'A' and a zero, as 0x20 is a blank.
    for (int i = 0; i < kNameValues; ++i) {
        const auto pair = truncSat<uint32_t>(values[i]);
        for (const uint32_t letter : {pair & 0xFF, pair >> 8 & 0xFF}) {
            *name++ = letter == ' ' ? '\0' : static_cast<char>(letter);
        }
    }
}

// The list is a count followed by that many entries, each an ID and kNameValues values. On success
// the position is left behind the last entry, so that a second call reads the list that follows.
uint32_t readNames(const float* proto, int32_t protoLen, int32_t& position, int32_t& count,
                   Buf<QCNNIMGNAMEID>& names) {
    if (position >= protoLen) return QCNN_BAD_PROTO;
    count = valueAt(proto, position++);
    // Dividing what is left, instead of multiplying the count, can't overflow. If an entry took 5
    // values and 12 were left, a count of 2 would pass and 3 would be refused. The loop below
    // relies on this and checks no more bounds.
    if (count < 0 || count > (protoLen - position) / (1 + kNameValues)) return QCNN_BAD_PROTO;
    names = Buf<QCNNIMGNAMEID>::zeroed(count);
    if (!names) return QCNN_NO_MEMORY;
    for (QCNNIMGNAMEID& name : names) {
        name.iImgID = truncSat<uint32_t>(proto[position]);
        readName(proto + position + 1, name.acImgName);
        position += 1 + kNameValues;
    }
    return 0;
}

}  // namespace

// Goes through the file twice: once to count blanks, which gives the size, and once to read that
// many numbers. A number counts through the blank behind it, so "1 2 3 " holds three and "1 2 3"
// only two. Two blanks in a row promise a number too many, and the reading then ends with
// QCNN_BAD_PROTO.
uint32_t readNumbers(std::FILE* file, Buf<float>& numbers) {
    int64_t blanks = 0;
    for (int c; (c = std::fgetc(file)) != EOF;) blanks += c == ' ';
    std::rewind(file);
    // Positions and lengths are 32-bit elsewhere, so a larger count is turned into -1, which alloc
    // is expected to refuse.
    numbers = Buf<float>::alloc(blanks <= INT32_MAX ? blanks : -1);
    if (!numbers) return QCNN_NO_MEMORY;
    for (float& number : numbers) {
        if (std::fscanf(file, "%f", &number) != 1) return QCNN_BAD_PROTO;
        (void)std::fgetc(file);
    }
    return 0;
}

}  // namespace tov

uint32_t qcCreateNetInOutImgNameIDMapTabel_Sgl(QCNNNET* net, const float* proto, int32_t protoLen,
                                               int32_t* position) {
    // Inputs come first, outputs second, and both calls move the same position, so the order can't
    // be swapped. The message is the same for a bad count and for lack of memory; the returned
    // word tells them apart.
    if (const uint32_t word =
            tov::readNames(proto, protoLen, *position, net->iInpImgNum, net->pstNetInputImgIDMapTable)) {
        QCNN_LOG("Err: Malloc NetInputImgIDMapTable is Err.\n");
        return word;
    }
    if (const uint32_t word =
            tov::readNames(proto, protoLen, *position, net->iOutImgNum, net->pstNetOutputImgIDMapTable)) {
        QCNN_LOG("Err: Malloc NetOutputImgIDMapTable is Err.\n");
        return word;
    }
    net->iInnerNetOutImgNum = 0;
    net->pstNetOutImgArray = tov::Buf<QCNNIMG>::zeroed(net->iOutImgNum);
    if (net->pstNetOutImgArray) return 0;
    QCNN_LOG("Err: Malloc NetOutImgArray is Err.\n");
    return QCNN_NO_MEMORY;
}

uint32_t qcNetPreCalc_Sgl(const float* proto, int32_t protoLen, QCNNNET* net) {
    using namespace tov;
    // With at least 7 values, the three reads of the head that follow stay within the array.
    if (!proto || protoLen < kFirstLayer) return QCNN_BAD_PROTO;
    const int32_t framework = valueAt(proto, kFramework), platform = valueAt(proto, kPlatform);
    net->enFramework = framework == 1 ? 170 : framework;
    if (platform != kThisPlatform) {
        QCNN_LOG("Platform is error: %d \n", platform);
        return UINT32_MAX;
    }
    net->iLayerNum = valueAt(proto, kLayers);
    Totals totals{};
    // This first walk finds the sizes, so that the tables can be allocated in one go before the
    // second walk fills them.
    if (net->iLayerNum < 0 || !countLayers(proto, protoLen, net->iLayerNum, totals)) {
        QCNN_LOG("ERR: Lost Some Layer!\n");
        return QCNN_BAD_PROTO;
    }
    if (!reserve(net->pstLayerUnitHead, net->iLayerNum, "pstLayerUnitHead") ||
        !reserve(net->pvdLayerInpTensorBuffer, totals.inputs, "pvdLayerInpTensorBuffer") ||
        !reserve(net->pvdLayerOutTensorBuffer, totals.outputs, "pvdLayerOutTensorBuffer") ||
        !reserve(net->pvdLayerStructBuffer, totals.records, "pvdLayerStructBuffer"))
        return QCNN_NO_MEMORY;
    // Searching from the end means that an equal number among the layers' values does no harm. If
    // there is no mark, the loop stops at 6 and the increment makes it 7, which the test below
    // tells from a mark found at 7, where names becomes 8.
    int32_t names = protoLen - 1;  // the last one counts
    while (names >= kFirstLayer && valueAt(proto, names) != kNames) --names;
    ++names;
    const uint32_t word = names > kFirstLayer
                              ? qcCreateNetInOutImgNameIDMapTabel_Sgl(net, proto, protoLen, &names)
                              : uint32_t{QCNN_BAD_PROTO};
    if (word) QCNN_LOG("qcCreateNetInOutImgNameIDMapTabel Err: %x \n", word);
    return word;
}

uint32_t qcCreateModelProto_Sgl(const float* proto, int32_t protoLen, int32_t inpImgNum,
                                const QCNNINPIMGINF* inputs, QCNNNET* net, int64_t* paramBytes) {
    using namespace tov;
    if (const uint32_t word = qcNetPreCalc_Sgl(proto, protoLen, net)) {
        QCNN_LOG("qcNetPreCalc Err: %x \n", word);
        return word;
    }
    // The state that all set-up calls share. This loop counts the layers itself, but leaves it to
    // setUp to move the position to the next layer and to add up the weights.
    Walk at{.proto = proto,
            .protoLen = protoLen,
            .position = kFirstLayer,
            .layer = 0,
            .inp = net->pvdLayerInpTensorBuffer.data(),
            .out = net->pvdLayerOutTensorBuffer.data(),
            .record = net->pvdLayerStructBuffer.data(),
            .weights = 0,
            .inpImgNum = inpImgNum,
            .inputs = inputs,
            .net = net};
    for (QCNNLAYERUNIT& unit : net->pstLayerUnitHead) {
        const int32_t code = valueAt(proto, at.position);
        const LayerKind& kind = *layerKind(code);
        // The names in the prototype and the caller must agree on the number of input images
        // before a layer takes its image from inputs.
        if (code == kImageInput && net->iInpImgNum != inpImgNum) {
            QCNN_LOG("Input Image Num Err: %d %d \n", inpImgNum, net->iInpImgNum);
            return QCNN_BAD_PROTO;
        }
        if (const uint32_t word = kind.setUp(&at, &unit)) {
            QCNN_LOG(kind.setUpFailed, loggedNumber(static_cast<uint32_t>(at.layer)));
            return word;
        }
        ++at.layer;
    }
    *paramBytes = 4 * at.weights;
    return 0;
}

uint32_t qcCreateModelProto_File_Sgl(std::FILE* file, int32_t inpImgNum, const QCNNINPIMGINF* inputs,
                                     QCNNNET* net, int64_t* paramBytes) {
    tov::Buf<float> proto;
    if (const uint32_t word = file ? tov::readNumbers(file, proto) : uint32_t{QCNN_BAD_PROTO}) {
        QCNN_LOG("qcCreateModelProto_File PTR ERR!");
        return word;
    }
    // The cast loses nothing, because readNumbers allows no more than INT32_MAX numbers.
    return qcCreateModelProto_Sgl(proto.data(), static_cast<int32_t>(proto.size()), inpImgNum, inputs, net,
                                  paramBytes);
}
