// A window with a few controls for check.py, which uses it as a person would. It says on its standard output
// what changes, one line each.

#include "app/gui/application.h"
#include "app/gui/edit.h"
#include "app/gui/window.h"

#include <cstdio>
#include <fmt/format.h>

using namespace AiSelkwin::gui;

namespace {

void say(std::string const& line) {
    // puts() adds the line feed. The flush is needed because output to a pipe is held back in a
    // buffer, and whoever waits for the line would not get it.
    std::puts(line.c_str());
    std::fflush(stdout);
}

// What has to last from one frame to the next; draw() makes the controls anew each time and reads
// and changes these fields.
struct Sample {
    std::string name, note;
    int sent = 0;
    Texture red, video;
    bool asks = false;
    bool active = false;

    void draw(Ui& ui) {
        if (!active) wait_for_keyboard(ui.context());
        ui.painter().fill(ui.rect(), 0, white);
        field(ui, {20, 20, 380, 54}, "Name", name, false);
        field(ui, {20, 70, 380, 150}, "Note", note, true);
        if (button(ui, {20, 170, 120, 204}, "Send").clicked) say(fmt::format("sent {}", ++sent));
        if (button(ui, {140, 170, 240, 204}, "Ask").clicked) asks = true;
        // Comes after the button that sets the flag, so the dialog is there in the same frame.
        if (asks) ask(ui);
        show_pictures(ui);
        // The picture is delivered later, through the callback. The points are the white ground at
        // 5, 5 and the middles of the two images, 270, 230 and 310, 230.
        if (button(ui, {20, 220, 120, 254}, "Picture").clicked)
            ui.context().ask(TakePicture{[](Picture const& picture) {
                say(fmt::format("picture {}x{} {} {} {}", picture.width, picture.height, pixel(picture, 5, 5),
                                pixel(picture, 270, 230), pixel(picture, 310, 230)));
            }});
        // An Escape that the dialog took in ask() is gone by now, so it gives "answered" and not
        // "escape" as well.
        if (ui.take(Key::Escape)) say("escape");
        for (Event const& event : ui.events())
            if (auto const* dropped = std::get_if<FilesDropped>(&event))
                say(fmt::format("dropped {}", dropped->files.front().string()));
    }

    // Without a window manager nobody else gives it to the window.
    void wait_for_keyboard(Context& context) {
        // Asks again every 0.1 seconds until the window is active. After that draw() does not come
        // here any more, so "active" is said once.
        active = context.window().active;
        if (active) return say("active");
        context.ask(ShowWindow{});
        context.repaint_after(Seconds(0.1));
    }
    static std::string pixel(Picture const& picture, std::size_t x, std::size_t y) {
        // Four bytes for each pixel, row after row without padding; the fourth is not printed.
        // Both coordinates must lie within the picture.
        auto const* const p = &picture.pixels[(y * picture.width + x) * 4];
        return fmt::format("{:02x}{:02x}{:02x}", p[0], p[1], p[2]);
    }
    void show_pictures(Ui& ui) {
        // The textures are made in the first frame and kept, not uploaded again for each one.
        if (!red) {
            red = ui.context().texture("red", Picture{1, 1, {255, 0, 0, 255}});
            // Samples of a full-range picture, and a matrix that only swaps them: red from v, green from u,
            // blue from y.
            static constexpr std::uint8_t samples[] = {10, 10, 10, 10, 128, 255};
            // With y 10, u 128 and v 255 the matrix gives red 255, green 128 and blue 10, which is
            // ff800a in pixel()'s notation.
            video = ui.context().texture(
                "video", VideoPicture{.y = {samples, 2, 2, 2},
                                      .u = {samples + 4, 1, 1, 1},
                                      .v = {samples + 5, 1, 1, 1},
                                      .to_rgb = {{{0, 0, 1, 0}, {0, 1, 0, 0}, {1, 0, 0, 0}}}});
        }
        ui.painter().image(red, {260, 220, 280, 240}, 4);
        ui.painter().image(video, {300, 220, 320, 240});
    }

    static void field(Ui& ui, Rect rect, std::string_view label, std::string& text, bool lines) {
        ui.painter().stroke(rect, 6, 1, black);
        if (edit(ui, rect, label, text,
                 {.name = std::string(label), .margins = Insets::all(6), .lines = lines})
                .changed)
            say(fmt::format("{} {}", label, fmt::join(split(text), "|")));
    }
    static std::vector<std::string> split(std::string const& text) {
        // Starts with one row, so an empty text gives one empty row, and "a\n" gives two, printed
        // as "a|".
        std::vector<std::string> rows(1);
        for (char const c : text)
            if (c == '\n')
                rows.emplace_back();
            else
                rows.back() += c;
        return rows;
    }
    static Response button(Ui& ui, Rect rect, std::string_view label) {
        Response const response = ui.sense(rect, label, Senses::Button, {Role::Button, std::string(label)});
        ui.painter().fill(rect, 8,
                          response.hovered ? Colour{180, 200, 240, 255} : Colour{220, 220, 220, 255});
        if (response.focused) ui.painter().stroke(rect, 8, 2, Colour{40, 80, 200, 255});
        ui.painter().text({rect.left + 10, rect.top + 8}, ui.layout(label, strong(13)), black);
        return response;
    }
    void ask(Ui& ui) {
        ui.modal("ask", {.title = "Sure?", .width = 200}, [&](Ui& box) {
            if (button(box, box.place({180, 34}), "Yes").clicked || box.take(Key::Escape)) {
                asks = false;
                say("answered");
            }
        });
    }
};

} // namespace

int main(int argc, char** argv) {
    Application application(argc, argv, "sample");
    Context context;
    Sample sample;
    // The view needs the window for its cost, but is handed to the constructor before the window
    // exists, hence the detour through a pointer.
    Window* shown_window = nullptr;
    WindowOptions options{.title = "Sample", .size = {400, 300}};
    options.may_close = [] {
        say("closing");
        return true;
    };
    Window window(context, std::move(options), [&](Ui& ui) {
        sample.draw(ui);
        // Goes to the error output, so that these numbers do not get between the lines that are
        // read from the standard output.
        fmt::print(stderr, "frame {:.3f}\n", shown_window->cost().views.count() * 1000);
    });
    // Must be set before show(), as the view dereferences it in each frame.
    shown_window = &window;
    if (auto shown = window.show(); !shown) {
        say(to_text(shown.error()));
        return 1;
    }
    return application.run();
}
