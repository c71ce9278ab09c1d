// Looks for a command that the gate approves and ffmpeg reads otherwise, or that reaches a file outside the
// video's folder. The first line of an input names the output, every further line is one argument.
//
//   cmake --preset fuzz && cmake --build --preset fuzz --target gate_fuzz
//   build/fuzz/gate_fuzz -max_total_time=600 -max_len=2000

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/filters.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate/unseen.h"
#include "core/ffmpeg/graph.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/ffmpeg/run/job.h"
#include "core/ffmpeg/run/loudness.h"
#include "tests/support/ffmpeg_reading.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <fmt/format.h>
#include <fstream>
#include <random>
#include <set>

using namespace aiselkwin_core;
namespace fs = std::filesystem;
namespace allow = ffmpeg::allow;
using ffmpeg::gate::PreparedCommand;

namespace {

// Each seed has the form of an input: the output's name, then one argument per line. Together they
// touch plain options, numbered outputs, graphs with labels, files named inside filters, a
// generated input, loudness, and paths that lead out of the folder.
constexpr std::string_view seeds[] = {
    "out.mp4\n-ss\n1\n-i\nfilm.mp4\n-t\n5\n-c:v\nlibx264\n-crf\n23\n-an",
    "part_%03d.mkv\n-c\ncopy\n-f\nsegment\n-segment_time\n10",
    "frame_%04d.png\n-vf\nfps=1,scale=w=640:h=-2",
    "out.mp4\n-i\nlogo.png\n-filter_complex\n[0:v][1:v]overlay=x=10:y=10:enable='between(t,1,5)'[v]\n-map\n["
    "v]",
    "out.mkv\n-vf\nsubtitles=clip.srt:force_style='FontSize=30'\n-c:a\ncopy",
    "out.mp4\n-vf\ndrawtext=text='a\\:b, c':fontfile=font.ttf,ass=titles.ass",
    "out.mp4\n-loop\n1\n-t\n3\n-i\nlogo.png\n-f\nlavfi\n-i\ncolor=c=black:s=64x64:d=5\n-shortest",
    "out.m4a\n-af\nloudnorm=I=-16:enable='between(t,1,5)'",
    "file:link/out.mp4\n-i\nfile:///etc/a.mp4",
    "still.png\n-itsoffset\n-0.5\n-i\nfilm.mp4\n-map\n0:v\n-map\n1:a",
};

// Aborting is how a finding reaches libFuzzer, which then saves the input. As this never returns,
// callers may use what they have just tested without another branch.
[[noreturn]] void fail(std::string_view why, std::string_view what) {
    fmt::print(stderr, "{}: {}\n", why, what);
    std::abort();
}

// The surroundings that every input shares: a folder with a few files, the catalogue of the
// installed ffmpeg, and what has been counted and compared so far. Since known_to_ffmpeg lives on
// from input to input, whether a command's options are compared depends on those before it.
class World {
public:
    World() {
        std::string pattern = (fs::temp_directory_path() / "gate_fuzz.XXXXXX").native();
        // mkdtemp() replaces the X's in the string's own buffer, hence the mutable copy. The
        // folder below it has quotes, brackets, separators, a backslash and a blank in its name,
        // so each path that enters a filter graph puts the escaping to the test.
        folder = fs::path(mkdtemp(pattern.data())) / "it's [a],b;c:d\\e %20";
        fs::create_directories(folder);
        for (auto const* const name : {"film.mp4", "logo.png", "font.ttf", "titles.ass", "Talk: part 1.mp4"})
            std::ofstream(folder / name) << "x";
        std::ofstream(folder / "clip.srt") << "1\n00:00:00,000 --> 00:00:02,000\nHello\n";
        // "link/out.mp4" looks like a file in the folder but resolves to one in /etc, which
        // check_file() must notice.
        fs::create_symlink("/etc", folder / "link");
    }
    ~World() {
        fmt::print(stderr, "{} commands approved, the reading of {} options compared with ffmpeg's\n",
                   approved, known_to_ffmpeg.size());
        // The parent is what mkdtemp() made. remove_all() deletes the symbolic link itself and
        // doesn't follow it into /etc.
        fs::remove_all(folder.parent_path());
    }

    fs::path folder;
    ffmpeg::catalog::Catalog catalogue = ffmpeg::catalog::build_catalog("ffmpeg");
    std::size_t approved = 0;
    std::set<std::string> known_to_ffmpeg; // options whose reading was compared
};

// Built at the first call and destroyed when the program exits normally. abort() skips the
// destructor, so after a finding the folder stays.
World& world() {
    static World world;
    return world;
}

void check_file(std::string const& path) {
    // A relative path would depend on the folder that ffmpeg is started in, and a NUL would cut
    // the path short on its way to the system.
    bool const is_plain = path.starts_with('/') && !path.contains('\0');
    std::error_code error;
    // Links are resolved on both sides. For the path that works even if its last part doesn't
    // exist yet, as with an output; the folder needs it because the temporary directory may itself
    // lie behind a link.
    if (!is_plain || !path_parts::is_inside(fs::weakly_canonical(path, error), fs::canonical(world().folder)))
        fail("a file outside the folder", path);
}

// Compares two readings of one graph, the program's own and one made the way ffmpeg does it,
// filter by filter. The rules are then applied to ffmpeg's reading, because that is the one that
// takes effect.
void check_graph(std::string const& text) {
    auto const understood = ffmpeg::graph::parse_filtergraph(text);
    auto const reading = aiselkwin_tests::read_graph_as_ffmpeg(text);
    for (std::size_t at = 0; at < reading.filters.size(); ++at) {
        auto const& filter = reading.filters[at];
        auto const generators = allow::filters::generators();
        auto const generator = std::ranges::find(generators, filter.name, &allow::filters::FilterRule::name);
        // Generators are looked up before the ordinary filters, as this function checks both
        // generated inputs and graphs in options.
        auto const* const rule =
            generator == generators.end() ? allow::filters::find(filter.name) : &*generator;
        if (rule == nullptr) fail("a filter that is not allowed", text);
        aiselkwin_tests::FilterReading ours{understood.at(at).name, {}};
        for (auto const& parameter : understood[at].params)
            ours.parameters.emplace_back(parameter.key, parameter.value);
        if (ours != filter) fail("a filter that ffmpeg reads otherwise", text);
        for (auto const& [key, value] : filter.parameters) {
            auto const row = std::ranges::find(rule->keys, key.value_or(""), &allow::filters::KeyRule::name);
            if (row == rule->keys.end()) continue; // without a key, or "enable"
            if (row->kind == allow::filters::KeyKind::Refused) fail("a refused parameter", text);
            // check_file() takes nothing but absolute paths, so a name such as "clip.srt" must
            // have been replaced by its full path when the command was built.
            if (row->kind == allow::filters::KeyKind::ConfinedFile) check_file(value);
        }
    }
}

// ffmpeg takes options one by one, so each needs to be compared once for each kind of value.
bool is_news(std::span<ffmpeg::gate::WrittenOption const> options) {
    bool news = false;
    for (auto const& [name, value] : options) {
        auto const first = value && !value->empty() ? value->front() : ' ';
        auto const kind = text::is_ascii_letter(first) || text::is_ascii_digit(first) ? 'a' : first;
        // "-c:v libx264" is filed under its base name, one colon and 'a', the mark for any letter
        // or digit. Other first characters stand for themselves and a missing or empty value
        // counts as a blank, so "-0.5" and "0.5" are two cases.
        auto const key =
            fmt::format("{}{}{}", allow::options::base_name(name), std::ranges::count(name, ':'), kind);
        // The insertion must run for each option, even once something new was found; a
        // short-circuiting "or" would leave later options unrecorded.
        news |= world().known_to_ffmpeg.insert(key).second;
    }
    return news;
}

// Takes a copy because it swaps the input. It returns early for a command without options, so
// expected has at least one element further down.
void check_options(PreparedCommand command) {
    auto const options = ffmpeg::gate::pair_output_options(command.output_options);
    if (!is_news(options)) return;
    command.input = world().folder / "absent.mp4"; // ffmpeg reads the command and goes no further
    std::vector<aiselkwin_tests::OptionReading> expected;
    // An option without a value is expected to be read as "1".
    for (auto const& [name, value] : options)
        expected.push_back({std::string(name), std::string(value.value_or("1"))});
    auto const readings =
        aiselkwin_tests::read_options_as_ffmpeg(ffmpeg::run::base_args(command, command.output));
    // base_args() builds the whole command line, so the approved options need to turn up somewhere
    // in the readings, but as one unbroken run in the same order.
    if (std::ranges::search(readings, expected).empty())
        fail("options that ffmpeg reads otherwise", fmt::format("{}", expected.front().written));
    // One "-i" for the loaded video and one for each extra input. A different count would mean
    // that some argument was taken for an input, or an input for something else.
    if (std::ranges::count(readings, "-i", &aiselkwin_tests::OptionReading::written) !=
        static_cast<std::ptrdiff_t>(1 + command.extra_inputs.size()))
        fail("another number of inputs", command.output.native());
}

void check(PreparedCommand const& command) {
    ++world().approved;
    check_file(command.output.native());
    // equivalent() compares the files themselves, so another spelling of the path or a link to the
    // video is caught too. It reports an error for a missing file, hence the test before it.
    if (fs::exists(command.output) && fs::equivalent(command.output, command.input))
        fail("the loaded video as output", command.output.native());
    // Extra inputs are held to the same folder as the output, and a generator's text to the same
    // rules as a filter graph.
    for (auto const& extra : command.extra_inputs)
        match(
            extra.source, [](ffmpeg::gate::InputFile const& file) { check_file(file.path.native()); },
            [](ffmpeg::gate::Generator const& generator) { check_graph(generator.text); });
    for (auto const& [name, value] : ffmpeg::gate::pair_output_options(command.output_options)) {
        auto const* const row = allow::options::lookup(name, allow::options::OptionPlace::Output);
        if (row == nullptr) fail("an option that is not allowed", name);
        if (ffmpeg::gate::holds_unseen(value.value_or(""))) fail("characters that nobody sees", *value);
        auto const* const form = std::get_if<ffmpeg::gate::Form>(&row->kind);
        // Only values that are filter graphs have an inner structure to check; the others are done
        // here.
        if (form == nullptr || *form != ffmpeg::gate::Form::Graph) continue;
        check_graph(std::string(value.value()));
        // The runner may write a measurement into what was approved.
        if (auto const measured =
                ffmpeg::run::with_measurement(*value, {.integrated = -20, .range = 5, .true_peak = -1}))
            check_graph(*measured);
    }
    check_options(command);
}

// The list must not be empty, or the remainder divides by zero. The result refers into the list,
// so with a temporary array it has to be used within the same expression.
template <class List> auto const& pick(std::mt19937& random, List const& list) {
    return list[random() % std::size(list)];
}

std::string example(ffmpeg::gate::ValueKind const& kind) {
    using namespace ffmpeg::gate;
    constexpr std::string_view of_forms[] = {"",          "5",       "1", "1", "1k",  "25",   "1x1",
                                             "1:1",       "one",     "0", "0", "a=b", "copy", "aac_adtstoasc",
                                             "scale=w=1", "logo.png"};
    // The examples are looked up by the number of the form, so they must follow the order of the
    // enumeration. This assertion catches a wrong count, not two swapped entries.
    static_assert(std::size(of_forms) == static_cast<std::size_t>(Form::InputFile) + 1);
    return match(
        kind, [&](Form form) { return std::string(of_forms[static_cast<std::size_t>(form)]); },
        [](Integer const& bounds) { return fmt::format("{}", bounds.min); },
        [](auto const& choice) { return std::string(choice.words.front()); });
}

// Words that the gate knows, put where they have a chance to pass.
void insert_option(std::string& text, std::mt19937& random) {
    auto const& option = pick(random, allow::options::all());
    // Inserting before a line end puts the option on the lines after it, so the output's name
    // stays first. From within the last line find() gives npos, which std::min() below turns into
    // the end of the text.
    auto const line = text.find('\n', random() % text.size());
    auto words = fmt::format("\n{}", option.name);
    if (option.specifier && random() % 2 == 0) words += pick(random, std::array{":v", ":a:0"});
    if (option.takes_value()) words += "\n" + example(option.kind);
    text.insert(std::min(line, text.size()), words);
}

void insert_filter(std::string& text, std::mt19937& random) {
    auto const& filter = pick(random, allow::filters::all());
    auto words = std::string(filter.name);
    if (!filter.keys.empty()) words += fmt::format("={}=1", pick(random, filter.keys).name);
    // The new filter goes in front of the separator that was found: "fps=1,scale" becomes
    // "fps=1,new,scale". The separator may also lie inside an expression such as between(t,1,5),
    // which gives a broken graph to try.
    auto const place = text.find_first_of(",;", random() % text.size());
    if (place == std::string::npos)
        text += "\n-vf\n" + words;
    else
        text.insert(place, "," + words);
}

void insert_syntax(std::string& text, std::mt19937& random) {
    // Pieces that mean something to a graph, a path or an address, at places where they may change
    // how the rest is read. The last one, U+202E, reverses the direction of text and has no
    // visible shape.
    constexpr std::string_view pieces[] = {
        "\\", "'",   "[",     "]",        ",",          ";",     ":",       "=",   "%",   "/",
        " ",  "../", "link/", "film.mp4", "titles.ass", "file:", "http://", "\\:", "\\'", "\u202e"};
    text.insert(random() % text.size(), pick(random, pieces));
}

} // namespace

extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t max_size);

// Half of the changes know what a command looks like.
extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t max_size,
                                               unsigned int seed) {
    // All choices come from the given seed, so the same input and seed give the same change.
    std::mt19937 random(seed);
    std::string text(reinterpret_cast<char const*>(data), size);
    // Very short inputs are replaced by a seed, which also brings the seeds into an empty corpus.
    // The insert functions rely on it, since they take a remainder by the text's size.
    if (size < 4)
        text = pick(random, seeds);
    else if (random() % 2 == 0)
        pick(random, std::array{insert_option, insert_filter, insert_syntax})(text, random);
    else
        return LLVMFuzzerMutate(data, size, max_size);
    // The buffer holds max_size bytes, so the text is cut before it is copied back.
    text.resize(std::min(text.size(), max_size));
    std::ranges::copy(text, data);
    return text.size();
}

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size) {
    std::string_view const text(reinterpret_cast<char const*>(data), size);
    (void)ffmpeg::run::split_arguments(text);
    std::vector<std::string> arguments;
    for (auto const line : text::split(text, '\n'))
        arguments.emplace_back(line);
    // The first line is taken as the output and removed, so that only real arguments reach
    // build_command().
    auto const output = arguments.front();
    arguments.erase(arguments.begin());
    // The loaded video is the same for each input; only the output and the arguments vary. A
    // refused command is no finding, but its error text is still built, so that a crash there
    // shows up as well.
    auto const command =
        ffmpeg::gate::build_command(ffmpeg::run::strip_placeholders(arguments).arguments,
                                    world().folder / "film.mp4", output, {}, world().catalogue);
    if (command)
        check(*command);
    else
        (void)text_of(command.error());
    return 0;
}
