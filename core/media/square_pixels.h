#pragma once

// A filter that makes the pixels of a film's pictures square: anamorphic films would look squeezed. The ratios
// beyond all reason that damaged files tell count as none, as they do in the player.

#include <string_view>

namespace aiselkwin_core::media {

inline constexpr std::string_view square_pixels = "scale='iw*if(between(sar,0.1,10),sar,1)':ih,setsar=1";

} // namespace aiselkwin_core::media
