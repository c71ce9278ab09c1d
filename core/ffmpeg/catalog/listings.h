#pragma once

// Readers of the tables that ffmpeg prints about itself. None fails: a line that does not fit is passed over,
// and a text without the expected heading gives no rows.

#include "core/ffmpeg/catalog.h"

namespace aiselkwin_core::ffmpeg::catalog {

std::vector<Entry> parse_codecs(std::string_view text, std::string_view header); // "Encoders:", "Decoders:"
std::vector<Entry> parse_filters(std::string_view text);
std::vector<Entry> parse_formats(std::string_view text); // muxers and demuxers
std::vector<Entry> parse_name_list(std::string_view text, std::string_view header);
std::vector<Entry> parse_pix_fmts(std::string_view text);
std::vector<Entry> parse_protocols(std::string_view text);
std::vector<Entry> parse_buildconf(std::string_view text);

} // namespace aiselkwin_core::ffmpeg::catalog
