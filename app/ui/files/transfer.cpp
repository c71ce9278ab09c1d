/*
 * Carries out a transfer entry by entry and sums it up. carry_out() copies for Paste and Drop and
 * moves for Move, and reports each outcome to a Tally, which counts, logs and collects paths. Once
 * the loop is through, the tally is turned into the message and the lists that the caller gets.
 */
#include "app/ui/files/transfer.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/files.h"
#include "core/i18n.h"

#include <optional>
#include <string_view>
#include <variant>

namespace AiSelkwin::ui::files {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr_args;
using core::path_parts::display;
using Kind = Transfer::Kind;

constexpr core::log::Logger logger{"AiSelkwin::ui::files_view"};

struct Texts {
    std::string_view all, partly;
};
Texts texts_of(Kind kind) {
    switch (kind) {
    case Kind::Paste:
        return {"FileBrowser.PastedCount", "FileBrowser.PastedPartly"};
    case Kind::Move:
        return {"FileBrowser.MovedCount", "FileBrowser.MovedPartly"};
    case Kind::Drop:
        break;
    }
    return {"FileBrowser.DroppedCount", "FileBrowser.DroppedPartly"};
}

// Holds a reference to the transfer, so it must not outlive it. Several entries may fail, but the
// message has room for one reason: the first is shown, the others are only in the log.
class Tally {
public:
    explicit Tally(Transfer const& transfer) : transfer_(transfer) {}

    void done() { ++done_; }
    void moved(std::filesystem::path const& entry, std::filesystem::path const& to) {
        ++done_;
        moved_.push_back({entry, to});
    }
    // Neither done nor left: the copy exists, so trying again would make a second one. It gets its
    // own part of the message.
    void kept(std::filesystem::path const& entry, core::files::SourceKept const& kept) {
        logger.warn("file browser: {} was copied to {}, its original stayed ({})", display(entry),
                    display(kept.copy), kept.detail);
        if (kept_++ == 0) first_kept_ = kept.detail;
    }
    void failed(std::filesystem::path const& entry, std::string const& reason) {
        if (transfer_.kind == Kind::Drop)
            logger.warn("file browser: the dropped {} was not copied ({})", display(entry), reason);
        else
            logger.warn("file browser: {} was not pasted ({})", display(entry), reason);
        if (left_.empty()) first_failure_ = reason;
        left_.push_back(entry);
    }

    // Moves the lists out, so it is called once, at the end.
    Transferred result() && {
        std::string message = counted();
        if (kept_ > 0) {
            if (!message.empty()) message += " · ";
            message += tr_args("FileBrowser.OriginalKept", {std::to_string(kept_), first_kept_});
        }
        return {std::move(message), std::move(left_), std::move(moved_)};
    }

private:
    // With three entries asked and one failed, the partial text gets "2", "3" and the reason. It
    // is empty when nothing was done and nothing failed.
    std::string counted() const {
        auto const [all, partly] = texts_of(transfer_.kind);
        std::string const count = std::to_string(done_);
        if (left_.empty()) return done_ > 0 ? tr_args(all, {count}) : std::string();
        std::size_t const asked = transfer_.entries.size();
        // A count says nothing about a single dropped file, so only the reason is given.
        if (transfer_.kind == Kind::Drop && asked == 1)
            return tr_args("FileBrowser.DropFailed", {first_failure_});
        return tr_args(partly, {count, std::to_string(asked), first_failure_});
    }

    Transfer const& transfer_;
    std::size_t done_ = 0, kept_ = 0;
    std::string first_kept_, first_failure_;
    std::vector<std::filesystem::path> left_;
    std::vector<session::wish::FileMoved> moved_;
};

} // namespace

Transferred carry_out(Transfer const& transfer, core::CancelToken const& cancel) {
    Tally tally(transfer);
    for (auto const& entry : transfer.entries) {
        if (transfer.kind != Kind::Move) {
            auto const copied = core::files::copy_into_folder(entry, transfer.folder, cancel);
            copied ? tally.done() : tally.failed(entry, copied.error().text());
            continue;
        }
        auto const moved = core::files::move_into_folder(entry, transfer.folder, cancel);
        // An entry that ends up at its own path was in the folder already. No branch takes it, so
        // it is not counted, and a move of nothing but such entries gives an empty message.
        if (moved && *moved != entry)
            tally.moved(entry, *moved);
        else if (!moved && std::holds_alternative<core::files::SourceKept>(moved.error()))
            tally.kept(entry, std::get<core::files::SourceKept>(moved.error()));
        else if (!moved)
            tally.failed(entry, text_of(moved.error()));
    }
    return std::move(tally).result();
}

} // namespace AiSelkwin::ui::files
