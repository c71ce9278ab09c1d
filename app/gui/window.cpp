/*
 * Runs a Qt window around a Context. Qt events are translated into a queue, the next frame hands
 * that queue to the context and runs the views, and the resulting canvas is painted with OpenGL.
 * What the frame returns then steers the window: cursor, caret, next deadline, and requests such
 * as closing or resizing. Input and wake-ups ask for a frame through request(), which relies on
 * the screen's refresh while the window is exposed and on a timer otherwise. The graphics must be
 * started first, since no frame is drawn without a renderer. Other threads get in through two wake
 * sources that queue a call on the window's thread.
 */
#include "app/gui/window.h"

#include "app/gui/accessibility.h"
#include "app/gui/context_state.h"
#include "app/gui/qt_events.h"
#include "app/gui/renderer.h"
#include "core/base/log.h"
#include "core/base/result.h"

#include <QClipboard>
#include <QCloseEvent>
#include <QDesktopServices>
#include <QGuiApplication>
#include <QIcon>
#include <QInputMethod>
#include <QKeyEvent>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QOpenGLExtraFunctions>
#include <QScreen>
#include <QStyleHints>
#include <QTimer>
#include <QUrl>
#include <QWindow>
#include <ctime>

namespace AiSelkwin::gui {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::gui::window"};

// Time spent blocked, for example in a swap that waits for the refresh, does not advance this
// clock. Readings are meant to be subtracted from each other, and both must come from the same
// thread.
Seconds thread_time() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

Rect rect_of(QRect const& r) {
    return Rect::at({static_cast<float>(r.x()), static_cast<float>(r.y())},
                    {static_cast<float>(r.width()), static_cast<float>(r.height())});
}

// Rounds to the nearest pixel: 613.6 becomes 614, where a plain cast would give 613.
QSize whole(Size size) {
    return {static_cast<int>(std::lround(size.width)), static_cast<int>(std::lround(size.height))};
}

// The switch has no default, so a compiler can warn when a Cursor is added and forgotten here. The
// return after it covers values outside the enumeration.
Qt::CursorShape shape_of(Cursor cursor) {
    switch (cursor) {
    case Cursor::Arrow:
        return Qt::ArrowCursor;
    case Cursor::Hand:
        return Qt::PointingHandCursor;
    case Cursor::Text:
        return Qt::IBeamCursor;
    case Cursor::Move:
        return Qt::SizeAllCursor;
    case Cursor::ResizeAcross:
        return Qt::SizeHorCursor;
    case Cursor::ResizeDown:
        return Qt::SizeVerCursor;
    case Cursor::Wait:
        return Qt::WaitCursor;
    case Cursor::Forbidden:
        return Qt::ForbiddenCursor;
    }
    return Qt::ArrowCursor;
}

// There no window learns or chooses its place, and none comes forward by itself.
bool on_wayland() {
    // The prefix also covers variants of the platform name such as wayland-egl.
    return QGuiApplication::platformName().startsWith(QLatin1String("wayland"));
}

// Qt numbers the modifier keys in one run from Shift to ScrollLock. Pressing Ctrl alone is
// therefore no chord, Ctrl+C is one, and Shift+A is not, because Shift is not among the modifiers
// asked for.
bool is_chord(QKeyEvent const& key) {
    bool const modifier = key.key() >= Qt::Key_Shift && key.key() <= Qt::Key_ScrollLock;
    return !modifier && (key.modifiers() & (Qt::ControlModifier | Qt::AltModifier));
}

QIcon icon_of(Picture const& picture) {
    // This constructor only borrows the pixels, as rows of width times 4 bytes without gaps. The
    // copy below gives the icon memory of its own, so it does not depend on how long the picture
    // lives.
    QImage const image(picture.pixels.data(), static_cast<int>(picture.width),
                       static_cast<int>(picture.height), QImage::Format_RGBA8888);
    return QPixmap::fromImage(image.copy());
}

} // namespace

// The order of the fields matters: renderer_ stands after gl_ and unseen_, so it is destroyed
// before the context and the surface that it needs.
struct Window::Parts : QWindow {
    Parts(Context& context, WindowOptions options, std::function<void(Ui&)> draw);
    ~Parts() override;

    bool event(QEvent* event) override;
    void exposeEvent(QExposeEvent*) override;
    void resizeEvent(QResizeEvent*) override { request(); }
    // Input methods begin anew only with another focus object. So an edit field has one of its own.
    QObject* focusObject() const override {
        // Qt asks through a const method but wants an object it can send events to, hence the
        // casts.
        return typing_ ? const_cast<QObject*>(&editor_as_object()) : const_cast<Parts*>(this);
    }
    QAccessibleInterface* accessibleRoot() const override { return accessibility_.root(); }

    void limit_size();
    bool take_input(QEvent& event);
    void finish_composing();
    void request();
    void deadline_reached();
    void draw_frame();
    std::expected<void, NoGraphics> start_graphics();
    WindowState state() const;
    std::string graphics_card() const { return renderer_ ? renderer_->graphics_card() : std::string(); }
    void carry_out(WindowRequest& request);
    void come_forward();
    void follow_caret(std::optional<Rect> const& caret, bool secret);
    void plan_next(std::optional<Instant> next);

    // Passes whatever Qt sends to the focus object on to the window, so key and input method
    // events take the same path whether or not a field is being edited.
    struct Editor : QObject {
        explicit Editor(Parts& owner) : window(owner) {}
        bool event(QEvent* event) override { return window.event(event); }
        Parts& window;
    };
    QObject const& editor_as_object() const { return editor_; }

    Context& context;
    WindowOptions options;
    std::function<void(Ui&)> draw;
    FrameCost cost;
    std::uint64_t frames = 0;
    aiselkwin_core::WakeSource wake, closer;

private:
    Editor editor_{*this};
    // Whether the last frame reported a caret. It selects the object that focusObject() returns.
    bool typing_ = false;
    std::optional<Rect> caret_;
    bool secret_ = false;
    // Input since the last frame, in the order it came.
    std::vector<Event> events_;
    // One timer with two uses: the deadline that a view set, and the slow beat of a window that is
    // not exposed.
    QTimer deadline_;
    QOpenGLContext gl_;
    QOffscreenSurface unseen_; // for the context while the window is hidden
    std::unique_ptr<Renderer> renderer_;
    // While any wait here, a frame is painted even if the window is not exposed.
    std::vector<TakePicture> pictures_;
    Accessibility accessibility_;
    // Set once a close is accepted. From then on no frame is drawn and may_close is not asked
    // again.
    bool closing_ = false;
};

Window::Parts::Parts(Context& owner, WindowOptions given, std::function<void(Ui&)> views)
    : context(owner), options(std::move(given)), draw(std::move(views)),
      // From any thread; Qt drops the call when the window has gone.
      wake([this] {
          QMetaObject::invokeMethod(
              this, [this] { request(); }, Qt::QueuedConnection);
      }),
      closer([this] {
          QMetaObject::invokeMethod(
              this, [this] { close(); }, Qt::QueuedConnection);
      }),
      accessibility_(*this, context, [this] { request(); }) {
    context.state().wake = wake.wake();
    // Surface type and format must be set before the native window is created. Window, context and
    // offscreen surface share one format, so that the same context can be made current on either
    // surface.
    setSurfaceType(OpenGLSurface);
    QSurfaceFormat format;
    format.setVersion(3, 3);
    format.setProfile(QSurfaceFormat::CoreProfile);
    format.setSwapInterval(1);
    setFormat(format);
    gl_.setFormat(format);
    unseen_.setFormat(format);
    // Each frame plans the next one afresh, so the timer fires once. A coarse Qt timer may be off
    // by 5%, which is 50 ms on a deadline one second away.
    deadline_.setSingleShot(true);
    deadline_.setTimerType(Qt::PreciseTimer);
    QObject::connect(&deadline_, &QTimer::timeout, this, [this] { deadline_reached(); });

    setTitle(QString::fromStdString(options.title));
    limit_size();
    QObject::connect(this, &QWindow::screenChanged, this, [this] { limit_size(); });
    // The smallest size is already set here and wins in each direction: 300 by 500 with a minimum
    // of 400 by 300 opens as 400 by 500.
    resize(whole(options.size).expandedTo(minimumSize()));
    if (options.position) setFramePosition(QPoint(qRound(options.position->x), qRound(options.position->y)));
    if (options.icon) setIcon(icon_of(*options.icon));
}

Window::Parts::~Parts() {
    // The context is only referenced here and may outlive the window, so it must not keep a wake
    // that leads to it.
    context.state().wake = {};
    if (renderer_) gl_.makeCurrent(&unseen_); // its textures go with the context
}

// On a small screen a window that could not be made smaller would hang over its edge.
void Window::Parts::limit_size() {
    // On a screen of 1366 by 768 the frame's room of 32 by 80 leaves 1334 by 688, so a wished
    // minimum of 1400 by 600 becomes 1334 by 600. It is worked out from the options each time, so
    // a larger screen gives the full minimum back.
    auto const least = whole(options.smallest);
    setMinimumSize(screen() ? least.boundedTo(screen()->size() - whole(room_for_frame)) : least);
}

// A frame comes with the screen's next refresh, however often it is asked for until then. A window that
// nobody sees has no refresh; its views still run, slowly, since they also take in what the workers answer.
void Window::Parts::request() {
    // A timer that is due sooner is left alone: with 40 ms remaining it runs on, with 5 s
    // remaining it is cut to 100 ms. Repeated requests therefore cannot keep putting the frame
    // off.
    constexpr std::chrono::milliseconds unseen{100};
    if (isExposed())
        requestUpdate();
    else if (!deadline_.isActive() || deadline_.remainingTimeAsDuration() > unseen)
        deadline_.start(unseen);
}

// An exposed window still waits for the refresh, to stay in step with the screen. A hidden one
// draws right here.
void Window::Parts::deadline_reached() {
    if (isExposed())
        requestUpdate();
    else
        draw_frame();
}

// What was asked for while the window could be seen never comes once it cannot: the views go on without it.
void Window::Parts::exposeEvent(QExposeEvent*) {
    if (isExposed())
        draw_frame();
    else
        request();
}

// Returning true ends the handling, while a break lets QWindow do its own part as well. Events
// sent to the editor object arrive here too.
bool Window::Parts::event(QEvent* event) {
    switch (event->type()) {
    case QEvent::UpdateRequest:
        draw_frame();
        return true;
    case QEvent::Close:
        // Without a may_close function the answer is yes. An ignored close event leaves the window
        // open.
        if (!closing_ && options.may_close && !options.may_close()) {
            event->ignore();
            return true;
        }
        closing_ = true;
        // A deadline still running would otherwise wake a window that draws nothing more.
        deadline_.stop();
        // The program ends with its window. Qt alone would wait for a file dialog that is still open.
        QMetaObject::invokeMethod(
            qApp, [] { QCoreApplication::exit(); }, Qt::QueuedConnection);
        break;
    case QEvent::InputMethodQuery: {
        auto* const query = static_cast<QInputMethodQueryEvent*>(event);
        query->setValue(Qt::ImEnabled, caret_.has_value());
        // For a secret field the input method is asked to hide the text, not to store it and not
        // to predict from it.
        query->setValue(Qt::ImHints, static_cast<int>(secret_ ? Qt::ImhHiddenText | Qt::ImhSensitiveData |
                                                                    Qt::ImhNoPredictiveText
                                                              : Qt::ImhNone));
        if (caret_)
            query->setValue(Qt::ImCursorRectangle,
                            QRectF(caret_->left, caret_->top, caret_->width(), caret_->height()));
        query->accept();
        return true;
    }
    case QEvent::MouseButtonPress:
        // Composing ends before the press is queued, so text that the input method hands over
        // comes ahead of the click. The other way round the click could move the caret first.
        finish_composing();
        take_input(*event);
        return true;
    case QEvent::KeyPress:
        // A shortcut should find the composed text already in its field. Plain keys leave the
        // composing alone.
        if (is_chord(*static_cast<QKeyEvent*>(event))) finish_composing();
        if (take_input(*event)) return true;
        break;
    case QEvent::FocusIn:
    case QEvent::FocusOut:
    case QEvent::WindowStateChange:
    case QEvent::ApplicationPaletteChange:
        // None of these is input for the views, but they change what a frame shows, such as
        // whether the window is active.
        request();
        break;
    default:
        if (take_input(*event)) return true;
    }
    return QWindow::event(event);
}

// False means that translate() did not take the event, and then no frame is asked for. Several
// events between two refreshes collect and reach the views in the same frame.
bool Window::Parts::take_input(QEvent& event) {
    if (!translate(event, events_)) return false;
    event.accept();
    request();
    return true;
}

// Before something leads the keyboard elsewhere: what is being composed stays in the field that it was written in.
// Some input methods hand it over when they are asked to commit it, others when they are reset, none twice.
void Window::Parts::finish_composing() {
    if (!typing_) return;
    // The commit comes first, because a reset may throw the unfinished text away.
    QGuiApplication::inputMethod()->commit();
    QGuiApplication::inputMethod()->reset();
}

// On a surface of its own: Wayland desktops take the size of a window that is drawn before it is shown for that of
// the window with its frame.
std::expected<void, NoGraphics> Window::Parts::start_graphics() {
    // A second call finds the renderer and changes nothing, so show() may be called repeatedly.
    if (renderer_) return {};
    unseen_.create();
    // After create() the format tells the version obtained, not the one asked for. Pairs compare
    // the major number first: 3.2 is refused, 4.0 passes.
    if (!gl_.create() || !gl_.makeCurrent(&unseen_) || gl_.format().version() < std::pair(3, 3))
        return std::unexpected(NoGraphics{"OpenGL 3.3 is missing"});
    auto renderer = Renderer::start(*gl_.extraFunctions());
    if (!renderer) return std::unexpected(NoGraphics{std::move(renderer.error())});
    renderer_ = *std::move(renderer);
    return {};
}

// Needs a renderer, which draw_frame() checks before it calls this.
WindowState Window::Parts::state() const {
    WindowState state;
    state.active = isActive();
    state.minimised = windowStates().testFlag(Qt::WindowMinimized);
    state.maximised = windowStates().testFlag(Qt::WindowMaximized);
    state.full_screen = windowStates().testFlag(Qt::WindowFullScreen);
    state.inner = rect_of(geometry());
    if (!on_wayland()) { // where nobody learns the place of a window
        state.outer = rect_of(frameGeometry());
        QPoint const corner = framePosition();
        // The corner is in Qt's scaled units: (100, 50) at a ratio of 1.5 becomes (150, 75)
        // pixels.
        state.outer_pixels = Point{static_cast<float>(corner.x()), static_cast<float>(corner.y())} *
                             static_cast<float>(devicePixelRatio());
    }
    if (screen()) state.screen = rect_of(screen()->geometry()).size();
    for (QScreen const* one : QGuiApplication::screens())
        state.screens.push_back(rect_of(one->geometry()));
    state.largest_texture = renderer_->largest_texture();
    QStyleHints const& hints = *QGuiApplication::styleHints();
    state.double_click_time = std::chrono::milliseconds(hints.mouseDoubleClickInterval());
    state.double_click_distance = static_cast<float>(hints.mouseDoubleClickDistance());
    return state;
}

void Window::Parts::draw_frame() {
    if (closing_ || !renderer_) return;
    bool const painted = isExposed() || !pictures_.empty();
    // The views run with a current context in either case. A picture needs the window's own
    // surface even while the window is not exposed.
    gl_.makeCurrent(painted ? static_cast<QSurface*>(this) : &unseen_);
    Size const size{static_cast<float>(width()), static_cast<float>(height())};
    auto const density = static_cast<float>(devicePixelRatio());
    Seconds const start = thread_time();
    // The queue is emptied before the views run, so an event that arrives meanwhile is kept for
    // the next frame.
    Frame frame = context.frame({.events = std::exchange(events_, {}),
                                 .now = std::chrono::steady_clock::now(),
                                 .size = size,
                                 .density = density,
                                 .window = state()},
                                draw);
    Seconds const drawn = thread_time();
    if (isExposed() || !pictures_.empty()) {
        // 1093 by 614 at a density of 1.25 is 1366.25 by 767.5, which rounds to 1366 by 768
        // pixels.
        int const pixels_across = static_cast<int>(std::lround(size.width * density));
        int const pixels_down = static_cast<int>(std::lround(size.height * density));
        renderer_->draw(context.state().canvas, size, pixels_across, pixels_down);
        // The list is emptied first, so a picture asked for inside done() waits for another frame.
        // Reading comes before the swap, after which the contents of a back buffer are undefined.
        for (TakePicture& picture : std::exchange(pictures_, {}))
            picture.done(renderer_->read_back(pixels_across, pixels_down));
        if (isExposed()) gl_.swapBuffers(this);
        renderer_->discard_textures();
    }
    // The second part covers painting, reading back and the swap, and is close to zero when
    // nothing was painted.
    cost = {drawn - start, thread_time() - drawn};
    frames++;

    setCursor(shape_of(frame.cursor));
    follow_caret(frame.caret, frame.secret);
    if (QAccessible::isActive()) accessibility_.announce();
    // Planning comes before the requests: closing stops the timer, and a plan made afterwards
    // would start it again.
    plan_next(frame.next);
    for (WindowRequest& request : frame.requests)
        carry_out(request);
}

// Waiting pictures ask for a frame at once. With neither pictures nor a deadline the timer stops,
// and the window rests until something calls request().
void Window::Parts::plan_next(std::optional<Instant> next) {
    if (!pictures_.empty()) return request();
    if (!next) return deadline_.stop();
    // Rounded up, 16.2 ms becomes 17: waking early would draw a frame before its deadline had
    // come. The wait is also capped at a day, 86,400,000 ms, which fits a timer that counts in
    // int. A later deadline is simply planned again then.
    auto const wait = std::chrono::ceil<std::chrono::milliseconds>(*next - std::chrono::steady_clock::now());
    if (wait.count() <= 0)
        request();
    else
        deadline_.start(std::min(wait, std::chrono::milliseconds(std::chrono::hours(24))));
}

void Window::Parts::follow_caret(std::optional<Rect> const& caret, bool secret) {
    if (caret == caret_ && secret == secret_) return;
    bool const typing = caret.has_value();
    caret_ = caret;
    secret_ = secret;
    // typing_ has its new value before the signal goes out, because focusObject() reads it. A
    // caret that only moves keeps the same focus object.
    if (std::exchange(typing_, typing) != typing) Q_EMIT focusObjectChanged(focusObject());
    QGuiApplication::inputMethod()->update(Qt::ImEnabled | Qt::ImCursorRectangle | Qt::ImHints);
}

// Wayland lets no window come forward by itself, but shows a new one in front. A dialog that waits over the window
// comes along: it would lose its place there and stay behind.
void Window::Parts::come_forward() {
    std::vector<QWindow*> dialogs;
    if (on_wayland() && !isActive()) {
        for (QWindow* const other : QGuiApplication::topLevelWindows())
            if (other->transientParent() == this && other->isVisible()) dialogs.push_back(other);
        for (QWindow* const dialog : dialogs)
            dialog->hide();
        hide();
    }
    // Only the minimised flag is cleared, so a maximised or full screen window comes back as it
    // was.
    setWindowStates(windowStates() & ~Qt::WindowMinimized);
    show();
    raise();
    requestActivate();
    for (QWindow* const dialog : dialogs)
        dialog->show();
}

void Window::Parts::carry_out(WindowRequest& request_) {
    // Closing goes through the same event as the user's own, so may_close is asked here too.
    aiselkwin_core::match(
        request_, [&](CloseWindow) { close(); }, [&](ShowWindow) { come_forward(); },
        [&](RequestAttention) { alert(0); },
        [&](SetFullScreen wanted) {
            setWindowStates(windowStates().setFlag(Qt::WindowFullScreen, wanted.on));
        },
        [&](MoveWindow wanted) {
            setFramePosition({qRound(wanted.outer_corner.x), qRound(wanted.outer_corner.y)});
        },
        [&](ResizeWindow wanted) { resize(whole(wanted.inner)); },
        [&](SetClipboard const& wanted) {
            QGuiApplication::clipboard()->setText(QString::fromStdString(wanted.text));
        },
        [&](OpenLink const& wanted) {
            // In strict mode a malformed address yields an empty QUrl, whose scheme fails the test
            // below. QUrl turns the scheme to lower case, so HTTPS passes.
            QUrl const address(QString::fromStdString(wanted.address), QUrl::StrictMode);
            // Only web pages: the desktop would start a program for other kinds of address.
            if (address.scheme() != QLatin1String("https") && address.scheme() != QLatin1String("http"))
                logger.warn("not a web address: {}", wanted.address);
            else if (!QDesktopServices::openUrl(address))
                logger.warn("the desktop opens no browser for {}", wanted.address);
        },
        [&](TakePicture& wanted) {
            // The frame that brought this request is already painted and planned, so another one
            // has to be asked for.
            pictures_.push_back(std::move(wanted));
            request();
        });
}

Window::Window(Context& context, WindowOptions options, std::function<void(Ui&)> draw)
    : parts_(std::make_unique<Parts>(context, std::move(options), std::move(draw))) {}
Window::~Window() = default;

std::string to_text(NoGraphics const& error) {
    return error.reason;
}

std::expected<void, NoGraphics> Window::show() {
    // Graphics come first, so a machine without them gets the error and no empty window.
    TRY(parts_->start_graphics());
    parts_->show();
    return {};
}
// The wake ends in an ordinary close, which may_close can still refuse.
aiselkwin_core::Wake Window::closer() const {
    return parts_->closer.wake();
}
FrameCost Window::cost() const {
    return parts_->cost;
}
std::uint64_t Window::frames() const {
    return parts_->frames;
}
std::string Window::graphics_card() const {
    return parts_->graphics_card();
}

} // namespace AiSelkwin::gui
