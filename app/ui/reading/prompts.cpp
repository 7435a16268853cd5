// Books whose end was reached, and statuses that reading has changed by itself.
#include "app/ui/design/texts.h"
#include "app/ui/design/toast_view.h"
#include "app/ui/reading/views.h"
#include "core/model/library/texts.h"

namespace app {
namespace {

using Prompts = ReadingBoardModel::Prompts;

// The sheet for answering several prompts. The selection holds book ids rather than row numbers,
// so it still fits when prompts come and go.
struct Review {
  ReadingBoardModel& board;
  State<Ids> selection{};

  // Starts from the prompts as they are now and keeps their order. An id whose prompt has gone in
  // the meantime finds nothing and is skipped.
  Prompts among(const Ids& books) const {
    Prompts found = board.prompts;
    std::erase_if(found, [&](const auto& prompt) { return !books.contains(prompt.book_id.text()); });
    return found;
  }
  // The button holds its own copy of the prompts, so a press answers those it was drawn for, even
  // if the board's list has changed since.
  View mark(const std::string& title, const Prompts& some, ButtonRole role = ButtonRole::normal) const {
    return Button(title, [&board = board, some] { board.markRead(some); }, role);
  }
  View notNow(const std::string& title, const Prompts& some) const {
    return Button(title, [&board = board, some] { board.dismiss(some); });
  }

  View table() const {
    // The cells are asked for by row number after this function has returned. They share one fixed
    // copy, so a row means the same prompt in each column whatever happens to the board's list.
    const auto all = std::make_shared<const Prompts>(*board.prompts);
    const auto authors = [this, all](std::size_t row) {
      // A book the library does not find gives no names: the author cell stays empty and the cover
      // goes without an author.
      const auto book = board.library.clients.core->book((*all)[row].book_id);
      return book ? model::author_names(book->metadata) : std::vector<std::string>();
    };
    const auto title = [all, authors](std::size_t row) {
      const model::MarkReadPrompt& prompt = (*all)[row];
      const auto names = authors(row);
      const View cover = BookCover{.book = prompt.book_id,
                                   .title = prompt.title,
                                   .author = names.empty() ? std::nullopt : std::optional(names.front()),
                                   .width = 24,
                                   .showsTitle = false};
      // The cover is silent because the title beside it already says the same.
      return HStack({cover.frame(24).silent(), Text(prompt.title).lines(1)}).padding(Vertical, 4);
    };
    const auto quiet = [](std::string text) { return Text(std::move(text)).color(QvlColor::inkSecondary).lines(1); };
    // These buttons answer their own row alone, whatever is selected.
    const auto answers = [this, all](std::size_t row) {
      return HStack({.gap = 6}, {mark("Mark as Read", {(*all)[row]}),
                                 notNow("Not Now", {(*all)[row]}).buttonLook(BorderlessButton)})
          .controlSize(ControlSize::small);
    };
    // Acts on the rows the menu was opened for, which need not be the selection.
    const auto menu = [this](const Ids& rows) {
      return Group({mark("Mark as Read", among(rows)), notNow("Not Now", among(rows))});
    };
    // Rows are identified by the text of the book id. `among` compares the same text, so selection
    // and menu only work while both agree.
    return Table({{.id = "title", .title = "Title", .cell = title, .ideal = 200, .always = true},
                  {"author", "Author", [=](std::size_t row) { return quiet(core::joined(authors(row))); }, 40, 130},
                  {"device", "Device", [=](std::size_t row) { return quiet((*all)[row].device_name); }, 90, 130},
                  {.id = "answers", .title = "Answer", .cell = answers, .least = 200, .ideal = 200, .always = true}},
                 {{.rows = {all->size(), [all](std::size_t row) { return (*all)[row].book_id.text(); }}}},
                 {.selected = selection.bind(), .list = {.menu = menu}})
        .label("Finished Books");
  }

  View body() const {
    // No selection stands for all. With five prompts and none selected, the button reads "Mark All
    // as Read" and takes five; with two selected it reads "Mark 2 as Read". A selection whose
    // prompts have all gone counts as none.
    const Prompts chosen = among(selection), meant = chosen.empty() ? *board.prompts : chosen;
    const std::string count = chosen.empty() ? "All" : std::to_string(chosen.size());
    return ReadingSheet(
        "Finished Books",
        {Text("Your reader reached the end of these books. Marking one as read moves it to Read on every device.")
             .font(Callout)
             .color(QvlColor::inkSecondary)
             .fixed(false, true),
         table()},
        {notNow("Not Now (" + count + ")", meant).tooltip("Hide these prompts; the books keep their status"), Spacer(),
         Button("Done", dismiss, ButtonRole::cancel), mark("Mark " + count + " as Read", meant, ButtonRole::standard)});
  }
};

}  // namespace

View MarkReadReviewSheet(ReadingBoardModel& board) { return Review{board}; }

// A single prompt is answered right in the bar, while several lead to the review sheet by setting
// `reviewingPrompts`. Without prompts the bar takes no room.
View MarkReadBar(ReadingBoardModel& board) {
  const Prompts& prompts = board.prompts;
  if (prompts.empty()) return {};
  // The actions for a single prompt copy the list, although `prompts` itself is a reference into
  // the board.
  const View answers =
      prompts.size() == 1
          ? Group({Button("Mark as Read", [&board, prompts] { board.markRead(prompts); }).buttonLook(ProminentButton),
                   Button("Not Now", [&board, prompts] { board.dismiss(prompts); })})
          : Button("Review…", [&board] { board.reviewingPrompts = true; }).buttonLook(ProminentButton);
  // The summary exists from two prompts on; a single one speaks with its own message. `front` is
  // valid because an empty list has returned above.
  const View question = Label(promptSummary(prompts).value_or(prompts.front().message), "checkmark.circle");
  return HStack({question.font(Callout).fixed(false, true).padding(Leading, 4), Spacer(), HStack({answers}).fixed()})
      .padding(8)
      .background(QvlColor::accent.opacity(0.1), QvlShape::chip)
      .role(Role::group)
      .padding(Horizontal, 12)
      .padding(Top, 12);
}

// Shows the newest change that reading made by itself, and nothing without one. Undoing,
// dismissing and holding all go back to the board, which owns the time the toast stays.
View ReadingToast(ReadingBoardModel& board) {
  return If(*board.toast, [&](const model::ReadingAutoChange& change) {
    // The change's id becomes the identity of the view, so a following change counts as a new
    // toast and not as the old one with other words.
    return View(QvlToastView{.message = "Moved “" + change.title + "” to " +
                                        std::string(model::reading_title(change.to_status)) + " — " +
                                        change.device_name,
                             .symbol = "arrow.right.circle.fill",
                             .actionTitle = "Undo",
                             .action = [&board] { board.undoToast(); },
                             .dismiss = [&board] { board.dismissToast(); },
                             .hold = [&board](bool on) { board.holdToast(on); }})
        .id(change.id.text());
  });
}

}  // namespace app
