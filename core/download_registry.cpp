/*
 * Gives threads that want the same destination one shared DownloadEntry, looked up by path in a
 * process-wide list of weak references. Its holders queue for the turn by ticket, and published
 * fractions are passed on to its subscribers. The list, the queue and the progress each have their
 * own lock.
 */
#include "core/download_registry.h"

#include "core/base/path_parts.h"

#include <algorithm>

namespace aiselkwin_core::checked_download {

namespace {

struct DownloadRegistry {
    std::mutex mutex;
    std::vector<std::pair<fs::path, std::weak_ptr<DownloadEntry>>> entries;
};

DownloadRegistry& registry() {
    static auto& only = *new DownloadRegistry; // threads may outlive main()
    return only;
}

} // namespace

void ProgressSubscriber::hear(double fraction) {
    std::lock_guard const lock(mutex_);
    // Drops late or repeated values: after 0.5, a 0.4 goes unreported. So does a first 0, since
    // highest_ begins there.
    if (fraction <= highest_) return;
    highest_ = fraction;
    report_(fraction);
}

void ProgressSubscriber::start_over() {
    std::lock_guard const lock(mutex_);
    highest_ = 0;
}

DownloadEntry::~DownloadEntry() {
    std::lock_guard const lock(registry().mutex);
    // The entry's use count is already zero here, so its own row counts as expired.
    std::erase_if(registry().entries, [](auto const& element) { return element.second.expired(); });
}

DownloadEntry::Turn DownloadEntry::turn(CancelToken const& token) {
    std::unique_lock lock(turn_mutex_);
    auto const ticket = next_ticket_++;
    queue_.push_back(ticket);
    // False means cancelled while another ticket was in front, so leaving the queue passes the
    // turn to nobody and needs no notification.
    if (!turn_changed_.wait(lock, token, [&] { return queue_.front() == ticket; })) {
        std::erase(queue_, ticket);
        throw Cancelled{};
    }
    return Turn(*this);
}

DownloadEntry::Turn::~Turn() {
    if (!entry_) return;
    std::lock_guard const lock(entry_->turn_mutex_);
    entry_->queue_.pop_front();
    // Each waiter checks for its own ticket, so waking just one might miss the next in line.
    entry_->turn_changed_.notify_all();
}

void DownloadEntry::publish(double fraction) {
    std::unique_lock lock(progress_mutex_);
    fraction_ = fraction;
    // Reports run on a copy, outside the lock, so that a callback can subscribe or unsubscribe
    // without a deadlock.
    auto const listening = subscribers_;
    lock.unlock();
    for (auto const& subscriber : listening)
        subscriber->hear(fraction);
}

void DownloadEntry::reset_progress() {
    std::unique_lock lock(progress_mutex_);
    fraction_ = 0;
    auto const listening = subscribers_;
    lock.unlock();
    for (auto const& subscriber : listening)
        subscriber->start_over();
}

Subscription subscribe(std::shared_ptr<DownloadEntry> entry, std::function<void(double)> report) {
    auto subscriber = std::make_shared<ProgressSubscriber>(std::move(report));
    std::unique_lock lock(entry->progress_mutex_);
    // Joining and reading under one lock misses no publication. Should 0.6 get through before the
    // 0.5 read here, hear() drops the 0.5.
    entry->subscribers_.push_back(subscriber);
    auto const fraction = entry->fraction_;
    lock.unlock();
    subscriber->hear(fraction);
    return {std::move(entry), std::move(subscriber)};
}

Subscription::~Subscription() {
    if (!entry_) return;
    std::lock_guard const lock(entry_->progress_mutex_);
    std::erase(entry_->subscribers_, subscriber_);
}

std::shared_ptr<DownloadEntry> destination_entry(fs::path const& destination) {
    std::shared_ptr<DownloadEntry> entry; // released after the lock: its end takes the lock, too
    std::lock_guard const lock(registry().mutex);
    for (auto const& [path, known] : registry().entries)
        if (path_parts::same(path, destination) && (entry = known.lock())) return entry;
    entry = std::make_shared<DownloadEntry>();
    registry().entries.emplace_back(destination, entry);
    return entry;
}

fs::path absolute_path(fs::path const& folder, std::string_view file_name) {
    std::error_code error;
    // Fails for a folder that does not exist yet; the path is then made absolute without resolving
    // links.
    auto resolved = fs::canonical(folder, error);
    if (error) resolved = fs::absolute(folder, error);
    return (error ? folder : resolved) / file_name;
}

} // namespace aiselkwin_core::checked_download
