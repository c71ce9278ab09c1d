/*
 * Passes a callable as two pointers: an untyped one to the callable, and one to a captureless
 * lambda that casts it back to its type and calls it. Each constructor makes such a pair, which
 * operator() puts to use. The callable is not copied, so it must outlive the last call.
 */
#pragma once

// A function parameter that is called before the callee returns. Unlike std::function it never allocates, and
// views pass dozens of lambdas a frame.

#include <memory>
#include <type_traits>
#include <utility>

namespace AiSelkwin::gui {

template <class Signature> class FunctionRef;

// Leaves out FunctionRef itself, so that copying one does not wrap a reference to it, and plain
// functions, whose address cannot be static_cast to void*: they take the pointer constructor.
template <class Function, class Result, class... Arguments>
concept FunctionObject = !std::is_same_v<std::remove_cvref_t<Function>, FunctionRef<Result(Arguments...)>> &&
                         !std::is_function_v<std::remove_reference_t<Function>> &&
                         std::is_invocable_r_v<Result, Function&, Arguments...>;

template <class Result, class... Arguments> class FunctionRef<Result(Arguments...)> {
public:
    template <FunctionObject<Result, Arguments...> Function>
    FunctionRef(Function&& function)
        : object_(const_cast<void*>(static_cast<void const*>(std::addressof(function)))),
          call_([](void* object, Arguments... arguments) -> Result {
              return (*static_cast<std::remove_reference_t<Function>*>(object))(
                  std::forward<Arguments>(arguments)...);
          }) {}
    FunctionRef(Result (*function)(Arguments...))
        : object_(reinterpret_cast<void*>(function)),
          call_([](void* object, Arguments... arguments) -> Result {
              return reinterpret_cast<Result (*)(Arguments...)>(object)(
                  std::forward<Arguments>(arguments)...);
          }) {}

    Result operator()(Arguments... arguments) const {
        return call_(object_, std::forward<Arguments>(arguments)...);
    }

private:
    void* object_;
    Result (*call_)(void*, Arguments...);
};

} // namespace AiSelkwin::gui
