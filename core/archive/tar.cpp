/*
 * Walks an unpacked tar file from front to back and writes the wanted entries as it meets them.
 * extract_tar asks TarReader for one entry after another; the reader checks the header, folds long
 * names and attributes into the entry they precede, and hands back the place of the data rather
 * than the data, so skipped entries cost no reading. Contents are then copied straight from that
 * place. The walk goes on to the end even when everything was found, since a forbidden or doubled
 * entry further on must still fail the whole call.
 */
#include "core/archive/parts.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"

namespace aiselkwin_core::archive {

namespace {

constexpr std::uint64_t block = 512;
constexpr std::uint64_t longest_extension = 1024 * 1024; // of a name or a set of attributes

using Header = std::array<std::byte, block>;

struct TarEntry {
    std::string name;
    char type = '0';
    std::uint64_t data = 0; // where it begins
    std::uint64_t size = 0;
};

std::string_view field(Header const& header, std::size_t at, std::size_t size) {
    std::string_view const text(reinterpret_cast<char const*>(header.data()) + at, size);
    return text.substr(0, text.find('\0'));
}

// Octal digits or, for what does not fit, a binary number behind a set high bit.
Result<std::uint64_t> number_field(Header const& header, std::size_t at, std::size_t size) {
    // In the binary form the last 8 bytes are taken, high byte first: a size field that ends in 01
    // 00 after zeros gives 256.
    if ((header[at] & std::byte{0x80}) != std::byte{0}) {
        std::uint64_t value = 0;
        for (std::size_t i = at + size - 8; i < at + size; ++i)
            value = value << 8 | std::to_integer<std::uint64_t>(header[i]);
        return value;
    }
    auto const digits = text::trim(field(header, at, size));
    // A blank field counts as 0; "0000644" read in base 8 is 420.
    auto const value = digits.empty() ? 0 : numbers::parse<std::uint64_t>(digits, 8);
    if (!value) return corrupt("invalid number in a tar header");
    return *value;
}

Result<void> check_sum(Header const& header) {
    constexpr std::size_t at = 148, size = 8; // counted as if it were blank
    std::uint64_t sum = size * ' ';
    for (std::size_t i = 0; i < block; ++i)
        if (i < at || i >= at + size) sum += std::to_integer<std::uint64_t>(header[i]);
    if (TRY(number_field(header, at, size)) != sum) return corrupt("invalid tar header checksum");
    return {};
}

// "27 path=a/long/name\n", again and again; the length counts the whole line.
Result<void> apply_attributes(std::string_view attributes, std::optional<std::string>& name,
                              std::optional<std::uint64_t>& size) {
    while (!attributes.empty()) {
        auto const space = attributes.find(' ');
        auto const length = numbers::parse<std::size_t>(attributes.substr(0, space));
        // For "12 path=a/b\n" the space is at 2 and the line is the 12 - 2 - 2 = 8 characters
        // after it, without the newline. A length below space + 2 would make that subtraction wrap
        // round, and one beyond the rest would step past the end.
        if (space == attributes.npos || !length || *length < space + 2 || *length > attributes.size())
            return corrupt("invalid tar attributes");
        auto const line = attributes.substr(space + 1, *length - space - 2);
        if (auto const pair = text::split_once(line, "=")) {
            if (pair->first == "path") name = pair->second;
            if (pair->first == "size") {
                size = numbers::parse<std::uint64_t>(pair->second);
                if (!size) return corrupt("invalid tar attributes");
            }
        }
        attributes.remove_prefix(*length);
    }
    return {};
}

class TarReader {
public:
    explicit TarReader(Input const& tar) : tar_(tar) {}

    // None at the end. Long names and attributes that stand before an entry are applied to it.
    Result<std::optional<TarEntry>> next() {
        std::optional<std::string> long_name;
        std::optional<std::uint64_t> long_size;
        for (;;) {
            if (position_ == tar_.size()) return std::nullopt;
            Header header;
            TRY(tar_.read_exact_at(position_, header, "unexpected end of the tar file"));
            // One block of zeros is taken as the end mark. It must be caught before check_sum,
            // which would refuse it: the sum is 256 and the field reads as 0.
            if (header == Header{}) return std::nullopt;
            TRY(check_sum(header));
            TarEntry entry{.name = std::string(field(header, 0, 100)),
                           .type = static_cast<char>(header[156]),
                           .data = position_ + block};
            entry.size = TRY(number_field(header, 124, 12));
            auto const prefix = field(header, 345, 155);
            bool const has_prefix = std::string_view(reinterpret_cast<char const*>(&header[257]), 6) ==
                                    std::string_view("ustar\0", 6);
            if (has_prefix && !prefix.empty()) entry.name = std::string(prefix) + "/" + entry.name;

            bool const extends_next = entry.type == 'L' || entry.type == 'K' || entry.type == 'x';
            // A size from the attributes replaces the header's for the entry itself, not for a
            // further extension in between, whose own header gives its length. It must be settled
            // before the bounds check and the step to the next header.
            if (!extends_next && long_size) entry.size = *long_size;
            if (entry.size > tar_.size() - entry.data) return corrupt("unexpected end of the tar file");
            // Data is padded to whole blocks: 700 bytes take (700 + 511) / 512 * 512 = 1024. The
            // minimum lets a file end without the last padding.
            position_ = std::min(tar_.size(), entry.data + (entry.size + block - 1) / block * block);
            if (!extends_next) {
                if (long_name) entry.name = *std::move(long_name);
                return entry;
            }
            if (entry.size > longest_extension) return corrupt("oversized tar attributes");
            std::string extension(entry.size, '\0');
            TRY(tar_.read_exact_at(entry.data, std::as_writable_bytes(std::span(extension)),
                                   "unexpected end of the tar file"));
            if (entry.type == 'L') {
                if (extension.ends_with('\0')) extension.pop_back();
                long_name = std::move(extension);
            } else if (entry.type == 'x') {
                TRY(apply_attributes(extension, long_name, long_size));
            }
        }
    }

private:
    Input const& tar_;
    // Where the next header begins; it never passes the end of the file, which the subtraction in
    // next relies on.
    std::uint64_t position_ = 0;
};

} // namespace

Result<void> extract_tar(fs::path const& tar, std::vector<WantedEntry> const& entries, std::uint64_t cap,
                         CancelToken const& cancel) {
    auto wanted = TRY(normalised<bool>(entries));
    auto const input = TRY(Input::open(tar));
    Budget budget{.cap = cap};
    TarReader reader(input);
    for (;;) {
        if (cancel.stop_requested()) return std::unexpected(WasCancelled{});
        auto const entry = TRY(reader.next());
        if (!entry) break;
        if (entry->type == 'g') continue; // attributes of all that follows: none that matter here
        bool const plain_file = entry->type == '0' || entry->type == '\0' || entry->type == '7';
        auto const name = entry_path(entry->name);
        // Folders are checked by name like files but not matched; links, devices and other types
        // are refused.
        if (!name || !text::is_valid_utf8(entry->name) || (!plain_file && entry->type != '5'))
            return std::unexpected(UnsafeEntry{text::with_replacements(entry->name)});
        auto* const match = plain_file ? TRY(match_wanted(wanted, *name)) : nullptr;
        if (!match) continue;
        match->found = true;
        if (entry->size > budget.remaining) return std::unexpected(TooLarge{cap});
        // `done` lives in the lambda and counts what was handed out. With a 65536-byte buffer, an
        // entry of 100000 bytes comes as 65536, 34464 and then 0, which ends it.
        auto const read =
            [&, done = std::uint64_t{0}](std::span<std::byte> into) mutable -> Result<std::size_t> {
            auto const part = into.first(std::min<std::uint64_t>(into.size(), entry->size - done));
            TRY(input.read_exact_at(entry->data + done, part, "unexpected end of the tar file"));
            done += part.size();
            return part.size();
        };
        TRY(write_entry(read, match->entry->destination, budget, cancel));
    }
    for (auto const& want : wanted)
        if (!want.found) return std::unexpected(MissingEntry{want.entry->inner});
    return {};
}

} // namespace aiselkwin_core::archive
