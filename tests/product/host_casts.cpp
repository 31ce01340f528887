// A host's own library, which casts the objects that it gets. load_order.cpp runs it.
#include "tovalin/toolkit/crypto.h"

extern "C" TOV_API int hostCasts() {
    using namespace TOV_QMFW;
    IQMFWEncryption* cipher = nullptr;
    IQMFWMD5* digest = nullptr;
    if (Create_Encryption_Obj(0, &cipher) != 0 || Create_MD5_Obj(0, &digest) != 0) return 0;
    QMFWReferenceInter* const plain = digest;
    const bool all = dynamic_cast<QMFWReferenceImp*>(cipher) && dynamic_cast<QMFWReferenceImp*>(digest) &&
                     dynamic_cast<IQMFWMD5*>(plain) == digest;
    cipher->Release();
    digest->Release();
    return all;
}
