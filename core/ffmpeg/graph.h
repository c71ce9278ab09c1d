#pragma once

// Reads the text of a filter graph as ffmpeg reads it, through its two levels of quotes and escapes: the
// first finds filters, labels and arguments, the second takes the decoded arguments apart. Reading never
// fails; what is odd about a filter is noted in its record, for the gate to refuse.

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::graph {

struct FilterParam {
    std::string value;              // decoded twice
    std::optional<std::string> key; // none for a value that only its position names
    std::size_t start = 0;          // the stretch of the graph's text that holds it as written
    std::size_t end = 0;
};

struct FilterNode {
    std::string name;
    std::string raw_name;            // as written: differs when it holds a quote or an escape
    std::vector<FilterParam> params; // empty when `hides_colon`
    std::vector<std::string> input_labels, output_labels;
    std::size_t start = 0, end = 0; // the stretch of the graph's text between its labels
    bool ends_chain = false;
    // The ':' that separate the parameters for ffmpeg are not the plain ':' that a reader of the text sees.
    bool hides_colon = false;
};

using FilterGraph = std::vector<FilterNode>; // chains follow each other without a mark
FilterGraph parse_filtergraph(std::string_view text);

// By either of a parameter's names, or by its place; empty without one.
std::string_view value_of(FilterNode const& filter, std::string_view name, std::string_view short_name = {},
                          std::optional<std::size_t> place = {});

// Where any of the characters stand outside quotes and escapes: ";," finds the ends of the filters.
std::vector<std::size_t> plain_positions(std::string_view text, std::string_view characters);

} // namespace aiselkwin_core::ffmpeg::graph
