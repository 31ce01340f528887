/*
 * Checks the block cipher, the two encryption objects and the MD5 object against known results and
 * against themselves. The cipher is tested on single blocks first, then on chained buffers that
 * are worked out again block by block. The encryption objects must restore what they encrypted, in
 * place or into another buffer, without writing past the end. Objects come from a Create function
 * and are counted, so each test releases what it made.
 */
#include "tovalin/toolkit/crypto.h"

#include <gtest/gtest.h>

#include <numeric>
#include <string>

#include "api/blowfish.h"
#include "api/md5.h"
#include "support/fail.h"

namespace tov {
namespace {

// Returns a view into the string, which must outlive its use.
const uint8_t* bytesOf(const std::string& s) { return reinterpret_cast<const uint8_t*>(s.data()); }

// The upper half goes left: 0x1000000000000001 becomes 0x10000000 and 1.
SBlock blockOf(uint64_t x) { return {static_cast<uint32_t>(x >> 32), static_cast<uint32_t>(x)}; }

MyBlowFish withKey(uint64_t key) {
    uint8_t bytes[8];
    // The highest byte comes first, with shifts of 56, 48 and so on down to 0, which matches the
    // order in which the examples write their keys.
    for (int i = 0; i < 8; ++i) bytes[i] = static_cast<uint8_t>(key >> (56 - 8 * i));
    return {bytes, 8};
}

/// The cipher's published examples.
TEST(Blowfish, AgreesWithThePublishedVectors) {
    const struct {
        uint64_t key, plain, secret;
    } cases[] = {{0x0000000000000000, 0x0000000000000000, 0x4EF997456198DD78},
                 {0xFFFFFFFFFFFFFFFF, 0xFFFFFFFFFFFFFFFF, 0x51866FD5B85ECB8A},
                 {0x3000000000000000, 0x1000000000000001, 0x7D856F9A613063F2},
                 {0x0123456789ABCDEF, 0x1111111111111111, 0x61F9C3802281B096},
                 {0xFEDCBA9876543210, 0x0123456789ABCDEF, 0x0ACEAB0FC6A0A28D},
                 {0x7CA110454A1A6E57, 0x01A1D6D039776742, 0x59C68245EB05282B}};
    for (const auto& c : cases) {
        const MyBlowFish cipher = withKey(c.key);
        EXPECT_EQ(cipher.Encrypt(blockOf(c.plain)), blockOf(c.secret)) << std::hex << c.key;
        EXPECT_EQ(cipher.Decrypt(blockOf(c.secret)), blockOf(c.plain)) << std::hex << c.key;
    }
}

TEST(Blowfish, ChainsBlocksInEachMode) {
    // The length is given because the text ends in zero bytes, at the first of which a plain C
    // string would stop.
    const std::string text("7654321 Now is the time for \0\0\0\0", 32);
    const uint8_t key[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF,
                           0xF0, 0xE1, 0xD2, 0xC3, 0xB4, 0xA5, 0x96, 0x87};
    const MyBlowFish cipher(key, sizeof key);
    for (const auto mode : {MyBlowFish::Mode::ecb, MyBlowFish::Mode::cbc, MyBlowFish::Mode::cfb}) {
        // The second buffer starts as the plain text and is encrypted onto itself, which must give
        // the same bytes as writing elsewhere.
        std::vector<uint8_t> secret(32), again(bytesOf(text), bytesOf(text) + 32);
        ASSERT_TRUE(cipher.Encrypt(bytesOf(text), secret.data(), 32, mode));
        ASSERT_TRUE(cipher.Encrypt(again.data(), again.data(), 32, mode));
        EXPECT_EQ(again, secret);
        ASSERT_TRUE(cipher.Decrypt(again.data(), again.data(), 32, mode));
        EXPECT_EQ(std::string(again.begin(), again.end()), text);

        // Each block by hand.
        SBlock chain;
        for (size_t i = 0; i < 32; i += 8) {
            const auto word = [&](const uint8_t* b) {
                // Four bytes make a word with the first one highest: 01 23 45 67 becomes
                // 0x01234567.
                return std::accumulate(b, b + 4, 0u, [](uint32_t w, uint8_t x) { return w << 8 | x; });
            };
            const SBlock plain{word(bytesOf(text) + i), word(bytesOf(text) + i + 4)};
            const auto mixed = [](SBlock a, SBlock b) { return SBlock{a.left ^ b.left, a.right ^ b.right}; };
            // After each step chain holds the encrypted block, which the next one needs. In ecb it
            // has no influence, in cbc it is mixed into the plain block before encryption, and in
            // cfb it is encrypted itself and then mixed with the plain block.
            chain = mode == MyBlowFish::Mode::ecb   ? cipher.Encrypt(plain)
                    : mode == MyBlowFish::Mode::cbc ? cipher.Encrypt(mixed(plain, chain))
                                                    : mixed(cipher.Encrypt(chain), plain);
            EXPECT_EQ((SBlock{word(&secret[i]), word(&secret[i + 4])}), chain);
        }
    }
    uint8_t untouched = 7;
    // Nine bytes are not a whole number of 8-byte blocks, so the call fails and must leave the
    // output alone.
    EXPECT_FALSE(cipher.Encrypt(key, &untouched, 9));
    EXPECT_EQ(untouched, 7);
}

TEST(Blowfish, OnlyTheFirst56BytesOfAKeyCount) {
    const auto secret = [](size_t changed) {
        std::string key(80, 'k');
        key[changed] = 'x';
        return MyBlowFish(bytesOf(key), key.size()).Encrypt({1, 2});
    };
    // Positions count from 0, so 56 is the first byte that is ignored and 55 the last that
    // matters. Changing byte 56 or 79 gives the same key in effect.
    EXPECT_EQ(secret(56), secret(79));
    EXPECT_NE(secret(55), secret(56));
}

TEST(Encryption, BothTypesRestoreEveryLength) {
    // Sixteen bytes, the last above 127, so a key byte that was wrongly treated as signed could
    // show up.
    const std::string key = "0123456789abcde\xff";
    for (const int type : {0, 1}) {
        TOV_QMFW::IQMFWEncryption* cipher = nullptr;
        ASSERT_EQ(Create_Encryption_Obj(type, &cipher), 0);
        // The lengths 63, 64 and 65 lie around one full block of 64, and 128 is exactly two.
        for (const uint32_t length : {1u, 2u, 3u, 63u, 64u, 65u, 100u, 128u, 142u * 142u}) {
            // Both outputs have one byte more than needed, filled with 'g', which reveals a write
            // past the end.
            std::string data(length, 0), secret(length + 1, 'g'), plain(length + 1, 'g');
            // i * 7 alone would repeat after 256 bytes. The added i / 64 prevents that: position 0
            // holds 0 and position 256 holds 4.
            for (size_t i = 0; i < length; ++i) data[i] = static_cast<char>(i * 7 + i / 64);
            ASSERT_EQ(cipher->EncryptData(data.data(), length, key.data(), 16, secret.data(), 0), 1);
            ASSERT_EQ(cipher->DecryptData(secret.data(), length, key.data(), 16, plain.data(), 0), 1);
            EXPECT_EQ(plain, data + 'g') << "type " << type << ", " << length << " bytes";
            EXPECT_EQ(secret.back(), 'g');
            EXPECT_NE(secret.substr(0, length), data);

            std::string same = data;
            // This buffer has no spare byte; source and target are the same memory.
            ASSERT_EQ(cipher->EncryptData(same.data(), length, key.data(), 16, same.data(), 0), 1);
            EXPECT_EQ(same + 'g', secret) << "type " << type << ", " << length << " bytes in place";
            ASSERT_EQ(cipher->DecryptData(same.data(), length, key.data(), 16, same.data(), 0), 1);
            EXPECT_EQ(same, data) << "type " << type << ", " << length << " bytes in place";
        }
        char out = 'g';
        // These functions return 1 for success and 0 for a refusal. An empty input, an empty key
        // and a null key are refused, and the output keeps its 'g'.
        EXPECT_EQ(cipher->EncryptData("a", 0, "k", 1, &out, 0), 0);
        EXPECT_EQ(cipher->EncryptData("a", 1, "k", 0, &out, 0), 0);
        EXPECT_EQ(cipher->DecryptData("a", 1, nullptr, 1, &out, 0), 0);
        EXPECT_EQ(out, 'g');
        EXPECT_EQ(cipher->Release(), 0u);
    }
}

TEST(Encryption, StoredDataStaysReadable) {
    // The 67 bytes are one block of 64 and a rest of 3, and each byte's value is its position, so
    // the result shows where it came from.
    std::string data(67, 0), secret(67, 0);
    std::iota(data.begin(), data.end(), char{0});
    TOV_QMFW::IQMFWEncryption* cipher = nullptr;
    ASSERT_EQ(Create_Encryption_Obj(0, &cipher), 0);
    ASSERT_EQ(cipher->EncryptData(data.data(), 67, "\x40\x80", 2, secret.data(), 0), 1);
    cipher->Release();
    // Positions 11 and 21 are odd and take the key's second byte: 0x0b ^ 0x80 = 0x8b. Position 48
    // is even and takes the first: 0x30 ^ 0x40 = 0x70.
    EXPECT_EQ(secret.substr(0, 3), "\x8b\x70\x95");                // bytes 11, 48, 21 mixed with the key
    // The rest is stored backwards: 66 ^ 0x40 = 0x02, 65 ^ 0x80 = 0xc1 and 64 ^ 0x40 = 0. The
    // length 3 keeps that final zero in the expected string.
    EXPECT_EQ(secret.substr(64), std::string("\x02\xc1\x00", 3));  // 66, 65, 64
}

TEST(Encryption, ObjectsLiveAsLongAsTheirReferences) {
    TOV_QMFW::IQMFWEncryption* cipher = nullptr;
    EXPECT_EQ(Create_Encryption_Obj(2, &cipher), -1);
    EXPECT_EQ(Create_Encryption_Obj(0, nullptr), -1);
    {
        // The inner scope limits the failing allocation to this one call, so the creation further
        // down can succeed.
        const test::FailAllocation fail(1);
        EXPECT_EQ(Create_Encryption_Obj(1, &cipher), -1);
    }
    // None of the failed creations has touched the pointer.
    EXPECT_EQ(cipher, nullptr);
    ASSERT_EQ(Create_Encryption_Obj(1, &cipher), 0);
    // A new object already has one reference, so the first AddRef makes two and two releases are
    // needed.
    EXPECT_EQ(cipher->AddRef(), 2u);
    EXPECT_EQ(cipher->Release(), 1u);
    EXPECT_EQ(cipher->Release(), 0u);
}

TEST(Md5, AgreesWithThePublishedVectors) {
    TOV_QMFW::IQMFWMD5* object = nullptr;
    EXPECT_EQ(Create_MD5_Obj(1, &object), -1);
    ASSERT_EQ(Create_MD5_Obj(0, &object), 0);
    const auto digest = [&](const std::string& text) {
        uint8_t bytes[16];
        // Sixteen bytes become 32 hexadecimal digits and a terminating zero.
        char hex[33];
        EXPECT_EQ(object->GetMD5Result(bytesOf(text), static_cast<uint32_t>(text.size()), bytes), 1);
        EXPECT_EQ(object->MD5ToHexString(bytes, hex), 1);
        return std::string(hex);
    };
    const std::string digits = "1234567890";
    EXPECT_EQ(digest("a"), "0cc175b9c0f1b6a831c399e269772661");
    EXPECT_EQ(digest("abc"), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(digest("message digest"), "f96b697d7cb7938d525a2f31aaf161d0");
    EXPECT_EQ(digest("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"),
              "d174ab98d277d9f5a5611c2c9f419d9f");
    // Eighty characters don't fit into one 64-byte block of MD5, so the digest has to carry its
    // state over to a second.
    EXPECT_EQ(digest(digits + digits + digits + digits + digits + digits + digits + digits),
              "57edf4a22be3c955ac49da2e2107b67a");
    uint8_t bytes[16] = {7};
    // Empty input is refused too, and the 7 shows that no digest was written.
    EXPECT_EQ(object->GetMD5Result(bytes, 0, bytes), 0);
    EXPECT_EQ(object->GetMD5Result(nullptr, 1, bytes), 0);
    EXPECT_EQ(bytes[0], 7);
    EXPECT_EQ(object->Release(), 0u);
}

TEST(Objects, HaveNoFurtherInterfaces) {
    TOV_QMFW::IQMFWMD5* object;
    ASSERT_EQ(Create_MD5_Obj(0, &object), 0);
    auto* const other = dynamic_cast<QMFWReferenceImp*>(object);
    ASSERT_NE(other, nullptr);
    // Starts as an address that is not null, so the check below can tell an untouched pointer from
    // one that was cleared.
    void* out = &object;
    EXPECT_EQ(other->QueryInterface(0, &out), -1);
    EXPECT_EQ(out, &object);
    EXPECT_EQ(object->Release(), 0u);
}

}  // namespace
}  // namespace tov
