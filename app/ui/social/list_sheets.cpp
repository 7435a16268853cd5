/*
 * Draws the sheets for book lists: the editor of a list, the note of a book, and the choice of
 * lists to put a book on. ListSheets binds them to three properties of Lists, so setting one of
 * those, as Lists::edit does, brings up its sheet. The views pass typing to the form models
 * through bindings and draw validity, errors and progress from them; what a save does and when its
 * sheet closes is decided in the models.
 */
#include "app/ui/design/looks.h"
#include "app/ui/library/window_toasts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/paging.h"

namespace app {
namespace {

// What is typed while a text is on its way would be lost with its answer.
View saving(const std::string& title, const Views& sections, bool isSaving, bool canSave, Action save) {
  // Cancel stays usable during a save. The forms' save() tests for a running save itself, because
  // a field's submit reaches it without the Save button.
  return FormSheet(title, {Group(sections).disabled(isSaving)},
                   {Button("Cancel", dismiss, ButtonRole::cancel),
                    Button("Save", std::move(save), ButtonRole::standard).disabled(isSaving || !canSave)});
}

struct ListEditorView {
  std::shared_ptr<ListEditorModel> form;

  View body() const {
    using enum model::Audience;
    std::vector<Choice<model::Audience>> audiences;
    for (const model::Audience one : {private_, followers, public_})
      audiences.push_back({one, std::string(model::audience_label(one))});
    const Action save = [this] { form->save(); };
    const Views sections{
        Section({},
                {FormField("Title", Field(form->title.bind(), {.submit = save}).label("Title").defaultFocus()),
                 IssueOf(form->issues, "title"),
                 FormField("Description", Field(form->description.bind(), {.from = 3, .to = 8}).label("Description")),
                 IssueOf(form->issues, "description")}),
        Section("Who can see it", {Picker({}, form->audience.bind(), audiences, PickerLook::lines).label("Audience")})};
    // hasChanges() is false while a save runs, so closing the sheet then isn't guarded.
    return saving(form->editing ? "Edit List" : "New List", sections, form->isSaving, form->canSave(), save)
        .guardInput(form->hasChanges());
  }
};

struct ListNoteView {
  std::shared_ptr<ListNoteModel> form;

  View body() const {
    const Action save = [this] { form->save(); };
    const auto clean = model::clean_list_note(*form->text);
    // A fault in the text as it stands comes before the error of the last save, which shows again
    // once the text is valid.
    const auto problem = clean ? *form->error : clean.error();
    const View field = Field(form->text.bind(), {.hint = "Why it's here", .from = 3, .to = 8, .submit = save});
    const View section =
        Section({}, {FormField(Text(form->item.work.title).lines(2), field.label("Why it's here").defaultFocus()),
                     If(problem, [](const core::CoreError& error) { return IssueLabel(firstIssue(error)); })});
    return saving("Note", {section}, form->isSaving, clean.has_value(), save).guardInput(form->hasChanges());
  }
};

struct AddToListView {
  std::shared_ptr<AddToListModel> sheet;

  View row(const model::BookList& list) const {
    // Speaks of additions since the sheet was opened: a list that held the book before has no mark
    // and can be pressed.
    const bool isAdded = sheet->isAdded(list.id);
    const View mark = isAdded ? Icon("checkmark").color(QvlColor::accent).silent() : View();
    return Button(HStack({BookListRow(list).fillWidth(Leading), mark}), [this, id = list.id] { sheet->add(id); })
        .buttonLook(isAdded ? LegibleButton : PlainButton)
        .value(isAdded ? "Added" : "")
        .disabled(isAdded)
        .id(list.id.text());
  }
  View body() const {
    Lists& lists = sheet->mine.all;
    const View fresh = Button(Label("New List…", "plus"), [this] { sheet->newList(); })
                           .buttonLook(PlainButton)
                           .color(QvlColor::accent);
    const View section = Section(Text("Add “" + sheet->work.title + "” to").lines(2),
                                 {ForEach(sheet->mine.lists(), [this](const auto& list) { return row(list); }),
                                  PagingFooter(sheet->mine.pages), fresh});
    // lists.changes rises when the service has taken a change, so the refresh tied to it brings in
    // a list made through “New List…”.
    return FormSheet("Add to List", {section}, {Button("Done", dismiss, ButtonRole::cancel)})
        .pinned(Bottom, SheetToasts{lists.social.library})
        .task(*lists.changes, [this] { sheet->mine.pages.refresh(); });
  }
};

}  // namespace

View AddToListButton(LibraryModel& library, model::WorkRef work) {
  // Has to come before any library.get<Lists>(), since the constructor of Lists dereferences this
  // client.
  if (!library.clients.community) return {};
  return Button(Label("Add to List…", "list.bullet.rectangle"),
                [&library, work] { library.get<Lists>().openAddToList(work); });
}

// The bindings are separate, so “New List…” can set lists.editor while lists.addToList keeps its
// sheet.
View ListSheets(LibraryModel& library, const View& content) {
  Lists& lists = library.get<Lists>();
  return content.sheet(lists.addToList.bind(), [](const auto& sheet) { return AddToListView{sheet}; }, {.width = 440})
      .sheet(lists.editor.bind(), [](const auto& form) { return ListEditorView{form}; }, {.width = 460})
      .sheet(lists.note.bind(), [](const auto& form) { return ListNoteView{form}; }, {.width = 420});
}

}  // namespace app
