/*
 * Lets the user choose the speech model, the language and the cloud service, and runs the model
 * download and the look at ffmpeg as background tasks. open() turns the stored names into indices,
 * the show methods change those, and write_to() turns them back into names. The list of installed
 * flags runs parallel to the models, so look_for_models() must have run before anything is drawn;
 * open() and a finished download see to that. The status is only what the last line shows, while
 * the task list tells whether a download is running.
 */
#include "app/ui/settings/transcription_tab.h"

#include "app/ui/look/drop_down.h"
#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/catalog/slot.h"
#include "core/i18n.h"
#include "core/providers/catalog.h"
#include "core/whisper/cloud.h"

#include <algorithm>
#include <array>
#include <expected>
#include <fmt/format.h>

namespace AiSelkwin::ui::settings {

namespace {

using core::i18n::tr;
using core::i18n::tr_args;
using Installation = std::expected<std::filesystem::path, core::whisper::ModelInstallError>;

constexpr core::log::Logger logger{"AiSelkwin::ui::settings_view"};
// Starting, dropping and asking after the download all go by this one name.
constexpr char const* downloading = "slk-speech-model";
// "auto" has to stay first: index 0 is stored as no language at all, and its label is replaced by
// a translated one.
constexpr std::array<std::string_view, 7> languages{"auto", "fr", "en", "es", "de", "it", "pt"};
constexpr std::string_view default_model = "base";

// Gives the position among the cloud models, which is what cloud_service_ counts in, or nothing
// for a provider that isn't among them.
std::optional<std::size_t> service_of(std::string_view provider) {
    auto const services = core::whisper::cloud_models();
    auto const found =
        std::ranges::find(services, core::text::trim(provider), &core::whisper::CloudModel::provider);
    if (found == services.end()) return std::nullopt;
    return static_cast<std::size_t>(found - services.begin());
}

} // namespace

void TranscriptionTab::open(core::settings::Settings const& settings) {
    folder_ = core::whisper::models_dir(settings.whisper_folder)
                  .value_or(std::filesystem::temp_directory_path() / "whisper-models");
    // Looked up twice, since the tab may have been given a list of models other than the built-in
    // one. An unknown stored name becomes "base", and if the tab's own list lacks the name, its
    // first model is chosen.
    auto const* const stored = core::whisper::find_model(settings.whisper_model_name);
    auto const model = std::ranges::find(models_, stored ? stored->name : default_model, &Model::name);
    chosen_ = model == models_.end() ? 0 : static_cast<std::size_t>(model - models_.begin());
    auto const* const language = std::ranges::find(languages, settings.transcribe_language.value_or("auto"));
    language_ = language == languages.end() ? 0 : static_cast<std::size_t>(language - languages.begin());

    // A stored provider is itself the consent. One that isn't among the services counts as no
    // consent, and the service shown is then only a proposal.
    auto const allowed = service_of(settings.cloud_transcribe_provider.value_or(""));
    cloud_agreed_ = allowed.has_value();
    // Whoever answers the conversation is likely to have a key.
    cloud_service_ = allowed ? *allowed : service_of(settings.active_provider).value_or(0);
    look_for_models();
}

core::providers::ProviderEntry const& TranscriptionTab::service() const {
    // Each cloud model's provider must have an entry in the catalogue, for the pointer is followed
    // unchecked.
    return *core::providers::catalog::entry_by_id(core::whisper::cloud_models()[cloud_service_].provider);
}

void TranscriptionTab::look_for_models() {
    // Built anew in the order of the models, so that one index serves both lists.
    installed_.clear();
    for (auto const& model : models_)
        installed_.push_back(
            std::holds_alternative<core::whisper::Installed>(installed_model(model, folder_)));
}

void TranscriptionTab::write_to(core::settings::Settings& settings) const {
    settings.whisper_model_name = models_[chosen_].file;
    settings.transcribe_language =
        language_ == 0 ? std::nullopt : std::optional<std::string>(languages.at(language_));
    // Cleared first, so that without consent no provider is stored, not even the one that is
    // selected in the list.
    settings.cloud_transcribe_provider.reset();
    if (cloud_agreed_)
        settings.cloud_transcribe_provider = core::whisper::cloud_models()[cloud_service_].provider;
}

void TranscriptionTab::look_at(std::optional<std::filesystem::path> const& ffmpeg) {
    // Without ffmpeg nothing is asked, and the last verdict stands.
    if (!ffmpeg) return;
    // Only a list of filters that lacks "whisper" counts against ffmpeg. An empty list, or a task
    // that ends without a result, counts as able, so no warning rests on a failed look.
    tasks_.start(
        "slk-speech-filter",
        [ffmpeg = *ffmpeg](core::CancelToken const&) {
            auto const catalog = core::ffmpeg::catalog::CatalogSlot().of(ffmpeg);
            return catalog->filters.empty() || catalog->has_filter("whisper"); // empty: it did not answer
        },
        [this](std::optional<bool> listens) { ffmpeg_listens_ = listens.value_or(true); });
}

void TranscriptionTab::download() {
    // Bound to the model itself and not to the index, so that choosing another one during the
    // download changes neither what is fetched nor what is reported. The models must outlive the
    // task.
    Model const& model = models_[chosen_];
    logger.info("settings: the speech model {} is downloading", model.file);
    status_ = Downloading{&model};
    tasks_.start<double>(
        downloading,
        [&model, folder = folder_](core::CancelToken const& token, core::Sender<double> const& progress) {
            return core::whisper::install_model(
                model, folder, [&](double fraction) { progress.send(fraction); }, token);
        },
        [this, &model](double fraction) {
            // Choosing another model clears the status, and late progress must not bring the bar
            // back. If that happens at 40 %, the report of 41 % is ignored, but the end of the
            // download still shows.
            if (std::holds_alternative<Downloading>(status_)) status_ = Downloading{&model, fraction};
        },
        [this, &model](std::optional<Installation> done) {
            // There are two layers: the optional is empty when the task gave no result, and the
            // value inside it is either the path or an error. Both failures show alike, but only
            // the second has a reason to log.
            if (done && *done) {
                logger.info("settings: the speech model {} is installed", core::path_parts::display(**done));
                status_ = Downloaded{&model};
                // The flags are out of date now, and the list would go on calling the model
                // absent.
                return look_for_models();
            }
            if (done) logger.warn("settings: the model download failed: {}", text_of(done->error()));
            status_ = DownloadFailed{};
        });
}

void TranscriptionTab::cancel() {
    logger.info("settings: the model download was cancelled by the user");
    tasks_.drop(downloading);
    status_ = {};
}

void TranscriptionTab::show(gui::Ui& area) {
    card(area, "transcription", [&](gui::Ui& inside) {
        show_model(row(inside, "model"));
        note(inside, "of no use", ffmpeg_listens_ ? "" : tr("Settings.ModelsOfNoUse"),
             theme::palette_for(inside.context()).danger);
        show_language(row(inside, "language"));
        show_service(row(inside, "service"));
        gui::Ui key = row(inside, "key");
        key_->show(key, service());
        show_consent(row(inside, "consent"));
        show_status(inside);
    });
}

void TranscriptionTab::show_model(gui::Ui row) {
    std::vector<std::string> items;
    // Sizes are rounded up to whole megabytes of a million bytes: 2,000,000 gives 2 and 2,000,001
    // gives 3, so that a small model never shows as 0.
    for (std::size_t i = 0; i < models_.size(); i++)
        items.push_back(fmt::format("{} · {} MB · {}", models_[i].name,
                                    (models_[i].size + 999'999) / 1'000'000,
                                    tr(installed_[i] ? "Settings.ModelPresent" : "Settings.ModelAbsent")));
    // Asked once, so that the label and what a click does agree within one drawing.
    bool const running = tasks_.running(downloading);
    auto const label = tr(running ? "Settings.CancelDownload" : "Settings.Download");
    widgets::themed_label(row, tr("Settings.WhisperModel"), label_width);
    // The list gets what the button and a gap of 8 leave, but at least 80. With 300 in the row and
    // a button of 100 that is 192; with 150 it would be 42, and becomes 80.
    float const width = row.rest().width() - widgets::button_width(row.context(), label, 90) - 8;
    if (auto const picked =
            widgets::dropdown_list(row, tr("Settings.WhisperModel"), chosen_, items, std::max(width, 80.f))) {
        chosen_ = *picked;
        status_ = {}; // a download goes on, and tells its end
    }
    // While a download runs, the button can only cancel it, whichever model is chosen, so a second
    // one isn't started beside it. Otherwise it fetches the model chosen just above, even if that
    // was picked in this same drawing.
    if (widgets::relief_button(row, label, widgets::ButtonKind::Secondary, 90, "download").clicked)
        running ? cancel() : download();
}

void TranscriptionTab::show_language(gui::Ui row) {
    // A copy for display only; write_to() takes the code from the constant list, so the translated
    // label never reaches the settings.
    std::vector<std::string> items(languages.begin(), languages.end());
    items.front() = tr("Settings.LanguageAuto");
    widgets::themed_label(row, tr("Settings.TranscribeLanguage"), label_width);
    auto const picked = widgets::dropdown_list(row, tr("Settings.TranscribeLanguage"), language_, items,
                                               widgets::dropdown_width(row.context(), items));
    language_ = picked.value_or(language_);
}

void TranscriptionTab::show_service(gui::Ui row) {
    std::vector<std::string> items;
    // Kept in the order of the cloud models, as the picked position is used as an index into them.
    for (auto const& service : core::whisper::cloud_models())
        items.emplace_back(core::providers::catalog::entry_by_id(service.provider)->name);
    widgets::themed_label(row, tr("Settings.CloudService"), label_width);
    auto const picked = widgets::dropdown_list(row, tr("Settings.CloudService"), cloud_service_, items,
                                               widgets::dropdown_width(row.context(), items));
    // Picking the same service again must not take back the consent that was given for it.
    if (!picked || *picked == cloud_service_) return;
    cloud_service_ = *picked;
    cloud_agreed_ = false; // that was for the other one
}

void TranscriptionTab::show_consent(gui::Ui row) {
    auto const question = tr_args("Settings.CloudConsent", {service().name});
    auto const ink = theme::palette_for(row.context()).ink_2;
    if (widgets::switch_with_text(row, question, cloud_agreed_, gui::body(14), ink).changed)
        cloud_agreed_ = !cloud_agreed_;
}

void TranscriptionTab::show_status(gui::Ui& card) const {
    auto const& palette = theme::palette_for(card.context());
    auto const say = [&](std::string_view text, gui::Colour ink) {
        widgets::add_small_widget(card, text, ink);
    };
    // With no download to tell of, the line is about the chosen model. The other cases name the
    // model they were started for, which may be a different one.
    core::match(
        status_,
        [&](std::monostate) {
            auto const state = tr(installed_[chosen_] ? "Settings.ModelPresent" : "Settings.ModelAbsent");
            say(tr_args("Settings.ModelState", {models_[chosen_].name, state}), palette.ink_3);
        },
        [&](Downloading const& download) {
            // The fraction runs from 0 to 1: 0.426 fills that part of the bar and reads as 43 %.
            progress_bar::show(card, card.place({card.rest().width(), 18}), tr("Settings.Downloading"),
                               static_cast<float>(download.fraction),
                               fmt::format("{} {:.0f} %", download.model->name, 100 * download.fraction));
        },
        [&](Downloaded const& done) {
            say(tr_args("Settings.Downloaded", {done.model->name}), palette.success);
        },
        [&](DownloadFailed) { say(tr("Settings.DownloadFailed"), palette.danger); });
}

} // namespace AiSelkwin::ui::settings
