/*
 * Makes one system call fail by running the body on a new thread under a seccomp filter. Such a
 * filter cannot be taken off again, so it has to end with its thread.
 */
#include "tests/support/failing_call.h"

#include <cstddef>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <thread>

namespace aiselkwin_tests {

void with_failing_call(FailingCall const& call, std::function<void()> const& body) {
    auto const argument = offsetof(seccomp_data, args) + sizeof(__u64) * call.argument.value_or(0);
    // Jumps count from the step after them. Another call's number skips three steps, to the one
    // that allows. If an argument is named and is zero, one step is skipped, also to the one that
    // allows; if none is named, both outcomes run into the error.
    sock_filter steps[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, static_cast<__u32>(call.number), 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, static_cast<__u32>(argument)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, static_cast<__u8>(call.argument ? 1 : 0), 0),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | static_cast<__u32>(call.error)),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    sock_fprog const program{std::size(steps), steps};
    std::thread([&] {
        // Without this the kernel refuses a filter from an unprivileged thread. If either call
        // fails, the body does not run.
        ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
        ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
        body();
    }).join();
}

} // namespace aiselkwin_tests
