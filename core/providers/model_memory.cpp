/*
 * Keeps what is known of a model, keyed by base URL and name, in one process-wide object that a
 * single mutex guards. An unrecorded model gets the defaults: reasoning allowed and the longer
 * answer limit.
 */
#include "core/providers/model_memory.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

namespace aiselkwin_core::providers::model_memory {

namespace {

struct Memory {
    std::mutex mutex;
    std::set<Model> without_reasoning, with_short_answers;
    std::map<Model, unsigned> contexts;
};

Memory& memory() {
    static auto& memory = *new Memory; // threads may outlive main()
    return memory;
}

} // namespace

void remember_tools_need_no_reasoning(Model model) {
    std::lock_guard const lock(memory().mutex);
    memory().without_reasoning.insert(std::move(model));
}

bool tools_need_no_reasoning(Model const& model) {
    std::lock_guard const lock(memory().mutex);
    return memory().without_reasoning.contains(model);
}

unsigned longest_answer(Model const& model) {
    std::lock_guard const lock(memory().mutex);
    return memory().with_short_answers.contains(model) ? 4096 : 16384;
}

bool remember_short_answers(Model model) {
    std::lock_guard const lock(memory().mutex);
    return memory().with_short_answers.insert(std::move(model)).second;
}

unsigned context_size(Model model, std::size_t needed_tokens) {
    // Rounds up to one of three sizes: 9000 needed tokens give 16384. The last size is also the
    // ceiling, so 40000 give 32768.
    unsigned const fitting = needed_tokens <= 8192 ? 8192 : needed_tokens <= 16384 ? 16384 : 32768;
    std::lock_guard const lock(memory().mutex);
    // A new entry starts at 0, so the first call returns its own size.
    auto& last = memory().contexts[std::move(model)];
    return last = std::max(last, fitting);
}

} // namespace aiselkwin_core::providers::model_memory
