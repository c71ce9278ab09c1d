#include "core/player/controller.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::player {
namespace {

PlayerMedia silent(Duration duration) {
    return {.ffmpeg = "/no/ffmpeg", .source = "/no/film", .duration = duration};
}

// A controller whose pictures come at once, on a clock that the test moves.
struct Stage {
    PlayerController controller;
    PlayerController::Instant now{};

    explicit Stage(PlayerMedia media) : controller(std::move(media)) { obey(controller.start()); }

    void obey(PictureOrder const& order) {
        if (auto const* const start = std::get_if<StartPictures>(&order)) feed = *start;
    }
    void push_all() {
        for (; controller.wants_picture(); feed.from += milliseconds(40)) {
            VideoFrame frame;
            frame.pts = feed.from;
            frame.tag = feed.generation;
            if (look) frame.pixels = PixelBuffer(1), frame.pixels.bytes()[0] = std::byte(look(feed.from));
            controller.push_frame(std::move(frame));
        }
    }
    bool pass(int ms) {
        push_all();
        now += std::chrono::milliseconds(ms);
        return controller.tick(now);
    }
    StartPictures feed{};
    std::function<std::uint64_t(Duration)> look; // of the picture at a place
};

TEST(Controller, ShowsTheLatestPictureThatIsDue) {
    Stage stage(silent(seconds(10)));
    EXPECT_TRUE(stage.pass(0)); // the first picture, before anything plays
    EXPECT_FALSE(stage.pass(1000));
    EXPECT_EQ(stage.controller.position(), Duration());
    stage.obey(stage.controller.play());
    stage.pass(0);
    EXPECT_FALSE(stage.pass(39));
    EXPECT_TRUE(stage.pass(90)); // skips two
    EXPECT_EQ(stage.controller.shown()->pts, milliseconds(120));
    stage.controller.pause();
    EXPECT_FALSE(stage.pass(500));
    EXPECT_EQ(stage.controller.position(), milliseconds(120)); // that picture's, where a marker belongs

    // A late picture of the old place is never shown at the new one.
    VideoFrame old;
    old.tag = stage.controller.generation();
    stage.obey(stage.controller.seek(seconds(5)));
    stage.controller.push_frame(std::move(old));
    EXPECT_TRUE(stage.controller.is<Seeking>());
    EXPECT_TRUE(stage.pass(10));
    EXPECT_TRUE(stage.controller.is<Paused>());
    EXPECT_EQ(stage.controller.shown()->pts, seconds(5));
}

TEST(Controller, ASeekToTheEndEnds) {
    struct {
        Duration duration, target;
        bool ends;
    } const cases[] = {{seconds(10), seconds(10), true},
                       {seconds(10), seconds(12), true},
                       {seconds(10), milliseconds(9998), false},
                       {Duration(10, 500'000), Duration(10, 300'000), true},
                       {{}, seconds(1000), false},
                       {Duration(0, 10), {}, false}};
    for (auto const& c : cases) {
        Stage stage(silent(c.duration));
        stage.obey(stage.controller.seek(c.target));
        EXPECT_EQ(stage.controller.is<Ended>(), c.ends) << c.target.seconds();
        EXPECT_EQ(stage.controller.position(), c.ends ? c.duration : c.target);
        stage.obey(stage.controller.play()); // from the beginning when it has ended
        EXPECT_TRUE(stage.controller.wants_to_play());
    }
}

TEST(Controller, PlayStartsOverFromTheLastPicture) {
    for (auto const& [before_end, starts_over] : {std::pair(30, true), std::pair(50, false)}) {
        Stage stage(silent(seconds(10)));
        auto const place = seconds(10) - milliseconds(static_cast<std::uint64_t>(before_end));
        stage.obey(stage.controller.seek(place));
        stage.pass(10);
        stage.obey(stage.controller.play());
        EXPECT_EQ(stage.controller.position(), starts_over ? Duration() : place);
    }
}

TEST(Controller, ALateSoundDeviceGoesOnWhereThePictureEnded) {
    auto media = silent(seconds(10));
    media.has_sound = true;
    Stage stage(media);
    stage.obey(stage.controller.play());
    while (stage.controller.position() < seconds(1))
        stage.pass(10);
    stage.obey(stage.controller.picture_ended());
    EXPECT_TRUE(stage.controller.is<Playing>()); // some still wait to be shown
    while (!stage.controller.is<Ended>())
        stage.controller.tick(stage.now += std::chrono::milliseconds(10));
    auto const last = stage.controller.shown()->pts;

    auto const sound = sound_feed::connect();
    EXPECT_TRUE(std::holds_alternative<StartPictures>(stage.controller.attach_sound(sound.link)));
    EXPECT_LT(stage.controller.position() - last, milliseconds(100));
    EXPECT_TRUE(stage.controller.wants_to_play());
}

TEST(Controller, ASoundDeviceThatOpensDuringTheStartKeepsTheFirstPicture) {
    auto media = silent(seconds(10));
    media.has_sound = true;
    for (std::uint64_t const from : {0, 5}) { // where the film was left
        Stage stage(media);
        if (from > 0) stage.obey(stage.controller.seek(seconds(from)));
        auto const sound = sound_feed::connect();
        EXPECT_TRUE(std::holds_alternative<KeepPictures>(stage.controller.attach_sound(sound.link)));
        EXPECT_EQ(sound.link.clock().wanted_generation, stage.feed.generation);
        EXPECT_TRUE(stage.pass(0));
        EXPECT_EQ(stage.controller.shown()->pts, seconds(from));
    }
}

// A cut from here, or a marker, begins with what the user sees; and that stays when the window's layout changes.
TEST(Controller, APausedFilmStandsWhereItsPictureBegins) {
    auto const place_of = [](auto const& move) {
        Stage stage(silent(seconds(10)));
        stage.pass(0);
        move(stage);
        auto const place = stage.controller.shown()->pts;
        EXPECT_EQ(stage.controller.position(), place);
        stage.obey(stage.controller.restart());
        EXPECT_EQ(stage.controller.position(), place);
        stage.pass(10);
        EXPECT_EQ(stage.controller.shown()->pts, place);
        return place;
    };
    auto const play = [](Stage& stage) {
        stage.obey(stage.controller.play());
        stage.pass(0);
        stage.pass(95);
        stage.controller.pause();
    };
    auto const click = [](Stage& stage) {
        stage.obey(stage.controller.seek(milliseconds(5015)));
        stage.pass(10);
    };
    EXPECT_EQ(place_of(play), milliseconds(80));
    EXPECT_EQ(place_of(click), milliseconds(5040));
}

// A key that is held down: a decoder that is on its way arrives before another one starts.
TEST(Controller, SeeksToTheNewestTargetOnceAPictureIsThere) {
    Stage stage(silent(seconds(100)));
    stage.pass(10);
    stage.obey(stage.controller.seek(seconds(5)));
    for (std::uint64_t const target : {10, 15, 20}) {
        EXPECT_TRUE(std::holds_alternative<KeepPictures>(stage.controller.seek(seconds(target))));
        EXPECT_TRUE(std::holds_alternative<KeepPictures>(stage.controller.go_on()));
        EXPECT_EQ(stage.controller.position(), seconds(target));
    }
    EXPECT_TRUE(stage.pass(10));
    EXPECT_EQ(stage.controller.shown()->pts, seconds(5));
    stage.obey(stage.controller.go_on());
    EXPECT_EQ(stage.feed.from, seconds(20));
    EXPECT_TRUE(stage.pass(10));
    EXPECT_EQ(stage.controller.shown()->pts, seconds(20));
    EXPECT_TRUE(stage.controller.is<Paused>());

    // One that never delivers is given up.
    stage.obey(stage.controller.seek(seconds(50)));
    stage.obey(stage.controller.seek(seconds(60)));
    for (int i = 0; i < 5; ++i)
        stage.controller.tick(stage.now += std::chrono::seconds(1));
    EXPECT_TRUE(std::holds_alternative<StartPictures>(stage.controller.go_on()));
}

TEST(Controller, StepsThroughThePicturesThatAreThere) {
    Stage stage(silent(seconds(100)));
    stage.obey(stage.controller.seek(seconds(10)));
    stage.pass(10);
    auto const step = [&](int by) {
        auto const number = stage.controller.frame_number() + static_cast<std::uint64_t>(by);
        auto const order = stage.controller.seek(stage.controller.start_of_frame(number));
        stage.obey(order);
        EXPECT_TRUE(stage.pass(10));
        EXPECT_EQ(stage.controller.frame_number(), number);
        EXPECT_EQ(stage.controller.position(), stage.controller.shown()->pts);
        return std::holds_alternative<StartPictures>(order);
    };
    for (int i = 0; i < 90; ++i)
        EXPECT_FALSE(step(1));
    int without_decoder = 0;
    while (!step(-1))
        ++without_decoder;
    EXPECT_GE(without_decoder, 20);
    for (int i = 0; i < 20; ++i)
        EXPECT_FALSE(step(-1)); // the decoder began early enough for the next steps
    for (int i = 0; i < 60; ++i)
        EXPECT_FALSE(step(1));

    stage.obey(stage.controller.play());
    stage.pass(0);
    stage.pass(40);
    EXPECT_EQ(stage.controller.position(), stage.controller.shown()->pts);
}

// In a screen recording one may stand for long.
TEST(Controller, EachStepShowsAnotherPicture) {
    auto media = silent(seconds(10));
    media.is_uneven = true;
    media.source.clear();
    Stage stage(media);
    auto& controller = stage.controller;
    stage.look = [](Duration at) {
        return at < seconds(1) ? 0 : at < seconds(4) ? 1 : at.milliseconds() / 40;
    };
    auto const step = [&](int by) { stage.obey(controller.step(by)); };
    auto const arrive = [&] {
        for (int i = 0; i < 10; ++i) {
            stage.pass(10);
            stage.obey(controller.go_on());
        }
        EXPECT_EQ(controller.shown()->pts, controller.position());
        return controller.position();
    };
    arrive();
    struct {
        std::vector<int> presses; // faster than pictures come
        std::uint64_t lands_at;   // ms
    } const cases[] = {
        {{1}, 1000},           {{1, 1, 1}, 4080}, {{-1, -1}, 4000}, {{-1}, 3960},  {{-1}, 960},
        {{1, 1, -1, 1}, 4000}, {{-1, -1}, 960},   {{-1}, 0},        {{-1, -1}, 0}, {{1}, 1000}};
    for (auto const& [presses, lands_at] : cases) {
        for (int const by : presses)
            step(by);
        EXPECT_EQ(arrive(), milliseconds(lands_at));
    }

    // On the way somebody changes his mind.
    for (int const by : {1, -1}) {
        stage.obey(controller.seek(seconds(2)));
        arrive();
        step(by);
        step(by);
        stage.obey(controller.seek(seconds(3)));
        EXPECT_EQ(arrive(), seconds(3));
        step(by);
        stage.obey(controller.play());
        stage.pass(0);
        stage.obey(controller.go_on());
        EXPECT_TRUE(controller.is<Playing>());
        EXPECT_LT(controller.position(), milliseconds(3100));
        controller.pause();
        auto const place = controller.position();
        EXPECT_EQ(arrive(), place);
    }
}

TEST(Controller, CountsPicturesExactly) {
    FrameRate const film{24000, 1001};
    for (auto const& rate :
         {film, {30000, 1001}, {25, 1}, {45000, 1499}, {179, 6}, {1, 5}}) // odd ones are cameras'
        EXPECT_EQ(video_frame::exact_rate(1. * rate.numerator / rate.denominator), rate) << rate.numerator;
    for (auto const& nonsense : {std::optional<double>(), std::optional(0.0), std::optional(90000.0)})
        EXPECT_EQ(video_frame::exact_rate(nonsense), (FrameRate{25, 1}));
    EXPECT_EQ(video_frame::number_at(milliseconds(1020), {}), 26);
    EXPECT_EQ(video_frame::number_at(seconds(1), {30000, 1001}), 30);
    EXPECT_EQ(video_frame::start_of(1, {30000, 1001}), Duration(0, 33'366'666));
    for (std::uint64_t const number : {0ull, 1ull, 123'457ull, 9'000'000'001ull})
        EXPECT_EQ(video_frame::number_at(video_frame::start_of(number, film), film), number);
    EXPECT_EQ(video_frame::number_at(Duration::longest(), film), UINT64_MAX);
    EXPECT_EQ(video_frame::start_of(UINT64_MAX, film), Duration::longest());
}

} // namespace
} // namespace aiselkwin_core::player
