/*
 * Knows which speech models exist, where they are kept and whether one is there. find_model()
 * turns a typed name into a table entry, models_dir() gives the folder, and installed_model()
 * joins the two into Installed or Missing, both with a pointer to the entry and the path. Nothing
 * here writes to the disk.
 */
#include "core/whisper_models.h"

#include "core/base/text.h"
#include "core/files.h"
#include "core/paths.h"

namespace aiselkwin_core::whisper {

namespace fs = std::filesystem;

namespace {

// install_model() accepts an entry only with a lower-case digest of 64 digits and a file name of
// the form ggml-*.bin. Size and digest must belong to the same file, since the download is checked
// against both.
constexpr WhisperModel table[] = {
    {"tiny", "ggml-tiny.bin", 77'691'713, "be07e048e1e599ad46341c8d2a135645097a538221678b7acdd1b1919c6e1b21",
     "https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-tiny.bin"},
    {"base", "ggml-base.bin", 147'951'465, "60ed5bc3dd14eea856493d334349b405782ddcaf0028d4b5df4088345fba2efe",
     "https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-base.bin"},
    {"small", "ggml-small.bin", 487'601'967,
     "1be3a9b2063867b937e64e2ec7483364a79917e157fa98c5d94b5c1fffea987b",
     "https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-small.bin"},
    {"medium", "ggml-medium.bin", 1'533'763'059,
     "6c14d5adee5f86394037b4e4e8b59f1673b6cee10e3cf0b11bbdbee79c156208",
     "https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-medium.bin"},
    {"large-v3", "ggml-large-v3.bin", 3'095'033'483,
     "64d182b440b98d5203c4f9bd541544d84c605196c4f7b845dfa11fb23594d1e2",
     "https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-large-v3.bin"},
};

} // namespace

std::span<WhisperModel const> models() {
    return table;
}

WhisperModel const* find_model(std::string_view name) {
    name = text::trim(name);
    for (auto const& model : table)
        if (text::equal_ignoring_ascii_case(name, model.name) ||
            text::equal_ignoring_ascii_case(name, model.file))
            return &model;
    return nullptr;
}

// A chosen folder is returned as it is, without a look at whether it exists.
std::optional<fs::path> models_dir(std::optional<fs::path> const& chosen) {
    if (chosen) return chosen;
    auto const data = paths::data_folder();
    if (!data) return std::nullopt;
    return *data / "whisper-models";
}

ModelStatus installed_model(WhisperModel const& model, fs::path const& folder) {
    auto const path = folder / model.file;
    std::error_code error;
    // Only the size is compared; the digest is checked when the model is downloaded. file_size()
    // has to run before the error is read, as it is the call that sets it.
    if (files::is_plain_file(path) && fs::file_size(path, error) == model.size && !error)
        return Installed{&model, path};
    return Missing{&model, path};
}

} // namespace aiselkwin_core::whisper
