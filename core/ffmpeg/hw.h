#pragma once

// Which hardware video encoders really work here. An ffmpeg lists them whether or not the machine has the
// card and the driver, so each is tried with one picture, and the answer is remembered for the executable
// until the program ends. Any thread may ask; only the probe itself takes time.

#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/locate.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::hw {

using HardwareEncoders = std::vector<std::string>; // in the order of the allow-list

struct ProbeRecord {
    std::vector<std::string> tried;
    std::vector<std::string> working;
};

// `encoders` is the list of that executable's catalogue. An estimate waits for the probe: what does not fit into the
// limit is left for the next call. While another thread probes the same executable, this returns at once with what is
// known.
HardwareEncoders probe_hardware_encoders(std::filesystem::path const& ffmpeg,
                                         std::vector<catalog::Entry> const& encoders,
                                         std::chrono::milliseconds limit = std::chrono::milliseconds(4800));
// What is known without trying anything; none when nothing is.
std::optional<HardwareEncoders> cached_encoders(std::filesystem::path const& ffmpeg,
                                                std::vector<catalog::Entry> const& encoders);
bool has_unprobed_hardware(std::filesystem::path const& ffmpeg, std::vector<catalog::Entry> const& encoders);

bool test_encode(std::filesystem::path const& ffmpeg, std::string_view encoder,
                 std::chrono::steady_clock::duration limit);

std::optional<ProbeRecord> cache_lookup(BinaryKey const& key);
void store_result(BinaryKey const& key, ProbeRecord record);
HardwareEncoders listed_encoders(std::vector<std::string> const& working,
                                 std::vector<catalog::Entry> const& encoders);

} // namespace aiselkwin_core::ffmpeg::hw
