// Damaged networks: one of each kind of layer. Its maps get other sizes, in the layer that writes them as in
// the one that reads them, and its arrays other lengths; then values of the prototype and bytes of the
// weights change, and both are cut anywhere. It is refused, or it runs; whatever a layer says, nothing
// outside its maps is touched.
#include <cmath>
#include <cstring>

#include "fuzz/input.h"
#include "qcnn/net.h"
#include "tests/support/qcnn_layers.h"

namespace {

float valueFrom(tov::Input& in, float before) {
    constexpr float kOdd[] = {NAN, -INFINITY, 3e38f, -1, 0, 1e9f, 65535, 255, 1.5f};
    switch (in.ConsumeIntegralInRange(0, 3)) {
        case 0:
            return before + static_cast<float>(in.ConsumeIntegralInRange(-2, 2));
        case 1:
            return kOdd[in.ConsumeIntegralInRange<size_t>(0, std::size(kOdd) - 1)];
        default:
            return static_cast<float>(in.ConsumeIntegralInRange(0, 12));
    }
}

int sideFrom(tov::Input& in) {
    constexpr int kSides[] = {1, 2, 3, 4, 5, 6, 8, 13, 16, 40, 200};
    return kSides[in.ConsumeIntegralInRange<size_t>(0, std::size(kSides) - 1)];
}

void changeMap(tov::Input& in, tov::test::QcnnMap& map) {
    const int what = in.ConsumeIntegralInRange(0, 15);
    if (what & 1) map.channels = in.ConsumeIntegralInRange(1, 16);
    if (what & 2) map.rows = sideFrom(in);
    if (what & 4) map.columns = sideFrom(in);
    if (what & 8) map.dim = in.ConsumeIntegralInRange(0, 4);
}

tov::test::QcnnLayer layerFrom(tov::Input& in) {
    using tov::test::kQcnnLayers;
    tov::test::QcnnLayer layer =
        kQcnnLayers[in.ConsumeIntegralInRange<size_t>(0, std::size(kQcnnLayers) - 1)];
    for (tov::test::QcnnSource& source : layer.in) {
        changeMap(in, source.map);
        source.data.resize(static_cast<size_t>(source.map.channels * source.map.rows * source.map.columns),
                           0.5f);
        source.data.shrink_to_fit();  // the sanitizer sees every access beyond
    }
    if (layer.out.channels) changeMap(in, layer.out);
    for (std::vector<float>& array : layer.weights)
        if (in.ConsumeBool()) array.resize(in.ConsumeIntegralInRange<size_t>(0, 64), 0.5f);
    return layer;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t length) {
    using namespace tov;
    Input in(data, length);
    test::QcnnCall call(layerFrom(in));
    std::vector<float> proto = call.proto;
    std::vector<uint8_t> param = call.writer.param;
    for (int n = in.ConsumeIntegralInRange(0, 6); n > 0; --n) {
        float& value = proto[in.ConsumeIntegralInRange<size_t>(0, proto.size() - 1)];
        value = valueFrom(in, value);
    }
    for (int n = param.empty() ? 0 : in.ConsumeIntegralInRange(0, 3); n > 0; --n)
        param[in.ConsumeIntegralInRange<size_t>(0, param.size() - 1)] = in.ConsumeIntegral<uint8_t>();
    if (in.ConsumeIntegralInRange(0, 7) == 0)
        proto.resize(in.ConsumeIntegralInRange<size_t>(0, proto.size()));
    if (in.ConsumeIntegralInRange(0, 7) == 0)
        param.resize(in.ConsumeIntegralInRange<size_t>(0, param.size()));
    proto.shrink_to_fit();
    param.shrink_to_fit();

    QCNNNET* net;
    const uint32_t word =
        createNet(proto.data(), static_cast<int32_t>(proto.size()), param.data(),
                  static_cast<int64_t>(param.size()), call.record.iInpImgNum, call.record.astInpImg, &net);
    if ((net == nullptr) != (word != 0)) std::abort();
    if (!net) return 0;
    const QCNNNETINFERINF& r = call.request;
    for (int run = 0; run < 2; ++run)
        qcNetForward_Sgl(r.iInpImgNum, r.astInpImg, 0, net, r.iOutImgNum, r.astOutImg);
    qcReleaseNet_Sgl(&net);
    return 0;
}
