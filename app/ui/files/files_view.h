#pragma once

// The file browser under the player: the folder of the film, as people know folders from their desktop. It
// belongs to the window's thread and never touches the disk itself.
//
//   FilesView files(wake, wishes);
//   files.follow_folder(folder_of_the_film);
//   files.take_in();                // once a frame, also while it is folded
//   if (files.show(ui)) fold_it();  // while it is not

#include "app/gui/list.h"
#include "app/session/wish.h"
#include "app/ui/files/pictures.h"
#include "app/ui/files/rows.h"
#include "app/ui/files/selection.h"
#include "app/ui/files/transfer.h"
#include "app/ui/look/confirm.h"
#include "core/runtime.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::ui::files {

class FilesView {
public:
    using Path = std::filesystem::path;

    FilesView(core::Wake wake, session::Wishes& wishes)
        : wishes_(&wishes), pictures_(wake), reading_(wake), writing_(std::move(wake)) {}

    void show_first_of(std::vector<Path> places); // the first that can be read
    void go_to_folder(Path folder);
    void follow_folder(Path const& folder); // unless it is there already
    void refresh_folder();
    void use(Pictures::Location const& ffmpeg) { pictures_.use(ffmpeg); }
    void take_in();
    [[nodiscard]] bool show(gui::Ui& ui); // true: the user folds it
    // For the end of the run: copies under way are given up, and what they left half done is cleared away.
    void finish_by(std::chrono::steady_clock::time_point deadline);

    [[nodiscard]] std::optional<Path> const& folder() const { return folder_; }
    [[nodiscard]] std::vector<std::string> names() const; // of the rows, in their order

private:
    struct Listing {
        Path folder;
        Rows rows;
    };
    void show_listing(Listing listing);
    void show_unreadable(core::files::FolderError const& error);
    void leave_folder();
    [[nodiscard]] bool is_bound_for(Path const& folder) const; // or there already
    [[nodiscard]] std::optional<std::size_t> row_of(Path const* path) const;

    // What one does with the selection, from the keyboard or a row's menu.
    enum class Action : std::uint8_t { Copy, Cut, Paste, Rename, Delete };
    void take_keys(gui::Ui const& ui);
    void start(Action action, gui::Context& context);
    void copy_selection(bool cut, gui::Context& context);
    void paste();
    void drop(std::vector<Path> files);
    [[nodiscard]] bool must_wait(); // another folder is about to open: tells the user to try again
    void rename_selected();
    void rename(Path const& path, std::string const& name);
    void ask_about_trash(gui::Ui const& ui);
    void move_to_trash(Path const& path, std::string question, gui::Instant now);

    // The entries that are to be pasted, and the text that stands for them on the desktop's clipboard.
    struct Clipboard {
        std::vector<Path> entries;
        std::string text;
        bool cut = false;
    };
    void transfer(Transfer transfer, Clipboard from);
    void transferred(std::optional<Transferred> result, Transfer::Kind kind, Clipboard from);
    std::string next_job();

    // Drawing, from the top.
    [[nodiscard]] bool show_title(gui::Ui const& ui);
    void show_buttons(gui::Ui const& ui);
    void show_folder_line(gui::Ui const& ui, gui::Rect line) const;
    void show_header(gui::Ui const& ui, gui::Rect header);
    void show_list(gui::Ui const& ui, gui::Rect area);
    gui::ListOutcome show_rows(gui::Ui const& ui, gui::Rect area);
    void show_row(gui::Ui& area, gui::Response const& response, Row const& row);
    void show_rename(gui::Ui& area);
    void show_menu(gui::Ui const& area, gui::Response const& response, Row const& row);
    void take_drops(gui::Ui const& ui, gui::Rect area);
    void select(gui::RowsSelected const& rows);
    void open(Row const& row);

    session::Wishes* wishes_;
    std::optional<Path> folder_;
    std::optional<Path> opening_; // on its way, also when it is the same one again
    bool unreadable_ = false;
    Rows rows_;
    Sort sort_;
    Selection selection_;
    std::optional<std::size_t> place_; // where the keyboard goes after the rows have moved
    gui::Id list_;                     // each folder has one of its own, which keeps its scroll position
    std::string message_;
    Pictures pictures_;

    Clipboard clipboard_;
    struct Renaming {
        Path path;
        std::string name;
        std::size_t stem; // bytes of the name before its extension: what people mostly want to replace
        gui::Id field{};  // once it is shown
        enum class End : std::uint8_t { None, Given, Dropped } end = End::None;
    };
    std::optional<Renaming> renaming_;
    struct MenuChoice {
        Path path;
        Action action;
    };
    std::optional<MenuChoice> chosen_;

    std::vector<Path> to_trash_; // asked about one by one
    confirm::ConfirmState trash_question_;
    struct Trashing {
        std::string question;
        gui::Instant since;
    };
    std::optional<Trashing> trashing_;

    std::size_t transfers_ = 0; // under way
    std::size_t jobs_ = 0;      // that write, since the start
    core::runtime::Tasks reading_;
    core::runtime::Tasks writing_;
};

} // namespace AiSelkwin::ui::files
