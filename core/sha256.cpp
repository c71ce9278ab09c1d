/*
 * Feeds pieces of data to OpenSSL's digest context, which the object owns from constructor to
 * destructor, and returns the hash as text.
 */
#include "core/sha256.h"

#include <array>
#include <fmt/format.h>
#include <openssl/evp.h>

namespace aiselkwin_core {

Sha256::Sha256() : context_(EVP_MD_CTX_new()) {
    EVP_DigestInit_ex(context_, EVP_sha256(), nullptr);
}

Sha256::~Sha256() {
    EVP_MD_CTX_free(context_);
}

void Sha256::add(std::string_view bytes) {
    EVP_DigestUpdate(context_, bytes.data(), bytes.size());
}

std::string Sha256::finish() {
    std::array<unsigned char, 32> digest{};
    EVP_DigestFinal_ex(context_, digest.data(), nullptr);
    std::string text;
    // Two digits for each byte: 10 becomes "0a", not "a".
    for (auto const byte : digest)
        fmt::format_to(std::back_inserter(text), "{:02x}", byte);
    return text;
}

} // namespace aiselkwin_core
