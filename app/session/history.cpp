/*
 * Holds the shown conversation in two parts: kept_, which is on the screen, and stored_, what else
 * the film's file has. follow() compares the open film with the shown one each frame and leaves
 * the conversation, carries it over or replaces it. A load runs as a background task, puts its
 * answer into loaded_, and a later read() picks it up. Until stored_ is known save_history()
 * writes nothing; read_stored() makes up for that as soon as it is.
 */
#include "app/session/history.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"

#include <algorithm>
#include <iterator>
#include <system_error>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace fs = std::filesystem;
namespace path_parts = core::path_parts;
namespace history_store = core::chat::history_store;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};
constexpr std::size_t most_messages = 200;
constexpr char const* load_task = "slk-history-load";

bool same(Film const& one, Film const& other) {
    return core::player::same_film(one.get(), other.get());
}

// The links of a path may lead to the film, too: its key knows where they end.
bool is_at(fs::path const& path, Film const& film) {
    return film && (path_parts::same(path, film->path()) || path_parts::display(path) == film->storage_key);
}

// The oldest go first: of 203 messages the first three are dropped.
void keep_newest(StoredMessages& messages) {
    if (messages.size() <= most_messages) return;
    messages.erase(messages.begin(), messages.end() - static_cast<std::ptrdiff_t>(most_messages));
}

StoredMessage note_now(std::string text) {
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    return {.role = history_store::StoredRole::Action,
            .text = std::move(text),
            .at = std::max<std::int64_t>(0, std::chrono::duration_cast<std::chrono::seconds>(now).count())};
}

} // namespace

// Stored A at 10 and B at 20, said B at 20 and C at 30: only A is left of the stored ones, the two
// lists share B, and B, C, A is sorted by time to A, B, C. Without a shared message the stored
// ones simply come first, unsorted.
StoredMessages merged(StoredMessages const& stored, StoredMessages const& said) {
    StoredMessages only_stored;
    std::ranges::copy_if(stored, std::back_inserter(only_stored), [&](StoredMessage const& message) {
        return std::ranges::find(said, message) == said.end();
    });
    bool const shared = only_stored.size() < stored.size();
    auto all = shared ? said : only_stored;
    auto const& rest = shared ? only_stored : said;
    all.insert(all.end(), rest.begin(), rest.end());
    // Else they are in order, also where the clock was set back.
    if (shared && !only_stored.empty()) std::ranges::stable_sort(all, {}, &StoredMessage::at);
    keep_newest(all);
    return all;
}

History::History(core::Wake const& wake, std::optional<Path> folder)
    : folder_(folder.value_or(Path())), tasks_(wake) {
    if (folder) store_.emplace(*std::move(folder), wake);
}

std::optional<StoredMessages> History::follow(Film const& film, bool busy) {
    // True only in the frame in which a film comes after none. followed_ is set even without a
    // store.
    bool const opened = !std::exchange(followed_, film) && film;
    if (!store_) return std::nullopt;
    tasks_.take_in();
    read_stored();
    if (film) carrying_failed_ = false;
    if (same(shown_, film)) { // also while the film that is carried to still opens
        if (opened && carried_to_ && is_at(*carried_to_, film)) carried_to_.reset(); // this one, opened again
        return std::nullopt;
    }
    // Another film than the expected one has opened, so the conversation does not go with it and
    // is replaced like any other.
    if (film && carried_to_ && !is_at(*carried_to_, film)) carried_to_.reset();
    // What was said for the shown film is not yet merged with its file. Replacing kept_ now would
    // lose it.
    if (!stored_) return std::nullopt;
    if (carried_to_) {
        if (!film) return std::nullopt;
        carried_to_.reset();
        shown_ = film;
        // kept_ stays on the screen, but the new film's file is not known yet. read_stored() loads
        // it and then saves both merged.
        stored_.reset();
        read_stored();
        return std::nullopt;
    }
    if (busy || (carrying_failed_ && !film)) {
        loaded_.reset(); // read again when the time has come; until then people can go on here
        return std::nullopt;
    }
    if (!film) return show(film, {});
    // None while the load runs; the following frames ask again until it is there.
    auto messages = read(film);
    return messages ? show(film, *std::move(messages)) : std::nullopt;
}

// What was said before any film was open becomes the first conversation of the film that opens next.
std::optional<StoredMessages> History::show(Film const& film, StoredMessages messages) {
    // Only without a shown film and with nothing stored for the new one does kept_ stay and get
    // written for it. The caller then gets none, as its messages remain the same.
    bool const adopted = messages.empty() && !shown_;
    shown_ = film;
    // Empty, not unknown: all that the file held is now in kept_ itself.
    stored_.emplace();
    if (adopted) {
        if (!kept_.empty()) save_history();
        return std::nullopt;
    }
    kept_ = messages;
    return messages;
}

// None while it is on its way.
std::optional<StoredMessages> History::read(Film const& film) {
    auto loaded = std::exchange(loaded_, std::nullopt);
    if (loaded && same(loaded->film, film)) return std::move(loaded->messages);
    if (loaded) logger.info("chat history: the load of a video no longer loaded is ignored");
    // One load at a time. If the running one is for another film, its answer is dropped above and
    // the right one starts after it.
    if (tasks_.running(load_task)) return std::nullopt;
    tasks_.start(
        load_task,
        [answer = store_->load(film->storage_key)](core::CancelToken const& token) mutable {
            return answer.receive(token);
        },
        [this, film](std::optional<std::optional<StoredMessages>> messages) {
            if (!messages || !*messages) logger.warn("chat history: its load ended without an answer");
            // An answer that is missing at either level becomes an empty conversation, so that the
            // waiting ends.
            loaded_ = Loaded{film, std::move(messages).value_or(std::nullopt).value_or(StoredMessages())};
        });
    return std::nullopt;
}

void History::read_stored() {
    if (stored_) return;
    if (shown_)
        stored_ = read(shown_);
    else
        stored_.emplace();
    if (stored_ && !kept_.empty()) save_history();
}

bool History::history_pending() const {
    if (same(shown_, followed_) || carried_to_ || (carrying_failed_ && !followed_)) return false;
    return !stored_ || loaded_ || tasks_.running(load_task);
}

void History::carry_to(Path film) {
    carrying_failed_ = false;
    carried_to_ = std::move(film);
}

void History::carrying_failed(Path const& film) {
    // A late failure of an earlier film must not end the carrying to a newer one.
    if (!carried_to_ || !path_parts::same(*carried_to_, film)) return;
    carried_to_.reset();
    carrying_failed_ = true;
}

void History::film_moved(Path to) {
    if (!same(shown_, followed_)) return; // what is shown belongs to another
    // stored_ is reset once the film opens at its new place, so its messages have to move into
    // kept_ before.
    if (stored_) kept_ = merged(*stored_, kept_);
    carry_to(std::move(to));
}

void History::follow_move(Path const& from, Path const& to) {
    if (store_) store_->follow_move(from, to);
}

void History::keep(StoredMessage message) {
    kept_.push_back(std::move(message));
    keep_newest(kept_);
}

void History::add(StoredMessages const& said) {
    std::ranges::for_each(said, [&](StoredMessage const& message) { keep(message); });
    save_history();
}

bool History::post_note_for_video(Path const& film, std::string note) {
    return add_for(film, note_now(std::move(note)));
}

bool History::add_for(Path const& film, StoredMessage message) {
    if (!store_) return true; // there is only this conversation
    if (is_at(film, shown_)) {
        keep(std::move(message));
        save_history();
        return true;
    }
    store_->add(film, std::move(message));
    // The next follow() or read_stored() starts a new load, after the message was handed to the
    // store.
    loaded_.reset(); // what is being read for a film that opens may lack it
    tasks_.drop(load_task);
    return false;
}

void History::save_history() {
    if (store_ && shown_ && stored_) store_->save(shown_->storage_key, merged(*stored_, kept_));
}

void History::clear() {
    kept_.clear();
    // Known to be empty, else the next save would merge the old messages in again.
    stored_.emplace();
    loaded_.reset();
    if (store_ && shown_) store_->clear(shown_->storage_key);
    // After a failed carrying no film is open, yet the old one is still shown. What is said from
    // here on belongs to none.
    if (std::exchange(carrying_failed_, false) && !followed_) shown_.reset();
}

void History::read_again() {
    kept_.clear();
    stored_.emplace();
    loaded_.reset();
    // With no film shown, follow() finds the open one to be new and loads its conversation.
    shown_.reset();
}

std::vector<history_store::WriteReport> History::drain_write_reports() {
    return store_ ? store_->drain_write_reports() : std::vector<history_store::WriteReport>();
}

void History::finish_by(std::chrono::steady_clock::time_point deadline) {
    if (!store_) return;
    // Each round starts a load or takes its answer, and the wait in between lets the load end.
    // Once stored_ is known, read_stored() has also saved kept_, so the writer is stopped only
    // after that.
    for (read_stored(); !stored_ && std::chrono::steady_clock::now() < deadline; read_stored())
        tasks_.finish_by(deadline);
    if (!stored_)
        logger.warn("chat history: the video's kept conversation was not read in time, the one shown is not "
                    "written");
    store_->stop_writer(deadline);
}

} // namespace AiSelkwin::session
