/*
 * Ciphers and digests as reference-counted objects, for C++. An object is freed by the Release that gives
 * back its last reference. References may be taken and given back on any thread; the work itself belongs to
 * one thread at a time. refocus.h unwraps what it is given by itself; most hosts never need them.
 */
#ifndef TOVALIN_CRYPTO_H
#define TOVALIN_CRYPTO_H

#include <stdint.h>

#include "tovalin/export.h"

#ifdef __cplusplus

// The library defines all destructors, and with them the types' records. Otherwise a host would have records
// of its own, and dynamic_cast would fail wherever it compares their addresses.

namespace TOV_QMFW {

class TOV_CXX_API QMFWReferenceInter {
  public:
    virtual ~QMFWReferenceInter();
};

class TOV_CXX_API IQMFWEncryption : public QMFWReferenceInter {
  public:
    ~IQMFWEncryption() override;
    /// Both return the new count.
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

    /// Writes `length` bytes to `output`, which may be `data`. `mode` is ignored. 1 when done, 0 when an
    /// argument is missing or empty.
    virtual int32_t EncryptData(const char* data, uint32_t length, const char* key, uint32_t keyLength,
                                char* output, int32_t mode) = 0;
    virtual int32_t DecryptData(const char* data, uint32_t length, const char* key, uint32_t keyLength,
                                char* output, int32_t mode) = 0;
};

class TOV_CXX_API IQMFWMD5 : public QMFWReferenceInter {
  public:
    ~IQMFWMD5() override;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

    /// 1 when done, 0 when an argument is missing or empty.
    virtual int32_t GetMD5Result(const uint8_t* data, uint32_t length, uint8_t digest[16]) = 0;
    /// 32 lower-case digits and a zero.
    virtual int32_t MD5ToHexString(const uint8_t digest[16], char text[33]) = 0;
};

}  // namespace TOV_QMFW

/// The second base of every object, for hosts that ask for further interfaces; dynamic_cast leads to it.
class TOV_CXX_API QMFWReferenceImp {
  public:
    virtual ~QMFWReferenceImp();
    /// There are none: always -1, with `object` unchanged.
    virtual int32_t QueryInterface(int32_t id, void** object);
};

TOV_C_BEGIN

/*
 * Make an object with one reference. Ciphers: 0 hides data from a casual look by shuffling it, 1 is Blowfish
 * in blocks of 64 bytes, of which a shorter last one is only shuffled. Digests: 0 is MD5. Returns 0; -1, with
 * `object` unchanged, for other types, a null pointer or no memory.
 */
TOV_API int32_t Create_Encryption_Obj(int32_t type, TOV_QMFW::IQMFWEncryption** object);
TOV_API int32_t Create_MD5_Obj(int32_t type, TOV_QMFW::IQMFWMD5** object);

TOV_C_END

#endif

#endif
