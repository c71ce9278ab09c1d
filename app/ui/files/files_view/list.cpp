// The file browser's list: the header that sorts it, and what the rows under it do.

#include "app/ui/files/entry_row.h"
#include "app/ui/files/files_view.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/i18n.h"

#include <array>

namespace AiSelkwin::ui::files {

namespace {

using core::i18n::tr;
using core::media::MediaKind;
using gui::Point;
using gui::Rect;
using gui::Ui;

constexpr float header_height = 38;
constexpr float row_height = 38;

// Names one column, and says with an arrow whether the rows are sorted by it. True when it is clicked.
bool show_heading(Ui const& ui, Rect cell, std::string_view label, std::optional<bool> ascending,
                  bool at_right) {
    auto const response =
        ui.sense(cell, label, gui::Senses::Button, {.role = gui::Role::Button, .name = std::string(label)});
    auto const& palette = theme::palette_for(ui.context());
    gui::Colour const ink = response.hovered ? palette.ink_1 : palette.ink_3;
    auto const text = ui.layout(label, gui::strong(12.5f));
    float const right = at_right ? cell.right - (ascending ? 20 : 8) : cell.left + 8 + text.width();
    float const middle = cell.centre().y;
    ui.painter().text({right - text.width(), middle - text.height() / 2}, text, ink);
    if (ascending) {
        float const base = *ascending ? middle + 3 : middle - 3;
        ui.painter().polygon({{right + 4.5f, base}, {right + 11.5f, base}, {right + 8, 2 * middle - base}},
                             ink);
    }
    if (response.focused) widgets::paint_focus_ring(ui, cell.shrunk(4), 6);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    return response.clicked;
}

} // namespace

void FilesView::show_header(Ui const& ui, Rect header) {
    float const size_left = header.right - size_width - date_width;
    float const date_left = header.right - date_width;
    struct {
        std::string_view label;
        Sort::Key key;
        float left, right;
    } const columns[] = {{"FileBrowser.Name", Sort::Key::Name, header.left, size_left},
                         {"FileBrowser.Size", Sort::Key::Size, size_left, date_left},
                         {"FileBrowser.Modified", Sort::Key::Modified, date_left, header.right}};
    for (auto const& column : columns) {
        bool const sorts = sort_.key == column.key;
        if (!show_heading(ui, {column.left, header.top, column.right, header.bottom}, tr(column.label),
                          sorts ? std::optional(sort_.ascending) : std::nullopt,
                          column.key == Sort::Key::Size))
            continue;
        sort_ = {.key = column.key, .ascending = !sorts || !sort_.ascending};
        sort_rows(rows_, sort_);
    }
    ui.painter().fill({header.left, header.bottom, header.right, header.bottom + 1}, 0,
                      theme::palette_for(ui.context()).line);
}

void FilesView::show_list(Ui const& ui, Rect area) {
    Rect const header{area.left, area.top, area.right, area.top + header_height};
    show_header(ui, header);
    Rect const body{area.left, header.bottom + 3, area.right, area.bottom};
    if (body.empty()) return;
    gui::ListOptions const options{.name = std::string(tr("Nav.FileBrowser")),
                                   .rows = rows_.size(),
                                   .pitch = row_height,
                                   .several = true};
    auto const outcome = gui::list(
        ui, body, folder_->native(), options,
        [this](std::size_t i) {
            auto const& entry = rows_[i].entry;
            return gui::ListRow{entry.path.native(), entry.name, selection_.contains(entry.path)};
        },
        [this](Ui& row, gui::Response const& response, std::size_t i) {
            show_entry_row(row, response, rows_[i], selection_.contains(rows_[i].entry.path));
        });
    for (auto const& rows : outcome.selected)
        select(rows);
    if (outcome.opened) open(rows_[*outcome.opened]);
}

void FilesView::select(gui::RowsSelected const& rows) {
    if (rows.how == gui::RowsSelected::Alone) selection_.clear();
    for (std::size_t i = rows.first; i <= rows.last; ++i) {
        auto const& path = rows_[i].entry.path;
        rows.how == gui::RowsSelected::Turned ? selection_.turn(path) : selection_.add(path);
    }
}

void FilesView::open(Row const& row) {
    if (row.is_folder())
        go_to_folder(row.entry.path);
    else if (row.is(MediaKind::Video) || row.is(MediaKind::Audio))
        wishes_->push(session::wish::OpenVideo{row.entry.path});
}

} // namespace AiSelkwin::ui::files
