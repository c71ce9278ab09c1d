/*
 * Keeps a catalogue as JSON beside a key that identifies its executable, and gives it back while
 * that key still matches. load_or_build tries read_cached first; if the key differs or a single
 * row is unreadable, it runs build_catalog and writes the result through stored. The writer and
 * the readers share the table of lists and the names of the kinds, but the field names are spelled
 * out on both sides and have to change together, with a new layout number.
 */
#include "core/base/json.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/locate.h"
#include "core/files.h"

#include <array>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

namespace fs = std::filesystem;
using path_parts::display;

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::catalog"};
// A file with another number fails in matches, so it is replaced after the next whole build
// instead of being misread.
constexpr std::uint32_t layout = 2; // of the file; another number means another program version wrote it

// The positions follow StreamKind: stored uses the enum's value as an index, and read_entry turns
// the index back into the enum. "Subtitle" stands at 2 and becomes StreamKind(2).
constexpr std::array<std::string_view, 3> kind_names{"Video", "Audio", "Subtitle"};

// The lists in the order in which they are stored.
constexpr std::pair<char const*, std::vector<Entry> Catalog::*> lists[] = {
    {"encoders", &Catalog::encoders},   {"decoders", &Catalog::decoders}, {"filters", &Catalog::filters},
    {"muxers", &Catalog::muxers},       {"demuxers", &Catalog::demuxers}, {"bsfs", &Catalog::bsfs},
    {"hwaccels", &Catalog::hwaccels},   {"pix_fmts", &Catalog::pix_fmts}, {"protocols", &Catalog::protocols},
    {"buildconf", &Catalog::buildconf},
};

OrderedJson stored(BinaryKey const& key, Catalog const& catalog) {
    OrderedJson content;
    for (auto const& [name, list] : lists) {
        auto& rows = content[name] = OrderedJson::array();
        for (auto const& entry : catalog.*list)
            rows.push_back(
                {{"name", entry.name},
                 {"flags", entry.flags},
                 {"kind", entry.kind ? OrderedJson(kind_names[std::size_t(*entry.kind)]) : nullptr},
                 {"description", entry.description}});
    }
    auto& options = content["options"] = OrderedJson::array();
    for (auto const& option : catalog.options)
        options.push_back(
            {{"name", option.name}, {"takes_value", option.takes_value}, {"main", option.main}});
    return {
        {"key",
         {{"layout", layout}, {"path", display(key.path)}, {"len", key.size}, {"modified", key.modified}}},
        {"catalog", std::move(content)}};
}

// The path is compared in its display form, as stored writes it. Size and modification time must
// agree as well, so an executable replaced under the same path doesn't get the old catalogue if
// either differs.
bool matches(Json const* stored_key, BinaryKey const& key) {
    using json::as_unsigned, json::member;
    return as_unsigned(member(stored_key, "layout")) == layout &&
           json::as_text(member(stored_key, "path")) == display(key.path) &&
           as_unsigned(member(stored_key, "len")) == key.size &&
           as_unsigned(member(stored_key, "modified")) == key.modified;
}

std::optional<Entry> read_entry(Json const& row) {
    auto name = json::as_text(json::member(row, "name"));
    auto flags = json::as_text(json::member(row, "flags"));
    auto description = json::as_text(json::member(row, "description"));
    if (!name || !flags || !description) return std::nullopt;
    Entry entry{*std::move(name), *std::move(flags), {}, *std::move(description)};
    // A null kind is a valid one, written for rows of listings other than encoders and decoders. A
    // kind that isn't text becomes "", which matches no name, and so the row is refused like one
    // with an unknown word.
    if (auto const kind = json::member(row, "kind"); kind && !kind->is_null()) {
        auto const found = std::ranges::find(kind_names, json::as_text(kind).value_or(""));
        if (found == kind_names.end()) return std::nullopt;
        entry.kind = StreamKind(found - kind_names.begin());
    }
    return entry;
}

std::optional<CliOption> read_option(Json const& row) {
    auto name = json::as_text(json::member(row, "name"));
    auto const takes_value = json::as_boolean(json::member(row, "takes_value"));
    auto const main = json::as_boolean(json::member(row, "main"));
    if (!name || !takes_value || !main) return std::nullopt;
    return CliOption{*std::move(name), *takes_value, *main};
}

// An empty array is accepted, a missing one is not. On failure the rows read so far stay in the
// target, so the caller has to discard it, as read_cached does with its whole catalogue.
template <class Row>
bool read_rows(Json const* rows, std::optional<Row> (*read)(Json const&), std::vector<Row>& into) {
    if (!rows || !rows->is_array()) return false;
    for (auto const& row : *rows) {
        auto value = read(row);
        if (!value) return false;
        into.push_back(*std::move(value));
    }
    return true;
}

// None for anything that is not whole and of this very executable: then it is built anew.
std::optional<Catalog> read_cached(fs::path const& file, BinaryKey const& key) {
    auto const text = files::read_file(file);
    // An unreadable file is turned into a parse error, so that one check covers a missing file,
    // broken JSON and a foreign key.
    auto const cached = text ? json::parse(*text) : std::unexpected(json::ParseError{});
    if (!cached || !matches(json::member(*cached, "key"), key)) return std::nullopt;
    auto const content = json::member(*cached, "catalog");
    Catalog catalog;
    for (auto const& [name, list] : lists)
        if (!read_rows(json::member(content, name), read_entry, catalog.*list)) return std::nullopt;
    if (!read_rows(json::member(content, "options"), read_option, catalog.options)) return std::nullopt;
    // A catalogue without options doesn't count as whole in build_catalog either. The flag
    // is_whole isn't stored; its default of true is right here because load_or_build writes only
    // whole catalogues.
    return catalog.options.empty() ? std::nullopt : std::optional(std::move(catalog));
}

} // namespace

Catalog load_or_build(fs::path const& ffmpeg, fs::path const& cache_folder) {
    auto const file = cache_folder / "catalog.json";
    // Taken before the build: if the executable is replaced while it is being asked, the file
    // carries the key of the old one and won't match the new. Without a key the cache is neither
    // read nor written.
    auto const key = binary_key(ffmpeg);
    if (key)
        if (auto cached = read_cached(file, *key)) {
            logger.debug("catalog of {} read from {}", display(ffmpeg), display(cache_folder));
            return *std::move(cached);
        }
    auto built = build_catalog(ffmpeg);
    // A failure to store costs only the next start's time; the catalogue just built is returned in
    // each case.
    if (!built.is_whole)
        logger.warn("catalog of {} not cached: a listing is missing", display(ffmpeg));
    else if (key)
        if (auto const written = files::write_atomic(file, json::to_text(stored(*key, built))); !written)
            logger.warn("catalog not stored: {}", written.error().text());
    return built;
}

} // namespace aiselkwin_core::ffmpeg::catalog
