/*
 * Draws the rows of a reading history import and the sheet that corrects one of them. The list
 * comes from the import model's listing, which holds the rows and the indices that pass the
 * filter, and the picker writes that filter back to the model. A row's button starts a fix there;
 * the sheet then works on the shared fixing object and sends the row's id with the chosen work, or
 * with none.
 */
#include "app/ui/design/covers.h"
#include "app/ui/library/work_picker.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/import.h"
#include "core/base/words.h"
#include "core/model/social/import_texts.h"
#include "core/model/social/rating.h"
#include "core/model/social/share_card.h"

namespace app {

static View Rating(std::uint8_t halfStars) {
  return Text(model::star_glyphs(halfStars)).label(model::rating_label(halfStars));
}

static View ImportRowView(const model::ImportedRow& row, Action fix) {
  // The matched work's title wins over the one from the file. Both branches name strings inside
  // row, so this reference copies nothing and is good only as long as row is.
  const std::string& title = row.work ? row.work->title : row.title;
  const BookCover cover{.work = row.work ? std::optional(row.work->id) : std::nullopt,
                        .title = title,
                        .author = row.authors.empty() ? std::nullopt : std::optional(row.authors[0]),
                        .width = 32,
                        .showsTitle = false};
  const View about =
      VStack({.gap = 2, .align = Leading},
             {Text(title).weight(Weight::semibold).lines(2),
              If(!row.authors.empty(),
                 [&] { return Text(core::joined(row.authors)).font(Caption).color(QvlColor::inkSecondary).lines(1); }),
              HStack({Text(model::import_row_status(row)), If(row.half_stars, Rating)})
                  .font(Caption)
                  .color(row.outcome == model::ImportOutcome::failed ? QvlColor::orange : QvlColor::inkSecondary)});
  return HStack({.gap = 12, .align = Top},
                {View(cover).frame(32, 48).silent(), about.fillWidth(Leading),
                 If(model::can_fix(row),
                    [&] {
                      // The button reads the same in each row, so the title goes along as its
                      // hint.
                      return Button(Text("Wrong book?").font(Caption, Weight::semibold).color(QvlColor::accent), fix)
                          .buttonLook(PlainButton)
                          .hint(title)
                          .fixed();
                    })})
      .role(Role::group)
      .label(title);
}

static View FilterPicker(ImportModel& import) {
  using enum model::Shelf;
  using Group = ImportModel::Group;
  const ImportModel::Listing& listing = import.listing();
  std::vector<Choice<ImportModel::RowFilter>> choices{{Group::all, "All"}};
  // Offered only while there is something to check: with toCheck at 3 the choice reads “Check
  // these (3)”, at 0 it is missing.
  if (listing.toCheck) choices.push_back({Group::check, "Check these (" + std::to_string(listing.toCheck) + ")"});
  if (listing.hasFailures) choices.push_back({Group::failed, "Not added"});
  for (const model::Shelf shelf : {read, reading, want_to_read, abandoned})
    if (listing.shelves.contains(shelf)) choices.push_back({shelf, std::string(model::reading_title(shelf))});
  return Picker("Show", import.filter.bind(), std::move(choices));
}

View ImportRows::body() const {
  const ImportModel::Listing& listing = import.listing();
  if (listing.rows.empty()) return {};
  const auto row = [&listing](std::size_t i) -> const model::ImportedRow* {  // the newest first
    // The indices run from the oldest report, so they are read from their end: with visible {0, 2,
    // 5}, i = 0 gives rows[5] and i = 2 gives rows[0]. The listing is held by reference while the
    // item count below is fixed, so an index may outrun a listing that has shrunk since; null
    // covers that.
    return i < listing.visible.size() ? &listing.rows[listing.visible.rbegin()[long(i)]] : nullptr;
  };
  const Items rows{listing.visible.size(), [row](std::size_t i) { return row(i) ? row(i)->id.text() : ""; },
                   [row, &import = import](std::size_t i) {
                     return If(row(i), [&](const model::ImportedRow& shown) {
                       // The action owns a copy of the row, as the listing may change between
                       // drawing and the press.
                       return ImportRowView(shown, [&import, shown] { import.beginFix(shown); });
                     });
                   }};
  return Section(
      import.isRunning() ? "Landing now" : "Books",
      {FilterPicker(import),
       If(*import.filter == ImportModel::RowFilter(ImportModel::Group::check),
          [] {
            return Remark(
                "Matched by title alone, or added from your export because our catalog didn't have them. If one "
                "is the wrong book, fix it.");
          }),
       LazyList(14, rows).padding(Vertical, 6)});
}

namespace {

struct FixSheet {
  ImportModel& import;
  // Shared, so the row and its search last as long as the sheet, even if the model lets go of them
  // first.
  std::shared_ptr<ImportModel::Fixing> fixing;

  View body() const {
    const model::ImportedRow& row = fixing->row;
    const std::string source = "From your file (line " + std::to_string(row.line) + "): " + row.title +
                               (row.authors.empty() ? "" : " by " + row.authors[0]);
    const View origin = VStack({.gap = 4, .align = Leading},
                               {Text(source).font(Callout).fixed(false, true),
                                If(row.work, [&] { return Remark("It went on “" + row.work->title + "”."); })});
    const View picker =
        fixing->search.canSearchBooks()
            ? WorkPicker{fixing->search,
                         [this](const model::CatalogHit& hit) { import.fix(fixing->row.id, hit.work_id); }}
            : Text("Book search needs a connection.").color(QvlColor::inkSecondary);
    const View leaveOut =
        Button("Leave This Book Out", [this] { import.fix(fixing->row.id, {}); }, ButtonRole::destructive);
    // Both ways to fix the row are disabled while a change is under way at the service; Cancel is
    // not.
    return FormSheet("Wrong Book?",
                     {Section({}, {origin}), Section("The right book", {picker.disabled(import.isWorking)}),
                      Section({}, {leaveOut.disabled(import.isWorking)},
                              "Takes back what this row added. Anything you've changed since stays.")},
                     {Button("Cancel", dismiss, ButtonRole::cancel)});
  }
};

}  // namespace

View ImportFixSheet(ImportModel& import, std::shared_ptr<ImportModel::Fixing> fixing) {
  return FixSheet{import, std::move(fixing)};
}

}  // namespace app
