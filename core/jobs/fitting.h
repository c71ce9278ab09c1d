#pragma once

// Fits a model's command to its film. Models write what forums teach, and for one film or another much of that ends
// well and gives something else than was asked for. The command is taken apart once, and in three steps it is settled
// which part of the film is meant, how that enters the command's filters, and how it leaves them, whichever way they are
// written. Then it is written once. What has become of it is what the card shows, and what runs.
//
// A new rule is a function of a few lines in the file of fitting/ that its subject names, a place in the list in
// fitting.cpp, and a row in the test's table.

#include "core/base/cancel.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/probe.h"
#include "core/jobs/proposal.h"

#include <filesystem>
#include <optional>
#include <string>
#include <utility>

namespace aiselkwin_core::jobs::fitting {

// Of a film that nobody has looked into yet only the path need be known: rules that ask for more then change nothing.
// A batch's command was written for the loaded video, whose place each of the other films takes.
ProposedCommand fitted(ProposedCommand command, ffmpeg::probe::MediaInfo const& film,
                       std::filesystem::path const& written_for);
inline ProposedCommand fitted(ProposedCommand command, ffmpeg::probe::MediaInfo const& film) {
    return fitted(std::move(command), film, film.path);
}

// What only the film itself can tell, for a thread that may wait: whether a picture stands where the command begins that
// ffmpeg would miss, and how far before it has to begin to read. `command` was fitted to the film.
ProposedCommand begun_in_time(ProposedCommand command, ffmpeg::probe::MediaInfo const& film,
                              std::filesystem::path const& ffmpeg, CancelToken const& cancel = {});

// Why this film, of all films, cannot have what the command makes; for the user and the model.
std::optional<std::string> refusal(ffmpeg::gate::PreparedCommand const& command,
                                   ffmpeg::probe::MediaInfo const& film);

} // namespace aiselkwin_core::jobs::fitting
