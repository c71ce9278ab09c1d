/*
 * Keeps a secret's bytes in one owned heap block; each edit builds a new block, and the old one is
 * overwritten before it is freed.
 */
#include "core/base/secret_text.h"

#include <algorithm>
#include <cstring>

namespace aiselkwin_core {

SecretText::SecretText(std::string_view text) {
    append(text);
}

// Positions past the end are clamped: on "abcd", replace(2, 9, "x") removes two bytes and leaves
// "abx".
void SecretText::replace(std::size_t at, std::size_t removed, std::string_view inserted) {
    at = std::min(at, size_);
    removed = std::min(removed, size_ - at);
    std::size_t const size = size_ - removed + inserted.size();
    std::size_t const capacity = std::max<std::size_t>(size, 64);
    char* const data = new char[capacity]; // always anew: `inserted` may point into the old bytes
    std::copy_n(data_, at, data);
    std::copy_n(inserted.data(), inserted.size(), data + at);
    std::copy_n(data_ + at + removed, size_ - at - removed, data + at + inserted.size());
    // Only after the last copy, which may still read the old block.
    clear();
    data_ = data;
    size_ = size;
    capacity_ = capacity;
}

void SecretText::clear() {
    wipe(data_, capacity_);
    delete[] data_;
    data_ = nullptr;
    size_ = capacity_ = 0;
}

void wipe(void* data, std::size_t size) {
    if (size > 0) explicit_bzero(data, size);
}

} // namespace aiselkwin_core
