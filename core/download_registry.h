#pragma once

// Tasks that download to the same place take turns and all see the same progress, so that a file which is
// asked for twice is downloaded once.
//
//   auto const entry = destination_entry(absolute_path(folder, name));
//   auto const watching = subscribe(entry, show_fraction);
//   auto turn = entry->turn(token);
//   if (auto const* done = turn.outcome<Outcome>()) return *done;   // somebody else did it meanwhile
//   ... download, entry->publish(fraction) ...
//   turn.set_outcome(outcome);

#include "core/base/cancel.h"

#include <any>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

namespace aiselkwin_core::checked_download {

namespace fs = std::filesystem;

// Hears fractions that only grow, until a new attempt starts from zero again.
class ProgressSubscriber {
public:
    explicit ProgressSubscriber(std::function<void(double)> report) : report_(std::move(report)) {}
    void hear(double fraction);
    void start_over();

private:
    std::mutex mutex_; // held while reporting: reports to one subscriber never overlap
    std::function<void(double)> const report_;
    double highest_ = 0;
};

class DownloadEntry {
public:
    ~DownloadEntry();

    // The right to download, handed on in the order in which it was asked for.
    class Turn {
    public:
        explicit Turn(DownloadEntry& entry) : entry_(&entry) {}
        Turn(Turn&& other) noexcept : entry_(std::exchange(other.entry_, nullptr)) {}
        Turn& operator=(Turn&&) = delete;
        ~Turn();
        // What the latest download came to, null before there was one.
        template <class Outcome> [[nodiscard]] Outcome const* outcome() const {
            return std::any_cast<Outcome>(&entry_->outcome_);
        }
        template <class Outcome> void set_outcome(Outcome outcome) { entry_->outcome_ = std::move(outcome); }

    private:
        DownloadEntry* entry_;
    };
    [[nodiscard]] Turn turn(CancelToken const& token);

    void publish(double fraction);
    void reset_progress();

private:
    friend class Subscription;
    friend class Subscription subscribe(std::shared_ptr<DownloadEntry>, std::function<void(double)>);

    std::mutex turn_mutex_;
    std::condition_variable_any turn_changed_;
    std::deque<std::uint64_t> queue_; // whoever stands first has the turn
    std::uint64_t next_ticket_ = 0;
    std::any outcome_; // belongs to the holder of the turn

    std::mutex progress_mutex_;
    std::vector<std::shared_ptr<ProgressSubscriber>> subscribers_;
    double fraction_ = 0;
};

// Ends when it is destroyed.
class Subscription {
public:
    Subscription(Subscription&&) = default;
    Subscription& operator=(Subscription&&) = delete;
    ~Subscription();

private:
    friend Subscription subscribe(std::shared_ptr<DownloadEntry>, std::function<void(double)>);
    Subscription(std::shared_ptr<DownloadEntry> entry, std::shared_ptr<ProgressSubscriber> subscriber)
        : entry_(std::move(entry)), subscriber_(std::move(subscriber)) {}
    std::shared_ptr<DownloadEntry> entry_;
    std::shared_ptr<ProgressSubscriber> subscriber_;
};

// Hears at once how far a running download has come.
[[nodiscard]] Subscription subscribe(std::shared_ptr<DownloadEntry> entry,
                                     std::function<void(double)> report);

// The entry lives while somebody holds it.
[[nodiscard]] std::shared_ptr<DownloadEntry> destination_entry(fs::path const& destination);

// One name for one place: links in the folder's path are resolved.
fs::path absolute_path(fs::path const& folder, std::string_view file_name);

} // namespace aiselkwin_core::checked_download
