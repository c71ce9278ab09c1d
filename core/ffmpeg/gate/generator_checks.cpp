/*
 * Decides whether the text of a lavfi input is a single allowed generator with named parameters.
 * It is parsed like a filtergraph, its one node is matched with the generator rules, the
 * parameters with the keys of that rule, and last the catalogue is asked whether the installed
 * ffmpeg has it. Success carries no text, as nothing is rewritten.
 */
#include "core/ffmpeg/gate/generator_checks.h"

#include "core/ffmpeg/allow/filters.h"
#include "core/ffmpeg/gate/name_hint.h"
#include "core/ffmpeg/gate/value_kinds.h"
#include "core/ffmpeg/graph.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

using allow::filters::FilterRule;
using allow::filters::KeyKind;
using allow::filters::KeyRule;

std::unexpected<Refusal> refuse_generator(std::string_view name, std::string detail) {
    return refuse(NotAllowed{RefusedKind::LavfiGenerator, std::string(name), std::move(detail)});
}

bool accepts(FilterRule const& rule, graph::FilterParam const& parameter) {
    // Unlike in a filter, a value without a key is not given the next positional one; it fails.
    if (!parameter.key) return false;
    if (*parameter.key == "enable") return true;
    auto const key = std::ranges::find(rule.keys, *parameter.key, &KeyRule::name);
    return key != rule.keys.end() &&
           (key->kind == KeyKind::Expression || value_matches_kind(Form::Word, parameter.value));
}

} // namespace

std::expected<void, Refusal> check_generator(std::string_view text, catalog::Catalog const& catalogue) {
    auto const graph = graph::parse_filtergraph(text);
    // Brackets are searched in the raw text, so one inside a quoted value is refused too. An empty
    // graph fails by its size, which makes front() below valid.
    if (graph.size() != 1 || text.find_first_of("[]") != std::string_view::npos)
        return refuse_generator(
            "", "a lavfi input is one generator, anullsrc or color, with key=value parameters and no label");
    auto const& node = graph.front();
    if (node.name != node.raw_name) return refuse(QuotedFilterName{shown_name(node.raw_name)});

    auto const rules = allow::filters::generators();
    auto const rule = std::ranges::find(rules, node.name, &FilterRule::name);
    if (rule == rules.end()) {
        std::vector<std::string_view> names;
        for (auto const& generator : rules)
            names.push_back(generator.name);
        return refuse_generator(shown_name(node.name), name_hint(names, node.name));
    }
    if (node.hides_colon) return refuse(HiddenSeparator{std::string(rule->name)});
    // One bad parameter refuses the whole text. A generator without parameters passes, since
    // all_of is true for an empty list.
    if (!std::ranges::all_of(node.params, [&](auto const& parameter) { return accepts(*rule, parameter); })) {
        std::vector<std::string_view> keys;
        for (auto const& key : rule->keys)
            keys.push_back(key.name);
        return refuse_generator(rule->name,
                                fmt::format("name every parameter with one of its keys ({}), a number "
                                            "being one word",
                                            fmt::join(keys, ", ")));
    }
    if (catalogue.has_filter(rule->name)) return {};
    NotCarried refusal{RefusedKind::LavfiGenerator, std::string(rule->name), {}};
    // The refused generator cannot turn up among its own alternatives, as has_filter has just
    // denied it.
    for (auto const& other : rules)
        if (catalogue.has_filter(other.name)) refusal.alternatives.emplace_back(other.name);
    return refuse(std::move(refusal));
}

} // namespace aiselkwin_core::ffmpeg::gate
