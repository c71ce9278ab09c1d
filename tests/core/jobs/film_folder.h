/*
 * Gives each test a temporary folder of its own with a copy of a small film in it, and a way to
 * put a command through the policy's check. A test hands over arguments and an output name; these
 * become a ProposedCommand whose output lies in the folder, and the check answers with a runnable
 * command or a refusal. The catalogue is the one thing that tests share.
 */
#pragma once

// A folder with a loaded film, in which commands are proposed, checked by the real gate and run by the real
// ffmpeg.

#include "core/base/result.h"
#include "core/ffmpeg/catalog.h"
#include "core/jobs/policy.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::jobs {

class FilmFolder : public testing::Test {
protected:
    static ffmpeg::catalog::Catalog const& catalogue() {
        // Built at the first call and kept until the process ends, for all tests that derive from
        // this class.
        static auto const built = ffmpeg::catalog::build_catalog("ffmpeg");
        return built;
    }
    std::filesystem::path add(std::string const& name) const {
        // Throws if the name is already taken, so each name can be added once per test.
        std::filesystem::copy_file(aiselkwin_tests::small_film(), folder.path() / name);
        return folder.path() / name;
    }
    [[nodiscard]] bool is_there(std::string const& name) const {
        return std::filesystem::exists(folder.path() / name);
    }

    [[nodiscard]] chat::policy::FfmpegCheck check(chat::FfmpegAction action) const {
        // The action is copied, not moved, because its output name is read again for the path.
        ProposedCommand const command{.action = action, .output = folder.path() / action.output};
        return chat::policy::check_ffmpeg_action(command, film, catalogue());
    }
    [[nodiscard]] ffmpeg::gate::PreparedCommand approved(std::string arguments, std::string output) const {
        auto const checked = check({.arguments = std::move(arguments), .output = std::move(output)});
        auto const* const refused = std::get_if<batch::Refused>(&checked);
        // The reason is read only when the expectation fails, which is when the pointer is set.
        // The test then goes on with an empty command.
        EXPECT_FALSE(refused) << refused->reason;
        return refused ? ffmpeg::gate::PreparedCommand() : std::get<batch::Runnable>(checked).command;
    }

    // Must stand before the film: members are made in this order, and add() needs the folder's
    // path.
    aiselkwin_tests::TemporaryFolder const folder;
    std::filesystem::path const film = add("film.mp4");
};

} // namespace aiselkwin_core::jobs
