// Reads the layers of a prototype into their records, and says how many weights each needs. The vectors and
// matrices of a record get their sizes here; the weights have to agree.
#include <cmath>

#include "base/numeric.h"
#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

// Turns the floats of a prototype into typed layer records and adds up the weights that they need.
// A setup function made from layers.def runs setUp for its record: readLayer finds the values,
// readMap fills the maps, and the read() for that record stores the parameters and returns its
// number of weights. The layers share a Walk, whose places for maps and records move on with each
// one, so they have to be set up in the prototype's order. Values gives a number as an integer
// through its operators, while p gives the float as it stands.
struct Values {
    const float* p;
    int32_t operator[](int i) const { return truncSat<int32_t>(p[i]); }
    uint32_t word(int i) const { return truncSat<uint32_t>(p[i]); }
};

bool readMap(const float* p, QCNNIMG& map) {
    const Values v{p};
    // The prototype's order isn't that of the fields: its second value goes first. The buffer
    // stays null.
    map = {v[1], v.word(0), v[2], v[3], v[4], 0, nullptr};
    // A vector keeps its values along the width, and widthOrChannels relies on that.
    if (map.iImgDim == 1 && (map.iImgChnl != 1 || map.iImgHgt != 1)) return false;
    return canBeMap(map.iImgChnl, map.iImgHgt, map.iImgWth);
}

bool isVector(const QCNNIMG& map) { return map.iImgDim == 1; }
// The number of values that have a weight of their own: 64 for a 64x56x56 map, 1000 for a vector
// of 1000.
int32_t widthOrChannels(const QCNNIMG& map) { return isVector(map) ? map.iImgWth : map.iImgChnl; }
int64_t samples(const QCNNIMG& map) { return int64_t{map.iImgChnl} * map.iImgHgt * map.iImgWth; }

/// Kernels, strides and borders beyond this are damage, and would overflow what is computed from them.
template <class... Sizes>
bool sound(Sizes... sizes) {
    // Zero passes, so a caller that needs at least 1 has to test for it as well.
    return ((sizes >= 0 && sizes <= 0xFFFF) && ...);
}
bool sound(const QCNNPAD& pad) { return sound(pad.iPadTop, pad.iPadBottom, pad.iPadLeft, pad.iPadRight); }

/// Sets the size of a matrix unless it would have more elements than a count can tell.
bool size(QCNNMAT& matrix, int64_t rows, double columns) {
    // The product is tested as a double before anything is cast: 65536 rows of 65536 columns are
    // refused instead of wrapping round to 0.
    if (rows < 0 || columns < 0 || static_cast<double>(rows) * columns > INT32_MAX || columns > INT32_MAX ||
        rows > INT32_MAX)
        return false;
    matrix.iMatHgt = static_cast<int32_t>(rows);
    matrix.iMatWth = static_cast<int32_t>(columns);
    return true;
}
int64_t elements(const QCNNMAT& matrix) { return int64_t{matrix.iMatHgt} * matrix.iMatWth; }

bool size(QCNNVECT& vector, int64_t length) {
    // The length is stored even when it is refused, so a caller must look at the result before
    // using it.
    vector.iVectLenth = static_cast<int32_t>(length);
    return length >= 0 && length <= INT32_MAX;
}

// ---- read(): parameters of one layer into its record; returns the weights that it needs, or kDamaged ----

constexpr int64_t kDamaged = -1;

int64_t read(QCNNBNPARAM& r, Values, const QCNNLAYERUNIT& u) {
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    if (in.iImgChnl != out.iImgChnl) {
        QCNN_LOG("iInpImgC: %d  iOutImgC: %d \n", in.iImgChnl, out.iImgChnl);
        return kDamaged;
    }
    // Both vectors have one value for each channel, or for each column of a vector, hence twice
    // that length in the end.
    r.stBnA.iVectLenth = r.stBnB.iVectLenth = widthOrChannels(in);
    return 2 * int64_t{r.stBnA.iVectLenth};
}

int64_t read(QCNNCONVPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    r.iKnlHgt = p[0], r.iKnlWth = p[1], r.iStrideHgt = p[2], r.iStrideWth = p[3];
    r.iDilationHgt = p[4], r.iDilationWth = p[5], r.iBiasTerm = p[6], r.iGroup = p[7];
    r.stPad = {.iPadTop = p[8],
               .iPadBottom = p[9],
               .iPadLeft = p[10],
               .iPadRight = p[11],
               .enPadType = p[12],
               .enPadTerm = p[13],
               .fPadValue = static_cast<float>(p[14])};
    r.iConvType = p[15];
    if (r.iGroup == 0) QCNN_LOG("[ERROR] The number of group is 0 in convolutional init.\n");
    // The group is a divisor further down, and a kernel side of 0 would leave a matrix without
    // elements; sound() alone lets both zeros through.
    if (r.iGroup < 1 || !sound(r.stPad) || r.iKnlHgt < 1 || r.iKnlWth < 1 ||
        !sound(r.iKnlHgt, r.iKnlWth, r.iStrideHgt, r.iStrideWth, r.iDilationHgt, r.iDilationWth))
        return kDamaged;
    const bool full = r.iConvType == 1;
    const int32_t outputs = full ? widthOrChannels(out) : out.iImgChnl;
    // A double, because two sides of up to 65535 overflow 32 bits even before the channels come
    // in. Type 1 divides the columns by the groups and other types divide the rows: with 3x3
    // kernels, 64 inputs, 128 outputs and 2 groups that is 128 x 288 or 64 x 576, both 36864
    // weights.
    const double kernel = static_cast<double>(r.iKnlHgt) * r.iKnlWth * in.iImgChnl;
    // The weights of all groups: an output sees only its own group's inputs.
    if (!size(r.stKnlMat, full ? outputs : outputs / r.iGroup, full ? std::floor(kernel / r.iGroup) : kernel))
        return kDamaged;
    // The bias has one value for each output across the groups. A length of 0 keeps it out of the
    // sum below.
    r.stBias.iVectLenth = r.iBiasTerm == 1 ? outputs : 0;
    return elements(r.stKnlMat) + r.stBias.iVectLenth;
}

int64_t read(QCNNDROPOUTPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.fDropRatio = p.p[0];
    return 0;
}

int64_t read(QCNNELTWISEPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    r.enEltOp = p.word(0);
    // Operation 1 has a coefficient for each input map, 3 and 4 have one for each output channel,
    // and the others have none.
    const bool weighted = r.enEltOp == 1, perChannel = r.enEltOp == 3 || r.enEltOp == 4;
    r.stCoeff.iVectLenth = weighted ? u.iInpTensNum : perChannel ? u.pstOutTens[0].iImgChnl : 0;
    return r.stCoeff.iVectLenth;
}

int64_t read(QCNNFCPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    r.iBiasTerm = p[0];
    // Each output sample has a weight for each input sample: an input of 512x7x7 and 4096 outputs
    // need 25088 * 4096 = 102760448 weights, and 4096 more with a bias.
    const int64_t outputs = samples(u.pstOutTens[0]);
    if (!size(r.stWeightMat, outputs, static_cast<double>(samples(u.pstInpTens[0]))) ||
        !size(r.stBias, outputs))  // the kernel compares it even if there is none
        return kDamaged;
    return elements(r.stWeightMat) + (r.iBiasTerm == 1 ? r.stBias.iVectLenth : 0);
}

int64_t read(QCNNLRNPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iLocalSize = p[0], r.fAlpha = p.p[1], r.fBeta = p.p[2], r.enNormRegion = p[3];
    return sound(r.iLocalSize) ? 0 : kDamaged;
}

int64_t read(QCNNPOOLPARAM& r, Values p, const QCNNLAYERUNIT&) {
    // Pooling lists strides before kernels and widths before heights, the reverse of a
    // convolution.
    r.iStrideWth = p[0], r.iStrideHgt = p[1], r.iKernelWth = p[2], r.iKernelHgt = p[3], r.iGlobalPool = p[4];
    r.stPoolPad = {.iPadTop = p[5],
                   .iPadBottom = p[6],
                   .iPadLeft = p[7],
                   .iPadRight = p[8],
                   .enPadType = p[9],
                   .enPadTerm = p[10],
                   .fPadValue = 0};
    r.enPoolMethod = p[11];
    const bool whole = sound(r.iStrideWth, r.iStrideHgt, r.iKernelWth, r.iKernelHgt) && sound(r.stPoolPad);
    return whole ? 0 : kDamaged;
}

int64_t read(QCNNRELUPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.enReluType = p[0];
    // The prototype gives the number of slopes itself. Whether it suits the input map is tested
    // when the weights are read.
    return size(r.stSlope, p[1]) ? p[1] : kDamaged;
}

int64_t read(QCNNDECONVPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    r.iKnlHgt = p[0], r.iKnlWth = p[1], r.iStrideHgt = p[2], r.iStrideWth = p[3];
    r.iDilationHgt = p[4], r.iDilationWth = p[5], r.iBiasTerm = p[6], r.iGroup = p[7];
    // There is no type of padding among these values, so enPadTerm comes from value 12, where a
    // convolution has its type.
    r.stPad = {.iPadTop = p[8],
               .iPadBottom = p[9],
               .iPadLeft = p[10],
               .iPadRight = p[11],
               .enPadType = 0,
               .enPadTerm = p[12],
               .fPadValue = 0};
    if (r.iGroup == 0) QCNN_LOG("[ERROR] The number of group is 0 in Deconvolutional init.\n");
    if (r.iGroup < 1 || !sound(r.stPad) || r.iKnlHgt < 1 || r.iKnlWth < 1 ||
        !sound(r.iKnlHgt, r.iKnlWth, r.iStrideHgt, r.iStrideWth, r.iDilationHgt, r.iDilationWth))
        return kDamaged;
    const double kernel = static_cast<double>(r.iKnlHgt) * r.iKnlWth * in.iImgChnl;
    // One row for each output channel, with the inputs of its own group as columns. Kernels of 4x4
    // with 64 inputs, 64 outputs and 64 groups give 64 rows of 1024 / 64 = 16.
    if (!size(r.stKnlMat, out.iImgChnl, std::floor(kernel / r.iGroup))) return kDamaged;
    r.stBias.iVectLenth = r.iBiasTerm == 1 ? out.iImgChnl : 0;
    return elements(r.stKnlMat) + r.stBias.iVectLenth;
}

int64_t read(QCNNSCALEPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    r.iBiasTerm = p[0];
    r.stScale.iVectLenth = widthOrChannels(in);
    // Factors follow the input and offsets the output. Channels have to agree, or a factor and its
    // offset would belong to different channels.
    r.stBias.iVectLenth = r.iBiasTerm == 1 ? widthOrChannels(out) : 0;
    return in.iImgChnl == out.iImgChnl ? int64_t{r.stScale.iVectLenth} + r.stBias.iVectLenth : kDamaged;
}

int64_t read(QCNNROIPOOLPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    r.stHead = {p.word(0), p.p[1]};
    const int32_t in = u.pstInpTens[0].iImgChnl, out = u.pstOutTens[0].iImgChnl;
    if (in == out) return 0;
    QCNN_LOG("iInpImgC: %d, iOutImgC: %d \n", in, out);
    return kDamaged;
}

int64_t read(QCNNUPSAMPLEPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iStrideHgt = r.iStrideWth = p[0];
    // Value 1 is the number of weights, and value 0 is the one stride for both directions.
    return size(r.stUpWeight, p[1]) && sound(p[0]) ? p[1] : kDamaged;
}

int64_t read(QCNNSLICEPARAM& r, Values, const QCNNLAYERUNIT& u) {
    // This comes from the input map; the layer's own values aren't read.
    r.iDims = u.pstInpTens[0].iImgDim;
    return 0;
}

int64_t read(QCNNNORMALIZEPARAM& r, Values p, const QCNNLAYERUNIT& u) {
    r.iNormParam0 = p[0], r.iNormParam1 = p[1], r.iIsChannelShared = p[2], r.fEps = p.p[3];
    // A shared scale is a single number for the whole map. The assignment also gives the result,
    // so the length and the number of weights can't differ.
    return r.stScaleData.iVectLenth = r.iIsChannelShared ? 1 : u.pstOutTens[0].iImgChnl;
}

int64_t read(QCNNFLATTENPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iAxis = p[0], r.iEndAxis = p[1];
    return 0;
}

int64_t read(QCNNDETECTIONOUTPUTPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iNumClasses = p[0], r.iBackgroundLabelId = p[1], r.fNmsThreshold = p.p[2];
    r.iNmsTopK = p[3], r.iKeepTopK = p[4], r.fConfidenceThreshold = p.p[5];
    return 0;
}

int64_t read(QCNNPRIORBOXPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iFlip = p[3], r.iClip = p[4];
    for (int i = 0; i < 4; ++i) r.fVariance[i] = p.p[5 + i];
    r.iPriorImgHgt = p[9], r.iPriorImgWth = p[10];
    r.fStepHgt = p.p[11], r.fStepWth = p.p[12], r.fOffset = p.p[13];
    // The first three values are only the lengths of the lists. The sizes and ratios themselves
    // are read with the weights, in this same order.
    if (!size(r.stMinSizesVec, p[0]) || !size(r.stMaxSizesVec, p[1]) || !size(r.stAspectRatiosVec, p[2]))
        return kDamaged;
    // Widened first, since three lengths that each fit 32 bits may not do so as a sum.
    return int64_t{p[0]} + p[1] + p[2];
}

int64_t read(QCNNSHUFFLECHANNELPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iGroup = p[0];
    return 0;
}

int64_t read(QCNNUNPOOLINGPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iScaleHgt = p[0], r.iScaleWth = p[1];
    QCNNPOOLPARAM& pool = r.stPoolParam;
    // Values 2 to 5 are passed over.
    pool.iKernelHgt = p[6], pool.iKernelWth = p[7], pool.iStrideHgt = p[8], pool.iStrideWth = p[9];
    // The borders stand as top, left, bottom, right here, unlike those of a convolution or a pool,
    // so 11 and 12 change places.
    pool.stPoolPad = {.iPadTop = p[10],
                      .iPadBottom = p[12],
                      .iPadLeft = p[11],
                      .iPadRight = p[13],
                      .enPadType = 0,
                      .enPadTerm = p[14],
                      .fPadValue = 0};
    pool.enPoolMethod = p[15], pool.iGlobalPool = p[16];
    const bool whole = sound(r.iScaleHgt, r.iScaleWth) && sound(pool.stPoolPad) &&
                       sound(pool.iKernelHgt, pool.iKernelWth, pool.iStrideHgt, pool.iStrideWth);
    return whole ? 0 : kDamaged;
}

int64_t read(QCNNPERMUTEPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iOrder = p[0];
    return 0;
}

int64_t read(QCNNRESIZEBILINEARPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iResizeMode = p.word(0);
    return 0;
}

int64_t read(QCNNPROPOSALPARAM& r, Values p, const QCNNLAYERUNIT&) {
    r.iFeatStride = p[0], r.iBaseSize = p[1], r.iPreNmsTopN = p[2], r.iPostNmsTopN = p[3];
    r.fProposalParam = p.p[4], r.iMinSize = p[5], r.iRatioNum = p[6], r.iScaleNum = p[7];
    // Both lists are counted as weights, so a negative length must not lower the sum.
    return r.iRatioNum >= 0 && r.iScaleNum >= 0 ? int64_t{r.iRatioNum} + r.iScaleNum : kDamaged;
}

template <class Record>  // concat, softmax, reshape, sigmoid: nothing but maps and an axis
int64_t read(Record&, Values, const QCNNLAYERUNIT&) {
    return 0;
}

int64_t readInput(QCNNINPIMGPARAM& r, const QCNNLAYERUNIT& u, const Walk& at) {
    // The prototype doesn't tell an input's format and means; they come from the description that
    // the caller gave for this map.
    const QCNNINPIMGINF* const given = descriptionOf(u.pstOutTens[0], at.inpImgNum, at.inputs, *at.net);
    if (!given) return kDamaged;
    r.enPixelFmt = given->enPixelFmt;
    // The two pointers stay null until the weights are read, but the flags already decide how much
    // room is counted.
    r.stMeanNorm = {given->enMeanNormShape, given->iHasMean, given->iHasNorm, nullptr, nullptr};
    const int64_t values = meanNormValues(given->enMeanNormShape, u.pstOutTens[0]);
    // Means and norms each count only if their flag is exactly 1: 3 values with both flags make 6.
    // A count of 0 is refused.
    if (values) return values * ((given->iHasMean == 1) + (given->iHasNorm == 1));
    QCNN_LOG("Input Image Mean/Norm Data Err \n");
    return kDamaged;
}

// ---- what all kinds share ----

/// How many inputs a record has room for; a list takes any number.
template <class Record>
constexpr int leastInputs() {
    // The record's fields tell: a place for a third input asks for three, one for a second asks
    // for two. The largest is tried first, as a record with a third place may have a second as
    // well.
    if constexpr (
        requires(Record r) { r.stInpImg2; } || requires(Record r) { r.astInpMat; })
        return 3;
    if constexpr (requires(Record r) { r.stInpImg1; }) return 2;
    return std::is_same_v<Record, QCNNINPIMGPARAM> ? 0 : 1;
}

/// Some kinds always write into their input's buffer or never do; for the others the map's number tells.
template <class Record>
uint32_t outPlace(const QCNNLAYERUNIT& u) {
    using std::is_same_v;
    if (is_same_v<Record, QCNNLRNPARAM> || is_same_v<Record, QCNNDROPOUTPARAM>) return 0;
    const bool free = is_same_v<Record, QCNNBNPARAM> || is_same_v<Record, QCNNCONVPARAM> ||
                      is_same_v<Record, QCNNRELUPARAM> || is_same_v<Record, QCNNSOFTMAXPARAM> ||
                      is_same_v<Record, QCNNSIGMOIDPARAM> || is_same_v<Record, QCNNSCALEPARAM>;
    // Kinds that aren't free give 1 before the maps are looked at. That matters to the image
    // input, which may have no input map to compare.
    return !free || mapOf(u.pstInpTens[0].iImgID) != mapOf(u.pstOutTens[0].iImgID);
}

// Sets up the layer at the walk's position and moves the walk past it. The walk has to offer room
// for as many maps as readLayer counts and for one Record; what the layer needs in weights is
// added to the total.
template <class Record>
uint32_t setUp(Walk& at, QCNNLAYERUNIT& unit) {
    LayerValues v;
    if (!readLayer(at.proto, at.protoLen, at.position, v)) return QCNN_BAD_PROTO;
    const uint32_t code = Values{at.proto}.word(at.position);
    // Records of different types lie behind each other in one buffer, each taking the size that
    // the table gives as recordSize.
    Record& record = *reinterpret_cast<Record*>(at.record);
    // The low byte of the code picks the kernel: 0x5503 takes entry 3. The unit has to take its
    // places for maps before the walk moves on below.
    unit = {
        at.layer, &record, v.inpNum, at.inp, v.outNum, at.out, code, 0, apfLayerNeonFunc_Sgl[code & 0xFF]};
    at.position = v.next;
    at.inp += v.inpNum;
    at.out += v.outNum;
    at.record += sizeof(Record);

    // Tested together with the maps, because read() and outPlace() use the first input map without
    // looking at the number of inputs.
    bool whole = v.inpNum >= leastInputs<Record>();
    for (int i = 0; i < v.inpNum; ++i) whole &= readMap(v.inp + 5 * i, unit.pstInpTens[i]);
    for (int i = 0; i < v.outNum; ++i) whole &= readMap(v.out + 5 * i, unit.pstOutTens[i]);
    if (!whole) return QCNN_BAD_PROTO;
    unit.iOutPlace = outPlace<Record>(unit);
    // The fields of a record decide what it gets here, so a new record with enFramework needs no
    // change to this function.
    if constexpr (requires { record.enFramework; }) record.enFramework = at.net->enFramework;
    if constexpr (requires { record.stPoolParam; }) record.stPoolParam.enFramework = at.net->enFramework;
    if constexpr (requires { record.iAxis; }) {
        if (v.axis) record.iAxis = Values{v.axis}[0];
    }
    if constexpr (requires { record.enSoftMaxAxis; }) record.enSoftMaxAxis = Values{v.axis}.word(0);

    int64_t weights;
    if constexpr (std::is_same_v<Record, QCNNINPIMGPARAM>)
        weights = readInput(record, unit, at);
    else
        weights = read(record, {v.values}, unit);
    // The mark is negative and has to be caught before the sum, or the buffer for the weights
    // would be counted too small.
    if (weights == kDamaged) return QCNN_BAD_PROTO;
    at.weights += weights;
    return 0;
}

}  // namespace
}  // namespace tov

#define NO_LAYER
// These functions are outside the namespace and have the plain names that layers.def gives to the
// table of kinds.
#define LAYER(setup, fromArray, fromFile, Record, ...) \
    uint32_t setup(tov::Walk* at, QCNNLAYERUNIT* unit) { return tov::setUp<Record>(*at, *unit); }
#include "qcnn/layers.def"
