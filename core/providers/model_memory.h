#pragma once

// What the program has learnt about models while it runs. It is shared by all threads and never stored:
// models change behind their names.

#include <string>
#include <string_view>

namespace aiselkwin_core::providers::model_memory {

struct Model {
    std::string base_url;
    std::string name;
    auto operator<=>(Model const&) const = default;
};

// Some models take tools only when they are told not to reason.
void remember_tools_need_no_reasoning(Model model);
bool tools_need_no_reasoning(Model const& model);

// The length limit to ask for, in tokens, where a request must name one. Thinking counts, so it is generous;
// older models refuse more than the short one.
unsigned longest_answer(Model const& model);
bool remember_short_answers(Model model); // false when it was known

// The context to ask the local server for, in tokens. It reloads a model whenever that changes, so a model's
// context never shrinks.
unsigned context_size(Model model, std::size_t needed_tokens);

} // namespace aiselkwin_core::providers::model_memory
