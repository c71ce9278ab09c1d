/*
 * Runs HTTP exchanges on one thread that owns libcurl, while callers only exchange messages with
 * it. start() makes a Shared and a channel and posts the work that prepares the handle; the
 * callbacks then push the head and the body pieces into the channel, from which next() takes them.
 * Requests to resume or abandon are posted too and run in the order of posting, so the handles are
 * used on the network thread alone. At the end finish() notes a failure before release() closes
 * the channel.
 */
#include "core/net/transfer.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/base/thread.h"
#include "core/version.h"

#include <array>
#include <csignal>
#include <cstring>
#include <curl/curl.h>
#include <fmt/format.h>
#include <map>
#include <mutex>

namespace aiselkwin_core::net {

using client::ClientError;

// libcurl holds a bare pointer to this, so it must outlive the handle: active_ keeps a reference
// until remove() has released it.
struct Transfer::Shared {
    TransferOptions options;
    Sender<Event> events;
    // The network thread waits for the caller to make room; the caller then asks it to go on.
    std::atomic<bool> paused = false;
    // Counts pieces of the body that next() has not taken yet; the head is left out.
    std::atomic<int> pieces_waiting = 0;
    std::optional<ClientError> failure; // written before the channel closes, read after

    // What follows belongs to the network thread.
    CURL* easy = nullptr;
    curl_slist* headers = nullptr;
    std::array<char, CURL_ERROR_SIZE> error{};
    AnswerHead head;
    bool head_complete = false;

    ~Shared() { release(); }
    void prepare();
    void release();
    void finish(CURLcode result);
};

namespace {

// libcurl hands over at most 16 KiB at a time, so a caller is never more than 4 MiB behind.
constexpr int pieces_in_advance = 256;
constexpr long receive_buffer = 64 * 1024;

// libcurl calls this once per line, the status line included. A new status line starts the head
// afresh, so the headers of an interim answer such as 100 do not mix with the real ones.
std::size_t take_header_line(char* data, std::size_t, std::size_t size, void* user) {
    auto& shared = *static_cast<Transfer::Shared*>(user);
    if (shared.head_complete) return size; // a trailer
    auto const line = text::trim_end(std::string_view(data, size));
    if (line.starts_with("HTTP/")) {
        auto const words = text::split(line, ' ');
        shared.head = {};
        if (words.size() > 1) shared.head.status = numbers::parse<std::uint16_t>(words[1]).value_or(0);
    } else if (!line.empty()) {
        if (auto const header = text::split_once(line, ":"))
            shared.head.headers.emplace_back(header->first, text::trim(header->second));
    } else if (shared.head.status >= 200) { // below: an interim answer, the real one follows
        shared.head_complete = true;
        Transfer::Event event = std::move(shared.head);
        shared.events.try_send(event);
    }
    return size;
}

// Returning anything but `size` makes libcurl end the exchange with a write error, except for the
// pause value: then it keeps the piece and offers it again later.
std::size_t take_body(char* data, std::size_t, std::size_t size, void* user) {
    auto& shared = *static_cast<Transfer::Shared*>(user);
    Transfer::Event piece = std::string(data, size);
    auto sent = shared.events.try_send(piece);
    if (sent == Sent::Full) {
        // Say so first and look again: the caller may have made room in between, and would never wake us.
        shared.paused = true;
        sent = shared.events.try_send(piece);
        if (sent == Sent::Full) return CURL_WRITEFUNC_PAUSE;
        shared.paused = false;
    }
    if (sent != Sent::Yes) return 0;
    // The caller may have taken the piece already, so for a moment the count can be one too low.
    ++shared.pieces_waiting;
    return size;
}

// The thread that owns libcurl. It starts with the first request and lasts as long as the program.
class NetworkThread {
public:
    // `running` is set only once the thread has started, so after a failed start the next call
    // tries again. From then on the object is never deleted, and the plain pointer stays valid.
    static std::expected<NetworkThread*, std::string> get() {
        static std::mutex mutex;
        static NetworkThread* running = nullptr;
        std::lock_guard const lock(mutex);
        if (running) return running;
        curl_global_init(CURL_GLOBAL_DEFAULT);
        auto started = std::unique_ptr<NetworkThread>(new NetworkThread);
        if (!started->multi_) return std::unexpected("libcurl does not start");
        auto const thread = start_thread("slk-net", [network = started.get()] { network->run(); });
        if (!thread) return std::unexpected(thread.error().detail);
        return running = started.release();
    }

    ~NetworkThread() { curl_multi_cleanup(multi_); }

    void add(std::shared_ptr<Transfer::Shared> transfer) {
        post([this, transfer = std::move(transfer)] {
            transfer->prepare();
            // Entered before libcurl gets the handle, since run() looks up each finished handle
            // here.
            active_[transfer->easy] = transfer;
            curl_multi_add_handle(multi_, transfer->easy);
        });
    }
    // If the exchange has ended meanwhile, `easy` is null and remove() finds nothing.
    void abandon(std::shared_ptr<Transfer::Shared> transfer) {
        post([this, transfer = std::move(transfer)] { remove(transfer->easy); });
    }
    // Posted work runs after the callback has returned, so going on cannot overtake the pause it
    // answers. By then the exchange may be over, hence the test for null.
    void resume(std::shared_ptr<Transfer::Shared> transfer) {
        post([transfer = std::move(transfer)] {
            if (transfer->easy) curl_easy_pause(transfer->easy, CURLPAUSE_CONT);
        });
    }

private:
    NetworkThread() : multi_(curl_multi_init()) {}

    void post(std::function<void()> work) {
        {
            std::lock_guard const lock(mutex_);
            work_.push_back(std::move(work));
        }
        // A wake-up sent while the thread is not polling ends its next poll at once, so work added
        // after the swap in run() is not left waiting.
        curl_multi_wakeup(multi_);
    }

    void remove(CURL* easy) {
        auto const found = active_.find(easy);
        if (found == active_.end()) return;
        // libcurl wants the handle taken out before release() cleans it up. The reference goes
        // last, as it may be the only one.
        curl_multi_remove_handle(multi_, easy);
        found->second->release();
        active_.erase(found);
    }

    void run() {
        sigset_t broken_pipe; // OpenSSL writes without asking for an error in its place
        sigemptyset(&broken_pipe);
        sigaddset(&broken_pipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);
        for (;;) {
            std::vector<std::function<void()>> work;
            {
                std::lock_guard const lock(mutex_);
                work.swap(work_);
            }
            for (auto const& step : work)
                step();
            int running = 0;
            curl_multi_perform(multi_, &running);
            int left = 0;
            while (CURLMsg const* const message = curl_multi_info_read(multi_, &left)) {
                if (message->msg != CURLMSG_DONE) continue;
                auto* const easy = message->easy_handle;
                // finish() comes first for two reasons: remove() makes `message` invalid, and it
                // closes the channel, after which the caller may read the failure.
                active_.at(easy)->finish(message->data.result);
                remove(easy);
            }
            curl_multi_poll(multi_, nullptr, 0, 60'000, nullptr);
        }
    }

    CURLM* multi_;
    std::mutex mutex_;
    std::vector<std::function<void()>> work_;
    std::map<CURL*, std::shared_ptr<Transfer::Shared>> active_;
};

} // namespace

void Transfer::Shared::prepare() {
    auto const& request = options.request;
    easy = curl_easy_init();
    // libcurl copies the texts it is given, so temporaries will do. The body is the exception and
    // has to stay in `options.request` until release().
    auto const set = [this](CURLoption option, auto value) { curl_easy_setopt(easy, option, value); };
    set(CURLOPT_URL, request.url.text().c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_PATH_AS_IS, 1L); // what was checked is what is asked for
    set(CURLOPT_USERAGENT, fmt::format("AiSelkwin/{}", program_version).c_str());
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L); // else stopping during a name look-up blocks this thread until it ends
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(options.connect_timeout.count()));
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(options.overall_timeout.count()));
    set(CURLOPT_BUFFERSIZE, receive_buffer);
    set(CURLOPT_ERRORBUFFER, error.data());
    set(CURLOPT_HEADERFUNCTION, &take_header_line);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &take_body);
    set(CURLOPT_WRITEDATA, this);
    if (options.certificates) set(CURLOPT_CAINFO, options.certificates->c_str());
    if (options.proxy) set(CURLOPT_PROXY, options.proxy->c_str());

    // Without NOBODY libcurl would wait for a body that a HEAD never brings. In the other branch
    // the POST fields carry the body, even an empty one, and the method's own name replaces POST;
    // a plain GET needs neither.
    if (request.method == "HEAD") {
        set(CURLOPT_NOBODY, 1L);
    } else if (request.method != "GET" || !request.body.empty()) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        set(CURLOPT_POSTFIELDS, request.body.data());
        set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    }
    // An empty value takes away what libcurl would add by itself: a form's type, and a second's wait for
    // servers that do not know "100-continue".
    headers = curl_slist_append(headers, "Expect:");
    headers = curl_slist_append(headers, "Content-Type:");
    for (auto const& header : request.headers) {
        SecretText line(header.name);
        // A name followed by ";" is libcurl's way to send a header without a value; with ":" it
        // would be left out.
        line.append(header.text().empty() ? ";" : ": ");
        line.append(header.text());
        // libcurl reads up to a zero byte, so one is added; its length is given because the
        // literal alone would make an empty view. The list holds a copy of the line, which
        // release() wipes.
        line.append(std::string_view("\0", 1));
        headers = curl_slist_append(headers, line.view().data());
    }
    set(CURLOPT_HTTPHEADER, headers);
}

// The handle goes first, as it still points to the header list and the body. Closing the channel
// comes last, as it tells the caller that the outcome is settled. A later call, from the
// destructor, finds both pointers null.
void Transfer::Shared::release() {
    curl_easy_cleanup(std::exchange(easy, nullptr));
    for (auto const* line = headers; line; line = line->next)
        wipe(line->data, std::strlen(line->data));
    curl_slist_free_all(std::exchange(headers, nullptr));
    options.request = {};
    events.close();
}

// Needs the handle, so it must run before release(). Success leaves `failure` empty, which next()
// reports as a plain end.
void Transfer::Shared::finish(CURLcode result) {
    if (result == CURLE_OK) return;
    curl_off_t sent_after = 0; // set once the connection, with its handshake, stands
    curl_easy_getinfo(easy, CURLINFO_PRETRANSFER_TIME_T, &sent_after);
    bool const connected = sent_after > 0;
    if (result == CURLE_OPERATION_TIMEDOUT)
        failure = client::TimedOut{connected};
    else
        failure = client::Network{error[0] != '\0' ? error.data() : curl_easy_strerror(result), connected};
}

std::expected<void, std::string> start_network_thread() {
    TRY(NetworkThread::get());
    return {};
}

std::expected<Transfer, std::string> Transfer::start(TransferOptions options) {
    auto* const network = TRY(NetworkThread::get());
    auto [sender, receiver] = channel<Event>({}, pieces_in_advance);
    auto shared = std::make_shared<Shared>();
    shared->options = std::move(options);
    shared->events = std::move(sender);
    network->add(shared);
    return Transfer(std::move(shared), std::move(receiver));
}

Transfer& Transfer::operator=(Transfer&& other) noexcept {
    if (this != &other) {
        abandon();
        shared_ = std::move(other.shared_);
        events_ = std::move(other.events_);
    }
    return *this;
}

Transfer::~Transfer() {
    abandon();
}

void Transfer::abandon() {
    events_ = {};
    // Moving shared_ away makes a second call do nothing. get() has succeeded before, since only
    // start() makes a Shared.
    if (shared_) (*NetworkThread::get())->abandon(std::move(shared_));
}

// A full channel holds 256 events. A paused exchange goes on once no more than 128 pieces wait,
// and the atomic exchange of `paused` lets one resume be posted per pause.
std::expected<std::optional<Transfer::Event>, ClientError>
Transfer::next(std::optional<std::chrono::milliseconds> idle_timeout, CancelToken const& token) {
    std::optional<Event> event;
    if (idle_timeout) {
        auto received = events_.receive_for(*idle_timeout, token);
        if (!received && received.error() == Nothing::Yet) return std::unexpected(client::TimedOut{});
        if (received) event = *std::move(received);
    } else {
        event = events_.receive(token);
    }
    // Not for every piece: the threads would only wake each other.
    if (event && std::holds_alternative<std::string>(*event) &&
        --shared_->pieces_waiting <= pieces_in_advance / 2 && shared_->paused.exchange(false))
        (*NetworkThread::get())->resume(shared_);
    // Looked at only when no event came, so a failure does not hide an event that was received.
    if (!event && shared_->failure) return std::unexpected(*shared_->failure);
    return event;
}

} // namespace aiselkwin_core::net
