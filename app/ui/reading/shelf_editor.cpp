/*
 * Builds the sheet that makes or changes a custom shelf, and the question asked before one is
 * deleted. Both follow the shelves model: the sheet is open while shelfEditor holds a form, the
 * alert while shelfPendingDeletion holds a name. The fields write straight into the form, and
 * saving goes through saveEditor, which takes the form from the model again. Delete in the sheet
 * only sets the pending name; the deletion is sent once the alert's button confirms it.
 */
#include "app/ui/design/looks.h"
#include "app/ui/reading/views.h"

namespace app {
namespace {

struct CustomShelfEditorView {
  CustomShelvesModel& shelves;
  std::shared_ptr<CustomShelfEditor> editor;

  View body() const {
    // Enter in the name field runs this too, past the disabled state of the button, so saveEditor
    // asks canSave() itself.
    const Action save = [&shelves = shelves] { shelves.saveEditor(); };
    std::vector<Choice<model::Audience>> audiences;
    for (const auto audience : {model::Audience::private_, model::Audience::followers, model::Audience::public_})
      audiences.push_back({audience, Label(std::string(audience_label(audience)), audienceSymbol(audience))});
    const View name = FormField("Name", Field(editor->name.bind(), {.submit = save}).label("Name").defaultFocus());
    const View description = Field(editor->description.bind(), {.from = 2, .to = 6}).label("Description");
    const View who = Picker(View(), editor->audience.bind(), audiences, PickerLook::lines).label("Who can see it");
    const View remove = If(*editor->original, [this](const model::MyShelf& shelf) {
      return Button(
                 Label("Delete Shelf…", "trash"), [this, name = shelf.name] { shelves.shelfPendingDeletion = name; },
                 ButtonRole::destructive)
          .disabled(editor->isSaving);  // it may have another name then
    });
    // While a save runs hasChanges() is false, so the guard on the input lets go and keepOpen
    // takes over.
    return ReadingSheet(
               editor->title(),
               {VStack({.gap = 6, .align = Leading}, {name, If(*editor->issue, IssueLabel)}),
                FormField("Description", description),
                VStack({.gap = 6, .align = Leading},
                       {FormField("Who can see it", who),
                        Text("Shared shelves appear on your profile. Others see the books on it, never your files.")
                            .font(Caption)
                            .color(QvlColor::inkSecondary)
                            .fixed(false, true)})},
               {remove, Spacer(), Button("Cancel", dismiss, ButtonRole::cancel),
                Button(*editor->original ? "Save" : "Create", save, ButtonRole::standard)
                    .disabled(!editor->canSave())
                    .tag("shelf-save")})
        .guardInput(editor->hasChanges())
        .keepOpen(editor->isSaving);
  }
};

}  // namespace

View CustomShelfSheets(LibraryModel& library, const View& window) {
  CustomShelvesModel& shelves = library.get<CustomShelvesModel>();
  const auto editor = [&shelves](const std::shared_ptr<CustomShelfEditor>& open) {
    return CustomShelfEditorView{shelves, open};
  };
  // The button gets its own copy of the name, because the alert's binding below clears
  // shelfPendingDeletion whatever value is written to it.
  const auto question = [&shelves] {
    const std::string name = shelves.shelfPendingDeletion.get().value_or("");
    return Alert{.title = "Delete “" + name + "”?",
                 .message = "The books on it stay in your library and on your other shelves.",
                 .buttons = {{"Delete Shelf", [&shelves, name] { shelves.confirmDeleteCustomShelf(name); },
                              ButtonRole::destructive}}};
  };
  return window.sheet(shelves.shelfEditor.bind(), editor, {.width = 460})
      .alert({[&shelves] { return bool(shelves.shelfPendingDeletion); },
              [&shelves](bool) { shelves.shelfPendingDeletion = std::nullopt; }},
             question);
}

}  // namespace app
