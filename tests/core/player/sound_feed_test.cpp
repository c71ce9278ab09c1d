/*
 * Drives both ends of a sound feed without a sound card: the link hands over rings of samples, and
 * the output end takes from them as a device callback would. A clock shared by both tells the
 * position that was reached and can hold the output back. The link's tend() clears away feeds that
 * were replaced, so that the callback need not free them. The tests look at the counting of
 * frames, at replaced feeds, at allocations in the callback and at a ring shared by two threads.
 */
#include "core/base/thread.h"
#include "core/player/sound_feed.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <numeric>

// The sanitizers tell of every allocation; a plain build has nobody to ask.
extern "C" int __sanitizer_install_malloc_and_free_hooks(void (*)(void const volatile*, std::size_t),
                                                         void (*)(void const volatile*))
    __attribute__((weak));

namespace aiselkwin_core::player {
namespace {

SoundFeed feed_of(std::uint64_t generation, std::size_t samples, float value, Duration start = {}) {
    SoundFeed feed{
        .generation = generation, .ring = std::make_shared<SampleRing>(sound_rate), .start = start};
    feed.ring->write(std::vector<float>(samples, value));
    return feed;
}

std::vector<float> pull(SoundOutputEnd& output, std::size_t samples) {
    // Filled with a value that no feed holds, so a sample that was left unwritten would stand out.
    std::vector<float> buffer(samples, -1.0f);
    output.pull_samples(buffer);
    return buffer;
}

TEST(SoundFeed, PlaysWholeFramesAndCountsOnlyThem) {
    auto [output, link] = sound_feed::connect();
    link.set_volume(50);
    auto feed = feed_of(1, 600, 0.8f, milliseconds(2500));
    // The feed is moved away below, and the test still wants to write into its ring.
    auto const ring = feed.ring;
    link.replace_feed(std::move(feed));
    auto const buffer = pull(output, 1000);
    // Volume 50 multiplies by 0.125, the cube of one half, which makes 0.1 of 0.8. The 600 samples
    // are 300 frames of two, and the clock moves by those alone, not by the 400 of silence.
    EXPECT_EQ(std::ranges::count(buffer, 0.1f), 600);
    EXPECT_EQ(std::ranges::count(buffer, 0.0f), 400);
    EXPECT_EQ(link.clock().read().sample_position, 2.5 * sound_rate + 300);

    // Neither paused nor for a position that was left does the clock move or a sample get lost.
    ring->write(std::vector{1.0f, 1.0f});
    link.clock().paused = true;
    EXPECT_EQ(pull(output, 2)[0], 0);
    link.clock().paused = false;
    link.clock().wanted_generation = 2;
    EXPECT_EQ(pull(output, 2)[0], 0);
    EXPECT_EQ(link.clock().read().sample_position, 2.5 * sound_rate + 300);
    link.clock().wanted_generation = 1;
    // The first of the two samples written above is still waiting in the ring, at an eighth of 1.
    EXPECT_EQ(pull(output, 2)[0], 0.125f);
}

TEST(SoundFeed, TheNewestWinsAlsoAfterAStall) {
    auto [output, link] = sound_feed::connect();
    // Nine feeds arrive while nobody pulls. Pulling no samples still lets the output take up feeds
    // without using any of their sound, and tend() in turn makes room.
    for (std::uint64_t generation = 1; generation <= 9; ++generation)
        link.replace_feed(feed_of(generation, 4, static_cast<float>(generation)));
    for (int frame = 0; frame < 3; ++frame) {
        pull(output, 0);
        link.tend();
    }
    EXPECT_EQ(pull(output, 2)[0], 9);
    EXPECT_EQ(link.clock().read().feed_generation, 9);
}

// One count per thread, so what other threads allocate does not disturb the test.
thread_local int allocations_and_frees = 0;

TEST(SoundFeed, TheCallbackNeitherAllocatesNorFrees) {
    if (!__sanitizer_install_malloc_and_free_hooks) GTEST_SKIP() << "built without sanitizers";
    __sanitizer_install_malloc_and_free_hooks(
        [](void const volatile*, std::size_t) { ++allocations_and_frees; },
        [](void const volatile*) { ++allocations_and_frees; });
    auto [output, link] = sound_feed::connect();
    std::vector<float> buffer(960);
    // Weak, so that the test itself keeps no ring alive.
    std::vector<std::weak_ptr<SampleRing>> rings;
    int in_callback = 0;
    for (std::uint64_t generation = 1; generation <= 20; ++generation) {
        auto feed = feed_of(generation, 96, 0.5f);
        rings.emplace_back(feed.ring);
        link.replace_feed(std::move(feed));
        // Making and handing over the feed may allocate; only the pull is measured. It asks for
        // 960 samples where 96 are there, so running dry is covered as well.
        auto const before = allocations_and_frees;
        output.pull_samples(buffer);
        in_callback += allocations_and_frees - before;
    }
    EXPECT_GT(allocations_and_frees, 20); // the hooks do count
    EXPECT_EQ(in_callback, 0);
    link.tend();
    // Only the ring being played is left; the nineteen before it were freed on the link's side.
    EXPECT_EQ(std::ranges::count_if(rings, [](auto const& ring) { return !ring.expired(); }), 1);
}

TEST(SoundFeed, LosesNothingBetweenTwoThreads) {
    auto [output, link] = sound_feed::connect();
    // Whole numbers up to 400000 are exact in a float, so samples can be compared for equality.
    constexpr int total = 400'000;
    auto const ring = std::make_shared<SampleRing>(1000);
    link.replace_feed({.generation = 1, .ring = ring});
    auto const decoder = start_thread("decoder", [ring] {
        std::vector<float> piece(334);
        for (int next = 1; next <= total;) {
            std::iota(piece.begin(), piece.end(), static_cast<float>(next));
            auto const left = static_cast<std::size_t>(total - next + 1);
            // A full ring takes fewer samples than offered. next moves on by what it took, and the
            // rest is offered again.
            next += static_cast<int>(ring->write(std::span(piece).first(std::min(piece.size(), left))));
        }
    });
    ASSERT_TRUE(decoder);
    int heard = 0;
    while (heard < total) {
        for (float const sample : pull(output, 270)) {
            // The samples begin at 1, so a 0 can only be the silence after the ring ran dry.
            if (sample == 0) break;
            ASSERT_EQ(sample, static_cast<float>(++heard));
        }
        auto const reading = link.clock().read();
        ASSERT_EQ(reading.sample_position, static_cast<std::uint64_t>(heard / 2));
    }
    decoder->join();
}

} // namespace
} // namespace aiselkwin_core::player
