#include "core/chat/history_store/store.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/media/video_key.h"

#include <set>

namespace aiselkwin_core::chat::history_store {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::chat::history_store"};

std::optional<WriteReport> write(HistoryFiles& files, fs::path const& video,
                                 std::vector<StoredMessage> messages, std::set<fs::path>& failed) {
    auto const written = files.write_history(video, std::move(messages));
    if (written) {
        failed.erase(video);
        return std::nullopt;
    }
    auto const* const not_set_aside = std::get_if<NotSetAside>(&written.error());
    logger.warn("chat history not written: {}",
                (not_set_aside ? not_set_aside->error : std::get<files::IoError>(written.error())).text());
    if (!failed.insert(video).second) return std::nullopt;
    return not_set_aside ? WriteReport(NotSaved{video}) : WriteFailed{video};
}

std::optional<WriteReport> erase(HistoryFiles& files, fs::path const& video, std::set<fs::path>& failed) {
    auto const copies = files.clear_history(video);
    if (!copies) {
        logger.warn("chat history not cleared: {}", copies.error().text());
        return NotCleared{video};
    }
    failed.erase(video);
    if (*copies == 0) return std::nullopt;
    return CopiesKept{video, *copies};
}

} // namespace

HistoryStore::HistoryStore(fs::path folder, Wake wake)
    : files_(std::make_shared<HistoryFiles>(std::move(folder))) {
    auto [jobs, received_jobs] = channel<Job>();
    auto [reports, received_reports] = channel<WriteReport>(std::move(wake));
    auto writer = start_thread("slk-history", [files = files_, jobs = std::move(received_jobs),
                                               reports = std::move(reports)]() mutable {
        write_jobs(*files, std::move(jobs), reports);
    });
    if (!writer) {
        logger.warn("chat history disabled: its thread did not start ({})", writer.error().detail);
        return;
    }
    writer_ = *std::move(writer);
    jobs_ = std::move(jobs);
    reports_ = std::move(received_reports);
}

void HistoryStore::write_jobs(HistoryFiles& files, Receiver<Job> jobs, Sender<WriteReport> const& reports) {
    std::set<fs::path> failed;
    while (auto job = jobs.receive()) {
        auto report = job->messages ? write(files, job->video, *std::move(job->messages), failed)
                                    : erase(files, job->video, failed);
        if (report) reports.send(*std::move(report));
    }
}

std::optional<std::vector<StoredMessage>> HistoryStore::read_latest(fs::path const& video) const {
    auto const found = latest_.find(files_->file_of(video));
    if (found == latest_.end()) return std::nullopt;
    return fit_to_limits(found->second, video_key(video));
}

void HistoryStore::save(fs::path const& video, std::vector<StoredMessage> messages) {
    hand_over({video, std::move(messages)});
}

void HistoryStore::clear(fs::path const& video) {
    hand_over({video, std::nullopt});
}

void HistoryStore::hand_over(Job job) {
    if (!jobs_) return;
    latest_.insert_or_assign(files_->file_of(job.video), job.messages.value_or(std::vector<StoredMessage>()));
    jobs_.send(std::move(job));
}

std::vector<WriteReport> HistoryStore::drain_write_reports() {
    std::vector<WriteReport> reports;
    while (auto report = reports_.try_receive())
        reports.push_back(*std::move(report));
    return reports;
}

void HistoryStore::stop_writer(std::chrono::steady_clock::time_point deadline) {
    jobs_.close();
    if (!writer_.join_for(deadline - std::chrono::steady_clock::now()))
        logger.warn("chat history: the writer did not finish in time, left running");
}

} // namespace aiselkwin_core::chat::history_store
