/*
 * Keeps chat histories on disk through a writer that works on a thread of its own. A present list
 * goes to write_history and an absent one to clear_history, both through one Writing object.
 * Reading, adding and moving are jobs on the same writer. They ask for a conversation's unwritten
 * state before they turn to the files, so a save still waiting is not overlooked. Outcomes worth
 * telling come back over a channel, which drain_write_reports empties.
 */
#include "core/chat/history_store/store.h"

#include "core/base/log.h"
#include "core/media/moved_keys.h"

#include <set>
#include <utility>

namespace aiselkwin_core::chat::history_store {

namespace {

constexpr log::Logger logger{"aiselkwin_core::chat::history_store"};

// Carries out what the writer is handed, and tells what the user has to know of it.
class Writing {
public:
    Writing(std::shared_ptr<HistoryFiles> files, Sender<WriteReport> reports)
        : files_(std::move(files)), reports_(std::move(reports)) {}

    bool write(std::string const& key, std::vector<StoredMessage> const& messages) {
        auto const written = files_->write_history(key, messages);
        if (written) {
            // A success forgets the earlier failure, so that the next one is told again: fail,
            // fail, success, fail makes two failure reports.
            failed_.erase(key);
            if (*written) reports_.send(SetAside{key, **written});
            return true;
        }
        auto const* const not_set_aside = std::get_if<NotSetAside>(&written.error());
        logger.warn(
            "chat history not written: {}",
            (not_set_aside ? not_set_aside->error : std::get<files::IoError>(written.error())).text());
        // insert says true only for a key that was not there yet, so repeated failures are logged
        // but not reported again.
        if (failed_.insert(key).second)
            reports_.send(not_set_aside ? WriteReport(NotSaved{key}) : WriteFailed{key});
        return false;
    }

    void erase(std::string const& key) {
        auto const copies = files_->clear_history(key);
        if (!copies) {
            logger.warn("chat history not cleared: {}", copies.error().text());
            // Unlike a failed write, a failed erasure is reported each time.
            reports_.send(NotCleared{key});
            return;
        }
        failed_.erase(key);
        if (*copies > 0) reports_.send(CopiesKept{key, *copies});
    }

private:
    std::shared_ptr<HistoryFiles> files_;
    Sender<WriteReport> reports_;
    std::set<std::string> failed_;
};

} // namespace

HistoryStore::HistoryStore(std::filesystem::path folder, Wake const& wake)
    : files_(std::make_shared<HistoryFiles>(std::move(folder))), writer_("slk-history", [&] {
          auto [reports, received] = channel<WriteReport>(wake);
          reports_ = std::move(received);
          // Copies of this function share one Writing, and with it one set of failed keys.
          return [writing = std::make_shared<Writing>(files_, std::move(reports))](
                     std::string const& key, Conversation const& conversation) {
              // An empty list is still a conversation and is written; only an absent one erases.
              if (conversation) return writing->write(key, *conversation);
              writing->erase(key);
              return true; // what could not be erased still counts, until the user asks again
          };
      }()) {}

Receiver<std::vector<StoredMessage>> HistoryStore::load(std::string key) {
    auto [sender, receiver] = channel<std::vector<StoredMessage>>();
    writer_.run([files = files_, key = std::move(key), sender = std::move(sender)](Writer::Kept& kept) {
        // An erasure that is still waiting gives an empty list here, not the old file's messages.
        auto const unwritten = kept.latest(key);
        sender.send(unwritten ? fit_to_limits(unwritten->value_or(std::vector<StoredMessage>()), key)
                              : files->load(key));
    });
    return std::move(receiver);
}

void HistoryStore::add(std::filesystem::path video, StoredMessage message) {
    writer_.run([files = files_, video = std::move(video), message = std::move(message)](Writer::Kept& kept) {
        auto const key = video_key(video);
        auto const unwritten = kept.latest(key);
        // Built on the unwritten list if there is one; starting from the file would drop messages
        // that wait to be saved.
        auto messages = unwritten ? unwritten->value_or(std::vector<StoredMessage>()) : files->load(key);
        messages.push_back(message);
        kept.write_now(key, std::move(messages));
    });
}

void HistoryStore::follow_move(std::filesystem::path from, std::filesystem::path to) {
    writer_.run([files = files_, from = std::move(from), to = std::move(to)](Writer::Kept& kept) {
        auto const load = [&](std::string const& key) {
            auto messages = files->load(key);
            return messages.empty() ? std::nullopt : std::optional<Conversation>(std::move(messages));
        };
        // Two and three messages become five, those of left first. With one side absent the other
        // is returned unchanged.
        take_along(files->folder(), from, to, kept, load, [](Conversation left, Conversation const& own) {
            if (!left || !own) return left ? left : own;
            left->insert(left->end(), own->begin(), own->end());
            return left;
        });
    });
}

std::vector<WriteReport> HistoryStore::drain_write_reports() {
    std::vector<WriteReport> reports;
    while (auto report = reports_.try_receive())
        reports.push_back(*std::move(report));
    return reports;
}

} // namespace aiselkwin_core::chat::history_store
