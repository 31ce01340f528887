// Makes and releases networks, one by one and in handles of several.
#include <cstdio>
#include <new>

#include "base/file.h"
#include "qcnn/kernels/kernels.h"
#include "qcnn/kernels/log.h"
#include "qcnn/net.h"
#include "qcnn/pond.h"

// Members are destroyed after this body, so the pond's list is still there to walk while its image
// buffers are freed.
QCNNNET::~QCNNNET() { qcReleaseNetArmImgPond_Sgl(this); }

namespace tov {
namespace {

/// Weights, read whole.
uint32_t readFile(std::FILE* file, Buf<uint8_t>& bytes) {
    // A file that can't seek gets length -1, skips the read and ends at the error below, as a
    // short read does.
    const long length = std::fseek(file, 0, SEEK_END) == 0 ? std::ftell(file) : -1;
    std::rewind(file);
    if (length >= 0) {
        bytes = Buf<uint8_t>::alloc(length);
        if (!bytes) return QCNN_NO_MEMORY;
        const auto size = static_cast<size_t>(length);
        if (std::fread(bytes.data(), 1, size, file) == size) return 0;
    }
    QCNN_LOG("Error: Read ParamFile.\n");
    return QCNN_BAD_FILE;
}

/// Makes the networks of one handle; `create` makes one from its record.
template <class Record, class Create>
QCNNNETCL* createAll(int32_t netNum, const Record* records, Create create) {
    if (!records) {
        QCNN_LOG("NULL == pstSuperNetInf \n");
        return nullptr;
    }
    // A negative count makes no network, the same as 0.
    if (netNum < 0) netNum = 0;
    // Zeroed because a failure releases all entries, also those that the loop hasn't reached:
    // deleting their null pointers does nothing. If the third of five fails, two networks are
    // deleted and three nulls passed over.
    Buf<QCNNNETCL> nets = Buf<QCNNNETCL>::zeroed(netNum);
    if (!nets) {
        QCNN_LOG("malloc PST_QCNNNETCL buffer error!\n");
        return nullptr;
    }
    for (int32_t i = 0; i < netNum; ++i) {
        if (const uint32_t word = create(records[i], &nets[i])) {
            QCNN_LOG("iNetIdx: %d Err: %x \n", i, word);
            for (QCNNNETCL& net : nets) qcReleaseNet_Sgl(&net);
            return nullptr;
        }
    }
    // From here the caller owns the array, and gives it back with its networks through
    // qcSuperNetRelease_Sgl.
    return nets.release();
}

}  // namespace

// Builds in three steps whose order matters: the proto yields `paramBytes`, which the second step
// takes along with the weights, and the pond is made from the network that both have filled. The
// first nonzero word skips the steps after it, and `step` then still holds the message of the one
// that failed.
uint32_t createNet(const float* proto, int32_t protoLen, const void* param, int64_t paramLen,
                   int32_t inpImgNum, const QCNNINPIMGINF* inputs, QCNNNET** net) {
    *net = new (std::nothrow) QCNNNET{};
    if (!*net) {
        QCNN_LOG("Malloc PST_QCNNNET ERR \n");
        return QCNN_NO_MEMORY;
    }
    // Without weights the length is 0, even where the caller passed kUnknownLength.
    if (!param) paramLen = 0;
    int64_t paramBytes = 0;
    const char* step = "qcCreateModelProto ERR %x \n";
    uint32_t word = qcCreateModelProto_Sgl(proto, protoLen, inpImgNum, inputs, *net, &paramBytes);
    if (!word) {
        step = "qcCreateModelParam ERR %x \n";
        word = qcCreateModelParam_array_Sgl(param, paramLen, paramBytes, inpImgNum, inputs, *net);
    }
    if (!word) {
        step = "qcCreateFeaturMapPond Err: %x \n";
        word = qcCreateFeaturMapPond_Sgl(*net);
    }
    // A network that is only partly built is deleted and *net becomes null, so after a failure the
    // caller has nothing to release.
    if (word) {
        QCNN_LOG(step, word);
        qcReleaseNet_Sgl(net);
    }
    return word;
}

}  // namespace tov

uint32_t qcCreateNet_array_Sgl(const float* proto, const void* param, int32_t protoLen, int32_t inpImgNum,
                               const QCNNINPIMGINF* inputs, QCNNNET** net) {
    // This form gets no length for the weights. Note the order too: `param` comes before
    // `protoLen` here, but after it in createNet.
    return tov::createNet(proto, protoLen, param, tov::kUnknownLength, inpImgNum, inputs, net);
}

uint32_t qcCreateNet_File_Sgl(const char* protoFile, const char* paramFile, int32_t inpImgNum,
                              const QCNNINPIMGINF* inputs, QCNNNET** net) {
    *net = nullptr;
    const tov::File weights = tov::openFile(paramFile, "rb"), text = tov::openFile(protoFile, "rb");
    if (!weights || !text) {
        // If both files are missing, the weights are the ones named. A null path is logged as an
        // empty text, since %s needs a string.
        const char* const missing = weights ? protoFile : paramFile;
        QCNN_LOG("fopen %s failed\n", missing ? missing : "");
        return QCNN_BAD_FILE;
    }
    tov::Buf<uint8_t> param;
    if (const uint32_t word = tov::readFile(weights.get(), param)) return word;
    tov::Buf<float> proto;
    if (const uint32_t word = tov::readNumbers(text.get(), proto)) {
        QCNN_LOG("qcCreateModelProto_File PTR ERR!\n");
        // Lack of memory keeps its own word; other failures to read the numbers become
        // QCNN_BAD_FILE.
        return word == QCNN_NO_MEMORY ? word : uint32_t{QCNN_BAD_FILE};
    }
    const uint32_t word = tov::createNet(proto.data(), static_cast<int32_t>(proto.size()), param.data(),
                                         param.size(), inpImgNum, inputs, net);
    // The exact word goes to the log; the caller gets QCNN_BAD_FILE for each failure of createNet.
    if (word) QCNN_LOG("qcCreateNetCL_array Err: %x \n", word);
    return word ? QCNN_BAD_FILE : 0;
}

QCNNNETCL* qcSuperNetCreateFromArray_Sgl(int32_t netNum, const QCNNSUPERNETINF* pstSuperNetInf) {
    return tov::createAll(netNum, pstSuperNetInf, [](const QCNNSUPERNETINF& r, QCNNNET** net) {
        // A length of 0 or less in the record stands for one that isn't known.
        return tov::createNet(r.pfProto, r.iProtoLen, r.pvdParam,
                              r.iParamLen > 0 ? r.iParamLen : tov::kUnknownLength, r.iInpImgNum, r.astInpImg,
                              net);
    });
}

QCNNNETCL* qcSuperNetCreateFromFile_Sgl(int32_t netNum, const QCNNSUPERNETFILEINF* pstSuperNetInf) {
    return tov::createAll(netNum, pstSuperNetInf, [](const QCNNSUPERNETFILEINF& r, QCNNNET** net) {
        return qcCreateNet_File_Sgl(r.pcProtoFile, r.pcParamFile, r.iInpImgNum, r.astInpImg, net);
    });
}

uint32_t qcSuperNetForward_Sgl(QCNNNETCL* handle, int32_t netNum, const QCNNNETINFERINF* pstNetInferInf) {
    if (!pstNetInferInf) {
        QCNN_LOG("NULL == pstNetInferInf in qcSuperNetForward.\n");
        return UINT32_MAX;
    }
    if (!handle) {
        QCNN_LOG("NULL == pstQcnnNetHandle \n");
        return UINT32_MAX;
    }
    // A failure doesn't stop the networks after it. Their words are joined by OR, so 0 means that
    // all went well, while words 1 and 4 would come back as 5.
    uint32_t words = 0;
    for (int32_t i = 0; i < netNum; ++i) {
        const QCNNNETINFERINF& r = pstNetInferInf[i];
        words |=
            qcNetForward_Sgl(r.iInpImgNum, r.astInpImg, r.iReserved, handle[i], r.iOutImgNum, r.astOutImg);
        if (words) QCNN_LOG("iNetIdx: %d Err: %x \n", i, words);
    }
    return words;
}

void qcSuperNetRelease_Sgl(int32_t netNum, QCNNNETCL* handle) {
    if (!handle) {
        QCNN_LOG("NULL == pstQcnnNetHandle in qcSuperNetRelease.\n");
        return;
    }
    // Networks go before the array that holds their pointers. The null handle returns the array to
    // the heap and not to a manager.
    for (int32_t i = 0; i < netNum; ++i) qcReleaseNet_Sgl(&handle[i]);
    PlatMemFree(nullptr, handle);
}

// Clears the caller's pointer, so a second release through the same pointer deletes null, which
// does nothing.
void qcReleaseNet_Sgl(QCNNNET** net) {
    delete *net;
    *net = nullptr;
}

// The destructor calls this as well. With the count at 0 a second run frees nothing, so it may be
// called earlier by hand.
void qcReleaseNetArmImgPond_Sgl(QCNNNET* net) {
    for (int32_t i = 0; i < net->iPondImgNum; ++i) qcFastFree_Align16Byte_Sgl(net->pstPondImg[i].pfBuf);
    net->iPondImgNum = 0;
    net->pstPondImg = {};
}

// The counts are reset with the tables, so that none describes entries that are gone.
void qcReleaseNetInOutImgNameIDMapTabel_Sgl(QCNNNET* net) {
    net->pstNetInputImgIDMapTable = {};
    net->pstNetOutputImgIDMapTable = {};
    net->pstNetOutImgArray = {};
    net->iInpImgNum = net->iOutImgNum = net->iInnerNetOutImgNum = 0;
}
