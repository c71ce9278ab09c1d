#pragma once

// The SHA-256 of data that arrives in pieces, written as everyone writes it: 64 lower-case hexadecimal
// digits.

#include <string>
#include <string_view>

struct evp_md_ctx_st;

namespace aiselkwin_core {

class Sha256 {
public:
    Sha256();
    ~Sha256();
    Sha256(Sha256 const&) = delete;
    Sha256& operator=(Sha256 const&) = delete;
    void add(std::string_view bytes);
    [[nodiscard]] std::string finish(); // once, at the end

private:
    evp_md_ctx_st* context_;
};

} // namespace aiselkwin_core
