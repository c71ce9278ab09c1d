#pragma once

// A function parameter that is called before the callee returns. Unlike std::function it never allocates, and
// views pass dozens of lambdas a frame.

#include <memory>
#include <type_traits>
#include <utility>

namespace AiSelkwin::gui {

template <class Signature> class FunctionRef;

template <class Result, class... Arguments> class FunctionRef<Result(Arguments...)> {
public:
    template <class Function>
    requires(!std::is_same_v<std::remove_cvref_t<Function>, FunctionRef> &&
             std::is_invocable_r_v<Result, Function&, Arguments...>) FunctionRef(Function&& function)
        : function_(const_cast<void*>(static_cast<void const*>(std::addressof(function)))),
          call_([](void* f, Arguments... arguments) -> Result {
              return (*static_cast<std::remove_reference_t<Function>*>(f))(
                  std::forward<Arguments>(arguments)...);
          }) {}

    Result operator()(Arguments... arguments) const {
        return call_(function_, std::forward<Arguments>(arguments)...);
    }

private:
    void* function_;
    Result (*call_)(void*, Arguments...);
};

} // namespace AiSelkwin::gui
