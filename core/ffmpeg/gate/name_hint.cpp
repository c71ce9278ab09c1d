#include "core/ffmpeg/gate/name_hint.h"

#include "core/base/text.h"
#include "core/ffmpeg/allow/refused_names.h"

#include <algorithm>
#include <fmt/format.h>
#include <numeric>
#include <optional>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

constexpr std::size_t farthest = 2; // edits beyond which a name is another name

std::string normalised_name(std::string_view name) {
    return text::ascii_lower(text::replace_all(name, "-", ""));
}

std::vector<char32_t> characters(std::string_view text) {
    std::vector<char32_t> characters;
    for (std::size_t at = 0; at < text.size();) {
        auto const c = text::character_at(text, at);
        characters.push_back(c.value);
        at += c.length;
    }
    return characters;
}

// The least number of insertions, deletions and replacements that make one of the other.
std::size_t edits_between(std::vector<char32_t> const& a, std::vector<char32_t> const& b) {
    std::vector<std::size_t> row(b.size() + 1);
    std::iota(row.begin(), row.end(), std::size_t(0));
    for (std::size_t i = 0; i < a.size(); ++i) {
        std::size_t diagonal = row[0]++;
        for (std::size_t j = 0; j < b.size(); ++j) {
            auto const replaced = diagonal + (a[i] == b[j] ? 0 : 1);
            diagonal = row[j + 1];
            row[j + 1] = std::min({row[j] + 1, row[j + 1] + 1, replaced});
        }
    }
    return row.back();
}

std::optional<std::size_t> distance(std::string_view allowed, std::string_view name) {
    auto const a = characters(normalised_name(allowed));
    auto const b = characters(normalised_name(name));
    // The first letter often tells sound from picture, as in "aloop".
    if (b.empty() || a.front() != b.front()) return std::nullopt;
    if (std::max(a.size(), b.size()) - std::min(a.size(), b.size()) > farthest) return std::nullopt;
    auto const edits = edits_between(a, b);
    // One letter makes another option of a short name: "-ab" sets a bitrate, "-an" takes the sound away.
    if (edits > farthest || edits * 4 > b.size()) return std::nullopt;
    return edits;
}

} // namespace

std::string name_hint(std::span<std::string_view const> allowed, std::string_view name) {
    if (auto const reason = allow::refusal_reason(name)) return std::string(*reason);
    std::string_view nearest;
    std::optional<std::size_t> least;
    for (auto const candidate : allowed) {
        auto const edits = distance(candidate, name);
        if (!edits || (least && *edits >= *least)) continue;
        nearest = candidate;
        least = edits;
    }
    return least ? fmt::format("did you mean '{}'?", nearest) : "";
}

} // namespace aiselkwin_core::ffmpeg::gate
