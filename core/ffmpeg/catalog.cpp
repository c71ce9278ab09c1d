/*
 * Asks one ffmpeg executable for its help and its listings, hands each output to the reader that
 * fits it, and gathers the rows in one Catalog. The inquiries are all made before the first answer
 * is taken, so the runs overlap instead of following one another. A run that fails leaves its list
 * empty and clears is_whole, by which load_or_build and CatalogSlot decide whether a catalogue may
 * be kept.
 */
#include "core/ffmpeg/catalog.h"

#include "core/base/log.h"
#include "core/ffmpeg/catalog/listings.h"
#include "core/process.h"
#include "core/runtime.h"

#include <algorithm>
#include <functional>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::catalog"};
constexpr std::chrono::seconds longest_run(60); // right after booting, or on a busy machine

// What ffmpeg prints for these arguments; a failure is logged and gives nothing.
std::optional<std::string> ask(std::filesystem::path const& ffmpeg, std::vector<std::string> arguments) {
    // Joined before "-hide_banner" goes in front, so that the log names only what was asked.
    auto const question = fmt::to_string(fmt::join(arguments, " "));
    arguments.insert(arguments.begin(), "-hide_banner");
    auto run = process::run_program(ffmpeg, std::move(arguments), longest_run);
    if (!run)
        logger.warn("ffmpeg {}: {}", question, process::text_of(run.error()));
    else if (!run->success)
        logger.warn("ffmpeg {} answered with a failure", question);
    else
        return std::move(run->stdout_text);
    return std::nullopt;
}

using Answer = std::optional<std::string>;

// Each takes little more than loading ffmpeg, so all are asked for at once.
runtime::Inquiry<Answer> inquire(std::filesystem::path const& ffmpeg, std::vector<std::string> arguments) {
    // The work holds its own copies of the path and the arguments, since it can outlast this call.
    return {"ffmpeg-listing", [ffmpeg, arguments = std::move(arguments)](CancelToken const&) {
                return ask(ffmpeg, arguments);
            }};
}

// The name doubles as the argument given to ffmpeg. The pointer to member lets one loop in
// build_catalog fill whichever list a row stands for.
struct Listing {
    char const* name;
    std::vector<Entry> Catalog::*rows;
    std::function<std::vector<Entry>(std::string_view text)> read;
};

std::vector<Listing> listings() {
    auto const under = [](std::string_view header, auto reader) {
        return [header, reader](std::string_view text) { return reader(text, header); };
    };
    return {{"-encoders", &Catalog::encoders, under("Encoders:", parse_codecs)},
            {"-decoders", &Catalog::decoders, under("Decoders:", parse_codecs)},
            {"-filters", &Catalog::filters, parse_filters},
            {"-muxers", &Catalog::muxers, parse_formats},
            {"-demuxers", &Catalog::demuxers, parse_formats},
            {"-bsfs", &Catalog::bsfs, under("Bitstream filters:", parse_name_list)},
            {"-hwaccels", &Catalog::hwaccels, under("Hardware acceleration methods:", parse_name_list)},
            {"-pix_fmts", &Catalog::pix_fmts, parse_pix_fmts},
            {"-protocols", &Catalog::protocols, parse_protocols},
            {"-buildconf", &Catalog::buildconf, parse_buildconf}};
}

} // namespace

bool holds(std::vector<Entry> const& list, std::string_view name) {
    return std::ranges::find(list, name, &Entry::name) != list.end();
}

bool Catalog::has_filter(std::string_view name) const {
    return holds(filters, name);
}

// A listed name comes first, so an option whose own name begins with "-no" is answered from its
// row. Otherwise "-noshortest" is cut to "shortest" and compared with "-shortest" without its
// hyphen; only a main option that takes no value can be negated this way.
std::optional<bool> Catalog::option_takes_value(std::string_view name) const {
    if (auto const found = std::ranges::find(options, name, &CliOption::name); found != options.end())
        return found->takes_value;
    if (name.size() <= 3 || !name.starts_with("-no")) return std::nullopt;
    bool const negated = std::ranges::any_of(options, [&](CliOption const& option) {
        return option.main && !option.takes_value && option.name.substr(1) == name.substr(3);
    });
    return negated ? std::optional(false) : std::nullopt;
}

Catalog build_catalog(std::filesystem::path const& ffmpeg) {
    auto help = inquire(ffmpeg, {"-h", "full"});
    std::vector<std::pair<Listing, runtime::Inquiry<Answer>>> asked;
    for (auto const& listing : listings())
        asked.emplace_back(listing, inquire(ffmpeg, {listing.name}));

    Catalog catalog;
    // An inquiry without an answer and a run that gave no text both end up as nullopt here.
    if (auto const text = help.answer().value_or(std::nullopt)) {
        catalog.options = parse_help_full(*text);
        if (catalog.options.empty()) logger.warn("ffmpeg -h full listed no option");
    }
    // Options must have been parsed for the catalogue to be whole. For the other listings it is
    // enough that text arrived: one without rows doesn't clear the flag.
    catalog.is_whole = !catalog.options.empty();
    for (auto& [listing, question] : asked) {
        auto const text = question.answer().value_or(std::nullopt);
        catalog.is_whole &= text.has_value();
        if (text) catalog.*listing.rows = listing.read(*text);
    }
    return catalog;
}

} // namespace aiselkwin_core::ffmpeg::catalog
