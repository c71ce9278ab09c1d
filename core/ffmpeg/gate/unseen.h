#pragma once

// Characters that nobody sees, and that make a text look like another one. What a card shows has to be what runs,
// and a file has to be what its name says.

#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {

// A control character, the end of a line, or a mark that turns the writing direction. U+200E and U+200F are none of
// these: titles in Hebrew and Arabic need them.
bool holds_unseen(std::string_view text);
// What ended a line becomes a blank, so that words stay apart.
std::string without_unseen(std::string_view text);
// The same for a name, where even those two can bring an extension to another place.
bool is_misleading_name(std::string_view file_name);

} // namespace aiselkwin_core::ffmpeg::gate
