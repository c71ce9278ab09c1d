/*
 * Holds a fixed table of five speech models, from small to large, and finds one by its name or
 * file name.
 */
#include "core/whisper/models.h"

#include "core/base/text.h"

namespace aiselkwin_core::whisper {

namespace {

constexpr WhisperModel table[] = {
    {"tiny", "ggml-tiny.bin", 77'691'713},
    {"base", "ggml-base.bin", 147'951'465},
    {"small", "ggml-small.bin", 487'601'967},
    {"medium", "ggml-medium.bin", 1'533'763'059},
    {"large-v3", "ggml-large-v3.bin", 3'095'033'483},
};

} // namespace

std::span<WhisperModel const> models() {
    return table;
}

WhisperModel const* find_model(std::string_view name) {
    // Both "Large-V3 " and "ggml-large-v3.bin" find the last entry. The pointer leads into the
    // static table and stays valid.
    name = text::trim(name);
    for (auto const& model : table)
        if (text::equal_ignoring_ascii_case(name, model.name) ||
            text::equal_ignoring_ascii_case(name, model.file))
            return &model;
    return nullptr;
}

} // namespace aiselkwin_core::whisper
