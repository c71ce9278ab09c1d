#pragma once

// Values on their way from one thread to another. The receiver tells "nothing yet" from "closed", because a
// channel that closes without a value is how the end of a worker is seen, whether it returned, was cancelled
// or threw.
//
//   auto [sender, receiver] = channel<Answer>(wake); // a window's: every value, and the closing, wakes it
//   auto const answer = receiver.try_receive();
//   if (answer) show(*answer);
//   else if (answer.error() == Nothing::Closed) give_up();

#include "core/base/cancel.h"
#include "core/base/wake.h"

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <expected>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace aiselkwin_core {

enum class Nothing { Yet, Closed };
enum class Sent { Yes, Full, ReceiverGone };

namespace detail {

template <class T> struct ChannelState {
    std::mutex mutex;
    std::condition_variable_any changed;
    std::deque<T> values;
    std::size_t capacity;
    std::size_t senders = 1;
    bool receiver_here = true;
    Wake wake;
};

} // namespace detail

// Copyable; the last copy that goes away closes the channel, also when its thread died of an exception.
template <class T> class Sender {
public:
    Sender() = default;
    explicit Sender(std::shared_ptr<detail::ChannelState<T>> state) : state_(std::move(state)) {}
    Sender(Sender const& other) : state_(other.state_) {
        if (!state_) return;
        std::lock_guard const lock(state_->mutex);
        ++state_->senders;
    }
    Sender(Sender&& other) noexcept : state_(std::move(other.state_)) {}
    Sender& operator=(Sender other) noexcept {
        std::swap(state_, other.state_);
        return *this;
    }
    ~Sender() { close(); }

    // Waits for room in a bounded channel. False when nobody will receive the value; that harms nothing.
    bool send(T value, CancelToken const& token = {}) const {
        if (!state_) return false;
        {
            std::unique_lock lock(state_->mutex);
            state_->changed.wait(lock, token, [&] { return !state_->receiver_here || has_room(); });
            if (!state_->receiver_here) return false;
            if (!has_room()) throw Cancelled{};
            state_->values.push_back(std::move(value));
        }
        announce();
        return true;
    }

    // Never waits; the value is taken only when the answer is Sent::Yes.
    Sent try_send(T& value) const {
        if (!state_) return Sent::ReceiverGone;
        {
            std::lock_guard const lock(state_->mutex);
            if (!state_->receiver_here) return Sent::ReceiverGone;
            if (!has_room()) return Sent::Full;
            state_->values.push_back(std::move(value));
        }
        announce();
        return Sent::Yes;
    }

    void close() {
        auto const state = std::exchange(state_, nullptr);
        if (!state) return;
        {
            std::lock_guard const lock(state->mutex);
            if (--state->senders > 0) return;
        }
        state->changed.notify_all();
        state->wake();
    }

    explicit operator bool() const { return state_ != nullptr; }

private:
    bool has_room() const { return state_->values.size() < state_->capacity; }
    void announce() const {
        state_->changed.notify_all();
        state_->wake();
    }
    std::shared_ptr<detail::ChannelState<T>> state_;
};

// Movable only. When it goes away, blocked senders return at once.
template <class T> class Receiver {
public:
    Receiver() = default; // closed
    explicit Receiver(std::shared_ptr<detail::ChannelState<T>> state) : state_(std::move(state)) {}
    Receiver(Receiver&& other) noexcept : state_(std::move(other.state_)) {}
    Receiver& operator=(Receiver&& other) noexcept {
        if (this != &other) {
            leave();
            state_ = std::move(other.state_);
        }
        return *this;
    }
    ~Receiver() { leave(); }

    [[nodiscard]] std::expected<T, Nothing> try_receive() {
        if (!state_) return std::unexpected(Nothing::Closed);
        std::unique_lock lock(state_->mutex);
        return take(lock);
    }

    // Waits for a value; none means closed. Throws Cancelled when the token asks first.
    [[nodiscard]] std::optional<T> receive(CancelToken const& token = {}) {
        if (!state_) return std::nullopt;
        std::unique_lock lock(state_->mutex);
        state_->changed.wait(lock, token, [&] { return ready(); });
        if (!ready()) throw Cancelled{};
        auto value = take(lock);
        return value ? std::optional<T>(*std::move(value)) : std::nullopt;
    }

    [[nodiscard]] std::expected<T, Nothing> receive_until(std::chrono::steady_clock::time_point deadline,
                                                          CancelToken const& token = {}) {
        if (!state_) return std::unexpected(Nothing::Closed);
        std::unique_lock lock(state_->mutex);
        state_->changed.wait_until(lock, token, deadline, [&] { return ready(); });
        if (!ready()) throw_if_cancelled(token);
        return take(lock);
    }
    [[nodiscard]] std::expected<T, Nothing> receive_for(std::chrono::steady_clock::duration time,
                                                        CancelToken const& token = {}) {
        return receive_until(std::chrono::steady_clock::now() + time, token);
    }

    explicit operator bool() const { return state_ != nullptr; }

private:
    bool ready() const { return !state_->values.empty() || state_->senders == 0; }
    std::expected<T, Nothing> take(std::unique_lock<std::mutex>& lock) {
        if (state_->values.empty())
            return std::unexpected(state_->senders == 0 ? Nothing::Closed : Nothing::Yet);
        std::expected<T, Nothing> value(std::in_place, std::move(state_->values.front()));
        state_->values.pop_front();
        lock.unlock();
        state_->changed.notify_all();
        return value;
    }
    void leave() {
        auto const state = std::exchange(state_, nullptr);
        if (!state) return;
        std::deque<T> unread; // destroyed outside the lock: a value may own a sender of this very channel
        {
            std::lock_guard const lock(state->mutex);
            state->receiver_here = false;
            unread.swap(state->values);
        }
        state->changed.notify_all();
    }
    std::shared_ptr<detail::ChannelState<T>> state_;
};

template <class T> struct Channel {
    Sender<T> sender;
    Receiver<T> receiver;
};

constexpr std::size_t unbounded = std::numeric_limits<std::size_t>::max();

// `capacity` is the number of values that wait at most; at least one.
template <class T> Channel<T> channel(Wake wake = {}, std::size_t capacity = unbounded) {
    auto state = std::make_shared<detail::ChannelState<T>>();
    state->capacity = capacity;
    state->wake = std::move(wake);
    return {Sender<T>(state), Receiver<T>(state)};
}

} // namespace aiselkwin_core
