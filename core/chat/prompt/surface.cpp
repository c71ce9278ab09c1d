/*
 * Writes the FFMPEG SURFACE section by walking the program's own allow tables and keeping the rows
 * that the catalog of the installed ffmpeg can serve. The lists therefore follow the order of the
 * allow tables, and something known to ffmpeg alone is not listed. A catalog without options
 * counts as an unknown ffmpeg: a short instruction then replaces all the lists. Groups of
 * encoders, bitstream filters and generators that come out empty are left out with their headings,
 * so the model sees no empty promise.
 */
#include "core/chat/prompt/surface.h"

#include "core/base/result.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/allow/filters.h"
#include "core/ffmpeg/allow/formats.h"
#include "core/ffmpeg/allow/options.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <functional>
#include <vector>

namespace aiselkwin_core::chat::prompt {

namespace allow = ffmpeg::allow;
using allow::encoders::EncoderKind;
using allow::options::OptionPlace;
using ffmpeg::catalog::Catalog;

namespace {

// The names for which the ffmpeg has what they need.
template <class Rows, class Name, class Carried>
std::string joined(Rows const& rows, Name const& name, Carried const& carried) {
    // These are views into the rows, which outlive the join below; nothing borrowed leaves the
    // function.
    std::vector<std::string_view> names;
    // std::invoke lets the name be a pointer to a member, as for formats and encoders, or
    // std::identity where the row is itself the name.
    for (auto const& row : rows)
        if (carried(row)) names.push_back(std::invoke(name, row));
    return fmt::format("{}", fmt::join(names, ", "));
}

std::string surface_options(Catalog const& catalog, OptionPlace place) {
    std::vector<std::string> options;
    for (allow::options::OptionSpec const& option : allow::options::all()) {
        // An option that the catalog does not report as taking a value is left out, even if the
        // allow table has it.
        if (option.place != place || !catalog.option_takes_value(option.name)) continue;
        // Only the two kinds with a fixed set of words print them; the others give an empty
        // string. An option x with a specifier and the words a and b is written x[:spec]<a|b>.
        std::string const choices = match(
            option.kind,
            [](ffmpeg::gate::OneOf const& one) { return fmt::format("<{}>", fmt::join(one.words, "|")); },
            [](ffmpeg::gate::Flags const& flags) { return fmt::format("<{}>", fmt::join(flags.words, "|")); },
            [](auto const&) { return std::string(); });
        auto text = fmt::format("{}{}{}", option.name, option.specifier ? "[:spec]" : "", choices);
        // Specs that render to the same text are listed once. The whole text is compared, so one
        // name with two different sets of words still appears twice.
        if (std::ranges::find(options, text) == options.end()) options.push_back(std::move(text));
    }
    return fmt::format("{}", fmt::join(options, " "));
}

void write_filters(std::string& prompt, std::span<allow::filters::FilterRule const> rules,
                   Catalog const& catalog) {
    for (auto const& rule : rules) {
        if (!catalog.has_filter(rule.name)) continue;
        std::vector<std::string_view> keys;
        // Keys that are not offered stay out of the prompt. A filter left without any is still
        // listed, with "no keys", since it can be used bare.
        for (auto const& key : rule.keys)
            if (key.is_offered()) keys.push_back(key.name);
        prompt += fmt::format("    {}: {}\n", rule.name,
                              keys.empty() ? "no keys" : fmt::format("{}", fmt::join(keys, " ")));
    }
}

} // namespace

void write_surface(std::string& prompt, Catalog const& catalog) {
    prompt += "\nFFMPEG SURFACE\n";
    // This test must come before the lists: with no options known they would come out empty, under
    // a text saying that anything unlisted is refused.
    if (catalog.options.empty()) {
        prompt += "The options of the installed ffmpeg are not known for this turn: write standard ffmpeg "
                  "options; the program checks the command before running it.\n";
        return;
    }
    prompt += "Only what is listed here is accepted in \"arguments\"; anything else is refused before ffmpeg "
              "runs. \"[:spec]\" marks an option that takes a stream specifier (-c:v, -b:a:0); \"<a|b>\" "
              "lists the only values an option accepts.\n";
    prompt += fmt::format("- Output options: {}\n", surface_options(catalog, OptionPlace::Output));
    prompt += fmt::format("- Options of an additional input, before its -i: {}\n",
                          surface_options(catalog, OptionPlace::Input));
    // An extension is kept for the muxer behind it, because the catalog knows muxers and not file
    // endings.
    prompt += fmt::format("- Output file extensions: {}\n",
                          joined(allow::formats::outputs(), &allow::formats::OutputFormat::extension,
                                 [&](auto const& format) { return holds(catalog.muxers, format.muxer); }));
    for (auto const& [kind, word] :
         {std::pair(EncoderKind::Video, "video"), std::pair(EncoderKind::Audio, "audio"),
          std::pair(EncoderKind::Subtitle, "subtitle")}) {
        // The encoder must be of this group's kind and present in the installed ffmpeg.
        auto const encoders =
            joined(allow::encoders::all(), &allow::encoders::EncoderSpec::name, [&](auto const& encoder) {
                return encoder.kind == kind && holds(catalog.encoders, encoder.name);
            });
        if (!encoders.empty()) prompt += fmt::format("- {} encoders (-c): {}\n", word, encoders);
    }
    // Written whatever the catalog holds, because copy is not an encoder in ffmpeg and no encoder
    // list would bring it in.
    prompt += "- Stream copy: -c copy\n";
    auto const bitstream_filters = joined(allow::encoders::bitstream_filters(), std::identity(),
                                          [&](std::string_view name) { return holds(catalog.bsfs, name); });
    if (!bitstream_filters.empty())
        prompt += fmt::format("- Bitstream filters (-bsf): {}\n", bitstream_filters);
    prompt += "- Filters (-vf, -af, -filter_complex), each with the keys it accepts (every filter also "
              "accepts enable):\n";
    write_filters(prompt, allow::filters::all(), catalog);
    auto const generators = allow::filters::generators();
    // Checked ahead of the heading, since write_filters skips missing generators without telling
    // its caller.
    if (std::ranges::any_of(generators,
                            [&](auto const& generator) { return catalog.has_filter(generator.name); })) {
        prompt += "- Generators, opened as an additional input by -f lavfi -i:\n";
        write_filters(prompt, generators, catalog);
    }
}

} // namespace aiselkwin_core::chat::prompt
