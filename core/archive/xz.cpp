/*
 * Checks the structure of an xz file without unpacking it, and unpacks such a file to disk piece
 * by piece. The check works from the back: the footer gives the length of the index, the index
 * gives the packed size of each block it names, and those sizes lead from one block header to the
 * next, where the dictionary size is declared. Decoding starts again at the first byte and leaves
 * the format and its checksums to liblzma. The two share only the dictionary limit, and the caller
 * has to make the calls in that order.
 */
#include "core/archive/parts.h"
#include "core/base/result.h"

#include <lzma.h>

namespace aiselkwin_core::archive {

namespace {

constexpr std::uint64_t largest_dictionary = 512 * 1024 * 1024;
constexpr std::uint64_t frame = 12; // the stream's header, and its footer
constexpr std::uint64_t lzma2 = 0x21;

std::unexpected<ArchiveError> broken(std::string const& detail) {
    return corrupt("xz: " + detail);
}

// Allocates `size` bytes before reading, so callers bound it first: a block header is at most 1024
// bytes, an index no longer than the file.
Result<std::vector<std::byte>> read_part(Input const& archive, std::uint64_t offset, std::uint64_t size) {
    std::vector<std::byte> part(size);
    TRY(archive.read_exact_at(offset, part, "xz: truncated"));
    return part;
}

// Takes bytes and variable-length integers off the front of a part of the container.
class Fields {
public:
    explicit Fields(std::span<std::byte const> bytes) : left_(bytes) {}

    Result<std::uint8_t> byte() {
        if (left_.empty()) return broken("truncated header");
        auto const value = std::to_integer<std::uint8_t>(left_.front());
        left_ = left_.subspan(1);
        return value;
    }
    // Seven bits a byte, lowest first, the high bit meaning that more follow: 0x80 0x02 gives 2 <<
    // 7 = 256. At most nine bytes are taken, which fills 63 bits.
    Result<std::uint64_t> number() {
        std::uint64_t value = 0;
        for (unsigned shift = 0; shift < 63; shift += 7) {
            auto const next = TRY(byte());
            value |= std::uint64_t{next & 0x7FU} << shift;
            if ((next & 0x80) == 0) return value;
        }
        return broken("integer too long");
    }
    Result<std::span<std::byte const>> bytes(std::uint64_t count) {
        if (count > left_.size()) return broken("truncated header");
        auto const taken = left_.first(count);
        left_ = left_.subspan(count);
        return taken;
    }

private:
    std::span<std::byte const> left_;
};

Result<void> check_dictionary(std::span<std::byte const> properties) {
    if (properties.size() != 1) return broken("LZMA2 properties");
    auto const bits = std::to_integer<unsigned>(properties[0]);
    if (bits > 40) return broken("LZMA2 dictionary size");
    // The low bit picks 2 or 3 and the rest sets the shift: 22 gives 2 << 22, or 8 MiB. 34 gives
    // exactly the limit of 512 MiB, 35 gives 768 MiB and is refused.
    std::uint64_t const size = bits == 40 ? UINT32_MAX : std::uint64_t{2 | (bits & 1)} << (bits / 2 + 11);
    if (size > largest_dictionary)
        return std::unexpected(DictionaryTooLarge{.declared = size, .limit = largest_dictionary});
    return {};
}

Result<void> read_xz_block_header(Input const& archive, std::uint64_t offset, std::uint64_t index_start) {
    auto const first = TRY(read_part(archive, offset, 1));
    // The first byte counts in fours, itself included: 2 means (2 + 1) * 4 = 12 bytes. A zero
    // there is what begins the index, so it is no block.
    auto const size = (std::to_integer<std::uint64_t>(first[0]) + 1) * 4;
    if (size == 4) return broken("empty block header");
    if (offset + size > index_start) return broken("block header out of the stream");
    auto const header = TRY(read_part(archive, offset, size));
    // Without its size and its checksum.
    Fields fields(std::span<std::byte const>(header).subspan(1, size - 5));
    auto const flags = TRY(fields.byte());
    if ((flags & 0x40) != 0) TRY(fields.number()); // the packed size
    if ((flags & 0x80) != 0) TRY(fields.number()); // the unpacked size
    // The low two bits hold the number of filters less one, hence the <=. Filters other than LZMA2
    // are only stepped over.
    for (int filter = 0; filter <= (flags & 3); ++filter) {
        auto const id = TRY(fields.number());
        auto const length = TRY(fields.number());
        auto const properties = TRY(fields.bytes(length));
        if (id == lzma2) TRY(check_dictionary(properties));
    }
    return {};
}

std::string text_of_result(lzma_ret result) {
    switch (result) {
    case LZMA_FORMAT_ERROR:
        return "not an xz stream";
    case LZMA_OPTIONS_ERROR:
        return "unsupported xz options";
    case LZMA_MEMLIMIT_ERROR:
    case LZMA_MEM_ERROR:
        return "the xz stream needs too much memory";
    case LZMA_BUF_ERROR:
        return "unexpected end of the xz stream";
    default:
        return "corrupt xz stream";
    }
}

} // namespace

Result<void> check_xz_container(Input const& archive) {
    // Keeps the subtractions below from wrapping round: header and footer both fit.
    if (archive.size() < 2 * frame) return broken("too short");
    auto const footer_start = archive.size() - frame;
    auto const footer = TRY(read_part(archive, footer_start, frame));
    if (footer[10] != std::byte{'Y'} || footer[11] != std::byte{'Z'}) return broken("no stream footer");
    auto const index_size = (std::uint64_t{little_endian<std::uint32_t>(footer, 4)} + 1) * 4;
    if (index_size > footer_start - frame) return broken("index out of the stream");
    auto const index_start = footer_start - index_size;

    auto const index = TRY(read_part(archive, index_start, index_size));
    Fields fields(index);
    if (TRY(fields.byte()) != 0) return broken("no index indicator");
    auto const records = TRY(fields.number());
    // A record takes two integers of at least one byte each, so an index of 8 bytes cannot hold
    // more than 4.
    if (records > index_size / 2) return broken("index record count");
    auto offset = frame;
    for (std::uint64_t i = 0; i < records; ++i) {
        auto const packed = TRY(fields.number());
        TRY(fields.number()); // the unpacked size
        TRY(read_xz_block_header(archive, offset, index_start));
        // `offset` never exceeds `index_start` here, so this cannot wrap, and it bounds `packed`
        // before the rounding up to four: 101 becomes 104.
        if (packed > index_start - offset) return broken("block out of the stream");
        offset += (packed + 3) / 4 * 4;
        if (offset > index_start) return broken("block out of the stream");
    }
    return {};
}

Result<void> decode_xz(Input const& archive, fs::path const& destination, std::uint64_t cap,
                       CancelToken const& cancel) {
    auto output = TRY(Output::create(destination));
    lzma_stream stream = LZMA_STREAM_INIT;
    // Frees the decoder's memory on every way out; the stream struct itself lives on the stack.
    std::unique_ptr<lzma_stream, decltype(&lzma_end)> const end(&stream, lzma_end);
    // The index may name fewer blocks than there are, so the decoder keeps to the same limit by itself.
    constexpr std::uint64_t beside_the_dictionary = 1024 * 1024;
    if (auto const result = lzma_stream_decoder(&stream, largest_dictionary + beside_the_dictionary, 0);
        result != LZMA_OK)
        return corrupt(text_of_result(result));

    Budget budget{.cap = cap};
    auto const packed = std::make_unique<Piece>();
    auto const unpacked = std::make_unique<Piece>();
    std::uint64_t offset = 0;
    for (auto result = LZMA_OK; result != LZMA_STREAM_END;) {
        if (stream.avail_in == 0) {
            stream.avail_in = TRY(archive.read_at(offset, *packed));
            stream.next_in = reinterpret_cast<std::uint8_t const*>(packed->data());
            offset += stream.avail_in;
        }
        stream.next_out = reinterpret_cast<std::uint8_t*>(unpacked->data());
        stream.avail_out = piece_size;
        // LZMA_FINISH tells the decoder that no input is left. On a file cut short it then makes
        // no progress and answers LZMA_BUF_ERROR, which ends the loop.
        result = lzma_code(&stream, stream.avail_in == 0 ? LZMA_FINISH : LZMA_RUN);
        if (result != LZMA_OK && result != LZMA_STREAM_END) return corrupt(text_of_result(result));
        TRY(output.write(std::span(*unpacked).first(piece_size - stream.avail_out), budget, cancel));
    }
    return {};
}

} // namespace aiselkwin_core::archive
