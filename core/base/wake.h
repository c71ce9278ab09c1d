#pragma once

// How a worker makes the window draw again. A Wake is copied into threads and channels and does nothing once
// the window is gone; the window owns the WakeSource.

#include <functional>
#include <memory>

namespace aiselkwin_core {

class Wake {
public:
    Wake() = default; // wakes nobody
    void operator()() const;

private:
    friend class WakeSource;
    struct Target;
    std::shared_ptr<Target> target_;
};

class WakeSource {
public:
    // `wake` is called from any thread, never after this object's destructor has returned.
    explicit WakeSource(std::function<void()> wake);
    ~WakeSource();
    WakeSource(WakeSource const&) = delete;
    WakeSource& operator=(WakeSource const&) = delete;
    [[nodiscard]] Wake wake() const;

private:
    std::shared_ptr<Wake::Target> target_;
};

} // namespace aiselkwin_core
