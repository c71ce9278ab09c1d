/*
 * Appends the ACTIONS section of the system prompt to a string that the caller owns. The specs
 * from actions::all() supply names, descriptions, fields and classes; the code here turns a class
 * into a safety sentence and a field's kind into words, and adds a usage hint where the table
 * below has one. With a video loaded, the whole action table is written, each entry followed by
 * the example that example_of makes for it, if there is one. Without a video only app_command is
 * written, and no example, because examples are built from the loaded video. Nothing is kept
 * between calls: the text comes from the context and the tables alone.
 */
#include "core/chat/prompt/actions.h"

#include "core/base/result.h"
#include "core/chat/actions.h"
#include "core/chat/app_commands.h"
#include "core/chat/prompt/examples.h"

#include <fmt/ranges.h>

namespace aiselkwin_core::chat::prompt {

using actions::ActionClass;
using actions::ActionSpec;

namespace {

// Advice on when to use an action, kept apart from its spec and tied to it by name alone in
// write_action. An entry whose name equals no action's name is simply not written, so renaming an
// action means renaming its entry here too.
constexpr struct {
    std::string_view action, hint;
} hints[] = {
    {"ffmpeg",
     "Name outputs after the source with a descriptive suffix (_cut, _compressed, _audio…). For a screenshot "
     "use -ss at the playback position, -frames:v 1 and a .jpg or .png output. For the same job on several "
     "files of the folder (\"compresse toutes les vidéos du dossier\"), write ONE action with \"batch\" "
     "holding the file names or a simple pattern (*.mp4) and an \"output\" holding {name}, the entry's name "
     "without its extension, instead of one action per file; \"arguments\" may hold it too "
     "(subtitles={name}.srt)."},
    {"edit_segments",
     "Use it to remove or keep SEVERAL passages in one output (\"coupe les blancs\", \"enlève le passage où "
     "il parle de X\", \"garde 0:10-0:30 et 1:00-1:20\"). Measure first (analyze silences, read_transcript): "
     "never guess the instants. To cut a sentence out of the speech, or to remove hesitations (\"euh\", "
     "\"um\"), read_transcript first, then edit_segments with the spans to keep; keep a short margin (about "
     "0.2 s) before and after a removed sentence so no word is clipped. The output is re-encoded, frame "
     "accurate; subtitles are dropped: tell the user."},
    {"assemble",
     "Use it for several files (one after another, an intro/outro, a picture inside the picture). It keeps "
     "the first sound track of each, and the size of the largest. What it can't do (side by side, photos, "
     "music under it) takes an ffmpeg action with -filter_complex."},
    {"vlc_navigate", "\"Forward/rewind a bit\" means 10 to 30 seconds."},
    {"transcribe",
     "Use it for any request for subtitles from the audio (\"generate subtitles\", \"sous-titre cette "
     "vidéo\", \"what is being said\"): Whisper turns the audio INTO subtitles; never answer that ffmpeg "
     "cannot. Give the language code when it is obvious, otherwise \"auto\"."},
    {"translate_subtitles", "Use it to translate a subtitle file: the translate_subtitles action; never "
                            "translate a file in your reply."},
    {"capture_frame",
     "Use it whenever the user wants you to LOOK at the picture (\"regarde la vidéo\", \"what is on "
     "screen\", \"is the image blurry\"): write one short sentence then this block, nothing more; the frame "
     "comes back to you in a second turn. An ffmpeg screenshot only writes a file, you would not see it."},
    {"app_command", "Use it when the user asks to change the program itself (\"passe en thème sombre\", "
                    "\"switch to Claude\", \"open my Videos folder\"). API keys are never set by a command: "
                    "the user types them in the settings."},
};

// The model reads this sentence under "Safety:", so it must stay true of every action that carries
// the class.
std::string_view safety_of(ActionClass action_class) {
    switch (action_class) {
    case ActionClass::ActsAtOnce:
        return "reads or shows only; runs at once.";
    case ActionClass::WritesFiles:
        return "writes a NEW file in the video's folder; the user sees it on an action card, and no file is "
               "ever overwritten or deleted without their confirmation.";
    // Leaves the switch for the return below it, so that the function ends in a return whatever
    // the value. There is no default, which lets a compiler that checks enum switches report a
    // newly added class.
    case ActionClass::DrivesProgram:
        break;
    }
    return "changes a setting or the view of the program, never a file nor an API key; runs at once.";
}

// Words for a reader, not JSON Schema. A OneOf with the choices remove and keep becomes "one of
// remove, keep".
std::string type_of(schema::ParamKind const& kind) {
    return match(
        kind,
        [](schema::Plain plain) -> std::string {
            switch (plain) {
            case schema::Plain::Text:
                return "string";
            case schema::Plain::Integer:
                return "integer";
            case schema::Plain::Number:
                return "number";
            case schema::Plain::Texts:
                break;
            }
            return "array of strings";
        },
        [](schema::OneOf const& one) { return fmt::format("one of {}", fmt::join(one.choices, ", ")); },
        [](schema::Objects const& objects) {
            // Only the names of the nested fields are written; their kinds, needs and descriptions
            // do not appear in this form, so whatever the model must know of them has to be in the
            // description of the outer field.
            std::vector<std::string> names;
            for (schema::ParamSpec const& field : objects.fields)
                names.push_back(fmt::format("\"{}\"", field.name));
            // In a fmt format string a doubled brace prints one brace, so the triple braces put
            // the joined names inside a literal pair: fields start and end give array of objects
            // {"start", "end"}.
            return fmt::format("array of objects {{{}}}", fmt::join(names, ", "));
        });
}

// Writes one entry in a fixed order: description and safety, fields, the program's commands, then
// the hint. The caller adds the example after it, so the entry must end with a line feed.
void write_action(std::string& prompt, ActionSpec const& action) {
    prompt += fmt::format("\n\"{}\": {}\n  Safety: {}\n", action.name, action.description,
                          safety_of(action.action_class));
    // With no parameters the loop below adds nothing, so the heading itself has to say that there
    // are none.
    prompt += action.parameters.empty() ? "  Fields: none.\n" : "  Fields:\n";
    for (schema::ParamSpec const& field : action.parameters)
        prompt +=
            fmt::format("    \"{}\" ({}, {}): {}\n", field.name, type_of(field.kind),
                        field.need == schema::Need::Required ? "required" : "optional", field.description);
    // The command list hangs on the class, not on the name app_command: a second action of this
    // class would get the whole list as well.
    if (action.action_class == ActionClass::DrivesProgram) {
        prompt += "  Commands:\n";
        for (auto const& command : app_commands::all())
            prompt += fmt::format("    {}: {}.\n", command.name, command.description);
    }
    // Compares with each entry and does not stop at the first match, so two hints under the same
    // name would both be written, in table order.
    for (auto const& [name, hint] : hints)
        if (name == action.name) prompt += fmt::format("  {}\n", hint);
}

} // namespace

// Only appends, so the place of this section in the prompt is decided by when it is called.
void write_actions(std::string& prompt, PromptContext const& context) {
    prompt += "\nACTIONS\n";
    // The return at the end of this branch also keeps example_of from being reached, which reads
    // context.video without checking it.
    if (!context.video) {
        prompt += "No action can run while no video is loaded, except the program's own commands below. To "
                  "run one, first say in one sentence what you will do, then ";
        // Even when tools are offered, the text explains the fenced json form as a fallback, so
        // the model has a way to act in either case.
        prompt +=
            context.tools_offered
                ? "call the matching tool with the exact fields below; if this turn offers no tools, write "
                  "one fenced json block whose action key is app_command with those fields instead.\n"
                : "write one fenced json block whose action key is app_command, with the exact fields "
                  "below.\n";
        // The result of find is dereferenced directly, which relies on the action table holding an
        // entry named app_command.
        write_action(prompt, *actions::find("app_command"));
        return;
    }
    prompt +=
        context.tools_offered
            ? "To act, first say in one sentence what you will do, then call the matching tool for each "
              "action (at most 8 per reply); if this turn offers no tools, write one fenced json block per "
              "action instead. They run one after the other, in the order given; what one of them makes can "
              "be used once the user has run it. Use only the actions and fields below, with their exact "
              "names.\n"
            : "To act, first say in one sentence what you will do, then write one JSON block per action, "
              "fenced as in the examples below (at most 8 per reply); they run one after the other, in the "
              "order written; what one of them makes can be used once the user has run it. Use only the "
              "actions and fields below, with their exact names.\n";
    // The limit of 8 actions is written here and in both variants of the sentence above; the three
    // must change together.
    prompt += "The example block under each action is a catalogue of its shape, not a reply to copy as is: "
              "never send all the examples together, each reply holds at most 8 action blocks.\n";
    // The model sees the actions in the order of the table.
    for (ActionSpec const& action : actions::all()) {
        write_action(prompt, action);
        // No example does not mean no action: include_companions with nothing pending is still
        // described with its fields, only without a json block.
        if (auto const example = example_of(action.name, context))
            prompt += fmt::format("  ```json\n  {}\n  ```\n", *example);
    }
}

} // namespace aiselkwin_core::chat::prompt
