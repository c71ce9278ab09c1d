/*
 * Takes the API keys of four providers from an old config.json and puts them into the key store.
 * run_import picks the first file that can be read, open_keys turns its members into secrets, and
 * import_keys stores those whose provider has no key yet. A key that cannot be opened is logged
 * and listed, and the others go on. Trouble with the store ends the import with StoreFailed and
 * leaves the settings flag unset, so that a later call tries again and finds the keys stored so
 * far already present.
 */
#include "core/legacy/keys.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"
#include "core/secret_json.h"

#include <algorithm>
#include <cerrno>
#include <openssl/evp.h>

namespace aiselkwin_core::legacy_keys {

namespace {

constexpr log::Logger logger{"aiselkwin_core::legacy_keys"};

struct Row {
    std::string_view member;
    std::string_view provider;
};
// The outcome lists hold views of these provider ids, which stay valid because they point at
// string literals.
constexpr Row rows[] = {{"OpenAiApiKey", "openai"},
                        {"AnthropicApiKey", "anthropic"},
                        {"GeminiApiKey", "gemini"},
                        {"GrokApiKey", "grok"}};

struct Unreadable {
    std::string_view reason;
};

// The library's decoder forgives white space, missing bits and more; only text that it would write itself
// counts.
std::optional<std::vector<std::byte>> decode_base64(std::string_view text) {
    auto const* const input = reinterpret_cast<unsigned char const*>(text.data());
    // Four characters give three bytes; the extra one keeps the buffer from being empty when the
    // text is.
    std::vector<unsigned char> bytes(text.size() / 4 * 3 + 1);
    int const length = EVP_DecodeBlock(bytes.data(), input, static_cast<int>(text.size()));
    if (text.size() % 4 != 0 || length < 0) return std::nullopt;
    // The decoder counts padding as zero bytes: "TQ==" gives length 3, and taking off 2 leaves the
    // one real byte.
    auto const padding = std::min<std::size_t>(text.size() - text.find_last_not_of('=') - 1, 2);
    bytes.resize(text.empty() ? 0 : static_cast<std::size_t>(length) - padding);

    // One longer than the text, because the encoder also writes a closing zero, which pop_back
    // removes before the comparison. "TR==" decodes to the same byte as "TQ==" but is written
    // again as "TQ==", so it is refused.
    std::string again(text.size() + 1, '\0');
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(again.data()), bytes.data(),
                    static_cast<int>(bytes.size()));
    again.pop_back();
    if (again != text) return std::nullopt;
    auto const raw = std::as_bytes(std::span(bytes));
    return std::vector(raw.begin(), raw.end());
}

std::expected<SecretText, Unreadable> open_key(std::string_view value, Unprotect const& unprotect) {
    constexpr std::string_view protected_mark = "dpapi:";
    // A value without the mark is a key in plain text and is taken as it stands; only marked ones
    // go through base64 and unprotect.
    if (!value.starts_with(protected_mark)) return SecretText(value);
    auto const blob = decode_base64(text::trim(value.substr(protected_mark.size())));
    if (!blob) return std::unexpected(Unreadable{"its base64 is not what the .NET version writes"});
    auto key = unprotect(*blob);
    if (!key) return std::unexpected(Unreadable{"DPAPI does not decrypt it on this machine"});
    if (!text::is_valid_utf8(key->view()) || text::trim(key->view()).empty())
        return std::unexpected(Unreadable{"it does not hold a text key"});
    return *std::move(key);
}

struct OpenedKey {
    std::string_view provider;
    SecretText key;
};

// Goes by the rows and not by the file, so there is at most one key for each provider. If names
// differ only in case, the first member found counts.
std::vector<OpenedKey> open_keys(std::string_view old_file, Unprotect const& unprotect,
                                 std::vector<std::string_view>& unreadable) {
    auto const members = secret_json::members(text::without_byte_order_mark(old_file));
    std::vector<OpenedKey> keys;
    for (auto const& row : rows) {
        auto const member = std::ranges::find_if(members, [&](auto const& each) {
            return text::equal_ignoring_ascii_case(each.first, row.member);
        });
        // A member without a value, or with a blank one, means that no key was set: it is passed
        // over without a warning and is not listed as unreadable.
        if (member == members.end() || !member->second) continue;
        auto const value = text::trim(member->second->view());
        if (value.empty()) continue;
        if (auto key = open_key(value, unprotect)) {
            keys.push_back({.provider = row.provider, .key = *std::move(key)});
        } else {
            logger.warn("The API key of the .NET version for {} is not imported: {}.", row.provider,
                        key.error().reason);
            unreadable.push_back(row.provider);
        }
    }
    return keys;
}

} // namespace

KeyImportOutcome run_import(settings::Settings& settings, std::span<std::filesystem::path const> folders,
                            secrets::KeyStore const& store) {
    if (settings.legacy_keys_imported) return AlreadyImported{};
    for (auto const& folder : folders) {
        auto const path = folder / "config.json";
        auto const file = files::read_secret_file(path);
        if (!file) {
            // A missing file is the normal case and is not worth a warning. Either way the next
            // folder is tried.
            if (file.error().code != ENOENT)
                logger.warn("the .NET version's {} not readable ({}), its API keys not imported",
                            path_parts::display(path), file.error().text());
            continue;
        }
        // The first file that can be read decides, and later folders are not looked at. The flag
        // is set even if some keys were unreadable, since another try would not open them either.
        auto outcome = import_keys(file->view(), store, dpapi_unprotect);
        if (auto const* const failure = std::get_if<StoreFailed>(&outcome))
            logger.warn("API keys of the .NET version not imported yet ({}): tried again at the next start",
                        failure->reason);
        else
            settings.legacy_keys_imported = true;
        return outcome;
    }
    // Also reached when a file exists but cannot be read; the flag stays unset, so the next call
    // looks again.
    return NoOlderFile{};
}

// Gives nothing for any input, so under run_import each key with the "dpapi:" mark ends up as
// unreadable while plain ones are imported. import_keys takes the function as a parameter and
// works with another one too.
std::optional<SecretText> dpapi_unprotect(std::span<std::byte const>) {
    return std::nullopt; // only the Windows account that protected it can open it
}

KeyImportOutcome import_keys(std::string_view old_file, secrets::KeyStore const& store,
                             Unprotect const& unprotect) {
    Imported imported;
    // open_keys has filled the unreadable list before the first round of the loop. A return with
    // StoreFailed drops all the lists, but keys stored by then stay in the store.
    for (auto const& [provider, key] : open_keys(old_file, unprotect, imported.unreadable)) {
        auto const present = store.get_key(provider);
        if (!present) {
            logger.warn("The API key store is not readable for {}: {}", provider,
                        secrets::text_of(present.error()));
            return StoreFailed{"the key store cannot be read"};
        }
        // The test above asked whether the store could be read; this one asks whether it holds a
        // key for the provider.
        if (*present) {
            imported.already_present.push_back(provider);
            continue;
        }
        if (auto const stored = store.set_key(provider, key); !stored) {
            logger.warn("The API key of the .NET version for {} is not stored: {}", provider,
                        secrets::text_of(stored.error()));
            return StoreFailed{"the key store refused a key"};
        }
        imported.stored.push_back(provider);
    }
    logger.info("API keys of the .NET version: {} stored, {} already present", imported.stored.size(),
                imported.already_present.size());
    return imported;
}

} // namespace aiselkwin_core::legacy_keys
