#pragma once

// The one edit field: a line, or wrapped lines that scroll. Selection, words, undo, the clipboard and input
// methods behave as everywhere on the desktop. It paints the text, the selection and the caret; the ground
// and the hint are the caller's.
//
// A view may replace the text at any time, also while it is being written. What should not reach the field is
// taken before it is drawn: Enter in a field whose lines are broken by Shift+Enter, or pasted pictures.

#include "app/gui/ui.h"

namespace AiSelkwin::gui {

struct EditOptions {
    std::string name{}; // for those who do not see the field: its label or hint
    TextStyle style{};
    Insets margins{};         // inside the rectangle, which takes the clicks as a whole
    bool lines = false;       // Enter starts a new one, unless the view takes it first
    bool masked = false;      // one dot for each character, and nothing to copy
    bool keeps_steps = false; // the user can also undo what the view did to the text
    std::optional<Colour> ink{};
    // Bytes that are selected when the keyboard comes: a file's name without its end.
    std::size_t select_first = 0;
};

struct EditResponse : Response {
    bool blank = false; // it shows nothing, not even what is being composed: there is room for a hint
};

EditResponse edit(Ui const& ui, Rect rect, Salt salt, std::string& text, EditOptions const& options);
// For keys and passwords, masked or not: whatever the field keeps is wiped, and nobody else learns the text,
// neither input methods nor the frame's record.
EditResponse edit(Ui const& ui, Rect rect, Salt salt, aiselkwin_core::SecretText& text,
                  EditOptions const& options);

// The rows that the text takes in a field of this width, for fields that grow with it.
int rows_in_edit(Context& context, float width, std::string_view text, EditOptions const& options);

} // namespace AiSelkwin::gui
