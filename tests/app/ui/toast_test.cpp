#include "app/ui/look/toast.h"
#include "core/i18n.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using ui::test::Screen;
using ui::toast::FailedKeyWrite;

namespace {

struct Notice {
    ui::toast::Toast toast{};
    gui::Instant now{};
    Screen screen{[this](gui::Ui& ui) {
        now = ui.context().now();
        toast.draw(ui);
    }};
    bool shows(std::string_view text) {
        screen.frame();
        return screen.context.last().shows(text);
    }
};

} // namespace

TEST(Toast, GoesAwayByItself) {
    Notice notice;
    notice.toast.set("File created", notice.now);
    EXPECT_TRUE(notice.shows("File created"));
    EXPECT_TRUE(notice.screen.after(3.9).next) << "nothing would take it away from an idle window";
    EXPECT_TRUE(notice.shows("File created"));
    notice.screen.after(0.2);
    EXPECT_FALSE(notice.shows("File created"));
}

TEST(Toast, OneNoticeStandsForAllKeysThatWereNotStored) {
    namespace i18n = aiselkwin_core::i18n;
    Notice notice;
    auto const write = [] { return std::make_shared<std::atomic<std::uint64_t>>(1); };
    auto const first = write(), second = write(), third = write();
    auto const shows_it = [&] {
        return notice.shows(i18n::tr_args("Settings.KeyNotSaved", {"it is locked"}));
    };
    auto const tell = [&](FailedKeyWrite failed) {
        notice.toast.show_key_not_saved({std::move(failed)}, "it is locked", notice.now);
    };

    tell({first, 1});
    tell({second, 1});
    ++*first;
    notice.toast.drop_superseded();
    EXPECT_TRUE(shows_it());
    ++*second;
    notice.toast.drop_superseded();
    EXPECT_FALSE(shows_it());

    tell({first, 2});
    notice.toast.set("File created", notice.now); // it tells of no key
    notice.toast.drop_superseded();
    EXPECT_TRUE(notice.shows("File created"));
    tell({third, 1});
    ++*third;
    notice.toast.drop_superseded();
    EXPECT_FALSE(shows_it());
}
