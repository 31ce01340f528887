// A network of one layer for each kind: its values, weights and maps reach the kernel, in their places.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <string_view>

#include "qcnn/layers.h"
#include "support/captured_log.h"
#include "support/qcnn_layers.h"

namespace tov::test {
namespace {

using Floats = std::vector<float>;

// Each layer runs twice: as part of a whole network through the public calls, then by hand through
// the table of portable functions, on the same network. Both results must match the wanted values.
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
        // Entry 10 is the function of the input units. They run again before the layer, in the
        // order of the network, so that it finds its input even if the first run overwrote it.
        for (size_t i = 0; i < layer.in.size(); ++i)
            EXPECT_EQ(apfLayerCFunc_Sgl[10](nets[0]->pstLayerUnitHead[static_cast<int64_t>(i)].pvdLayerParam),
                      0u);
        // The function below sees just the layer's parameters, so the unit has to be bound before.
        layerKind(layer.code)->bind(unit);
        EXPECT_EQ(apfLayerCFunc_Sgl[layer.code & 0xFF](unit.pvdLayerParam), 0u) << layer.what;
        // Wipes the results of the first run; otherwise they would pass for those of the portable
        // form.
        std::fill(call.out.begin(), call.out.end(), -1.0f);
        // Running a unit by hand doesn't fill the caller's images, so the output is fetched
        // separately.
        EXPECT_EQ(qcGetTheNetOutImgData_Sgl(1, call.request.astOutImg, nets[0]), 0u);
        for (size_t i = 0; i < call.out.size(); ++i)
            EXPECT_NEAR(call.out[i], layer.wanted[i], 1e-4) << "portable " << layer.what << ' ' << i;
        qcSuperNetRelease_Sgl(1, nets);
    }
}

/// Networks of the other framework may give activations a buffer of their own, and round sizes differently.
TEST(QcnnLayers, FrameworksDiffer) {
    // Rows 1 2 3, 4 5 6, 7 8 9. Windows of 2 in steps of 2 give a single maximum 5 if they must
    // lie inside, or 5, 6, 8, 9 if they may reach beyond the edge.
    const Floats plane{1, 2, 3, 4, 5, 6, 7, 8, 9};
    // A layer "aside" names an output map of its own, one "in place" leaves it empty. The slopes
    // give -2 * 0.5 and -4 * 0.25, both -1; the norm gives 10 + 2 * 1 = 12 and 20 + 3 * 2 = 26.
    // The convolution has two groups with three outputs each and takes its weights output by
    // output: 1 * 1 + 2 * 2 = 5 for the first, 7 * 3 + 8 * 4 = 53 for the fourth.
    const QcnnLayer layers[] = {
        {"slopes aside", 0x5507, {1, 2}, {{{2, 1, 1}, {-2, -4}}}, {2, 1, 1}, {{0.5f, 0.25f}}, {}, {-1, -1}},
        {"slopes in place", 0x5507, {1, 2}, {{{2, 1, 1}, {-2, -4}}}, {}, {{0.5f, 0.25f}}, {}, {-1, -1}},
        {"sigmoid aside", 0x550E, {}, {{{1, 1, 1}, {0}}}, {1, 1, 1}, {}, {}, {0.5f}},
        {"norm aside", 0x5500, {}, {{{2, 1, 1}, {1, 2}}}, {2, 1, 1}, {{2, 3}, {10, 20}}, {}, {12, 26}},
        {"kernels by output first",
         0x5509,
         {1, 1, 1, 1, 1, 1, 0, 2, 0, 0, 0, 0, 0},
         {{{4, 1, 1}, {1, 2, 3, 4}}},
         {6, 1, 1},
         {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
         {},
         {5, 11, 17, 53, 67, 81}},
        {"windows inside",
         0x5506,
         {2, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0, 0},
         {{{1, 3, 3}, plane}},
         {1, 1, 1},
         {},
         {},
         {5}},
        {"windows beyond",
         0x5506,
         {2, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0, 0},
         {{{1, 3, 3}, plane}},
         {1, 2, 2},
         {},
         {},
         {5, 6, 8, 9}},
    };
    for (const QcnnLayer& layer : layers) {
        QcnnCall call(layer);
        // The first value of the description selects the framework and has to be changed before
        // the network is created from it.
        call.proto[0] = 187;
        QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(1, &call.record);
        ASSERT_NE(nets, nullptr) << layer.what;
        // The second run must start from the caller's input again. Slopes applied in place to
        // their own result would turn -1 into -0.5.
        for (int run = 0; run < 2; ++run) {
            std::fill(call.out.begin(), call.out.end(), -1.0f);
            EXPECT_EQ(qcSuperNetForward_Sgl(nets, 1, &call.request), 0u) << layer.what;
            for (size_t i = 0; i < call.out.size(); ++i)
                EXPECT_NEAR(call.out[i], layer.wanted[i], 1e-5f) << layer.what << ' ' << i;
        }
        qcSuperNetRelease_Sgl(1, nets);
    }
}

// Returns the first word that isn't 0, from creating the network or from running it, so a case
// doesn't say at which of the two stages it is refused.
uint32_t wordOf(const QcnnLayer& layer) {
    QcnnCall call(layer);
    QCNNNET* net;
    const QCNNSUPERNETINF& r = call.record;
    uint32_t word =
        createNet(r.pfProto, r.iProtoLen, r.pvdParam, r.iParamLen, r.iInpImgNum, r.astInpImg, &net);
    // `net` has no value before createNet succeeds, so it is neither run nor released on this
    // path.
    if (word) return word;
    word =
        qcNetForward_Sgl(call.request.iInpImgNum, call.request.astInpImg, 0, net, 1, call.request.astOutImg);
    // The word of the run is kept in `word`, as the network must be released whether the run
    // succeeded or not.
    qcReleaseNet_Sgl(&net);
    return word;
}

/// Damaged networks whose layers would read on behind their weights or their second input.
TEST(QcnnLayers, RefuseMapsThatOthersDoNotCover) {
    // All zeros: the refusals depend on the sizes of the maps, not on their contents.
    const Floats cells(64), more(256);
    // Each case has one map or weight array that is too small for what another one demands. A norm
    // has one factor for 64 rows, three channels have two slopes, scores of 8 x 8 cells come with
    // deltas for a single cell, and eight values in one input meet seven in another. The word is
    // either a general one of the engine or a number that belongs to the layer.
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
        {{"two slopes for three channels", 0x5507, {1, 2}, {{{3, 1, 1}, cells}}, {}, {{1, 2}}, {}, {}},
         QCNN_BAD_PARAM},
        {{"proposals without deltas",
          0x551C,
          {8, 16, 9, 1, 0.7f, 1, 1, 1, 3},
          {{{2, 8, 8}, more}, {{4, 1, 1}, cells}, {{1, 1, 3}, cells}},
          {1, 1, 4},
          {{1}, {2}},
          {},
          {}},
         884},
        {{"detections without all classes",
          0x5514,
          {4, 0, 0.5f, 1, 2, 0.3f, 3},
          {{{1, 1, 8}, cells}, {{1, 1, 7}, cells}, {{1, 2, 8}, cells}},
          {1, 3, 6},
          {},
          {},
          {}},
         QCNN_BAD_PROTO},
        {{"more proposals than the map holds",
          0x551C,
          {8, 16, 9, 1, 0.7f, 1, 1, 1, 3},
          {{{2, 1, 2}, cells}, {{4, 1, 2}, cells}, {{1, 1, 3}, cells}},
          {1, 1, 3},
          {{1}, {2}},
          {},
          {}},
         QCNN_BAD_PROTO},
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
    // The layers have no wanted values, since none of them is to get as far as a result.
    for (const auto& c : cases) EXPECT_EQ(wordOf(c.layer), c.word) << c.layer.what;
}

// The first four layers name an output map of their own where the network expects them to work in
// place; the convolution does the reverse and names none.
TEST(QcnnLayers, RefuseMapsThatTheyCannotWriteTo) {
    const Floats one{1};
    // Slopes and sigmoid aside are accepted in FrameworksDiffer, where the first value of the
    // description is 187. Here wordOf leaves that value as QcnnCall wrote it.
    const QcnnLayer layers[] = {
        {"slopes aside", 0x5507, {1, 1}, {{{1, 1, 1}, one}}, {1, 1, 1}, {{1}}, {}, {}},
        {"sigmoid aside", 0x550E, {}, {{{1, 1, 1}, one}}, {1, 1, 1}, {}, {}, {}},
        {"softmax aside", 0x5508, {}, {{{1, 1, 1}, one}}, {1, 1, 1}, {}, {0x300}, {}},
        {"scale aside", 0x550C, {0}, {{{1, 1, 1}, one}}, {1, 1, 1}, {{2}}, {}, {}},
        {"convolution in place",
         0x5501,
         {1, 1, 1, 1, 1, 1, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0},
         {{{1, 1, 1}, one}},
         {},
         {{1}},
         {},
         {}},
    };
    for (const QcnnLayer& layer : layers) EXPECT_EQ(wordOf(layer), QCNN_BAD_PROTO) << layer.what;
}

/// The detections of a picture don't come back with the next.
TEST(QcnnLayers, DetectionsAreThoseOfThisRun) {
    // The result is dereferenced at once, so the table must keep a layer with code 0x5514.
    const QcnnLayer& layer = *std::find_if(std::begin(kQcnnLayers), std::end(kQcnnLayers),
                                           [](const QcnnLayer& l) { return l.code == 0x5514; });
    QcnnCall call(layer);
    QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(1, &call.record);
    ASSERT_NE(nets, nullptr);
    ASSERT_EQ(qcSuperNetForward_Sgl(nets, 1, &call.request), 0u);
    // Makes sure that the first run did find something; otherwise the zeros expected below would
    // prove nothing.
    EXPECT_NEAR(call.out[1], 0.9f, 1e-6f);
    // Changes the second input in the buffer that the request already uses. With 0.1 everywhere
    // the second run finds nothing.
    std::fill(call.data[1].begin(), call.data[1].end(), 0.1f);
    ASSERT_EQ(qcSuperNetForward_Sgl(nets, 1, &call.request), 0u);
    // The whole output must be zero, including the places that the first run had filled.
    EXPECT_EQ(call.out, Floats(call.out.size()));
    qcSuperNetRelease_Sgl(1, nets);
}

// Cuts three channels into one and two, and asks for both parts in a single request.
TEST(QcnnLayers, SliceHasSeveralOutputs) {
    QcnnWriter w;
    const QcnnMap in = w.input("data", 3, 1, 2);
    const std::vector<QcnnMap> parts = w.slice(in, {{1, 1, 2}, {2, 1, 2}});
    // Named in reverse order, so outputs handed back in the order of naming would be swapped.
    w.name(parts[1], "second");
    w.name(parts[0], "first");
    // Taken after the last layer and name, as it is the finished description.
    const Floats proto = w.finished();
    const QCNNSUPERNETINF record = qcnnRecord(proto, w.param);
    QCNNNETCL* const nets = qcSuperNetCreateFromArray_Sgl(1, &record);
    ASSERT_NE(nets, nullptr);
    // The input has the planes {1, 2}, {3, 4} and {5, 6}: the first goes to `first`, the other two
    // to `second`.
    Floats data{1, 2, 3, 4, 5, 6}, first(2), second(4);
    // Starts out as zeros, so the image entries that aren't filled below stay empty.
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
    // Loads the same weights once from memory and once from a file, and expects the same bytes in
    // both networks. Nothing is run here.
    for (const QcnnLayer& layer : kQcnnLayers) {
        // Nor do they have a factor for each channel.
        if (layer.code > 0x550E || layer.weights.empty() || (layer.code == 0x5503 && layer.values[0] != 1))
            continue;
        const QcnnCall call(layer);
        // Each network gets its own pass over the description, since loading weights fills the
        // units that this pass creates. Both passes give the same `bytes`, which the loading calls
        // need.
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
        // The position stands at the end after writing. Going back is also what the C library
        // requires between writing and reading a stream.
        std::rewind(file);
        EXPECT_EQ(qcCreateModelParam_File_Sgl(file, bytes, &fromFile), 0u) << layer.what;
        EXPECT_TRUE(std::equal(fromFile.pvdParamBuffer.begin(), fromFile.pvdParamBuffer.end(),
                               fromMemory.pvdParamBuffer.begin()))
            << layer.what;
        // The first call has read the weights to the end of the file, so a second finds nothing
        // and must say so.
        EXPECT_EQ(qcCreateModelParam_File_Sgl(file, bytes, &fromFile), QCNN_BAD_FILE) << layer.what;
        std::fclose(file);
    }
}

/// What the log says first when `layer` gets these weights, from memory or from a file.
std::string complaint(const char* layer, bool fromFile,
                      const std::function<void(std::vector<uint8_t>&)>& damage) {
    // Looks the layer up by its exact name and dereferences the result at once, so a name that
    // isn't in the table must not be passed.
    QcnnCall call(*std::find_if(std::begin(kQcnnLayers), std::end(kQcnnLayers),
                                [&](const QcnnLayer& l) { return std::string_view(l.what) == layer; }));
    // A reference: `damage` changes the bytes that are loaded below.
    std::vector<uint8_t>& param = call.writer.param;
    damage(param);
    QCNNNET net{};
    const QCNNSUPERNETINF& r = call.record;
    int64_t bytes;
    // Comes before the log is captured, so that messages about the description don't mix with
    // those about the weights.
    EXPECT_EQ(qcCreateModelProto_Sgl(r.pfProto, r.iProtoLen, r.iInpImgNum, r.astInpImg, &net, &bytes), 0u);
    CapturedLog log;
    // Measured after the damage, which may have shortened the array. For the same reason the calls
    // below take pointer and size from here, not from the record.
    const auto size = static_cast<int64_t>(param.size());
    if (fromFile) {
        std::FILE* const file = std::tmpfile();
        // An empty vector may have a null pointer, which fwrite shouldn't get; the file then
        // simply stays empty.
        if (size) std::fwrite(param.data(), 1, param.size(), file);
        std::rewind(file);
        // The returned word is ignored, as the callers compare just the text.
        qcCreateModelParam_File_Sgl(file, bytes, &net);
        std::fclose(file);
    } else {
        qcCreateModelParam_array_Sgl(param.data(), size, bytes, r.iInpImgNum, r.astInpImg, &net);
    }
    return log.take();
}

TEST(QcnnLayers, SayWhichArrayHasAnotherLength) {
    // The offsets follow from the layout of the weights: a length of four bytes, then its floats.
    // Batch norm with two factors has lengths at 0 and 12 (4 + 2 * 4). The convolutions begin with
    // a flag, so their first length stands at 4, and the 16 weights of the deconvolution end at 8
    // + 16 * 4 = 72, where the length of the bias stands.
    const struct {
        const char* layer;
        size_t at;  ///< where 99 stands in place of the length
        const char* message;
    } cases[] = {
        {"batch norm", 0, "iABLen: 2, iBParamSize: 99 \nBN Param Set Err: ffafb001 \n"},
        {"batch norm", 12, "iABLen: 2, iAParamSize: 99 \n"},
        {"uneven convolution", 0, "iflag: 99 quantized weight data \n"},
        {"uneven convolution", 4,
         "iInpC: 1, iOutC : 1, iKnlH: 3, iKnlW: 2, iGroup: 1  \n"
         "iKnlMatHgt: 1, iKnlMatWth: 6, iKnlSize: 99 \nConv Param Set Err: ffafb001 \n"},
        {"convolution", 24, "iOutC: 2 iBiasSize: 99 \n"},
        {"weighted sum", 0, "iInpImgNum: 2, iCoeffNum: 99 \n"},
        {"full connection", 4,
         "iInpChnl: 1, iOutChnl: 1, iOutHgt: 1, iOutWth: 2, iInpHgt: 1, iInpWth: 2, iKnlSize: 99 \n"},
        {"full connection", 24, "iOutChnl: 2, iBiasSize: 99 \n"},
        {"deconvolution", 4, "iKnlBufWth*iKnlBufHgt: 16, iKnlTtl: 99 \n"},
        {"deconvolution", 72, "iOutChnl: 2, iBiasTtl: 99 \n"},
        {"scale", 0, "iScaleParam: 99, iInpImgChnl: 2 \n"},
        {"scale", 12, "iOutImgChnl: 2, iBiasParam: 99 \n"},
        {"up-sampling by 3", 0,
         "Error: The parameter length of upsample is not match between bin(99) and proto(1).\n"},
        {"prior boxes", 0, "iMinSizeSize: 99, stMinSizesVec.iVectLenth: 1 \n"},
        {"prior boxes", 8, "iMaxSizeSize: 99, stMaxSizesVec.iVectLenth: 0 \n"},
        {"prior boxes", 12, "iAspectRateNum: 99, stAspectRatiosVec.iVectLenth: 0 \n"},
        {"proposals", 0, "Error: RatiosNum != 3\n"},
        {"proposals", 8, "Error: ScaleNum != 3\n"},
    };
    for (const auto& c : cases) {
        // Changes one byte. It is the lowest of a little-endian length, whose upper bytes are zero
        // for arrays this short, so the length reads as 99.
        const std::string said = complaint(c.layer, false, [&](auto& param) { param[c.at] = 99; });
        // Compares just the beginning, because further messages may follow from the layers above
        // the one that noticed.
        EXPECT_EQ(said.substr(0, std::strlen(c.message)), c.message);
    }
}

TEST(QcnnLayers, SayWhereAFileEnds) {
    // `length` is how many bytes of the weights remain in the file. Batch norm with 2 bytes breaks
    // off inside the first length, with 4 right behind it, before the factors. The convolution
    // loses its flag at 0, the length at 4, the weights at 8 and the bias at 24.
    const struct {
        const char* layer;
        size_t length;
        const char* message;
    } cases[] = {
        {"batch norm", 2, "BatchNorm read iFileRead failed \n"},
        {"batch norm", 4, "BatchNorm read slope_data failed \n"},
        {"convolution", 0, "read convflag faild \nCONV Param Set Err: ffafb001 \n"},
        {"convolution", 4, "Convolution read flag_struct failed \n"},
        {"convolution", 8, "Convolution read weight_data failed \n"},
        {"convolution", 24, "Convolution read bias_data failed \n"},
        {"weighted sum", 0, "Eltwise read coeffnum failed \n"},
        {"factor a channel", 0, ""},
        {"slopes", 4, "Relu read slope_data failed \n"},
        {"deconvolution", 0, "DeConvolution read flag_struct failed \n"},
        {"deconvolution", 8, "DeConvolution read weight_data failed \n"},
        {"scale", 4, "Scale read scale_param failed \n"},
        {"scale", 12, "Scale read bias_param failed \n"},
        {"response norm", 0, "Error: Not support the function of qcLrnLayerParamCreate_file.\n"},
        {"norm", 0, "Error: Not Supported Layer.\n"},
    };
    for (const auto& c : cases) {
        const std::string said = complaint(c.layer, true, [&](auto& param) { param.resize(c.length); });
        // An empty message means that nothing at all may be logged, so the whole text is compared
        // in that case and not a prefix of length 0, which would fit anything.
        EXPECT_EQ(said.substr(0, c.message[0] ? std::strlen(c.message) : said.npos), c.message) << c.layer;
    }
}

/// Means and norms come from the caller, or from the file itself.
TEST(QcnnLayers, InputsBringTheirMeans) {
    // The smallest network there is here: its input is also its output, so the weights consist of
    // the means and norms alone.
    QcnnWriter w;
    w.name(w.input("data", 2, 1, 1), "out");
    const Floats proto = w.finished(), mean{1, 2}, norm{3, 4};
    QCNNSUPERNETINF record = qcnnRecord(proto, w.param);
    // A reference into the record, so the changes here and at the end of the test also hold for
    // the call that gets the whole record.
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
        // Two means and two norms of four bytes each.
        EXPECT_EQ(bytes, 16);
        if (fromFile) {
            std::FILE* const file = std::tmpfile();
            // In a file the means come first, then the norms, without a length before either.
            for (const Floats& v : {mean, norm}) std::fwrite(v.data(), 4, v.size(), file);
            std::rewind(file);
            EXPECT_EQ(qcCreateModelParam_File_Sgl(file, bytes, &net), 0u);
            std::fclose(file);
        } else {
            // No weights are passed, because the means and norms are taken from `input`.
            EXPECT_EQ(qcCreateModelParam_array_Sgl(nullptr, 0, bytes, 1, &input, &net), 0u);
        }
        // The input is the first unit of the network, and its parameters are of this type.
        const auto& param = *static_cast<const QCNNINPIMGPARAM*>(net.pstLayerUnitHead[0].pvdLayerParam);
        EXPECT_EQ(Floats(param.stMeanNorm.pfMean, param.stMeanNorm.pfMean + 2), mean);
        EXPECT_EQ(Floats(param.stMeanNorm.pfNorm, param.stMeanNorm.pfNorm + 2), norm);
    }
    input.iMeanNormNum = 1;  // fewer than the map has channels
    EXPECT_EQ(qcSuperNetCreateFromArray_Sgl(1, &record), nullptr);
}

}  // namespace
}  // namespace tov::test
