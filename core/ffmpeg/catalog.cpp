#include "core/ffmpeg/catalog.h"

#include "core/base/log.h"
#include "core/ffmpeg/catalog/listings.h"
#include "core/process.h"

#include <algorithm>
#include <functional>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::catalog"};
constexpr std::chrono::seconds longest_run(15);

// What ffmpeg prints for these arguments; a failure is logged and gives nothing.
std::optional<std::string> ask(std::filesystem::path const& ffmpeg, std::vector<std::string> arguments) {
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

} // namespace

bool holds(std::vector<Entry> const& list, std::string_view name) {
    return std::ranges::find(list, name, &Entry::name) != list.end();
}

bool Catalog::has_filter(std::string_view name) const {
    return holds(filters, name);
}

std::optional<bool> Catalog::option_takes_value(std::string_view name) const {
    if (auto const found = std::ranges::find(options, name, &CliOption::name); found != options.end())
        return found->takes_value;
    if (name.size() <= 3 || !name.starts_with("-no")) return std::nullopt;
    bool const negated = std::ranges::any_of(options, [&](CliOption const& option) {
        return option.main && !option.takes_value && option.name.substr(1) == name.substr(3);
    });
    return negated ? std::optional(false) : std::nullopt;
}

BuiltCatalog build_catalog(std::filesystem::path const& ffmpeg) {
    BuiltCatalog built;
    auto& catalog = built.catalog;
    if (auto const help = ask(ffmpeg, {"-h", "full"})) {
        catalog.options = parse_help_full(*help);
        built.options_read = !catalog.options.empty();
        if (!built.options_read) logger.warn("ffmpeg -h full listed no option");
    }
    auto const read = [&](char const* listing, auto const& reader, auto... header) {
        auto const text = ask(ffmpeg, {listing});
        built.listings_read &= text.has_value();
        return text ? reader(*text, header...) : std::vector<Entry>();
    };
    catalog.encoders = read("-encoders", parse_codecs, "Encoders:");
    catalog.decoders = read("-decoders", parse_codecs, "Decoders:");
    catalog.filters = read("-filters", parse_filters);
    catalog.muxers = read("-muxers", parse_formats);
    catalog.demuxers = read("-demuxers", parse_formats);
    catalog.bsfs = read("-bsfs", parse_name_list, "Bitstream filters:");
    catalog.hwaccels = read("-hwaccels", parse_name_list, "Hardware acceleration methods:");
    catalog.pix_fmts = read("-pix_fmts", parse_pix_fmts);
    catalog.protocols = read("-protocols", parse_protocols);
    catalog.buildconf = read("-buildconf", parse_buildconf);
    return built;
}

} // namespace aiselkwin_core::ffmpeg::catalog
