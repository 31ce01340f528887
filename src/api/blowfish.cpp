/*
 * Encrypts and decrypts with Blowfish, one block at a time or over a buffer in three chaining
 * modes. SetKey fills p_ and s_, which the constructor sees to, and the const methods only read
 * them afterwards. The buffer methods turn bytes into an SBlock, combine it with the previous one
 * as the mode asks, and write the result back.
 */
#include "api/blowfish.h"

#include <algorithm>
#include <utility>

#include "api/pi_digits.h"

namespace tov {
namespace {

uint32_t readWord(const uint8_t* b) {
    return uint32_t{b[0]} << 24 | uint32_t{b[1]} << 16 | uint32_t{b[2]} << 8 | b[3];
}
SBlock readBlock(const uint8_t* b) { return {readWord(b), readWord(b + 4)}; }

void writeBlock(SBlock block, uint8_t* b) {
    for (const uint32_t half : {block.left, block.right}) {
        for (int shift = 24; shift >= 0; shift -= 8) *b++ = static_cast<uint8_t>(half >> shift);
    }
}

SBlock operator^(SBlock a, SBlock b) { return {a.left ^ b.left, a.right ^ b.right}; }

}  // namespace

// Each byte of the word picks an entry from its own table. The sums wrap at 32 bits, and the order
// of add, xor, add matters to the result.
uint32_t MyBlowFish::mix(uint32_t x) const {
    return ((s_[0][x >> 24] + s_[1][x >> 16 & 255]) ^ s_[2][x >> 8 & 255]) + s_[3][x & 255];
}

SBlock MyBlowFish::Encrypt(SBlock b) const {
    for (size_t i = 0; i < 16; i += 2) {
        // Two rounds a pass: the halves trade roles instead of places, and the crossed return
        // makes up for it.
        b.left ^= p_[i];
        b.right ^= mix(b.left) ^ p_[i + 1];
        b.left ^= mix(b.right);
    }
    return {b.right ^ p_[17], b.left ^ p_[16]};
}

SBlock MyBlowFish::Decrypt(SBlock b) const {
    for (size_t i = 17; i > 1; i -= 2) {
        b.left ^= p_[i];
        b.right ^= mix(b.left) ^ p_[i - 1];
        b.left ^= mix(b.right);
    }
    return {b.right ^ p_[0], b.left ^ p_[1]};
}

void MyBlowFish::SetKey(const uint8_t* key, size_t length) {
    length = std::min<size_t>(length, 56);
    const uint32_t* digits = kPiDigits;
    const auto start = [&](auto& words) {
        std::copy_n(digits, words.size(), words.begin());
        digits += words.size();
    };
    start(p_);
    for (auto& box : s_) start(box);

    size_t at = 0;
    for (uint32_t& word : p_) {
        uint32_t next = 0;
        // A short key repeats: with 5 bytes, the second word takes bytes 4, 0, 1 and 2.
        for (int i = 0; i < 4; ++i) next = next << 8 | key[at++ % length];
        word ^= next;
    }

    SBlock block;
    const auto replace = [&](auto& words) {
        for (size_t i = 0; i < words.size(); i += 2) {
            // Each result is the next input, and Encrypt already sees the words replaced so far,
            // so p_ must come before s_.
            block = Encrypt(block);
            words[i] = block.left;
            words[i + 1] = block.right;
        }
    };
    replace(p_);
    for (auto& box : s_) replace(box);
}

bool MyBlowFish::Encrypt(const uint8_t* in, uint8_t* out, size_t length, Mode mode) const {
    if (length % 8 != 0) return false;
    SBlock chain;
    for (const uint8_t* const end = in + length; in != end; in += 8, out += 8) {
        const SBlock plain = readBlock(in);
        chain = mode == Mode::ecb   ? Encrypt(plain)
                : mode == Mode::cbc ? Encrypt(plain ^ chain)
                                    : Encrypt(chain) ^ plain;
        writeBlock(chain, out);
    }
    return true;
}

bool MyBlowFish::Decrypt(const uint8_t* in, uint8_t* out, size_t length, Mode mode) const {
    if (length % 8 != 0) return false;
    SBlock chain;
    for (const uint8_t* const end = in + length; in != end; in += 8, out += 8) {
        // Kept as a copy, because writing `out` may overwrite `in` before the chain needs it.
        const SBlock secret = readBlock(in);
        writeBlock(mode == Mode::ecb   ? Decrypt(secret)
                   : mode == Mode::cbc ? Decrypt(secret) ^ chain
                                       : Encrypt(chain) ^ secret,
                   out);
        chain = secret;
    }
    return true;
}

}  // namespace tov
