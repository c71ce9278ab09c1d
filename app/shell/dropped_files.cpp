/*
 * Sorts dropped paths into groups by their extension and by whether they lie in the folder of one
 * reference film, then words a single notice for what was not used. sort_dropped() leaves the
 * refused group empty; its caller fills that in before drop_summary() reads it.
 */
#include "app/shell/dropped_files.h"

#include "app/ui/drop.h"
#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "core/vision/capture.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace AiSelkwin::shell {

namespace {

namespace fs = std::filesystem;
namespace i18n = aiselkwin_core::i18n;
namespace path_parts = aiselkwin_core::path_parts;
using aiselkwin_core::media::MediaKind;
using aiselkwin_core::media::extensions::kind_of_extension;

// A path without a parent counts as lying in "", so two bare file names share a folder.
bool same_folder(fs::path const& a, fs::path const& b) {
    return path_parts::same(path_parts::parent(a).value_or(""), path_parts::parent(b).value_or(""));
}

std::string name_of(fs::path const& path) {
    return path_parts::display(path_parts::file_name(path).value_or(""));
}

std::string names_of(std::vector<fs::path> const& paths) {
    std::vector<std::string> names;
    std::ranges::transform(paths, std::back_inserter(names), name_of);
    return ui::drop::dropped_names_text(i18n::facts_of(i18n::language()).code, names);
}

} // namespace

DropSort sort_dropped(std::vector<fs::path> const& paths, std::optional<fs::path> const& loaded,
                      bool has_picture) {
    DropSort sort;
    auto const first_video = std::ranges::find(paths, MediaKind::Video, kind_of_extension);
    // The first video of the drop is the reference even if it stands later in the list: for a.srt
    // followed by a.mp4, the subtitle is judged by the folder of a.mp4. Without a video, the
    // loaded file is used.
    auto const reference = first_video == paths.end() ? loaded : std::optional(*first_video);
    bool const film_comes = first_video != paths.end();
    // A loaded sound is no film even when it has a picture, such as a cover.
    bool const film_is_there = loaded && has_picture && kind_of_extension(*loaded) != MediaKind::Audio;
    bool const beside_a_film = film_comes || film_is_there;
    // The order of the tests decides, and each path lands in one group. Comparing with
    // *first_video is valid because a path of kind Video means that the search found one. With
    // a.mp4 and b.mp4, the first opens and ignored_videos becomes 1.
    for (auto const& path : paths) {
        auto const kind = kind_of_extension(path);
        if (aiselkwin_core::vision::capture::has_image_extension(path))
            sort.images.push_back(path);
        else if (!kind || kind == MediaKind::Image)
            sort.unsupported.push_back(path);
        else if (kind == MediaKind::Video && path_parts::same(path, *first_video))
            sort.to_open = path;
        else if (kind == MediaKind::Video)
            ++sort.ignored_videos;
        else if (kind == MediaKind::Audio && !beside_a_film && !sort.to_open)
            sort.to_open = path; // also in the place of another sound
        else if (reference)
            (same_folder(path, *reference) ? sort.companions : sort.elsewhere).push_back(path);
        else
            sort.needs_video.push_back(path);
    }
    return sort;
}

std::optional<std::string> drop_summary(DropSort const& sort) {
    struct Group {
        std::vector<fs::path> const& paths;
        char const *alone, *mixed;
    } const groups[] = {
        {sort.refused, "Drop.Unsupported", "Drop.UnsupportedMixed"},
        {sort.unsupported, "Drop.Unsupported", "Drop.UnsupportedMixed"},
        {sort.needs_video, "Drop.OpenVideoFirst", "Drop.OpenVideoFirstMixed"},
        {sort.elsewhere, "Drop.Elsewhere", "Drop.ElsewhereMixed"},
    };
    auto const used = std::ranges::count_if(groups, [](Group const& g) { return !g.paths.empty(); });
    // Ignored videos count as one more group. Two unsupported files and one ignored video give 1 +
    // 1 = 2, so the mixed wording is used; the two files alone give 1 and the plain wording.
    bool const several = used + (sort.ignored_videos > 0 ? 1 : 0) > 1;
    std::vector<std::string> sentences;
    if (sort.ignored_videos > 0)
        sentences.push_back(i18n::tr_args("Drop.OneVideo", {std::to_string(sort.ignored_videos)}));
    for (auto const& group : groups) {
        if (group.paths.empty()) continue;
        // A name is given in full only if it is the sole file of the sole group; otherwise
        // names_of() words the list.
        bool const named_in_full = !several && group.paths.size() == 1;
        sentences.push_back(
            i18n::tr_args(several ? group.mixed : group.alone,
                          {named_in_full ? name_of(group.paths.front()) : names_of(group.paths)}));
    }
    // No sentences means that every file found its use, and the caller shows no notice.
    if (sentences.empty()) return std::nullopt;
    return fmt::format("{}", fmt::join(sentences, " · "));
}

} // namespace AiSelkwin::shell
