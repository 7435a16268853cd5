/*
 * Shows what is known of the one book selected on a reader, or a placeholder when there is no
 * single book to show. DeviceBookInspector takes the book and its reader from DevicesModel and
 * hands copies to BookForm, whose body puts the sections together. What a section offers hangs on
 * three things: whether the book is linked to a library book, whether it merely resembles one, and
 * what the reader can do. Buttons change nothing here themselves; they call DevicesModel or the
 * library's navigation.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/model.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/author_links.h"
#include "core/base/time.h"
#include "core/model/devices/listing.h"
#include "core/model/library/texts.h"

namespace app {
namespace {

View remark(const std::string& text) {
  return Text(text).font(Caption).color(QvlColor::inkSecondary).fixed(false, true);
}

// A missing value and an empty one are treated alike and give an empty view, so callers can pass
// every field without testing it first.
View fact(const std::string& label, const std::optional<std::string>& value) {
  if (value.value_or("").empty()) return {};
  return HStack({.align = Baseline},
                {Text(label).fixed(), Spacer(12),
                 Text(*value).color(QvlColor::inkSecondary).textAlign(Trailing).selectable().fixed(false, true)});
}

// Device and book are held by value, because the model replaces its lists on a refresh and
// pointers into them would not last.
struct BookForm {
  DevicesModel& devices;
  model::ConnectedDevice device;
  DevicesModel::Book book;

  View header() const {
    // The cover takes just the first author, and the plain text below tests this same value: a
    // book without authors gets no author line there.
    const auto author = book.authors.empty() ? std::nullopt : std::optional(book.authors.front());
    const View cover = BookCover{.book = book.library_book_id,
                                 .title = book.title,
                                 .author = author,
                                 .size = interface::CoverSize::cover,
                                 .width = 72};
    // Names become links only when the client that serves book pages is present; otherwise they
    // are plain text.
    const View authors = devices.library.clients.book_page
                             ? AuthorLinks(devices.library.navigation, book.authors, {}, "")
                             : If(author, [&] { return Text(core::listed(book.authors)); });
    return HStack({.gap = 12, .align = Top},
                  {cover, VStack({.gap = 4, .align = Leading},
                                 {Text(book.title).font(Headline).fixed(false, true), authors,
                                  remark(model::format_label(book.format) + " · " + core::human_bytes(book.size))})
                              .fillWidth(Leading)})
        .padding(Vertical, 8);
  }

  View facts() const {
    Views rows{fact("Series", book.series), fact("Language", book.language), fact("Publisher", book.publisher)};
    // Each identifier gets a row of its own, placed between the publisher and the file path.
    for (const auto& [scheme, value] : book.identifiers) rows.push_back(fact(model::identifier_label(scheme), value));
    rows.push_back(fact("File", book.path));
    return Section("On the Reader", rows);
  }

  // There are three cases, tested in this order: a book of a like name, no match, and a linked
  // book. Adding is offered in the first two, since a book of a like name may still be another
  // one. A linked book can just be shown.
  View inLibrary() const {
    const View add = If(canBeAdded(), [&] {
      // Disabled while an activity runs, as DevicesModel::begin() turns down a second one.
      return Button(Label("Add to Library", "plus"), [this] { devices.addToLibrary(book, device.id); })
          .disabled(bool(devices.activity));
    });
    const auto show = [this](const core::Id& id) {
      return Button(Label("Show in Library", "books.vertical"),
                    [this, id] { devices.library.navigation.revealBook(id); });
    };
    if (book.possible_book)
      return Section("Library", {remark("Your library has a book of a like name, which may be another one."),
                                 show(book.possible_book->id), add});
    if (!book.library_book_id)
      return Section("Library", {Label("Not in your library", "circle.dashed").color(QvlColor::inkSecondary), add});
    return Section("Library", {Label("In your library", "checkmark.circle.fill").color(QvlColor::green),
                               show(*book.library_book_id)});
  }
  // Adding means copying the file off the reader, so it needs the capability to read books.
  bool canBeAdded() const { return device.can(&model::Capabilities::read_books); }

  // Edits are made to the library copy and reach the reader by sending that copy. Without a
  // library book there is nothing to edit, so a remark takes the buttons' place: it either
  // suggests adding the book or says that the reader won't let it be copied.
  View editing() const {
    if (!book.library_book_id)
      return canBeAdded() ? remark("Add the book to your library to edit its details.")
                          : remark(device.name + " doesn't let Quarrendel copy books from it.");
    return Group({Button(Label("Edit Details…", "pencil"), [this] { devices.edit(book, device.id); }),
                  remark("Edits change your library copy. Then " +
                         (book.can_update_in_place ? "update the book on " + device.name
                                                   : "send it to " + device.name + " again") +
                         "."),
                  Button(Label((book.can_update_in_place ? "Update on " : "Send to ") + device.name,
                               "arrow.triangle.2.circlepath"),
                         [this] { devices.updateOnDevice(book, device.id); })
                      .disabled(!devices.canSend(device))
                      .tooltip(std::string("Re-send the library copy.") +
                               (canBeAdded() ? " Reading progress on the reader is kept." : ""))});
  }

  // The protection note can stand above either of the others, but a read-only reason takes the
  // place of the editing buttons.
  View details() const {
    const auto locked = [](const std::optional<std::string>& why, const char* tag) {
      if (!why) return View();
      return Label(*why, "lock.fill").font(Callout).color(QvlColor::inkSecondary).fixed(false, true).tag(tag);
    };
    return Section("Details",
                   {locked(book.protection_note, "device-book-protected"),
                    book.read_only_reason ? locked(book.read_only_reason, "device-book-read-only") : editing()});
  }

  // A book already read gets a label and no button. Otherwise offers_mark_read() decides between a
  // quiet button and a prominent prompt; both run the same action.
  View markRead() const {
    const Action mark = [this] { devices.markRead(book, device.id); };
    if (devices.isRead(book)) return Label("Read in your library", "checkmark.seal.fill").color(QvlColor::green);
    if (!model::offers_mark_read(book.progress, false)) return Button(Label("Mark as Read", "checkmark.seal"), mark);
    return VStack({.gap = 6, .align = Leading}, {Text("Mark as read in Quarrendel?").font(Headline),
                                                 Button("Mark as Read", mark).with(qvlPill({.prominent = true}))})
        .tag("device-book-mark-read-prompt");
  }

  View reading() const {
    const auto& progress = book.progress;
    // The time is optional twice over: the reader may not report it, and it may not parse. Either
    // way the "Last read" row is left out.
    const auto last = progress && progress->last_read ? core::parse_time(*progress->last_read) : std::nullopt;
    return Section(
        "Reading",
        {progress ? Text(progress->label).tag("device-book-progress")
                  : remark(device.name + " doesn't report reading progress for this book."),
         If(last, [&] { return fact("Last read", model::friendly_date(core::day_text(core::local_day(*last)))); }),
         If(book.library_book_id, [&] { return markRead(); })});
  }

  View body() const { return Form({Section({}, {header()}), facts(), inLibrary(), details(), reading()}); }
};

}  // namespace

View DeviceBookInspector(DevicesModel& devices) {
  // The device key serves as the form's identity, which sets the form of one book apart from that
  // of the next.
  if (const DevicesModel::Book* const book = devices.selectedDetail())
    return View(BookForm{devices, *devices.selected(), *book}).id(book->device_key);
  const std::size_t count = devices.selectedBookKeys->size();
  // A count of 1 also lands here, when the selected key isn't among the books read from the
  // reader.
  if (count < 2)
    return EmptyState("sidebar.trailing", "No selection", "Select a book on the reader to see its details.");
  return EmptyState("books.vertical", counted(count, "book") + " selected");
}

}  // namespace app
