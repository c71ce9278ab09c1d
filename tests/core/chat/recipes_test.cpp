/*
 * Checks the recipes by running them and by reading what render_recipe says of them. The first
 * test fills the placeholders of each variant, sends the arguments through split_arguments and the
 * gate, and then runs one software variant of a recipe with the real ffmpeg on small media. The
 * other tests give render_recipe catalogs made by hand, so their expected text does not depend on
 * the installed ffmpeg.
 */
#include "core/chat/tools/recipes.h"

#include "core/base/text.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/ffmpeg/run/job.h"
#include "core/process.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <atomic>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>
#include <thread>

namespace aiselkwin_core::chat::tools {
namespace {

namespace fs = std::filesystem;
using ffmpeg::catalog::Catalog;
using testing::HasSubstr;

// The catalog is built at the first call and kept until the program ends, so ffmpeg is not asked
// again for each variant and the reference stays valid.
Catalog const& installed() {
    static Catalog const catalog = ffmpeg::catalog::build_catalog("ffmpeg");
    return catalog;
}

Catalog with_encoders(std::vector<std::string> const& names) {
    Catalog catalog;
    for (std::string const& name : names)
        catalog.encoders.push_back({.name = name});
    return catalog;
}

// What the model would write for the parameters that have no default, or whose default does not fit the film,
// and for what is derived from them.
std::string filled(Recipe const& recipe, RecipeVariant const& variant) {
    // File names and text bring their own quotes, because the result is split like a command line.
    // The times lie inside the half second of film and agree with each other: from 0.1 to 0.4 is a
    // length of 0.3.
    std::map<std::string_view, std::string_view> values = {
        {"video", "\"film.mkv\""}, {"start", "0.1"},          {"end", "0.4"},
        {"length", "0.3"},         {"duration", "0.3"},       {"percent", "50"},
        {"factor", "0.50"},        {"size_mb", "1"},          {"video_kbps", "1000"},
        {"maxrate_kbps", "1500"},  {"bufsize_kbps", "2000"},  {"nb_frames", "12"},
        {"logo", "\"logo.png\""},  {"audio", "\"tone.wav\""}, {"subtitles", "\"words.srt\""},
        {"text", "\"Hello\""},
    };
    // A default replaces the value above, so what is tested is what a model gets by leaving the
    // parameter out.
    for (RecipeParam const& parameter : recipe.parameters)
        if (parameter.fallback) values.insert_or_assign(parameter.name, *parameter.fallback);
    // This has to follow the loop over the defaults, which would otherwise overwrite both sizes
    // again.
    if (recipe.id == "video.crop") values["width"] = "160", values["height"] = "90";
    std::string arguments = variant.arguments;
    // A placeholder without a value stays in the text. The caller finds it by searching for an
    // opening brace.
    for (auto const& [name, value] : values)
        arguments = text::replace_all(arguments, "{" + std::string(name) + "}", value);
    return arguments;
}

// One hardware encoder among the requirements is enough. A name that the encoder table does not
// know gives a null pointer and counts as no hardware.
bool needs_hardware(RecipeVariant const& variant) {
    return std::ranges::any_of(variant.requirements, [](Requirement const& requirement) {
        auto const* const encoder = ffmpeg::allow::encoders::find(requirement.name);
        return requirement.kind == Capability::Encoder && encoder && encoder->hardware;
    });
}

// A recipe that the gate refuses, or on which ffmpeg fails, would teach the model something wrong.
TEST(Recipes, AllPassTheGateAndRun) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The subtitle ends at 0.4 seconds, so that it lies within the film, which is cut at 0.5.
    folder.file("words.srt", "1\n00:00:00,000 --> 00:00:00,400\nHello\n");
    auto const film = folder.path() / "film.mkv";
    // The files are copied beside the film under the very names that filled() writes into the
    // arguments.
    fs::copy_file(aiselkwin_tests::small_sound(), folder.path() / "tone.wav");
    fs::copy_file(
        aiselkwin_tests::media("logo.png", {"-f", "lavfi", "-i", "color=red:size=16x16", "-frames:v", "1"}),
        folder.path() / "logo.png");
    // Short, since most recipes encode it; HDR as phones write it, since one of them wants that.
    fs::copy_file(aiselkwin_tests::media("spoken.mkv", {"-i", aiselkwin_tests::small_film(), "-i",
                                                        folder.path() / "words.srt", "-t", "0.5", "-map", "0",
                                                        "-map", "1", "-c", "copy", "-c:s", "srt", "-bsf:v",
                                                        "h264_metadata=transfer_characteristics=18"}),
                  film);

    struct Run {
        std::string_view id;
        ffmpeg::gate::PreparedCommand command;
        bool worked = false;
    };
    std::vector<Run> runs;
    for (Recipe const& recipe : recipes()) {
        bool chosen = false;
        for (RecipeVariant const& variant : recipe.variants) {
            SCOPED_TRACE(std::string(recipe.id) + ": " + variant.arguments);
            auto const arguments = filled(recipe, variant);
            EXPECT_EQ(arguments.find('{'), std::string::npos);
            auto const split = ffmpeg::run::split_arguments(arguments);
            ASSERT_TRUE(split) << text_of(split.error());
            // The output is named after the recipe, for example compress.crf.mp4, and gets .mkv
            // where the recipe names no extension. Only one variant of a recipe is run, so the
            // parallel runs below do not write to the same file.
            auto command = ffmpeg::gate::build_command(
                *split, film,
                fmt::format("{}.{}", recipe.id, recipe.extension.empty() ? "mkv" : recipe.extension), {},
                installed());
            ASSERT_TRUE(command) << text_of(command.error());
            // Each variant has passed the gate by now, but only the first without a hardware
            // encoder is run, since the machine may lack the hardware for the others.
            if (chosen || needs_hardware(variant)) continue;
            chosen = true;
            runs.push_back({recipe.id, *std::move(command)});
        }
    }
    // A recipe that is added, removed or left with hardware variants alone changes this number.
    // Without the check, a recipe that is never run would go unnoticed.
    ASSERT_EQ(runs.size(), 66U);

    // The workers draw their indexes from this counter. Since next++ gives the old value in one
    // atomic step, no run is done twice or left out.
    std::atomic<std::size_t> next = 0;
    auto const work = [&] {
        for (std::size_t i = next++; i < runs.size(); i = next++) {
            auto const& command = runs[i].command;
            auto const run = process::run_program("ffmpeg", ffmpeg::run::base_args(command, command.output),
                                                  std::chrono::minutes(1));
            std::error_code error;
            // The check of the error is needed: when file_size fails it returns the largest
            // possible number, which is above zero as well. It stands last because file_size has
            // to set the error first.
            runs[i].worked = run && run->success && fs::file_size(command.output, error) > 0 && !error;
        }
    };
    {
        // The block ends with the destructors of the threads, which wait for them, so the results
        // are complete when they are read below. Until then each worker writes only to the element
        // whose index it drew, and the vector no longer grows.
        std::vector<std::jthread> workers;
        for (int i = 0; i < 8; i++)
            workers.emplace_back(work);
    }
    for (Run const& run : runs)
        EXPECT_TRUE(run.worked) << run.id;
}

TEST(Recipes, TellWhichVariantTheInstalledFfmpegRuns) {
    // The catalog lacks h264_nvenc, so the first variant tells what it needs while the second is
    // available now.
    EXPECT_EQ(
        render_recipe("compress.crf", with_encoders({"libx264", "aac"})),
        "compress.crf — Compress at a constant quality (CRF)\n"
        "Category: compress\n"
        "Output: a file ending in .mp4\n"
        "Parameters:\n"
        "  crf (optional, default \"23\"): quality: lower is better and larger (0 to 51)\n"
        "  output (optional, default \"compressed\"): output file name, without folder; the extension is "
        "added\n"
        "Variants, as arguments without the output; the loaded video's -i only where {video} is written:\n"
        "  needs encoder h264_nvenc + encoder aac: -map 0:V:0 -map 0:a? -c:v h264_nvenc -preset p5 -rc vbr "
        "-cq "
        "{crf} -b:v 0 -c:a aac -b:a 128k -movflags +faststart\n"
        "  available now: -map 0:V:0 -map 0:a? -c:v libx264 -preset medium -crf {crf} -pix_fmt yuv420p -c:a "
        "aac "
        "-b:a 128k -movflags +faststart\n"
        "Write these arguments in an ffmpeg action, every {name} replaced by its value and the output named "
        "after "
        "the source.\n");
    // Copying needs no encoder, so this recipe is available even with an empty catalog.
    EXPECT_THAT(render_recipe("cut.copy_range", {}),
                AllOf(HasSubstr("  start (required): "),
                      HasSubstr("\n  {video} is the loaded video's file name"),
                      HasSubstr("\n  available now: -ss {start}")));
    // With aac alone none of the variants can run. The error names the three missing video
    // encoders, one of which would do, but not aac, which is there.
    EXPECT_THAT(
        render_recipe("convert.to_mp4", with_encoders({"aac"})),
        HasSubstr("\nerror: the installed ffmpeg cannot run the recipe 'convert.to_mp4': it lacks encoder "
                  "h264_nvenc / encoder libx264 / encoder mpeg4\n"));
}

TEST(Recipes, SuggestTheClosestNames) {
    // Capital letters do not keep a recipe from being found as the closest, though the name is
    // quoted as it was asked. A name with a blank or an exclamation mark, or an empty one, is not
    // repeated but called unreadable, and still gets suggestions.
    struct {
        std::string_view asked, answer;
    } const cases[] = {
        {"Audio.Loudnorm",
         "error: no recipe is named \"Audio.Loudnorm\": the closest recipes are audio.loudnorm, "},
        {"video.croq",
         "error: no recipe is named \"video.croq\": the closest recipes are video.crop, video.loop, "},
        {"audio loudnorm!",
         "error: no recipe is named \"(unreadable id)\": the closest recipes are audio.loudnorm, "},
        {"", "error: no recipe is named \"(unreadable id)\": the closest recipes are audio.mix, subs.burn, "},
    };
    for (auto const& c : cases)
        EXPECT_THAT(render_recipe(c.asked, {}), testing::StartsWith(c.answer));
}

} // namespace
} // namespace aiselkwin_core::chat::tools
