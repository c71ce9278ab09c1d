/*
 * Checks the options on one side of a command and gathers the arguments that ffmpeg is to get.
 * Each option is looked up for its side; one known only for Anywhere is checked and dropped, and
 * one without a row becomes a refusal that says where it belongs, if it belongs somewhere. The
 * others go through check_option, which tests the form of a value before it looks up encoders and
 * bitstream filters. Filter graphs are checked afterwards in check_option_list, because their text
 * may change. Something allowed that the installed ffmpeg lacks is refused with alternatives that
 * it has.
 */
#include "core/ffmpeg/gate/option_checks.h"

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate/endless.h"
#include "core/ffmpeg/gate/filter_checks.h"
#include "core/ffmpeg/gate/name_hint.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

using allow::options::OptionPlace;
using allow::options::OptionSpec;

// Limits the encoders and output formats that a refusal offers; the list of bitstream filters is
// not cut.
constexpr std::size_t most_alternatives = 6;

bool is_form(OptionSpec const& row, Form form) {
    // The kind is a variant. A row that holds something other than a Form gives a null pointer
    // here and so matches no form.
    auto const* const own = std::get_if<Form>(&row.kind);
    return own != nullptr && *own == form;
}

std::expected<void, Refusal> check_encoder(std::string_view name, catalog::Catalog const& catalogue) {
    auto const* const encoder = allow::encoders::find(name);
    if (encoder == nullptr) {
        std::vector<std::string_view> names;
        for (auto const& allowed : allow::encoders::all())
            names.push_back(allowed.name);
        return refuse(NotAllowed{RefusedKind::Encoder, shown_name(name), name_hint(names, name)});
    }
    // "copy" tells ffmpeg not to encode at all, so it is not looked for among the installed
    // encoders.
    if (name == "copy" || catalog::holds(catalogue.encoders, name)) return {};
    NotCarried refusal{RefusedKind::Encoder, std::string(name), {}};
    for (auto const& other : allow::encoders::all())
        if (other.kind == encoder->kind && refusal.alternatives.size() < most_alternatives &&
            catalog::holds(catalogue.encoders, other.name))
            refusal.alternatives.emplace_back(other.name);
    return refuse(std::move(refusal));
}

std::expected<void, Refusal> check_bitstream_filters(std::string_view list,
                                                     catalog::Catalog const& catalogue) {
    auto const allowed = allow::encoders::bitstream_filters();
    // Every name in the list must be both allowed and carried; the first that is not decides the
    // refusal.
    for (auto const name : text::split(list, ',')) {
        if (std::ranges::find(allowed, name) == allowed.end())
            return refuse(
                NotAllowed{RefusedKind::BitstreamFilter, shown_name(name), name_hint(allowed, name)});
        if (catalog::holds(catalogue.bsfs, name)) continue;
        NotCarried refusal{RefusedKind::BitstreamFilter, std::string(name), {}};
        for (auto const other : allowed)
            if (catalog::holds(catalogue.bsfs, other)) refusal.alternatives.emplace_back(other);
        return refuse(std::move(refusal));
    }
    return {};
}

bool loops_without_end(WrittenOption const& option) {
    // "-loop 1" repeats a picture without end, and a negative "-stream_loop" does so for a file.
    // "-stream_loop 3" ends by itself and does not count.
    return (option.name == "-loop" && option.value == "1") ||
           (option.name == "-stream_loop" && option.value && option.value->starts_with('-'));
}

// An option that the program writes itself: it must be sound, and is then left out.
std::expected<void, Refusal> check_own_option(WrittenOption const& option, OptionSpec const& row,
                                              OptionPlace side, std::string_view muxer) {
    if (!option.value) return {};
    if (!value_matches_kind(row.kind, *option.value))
        return refuse(NotAllowed{RefusedKind::Value, shown_name(option.name), expected_value_text(row.kind)});
    // With the muxer mp4, "-f mp4" passes and is then left out, while "-f matroska" would
    // contradict the extension and is refused.
    if (side == OptionPlace::Output && row.name == "-f" && *option.value != muxer)
        return refuse(NotAllowed{
            RefusedKind::Muxer, shown_name(*option.value),
            fmt::format("the program picks the muxer from the output's extension ({}): leave -f out",
                        muxer)});
    return {};
}

} // namespace

std::expected<SideOptions, Refusal> check_option_list(std::span<WrittenOption const> options,
                                                      OptionPlace side, std::filesystem::path const& video,
                                                      catalog::Catalog const& catalogue,
                                                      std::string_view muxer) {
    SideOptions result;
    // A copy, because the value may be exchanged below while the caller's options stay as written.
    for (auto option : options) {
        auto const* const row = allow::options::lookup(option.name, side);
        // Must come before check_option, so that the encoder that is checked is also the one that
        // goes into the arguments.
        if (row != nullptr && is_form(*row, Form::Codec) && option.value)
            option.value = allow::encoders::encoder_meant_by(*option.value);
        if (row == nullptr) {
            // Only reached without a row for this side, so a row for the side wins over one for
            // Anywhere.
            auto const* const own = allow::options::lookup(option.name, OptionPlace::Anywhere);
            if (own == nullptr) return refuse(misplaced_option(option.name, side));
            TRY(check_own_option(option, *own, side, muxer));
            continue;
        }
        TRY(check_option(option, *row, catalogue));
        if (side == OptionPlace::Input) {
            result.lavfi |= row->name == "-f";
            // An assignment, unlike the |= above: with several limits on one input the last one
            // decides, and a later limit that is not positive takes the bound away again.
            if (row->name == "-t" || row->name == "-to")
                result.bounded = is_positive_time(option.value.value_or(""));
            // Keeps the first option that loops; later ones do not replace it.
            if (!result.loop_option && loops_without_end(option)) result.loop_option = row->name;
        }
        // The name goes on as it was written, not as the row has it, so a stream specifier such as
        // the ":v" of "-c:v" is kept.
        result.arguments.emplace_back(option.name);
        if (!option.value) continue;
        // The checked graph is passed on instead of the written one, since file names in it have
        // been replaced by their resolved paths.
        if (is_form(*row, Form::Graph))
            result.arguments.push_back(TRY(check_filter_graph(*option.value, video, catalogue.filters)));
        else
            result.arguments.emplace_back(*option.value);
    }
    return result;
}

std::expected<void, Refusal> check_option(WrittenOption const& option, OptionSpec const& row,
                                          catalog::Catalog const& catalogue) {
    // The table and the installed ffmpeg must agree on whether the option takes a value. Otherwise
    // ffmpeg would swallow the next argument as a value, or read the value as an output file, and
    // the arguments would mean something other than what was checked. "-i" is exempt from the
    // comparison.
    if (row.name != "-i" && catalogue.option_takes_value(row.name) != row.takes_value())
        return refuse(ValueReading{std::string(row.name)});
    if (!row.takes_value() || !option.value) return {};
    auto const value = *option.value;
    if (!value_matches_kind(row.kind, value)) {
        // A wrong format before an input gets a text of its own, as the general one would not say
        // that files need no -f.
        if (row.name == "-f")
            return refuse(
                NotAllowed{RefusedKind::InputFormat, shown_name(value),
                           "only -f lavfi is accepted before an extra -i, for the anullsrc or color "
                           "generator; a file is opened by its own content"});
        return refuse(NotAllowed{RefusedKind::Value, shown_name(option.name), expected_value_text(row.kind)});
    }
    if (is_form(row, Form::Codec)) return check_encoder(value, catalogue);
    if (is_form(row, Form::BitstreamFilters)) return check_bitstream_filters(value, catalogue);
    return {};
}

// Looks for the most helpful reason first: an option of the other side, then a known option with a
// specifier that does not fit, and last a hint from the names of this side.
Refusal misplaced_option(std::string_view written, OptionPlace side) {
    auto const refused = [&](std::string detail) {
        return NotAllowed{RefusedKind::Option, shown_name(written), std::move(detail)};
    };
    if (side == OptionPlace::Output && allow::options::lookup(written, OptionPlace::Input) != nullptr)
        return refused(
            "an option of an extra input: write it right before that input's -i; the loaded video takes "
            "-ss alone");
    if (side == OptionPlace::Input && allow::options::lookup(written, OptionPlace::Output) != nullptr)
        return refused("an output option: write it after the last -i");
    auto const rows = allow::options::all();
    auto const name = allow::options::base_name(written);
    // A shorter base name means that a specifier was cut off. If the rest is a known option, the
    // specifier is to blame and not the name.
    if (name.size() < written.size() && std::ranges::find(rows, name, &OptionSpec::name) != rows.end())
        return refused("this option takes no stream specifier of that form");
    std::vector<std::string_view> names;
    for (auto const& row : rows)
        if (row.place == side) names.push_back(row.name);
    return refused(name_hint(names, name));
}

// Alternatives are given as extensions with their dot, because the output's extension picks the
// muxer. Only formats with the same counter mode are offered, so that the output's name can keep
// its form.
std::expected<void, Refusal> check_muxer_carried(std::string_view muxer, allow::formats::CounterMode counter,
                                                 catalog::Catalog const& catalogue) {
    if (catalog::holds(catalogue.muxers, muxer)) return {};
    NotCarried refusal{RefusedKind::Muxer, std::string(muxer), {}};
    for (auto const& format : allow::formats::outputs())
        if (format.counter == counter && refusal.alternatives.size() < most_alternatives &&
            catalog::holds(catalogue.muxers, format.muxer))
            refusal.alternatives.push_back("." + std::string(format.extension));
    return refuse(std::move(refusal));
}

} // namespace aiselkwin_core::ffmpeg::gate
