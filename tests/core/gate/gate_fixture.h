#pragma once

// A loaded video and its neighbours in a folder whose name holds everything that ffmpeg gives a meaning, and
// what the installed ffmpeg can do.

#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/run/arguments.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::gate {

class GateTest : public testing::Test {
protected:
    static catalog::Catalog const& catalogue() {
        static auto const built = catalog::build_catalog("ffmpeg");
        return built;
    }

    GateTest() {
        std::filesystem::create_directories(folder);
        std::filesystem::copy_file(aiselkwin_tests::small_film(), video);
    }

    std::filesystem::path file(std::string_view name, std::string_view content = "") const {
        return temporary.file(folder / name, content);
    }

    std::expected<PreparedCommand, Refusal> build(std::string_view arguments,
                                                  std::string_view output = "out.mp4",
                                                  std::span<Duration const> seek_points = {}) const {
        return build_command(run::split_arguments(arguments).value(), video, output, seek_points,
                             catalogue());
    }

    // What the model is told, or "" for an approved command.
    std::string refusal(std::string_view arguments, std::string_view output = "out.mp4",
                        std::span<Duration const> seek_points = {}) const {
        auto const command = build(arguments, output, seek_points);
        return command ? "" : text_of(command.error());
    }

    aiselkwin_tests::TemporaryFolder temporary;
    std::filesystem::path folder = temporary.path() / R"(b:c's; 50%[a],d\e)";
    std::filesystem::path video = folder / "film.mp4";
};

} // namespace aiselkwin_core::ffmpeg::gate
