// Ciphers take text and keys of any length: what they hide comes back, and what they never hid does no harm.
#include <algorithm>
#include <cstdlib>
#include <vector>

#include "fuzz/input.h"
#include "tovalin/toolkit/crypto.h"

// Hides a text with a cipher of kind 0 or 1, reveals it under the same key and aborts if the two
// differ, provided that EncryptData accepted the text at all. The same cipher then decrypts the
// raw text, and the whole input goes through MD5.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    tov::Input in(data, size);
    TOV_QMFW::IQMFWEncryption* cipher = nullptr;
    if (Create_Encryption_Obj(in.ConsumeIntegralInRange(0, 1), &cipher)) return 0;
    const auto key = in.ConsumeBytes<char>(in.ConsumeIntegralInRange<size_t>(0, 80));
    const auto text = in.ConsumeRemainingBytes<char>();
    const auto length = static_cast<uint32_t>(text.size()), keyLength = static_cast<uint32_t>(key.size());
    std::vector<char> hidden(text.size()), back(text.size());
    if (cipher->EncryptData(text.data(), length, key.data(), keyLength, hidden.data(), 0) == 1) {
        if (cipher->DecryptData(hidden.data(), length, key.data(), keyLength, back.data(), 0) != 1 ||
            back != text)
            std::abort();
    }
    // The status doesn't matter here: this text never was ciphertext, so a refusal is as good as
    // garbage in `back`, which nothing compares any more.
    cipher->DecryptData(text.data(), length, key.data(), keyLength, back.data(), 0);
    cipher->Release();

    TOV_QMFW::IQMFWMD5* digest = nullptr;
    if (Create_MD5_Obj(0, &digest)) return 0;
    uint8_t sum[16];
    // Two digits for each of the 16 bytes and a terminator: 33.
    char hex[33];
    if (digest->GetMD5Result(data, static_cast<uint32_t>(size), sum) == 1) digest->MD5ToHexString(sum, hex);
    digest->Release();
    return 0;
}
