/*
 * Finds the hardware video encoders that work by letting ffmpeg encode one black picture with
 * each, and remembers the outcome for each executable. A probe takes its turn for the executable,
 * reads the earlier record, tries what that record lacks until the deadline, and stores the
 * extended record before the turn ends. The records and the marks of running probes share one
 * mutex, which the helpers take themselves, so no caller may hold it already. Answers are put
 * together anew from the record and the given catalogue, in the order of the allow-list.
 */
#include "core/ffmpeg/hw.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/process.h"

#include <algorithm>
#include <mutex>

namespace aiselkwin_core::ffmpeg::hw {

namespace {

namespace fs = std::filesystem;
using path_parts::display;

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::hw"};

// A key stands in `records` at most once, as store_result replaces, and in `being_probed` only
// while a Turn for it lives.
struct Known {
    std::mutex mutex; // held for look-ups only, never while an encoder is tried
    std::vector<std::pair<BinaryKey, ProbeRecord>> records;
    std::vector<BinaryKey> being_probed;
};
Known& known() {
    static Known state;
    return state;
}

// Keeps others from probing the same executable; none when somebody already does.
class Turn {
public:
    // The look-up and the entry happen under one lock, so two threads cannot both get the turn.
    // The constructor is private, which make_unique could not call.
    static std::unique_ptr<Turn> take(BinaryKey const& key) {
        std::lock_guard const lock(known().mutex);
        if (std::ranges::find(known().being_probed, key) != known().being_probed.end()) return nullptr;
        known().being_probed.push_back(key);
        return std::unique_ptr<Turn>(new Turn(key));
    }
    ~Turn() {
        std::lock_guard const lock(known().mutex);
        std::erase(known().being_probed, key_);
    }
    // A copy would remove the mark a second time, and the first of the two to go would let another
    // probe in too early.
    Turn(Turn const&) = delete;
    Turn& operator=(Turn const&) = delete;

private:
    explicit Turn(BinaryKey key) : key_(std::move(key)) {}
    BinaryKey key_;
};

bool contains(std::vector<std::string> const& names, std::string_view name) {
    return std::ranges::find(names, name) != names.end();
}

// The allow-list leads and the catalogue only filters, which gives every answer the same order.
// That order also decides which encoder is tried first.
std::vector<std::string> candidates(std::vector<catalog::Entry> const& encoders) {
    std::vector<std::string> names;
    for (auto const& row : allow::encoders::all())
        if (row.hardware && row.kind == allow::encoders::EncoderKind::Video &&
            catalog::holds(encoders, row.name))
            names.emplace_back(row.name);
    return names;
}

// Without a record every candidate is untried. Those that failed count as tried too, so they are
// not started again.
std::vector<std::string> untried(std::optional<ProbeRecord> const& record,
                                 std::vector<catalog::Entry> const& encoders) {
    auto names = candidates(encoders);
    if (record) std::erase_if(names, [&](auto const& name) { return contains(record->tried, name); });
    return names;
}

} // namespace

HardwareEncoders probe_hardware_encoders(fs::path const& ffmpeg, std::vector<catalog::Entry> const& encoders,
                                         std::chrono::milliseconds limit) {
    auto const key = binary_key(ffmpeg);
    if (!key) {
        logger.warn("hardware encoders of {} not probed: the binary cannot be read", display(ffmpeg));
        return {};
    }
    // The turn comes before the look-up: a probe stores its record before it gives up its turn, so
    // whoever gets the turn next sees that record. Looked up first, the record could be outdated,
    // and storing it would overwrite the newer one.
    auto const turn = Turn::take(*key);
    auto const earlier = cache_lookup(*key);
    auto record = earlier.value_or(ProbeRecord());
    if (!turn) {
        logger.debug("hardware probe of {} already running: nothing started", display(ffmpeg));
        return listed_encoders(record.working, encoders);
    }
    auto const names = untried(earlier, encoders);
    if (names.empty() && earlier)
        logger.debug("hardware encoders of {} read from the cache", display(ffmpeg));
    using Clock = std::chrono::steady_clock;
    // One deadline for all encoders together; each gets what the ones before it have left.
    auto const deadline = Clock::now() + limit;
    for (auto const& name : names) {
        bool const works = test_encode(ffmpeg, name, deadline - Clock::now());
        // One that was cut short may work: the next call begins with it, and gives it all the time there is.
        if (!works && name != names.front() && Clock::now() >= deadline) {
            logger.debug("hardware probes of {} stopped at the total deadline", display(ffmpeg));
            break;
        }
        // The first name is recorded even when it used up the whole limit, so a call with untried
        // names always gets further. With 4800 ms, if the first takes 3000 and the second is cut
        // short after 1800, the second stays untried and starts the next call with 4800. If it
        // fails then as well, it counts as tried.
        record.tried.push_back(name);
        if (works) record.working.push_back(name);
    }
    auto answer = listed_encoders(record.working, encoders);
    // Stored even when there was nothing to try, so that cached_encoders can tell "probed, none
    // works" from "never probed".
    store_result(*key, std::move(record));
    return answer;
}

// An empty list means that a probe has found nothing that works; none means that there is no
// record, or that the binary cannot be read.
std::optional<HardwareEncoders> cached_encoders(fs::path const& ffmpeg,
                                                std::vector<catalog::Entry> const& encoders) {
    auto const key = binary_key(ffmpeg);
    auto const record = key ? cache_lookup(*key) : std::nullopt;
    return record ? std::optional(listed_encoders(record->working, encoders)) : std::nullopt;
}

// False for a binary that cannot be read, as a probe could not try anything there either.
bool has_unprobed_hardware(fs::path const& ffmpeg, std::vector<catalog::Entry> const& encoders) {
    auto const key = binary_key(ffmpeg);
    return key && !untried(cache_lookup(*key), encoders).empty();
}

// The picture comes from lavfi and goes to the null muxer, so neither an input file nor an output
// file is needed. Only a run that ended in time and with success counts.
bool test_encode(fs::path const& ffmpeg, std::string_view encoder,
                 std::chrono::steady_clock::duration limit) {
    auto const run = process::run_program(ffmpeg,
                                          {"-hide_banner", "-loglevel", "error", "-f", "lavfi", "-i",
                                           "color=black:s=256x256:d=0.1", "-frames:v", "1", "-c:v",
                                           std::string(encoder), "-f", "null", "-"},
                                          limit);
    if (!run)
        logger.debug("hardware probe of {} on {}: {}", encoder, display(ffmpeg),
                     process::text_of(run.error()));
    return run && run->success;
}

// Hands out a copy made under the lock, so a later store_result cannot change it under the
// caller's hands.
std::optional<ProbeRecord> cache_lookup(BinaryKey const& key) {
    std::lock_guard const lock(known().mutex);
    auto const found = std::ranges::find(known().records, key, &std::pair<BinaryKey, ProbeRecord>::first);
    return found == known().records.end() ? std::nullopt : std::optional(found->second);
}

void store_result(BinaryKey const& key, ProbeRecord record) {
    std::lock_guard const lock(known().mutex);
    std::erase_if(known().records, [&](auto const& stored) { return stored.first == key; });
    known().records.emplace_back(key, std::move(record));
}

// Starts from the candidates and not from `working`, which keeps the order of the allow-list and
// drops names that the given catalogue does not hold.
HardwareEncoders listed_encoders(std::vector<std::string> const& working,
                                 std::vector<catalog::Entry> const& encoders) {
    auto names = candidates(encoders);
    std::erase_if(names, [&](auto const& name) { return !contains(working, name); });
    return names;
}

} // namespace aiselkwin_core::ffmpeg::hw
