#pragma once

// Text that leaves nothing behind: an API key lives in it from the keyboard to the request header. Every copy
// of the bytes is overwritten before its memory is released. It is never logged; fmt refuses it.

#include <cstddef>
#include <string_view>
#include <utility>

namespace aiselkwin_core {

class SecretText {
public:
    SecretText() = default;
    explicit SecretText(std::string_view text);
    SecretText(SecretText const& other) : SecretText(other.view()) {}
    SecretText(SecretText&& other) noexcept
        : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)),
          capacity_(std::exchange(other.capacity_, 0)) {}
    SecretText& operator=(SecretText other) noexcept {
        std::swap(data_, other.data_);
        std::swap(size_, other.size_);
        std::swap(capacity_, other.capacity_);
        return *this;
    }
    ~SecretText() { clear(); }

    // Valid until the next change. Whoever copies it must wipe the copy.
    [[nodiscard]] std::string_view view() const { return {data_, size_}; }
    [[nodiscard]] bool empty() const { return size_ == 0; }
    [[nodiscard]] std::size_t size() const { return size_; }
    void replace(std::size_t at, std::size_t removed, std::string_view inserted);
    void append(std::string_view text) { replace(size_, 0, text); }
    void clear();

    friend bool operator==(SecretText const& a, SecretText const& b) { return a.view() == b.view(); }

private:
    char* data_ = nullptr;
    std::size_t size_ = 0;
    std::size_t capacity_ = 0;
};

// Overwrites bytes that somebody else owns, such as a library's buffer; the compiler does not leave it out.
void wipe(void* data, std::size_t size);

} // namespace aiselkwin_core
