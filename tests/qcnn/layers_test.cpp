// A network of one layer for each kind: its values, weights and maps reach the kernel, in their places.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>

#include "qcnn/layers.h"
#include "support/qcnn_layers.h"

namespace tov::test {
namespace {

using Floats = std::vector<float>;

TEST(QcnnLayers, EachKindComputesItsOwn) {
    for (const QcnnLayer& layer : kQcnnLayers) {
        QcnnCall call(layer);
        QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(1, &call.record);
        ASSERT_NE(nets, nullptr) << layer.what;
        ASSERT_EQ(qcSuperNetForward_Sgl(nets, 1, &call.request), 0u) << layer.what;
        ASSERT_EQ(call.out.size(), layer.wanted.size()) << layer.what;
        for (size_t i = 0; i < call.out.size(); ++i)
            EXPECT_NEAR(call.out[i], layer.wanted[i], 1e-4) << layer.what << ' ' << i;

        // The portable form of the same layer.
        const QCNNLAYERUNIT& unit = nets[0]->pstLayerUnitHead[static_cast<int64_t>(layer.in.size())];
        for (size_t i = 0; i < layer.in.size(); ++i)
            EXPECT_EQ(apfLayerCFunc_Sgl[10](nets[0]->pstLayerUnitHead[static_cast<int64_t>(i)].pvdLayerParam),
                      0u);
        layerKind(layer.code)->bind(unit);
        EXPECT_EQ(apfLayerCFunc_Sgl[layer.code & 0xFF](unit.pvdLayerParam), 0u) << layer.what;
        std::fill(call.out.begin(), call.out.end(), -1.0f);
        EXPECT_EQ(qcGetTheNetOutImgData_Sgl(1, call.request.astOutImg, nets[0]), 0u);
        for (size_t i = 0; i < call.out.size(); ++i)
            EXPECT_NEAR(call.out[i], layer.wanted[i], 1e-4) << "portable " << layer.what << ' ' << i;
        qcSuperNetRelease_Sgl(1, nets);
    }
}

uint32_t wordOf(const QcnnLayer& layer) {
    QcnnCall call(layer);
    QCNNNET* net;
    const QCNNSUPERNETINF& r = call.record;
    uint32_t word =
        createNet(r.pfProto, r.iProtoLen, r.pvdParam, r.iParamLen, r.iInpImgNum, r.astInpImg, &net);
    if (word) return word;
    word =
        qcNetForward_Sgl(call.request.iInpImgNum, call.request.astInpImg, 0, net, 1, call.request.astOutImg);
    qcReleaseNet_Sgl(&net);
    return word;
}

/// Damaged networks whose layers would read on behind their weights or their second input.
TEST(QcnnLayers, RefuseMapsThatOthersDoNotCover) {
    const Floats cells(64), more(256);
    const struct {
        QcnnLayer layer;
        uint32_t word;
    } cases[] = {
        {{"norm of a vector with rows", 0x5500, {}, {{{1, 64, 1, 0, 1}, cells}}, {}, {{2}, {3}}, {}, {}},
         QCNN_BAD_PROTO},
        {{"scale of a vector with rows", 0x550C, {0}, {{{1, 64, 1, 0, 1}, cells}}, {}, {{2}}, {}, {}},
         QCNN_BAD_PROTO},
        {{"norm by element", 0x5500, {}, {{{4, 8, 4, 0, 2}, more}}, {}, {{1, 2, 3, 4}, {1, 2, 3, 4}}, {}, {}},
         100},
        {{"proposals without deltas",
          0x551C,
          {8, 16, 9, 1, 0.7f, 1, 1, 1, 3},
          {{{2, 8, 8}, more}, {{4, 1, 1}, cells}, {{1, 1, 3}, cells}},
          {1, 1, 4},
          {{1}, {2}},
          {},
          {}},
         884},
        {{"narrow regions",
          0x550D,
          {0, 1, 2},
          {{{1, 2, 2}, cells}, {{1, 4, 1}, cells}},
          {1, 1, 1},
          {},
          {},
          {}},
         20},
    };
    for (const auto& c : cases) EXPECT_EQ(wordOf(c.layer), c.word) << c.layer.what;
}

/// The detections of a picture don't come back with the next.
TEST(QcnnLayers, DetectionsAreThoseOfThisRun) {
    const QcnnLayer& layer = *std::find_if(std::begin(kQcnnLayers), std::end(kQcnnLayers),
                                           [](const QcnnLayer& l) { return l.code == 0x5514; });
    QcnnCall call(layer);
    QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(1, &call.record);
    ASSERT_NE(nets, nullptr);
    ASSERT_EQ(qcSuperNetForward_Sgl(nets, 1, &call.request), 0u);
    EXPECT_NEAR(call.out[1], 0.9f, 1e-6f);
    std::fill(call.data[1].begin(), call.data[1].end(), 0.1f);
    ASSERT_EQ(qcSuperNetForward_Sgl(nets, 1, &call.request), 0u);
    EXPECT_EQ(call.out, Floats(call.out.size()));
    qcSuperNetRelease_Sgl(1, nets);
}

TEST(QcnnLayers, SliceHasSeveralOutputs) {
    QcnnWriter w;
    const QcnnMap in = w.input("data", 3, 1, 2);
    const std::vector<QcnnMap> parts = w.slice(in, {{1, 1, 2}, {2, 1, 2}});
    w.name(parts[1], "second");
    w.name(parts[0], "first");
    const Floats proto = w.finished();
    const QCNNSUPERNETINF record = qcnnRecord(proto, w.param);
    QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(1, &record);
    ASSERT_NE(nets, nullptr);
    Floats data{1, 2, 3, 4, 5, 6}, first(2), second(4);
    QCNNNETINFERINF request{};
    request.iInpImgNum = 1;
    request.iOutImgNum = 2;
    request.astInpImg[0] = qcnnImage("data", 3, 1, 2, data.data());
    request.astOutImg[0] = qcnnImage("first", 1, 1, 2, first.data());
    request.astOutImg[1] = qcnnImage("second", 2, 1, 2, second.data());
    EXPECT_EQ(qcSuperNetForward_Sgl(nets, 1, &request), 0u);
    EXPECT_EQ(first, (Floats{1, 2}));
    EXPECT_EQ(second, (Floats{3, 4, 5, 6}));
    qcSuperNetRelease_Sgl(1, nets);
}

/// A stream has the same arrays, but no layers from 0x5510 on.
TEST(QcnnLayers, WeightsAlsoComeFromAFile) {
    for (const QcnnLayer& layer : kQcnnLayers) {
        if (layer.code > 0x550E || layer.weights.empty()) continue;
        const QcnnCall call(layer);
        QCNNNET fromMemory{}, fromFile{};
        int64_t bytes;
        for (QCNNNET* net : {&fromMemory, &fromFile})
            ASSERT_EQ(qcCreateModelProto_Sgl(call.proto.data(), static_cast<int32_t>(call.proto.size()),
                                             call.record.iInpImgNum, call.record.astInpImg, net, &bytes),
                      0u);
        const auto size = static_cast<int64_t>(call.writer.param.size());
        ASSERT_EQ(qcCreateModelParam_array_Sgl(call.writer.param.data(), size, bytes, call.record.iInpImgNum,
                                               call.record.astInpImg, &fromMemory),
                  0u);
        std::FILE* const file = std::tmpfile();
        std::fwrite(call.writer.param.data(), 1, call.writer.param.size(), file);
        std::rewind(file);
        EXPECT_EQ(qcCreateModelParam_File_Sgl(file, bytes, &fromFile), 0u) << layer.what;
        EXPECT_TRUE(std::equal(fromFile.pvdParamBuffer.begin(), fromFile.pvdParamBuffer.end(),
                               fromMemory.pvdParamBuffer.begin()))
            << layer.what;
        EXPECT_EQ(qcCreateModelParam_File_Sgl(file, bytes, &fromFile), QCNN_BAD_FILE) << layer.what;
        std::fclose(file);
    }
}

/// Means and norms come from the caller, or from the file itself.
TEST(QcnnLayers, InputsBringTheirMeans) {
    QcnnWriter w;
    w.name(w.input("data", 2, 1, 1), "out");
    const Floats proto = w.finished(), mean{1, 2}, norm{3, 4};
    QCNNSUPERNETINF record = qcnnRecord(proto, w.param);
    QCNNINPIMGINF& input = record.astInpImg[0];
    input.iHasMean = input.iHasNorm = 1;
    input.pfMean = mean.data();
    input.pfNorm = norm.data();
    for (const bool fromFile : {false, true}) {
        QCNNNET net{};
        int64_t bytes;
        ASSERT_EQ(
            qcCreateModelProto_Sgl(proto.data(), static_cast<int32_t>(proto.size()), 1, &input, &net, &bytes),
            0u);
        EXPECT_EQ(bytes, 16);
        if (fromFile) {
            std::FILE* const file = std::tmpfile();
            for (const Floats& v : {mean, norm}) std::fwrite(v.data(), 4, v.size(), file);
            std::rewind(file);
            EXPECT_EQ(qcCreateModelParam_File_Sgl(file, bytes, &net), 0u);
            std::fclose(file);
        } else {
            EXPECT_EQ(qcCreateModelParam_array_Sgl(nullptr, 0, bytes, 1, &input, &net), 0u);
        }
        const auto& param = *static_cast<const QCNNINPIMGPARAM*>(net.pstLayerUnitHead[0].pvdLayerParam);
        EXPECT_EQ(Floats(param.stMeanNorm.pfMean, param.stMeanNorm.pfMean + 2), mean);
        EXPECT_EQ(Floats(param.stMeanNorm.pfNorm, param.stMeanNorm.pfNorm + 2), norm);
    }
    input.iMeanNormNum = 1;  // fewer than the map has channels
    EXPECT_EQ(qcSuperNetCreateFromArray_Sgl(1, &record), nullptr);
}

}  // namespace
}  // namespace tov::test
