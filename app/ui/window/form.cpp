// What is known of one book, to read and to edit.
#include <algorithm>

#include "app/ui/design/covers.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/highlights/views.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/library/texts.h"

namespace app {

using model::MetadataInput;

// --- Above the fields

struct Header {  // stands still while somebody types below
  // A copy, so that the comparison below can tell an old summary from a new one. With a reference
  // member the defaulted operator would be deleted.
  model::BookSummary book;
  View body() const;
  bool operator==(const Header&) const = default;
};

View Header::body() const {
  const auto type = book.media_type;
  const auto note = model::protection_note(book);
  // Each fact is left out if it is not known. The size is signed and is tested before the cast,
  // since -1 would otherwise become 18446744073709551615 bytes.
  const View facts = Group(
      {If(type, [](const std::string& name) { return Text(model::format_label(name)); }),
       If(book.size && *book.size >= 0, [&] { return Text(core::human_bytes(std::uint64_t(*book.size))); }),
       If(book.has_pending, [] { return Label("Not yet synced", "icloud.and.arrow.up"); }),
       If(note, [](std::string_view why) { return Label(std::string(why), "lock.fill").tag("book-protected"); })});
  return HStack({.gap = 12, .align = Top},
                {View(BookCover{.book = book.id,
                                .title = displayTitle(book),
                                .author = firstAuthor(book),
                                .size = interface::CoverSize::cover,
                                .width = 72}),
                 VStack({.gap = 4, .align = Leading},
                        {Text(displayTitle(book)).font(Headline),
                         VStack({.gap = 4, .align = Leading}, {facts}).font(Caption).color(QvlColor::inkSecondary)})
                     .fillWidth(Leading)})
      .padding(Vertical, 8);
}

// --- Fields

// A caption above its control, and what is wrong with it below.
static View field(const MetadataEditor& editor, const View& caption, std::string_view key, const View& control,
                  std::string_view otherKey = {}) {
  // The issue under key goes first, and the one under otherKey shows only if there is none. The
  // series row uses this for its two values, the name and the number, which share one line for
  // issues.
  auto issue = editor.issue(key);
  if (!issue && !otherKey.empty()) issue = editor.issue(otherKey);
  const auto below = editor.storedBelow(key);
  // Three cases: without a stored value there is no note; an empty one gives just "Not saved
  // yet."; and any other is quoted as well, cut with a limit of 200 so that a long description
  // does not fill the form.
  const View left = If(below, [](const std::string& stored) {
    const std::string now = stored.empty() ? "" : " Your library has “" + std::string(core::cut(stored, 200)) + "”.";
    return Text("Not saved yet." + now).font(Caption).color(QvlColor::inkSecondary);
  });
  return VStack({.gap = 4, .align = Leading}, {FormField(caption, control), left, If(issue, IssueLabel)})
      .padding(Vertical, 4);
}

// An empty field is an absent value.
static Binding<std::string> text(MetadataEditor& editor, std::optional<std::string> MetadataInput::* member) {
  // Absent reads as "", and "" is written back as absent. Without the way back, a field typed into
  // and emptied again would leave the draft with an empty string where it had no value.
  const auto value = editor.draft.bind().member(member);
  return {[value] { return value.get().value_or(""); },
          [value](std::string typed) { value.set(typed.empty() ? std::nullopt : std::optional(std::move(typed))); }};
}

// Makes one row for each author, tied to its index, since a name changes with every key and may
// occur twice. A row's callbacks can still run after the list has become shorter, so each checks
// the index against the current draft. With two authors, once the first is removed, the old second
// row reads "" and writes nothing.
static View authors(MetadataEditor& editor) {
  std::vector<View> rows;
  for (std::size_t i = 0; i < editor.draft->authors.size(); ++i) {
    const Binding<std::string> name{[&editor, i] {
                                      const auto& names = editor.draft->authors;
                                      return i < names.size() ? names[i] : "";
                                    },
                                    [&editor, i](const std::string& typed) {
                                      editor.draft.edit([&](MetadataInput& draft) {
                                        if (i < draft.authors.size()) draft.authors[i] = typed;
                                      });
                                    }};
    const auto remove = [&editor, i] {
      // The inner lambda takes the index by value and tests it on the draft being edited, because
      // erasing at or past the end is undefined.
      editor.draft.edit([i](MetadataInput& draft) {
        if (i < draft.authors.size()) draft.authors.erase(draft.authors.begin() + long(i));
      });
    };
    rows.push_back(HStack({Field(name, {.hint = "Author"}).label("Author"),
                           Button(Icon("minus.circle"), remove).buttonLook(BorderlessButton).label("Remove")}));
  }
  // Trimming only tests for a blank entry; the name goes in as typed. Until it is submitted it
  // stays in newAuthor and is no part of the draft. The field is emptied in either case.
  const auto add = [&editor] {
    const std::string name = editor.newAuthor.peek();
    if (!core::trim(name).empty()) editor.draft.edit([&](MetadataInput& draft) { draft.authors.push_back(name); });
    editor.newAuthor = "";
  };
  return VStack({.align = Leading},
                {Group(std::move(rows)),  // the field below keeps its place, and the keys, for the next author
                 Field(editor.newAuthor.bind(), {.hint = "Add author", .submit = add}).label("Add author")});
}

// Tags live in editor.tags and not in the draft, so they are edited apart from the other fields.
// An issue with them appears below the field for a new one.
static View tags(MetadataEditor& editor) {
  const auto add = [&editor] {
    const std::string tag(core::trim(editor.newTag.peek()));
    // Blank and repeated tags are dropped without a message. The tag is trimmed before it is
    // compared, so " sf " repeats "sf"; the comparison is exact, so "SF" does not.
    if (!tag.empty() && !std::ranges::count(editor.tags.peek(), tag))
      editor.tags.edit([&](std::vector<std::string>& all) { all.push_back(tag); });
    editor.newTag = "";
  };
  return Section(
      "Your Tags",
      {View(FlowTags{editor.tags.bind()}).padding(Vertical, 6),
       field(editor, {}, "tags", Field(editor.newTag.bind(), {.hint = "Add tag", .submit = add}).label("Add tag"))});
}

// Lays out the title, authors and series by hand and takes the other rows from a table. The
// function first wraps only the title's field, which lets the caller decide about its focus
// without this code knowing why.
static View details(MetadataEditor& editor, const std::function<View(const View&)>& first) {
  const auto line = [&](const char* caption, std::string_view key, const Binding<std::string>& value,
                        const char* hint = "") {
    return field(editor, caption, key, Field(value, {.hint = hint}).label(caption));
  };
  // Name and number are one control in one row, which is why the field below is given both keys.
  const View series =
      HStack({Field(text(editor, &MetadataInput::series)).label("Series"),
              NumberField(editor.draft.bind().member(&MetadataInput::series_index), {.hint = "#", .decimals = 3})
                  .label("#")
                  .frame(50)});
  std::vector<View> rows{first(line("Title", "title", editor.draft.bind().member(&MetadataInput::title))),
                         field(editor, "Authors", "authors", authors(editor)),
                         field(editor, "Series", "series", series, "series_index")};
  // A text added to form_texts gets its row here without further work. The description is skipped,
  // or it would have two controls bound to the same value.
  for (const model::FormText& about : model::form_texts)  // the description has a section of its own
    if (about.input != &MetadataInput::description)
      rows.push_back(line(about.label, about.field, text(editor, about.input), about.hint));
  return Section("Details", std::move(rows));
}

static View community(LibraryModel& library, const model::BookSummary& book) {
  // Without a social client or a work_id the whole section goes, its heading included.
  if (!library.clients.social || !book.work_id) return {};
  return Section("Community", {Button(Label("Ratings & Reviews", "star.bubble"),
                                      [&library, id = book.id] { library.navigation.openBook(id); })});
}

// Only names the shelves. It takes the place of the inspector's section when the form is given an
// onSave.
static View shelfNames(const model::BookSummary& book) {
  if (book.collections.empty()) return {};
  return Section("Shelves",
                 {ForEach(book.collections, [](const std::string& name) { return Label(name, "books.vertical"); })});
}

// One form with two uses, told apart by onSave. Without it, this is the inspector: it saves
// through library.editing and shows the sections for devices, reading status and shelves. With it,
// the caller does the saving, devices and reading status are left out, and the shelves are merely
// named.
View MetadataForm::body() const {
  const model::BookSummary& book = editor->book;
  const std::string genres = core::joined(book.genres);
  // Only the inspector ties the title to editing.begun. The value is the book's id, so a request
  // to edit one book does not put the focus into the form of another.
  const auto first = [&](const View& field) {
    return onSave ? field : field.focus(library.editing.begun.bind(), std::optional(book.id));
  };
  const View sections = Group(
      {Section({}, {Header{book}}), community(library, book),
       If(!onSave, [&] { return Group({BookDevicesSection(library, book.id), BookReadingSection(library, book.id)}); }),
       BookHighlightsSection(library, book.id), details(*editor, first),
       If(!genres.empty(),
          [&] {
            return Section(
                "Genres", {Text(genres).color(QvlColor::inkSecondary).selectable()},
                Text(library.clients.book_page ? "From the book's file and the catalog. Hide one on the book's page."
                                               : "From the book's file and the catalog.")
                    .font(Caption));
          }),
       tags(*editor), onSave ? shelfNames(book) : InspectorShelvesSection(library, book),
       Section(
           "Description",
           {field(*editor, {}, "description",
                  Field(text(*editor, &MetadataInput::description), {.from = 5, .to = 16}).label("Description"))})});
  // The id is on the sections and not on the form. Another book thus gets new controls, while the
  // form around them stays and keeps its position.
  const View form = Form({sections.id(book.id.text())});  // the next book is shown from the same line on

  // Revert needs only a change. Save also needs a draft without issues and no save under way, so
  // that a second press cannot start another.
  const bool dirty = editor->isDirty();
  const View bar = HStack({Button("Revert", [editor = editor] { editor->revert(); }).disabled(!dirty), Spacer(),
                           Button(
                               "Save", onSave ? onSave : [&library = library] { library.editing.save(); })
                               .buttonLook(ProminentButton)
                               .shortcut("Ctrl+S")
                               .disabled(!dirty || !editor->issues->empty() || editor->isSaving)
                               .tag("inspector-save")})
                       .padding(16);
  // The bar is pinned outside the sections, so both buttons stay in reach however long the form
  // is.
  return form.pinned(Bottom, VStack({.gap = 0}, {Divider(), bar}).background(QvlColor::paper));
}

}  // namespace app
