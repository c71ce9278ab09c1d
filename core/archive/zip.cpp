/*
 * Finds the directory at the end of a zip file, reads all of it, and then unpacks the wanted
 * entries in the order they were asked for. extract_zip makes two passes: take_entry first goes
 * over the whole directory, so an unsafe name or a wanted one that comes twice fails before
 * anything is written; only then does an EntryData for each wanted entry feed write_entry. Name,
 * sizes, method and checksum come from the directory; the local header serves only to find the
 * data.
 */
#include "core/archive/parts.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unicode/ucnv.h>
#include <zlib.h>

namespace aiselkwin_core::archive {

namespace {

constexpr std::uint32_t end_signature = 0x06054b50;
constexpr std::uint32_t entry_signature = 0x02014b50;
constexpr std::uint32_t local_signature = 0x04034b50;
constexpr std::size_t end_size = 22;
constexpr std::size_t entry_size = 46;
constexpr std::size_t local_size = 30;

struct ZipEntry {
    std::string name;
    bool encrypted = false;
    bool symbolic_link = false;
    std::uint16_t method = 0;
    std::uint32_t checksum = 0;
    std::uint64_t packed_size = 0;
    std::uint64_t size = 0;
    std::uint64_t data = 0; // where it begins
};

// The whole directory, which stands at the end of the archive; its own end is found by its signature, since a
// comment of any length may follow.
Result<std::vector<std::byte>> read_directory(Input const& archive) {
    // A comment has at most 65535 bytes, since its length is a 16-bit field, so the record must
    // begin within this tail.
    std::vector<std::byte> tail(std::min<std::uint64_t>(archive.size(), end_size + 65535));
    TRY(archive.read_exact_at(archive.size() - tail.size(), tail, "unexpected end of file"));
    for (auto at = tail.size(); at-- > 0;) {
        // The search runs backwards, so the last signature with room for a whole record behind it
        // wins. The room is tested first, since little_endian does not check its bounds.
        if (at + end_size > tail.size() || little_endian<std::uint32_t>(tail, at) != end_signature) continue;
        auto const size = little_endian<std::uint32_t>(tail, at + 12);
        auto const offset = little_endian<std::uint32_t>(tail, at + 16);
        // The right side is the record's own place in the file, before which the directory must
        // end. The sum is made in 64 bits, as two 32-bit values could wrap round; passing also
        // bounds the allocation below.
        if (offset + std::uint64_t{size} > archive.size() - tail.size() + at)
            return corrupt("the directory lies outside the archive");
        std::vector<std::byte> directory(size);
        TRY(archive.read_exact_at(offset, directory, "unexpected end of file"));
        return directory;
    }
    return corrupt("no directory found");
}

// Names are UTF-8 or, from old tools, in the character set of the first PCs.
std::string readable_name(std::span<std::byte const> bytes) {
    std::string name(reinterpret_cast<char const*>(bytes.data()), bytes.size());
    if (text::is_valid_utf8(name)) return name;
    std::string converted(name.size() * 3, '\0');
    UErrorCode error = U_ZERO_ERROR;
    auto const length =
        ucnv_convert("UTF-8", "ibm-437", converted.data(), static_cast<std::int32_t>(converted.size()),
                     name.data(), static_cast<std::int32_t>(name.size()), &error);
    if (U_FAILURE(error)) return text::with_replacements(name);
    converted.resize(static_cast<std::size_t>(length));
    return converted;
}

// Reads the entry at the front of the directory and steps over it.
Result<ZipEntry> take_entry(std::span<std::byte const>& directory, Input const& archive) {
    if (directory.size() < entry_size || little_endian<std::uint32_t>(directory, 0) != entry_signature)
        return corrupt("invalid directory entry");
    auto const u16 = [&](std::size_t at) { return little_endian<std::uint16_t>(directory, at); };
    auto const u32 = [&](std::size_t at) { return little_endian<std::uint32_t>(directory, at); };
    std::size_t const name_length = u16(28);
    std::size_t const length = entry_size + name_length + u16(30) + u16(32);
    if (directory.size() < length) return corrupt("invalid directory entry");
    constexpr int made_on_dos = 0; // its attributes know no links
    ZipEntry entry{
        .name = readable_name(directory.subspan(entry_size, name_length)),
        .encrypted = (u16(8) & 1) != 0,
        .symbolic_link = u16(4) >> 8 != made_on_dos && S_ISLNK(u32(38) >> 16),
        .method = u16(10),
        .checksum = u32(16),
        .packed_size = u32(20),
        .size = u32(24),
    };
    std::array<std::byte, local_size> local;
    TRY(archive.read_exact_at(u32(42), local, "unexpected end of file"));
    if (little_endian<std::uint32_t>(local, 0) != local_signature) return corrupt("invalid local header");
    // The local header has its own name and extra lengths, which may differ from the directory's:
    // at 100 with 10 and 28 the data begins at 100 + 30 + 10 + 28 = 168.
    entry.data = std::uint64_t{u32(42)} + local_size + little_endian<std::uint16_t>(local, 26) +
                 little_endian<std::uint16_t>(local, 28);
    // Comes last, because u16 and u32 read through this same reference.
    directory = directory.subspan(length);
    return entry;
}

// The bytes of one entry, unpacked and checked against their checksum at the end.
class EntryData {
public:
    EntryData(Input const& archive, ZipEntry const& entry)
        : archive_(archive), entry_(entry), next_(entry.data), left_(entry.packed_size) {
        inflateInit2(&stream_, -MAX_WBITS); // bare deflate data, without zlib's own header
    }
    ~EntryData() { inflateEnd(&stream_); }
    // zlib's state points back to the stream it was set up with, and a copy would release it
    // twice.
    EntryData(EntryData const&) = delete;
    EntryData& operator=(EntryData const&) = delete;

    Result<std::size_t> read(std::span<std::byte> into) {
        auto const count = entry_.method == deflated ? TRY(inflate_some(into)) : TRY(read_packed(into));
        checksum_ = crc32_z(checksum_, reinterpret_cast<Bytef const*>(into.data()), count);
        // The checksum is compared only when nothing more comes, so the caller must go on reading
        // until it gets 0. `into` must have room: with none, a stored entry would seem to end
        // early.
        if (count == 0 && checksum_ != entry_.checksum) return corrupt("invalid checksum");
        return count;
    }

    static constexpr std::uint16_t stored = 0, deflated = 8;

private:
    Result<std::size_t> read_packed(std::span<std::byte> into) {
        auto const part = into.first(std::min<std::uint64_t>(into.size(), left_));
        TRY(archive_.read_exact_at(next_, part, "unexpected end of file"));
        next_ += part.size();
        left_ -= part.size();
        return part.size();
    }

    Result<std::size_t> inflate_some(std::span<std::byte> into) {
        stream_.next_out = reinterpret_cast<Bytef*>(into.data());
        stream_.avail_out = static_cast<uInt>(into.size());
        // Goes round until at least one byte came out, since 0 would mean the end to the caller;
        // inflate may take input and give nothing yet. When the packed bytes run out too early,
        // inflate gets no input, answers Z_BUF_ERROR and the entry is refused.
        while (!ended_ && stream_.avail_out == into.size()) {
            if (stream_.avail_in == 0) {
                stream_.avail_in = static_cast<uInt>(TRY(read_packed(packed_)));
                stream_.next_in = reinterpret_cast<Bytef*>(packed_.data());
            }
            auto const result = inflate(&stream_, Z_NO_FLUSH);
            ended_ = result == Z_STREAM_END;
            if (result != Z_OK && !ended_) return corrupt("invalid deflate data");
        }
        return into.size() - stream_.avail_out;
    }

    Input const& archive_;
    ZipEntry const& entry_;
    std::uint64_t next_;
    std::uint64_t left_;
    uLong checksum_ = 0;
    z_stream stream_{};
    bool ended_ = false;
    // A member, since stream_.next_in points into it from one call to the next.
    std::array<std::byte, 8192> packed_;
};

} // namespace

Result<void> extract_zip(Input const& archive, std::vector<WantedEntry> const& entries, std::uint64_t cap,
                         CancelToken const& cancel) {
    auto wanted = TRY(normalised<ZipEntry>(entries));
    auto const directory = TRY(read_directory(archive));
    for (std::span<std::byte const> rest = directory; !rest.empty();) {
        auto entry = TRY(take_entry(rest, archive));
        auto const name = entry_path(entry.name);
        if (!name || entry.symbolic_link) return std::unexpected(UnsafeEntry{entry.name});
        // Comes after the name check, so that an unsafe folder refuses the archive as well.
        if (entry.name.ends_with('/')) continue; // a folder
        if (auto* const match = TRY(match_wanted(wanted, *name))) match->found = std::move(entry);
    }

    Budget budget{.cap = cap};
    for (auto const& [want, name, found] : wanted) {
        if (!found) return std::unexpected(MissingEntry{want->inner});
        if (found->encrypted) return corrupt("the entry is encrypted");
        // The declared size only allows an early refusal; the budget also goes to write_entry, for
        // the bytes that really come out.
        if (found->size > budget.remaining) return std::unexpected(TooLarge{cap});
        if (found->method != EntryData::stored && found->method != EntryData::deflated)
            return corrupt(fmt::format("unknown compression method {}", found->method));
        EntryData data(archive, *found);
        TRY(write_entry([&](std::span<std::byte> into) { return data.read(into); }, want->destination, budget,
                        cancel));
    }
    return {};
}

} // namespace aiselkwin_core::archive
