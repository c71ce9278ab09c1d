/*
 * Checks what is laid out and painted without a window: sizes and glyphs of texts, and the
 * vertices and draw commands that a frame leaves in the canvas. Most expectations compare two
 * layouts with each other, because absolute sizes would depend on the fonts. LongText is held
 * against a layout of the same text made in one go. The last test is about time instead: whether a
 * frame asks for another one, and when.
 */
#include "app/gui/canvas.h"
#include "app/gui/context_state.h"
#include "app/gui/long_text.h"
#include "core/base/text.h"
#include "tests/support/bench.h"

namespace AiSelkwin::gui {
namespace {

TEST(Text, IsCutToItsRowsAndKeepsItsRowHeightInEveryScript) {
    Context context;
    std::string_view const mixed = "Couper les 10 premières secondes 🎬 日本語の字幕を翻訳してください";
    TextLayout const cut = context.layout(mixed, body(15), {.width = 150, .rows = 2});
    EXPECT_EQ(cut.rows(), 2);
    EXPECT_TRUE(cut.cut());
    EXPECT_LE(cut.width(), 150);
    // Next to the limit of 150 above, this shows that the cut makes use of the room and does not
    // stop far too early.
    EXPECT_GT(cut.width(), 100);
    EXPECT_FALSE(context.layout("short", body(15), {.width = 150, .rows = 2}).cut());

    // The height of a plain Latin row is the measure for the others, even where the glyphs have to
    // come from another font. An empty text is as high, but has no width.
    float const row = context.layout("x", body(15)).height();
    for (std::string_view text : {"日本語", "🎬", "ภาษาไทย", "العربية", ""}) {
        TextLayout const layout = context.layout(text, body(15));
        EXPECT_EQ(layout.height(), row) << text;
        EXPECT_EQ(layout.width() > 0, !text.empty()) << text;
    }
    // Neither text has a space, so both can be parted only between letters.
    EXPECT_GT(context.layout("日本語の字幕を翻訳してください", body(15), {.width = 60}).rows(), 3);
    EXPECT_GT(context.layout("longwordwithoutanyspace", body(15), {.width = 60}).rows(), 1);
}

TEST(Text, KeepsWordsWholeWhereTheyFit) {
    Context context;
    auto const lay_out = [&](std::string_view text, float width) {
        return context.layout(text, body(15), {.width = width, .whole_words = true});
    };
    // Wide enough for "a-" but not for "a-b". If a hyphen were a place to part, the first row
    // would end in "a-"; instead it is as wide as "ffmpeg -i" and "a-b" moves down whole.
    float const width = context.layout("ffmpeg -i a-", body(15)).width() + 1;
    EXPECT_EQ(lay_out("ffmpeg -i a-b", width).width(), context.layout("ffmpeg -i", body(15)).width());
    EXPECT_EQ(lay_out("ffmpeg -i a-b", width).rows(), 2);
    EXPECT_EQ(lay_out("a\nb c", 1000).rows(), 2);
    // The path is wider than a row by itself, so here the word has to be parted after all.
    TextLayout const path = lay_out("-i /films/2026/holidays/beach/evening.mp4", width);
    EXPECT_GT(path.rows(), 2);
    EXPECT_LE(path.width(), width);
}

TEST(Text, CentresEachOfItsRows) {
    Context context;
    std::string_view const text = "i\nWWWW"; // one layout must not pass for the other
    TextLayout const left = context.layout(text, body(15));
    TextLayout const centred = context.layout(text, body(15), {.centred = true});
    EXPECT_EQ(centred.size(), left.size());
    // The "i" stands near the middle of the wide row below it, while that row, being the widest,
    // does not move.
    EXPECT_NEAR(centred.shaped()->glyphs[0].baseline.x, left.width() / 2, 3);
    EXPECT_NEAR(centred.shaped()->glyphs[1].baseline.x, left.shaped()->glyphs[1].baseline.x, 0.1);
}

TEST(Text, ShowsEachLetterAsItself) {
    Context context;
    // The glyph of a letter laid out alone. A ligature such as "fi" or an arrow for "->" would
    // give fewer or other glyphs than its letters do one by one.
    auto const glyph = [&](char letter) {
        return context.layout(std::string(1, letter), body(15)).shaped()->glyphs.at(0).index;
    };
    for (std::string_view text : {"a--b", "->", "<-", "=>", "(c)", "fi", "ffl", "!=", "1/2"}) {
        auto const layout = context.layout(text, body(15));
        std::vector<std::uint32_t> shown, letters;
        std::ranges::transform(layout.shaped()->glyphs, std::back_inserter(shown), &Glyph::index);
        std::ranges::transform(text, std::back_inserter(letters), glyph);
        EXPECT_EQ(shown, letters) << text;
    }
}

TEST(LongText, StandsAsIfItHadBeenLaidOutWhole) {
    std::string text = "A first line.\n\n";
    for (int i = 0; i < 700; i++) // without a line feed: it can only be parted where a row ends
        text += i % 7 == 0 ? "日本語の字幕 "
                           : "wherever " + std::string(static_cast<std::size_t>(i % 9), 'o') + " ";
    for (int i = 0; i < 100; i++)
        text += "\nline " + std::to_string(i) + (i % 10 == 0 ? "\n" : "");
    Context context;
    // Kept through the whole loop, so each step builds on the layout of a text 97 bytes shorter.
    // The steps end in the middle of words, rows and lines alike.
    LongText growing;
    for (std::size_t shown = 0; shown < text.size(); shown += 97) {
        auto const part = aiselkwin_core::text::first_bytes(text, shown);
        growing.lay_out(context, part, body(14), 210);
        TextLayout const whole = context.layout(part, body(14), {.width = 210});
        ASSERT_EQ(growing.size().height, whole.height()) << shown;
        ASSERT_EQ(growing.size().width, whole.width()) << shown;
    }
    // Does not continue the earlier text, so nothing of that may be left: the height is that of
    // one row.
    growing.lay_out(context, "another text", body(14), 210);
    EXPECT_EQ(growing.size().height, context.layout("x", body(14)).height());
}

TEST(LongText, MarksWordsWhereTheyStand) {
    Context context;
    std::string const text = std::string(2000, 'x') + "\nthe words";
    LongText shown;
    shown.lay_out(context, text, body(14), 210);
    // From and to are byte offsets into the text. The long run of "x" puts many parted rows before
    // the line in question, which must not shift the mark.
    auto const marks = shown.marks(context, text.find("words"), text.size());
    ASSERT_EQ(marks.size(), 1);
    EXPECT_EQ(marks[0].bottom, shown.size().height);
    EXPECT_NEAR(marks[0].left, context.layout("the ", body(14)).width(), 5);
    EXPECT_NEAR(marks[0].width(), context.layout("words", body(14)).width(), 1);
}

// The colours of the vertices nearest to a point, of what a view paints.
Colour colour_at(Context& context, Point point) {
    Colour nearest{};
    float shortest = 1e9f;
    // Looks at the lowest layer only. Of vertices equally near the first one counts, and without
    // any the colour stays the default.
    for (Vertex const& vertex : context.state().canvas.layers.at(0).vertices) {
        Point const way = vertex.at - point;
        if (float const distance = std::hypot(way.x, way.y); distance < shortest) {
            shortest = distance;
            nearest = vertex.colour;
        }
    }
    return nearest;
}

TEST(Painter, ColoursEachVertexAndEndsSmoothly) {
    Context context;
    context.frame({}, [](Ui& ui) {
        // The share of white goes from 0 at the top edge, 10, to 1 at the bottom edge, 60; at 35
        // it is a half.
        ui.painter().fill({10, 10, 110, 60}, 8, [](Point p) { return mix(black, white, (p.y - 10) / 50); });
    });
    EXPECT_LT(colour_at(context, {60, 10.5f}).red, 10);
    EXPECT_GT(colour_at(context, {60, 59.5f}).red, 245);
    EXPECT_EQ(colour_at(context, {5, 35}), transparent) << "the outermost vertices fade out";
}

TEST(Painter, PutsAGroundUnderContentThatWasPaintedFirst) {
    Context context;
    context.frame({}, [](Ui& ui) {
        Rect const box = ui.framed(
            "card", Insets::all(10),
            [](Painter const& painter, Rect rect) { painter.clipped(rect).fill(rect, 0, black); },
            [](Ui& card) { card.label("Inside", body(15), white); });
        // The 20 are the insets of 10 above and below the row of text.
        EXPECT_EQ(box.height(), 20 + ui.layout("Inside", body(15)).height());
    });
    auto const& commands = context.state().canvas.layers.at(0).commands;
    ASSERT_EQ(commands.size(), 2u);
    // Indices are handed out in the order of painting, so the ground has the higher ones; its
    // command still has to come first, or it would cover the text.
    EXPECT_GT(commands[0].first_index, commands[1].first_index) << "drawn first, though made last";
}

TEST(Frames, ComeOnlyForAReason) {
    bool on = false;
    float moved = 0;
    Bench bench([&](Ui& ui) {
        Response const send = ui.sense({0, 0, 100, 30}, "send", Senses::Button, {Role::Button, "Send"});
        moved = ui.context().animate(send.id, on, Seconds(0.1));
        ui.tooltip(send, "Sends it");
    });
    EXPECT_FALSE(bench.frame().next);
    bench.act({PointerMoved{{500, 500}}});
    EXPECT_FALSE(bench.frame().next);
    bench.frame({PointerMoved{{50, 15}}});
    Frame const waiting = bench.frame({}, Seconds(0.1));
    ASSERT_TRUE(waiting.next) << "a tooltip is due";
    // The tooltip comes half a second after the pointer, and 0.1 of that has passed.
    EXPECT_EQ(*waiting.next - bench.context.now(), std::chrono::milliseconds(400));
    // A frame without a given time moves the clock on by more than what is left, so the tooltip is
    // due.
    bench.frame();
    EXPECT_TRUE(bench.shows("Sends it"));
    on = true;
    EXPECT_TRUE(bench.frame().next) << "an animation runs";
    EXPECT_EQ(moved, 0) << "and begins now, not when the last frame was drawn";
    bench.frame({}, Seconds(0.05));
    // 0.05 of 0.1 seconds is half the way. The next frame reaches the end, and no further one is
    // asked for.
    EXPECT_NEAR(moved, 0.5, 0.01);
    EXPECT_FALSE(bench.frame().next);
}

} // namespace
} // namespace AiSelkwin::gui
