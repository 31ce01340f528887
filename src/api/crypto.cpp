// The ciphers and digests of tovalin/toolkit/crypto.h, behind objects that count their references.
#include "tovalin/toolkit/crypto.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <new>

#include "api/blowfish.h"
#include "api/md5.h"

namespace tov {
namespace {

// The count starts at 0, so whoever makes an object must call AddRef before handing it out.
// Objects must come from new, because the last Release deletes them.
template <class Interface>
class Counted : public Interface, public QMFWReferenceImp {
  public:
    uint32_t AddRef() final { return ++references_; }
    uint32_t Release() final {
        // Read once into a local: just one thread can see 0, and the member is gone after the
        // delete.
        const uint32_t left = --references_;
        if (left == 0) delete this;
        return left;
    }

  private:
    std::atomic<uint32_t> references_{0};
};

// Has to stay a multiple of 8: BlowfishCipher ignores the result of MyBlowFish, which refuses
// other lengths.
constexpr size_t kGroup = 64;

// Borrows the host's bytes and repeats them without end: with 3 bytes, index 5 gives byte 2. The
// length must not be 0, which run sees to.
struct Key {
    const uint8_t* bytes;
    size_t length;
    uint8_t operator[](size_t i) const { return bytes[i % length]; }
};

/// Shuffles the bytes of each group.
class MySimpleEncryption {
  public:
    explicit MySimpleEncryption(Key key) : key_(key) {}
    void encrypt(const uint8_t* in, uint8_t* out) const {
        // The table starts 11, 48, 21, so byte 11, mixed with key byte 11, comes out first. `in`
        // and `out` must be different memory, as places are written before they are read.
        for (size_t i = 0; i < kGroup; ++i) out[i] = in[m_EncyptTable[i]] ^ key_[m_EncyptTable[i]];
    }
    void decrypt(const uint8_t* in, uint8_t* out) const {
        for (size_t i = 0; i < kGroup; ++i) out[m_EncyptTable[i]] = in[i] ^ key_[m_EncyptTable[i]];
    }

  private:
    /// Any permutation would do, but stored data depends on this one.
    static constexpr auto m_EncyptTable = [] {
        std::array<uint8_t, kGroup> places{};
        // 37 is odd and so shares no factor with 64: each place from 0 to 63 turns up exactly
        // once, and decrypt can undo the shuffle.
        for (size_t i = 0; i < kGroup; ++i) places[i] = static_cast<uint8_t>((37 * i + 11) % kGroup);
        return places;
    }();

    Key key_;
};

// Gives MyBlowFish the shape that Encryption expects. A group is eight blocks in ecb mode, so
// equal blocks under one key give equal results.
class BlowfishCipher {
  public:
    explicit BlowfishCipher(Key key) : cipher_(key.bytes, key.length) {}
    void encrypt(const uint8_t* in, uint8_t* out) const { cipher_.Encrypt(in, out, kGroup); }
    void decrypt(const uint8_t* in, uint8_t* out) const { cipher_.Decrypt(in, out, kGroup); }

  private:
    MyBlowFish cipher_;
};

/// Whole groups go through the cipher; a shorter one at the end is turned round and mixed with the key.
template <class Cipher>
class Encryption final : public Counted<TOV_QMFW::IQMFWEncryption> {
  public:
    int32_t EncryptData(const char* data, uint32_t length, const char* key, uint32_t keyLength, char* output,
                        int32_t) override {
        return run(data, length, key, keyLength, output, &Cipher::encrypt,
                   [](const uint8_t* in, uint8_t* out, size_t count, Key k) {
                       // For a tail of 3 bytes, byte 0 mixed with key byte 0 goes to place 2;
                       // DecryptData fetches it from there with the same key byte.
                       for (size_t i = 0; i < count; ++i) out[count - 1 - i] = in[i] ^ k[i];
                   });
    }
    int32_t DecryptData(const char* data, uint32_t length, const char* key, uint32_t keyLength, char* output,
                        int32_t) override {
        return run(data, length, key, keyLength, output, &Cipher::decrypt,
                   [](const uint8_t* in, uint8_t* out, size_t count, Key k) {
                       for (size_t i = 0; i < count; ++i) out[i] = in[count - 1 - i] ^ k[i];
                   });
    }

  private:
    template <class Group, class Tail>
    static int32_t run(const char* data, uint32_t length, const char* key, uint32_t keyLength, char* output,
                       Group group, Tail tail) {
        // Gives 0 for a refusal and 1 for success, the reverse of the Create functions, where 0 is
        // success. The result is as long as the data, and the output's size isn't checked, so it
        // needs room for `length` bytes.
        if (!data || length == 0 || !key || keyLength == 0 || !output) return 0;
        const Key k{reinterpret_cast<const uint8_t*>(key), keyLength};
        const auto* in = reinterpret_cast<const uint8_t*>(data);
        auto* out = reinterpret_cast<uint8_t*>(output);
        // Made once for the call, because preparing a Blowfish key costs far more than a group.
        const Cipher cipher(k);
        uint8_t taken[kGroup];  // `output` may be `data`
        for (size_t left = length; left > 0;) {
            const size_t count = std::min(left, kGroup);
            std::copy_n(in, count, taken);
            if (count == kGroup)
                (cipher.*group)(taken, out);
            else
                tail(taken, out, count, k);
            left -= count, in += count, out += count;
        }
        return 1;
    }
};

class MyMD5 final : public Counted<TOV_QMFW::IQMFWMD5> {
  public:
    int32_t GetMD5Result(const uint8_t* data, uint32_t length, uint8_t digest[16]) override {
        // Empty data are refused, although MD5 defines a digest for them.
        if (!data || length == 0 || !digest) return 0;
        const MD5Digest result = md5(data, length);
        std::memcpy(digest, result.data(), result.size());
        return 1;
    }
    int32_t MD5ToHexString(const uint8_t digest[16], char text[33]) override {
        if (!digest || !text) return 0;
        // Each call writes two digits and a zero, which the next call overwrites. The last zero
        // lands in text[32], hence the 33 characters.
        for (int i = 0; i < 16; ++i) std::snprintf(text + 2 * i, 3, "%02x", digest[i]);
        return 1;
    }
};

template <class Object, class Interface>
int32_t give(Interface** object) {
    auto* const made = new (std::nothrow) Object;
    if (!made) return -1;
    // The host starts with one reference, and its Release frees the object.
    made->AddRef();
    *object = made;
    return 0;
}

}  // namespace
}  // namespace tov

TOV_QMFW::QMFWReferenceInter::~QMFWReferenceInter() = default;
TOV_QMFW::IQMFWEncryption::~IQMFWEncryption() = default;
TOV_QMFW::IQMFWMD5::~IQMFWMD5() = default;
QMFWReferenceImp::~QMFWReferenceImp() = default;
// Offers no other interface, and leaves the pointer unwritten.
int32_t QMFWReferenceImp::QueryInterface(int32_t, void**) { return -1; }

// Data can only be decrypted by an object of the type that encrypted them, and nothing in the
// output tells which it was. `*object` is written only on success.
int32_t Create_Encryption_Obj(int32_t type, TOV_QMFW::IQMFWEncryption** object) {
    if (!object) return -1;
    if (type == 0) return tov::give<tov::Encryption<tov::MySimpleEncryption>>(object);
    if (type == 1) return tov::give<tov::Encryption<tov::BlowfishCipher>>(object);
    return -1;
}

int32_t Create_MD5_Obj(int32_t type, TOV_QMFW::IQMFWMD5** object) {
    return object && type == 0 ? tov::give<tov::MyMD5>(object) : -1;
}
