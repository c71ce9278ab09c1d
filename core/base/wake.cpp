/*
 * Lets copies of a Wake share one callback, which the WakeSource's destructor takes away.
 */
#include "core/base/wake.h"

#include <mutex>

namespace aiselkwin_core {

struct Wake::Target {
    std::mutex mutex;
    std::function<void()> call;
};

void Wake::operator()() const {
    if (!target_) return;
    // Held during the call, so the destructor waits for a running one. The callback must therefore
    // not destroy its WakeSource or call this Wake again.
    std::lock_guard const lock(target_->mutex);
    if (target_->call) target_->call();
}

WakeSource::WakeSource(std::function<void()> wake) : target_(std::make_shared<Wake::Target>()) {
    target_->call = std::move(wake);
}

WakeSource::~WakeSource() {
    std::lock_guard const lock(target_->mutex);
    target_->call = nullptr;
}

Wake WakeSource::wake() const {
    Wake wake;
    wake.target_ = target_;
    return wake;
}

} // namespace aiselkwin_core
