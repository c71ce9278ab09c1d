/*
 * Holds two fixed tables of message texts, one tied to interface keys and one of bare system
 * messages. Retry decisions search the first in its order, while path masking tries both to see
 * where a path ends and a message begins. A new entry therefore also changes what is cut off from
 * a path.
 */
#include "core/jobs/retry/failures.h"

namespace aiselkwin_core::jobs::retry {

// Specific messages stand before general ones, since a failing run often prints several. "Invalid
// argument" and "Conversion failed!" come near the end because they tell least; moved up, they
// would hide the cause. Several messages may share a key. The texts must be ASCII and match in
// case, as the masking compares them character by character.
std::span<KnownFailure const> known_failures() {
    static constexpr KnownFailure failures[] = {
        {"the output is empty: ", "FfmpegError.EmptyOutput"},
        {"No space left on device", "FfmpegError.NoSpace"},
        {"No such file or directory", "FfmpegError.NoSuchFile"},
        {"Permission denied", "FfmpegError.Permission"},
        {"Read-only file system", "FfmpegError.Permission"},
        {"already exists", "FfmpegError.Exists"},
        {"Unknown encoder", "FfmpegError.UnknownCodec"},
        {"Unknown decoder", "FfmpegError.UnknownCodec"},
        {"No such filter", "FfmpegError.UnknownFilter"},
        {"Invalid too big or non positive size", "FfmpegError.FilterSize"},
        {"Error reinitializing filters!", "FfmpegError.FilterInit"},
        {"Error initializing filter", "FfmpegError.FilterInit"},
        {"Unrecognized option", "FfmpegError.UnknownOption"},
        {"matches no streams", "FfmpegError.NoStream"},
        {"does not contain any stream", "FfmpegError.NoStreams"},
        // What could not be read looks damaged, too.
        {"Input/output error", "FfmpegError.Disconnected"},
        {"Invalid data found when processing input", "FfmpegError.InvalidData"},
        {"Cannot determine format of input stream", "FfmpegError.InvalidData"},
        {"Subtitle encoding currently only possible from text to text or bitmap to bitmap",
         "FfmpegError.Subtitle"},
        {"Too many packets buffered", "FfmpegError.Packets"},
        {"height not divisible by 2", "FfmpegError.OddHeight"},
        {"Unable to choose an output format for", "FfmpegError.OutputFormat"},
        {"Unable to find a suitable output format", "FfmpegError.OutputFormat"},
        {"Error while opening encoder", "FfmpegError.EncoderOpen"},
        {"Could not write header for output file", "FfmpegError.TrackFormat"},
        {"Invalid argument", "FfmpegError.InvalidArgument"},
        {"became shorter while it was read", "FfmpegError.Disconnected"},
        {"Conversion failed!", "FfmpegError.ConversionFailed"},
    };
    return failures;
}

// Order does not matter here, as the masking only asks whether one of them fits. A message has to
// end where the text ends or at punctuation, so "No such file" does not match the start of "No
// such file or directory"; that longer form comes from the other table.
std::span<std::string_view const> system_messages() {
    static constexpr std::string_view messages[] = {
        "No such file",
        "File exists",
        "Is a directory",
        "Not a directory",
        "Directory not empty",
        "File name too long",
        "Read-only file system",
        "Operation not permitted",
        "Operation not supported",
        "Function not implemented",
        "Device or resource busy",
        "Cannot allocate memory",
        "Too many open files",
        "Disk quota exceeded",
        "Broken pipe",
        "Connection refused",
        "Connection timed out",
        "Protocol not found",
        "End of file",
        "Immediate exit requested",
        "moov atom not found",
        "Input/output error",
        "Remote I/O error",
        "I/O error",
    };
    return messages;
}

} // namespace aiselkwin_core::jobs::retry
