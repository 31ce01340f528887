/*
 * Makes the two networks, runs them and turns their output into boxes. `make` allocates an HbdNet
 * and `fill` ties its buffers to the request that the network engine gets, so a caller writes
 * pixels into `input`, calls the forward function and reads `records`. `decode` collects boxes
 * from both heads as they come, without sorting; the caller applies `suppressWeaker` afterwards.
 * The memory handle given at the start is needed again for the release.
 */
#include "bodies/body_net.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <new>

#include "bodies/embedded.h"
#include "platform/device.h"

#define HBD_LOG(...) ::tov::systemLog(::tov::LogLevel::error, "HBD", __VA_ARGS__)

namespace tov {
namespace {

// Anchors are in pixels of the input, the first three for the coarse head and the rest for the
// fine one. `decodeHead` divides them by the side, so 175 stands for 0.68 of the width here.
const BodyNetModel kWholeFrame{256,
                               0.5f,
                               0.3f,
                               {{175, 210}, {91, 189}, {91, 100}, {49, 146}, {21, 46}, {44, 74}},
                               embedded::detect_proto,
                               embedded::detect_param};
const BodyNetModel kSurroundings{192,
                                 0.4f,
                                 0.4f,
                                 {{115, 128}, {81, 104}, {51, 102}, {31, 92}, {52, 51}, {98, 47}},
                                 embedded::track_proto,
                                 embedded::track_param};

// The order matters: the index of a name also selects the grid in `gridOf` and the three anchors.
constexpr const char* kHeadNames[HbdNet::kHeads] = {"layer50-conv", "layer62-conv"};

// Cells along one side: 8 and 16 for an input of 256, 6 and 12 for one of 192.
int32_t gridOf(const BodyNetModel& model, int head) { return model.side / (head ? 16 : 32); }

void name(char (&to)[QCNN_NAME_LENGTH], const char* text) { std::snprintf(to, sizeof to, "%s", text); }

/// `samples` is how many the planes hold together.
QCNNEXTIMG imageOf(const char* text, int32_t channels, int32_t side, int32_t sample, void* data) {
    // Rows are padded to a multiple of four samples. A grid of 6 gets a row pitch of 8 and a plane
    // pitch of 48; both count samples, not bytes.
    const int32_t pitch = (side + 3) & ~3;
    QCNNEXTIMG image{sizeof image, sample, {}, channels, side, side, pitch, pitch * side, data};
    name(image.acImgName, text);
    return image;
}

QCNNNETCL* createNet(const BodyNetModel& model) {
    // Static, because the description holds pointers to these arrays, which thus stay valid after
    // the return.
    static constexpr float kMean[3] = {}, kNorm[3] = {1 / 255.0f, 1 / 255.0f, 1 / 255.0f};
    QCNNSUPERNETINF description{};
    description.iStructSize = sizeof description;
    description.iInpImgNum = 1;
    // The length of `proto` is told in units of four bytes, that of `param` in bytes.
    description.iProtoLen = static_cast<int32_t>(model.proto.size() / 4);
    description.iParamLen = static_cast<int32_t>(model.param.size());
    description.pfProto = reinterpret_cast<const float*>(model.proto.data());
    description.pvdParam = model.param.data();
    description.astInpImg[0] = {sizeof(QCNNINPIMGINF), {}, 1, 1, 0, 0, QCNN_PIXEL_RGB, 3, kMean, kNorm};
    name(description.astInpImg[0].acImgName, "data");
    return qcSuperNetCreateFromArray_Sgl(1, &description);
}

int32_t fill(HbdNet& net, PlatMemHandle memory) {
    const int32_t side = net.model->side;
    net.pixels = Buf<uint8_t>::alloc(int64_t{3} * side * side, memory);
    if (!net.pixels) return TOV_NO_MEMORY;
    // `input` and the request's image share these pixels, so what is written through the one is
    // what the network reads through the other.
    net.input = {TOV_RGB888, side, side, {net.pixels.data()}, {3 * side}};
    net.request.iInpImgNum = 1;
    net.request.iOutImgNum = HbdNet::kHeads;
    net.request.astInpImg[0] = imageOf("data", 3, side, QCNN_SAMPLE_U8, net.pixels.data());
    for (int i = 0; i < HbdNet::kHeads; ++i) {
        constexpr int32_t planes = HbdNet::kAnchors * HbdNet::kPlanes;
        QCNNEXTIMG& head = net.request.astOutImg[i];
        head = imageOf(kHeadNames[i], planes, gridOf(*net.model, i), QCNN_SAMPLE_F32, nullptr);
        // Sized by the padded plane pitch that `imageOf` has just worked out: 18 planes of 48
        // floats, 864 in all, for a grid of 6. The request gets the address only afterwards.
        net.heads[i] = Buf<float>::zeroed(int64_t{planes} * head.iPlanePitch, memory);
        if (!net.heads[i]) return TOV_NO_MEMORY;
        head.pvdData = net.heads[i].data();
    }
    net.net = createNet(*net.model);
    if (net.net) return TOV_OK;
    HBD_LOG("qcSuperNetCLCreate: %x \n", TOV_FAILED);
    return TOV_FAILED;
}

int32_t make(const BodyNetModel& model, PlatMemHandle memory, HbdNet** net) {
    void* const block = PlatMemAlloc(memory, sizeof(HbdNet));
    *net = block ? new (block) HbdNet{} : nullptr;
    if (!*net) return TOV_NO_MEMORY;
    (*net)->model = &model;
    // `fill` reads the model, which must be set by now. It may stop halfway; the release below
    // copes with that and sets `*net` to null.
    const int32_t status = fill(**net, memory);
    if (status != TOV_OK) Tovalin_BodyDetection_UnInit(memory, net);
    return status;
}

float sigmoid(float x) { return 1 / (1 + std::exp(-x)); }

/// A head has six planes for each anchor: x, y, width, height, how sure, and the class, of which there is
/// one.
void decodeHead(HbdNet& net, int head) {
    const BodyNetModel& model = *net.model;
    const QCNNEXTIMG& out = net.request.astOutImg[head];
    // The limit before the sigmoid, so that cells that are not sure enough cost no exponential:
    // 0.5 becomes 0, and 0.4 becomes about -0.41.
    const float sure = -std::log(1 / model.confidence - 1);
    const auto grid = static_cast<float>(out.iImgWth), side = static_cast<float>(model.side);
    for (int anchor = 0; anchor < HbdNet::kAnchors; ++anchor) {
        const auto [width, height] = model.anchors[HbdNet::kAnchors * head + anchor];
        const float* const planes = net.heads[head].data() + HbdNet::kPlanes * anchor * out.iPlanePitch;
        for (int y = 0; y < out.iImgHgt; ++y) {
            for (int x = 0; x < out.iImgWth; ++x) {
                const auto value = [&](int plane) {
                    return planes[plane * out.iPlanePitch + y * out.iRowPitch + x];
                };
                // Written as a negation so that NaN is skipped too.
                if (!(value(4) > sure)) continue;
                // With a full table the remaining cells are dropped, even surer ones, because
                // records are kept in the order they are found.
                if (net.recordNum == HbdNet::kMostRecords) return;
                // The middle is an offset within the cell, the size a factor on the anchor. In
                // cell 3 of 8 a raw 0 gives (3 + 0.5) / 8 = 0.4375, and a raw width of 0 gives the
                // anchor's own width.
                net.records[net.recordNum++] = {(static_cast<float>(x) + sigmoid(value(0))) / grid,
                                                (static_cast<float>(y) + sigmoid(value(1))) / grid,
                                                std::exp(value(2)) * width / side,
                                                std::exp(value(3)) * height / side,
                                                0,
                                                sigmoid(value(4))};
            }
        }
    }
}

/// The part of both boxes together that lies in both.
float overlapOf(const HbdRecord& a, const HbdRecord& b) {
    const auto shared = [](float x, float w, float otherX, float otherW) {
        // Negative when the boxes lie apart. For middles at 0.4 and 0.6 and widths of 0.4 it is
        // 0.6 - 0.4 = 0.2; with equal heights the overlap is then 0.2 / 0.6, a third.
        return std::min(x + w / 2, otherX + otherW / 2) - std::max(x - w / 2, otherX - otherW / 2);
    };
    const float width = shared(a.x, a.width, b.x, b.width), height = shared(a.y, a.height, b.y, b.height);
    if (width <= 0 || height <= 0) return 0;
    return width * height / (a.width * a.height + b.width * b.height - width * height);
}

}  // namespace

void decode(HbdNet& net) {
    net.recordNum = 0;
    for (int head = 0; head < HbdNet::kHeads; ++head) decodeHead(net, head);
}

void suppressWeaker(std::span<HbdRecord> records, float overlap) {
    // Of equally sure boxes the first one found stays, with every standard library.
    std::stable_sort(records.begin(), records.end(),
                     [](const HbdRecord& a, const HbdRecord& b) { return HBD_CompareScore(&a, &b) < 0; });
    for (size_t i = 0; i < records.size(); ++i) {
        // A covered box covers no others. If A covers B, and B but not A covers C, then C stays.
        // Covered records keep their place in the sorted order, so readers have to skip those with
        // a confidence of 0.
        if (records[i].confidence == 0) continue;
        for (HbdRecord& weaker : records.subspan(i + 1))
            if (overlapOf(records[i], weaker) > overlap) weaker.confidence = 0;
    }
}

}  // namespace tov

int32_t Tovalin_BodyDetection_Detection_Init(PlatMemHandle memory, HbdNet** net) {
    return tov::make(tov::kWholeFrame, memory, net);
}

int32_t Tovalin_BodyDetection_Tracking_Init(PlatMemHandle memory, HbdNet** net) {
    return tov::make(tov::kSurroundings, memory, net);
}

void Tovalin_BodyDetection_UnInit(PlatMemHandle memory, HbdNet** net) {
    if (!*net) return;
    // Null if the making stopped before the network. It is released while the buffers that the
    // request points to still exist.
    if ((*net)->net) qcSuperNetRelease_Sgl(1, (*net)->net);
    (*net)->~HbdNet();
    PlatMemFree(memory, *net);
    *net = nullptr;
}

int32_t Tovalin_BodyDetection_Forward(PlatMemHandle, HbdNet* net) {
    // Cleared before the run, so that a failed one leaves no boxes of the frame before.
    net->recordNum = 0;
    const uint32_t word = qcSuperNetForward_Sgl(net->net, 1, &net->request);
    if (word) {
        HBD_LOG("Error: qcSuperNetCLForward: %x \n", word);
        // The engine's own error word, not one of the TOV codes.
        return static_cast<int32_t>(word);
    }
    tov::decode(*net);
    return TOV_OK;
}

int32_t HBD_CompareScore(const void* a, const void* b) {
    const float first = static_cast<const HbdRecord*>(a)->confidence,
                second = static_cast<const HbdRecord*>(b)->confidence;
    // Gives -1, 1 or 0; equal confidences give 0, which leaves their order to the sort.
    return first > second ? -1 : first < second;
}
