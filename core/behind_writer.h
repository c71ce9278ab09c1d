#pragma once

// What the program keeps for the next run (settings, conversations, markers) reaches the disk behind the
// window's back: a thread of its own carries out what it is handed, in order. Until a value is on the disk,
// `latest` answers from memory. What could not be written is tried again after the next write that succeeds, every
// minute, and at the end: there may be room by then.
//
//   BehindWriter<std::string, Markers> writer("slk-markers", [](auto const& key, auto const& markers) {
//       return write_markers_file(folder, key, markers).has_value();
//   });
//   writer.write(key, markers);
//   writer.stop(deadline);      // the end of the program

#include "core/base/channel.h"
#include "core/base/log.h"
#include "core/base/thread.h"

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core {

template <class Key, class Value> class BehindWriter {
    using Newest = std::shared_ptr<Value const>; // its address tells one write from another

public:
    // On the writer's thread; false when the value did not reach the disk.
    using Save = std::function<bool(Key const&, Value const&)>;

    // What is not on the disk, and the way there. Shared with the thread, which may outlive the writer.
    class Kept {
    public:
        Kept(Save save, std::chrono::milliseconds between_attempts)
            : save_(std::move(save)), between_attempts_(between_attempts) {}

        [[nodiscard]] std::optional<Value> latest(Key const& key) const {
            std::lock_guard const lock(mutex_);
            auto const found = latest_.find(key);
            return found == latest_.end() ? std::nullopt : std::optional<Value>(*found->second);
        }
        // For work on the writer's thread: at once.
        void write_now(Key const& key, Value value) { save(key, remember(key, std::move(value))); }
        // The keys that `latest` has a value for.
        [[nodiscard]] std::set<Key> unwritten() const {
            std::lock_guard const lock(mutex_);
            std::set<Key> keys;
            for (auto const& [key, value] : latest_)
                keys.insert(key);
            return keys;
        }
        void forget(Key const& key) { // what is not written yet: it goes by another key now
            std::lock_guard const lock(mutex_);
            latest_.erase(key);
        }

    private:
        friend BehindWriter;
        Newest remember(Key const& key, Value value) {
            auto newest = std::make_shared<Value const>(std::move(value));
            std::lock_guard const lock(mutex_);
            latest_.insert_or_assign(key, newest);
            return newest;
        }
        void save(Key const& key, Newest const& value) {
            if (!save_(key, *value)) {
                refused_.insert_or_assign(key, value);
                return;
            }
            {
                std::lock_guard const lock(mutex_);
                if (is_newest(key, value)) latest_.erase(key);
            }
            save_refused();
        }
        void save_refused() {
            for (auto const& [key, value] : std::exchange(refused_, {}))
                if (!is_superseded(key, value)) save(key, value);
        }
        bool is_superseded(Key const& key, Newest const& value) const {
            std::lock_guard const lock(mutex_);
            return !is_newest(key, value);
        }
        bool is_newest(Key const& key, Newest const& value) const {
            auto const found = latest_.find(key);
            return found != latest_.end() && found->second == value;
        }

        Save save_;
        std::chrono::milliseconds between_attempts_;
        mutable std::mutex mutex_;
        std::map<Key, Newest> latest_;
        std::map<Key, Newest> refused_; // by the disk; only the writer's thread uses it
    };
    using Work = std::function<void(Kept&)>;

    // With a pause, only the newest values of a burst are written, once that long has passed without another.
    BehindWriter(std::string name, Save save, std::chrono::milliseconds pause = {},
                 std::chrono::milliseconds between_attempts = std::chrono::minutes(1))
        : name_(std::move(name)), kept_(std::make_shared<Kept>(std::move(save), between_attempts)) {
        auto [jobs, received] = channel<Job>();
        auto thread = start_thread(name_, [kept = kept_, jobs = std::move(received), pause]() mutable {
            carry_out(*kept, std::move(jobs), pause);
        });
        if (!thread) {
            logger.warn("{} not started ({}): what is set lasts for this run only", name_,
                        thread.error().detail);
            return;
        }
        thread_ = *std::move(thread);
        jobs_ = std::move(jobs);
    }

    // False when nobody will write it: the thread never started, or was stopped.
    bool write(Key key, Value value) {
        auto newest = kept_->remember(key, std::move(value));
        return jobs_.send(Write{std::move(key), std::move(newest)});
    }
    [[nodiscard]] std::optional<Value> latest(Key const& key) const { return kept_->latest(key); }

    // Other work with the same files, in its turn: what was written before is on the disk by then, but for what
    // could not be, which `latest` of its argument has.
    bool run(Work work) { return jobs_.send(std::move(work)); }

    // What was handed over is still carried out, as far as the time allows; nothing is afterwards.
    void stop(std::chrono::steady_clock::time_point deadline) {
        jobs_.close();
        if (!thread_.join_for(deadline - std::chrono::steady_clock::now()))
            logger.warn("{} did not finish in time, left running", name_);
    }

private:
    struct Write {
        Key key;
        Newest value;
    };
    using Job = std::variant<Write, Work>;

    // What was refused waits for no other write: there may be none before the program is killed.
    static std::optional<Job> next(Kept& kept, Receiver<Job>& jobs) {
        while (!kept.refused_.empty()) {
            auto job = jobs.receive_for(kept.between_attempts_);
            if (job) return *std::move(job);
            if (job.error() == Nothing::Closed) return std::nullopt;
            kept.save_refused();
        }
        return jobs.receive();
    }

    static void carry_out(Kept& kept, Receiver<Job> jobs, std::chrono::milliseconds pause) {
        bool const in_bursts = pause.count() > 0;
        while (auto job = next(kept, jobs)) {
            std::vector<Job> burst;
            burst.push_back(*std::move(job));
            while (in_bursts) {
                auto next = jobs.receive_for(pause);
                if (!next) break;
                burst.push_back(*std::move(next));
            }
            for (auto const& each : burst) {
                auto const* const write = std::get_if<Write>(&each);
                if (!write)
                    std::get<Work>(each)(kept);
                else if (!in_bursts || !kept.is_superseded(write->key, write->value))
                    kept.save(write->key, write->value);
            }
        }
        kept.save_refused();
    }

    static constexpr log::Logger logger{"aiselkwin_core::behind_writer"};

    std::string name_;
    std::shared_ptr<Kept> kept_;
    Sender<Job> jobs_;
    Thread thread_;
};

} // namespace aiselkwin_core
