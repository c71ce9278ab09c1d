/*
 * Replaces absolute paths in printed text while keeping the messages around them. The text is
 * decoded to code points and walked from left to right; where a path may start, FoundPath scans
 * for its end and, if it is unquoted, gives back what looks like a message or a joining word.
 * mask_output() first strips the loaded folder from the paths inside it, so these are relative by
 * then and are no longer taken for absolute ones. Positions count characters of the decoded text,
 * not bytes.
 */
#include "core/jobs/retry/mask_paths.h"

#include "core/base/extensions.h"
#include "core/base/text.h"
#include "core/jobs/retry/failures.h"

#include <algorithm>
#include <array>
#include <cstddef>

namespace aiselkwin_core::jobs::retry {

namespace {

using Text = std::u32string;
using View = std::u32string_view;
constexpr std::size_t nowhere = View::npos;

// A path may begin after one of these.
constexpr View start_characters = U" \t\n\"'(=[";

Text decoded(std::string_view utf8) {
    Text result;
    // UTF-8 has at least one byte for each character, so the byte count is enough room.
    result.reserve(utf8.size());
    for (std::size_t at = 0; at < utf8.size();) {
        auto const character = text::character_at(utf8, at);
        result.push_back(character.value);
        at += character.length;
    }
    return result;
}

std::string encoded(View characters) {
    std::string result;
    for (auto const c : characters)
        text::append_character(result, c);
    return result;
}

bool is_blank(char32_t c) {
    return c == U' ' || c == U'\t';
}
bool is_separator(char32_t c) {
    return c == U'/' || c == U'\\';
}
bool is_ascii_letter(char32_t c) {
    // The range is checked before the cast: U+0141 would otherwise narrow to 0x41 and pass for
    // "A".
    return c < 128 && text::is_ascii_letter(static_cast<char>(c));
}

bool holds_visible(View characters, std::size_t at) {
    return at < characters.size() && !text::is_space(characters[at]);
}

bool path_starts_at(View characters, std::size_t position) {
    // Clamped because substr() throws for a position past the end.
    auto const rest = characters.substr(std::min(position, characters.size()));
    // Has to come before the single slash: in "// note" the second slash would count as the
    // visible character after the first. A lone "/" between blanks is no path either.
    if (rest.starts_with(U"//")) return holds_visible(rest, 2);
    if (rest.starts_with(U'/')) return holds_visible(rest, 1);
    if (rest.starts_with(U"\\\\")) return true;
    if (rest.size() > 2 && is_ascii_letter(rest[0]) && rest[1] == U':' && is_separator(rest[2])) return true;
    return rest.size() > 5 && text::ascii_lower(encoded(rest.substr(0, 5))) == "file:" &&
           is_separator(rest[5]) && holds_visible(rest, 6);
}

// Keeps the inner slash of a relative "a/b" from starting a path.
bool is_start(View characters, std::size_t position) {
    return position == 0 || start_characters.contains(characters[position - 1]);
}

// The message stands there and ends as a message does.
bool message_at(View characters, std::size_t position, std::size_t end, std::string_view message) {
    auto const rest = characters.substr(position, end - position);
    auto const same = [](char a, char32_t b) { return static_cast<char32_t>(a) == b; }; // they are ASCII
    if (rest.size() < message.size() || !std::equal(message.begin(), message.end(), rest.begin(), same))
        return false;
    // Punctuation counts as an end only before a space or the end of the range. In a name like "No
    // such file.txt" the "." is followed by "t", so this is no message.
    auto const after = rest.substr(message.size());
    return after.empty() ||
           (View(U"!),.:;]").contains(after[0]) && (after.size() == 1 || text::is_space(after[1])));
}

bool known_message_at(View characters, std::size_t position, std::size_t end) {
    auto const stands_there = [&](std::string_view message) {
        return message_at(characters, position, end, message);
    };
    return std::ranges::any_of(known_failures(), stands_there, &KnownFailure::message) ||
           std::ranges::any_of(system_messages(), stands_there);
}

// The slash of "Input/output error" separates no folders.
bool is_slash_of_a_word(View characters, std::size_t slash) {
    for (View const phrase : {View(U"Input/output error"), View(U"I/O error")}) {
        // The place of the slash within the phrase, 5 or 1, leads back to where the phrase would
        // begin. The comparison with it keeps the subtraction from wrapping below zero.
        auto const before = phrase.find(U'/');
        if (slash >= before && characters.substr(slash - before).starts_with(phrase)) return true;
    }
    return false;
}

bool has_media_extension(View name) {
    return media::extensions::lookup_row(encoded(name)) != nullptr;
}

// A "." with a letter or a digit somewhere after it.
bool may_hold_extension(View name) {
    auto const dot = name.find(U'.');
    return dot != nowhere && std::ranges::any_of(name.substr(dot), [](char32_t c) {
               return text::is_letter(c) || text::is_number(c);
           });
}

// One path in the text, and where it ends.
class FoundPath {
public:
    // `least` is where a path that is known to stand there ends.
    FoundPath(View characters, std::size_t start, std::size_t least)
        : all_(characters), start_(start), least_(least) {
        // An opening quote stands just before the path. At the start of the text a blank takes its
        // place, which means unquoted.
        auto const before = start > 0 ? all_[start - 1] : U' ';
        if (before == U'"' || before == U'\'') quote_ = before;
        scan();
        // Inside quotes the closing quote marks the end, so nothing has to be guessed. If it never
        // comes, the path runs to the end of the line or to another path.
        if (!quote_) shorten();
        // Guessing may have cut into a path that is known to stand here.
        end_ = std::max(end_, least_);
    }
    [[nodiscard]] std::size_t end() const { return end_; }

private:
    void scan() {
        for (end_ = start_; end_ < all_.size() && all_[end_] != U'\n'; ++end_) {
            auto const c = all_[end_];
            // Inside a known path nothing but a line break stops the scan, though its separators
            // are still noted for name().
            if (end_ >= least_) {
                if (quote_ && c == quote_ && closes_quote(end_ + 1)) return;
                // The path's own first character would pass the test, hence the check against the
                // start.
                if (end_ > start_ && begins_another_path()) {
                    before_another_ = true;
                    if (is_blank(all_[end_ - 1])) --end_;
                    return;
                }
                // The distance of two skips the colon of a drive, as in "C:\a". A later colon
                // replaces an earlier one.
                if (!quote_ && c == U':' && end_ >= start_ + 2 && ends_word(end_ + 1)) colon_ = end_;
            }
            if (is_separator(c) && !is_slash_of_a_word(all_, end_)) {
                // Another separator shows that the colon before it belonged to a folder's name, as
                // in "/a: b/c.mp4".
                separator_ = end_;
                colon_ = nowhere;
            }
        }
    }

    [[nodiscard]] bool closes_quote(std::size_t next) const {
        // An apostrophe within a name does not close the quote: in 'it's.mp4' the second one is
        // followed by "s".
        return next >= all_.size() || View(U" \t\n),:]").contains(all_[next]);
    }
    [[nodiscard]] bool ends_word(std::size_t next) const {
        return next >= all_.size() || View(U" \t\n").contains(all_[next]);
    }
    [[nodiscard]] bool begins_another_path() const {
        if (!is_start(all_, end_) || !path_starts_at(all_, end_)) return false;
        // Without a blank before it, a new path is accepted only after a possible ending colon;
        // otherwise a bracket or quote inside a name could split one path in two.
        return is_blank(all_[end_ - 1]) || colon_ != nowhere;
    }

    [[nodiscard]] View name() const { return all_.substr(separator_ + 1, end_ - separator_ - 1); }

    // Tries the surest sign first: a known message, then a colon, then the end of an address, then
    // a joining word. For "/a/b.mp4: No such file or directory" the message is found, then the
    // blank and the colon before it are given back, which leaves "/a/b.mp4".
    void shorten() {
        // The brackets or quotes that open the next path belong to that one.
        if (before_another_) drop_last_while([](char32_t c) { return start_characters.contains(c); });
        drop_last_while([](char32_t c) { return text::is_space(c); });
        if (auto const message = last_message(); message != nowhere) {
            end_ = message;
            drop_last_while([](char32_t c) { return is_blank(c) || c == U'('; });
            if (end_ > start_ && all_[end_ - 1] == U':') --end_;
        } else if (colon_ != nowhere) {
            end_at_colon();
        } else if (auto const blank = blank_after_address(); blank != nowhere) {
            end_ = blank;
        } else if (before_another_) {
            drop_joining_words();
        }
        drop_last_while([](char32_t c) { return View(U"\"'),.]").contains(c); });
    }

    template <class Test> void drop_last_while(Test const& test) {
        // Leaves at least one character, so that the end stays past the start and mask_paths()
        // moves on.
        while (end_ > start_ + 1 && test(all_[end_ - 1]))
            --end_;
    }

    // The last message after the folders: an earlier one may belong to the file's name.
    [[nodiscard]] std::size_t last_message() const {
        // Starts past the last separator, so a folder's name is not taken for a message.
        for (auto at = end_; at > separator_ + 1; --at) {
            auto const before = all_[at - 1];
            if ((is_blank(before) || before == U'(') && known_message_at(all_, at, end_)) return at;
        }
        return nowhere;
    }

    void end_at_colon() {
        // A colon with text after it ends the path only if a media file's name stands before it
        // and no extension may follow. "/v/a.mp4: odd thing" ends at the colon, but "/v/Part 1:
        // intro.mp4" is hidden whole, and so is "/v/notes: odd thing".
        bool const is_last = colon_ + 1 >= end_;
        if (is_last || (!may_hold_extension(all_.substr(colon_, end_ - colon_)) &&
                        has_media_extension(all_.substr(separator_ + 1, colon_ - separator_ - 1))))
            end_ = std::min(end_, colon_);
    }

    // "http://host/a b": the address ends with its word, unless it is a file's name after all.
    [[nodiscard]] std::size_t blank_after_address() const {
        // Goes back to the start of the word that holds the last separator, because "://" stands
        // before that separator, outside name().
        auto word = separator_;
        while (word > start_ && !is_blank(all_[word - 1]))
            --word;
        auto const blank = name().find_first_of(U" \t");
        auto const word_end = blank == nowhere ? end_ : separator_ + 1 + blank;
        if (blank == nowhere || !all_.substr(word, word_end - word).contains(U"://") ||
            has_media_extension(name().substr(blank + 1)))
            return nowhere;
        return word_end;
    }

    // "/a.mp4 to /b.mp4"
    void drop_joining_words() {
        constexpr std::array<View, 10> words{U"&",   U"or",  U"to",   U"->",   U"=>",
                                             U"and", U"for", U"from", U"into", U"with"};
        // Repeats for several such words in a row. In "/a.mp4 to /b.mp4" the scan stopped after
        // "to"; dropping it leaves "/a.mp4", and the word stays readable between the two masks.
        for (;;) {
            auto const blank = name().find_last_of(U" \t");
            if (blank == nowhere || std::ranges::find(words, name().substr(blank + 1)) == words.end()) return;
            end_ = separator_ + 1 + blank;
        }
    }

    View all_;
    std::size_t start_;
    std::size_t least_;
    std::size_t end_ = 0;
    // Must be declared after start_, which initialises it.
    std::size_t separator_ = start_; // the last one
    std::size_t colon_ = nowhere;    // one that may end the path
    char32_t quote_ = 0;
    bool before_another_ = false; // where the scan stopped
};

// The longest match wins: with both "/v/a" and "/v/a b.mp4" known, the second must not be cut at
// its blank. Without a match the result is the start, which demands nothing of FoundPath.
std::size_t end_of_known(View characters, std::size_t start, std::vector<Text> const& known) {
    std::size_t end = start;
    for (auto const& path : known)
        if (characters.substr(start).starts_with(path)) end = std::max(end, start + path.size());
    return end;
}

} // namespace

bool is_absolute_path(std::string_view text) {
    return path_starts_at(decoded(text), 0);
}

std::string mask_paths(std::string_view text, std::optional<std::string> const& folder,
                       std::vector<std::string> const& known) {
    auto const characters = decoded(text);
    std::vector<Text> known_paths;
    for (auto const& path : known)
        known_paths.push_back(decoded(path));
    std::string result;
    for (std::size_t at = 0; at < characters.size();) {
        if (!is_start(characters, at) || !path_starts_at(characters, at)) {
            text::append_character(result, characters[at++]);
            continue;
        }
        auto const end = FoundPath(characters, at, end_of_known(characters, at, known_paths)).end();
        auto const path = encoded(View(characters).substr(at, end - at));
        // The folder itself passes unmasked so that mask_output() can turn it into "." afterwards.
        // An empty optional equals no path.
        result += path == folder ? path : "<path>";
        at = end;
    }
    return result;
}

std::string mask_output(std::string output, std::optional<std::string> const& folder,
                        std::vector<std::string> const& known) {
    auto own = folder.value_or("");
    // "/v/" becomes "/v". A folder of separators alone becomes empty, since npos + 1 is 0, and
    // then everything absolute is masked.
    own.erase(own.find_last_not_of("/\\") + 1);
    if (own.empty()) return mask_paths(output, {}, known);

    // Either kind of slash may be printed, whichever the folder was given with.
    auto const slashed = text::replace_all(own, "\\", "/");
    std::vector<std::string> prefixes;
    for (auto const& form : {own, slashed})
        for (char const separator : {'/', '\\'})
            for (std::string const scheme : {"file:", ""})
                prefixes.push_back(scheme + form + separator);
    // For "C:\v" this adds "file:/C:/v/". A folder that begins with a slash already has that form
    // from the loop above.
    if (!slashed.starts_with('/')) prefixes.push_back("file:/" + slashed + "/");
    // Longest first: removing "/v/" from "file:/v/a.mp4" before "file:/v/" would leave
    // "file:a.mp4".
    std::ranges::stable_sort(prefixes, std::greater(), &std::string::size);
    for (auto const& prefix : prefixes)
        output = text::replace_all(output, prefix, "");
    // With the folder "/v", the text "/v: Permission denied" ends up as ".: Permission denied".
    return text::replace_all(mask_paths(output, own, known), own, ".");
}

} // namespace aiselkwin_core::jobs::retry
