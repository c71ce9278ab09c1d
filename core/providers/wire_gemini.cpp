/*
 * Speaks Gemini's generateContent format, in which messages are lists of parts and the assistant
 * is called "model". The model's name goes into the address, so it is checked there, and a request
 * is built from turns, system text and past tool steps. The reader turns the first candidate of
 * each event into deltas and stores its parts untouched. These parts return as a step's received
 * value: they are sent again as the model's message, and the ids of the calls in them are copied
 * to the matching answers. The rest reads refusals, including the wait that the service may state
 * in the body.
 */
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/providers/base_address.h"
#include "core/providers/wire.h"

#include <algorithm>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers {

using std::chrono::nanoseconds;

namespace {

std::expected<std::string, ProviderError> address(std::string_view base, std::string_view model) {
    // Both "abc" and "models/abc" lead to "/models/abc:streamGenerateContent", while
    // "tunedModels/abc" keeps its own collection.
    auto name = text::trim(model);
    std::string_view collection = "models/";
    for (std::string_view const prefix : {"tunedModels/", "models/"}) {
        if (!name.starts_with(prefix)) continue;
        collection = prefix;
        name.remove_prefix(prefix.size());
        // One prefix is taken off at most. What remains of "models/models/abc" still has a slash
        // and is refused below.
        break;
    }
    auto const fits = [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || c == '-' || c == '.' || c == '_';
    };
    // The name is put into the address without escaping, so a slash, a question mark or a space
    // would change where the request goes.
    if (name.empty() || !std::ranges::all_of(name, fits))
        return std::unexpected(NotSent{"a model name a URL cannot carry"});
    return std::string(trim_trailing_slashes(base))
        .append("/")
        .append(collection)
        .append(name)
        .append(":streamGenerateContent?alt=sse");
}

Json text_part(std::string_view text) {
    return {{"text", text}};
}

Json image_part(ChatImage const& image) {
    return {{"inline_data", {{"mime_type", image.media_type}, {"data", base64(image.data)}}}};
}

// Keeps the order of the messages, each with its text before its images. Unlike a format that
// joins the texts, every message keeps a part of its own.
Json content_of(Turn const& turn) {
    auto parts = Json::array();
    for (auto const* const message : turn.messages) {
        if (!text::trim(message->text).empty()) parts.push_back(text_part(message->text));
        for (auto const& image : message->images)
            parts.push_back(image_part(image));
    }
    return {{"role", turn.role == ChatRole::User ? "user" : "model"}, {"parts", std::move(parts)}};
}

Json parts_of(ToolStep const& step) {
    // The parts as the model sent them come first, since they may hold members that the step's
    // text and calls lack, such as the ids of calls.
    if (step.received) return *step.received;
    auto parts = Json::array();
    if (!text::trim(step.text).empty()) parts.push_back(text_part(step.text));
    for (auto const& call : step.calls)
        parts.push_back(
            {{"functionCall", {{"name", call.name}, {"args", arguments_object(call.arguments)}}}});
    return parts;
}

// Writes one functionResponse for each answered call. The ids are looked up in the parts that are
// sent as the model's message, so both messages of a step agree.
Json responses_to(ToolStep const& step, Json const& model_parts) {
    std::vector<Json const*> calls;
    for (auto const& part : model_parts)
        if (auto const* const call = json::member(part, "functionCall")) calls.push_back(call);

    auto parts = Json::array();
    for (std::size_t i = 0; i < std::min(step.calls.size(), step.answers.size()); ++i) {
        // The step's calls and the functionCall parts are matched by position: the second answer
        // takes the id of the second functionCall, however many text parts lie between. A part
        // without a call is not counted.
        Json response = {{"name", step.calls[i].name}, {"response", {{"result", step.answers[i]}}}};
        // A call that came with an id is answered under it; the others by their name and order.
        auto const* const id = i < calls.size() ? json::member(*calls[i], "id") : nullptr;
        if (id) response["id"] = *id;
        parts.push_back({{"functionResponse", std::move(response)}});
    }
    // The images come after all the responses, led by a note, as the responses themselves carry
    // just text.
    if (auto const note = image_note(step)) {
        parts.push_back(text_part(*note));
        for (auto const& images : step.images)
            for (auto const& image : images)
                parts.push_back(image_part(image.picture));
    }
    return parts;
}

// Copies the name and description, with null for a missing one. A tool that takes no arguments is
// declared without "parameters".
Json declaration_of(Json const& tool) {
    Json declaration;
    for (auto const* const key : {"name", "description"}) {
        auto const* const value = json::member(tool, key);
        declaration[key] = value ? *value : Json();
    }
    auto const* const parameters = json::member(tool, "parameters");
    auto const* const properties = json::member(parameters, "properties"); // the service refuses empty ones
    if (properties && properties->is_object() && !properties->empty())
        declaration["parameters"] = *parameters;
    return declaration;
}

std::expected<Json, ProviderError> body(ActiveProvider const&, ProviderRequest const& request,
                                        ToolOffer const* offer) {
    auto contents = Json::array();
    auto const conversation = TRY(turns(request.messages));
    for (auto const& turn : conversation)
        contents.push_back(content_of(turn));
    auto body = Json::object();
    // Indexing a missing key creates it, so the inner object comes into being here. Without system
    // text the member is left out.
    if (auto const system = system_text(request.messages); !system.empty())
        body["systemInstruction"]["parts"] = Json::array({text_part(system)});
    if (offer) {
        for (auto const& step : offer->steps) {
            auto parts = parts_of(step);
            // This has to happen before the next line moves the parts away.
            auto responses = responses_to(step, parts);
            contents.push_back({{"role", "model"}, {"parts", std::move(parts)}});
            contents.push_back({{"role", "user"}, {"parts", std::move(responses)}});
        }
        auto declarations = Json::array();
        for (auto const& tool : offer->tools)
            declarations.push_back(declaration_of(tool));
        // All declarations go into a single entry of the list.
        body["tools"] = Json::array({Json{{"functionDeclarations", std::move(declarations)}}});
    }
    body["contents"] = std::move(contents);
    return body;
}

// "13s" or "1.5s"
std::optional<nanoseconds> parse_duration(std::string_view text) {
    // Works on whole numbers to avoid rounding: the digits before the point are seconds, those
    // after it are filled up to nanoseconds.
    text = text::trim(text);
    if (!text.ends_with('s')) return std::nullopt;
    text.remove_suffix(1);
    auto const point = text.find('.');
    // Without a point, find gives npos and substr takes the whole text.
    auto const seconds = numbers::parse<std::uint64_t>(text.substr(0, point));
    std::string fraction(point == text.npos ? "0" : text.substr(point + 1));
    // Refuses "1.s", which has no digits after the point, and fractions finer than a nanosecond.
    if (!seconds || fraction.empty() || fraction.size() > 9) return std::nullopt;
    // Zeros on the right make the digits a count of nanoseconds: "5" from "1.5s" becomes
    // 500000000.
    fraction.resize(9, '0');
    auto const rest = numbers::parse<std::uint32_t>(fraction);
    if (!rest) return std::nullopt;
    constexpr std::uint64_t more_than_useful = 1'000'000;
    // The limit also keeps the sum in range: a million seconds are 10^15 nanoseconds, while a
    // number near the top of 64 bits would overflow when converted.
    return std::chrono::seconds(std::min(*seconds, more_than_useful)) + nanoseconds(*rest);
}

// Gives the first delay that can be read; an entry with an unreadable one is passed over.
std::optional<nanoseconds> retry_delay(Json const& details) {
    for (auto const& detail : details) {
        if (json::as_text(json::member(detail, "@type")) != "type.googleapis.com/google.rpc.RetryInfo")
            continue;
        auto const delay = parse_duration(json::as_text(json::member(detail, "retryDelay")).value_or(""));
        if (delay) return delay;
    }
    return std::nullopt;
}

ProviderError refusal(std::uint16_t status, std::string_view body, std::optional<nanoseconds> retry_after) {
    auto const answer = json::parse(body, json::DuplicateKeys::LastWins);
    auto const* const found = answer ? json::member(json::member(*answer, "error"), "details") : nullptr;
    // A body that is not JSON or has no list of details counts as one with no details, so the
    // status still decides.
    auto const details = found && found->is_array() ? *found : Json::array();
    // A wait that the caller already knows goes before the one in the body.
    if (!retry_after) retry_after = retry_delay(details);
    // Holds for a wait from either source: "7200s" is cut to one hour.
    if (retry_after) retry_after = std::min<nanoseconds>(*retry_after, std::chrono::hours(1));
    bool const bad_key = std::ranges::any_of(details, [](Json const& detail) {
        return json::as_text(json::member(detail, "reason")) == "API_KEY_INVALID";
    });
    // The service reports a bad key with 400, which by status alone would not point to the key.
    if (status == 400 && bad_key) return KeyRefused{status};
    return error_for_status(status, "", retry_after);
}

// The user is shown one of these names, never a server's own text.
ContentFiltered filtered(std::string_view reason) {
    constexpr std::string_view names[] = {"SAFETY", "RECITATION",   "BLOCKLIST", "PROHIBITED_CONTENT",
                                          "SPII",   "IMAGE_SAFETY", "LANGUAGE"};
    auto const* const name = std::ranges::find(names, reason);
    return {name == std::end(names) ? "OTHER" : *name};
}

// Reads one answer. The stored parts and the count of calls run on from event to event, so a new
// answer needs a new reader.
class Reader final : public EventReader {
public:
    std::expected<std::vector<AnswerDelta>, ProviderError> read(Json const& event) override {
        auto const* const error = json::member(event, "error");
        if (error && !error->is_null()) return std::unexpected(error_for_code(json::member(error, "code")));
        // A blocked prompt is reported beside the candidates, so it is checked before their
        // absence is taken as an event with nothing to say.
        auto const blocked =
            json::as_text(json::member(json::member(event, "promptFeedback"), "blockReason")).value_or("");
        if (!blocked.empty() && blocked != "BLOCK_REASON_UNSPECIFIED")
            return std::unexpected(filtered(blocked));
        auto const* const candidates = json::member(event, "candidates");
        if (!candidates || !candidates->is_array() || candidates->empty()) return {};
        auto const& candidate = candidates->front();

        auto const reason = json::as_text(json::member(candidate, "finishReason")).value_or("");
        if (reason == "MALFORMED_FUNCTION_CALL")
            return std::unexpected(Unreadable{"a tool call that the model did not write properly"});
        // Two reasons end an answer normally. An empty or unspecified one means that more follows,
        // and anything else is an error raised before this event's parts are read or stored.
        bool const finished = reason == "STOP" || reason == "MAX_TOKENS";
        if (!finished && !reason.empty() && reason != "FINISH_REASON_UNSPECIFIED")
            return std::unexpected(filtered(reason));
        std::vector<AnswerDelta> deltas;
        if (auto const* const parts = json::member(json::member(candidate, "content"), "parts");
            parts && parts->is_array())
            read_parts(*parts, deltas);
        // The order is fixed: an event with text and "MAX_TOKENS" gives TextPiece, LengthCut,
        // Finished.
        if (reason == "MAX_TOKENS") deltas.emplace_back(LengthCut{});
        if (finished) deltas.emplace_back(Finished{});
        return deltas;
    }

    Json received() const override { return parts_; }

private:
    void read_parts(Json const& parts, std::vector<AnswerDelta>& deltas) {
        // However many thoughts an event holds, they give one Thinking, placed before the text and
        // calls, which keep their order.
        bool thinks = false;
        std::vector<AnswerDelta> pieces;
        for (auto const& part : parts) {
            // Stored whole and before it is interpreted, so members that are not read here go back
            // too.
            parts_.push_back(part);
            auto text = json::as_text(json::member(part, "text")).value_or("");
            if (json::as_boolean(json::member(part, "thought")).value_or(false))
                thinks |= !text.empty();
            else if (!text.empty())
                pieces.emplace_back(TextPiece{std::move(text)});
            if (auto const* const call = json::member(part, "functionCall"))
                pieces.emplace_back(piece_of(*call));
        }
        if (thinks) deltas.emplace_back(Thinking{});
        std::ranges::move(pieces, std::back_inserter(deltas));
    }

    // Each is a whole call.
    ToolCallPiece piece_of(Json const& call) {
        auto const* const arguments = json::member(call, "args");
        // Events carry no index for a call, so the reader numbers them through the whole answer.
        // Restarting in each event would merge separate calls into one.
        return {.index = calls_++,
                .id = json::as_text(json::member(call, "id")),
                .name = json::as_text(json::member(call, "name")),
                .arguments = arguments ? json::to_text(*arguments) : "{}"};
    }

    Json parts_ = Json::array();
    std::uint64_t calls_ = 0;
};

} // namespace

WireFormat const generate_content = {
    .framing = Framing::ServerSentEvents,
    .ends_with = EndsWith::Finish,
    .unreadable_event = "a stream event that is not a generateContent answer",
    .address = address,
    .body = body,
    .refusal = refusal,
    .reader = []() -> std::unique_ptr<EventReader> { return std::make_unique<Reader>(); }};

} // namespace aiselkwin_core::providers
