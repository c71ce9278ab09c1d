/*
 * Keeps the texts whose centre, where a click would land, lies inside their clip, even if an edge
 * is cut off.
 */
#include "app/script/label_finder.h"

namespace AiSelkwin::script {

std::vector<gui::Point> collect_text_centres(gui::Record const& shown, std::string_view label) {
    std::vector<gui::Point> centres;
    for (auto const& text : shown.texts)
        if (text.layer == 0 && text.text == label && text.clip.contains(text.rect.centre()))
            centres.push_back(text.rect.centre());
    return centres;
}

} // namespace AiSelkwin::script
