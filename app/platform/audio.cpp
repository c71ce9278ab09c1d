#include "app/platform/audio.h"

#include "core/base/log.h"

#include <SDL.h>
#include <expected>
#include <mutex>
#include <string>

namespace AiSelkwin::platform::audio {

namespace {

namespace core = aiselkwin_core;
using core::player::SoundLink;
using core::player::SoundOutputEnd;

constexpr core::log::Logger logger{"AiSelkwin::platform::audio"};

// The player's clock moves when samples are asked for: every 11 ms, well below the time a picture is shown.
// SDL's own choice of 85 ms would skip every second picture of a film.
constexpr Uint16 frames_a_buffer = 512;
constexpr auto longest_wait_for_previous = std::chrono::seconds(2);
constexpr auto longest_close = std::chrono::seconds(2); // a sound server that hangs must not keep the window

// SDL's list of devices is not made for two threads at once.
std::mutex& sdl_lock() {
    static auto& mutex = *new std::mutex;
    return mutex;
}

// The device as the player's samples are: SDL converts to what the hardware wants.
class Device {
public:
    static std::expected<std::unique_ptr<Device>, std::string> open() {
        std::lock_guard const lock(sdl_lock());
        SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1"); // else Ctrl+C and SIGTERM no longer end the program
        SDL_SetHint(SDL_HINT_AUDIO_DEVICE_APP_NAME, "AiSelkwin");
        if (!SDL_WasInit(SDL_INIT_AUDIO) && SDL_InitSubSystem(SDL_INIT_AUDIO) != 0)
            return std::unexpected(std::string(SDL_GetError()));
        std::unique_ptr<Device> device(new Device(core::player::sound_feed::connect()));
        SDL_AudioSpec wanted{};
        wanted.freq = static_cast<int>(core::player::sound_rate);
        wanted.format = AUDIO_F32SYS;
        wanted.channels = 2;
        wanted.samples = frames_a_buffer;
        wanted.callback = fill;
        wanted.userdata = device.get();
        device->id_ = SDL_OpenAudioDevice(nullptr, 0, &wanted, nullptr, 0);
        if (device->id_ == 0) return std::unexpected(std::string(SDL_GetError()));
        SDL_AddEventWatch(watch, device.get());
        SDL_PauseAudioDevice(device->id_, 0);
        return device;
    }
    ~Device() {
        if (id_ == 0) return;
        std::lock_guard const lock(sdl_lock());
        SDL_DelEventWatch(watch, this);
        SDL_CloseAudioDevice(id_);
    }
    Device(Device const&) = delete;
    Device& operator=(Device const&) = delete;

    [[nodiscard]] SoundLink const& link() const { return link_; }

private:
    explicit Device(core::player::SoundEnds ends)
        : output_(std::move(ends.output)), link_(std::move(ends.link)) {}

    static void fill(void* self, Uint8* buffer, int size) {
        static_cast<Device*>(self)->output_.pull_samples(
            {reinterpret_cast<float*>(buffer), static_cast<std::size_t>(size) / sizeof(float)});
    }

    // The player goes on by its own clock once the device is gone, and the window opens a new one.
    static int watch(void* self, SDL_Event* event) {
        auto* const device = static_cast<Device*>(self);
        if (event->type != SDL_AUDIODEVICEREMOVED || event->adevice.iscapture ||
            event->adevice.which != device->id_)
            return 0;
        device->link_.clock().lost = true;
        logger.warn("the sound card is gone: the video plays on muted");
        return 0;
    }

    SoundOutputEnd output_;
    SoundLink link_;
    SDL_AudioDeviceID id_ = 0;
};

} // namespace

SoundOutput::SoundOutput(core::Wake wake, core::Receiver<Closed> previous) {
    auto [answer, receiver] = core::channel<Link>(std::move(wake));
    auto [running, stop] = core::channel<Closed>();
    link = std::move(receiver);
    running_ = std::move(running);
    auto thread = core::start_thread("audio-output", [opened = opened_, answer = std::move(answer),
                                                      stop = std::move(stop),
                                                      previous = std::move(previous)]() mutable {
        run(*opened, std::move(answer), std::move(stop), std::move(previous));
    });
    if (thread)
        thread_ = *thread;
    else
        logger.warn("no thread for the sound output ({}): the video plays muted", thread.error().detail);
}

void SoundOutput::run(std::atomic<bool>& opened, core::Sender<Link> answer, core::Receiver<Closed> stop,
                      core::Receiver<Closed> previous) {
    auto const closed = previous.receive_for(longest_wait_for_previous);
    if (!closed && closed.error() == core::Nothing::Yet)
        logger.warn("the previous sound output did not close within 2s: opening anyway");
    auto const device = Device::open();
    if (!device) logger.warn("the sound output could not open ({}): the video plays muted", device.error());
    opened = true;
    answer.send(device ? Link((*device)->link()) : Link());
    answer.close();
    (void)stop.receive();
}

SoundOutput::~SoundOutput() {
    if (!thread_ || !running_) return; // no thread, or moved from
    running_.close();
    if (!*opened_)
        logger.info("the sound output is still opening: its thread ends on its own");
    else if (!thread_->join_for(longest_close))
        logger.warn("the sound output did not close in time: it is left behind");
}

} // namespace AiSelkwin::platform::audio
