/*
 * Describes which ffmpeg filters may be used and what each of their options accepts. The rules are
 * written as compact text rows, which read_rows() expands into FilterRule objects on first use,
 * with read_key() turning the last character or '=' of each word into a kind. Filters and
 * generators are kept in separate lists, and find() searches the filters only. The pan filter has
 * no key list; a small hand-written parser checks its whole argument text instead.
 */
#include "core/ffmpeg/allow/filters.h"

#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::allow::filters {

namespace {

// Keys take any text, or, by their last character, '*' one word, '@' a confined file, '!' nothing: they are refused. Of
// one with an '=' only that value is taken.
struct Row {
    // Rules keep views into these columns, so a row has to be made of string literals or other
    // text that lives as long as the program.
    std::string_view name;
    // The keys that unnamed values stand for, in order: in scale=1280:720 they are w and h. These
    // words carry no marker; the marker is on the same key in the next column.
    std::string_view positional_keys;
    std::string_view keys;
};

// Words are separated by single spaces, so a literal continued on the next line must end with a
// space, or two keys would merge into one. Aliases such as w and width are separate words, each
// with its own marker. Case matters: h and H of hue are two different keys.
constexpr Row filter_rows[] = {
    {"scale", "w h",
     "w width h height flags interl* size s in_color_matrix* out_color_matrix* in_range* out_range* "
     "force_original_aspect_ratio* force_divisible_by* reset_sar* eval*"},
    {"crop", "out_w out_h x y", "out_w w out_h h x y keep_aspect* exact*"},
    {"pad", "width height x y color", "width w height h x y color eval* aspect"},
    {"transpose", "dir passthrough", "dir* passthrough*"},
    {"rotate", "angle out_w out_h fillcolor", "angle a out_w ow out_h oh fillcolor c bilinear*"},
    {"hflip", "", ""},
    {"vflip", "", ""},
    {"fps", "fps", "fps start_time* round* eof_action*"},
    {"setpts", "expr", "expr strip_fps*"},
    {"trim", "start end",
     "start starti end endi start_pts* end_pts* duration durationi start_frame* end_frame*"},
    {"format", "pix_fmts", "pix_fmts color_spaces color_ranges"},
    {"setsar", "sar", "sar ratio r max*"},
    {"setdar", "dar", "dar ratio r max*"},
    {"fade", "type start_frame nb_frames",
     "type* t* start_frame* s* nb_frames* n* alpha* start_time st duration d color c"},
    {"overlay", "x y", "x y eof_action* eval* shortest* format* repeatlast* alpha*"},
    {"split", "outputs", "outputs*"},
    {"concat", "n v a", "n* v* a*"},
    {"xfade", "transition duration offset", "transition* duration offset"},
    {"acrossfade", "", "nb_samples* ns* duration d overlap* o* curve1* c1* curve2* c2*"},
    {"palettegen", "", "max_colors* reserve_transparent* transparency_color stats_mode*"},
    {"paletteuse", "", "dither* bayer_scale* diff_mode* new* alpha_threshold* debug_kdtree!"},
    {"drawtext", "",
     "fontfile@ text textfile! fontcolor boxcolor bordercolor shadowcolor box* boxborderw line_spacing* "
     "fontsize text_align* x y boxw* boxh* shadowx* shadowy* borderw* tabsize* font expansion* y_align* "
     "alpha fix_bounds* start_number* text_shaping*"},
    {"drawbox", "x y width height color thickness", "x y width w height h color c thickness t replace*"},
    {"delogo", "x y w h", "x y w h show*"},
    {"subtitles", "filename",
     "filename@ f@ original_size fontsdir! alpha* charenc stream_index* si* force_style wrap_unicode*"},
    {"ass", "filename", "filename@ f@ original_size fontsdir! alpha* shaping*"},
    {"yadif", "mode parity deint", "mode* parity* deint*"},
    {"bwdif", "mode parity deint", "mode* parity* deint*"},
    {"hqdn3d", "luma_spatial chroma_spatial luma_tmp chroma_tmp",
     "luma_spatial* chroma_spatial* luma_tmp* chroma_tmp*"},
    {"unsharp", "luma_msize_x luma_msize_y luma_amount chroma_msize_x chroma_msize_y chroma_amount",
     "luma_msize_x* lx* luma_msize_y* ly* luma_amount* la* chroma_msize_x* cx* chroma_msize_y* cy* "
     "chroma_amount* ca*"},
    {"eq", "", "contrast brightness saturation gamma gamma_r gamma_g gamma_b gamma_weight eval*"},
    {"hue", "", "h s H b"},
    {"boxblur", "luma_radius luma_power",
     "luma_radius lr luma_power* lp* chroma_radius cr chroma_power* cp* alpha_radius ar alpha_power* ap*"},
    {"gblur", "", "sigma* steps* planes* sigmaV*"},
    {"deshake", "", "x* y* w* h* rx* ry* edge* blocksize* contrast* search* filename! opencl!"},
    {"reverse", "", ""},
    {"select", "expr", "expr e outputs* n*"},
    {"tile", "layout", "layout nb_frames* margin* padding* color overlap* init_padding*"},
    {"thumbnail", "n", "n*"},
    {"tpad", "", "start* stop* start_mode* stop_mode* start_duration stop_duration color"},
    {"loop", "loop size start", "loop* size* start* time"},
    {"minterpolate", "fps",
     "fps mi_mode* mc_mode* me_mode* me* mb_size* search_param* vsbmc* scd* scd_threshold*"},
    {"zscale", "w h",
     "w width h height size s dither* d* filter* f* out_range* range* r* primaries* p* transfer* t* matrix* "
     "m* in_range* rangein* rin* primariesin* pin* transferin* tin* matrixin* min* npl*"},
    {"tonemap", "tonemap", "tonemap* param* desat* peak*"},
    {"negate", "", "components* negate_alpha*"},
    {"vignette", "angle", "angle a x0 y0 mode* eval* dither* aspect"},
    {"null", "", ""},
    {"volume", "volume", "volume precision* eval*"},
    {"loudnorm", "",
     "I* i* LRA* lra* TP* tp* measured_I* measured_TP* measured_LRA* measured_thresh* offset* linear* "
     "dual_mono*"},
    {"dynaudnorm", "",
     "framelen* f* gausssize* g* peak* p* maxgain* m* targetrms* r* coupling* n* correctdc* c* altboundary* "
     "b* compress* s* threshold* t*"},
    {"afade", "", "type* t* start_sample* ss* nb_samples* ns* start_time st duration d curve* c*"},
    {"atempo", "tempo", "tempo*"},
    {"asetpts", "expr", "expr"},
    {"atrim", "start end",
     "start starti end endi start_pts* end_pts* duration durationi start_sample* end_sample*"},
    {"aresample", "sample_rate",
     "sample_rate* async* min_hard_comp=0.04 first_pts=0 dither_method* filter_size* cutoff* "
     "resample_cutoff* resampler*"},
    {"aformat", "", "sample_fmts f sample_rates r channel_layouts cl"},
    {"amix", "inputs", "inputs* duration* dropout_transition* weights normalize*"},
    {"amerge", "inputs", "inputs*"},
    {"asplit", "outputs", "outputs*"},
    {"areverse", "", ""},
    {"apad", "", "packet_size* pad_len* whole_len* pad_dur whole_dur"},
    {"adelay", "delays", "delays all*"},
    {"highpass", "frequency", "frequency* f* width_type* t* width* w* poles* p* mix* m* normalize* n*"},
    {"lowpass", "frequency", "frequency* f* width_type* t* width* w* poles* p* mix* m* normalize* n*"},
    {"afftdn", "", "noise_reduction* nr* noise_floor* nf* noise_type* nt* track_noise* tn*"},
    {"silenceremove", "",
     "start_periods* start_duration start_threshold* start_silence start_mode* stop_periods* stop_duration "
     "stop_threshold* stop_silence stop_mode* detection* window"},
    {"acompressor", "",
     "level_in* mode* threshold* ratio* attack* release* makeup* knee* link* detection* mix*"},
    {"alimiter", "", "level_in* level_out* limit* attack* release* asc* asc_level* level* latency*"},
    {"equalizer", "", "frequency* f* width_type* t* width* w* gain* g* mix* m* normalize* n*"},
    {"bass", "", "frequency* f* width_type* t* width* w* gain* g* poles* p* mix* m* normalize* n*"},
    {"treble", "", "frequency* f* width_type* t* width* w* gain* g* poles* p* mix* m* normalize* n*"},
    {"anull", "", ""},
    {"pan", "", ""},
};

// Kept apart from the filters, so find("color") gives null and names() does not list these.
constexpr Row generator_rows[] = {
    {"anullsrc", "", "channel_layout cl sample_rate* r* nb_samples* n* duration d"},
    {"color", "", "color c size s rate r duration d sar"},
};

// Supplies the explanation for a key marked '!'. A key that was simply left out of its row would
// have none.
struct RefusedKey {
    std::string_view filter;
    std::string_view key;
    std::string_view reason;
};

// Each key marked '!' above needs a row here with the same filter and key, since read_key() uses
// the search result without checking it.
constexpr RefusedKey refused_keys[] = {
    {"paletteuse", "debug_kdtree", "writes the palette's k-d tree to a file"},
    {"drawtext", "textfile", "reads the text from a file; write it in `text`"},
    {"subtitles", "fontsdir", "names a folder libass scans for fonts, outside the confined file"},
    {"ass", "fontsdir", "names a folder libass scans for fonts, outside the confined file"},
    {"deshake", "filename", "writes the motion search details to a file"},
    {"deshake", "opencl", "needs an OpenCL device"},
};

// An empty column gives an empty list, so hflip ends up with no keys.
std::vector<std::string_view> words(std::string_view text) {
    return text.empty() ? std::vector<std::string_view>() : text::split(text, ' ');
}

KeyRule read_key(std::string_view filter, std::string_view written) {
    // Cuts at the first marker, or keeps the whole word if there is none: "interl*" becomes
    // "interl".
    auto const name = written.substr(0, written.find_first_of("*@=!"));
    if (written.ends_with('*')) return {name, KeyKind::Word, ""};
    if (written.ends_with('@')) return {name, KeyKind::ConfinedFile, ""};
    // The value is what follows the '=': "first_pts=0" gives the name "first_pts" and the value
    // "0". The markers are tested before this, so a fixed value must not end with '*' or '@'.
    if (written.contains('=')) return {name, KeyKind::Own, written.substr(name.size() + 1)};
    if (!written.ends_with('!')) return {name, KeyKind::Expression, ""};
    // The filter has to match as well, because a key's meaning depends on it: filename is a
    // confined file for subtitles but refused for deshake.
    auto const* const refused = std::ranges::find_if(
        refused_keys, [&](RefusedKey const& key) { return key.filter == filter && key.key == name; });
    return {name, KeyKind::Refused, refused->reason};
}

std::vector<FilterRule> read_rows(std::span<Row const> rows) {
    std::vector<FilterRule> rules;
    for (auto const& row : rows) {
        // The reference holds only until the next emplace_back, which may move the elements; it is
        // not used beyond this round.
        auto& rule = rules.emplace_back(row.name, words(row.positional_keys));
        for (auto const key : words(row.keys))
            rule.keys.push_back(read_key(row.name, key));
        // The arguments of pan are a layout and channel formulas, not a list of keys, so its
        // columns are empty and this function judges the text.
        if (row.name == "pan") rule.custom_check = parse_pan_layout;
    }
    return rules;
}

// Takes "c0" to "c7" off the front and leaves the text alone otherwise. Of "c10" it takes "c1",
// and the remaining "0" makes the caller refuse the definition.
bool drop_channel(std::string_view& text) {
    if (text.size() < 2 || text[0] != 'c' || text[1] < '0' || text[1] > '7') return false;
    text.remove_prefix(2);
    return true;
}

bool drop_digits(std::string_view& text) {
    // With digits up to the end the search gives npos, which min() turns into the length, as
    // remove_prefix() must not go beyond it.
    auto const end = std::min(text.find_first_not_of("0123456789"), text.size());
    text.remove_prefix(end);
    return end > 0;
}

// "c1", "0.5" or "0.5*c1"
bool drop_term(std::string_view& text) {
    // A channel ends the term, so the factor has to come first: "c1*0.5" leaves "*0.5", which
    // is_channel_definition() refuses.
    if (drop_channel(text)) return true;
    if (!drop_digits(text)) return false;
    if (text.starts_with('.')) {
        text.remove_prefix(1);
        // Digits are required on both sides of the point, so ".5" and "5." are refused. Text
        // already taken off is not restored on failure; the caller gives up then.
        if (!drop_digits(text)) return false;
    }
    if (!text.starts_with('*')) return true;
    text.remove_prefix(1);
    // A '*' must lead to a channel: "0.5*c1" is a term, "0.5*2" is not.
    return drop_channel(text);
}

// Accepts an output channel, '=' and a sum of terms, without spaces. "c0=0.5*c0+0.5*c1" loses
// "c0=", then "0.5*c0", '+' and "0.5*c1", and is accepted because nothing is left.
bool is_channel_definition(std::string_view text) {
    if (!drop_channel(text) || !text.starts_with('=')) return false;
    text.remove_prefix(1);
    // Only a minus may precede the first term; "c0=+c1" is refused.
    if (text.starts_with('-')) text.remove_prefix(1);
    while (drop_term(text)) {
        if (text.empty()) return true;
        if (text[0] != '+' && text[0] != '-') return false;
        text.remove_prefix(1);
    }
    // Reached when a term is missing or malformed, as in "c0=" or after the last sign of "c0=c1+".
    return false;
}

} // namespace

std::span<FilterRule const> all() {
    // Built once, on the first call, and not changed afterwards, so spans and the pointers from
    // find() stay valid.
    static std::vector<FilterRule> const rules = read_rows(filter_rows);
    return rules;
}

// Needs the exact name and gives null for a filter that is not listed, which includes the
// generators.
FilterRule const* find(std::string_view name) {
    auto const rules = all();
    auto const rule = std::ranges::find(rules, name, &FilterRule::name);
    return rule == rules.end() ? nullptr : &*rule;
}

std::vector<std::string_view> names() {
    std::vector<std::string_view> names;
    // Reads the rows directly, in table order, without building the rules.
    for (auto const& row : filter_rows)
        names.push_back(row.name);
    return names;
}

std::span<FilterRule const> generators() {
    static std::vector<FilterRule> const rules = read_rows(generator_rows);
    return rules;
}

// Accepts, for example, "stereo|c0=c0|c1=c1": a known layout, then at least one channel
// definition. "stereo" alone is refused, and one malformed definition refuses the whole text.
bool parse_pan_layout(std::string_view arguments) {
    constexpr std::string_view layouts[] = {"mono", "stereo", "2.1", "3.0", "4.0", "5.0", "5.1", "7.1"};
    auto const parts = text::split(arguments, '|');
    return parts.size() > 1 && std::ranges::find(layouts, parts[0]) != std::end(layouts) &&
           std::all_of(parts.begin() + 1, parts.end(), is_channel_definition);
}

} // namespace aiselkwin_core::ffmpeg::allow::filters
