/*
 * Collects the bytes of a pipe into lines, carrying an unfinished line over from one read to the
 * next until a read fails or gives nothing.
 */
#include "core/ffmpeg/child_lines.h"

#include "core/base/text.h"

#include <array>

namespace aiselkwin_core::ffmpeg {

void read_lines(platform::Descriptor const& pipe, std::function<void(std::string_view)> const& on_line) {
    // Counted in bytes, so the cut can split a character; the replacement in finish then mends the
    // text.
    constexpr std::size_t longest_line = 2000;
    std::string line;
    auto const finish = [&] {
        if (!line.empty()) on_line(text::with_replacements(line));
        line.clear();
    };
    std::array<char, 8192> piece;
    for (;;) {
        auto const count = platform::read_some(pipe, std::as_writable_bytes(std::span(piece)));
        if (!count || *count == 0) return finish(); // the last line may lack its end
        for (char const c : std::string_view(piece.data(), *count))
            if (c == '\n' || c == '\r')
                finish();
            else if (line.size() < longest_line)
                line += c;
    }
}

} // namespace aiselkwin_core::ffmpeg
