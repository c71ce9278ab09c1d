/*
 * Turns a JSON action into a typed UiCommand, checks it and passes it to a handler.
 * parse_app_command finds the command's spec and lets check_ui_action build the command from the
 * trimmed value, by the kind of argument the spec names. check_path_argument then resolves the
 * path of a command that opens something, and run_ui_command puts that resolved path into the
 * command before the handler gets it. Failures travel as message keys such as "Action.NotAFolder",
 * not as exceptions.
 */
#include "core/chat/ui_command.h"

#include "core/base/extensions.h"
#include "core/base/json.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/providers/catalog.h"

#include <algorithm>
#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat {

// Each command type must have a name member, or this no longer compiles.
std::string_view name_of(UiCommand const& command) {
    return match(command, [](auto const& c) { return c.name; });
}

std::string text_of(UiCommand const& command) {
    // The lambdas that name a type win over the generic one, which takes the remaining commands
    // and gives them no value. An absent path counts as no value too, so only the name is written.
    std::string const value = match(
        command, [](SetTheme const& c) { return c.value; }, [](SetLanguage const& c) { return c.value; },
        [](SetProvider const& c) { return c.id; }, [](SetModel const& c) { return c.id; },
        [](OpenFolder const& c) { return c.path ? path_parts::display(*c.path) : ""; },
        [](OpenVideo const& c) { return c.path ? path_parts::display(*c.path) : ""; },
        [](auto const&) { return std::string(); });
    return value.empty() ? std::string(name_of(command)) : fmt::format("{} {}", name_of(command), value);
}

} // namespace aiselkwin_core::chat

namespace aiselkwin_core::chat::schema {

namespace {

using app_commands::AppCommandArg;
using app_commands::AppCommandSpec;
using Checked = std::expected<UiCommand, std::string_view>;

// The result points into spec.choices and lives no longer than they do; null if nothing matches.
app_commands::Choice const* choice_named(AppCommandSpec const& spec, std::string_view value) {
    auto const found = std::ranges::find_if(spec.choices, [&](app_commands::Choice const& choice) {
        return text::equal_ignoring_ascii_case(choice.value, value);
    });
    return found == spec.choices.end() ? nullptr : &*found;
}

Checked command_without_value(std::string_view name) {
    if (name == CloseSettings::name) return CloseSettings{};
    if (name == RefreshFiles::name) return RefreshFiles{};
    if (name == PlayPause::name) return PlayPause{};
    if (name == SeekForward::name) return SeekForward{};
    if (name == SeekBack::name) return SeekBack{};
    if (name == StopPlayback::name) return StopPlayback{};
    if (name == ClearConversation::name) return ClearConversation{};
    if (name == UndoLast::name) return UndoLast{};
    // Reached by a spec that takes no argument but has no line above: a new command of that kind
    // needs one.
    return std::unexpected("Action.CommandWithoutParser");
}

Checked command_with_choice(AppCommandSpec const& spec, std::string_view value) {
    if (value.empty()) return std::unexpected("Action.ValueRequired");
    auto const* const choice = choice_named(spec, value);
    if (!choice) return std::unexpected("Action.ValueNotListed");
    // Takes the listed spelling, not the one given: with "dark" in the list, "DARK" is stored as
    // "dark".
    if (spec.name == SetTheme::name) return SetTheme{std::string(choice->value)};
    if (spec.name == SetLanguage::name) return SetLanguage{std::string(choice->value)};
    return std::unexpected("Action.ChoiceWithoutCommand");
}

Checked command_with_optional_choice(AppCommandSpec const& spec, std::string_view value) {
    // Must come before the fallback below, since front() on an empty list is undefined.
    if (spec.choices.empty()) return std::unexpected("Action.ChoiceWithoutValue");
    if (spec.name != OpenSettings::name) return std::unexpected("Action.ChoiceWithoutCommand");
    auto const* const choice = choice_named(spec, value);
    // An empty or unlisted value is not refused here, unlike in command_with_choice: it opens the
    // first tab listed.
    auto const tab = parse_settings_tab((choice ? *choice : spec.choices.front()).value);
    if (!tab) return std::unexpected("Action.NotASettingsTab");
    return OpenSettings{*tab};
}

Checked provider_command(std::string_view value) {
    if (value.empty()) return std::unexpected("Action.ProviderIdRequired");
    auto const* const entry = providers::catalog::entry_by_id(text::ascii_lower(value));
    if (!entry) return std::unexpected("Action.NotAProviderId");
    // The id is copied from the catalog's entry, so the command carries the catalog's spelling
    // whatever the case of the value.
    return SetProvider{std::string(entry->id)};
}

// As the providers' keys begin. A model that was shown a key must not carry it into the settings, which are
// stored and logged in the clear.
bool looks_like_api_key(std::string_view value) {
    // Compared with the lower-cased value, so new beginnings must be written in lower case; one
    // with a capital would never match.
    static constexpr std::string_view beginnings[] = {"sk-",   "sk_", "aiza", "xai-",   "gsk_",
                                                      "pplx-", "r8_", "hf_",  "nvapi-", "key-"};
    std::string const lower = text::ascii_lower(value);
    return std::ranges::any_of(beginnings, [&](std::string_view begin) { return lower.starts_with(begin); });
}

Checked model_command(std::string_view value) {
    constexpr std::size_t longest = 128;
    if (value.empty()) return std::unexpected("Action.ModelIdRequired");
    // Asked before the character test, which would let such a value through: letters, digits, "-"
    // and "_" are all allowed in a model id.
    if (looks_like_api_key(value)) return std::unexpected("Action.LooksLikeApiKey");
    auto const may_stand = [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || std::string_view("._:/-@+").contains(c);
    };
    // The length counts bytes, and 128 still passes. A space inside the value fails, as do quotes
    // and letters outside ASCII.
    if (value.size() > longest || !std::ranges::all_of(value, may_stand))
        return std::unexpected("Action.NotAModelId");
    return SetModel{std::string(value)};
}

} // namespace

std::expected<UiCommand, std::string_view> check_ui_action(AppCommandSpec const& spec,
                                                           std::optional<std::string_view> value) {
    // No value and a blank one become the same empty text, and each kind of argument decides what
    // that means. For a path it gives a command with no path, which is not an error at this stage.
    std::string_view const trimmed = text::trim(value.value_or(""));
    auto const path = trimmed.empty() ? std::nullopt : std::optional<std::filesystem::path>(trimmed);
    switch (spec.argument) {
    case AppCommandArg::None:
        return command_without_value(spec.name);
    case AppCommandArg::Choice:
        return command_with_choice(spec, trimmed);
    case AppCommandArg::OptionalChoice:
        return command_with_optional_choice(spec, trimmed);
    case AppCommandArg::ProviderId:
        return provider_command(trimmed);
    case AppCommandArg::ModelId:
        return model_command(trimmed);
    case AppCommandArg::FolderPath:
        // Whether the path exists or is relative is not looked at here; check_path_argument does
        // that.
        return OpenFolder{path};
    case AppCommandArg::VideoPath:
        break;
    }
    return OpenVideo{path};
}

// Ignores ASCII case. The choices listed for OpenSettings must be among these names, or
// command_with_optional_choice refuses them with "Action.NotASettingsTab".
std::optional<SettingsTab> parse_settings_tab(std::string_view name) {
    std::string const lower = text::ascii_lower(name);
    if (lower == "general") return SettingsTab::General;
    if (lower == "provider") return SettingsTab::Provider;
    if (lower == "transcription") return SettingsTab::Transcription;
    if (lower == "about") return SettingsTab::About;
    return std::nullopt;
}

} // namespace aiselkwin_core::chat::schema

namespace aiselkwin_core::chat::parser {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view action_name = "app_command";

// Looks for the words anywhere in the field's name: "apiKey" is caught through "apikey", and so is
// a harmless "keyboard".
bool speaks_of_a_secret(std::string_view field) {
    static constexpr std::string_view words[] = {"key", "secret", "token", "password", "credential"};
    std::string const lower = text::ascii_lower(field);
    return std::ranges::any_of(words, [&](std::string_view word) { return lower.contains(word); });
}

// Null for a command that opens none.
template <class Command>
auto path_to_open(Command& command) -> decltype(&std::get<OpenFolder>(command).path) {
    // The return type follows the constness of the command: check_path_argument gets a pointer it
    // can only read through, run_ui_command one it can write through. Both path members must have
    // the same type.
    if (auto* const folder = std::get_if<OpenFolder>(&command)) return &folder->path;
    if (auto* const video = std::get_if<OpenVideo>(&command)) return &video->path;
    return nullptr;
}

} // namespace

std::expected<UiCommand, ActionError> parse_app_command(Json const& action) {
    // Comes first, so that a field with such a name refuses the action even if its command is
    // missing or unknown. Only the names of the outermost fields are tested, not their values.
    for (auto const& [field, value] : action.items())
        if (speaks_of_a_secret(field))
            return std::unexpected(Invalid{action_name, "value", "Action.ApiKeyFieldRefused"});

    auto const name = json::as_text(json::member(action, "command"));
    auto const* const spec = name ? app_commands::find(*name) : nullptr;
    // An unknown command name is reported just like an absent one.
    if (!spec) return std::unexpected(MissingField{action_name, "command"});

    auto const value = json::as_text(json::member(action, "value"));
    bool const needs_path = spec->argument == app_commands::AppCommandArg::FolderPath ||
                            spec->argument == app_commands::AppCommandArg::VideoPath;
    // check_ui_action would accept an empty path, so the demand for one is made here.
    if (needs_path && text::trim(value.value_or("")).empty())
        return std::unexpected(MissingField{action_name, "value"});
    auto command = schema::check_ui_action(*spec, value);
    if (!command) return std::unexpected(Invalid{action_name, "value", command.error()});
    return *std::move(command);
}

std::expected<std::vector<fs::path>, std::string_view>
check_path_argument(UiCommand const& command, std::optional<fs::path> const& video) {
    auto const* const named = path_to_open(command);
    // Success with an empty list, not an error: there is nothing to resolve.
    if (!named) return {};
    if (!*named) return std::unexpected("Action.PathRequired");

    fs::path path = **named;
    // A relative path counts from the loaded video's folder, not from the process's working
    // directory. With /films/a.mkv loaded, "b.mkv" becomes /films/b.mkv; with no video loaded it
    // is refused.
    if (path.is_relative()) {
        auto const folder = video ? path_parts::parent(*video) : std::nullopt;
        if (!folder) return std::unexpected("Action.RelativeNeedsVideo");
        path = *folder / path;
    }
    path = path_parts::folded(path); // "..": who goes up from here looks at the path's end
    std::error_code error;
    // status follows links, so a link to a folder passes as a folder. With the error code passed
    // in, a failed lookup is reported through it instead of thrown.
    auto const type = fs::status(path, error).type();
    // The system sees only what stands before a zero byte.
    if (error || path.native().contains('\0')) return std::unexpected("Action.NoSuchFile");
    if (std::holds_alternative<OpenFolder>(command)) {
        if (type != fs::file_type::directory) return std::unexpected("Action.NotAFolder");
    } else {
        // Judged by the extension alone; the file is not opened. Audio files pass as well.
        auto const kind = media::extensions::kind_of_extension(path);
        bool const plays = kind == media::MediaKind::Video || kind == media::MediaKind::Audio;
        if (type != fs::file_type::regular || !plays) return std::unexpected("Action.NotAVideoFile");
    }
    return std::vector{std::move(path)};
}

// paths must be what check_path_argument returned for this same command. Its first entry replaces
// the path as written, so the handler sees the resolved one; commands without a path ignore the
// list.
ActionOutcome run_ui_command(UiCommand command, std::vector<fs::path> const& paths,
                             UiCommandHandler const& handler) {
    if (auto* const path = path_to_open(command)) {
        // Guards front() below, and keeps a path that was never resolved from reaching the
        // handler.
        if (paths.empty()) return {.done = false, .text = std::string(i18n::tr("Action.PathNotResolved"))};
        *path = paths.front();
    }
    return handler(std::move(command));
}

} // namespace aiselkwin_core::chat::parser
