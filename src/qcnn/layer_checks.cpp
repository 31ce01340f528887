// Whether a layer's output has the size that its parameters make of the input's, and whether the layer may
// work in its input's buffer, or has to. What passes here can be run.
#include <cmath>

#include "base/numeric.h"
#include "qcnn/kernels/log.h"
#include "qcnn/layers.h"

namespace tov {
namespace {

// Compares a layer's maps with the sizes that its parameters lead to, and its use of buffers with
// what its kind allows. checkLayer casts the layer's untyped record to its own type, and overload
// resolution then picks the check; records without an overload take the template that accepts them
// as they are. Set-up has to come first, as it fills the maps, the parameters and iOutPlace, and
// so do the weights, because some checks look for a matrix's data. A check gives 0 or an error
// word. The framework number matters to some kinds only, where it decides on rounding, on working
// in place or on being supported.
enum Framework : int32_t { kFrame17 = 0x11, kFrame170 = 0xAA, kFrame187 = 0xBB };

constexpr uint32_t kBad = QCNN_BAD_PROTO;

// Passes the message as an argument to %s, so a percent sign in it isn't taken as a format, and
// returns the word so that a check can log and fail in one statement.
uint32_t refuse(const char* message) {
    QCNN_LOG("%s", message);
    return kBad;
}

// iImgDim is left out: a vector of 10 and a 1x1x10 map count as the same size.
bool sameSize(const QCNNIMG& a, const QCNNIMG& b) {
    return a.iImgChnl == b.iImgChnl && a.iImgHgt == b.iImgHgt && a.iImgWth == b.iImgWth;
}

/// Weights of another precision weren't read, and the layer can't run without.
uint32_t checkWeights(const QCNNMAT& weights) { return weights.pfMatData ? 0 : uint32_t{QCNN_BAD_PARAM}; }

uint32_t check(const QCNNBNPARAM&, const QCNNLAYERUNIT& u, int32_t framework) {
    if (!sameSize(u.pstInpTens[0], u.pstOutTens[0])) return refuse("BN Feature-Map Size Err!\n");
    // Framework 17 isn't among these, though pooling takes it.
    const bool known = framework == kFrame170 || framework == kFrame187;
    return known ? 0 : refuse("BN framework not support yet Err!\n");
}

uint32_t check(const QCNNCONVPARAM& r, const QCNNLAYERUNIT& u, int32_t) {
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    const int32_t rows = in.iImgHgt + r.stPad.iPadTop + r.stPad.iPadBottom,
                  columns = in.iImgWth + r.stPad.iPadLeft + r.stPad.iPadRight;
    // Counts the places of a kernel along one side. A dilated kernel covers dilation * (kernel -
    // 1) + 1 samples: with a padded size of 7, kernel 3, dilation 2 and stride 1 that is 5, which
    // leaves (7 - 4 - 1) / 1 + 1 = 3 places.
    const auto steps = [](int64_t size, int64_t kernel, int64_t dilation, int64_t stride) {
        return div0(size - dilation * (kernel - 1) - 1, stride) + 1;
    };
    const bool fits = steps(rows, r.iKnlHgt, r.iDilationHgt, r.iStrideHgt) == out.iImgHgt &&
                      steps(columns, r.iKnlWth, r.iDilationWth, r.iStrideWth) == out.iImgWth;
    // The values of a vector lie along its width and count as channels at set-up, so a type 1
    // layer with such an output isn't held to the number of places.
    const bool whole = r.iConvType == 1, toVector = whole && out.iImgDim == 1;
    // Each input map has a kernel of its own then, and gives one value.
    if (whole && (r.stKnlMat.iMatHgt < in.iImgChnl || r.stKnlMat.iMatWth < r.iKnlHgt * r.iKnlWth))
        return refuse("CONV Feature-Map Size Err!\n");
    // The padded input has to be a possible map itself, not just the input without its borders.
    if ((!fits && !toVector) || !canBeMap(in.iImgChnl, rows, columns))
        return refuse("CONV Feature-Map Size Err!\n");
    // iOutPlace is nonzero when the output has a buffer of its own. A convolution needs that,
    // since later places of the kernel still read samples that earlier results would have
    // overwritten.
    return u.iOutPlace ? checkWeights(r.stKnlMat) : refuse("Conv Do Not Support Feature-Map InPlace Err!\n");
}

uint32_t check(const QCNNDROPOUTPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    return sameSize(u.pstInpTens[0], u.pstOutTens[0]) ? 0 : refuse("DropOut Feature-Map Size Err!\n");
}

uint32_t check(const QCNNLRNPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    // It works in place, so another size would lie outside.
    return sameSize(u.pstInpTens[0], u.pstOutTens[0]) ? 0 : refuse("Lrn Feature-Map Size Err!\n");
}

uint32_t check(const QCNNSOFTMAXPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    if (!sameSize(u.pstInpTens[0], u.pstOutTens[0])) return refuse("SOFT Feature-Map Size Err!\n");
    // The opposite of a convolution: softmax has to work in its input's buffer, and a buffer of
    // its own is refused without a message.
    return u.iOutPlace ? kBad : 0;
}

uint32_t check(const QCNNSCALEPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    if (!sameSize(u.pstInpTens[0], u.pstOutTens[0])) return refuse("Scale Feature-Map Size Err!\n");
    return u.iOutPlace ? refuse("Scale Do Not Support Feature-Map OutPlace Err!\n") : 0;
}

uint32_t check(const QCNNELTWISEPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    return sameSize(u.pstInpTens[0], u.pstOutTens[0]) ? 0 : refuse("ELT Feature-Map Size Err!\n");
}

uint32_t check(const QCNNFCPARAM& r, const QCNNLAYERUNIT& u, int32_t) {
    const QCNNIMG& out = u.pstOutTens[0];
    // The input needs no comparison here, as set-up sized the weight matrix from the samples of
    // both maps.
    if (out.iImgDim == 1) return checkWeights(r.stWeightMat);
    QCNN_LOG("FC Out-Img Dim ERR: C:%d H:%d W:%d", out.iImgChnl, out.iImgHgt, out.iImgWth);
    return kBad;
}

/// Frameworks differ in whether a last window that is only partly inside counts.
uint32_t check(const QCNNPOOLPARAM& r, const QCNNLAYERUNIT& u, int32_t framework) {
    constexpr uint32_t kUnknownFramework = 0x24;
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    // This comes before the test of the framework, so a global pool passes under any framework
    // number and its sizes aren't compared.
    if (r.iGlobalPool == 1 || framework == kFrame187) return 0;
    if (framework != kFrame17 && framework != kFrame170) {
        refuse("ERROR: Training Frame Only Support (Caffe, Tensorflow, Pytorch, Maxnet) .\n");
        return kUnknownFramework;
    }
    const QCNNPAD& pad = r.stPoolPad;
    // Framework 17 rounds down and 170 rounds up: size 224, kernel 3 and stride 2 give 110.5,
    // hence 111 or 112 places. The quotient is a float, so a stride of 0 doesn't end in an integer
    // division by zero.
    const auto steps = [&](int32_t size, int32_t kernel, int32_t stride) {
        const float all = static_cast<float>(size - kernel) / static_cast<float>(stride);
        return truncSat<int32_t>((framework == kFrame17 ? std::floor(all) : std::ceil(all)) + 1);
    };
    const int32_t rows = steps(in.iImgHgt + pad.iPadTop + pad.iPadBottom, r.iKernelHgt, r.iStrideHgt),
                  columns = steps(in.iImgWth + pad.iPadLeft + pad.iPadRight, r.iKernelWth, r.iStrideWth);
    if (rows == out.iImgHgt && columns == out.iImgWth) return 0;
    QCNN_LOG("POOL Feature-Map Size Err! %d %d %d %d %d %d Pad:%d %d %d %d Knl:%d %d Std: %d %d \n",
             in.iImgHgt, in.iImgWth, rows, columns, out.iImgHgt, out.iImgWth, pad.iPadTop, pad.iPadBottom,
             pad.iPadLeft, pad.iPadRight, r.iKernelHgt, r.iKernelWth, r.iStrideHgt, r.iStrideWth);
    return kBad;
}

/// Clipping and the sigmoid: framework 170 always works in place, 187 as the prototype says.
uint32_t checkActivation(const QCNNLAYERUNIT& u, int32_t framework, const char* otherSize,
                         const char* otherFrame) {
    if (!sameSize(u.pstInpTens[0], u.pstOutTens[0])) return refuse(otherSize);
    if (framework != kFrame170 && framework != kFrame187) return refuse(otherFrame);
    return framework == kFrame170 && u.iOutPlace ? kBad : 0;
}
uint32_t check(const QCNNRELUPARAM&, const QCNNLAYERUNIT& u, int32_t framework) {
    return checkActivation(u, framework, "Relu Feature-Map Size Err!\n",
                           "RELU framework not support yet Err!\n");
}
uint32_t check(const QCNNSIGMOIDPARAM&, const QCNNLAYERUNIT& u, int32_t framework) {
    return checkActivation(u, framework, "Sigmoid Feature-Map Size Err!\n",
                           "Sigmoid framwork not support yet Err!\n");
}

/// The output may be smaller than all that the kernels reach: the rest is cut off.
uint32_t check(const QCNNDECONVPARAM& r, const QCNNLAYERUNIT& u, int32_t) {
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    // The reverse of the steps of a convolution: 4 samples with kernel 3, dilation 1 and stride 2
    // reach 2 + 3 * 2 + 1 = 9, and a convolution makes 4 of 9 again.
    const auto reach = [](int64_t size, int64_t kernel, int64_t dilation, int64_t stride) {
        return dilation * (kernel - 1) + (size - 1) * stride + 1;
    };
    const int64_t rows = reach(in.iImgHgt, r.iKnlHgt, r.iDilationHgt, r.iStrideHgt),
                  columns = reach(in.iImgWth, r.iKnlWth, r.iDilationWth, r.iStrideWth);
    const bool same = rows == out.iImgHgt && columns == out.iImgWth,
               larger = rows > out.iImgHgt || columns > out.iImgWth;
    // canBeMap gets the size before cutting, so a small output doesn't excuse a reach that is too
    // large.
    if ((!same && !larger) || !canBeMap(out.iImgChnl, rows, columns))
        return refuse("DECONV Feature-Map Size Err!\n");
    return checkWeights(r.stKnlMat);
}

// The first factor is widened so that the whole product is computed in 64 bits.
int64_t samples(const QCNNIMG& map) { return int64_t{map.iImgChnl} * map.iImgHgt * map.iImgWth; }

uint32_t check(const QCNNPERMUTEPARAM& r, const QCNNLAYERUNIT& u, int32_t) {
    // Each row names the input axis that becomes the output's channels, height and width. Order 3
    // makes 224x320x3 of a 3x224x320 input.
    constexpr int kOrders[][3] = {{0, 1, 2}, {0, 2, 1}, {1, 0, 2}, {1, 2, 0}, {2, 0, 1}, {2, 1, 0}};
    const QCNNIMG &in = u.pstInpTens[0], &out = u.pstOutTens[0];
    // Has to come before kOrders is indexed.
    if (r.iOrder < 0 || r.iOrder > 5) return kBad;
    const int32_t sizes[] = {in.iImgChnl, in.iImgHgt, in.iImgWth};
    const auto& order = kOrders[r.iOrder];
    const bool fits =
        out.iImgChnl == sizes[order[0]] && out.iImgHgt == sizes[order[1]] && out.iImgWth == sizes[order[2]];
    return fits ? 0 : kBad;
}

uint32_t check(const QCNNFLATTENPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    return samples(u.pstInpTens[0]) == samples(u.pstOutTens[0]) ? 0 : kBad;
}

uint32_t check(const QCNNSHUFFLECHANNELPARAM&, const QCNNLAYERUNIT& u, int32_t) {
    return sameSize(u.pstInpTens[0], u.pstOutTens[0]) ? 0 : kBad;
}

/// For each prior box: four numbers of its place, one for each class, and the box with its variances.
uint32_t check(const QCNNDETECTIONOUTPUTPARAM& r, const QCNNLAYERUNIT& u, int32_t) {
    const QCNNIMG *const in = u.pstInpTens, &priors = in[2];
    // The priors' width holds four numbers for each box. A width of 40 means 10 boxes, which need
    // 40 samples of places, 210 of scores with 21 classes, and 80 in the priors' map.
    const int64_t boxes = priors.iImgWth / 4;
    const bool fits = samples(in[0]) >= 4 * boxes && samples(in[1]) >= boxes * r.iNumClasses &&
                      samples(priors) >= 8 * boxes;
    return fits ? 0 : kBad;
}

/// The boxes, four numbers each, have to fit the map.
uint32_t check(const QCNNPROPOSALPARAM& r, const QCNNLAYERUNIT& u, int32_t) {
    const QCNNIMG& out = u.pstOutTens[0];
    return int64_t{4} * r.iPostNmsTopN <= samples(out) ? 0 : kBad;
}

// A plain overload wins over this template on an equal match, so a record leaves it as soon as it
// gets a check of its own.
template <class Record>  // the others are checked by their kernels, and never work in place
uint32_t check(const Record&, const QCNNLAYERUNIT&, int32_t) {
    return 0;
}

}  // namespace

template <class Record>
uint32_t checkLayer(const QCNNLAYERUNIT& unit, int32_t framework) {
    // The cast holds only if set-up made a Record there; both sides take the type from the same
    // line of layers.def.
    return check(*static_cast<const Record*>(unit.pvdLayerParam), unit, framework);
}

#define NO_LAYER
// The template's body is in this file alone, so the table of kinds links to the instantiations
// made here.
#define LAYER(setup, fromArray, fromFile, Record, ...) \
    template uint32_t checkLayer<Record>(const QCNNLAYERUNIT&, int32_t);
#include "qcnn/layers.def"

}  // namespace tov
