// Damaged networks: one of each kind of layer, with values of the prototype and bytes of the weights changed
// and both cut anywhere. It is refused, or it runs; whatever a layer says, nothing outside its maps is
// touched.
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

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t length) {
    using namespace tov;
    Input in(data, length);
    const size_t kind = in.ConsumeIntegralInRange<size_t>(0, std::size(test::kQcnnLayers) - 1);
    test::QcnnCall call(test::kQcnnLayers[kind]);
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
    proto.shrink_to_fit();  // the sanitizer sees every access beyond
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
