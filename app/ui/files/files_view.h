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
#include "app/ui/files/rows.h"
#include "app/ui/files/selection.h"
#include "core/runtime.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::ui::files {

class FilesView {
public:
    using Path = std::filesystem::path;

    FilesView(core::Wake wake, session::Wishes& wishes) : wishes_(&wishes), reading_(std::move(wake)) {}

    void show_first_of(std::vector<Path> places); // the first that can be read
    void go_to_folder(Path folder);
    void follow_folder(Path const& folder); // unless it is there already
    void refresh_folder();
    void take_in();
    [[nodiscard]] bool show(gui::Ui& ui); // true: the user folds it

    [[nodiscard]] std::optional<Path> const& folder() const { return folder_; }
    [[nodiscard]] std::vector<std::string> names() const; // of the rows, in their order

private:
    struct Listing {
        Path folder;
        Rows rows;
    };
    void show_listing(Listing listing);
    void show_unreadable(core::files::FolderError const& error);
    void forget_rows();

    // Drawing, from the top.
    [[nodiscard]] bool show_title(gui::Ui const& ui);
    void show_buttons(gui::Ui const& ui);
    void show_folder_line(gui::Ui const& ui, gui::Rect line) const;
    void show_header(gui::Ui const& ui, gui::Rect header);
    void show_list(gui::Ui const& ui, gui::Rect area);
    void select(gui::RowsSelected const& rows);
    void open(Row const& row);

    session::Wishes* wishes_;
    std::optional<Path> folder_;
    std::optional<Path> opening_; // on its way, also when it is the same one again
    bool unreadable_ = false;
    Rows rows_;
    Sort sort_;
    Selection selection_;
    std::string message_;
    core::runtime::Tasks reading_;
};

} // namespace AiSelkwin::ui::files
