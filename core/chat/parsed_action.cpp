/*
 * Turns a JSON object that names an action into a typed ParsedAction, or into the first error
 * found. check_arguments looks up the action's spec, Fields::checked compares the object with it,
 * and one function per action then reads the values through Fields. That order matters: the later
 * functions take required fields with value() and rely on the spec to have demanded them. Counts,
 * ranges and fields needed only in some forms of an action are tested in those functions, since
 * the spec check does not cover them.
 */
#include "core/chat/parsed_action.h"

#include "core/base/json.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/gate/unseen.h"
#include "core/subtitles/translate.h"

#include <algorithm>
#include <array>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat {

// The variant's index serves as the index into the table, so a new action has to take the same
// place in both.
actions::ActionSpec const& spec_of(ParsedAction const& action) {
    return actions::all()[action.index()];
}

} // namespace aiselkwin_core::chat

namespace aiselkwin_core::chat::parser {

namespace {

template <class T> using Read = std::expected<T, ActionError>;

bool is_of_kind(Json const& value, schema::ParamKind const& kind) {
    return match(
        kind,
        [&](schema::Plain plain) {
            switch (plain) {
            case schema::Plain::Text:
                return value.is_string();
            // A whole number written as 3.0 is a floating-point value in JSON and does not pass
            // here.
            case schema::Plain::Integer:
                return value.is_number_integer();
            case schema::Plain::Number:
                return value.is_number();
            case schema::Plain::Texts:
                break;
            }
            // An empty array passes too; an action that needs entries has to count them itself.
            return value.is_array() && std::ranges::all_of(value, &Json::is_string);
        },
        [&](schema::OneOf const& one) {
            // Case does not matter, so "KEEP" passes for "keep". Whoever reads the field
            // afterwards has to ignore case as well, as one_of and the ascii_lower calls do.
            auto const text = json::as_text(&value);
            return text && std::ranges::any_of(one.choices, [&](std::string_view choice) {
                       return text::equal_ignoring_ascii_case(choice, *text);
                   });
        },
        [&](schema::Objects const&) {
            // What the objects contain is not looked at here; check_edit_segments tests the
            // members of its own.
            return value.is_array() && std::ranges::all_of(value, &Json::is_object);
        });
}

// The words that a WrongKind error uses for the expected kind. They have to follow is_of_kind when
// a kind is added.
std::string_view name_of_kind(schema::ParamKind const& kind) {
    return match(
        kind,
        [](schema::Plain plain) -> std::string_view {
            switch (plain) {
            case schema::Plain::Text:
                return "a string";
            case schema::Plain::Integer:
                return "an integer";
            case schema::Plain::Number:
                return "a number";
            case schema::Plain::Texts:
                break;
            }
            return "an array of strings";
        },
        [](schema::OneOf const&) -> std::string_view { return "one of the listed strings"; },
        [](schema::Objects const&) -> std::string_view { return "an array of objects"; });
}

// A name that the model writes and the value that it stands for.
template <class T> struct Named {
    std::string_view name;
    T value;
};

// The fields of one action object. Their kinds are right, and required ones are there.
class Fields {
public:
    // Goes through the spec's parameters, not the object's members, so a member that the spec does
    // not know raises no error. The first fault in the spec's order is the one returned.
    static Read<Fields> checked(Json const& object, actions::ActionSpec const& spec) {
        for (auto const& parameter : spec.parameters) {
            auto const* const value = json::member(object, parameter.name);
            // A null counts as absent: it is accepted for an optional field and gives MissingField
            // for a required one.
            if (value && !value->is_null()) {
                if (!is_of_kind(*value, parameter.kind))
                    return std::unexpected(
                        WrongKind{spec.name, parameter.name, name_of_kind(parameter.kind)});
            } else if (parameter.need == schema::Need::Required)
                return std::unexpected(MissingField{spec.name, parameter.name});
        }
        return Fields(object, spec.name);
    }

    // The object is only pointed to, so the JSON value has to outlive the Fields made from it.
    [[nodiscard]] Json const& object() const { return *object_; }
    [[nodiscard]] std::optional<std::string> text(std::string_view field) const {
        return json::as_text(json::member(*object_, field));
    }
    // A card's title. What it holds must not stand on a line of its own, like the command below it.
    [[nodiscard]] std::optional<std::string> description() const {
        auto const written = text("description");
        if (!written) return std::nullopt;
        // Joining the words with single blanks turns "Cut\nthe film" into "Cut the film". The
        // cleaned text is a temporary, which lives until the whole expression has built its
        // string.
        return fmt::to_string(fmt::join(text::words(ffmpeg::gate::without_unseen(*written)), " "));
    }
    [[nodiscard]] std::optional<double> number(std::string_view field) const {
        return json::as_number(json::member(*object_, field));
    }
    [[nodiscard]] std::vector<std::string> texts(std::string_view field) const { // those that say something
        std::vector<std::string> result;
        // An absent field gives an empty list, and so does a null, since iterating over a JSON
        // null visits nothing. Empty strings are dropped before anyone counts: "a.mp4" and "" make
        // one entry, too few for check_assemble.
        if (auto const* const list = json::member(*object_, field))
            for (auto const& item : *list)
                if (auto text = json::as_text(&item); text && !text->empty())
                    result.push_back(*std::move(text));
        return result;
    }
    // Three outcomes: an error for a number that does not fit, none for an absent or null field,
    // or the number.
    [[nodiscard]] Read<std::optional<std::int64_t>> integer(std::string_view field) const {
        auto const* const value = json::member(*object_, field);
        if (!value || value->is_null()) return std::nullopt;
        // The kind check lets every JSON integer through, also 9223372036854775808, which is one
        // more than std::int64_t holds.
        auto const integer = json::as_integer(value);
        if (!integer) return std::unexpected(invalid(field, "integer out of range"));
        return integer;
    }
    // None stands both for an absent field and for a word that is not in choices. The kind check
    // has already refused words outside the spec, so choices and the spec have to list the same
    // ones; otherwise a caller's value() throws or its default hides the word.
    template <class T, std::size_t Count>
    [[nodiscard]] std::optional<T> one_of(std::string_view field, Named<T> const (&choices)[Count]) const {
        auto const written = text(field);
        if (!written) return std::nullopt;
        auto const* const choice = std::ranges::find_if(choices, [&](Named<T> const& named) {
            return text::equal_ignoring_ascii_case(named.name, *written);
        });
        return choice == std::end(choices) ? std::nullopt : std::optional(choice->value);
    }

    // For a field that the action needs in some of its forms only.
    template <class T> Read<T> needed(std::string_view field, std::optional<T> value) const {
        // The spec can only call a field required for the whole action. This makes the same
        // MissingField error once the chosen form is known, as for "volume_percent" when the
        // command is "volume".
        if (!value) return std::unexpected(MissingField{action_, field});
        return *std::move(value);
    }
    [[nodiscard]] Read<std::int64_t> needed_integer(std::string_view field) const {
        // A number out of range leaves here with its own error; only an absent field goes on to be
        // reported as missing.
        auto const value = TRY(integer(field));
        return needed(field, value);
    }
    [[nodiscard]] Invalid invalid(std::string_view field, std::string_view reason) const {
        return {action_, field, reason};
    }

private:
    Fields(Json const& object, std::string_view action) : object_(&object), action_(action) {}
    Json const* object_;
    std::string_view action_;
};

Read<ParsedAction> check_ffmpeg(Fields const& fields) {
    return FfmpegAction{.arguments = fields.text("arguments").value(),
                        .input = fields.text("input"),
                        .output = fields.text("output").value(),
                        .batch = fields.texts("batch"),
                        .description = fields.description()};
}

// Text is read as a time code and never tried as a number when that fails. A JSON number counts as
// seconds, and of_seconds may still give none for it.
std::optional<Duration> time_of(Json const* value) {
    if (auto const text = json::as_text(value)) return media::timecode::parse_ms(*text);
    auto const number = json::as_number(value);
    return number ? Duration::of_seconds(*number) : std::nullopt;
}

Read<ParsedAction> check_edit_segments(Fields const& fields) {
    static constexpr Named<SegmentMode> modes[] = {{"keep", SegmentMode::Keep},
                                                   {"remove", SegmentMode::Remove}};
    constexpr std::string_view field = "segments";
    // at() would throw for an absent member, and the loop below expects objects; both were settled
    // by the kind check.
    auto const& list = fields.object().at(field);
    if (list.empty()) return std::unexpected(fields.invalid(field, "at least one segment is needed"));
    // Counted before any segment is read, so an overlong list is refused without going through its
    // entries.
    if (list.size() > 50) return std::unexpected(fields.invalid(field, "at most 50 segments"));

    std::vector<Segment> segments;
    for (auto const& item : list) {
        auto const start = time_of(json::member(item, "start"));
        auto const end = time_of(json::member(item, "end"));
        // One bad segment refuses the whole action, so that no edit runs with a part of the list.
        if (!start || !end)
            return std::unexpected(fields.invalid(
                field, "each segment needs a start and an end, as HH:MM:SS(.mmm), MM:SS or seconds"));
        // The two times are not compared: a segment from 10 to 5 seconds is passed on as it
        // stands.
        segments.push_back({*start, *end});
    }
    return EditSegments{.mode = fields.one_of("mode", modes).value(),
                        .segments = std::move(segments),
                        .output = fields.text("output").value(),
                        .description = fields.description()};
}

// Gives the standard value for an absent field.
Read<std::int64_t> integer_between(Fields const& fields, std::string_view field, std::int64_t low,
                                   std::int64_t high, std::int64_t standard, std::string_view refusal) {
    // Both bounds belong to the range: for 10 to 50, 50 passes and 51 is refused. The standard
    // value is returned without a range test, so a caller has to give one that it can use.
    auto const value = TRY(fields.integer(field));
    if (value && (*value < low || *value > high)) return std::unexpected(fields.invalid(field, refusal));
    return value.value_or(standard);
}

Read<ParsedAction> check_assemble(Fields const& fields) {
    static constexpr Named<AssembleMode> modes[] = {{"concat", AssembleMode::Concat},
                                                    {"pip", AssembleMode::Pip}};
    static constexpr Named<PipPosition> positions[] = {{"top-left", PipPosition::TopLeft},
                                                       {"top-right", PipPosition::TopRight},
                                                       {"bottom-left", PipPosition::BottomLeft},
                                                       {"bottom-right", PipPosition::BottomRight},
                                                       {"center", PipPosition::Center}};
    static constexpr Named<PipAudio> sounds[] = {
        {"main", PipAudio::Main}, {"inset", PipAudio::Inset}, {"mix", PipAudio::Mix}};

    Assemble result;
    // The only enumeration here without a default in the struct, so it depends on the spec calling
    // "mode" required.
    result.mode = fields.one_of("mode", modes).value();
    result.inputs = fields.texts("inputs");
    auto const refused_inputs = [&](std::string_view reason) {
        return std::unexpected(fields.invalid("inputs", reason));
    };
    // The count is that of the names which texts kept, without the empty ones. Picture in picture
    // takes exactly two, in the order written, as the background comes first.
    if (result.mode == AssembleMode::Pip) {
        if (result.inputs.size() != 2)
            return refused_inputs("picture-in-picture needs exactly two files: a background and an inset");
    } else if (result.inputs.size() < 2)
        return refused_inputs("at least two files are needed");
    else if (result.inputs.size() > 10)
        return refused_inputs("at most 10 files");

    // The defaults come from the struct: position, size and sound keep the value that result
    // already has when the field is absent.
    result.position = fields.one_of("position", positions).value_or(result.position);
    // The range is tested on the 64-bit value before the cast. Cast first, 300 would become 44 and
    // pass.
    result.size_percent = static_cast<std::uint8_t>(
        TRY(integer_between(fields, "size_percent", 10, 50, result.size_percent, "between 10 and 50")));
    result.audio = fields.one_of("audio", sounds).value_or(result.audio);
    // Here too the test comes before the cast, which would turn -1 into 4294967295.
    result.transition_ms = static_cast<std::uint32_t>(
        TRY(integer_between(fields, "transition_ms", 0, 10'000, 0, "between 0 and 10000")));
    result.output = fields.text("output").value();
    result.description = fields.description();
    return result;
}

Read<PlayerCommand> player_command(Fields const& fields) {
    // The kind check accepted the command in whatever case it was written, while the comparisons
    // below know lower case only.
    std::string const name = text::ascii_lower(fields.text("command").value());
    if (name == "play") return Play{};
    if (name == "pause") return Pause{};
    if (name == "stop") return Stop{};
    // An absent offset is no error and is handed on as none, unlike the number that "volume"
    // needs.
    if (name == "forward") return Forward{fields.number("offset_seconds")};
    if (name == "rewind") return Rewind{fields.number("offset_seconds")};
    if (name == "volume") {
        auto const percent = TRY(fields.needed_integer("volume_percent"));
        return Volume{percent};
    }
    // Both commands need the same field, so it is read once and the name then decides the type.
    if (name == "select_audio_track" || name == "select_subtitle_track") {
        auto const index = TRY(fields.needed_integer("track_index"));
        if (name == "select_audio_track") return SelectAudioTrack{index};
        return SelectSubtitleTrack{index};
    }
    // Reached by elimination: a command added to the spec without a branch above would be read as
    // "seek" and asked for a position.
    auto const written = TRY(fields.needed("position", fields.text("position"))); // only "seek" is left
    auto const position = media::timecode::parse_ms(written);
    if (!position) return std::unexpected(fields.invalid("position", "not a time code (HH:MM:SS or MM:SS)"));
    return Seek{*position};
}

// The command's error passes through TRY unchanged; only a good command is wrapped.
Read<ParsedAction> check_vlc_navigate(Fields const& fields) {
    auto command = TRY(player_command(fields));
    return VlcNavigate{std::move(command)};
}

Read<ParsedAction> check_transcribe(Fields const& fields) {
    return Transcribe{fields.text("language").value_or("auto")};
}

// Each operation needs other fields, which the spec cannot call required. They are demanded here,
// once the operation is known.
Read<SubtitleOperation> subtitle_operation(Fields const& fields) {
    std::string const name = text::ascii_lower(fields.text("operation").value());
    if (name == "shift") {
        // The sign is kept and no range is set, so -500 is accepted as an offset.
        auto const offset = TRY(fields.needed_integer("offset_ms"));
        return ShiftTimes{offset};
    }
    if (name == "change_fps") {
        double const source = TRY(fields.needed("source_fps", fields.number("source_fps")));
        double const target = TRY(fields.needed("target_fps", fields.number("target_fps")));
        return ChangeFps{source, target};
    }
    if (name == "convert") {
        auto format = TRY(fields.needed("target_format", fields.text("target_format")));
        return Convert{std::move(format)};
    }
    if (name == "merge") {
        auto second = TRY(fields.needed("second_input", fields.text("second_input")));
        return Merge{std::move(second)};
    }
    // Whatever is left counts as re-encoding, so a new operation needs its branch above this line.
    // Both encodings may be absent.
    return Reencode{fields.text("source_encoding"), fields.text("target_encoding")};
}

Read<ParsedAction> check_subtitle_edit(Fields const& fields) {
    auto operation = TRY(subtitle_operation(fields));
    return SubtitleEdit{.operation = std::move(operation),
                        .input = fields.text("input").value(),
                        .output = fields.text("output"),
                        .description = fields.description()};
}

Read<ParsedAction> check_translate_subtitles(Fields const& fields) {
    // An absent code is passed over: the target's presence was settled by the spec check, and the
    // source may be left out. When both are wrong, the target is the one reported.
    for (std::string_view const field : {"target_language", "source_language"})
        if (auto const code = fields.text(field); code && !subtitles::translate::is_language_code(*code))
            return std::unexpected(fields.invalid(
                field, "a language code of two or three letters, optionally a region (fr, en, pt-BR)"));
    return TranslateSubtitles{.target_language = fields.text("target_language").value(),
                              .source_language = fields.text("source_language"),
                              .input = fields.text("input").value(),
                              .output = fields.text("output"),
                              .description = fields.description()};
}

Read<ParsedAction> check_include_companions(Fields const& fields) {
    // A list with only empty strings gives an action without files, not an error.
    return IncludeCompanions{fields.texts("files")};
}

Read<ParsedAction> check_app_command(Fields const& fields) {
    // Gets the whole object, not single fields, since parse_app_command does its own reading.
    auto command = TRY(parse_app_command(fields.object()));
    return AppCommand{std::move(command)};
}

// In the order of actions::all().
constexpr std::array<Read<ParsedAction> (*)(Fields const&), std::variant_size_v<ParsedAction>> checks = {
    check_ffmpeg,
    check_edit_segments,
    check_assemble,
    check_vlc_navigate,
    check_transcribe,
    check_subtitle_edit,
    check_translate_subtitles,
    check_include_companions,
    [](Fields const&) -> Read<ParsedAction> { return RefreshDirectory{}; },
    [](Fields const&) -> Read<ParsedAction> { return CaptureFrame{}; },
    check_app_command,
};

} // namespace

// A missing name and an unknown name have errors of their own, told before any field is tested.
// The reply parser depends on this to tell ordinary JSON from a faulty action.
std::expected<ParsedAction, ActionError> check_arguments(Json const& value) {
    auto name = json::as_text(json::member(value, "action"));
    if (!name) return std::unexpected(NoActionKey{});
    auto const* const spec = actions::find(*name);
    if (!spec) return std::unexpected(NoSuchAction{*std::move(name)});
    auto const fields = TRY(Fields::checked(value, *spec));
    // spec points into the table, so its distance from the start is the action's index, and checks
    // has to keep the same order. The array's type fixes its length but not the order: two swapped
    // entries would still compile, and an entry left out would leave a null pointer at the end.
    return checks[static_cast<std::size_t>(spec - actions::all().data())](fields);
}

} // namespace aiselkwin_core::chat::parser
