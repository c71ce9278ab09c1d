#pragma once

// Who a control is, from one frame to the next. Controls are made anew in every frame; focus, animations and
// scroll positions find them again by their Id. A Salt tells a control from its siblings: a name, a number,
// or whatever belongs to the thing shown, such as its path, so that the state follows it when rows are
// sorted.

#include <concepts>
#include <cstdint>
#include <functional>
#include <string_view>
#include <type_traits>

namespace AiSelkwin::gui {

struct Id {
    std::uint64_t value = 0; // 0 is nobody

    explicit constexpr operator bool() const { return value != 0; }
    friend constexpr bool operator==(Id, Id) = default;
};

class Salt {
public:
    template <class... Parts>
    requires(sizeof...(Parts) > 0 && !(std::is_same_v<std::remove_cvref_t<Parts>, Salt> ||
                                       ...)) constexpr Salt(Parts const&... parts) {
        (add(parts), ...);
    }

    // The Id of what bears this salt inside `parent`.
    constexpr Id in(Id parent) const {
        Salt whole = *this;
        whole.add(parent.value);
        return {whole.hash_ ? whole.hash_ : 1};
    }

private:
    constexpr void add(std::string_view text) {
        for (char const c : text)
            add_byte(static_cast<unsigned char>(c));
        add_byte(0xff); // no UTF-8 text holds it: "ab", "c" is not "a", "bc"
    }
    constexpr void add(std::integral auto number) {
        for (int i = 0; i < 64; i += 8)
            add_byte(static_cast<unsigned char>(static_cast<std::uint64_t>(number) >> i));
    }
    constexpr void add(Id id) { add(id.value); }
    constexpr void add_byte(unsigned char byte) { hash_ = (hash_ ^ byte) * 0x100000001b3u; } // FNV-1a

    std::uint64_t hash_ = 0xcbf29ce484222325u;
};

} // namespace AiSelkwin::gui

template <> struct std::hash<AiSelkwin::gui::Id> {
    std::size_t operator()(AiSelkwin::gui::Id id) const noexcept { return id.value; }
};
