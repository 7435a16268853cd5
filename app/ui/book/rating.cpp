/*
 * Lets the reader rate a work by stars, and set its shelf from a menu. RatingStars shows the saved
 * rating; a click or a key makes a RatingPromptModel, and while that exists a popover or sheet
 * shows RatingPromptView over it. The prompt collects stars and a date and saves them, or hands
 * over to the review composer. The slider steps take a shorter way and rate at once. Ratings are
 * counted in half stars, and those steps stay between 2 and 10.
 */
#include <algorithm>

#include "app/ui/book/community.h"
#include "app/ui/design/looks.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/rate_read.h"
#include "core/model/library/texts.h"
#include "core/model/social/texts.h"

namespace app {
namespace {

using model::rating_label;

// Holds the prompt and the work's page by shared pointer, and its actions copy them, so both
// survive the closing of the view that made them.
struct RatingPromptView {
  std::shared_ptr<RatingPromptModel> prompt;
  std::shared_ptr<WorkPageModel> page;

  View dateRead() const {
    static constexpr char unknown[] = "I don’t remember the date";
    const bool isUnknown = prompt->isDateUnknown();
    // Static drawing spells out the date and the checkbox as text in place of live controls.
    if (qvlStatic)
      return Group(
          {HStack({"Date read", Spacer(),
                   Text(isUnknown ? "No date" : model::friendly_date(core::day_text(prompt->date())))
                       .color(QvlColor::inkSecondary)}),
           Text(std::string(isUnknown ? "☑ " : "☐ ") + unknown).font(Subheadline).color(QvlColor::inkSecondary)});
    using namespace std::chrono;
    // A day is handed to the field as its noon in UTC, in milliseconds. 2 January 1970 becomes
    // 86,400,000 + 43,200,000 = 129,600,000, and floor<days> turns that back into day 1. Rounding
    // down also holds before 1970: noon of day -1 is -43,200,000, which floors to -1 where plain
    // division would give 0.
    const auto noon = [](core::Day day) { return milliseconds((day + 12h).time_since_epoch()).count(); };
    // Picking a date also clears the mark that the date is unknown.
    const Binding<std::int64_t> date{
        [prompt = prompt, noon] { return noon(prompt->date()); },
        [prompt = prompt](std::int64_t ms) { prompt->choose(floor<days>(sys_time(milliseconds(ms))), false); }};
    // Ticking the box changes the mark but passes the same date on, so it is there again when the
    // box is unticked.
    const Binding<bool> forgotten{[prompt = prompt] { return prompt->isDateUnknown(); },
                                  [prompt = prompt](bool on) { prompt->choose(prompt->date(), on); }};
    // Noon of today is the latest value, built the same way as the date itself so that today can
    // still be picked.
    return Group(
        {DateField("Date read", date, {.zone = "UTC", .latest = noon(prompt->work.today())}).disabled(isUnknown),
         Toggle(unknown, forgotten, ToggleLook::checkbox).font(Subheadline)});
  }

  View body() const {
    const Action close = dismiss;
    const auto step = [prompt = prompt](int by) { return [prompt, by] { prompt->adjust(by); }; };
    const std::string label = rating_label(*prompt->halfStars);
    const View stars =
        StarInput(*prompt->halfStars, 24, {}, [prompt = prompt](std::uint8_t to) { prompt->halfStars = to; })
            .combine()
            .role(Role::slider)
            .adjust(step(1), step(-1))
            .defaultFocus()
            .label("Rating")
            .value(label);
    // Stars and date are saved with it.
    const auto write = [close, prompt = prompt, page = page] {
      close();
      page->compose(*prompt->halfStars);
      // compose() has to run before this line, which dereferences the composer. The callback keeps
      // the prompt alive after its view has closed, takes over the stars given in the review, and
      // then saves them with the date.
      page->social.library.get<Reviews>().composer.peek()->onRated = [prompt](std::uint8_t halfStars) {
        prompt->halfStars = halfStars;
        prompt->save();
      };
    };
    const View review = Button(Label("Write a review", "square.and.pencil"), write);
    // Removal is offered for a rating that existed when the prompt opened, and not while another
    // one is still waiting.
    const View remove = If(prompt->hasRating && !prompt->work.waitingRating(), [&] {
      return Button("Remove rating", [close, page = page] { close(), page->removeRating(); })
          .buttonLook(PlainButton)
          .font(Subheadline)
          .color(QvlColor::red)
          .fixed();
    });
    // The prompt closes if save() accepts, and otherwise stays open. While there is a problem the
    // button is disabled and the issue is shown above.
    const View save = Button(
        "Save",
        [close, prompt = prompt] {
          if (prompt->save()) close();
        },
        ButtonRole::standard);
    const View answers = HStack({Spacer(), Button("Cancel", close, ButtonRole::cancel).with(qvlPill()).fixed(),
                                 save.with(qvlPill({.prominent = true})).disabled(bool(prompt->problem())).fixed()});
    return VStack({.gap = 16, .align = Leading},
                  {Text(std::string(model::rating_prompt_title(prompt->hasRating)))
                       .serif(Heading)
                       .color(QvlColor::ink)
                       .heading(),
                   HStack({.gap = 12}, {stars, Text(label)
                                                   .font(Subheadline, Weight::medium)
                                                   .equalDigits()
                                                   .color(QvlColor::inkSecondary)
                                                   .silent()}),
                   VStack({.gap = 8, .align = Leading}, {dateRead()}),
                   If(prompt->problem(), [](std::string_view what) { return IssueLabel(std::string(what)); }),
                   review.buttonLook(PlainButton).font(Subheadline, Weight::medium).color(QvlColor::accent),
                   qvlPhone ? Group({remove, answers}) : HStack({.gap = 0}, {remove, answers})})
        .padding(24)
        .frame(qvlPhone ? Ideal : 340 * letterGrowth());
  }
};

// The open prompt is part of the state: a null pointer means closed. Hover and focus are kept
// apart from it, so that pointing at stars does not change a rating.
struct RatingStars {
  RateReadModel& work;
  std::shared_ptr<WorkPageModel> page;
  std::optional<core::Id> book;
  State<HalfStars> hover{};
  State<std::shared_ptr<RatingPromptModel>> prompt{};
  State<bool> focused{false};  // else the keys scroll the page

  // A waiting rating goes before the one on the page, so the stars show the newest choice while it
  // is under way.
  HalfStars saved() const {
    return work.waitingRating().or_else([this] { return page->myRating(); });
  }
  // Hover is cleared first, so that no old pointer position shows once the prompt is gone. The
  // last argument tells the prompt whether there is a rating to change or remove.
  void open(int halfStars) const {
    hover = HalfStars();
    prompt = std::make_shared<RatingPromptModel>(work, book, halfStars, bool(saved()));
  }
  Action step(int by) const {
    return [this, by] {
      // Without a rating, a step either way gives 2: 0 + 1 and 0 - 1 are both raised to the lower
      // limit. At 10 a step up stays 10, equals the saved value, and sends nothing.
      const auto to = std::uint8_t(std::clamp(saved().value_or(0) + by, 2, 10));
      if (to != saved()) work.rate({to, book});
    };
  }

  View body() const {
    const std::shared_ptr<RatingPromptModel>& asks = *prompt;
    // While the prompt is open the stars follow its value, so a change made there shows here too;
    // otherwise they follow the pointer. The saved rating is used when neither gives a value.
    const HalfStars now = saved(), over = asks ? HalfStars(*asks->halfStars) : *hover;
    const View caption = If(asks ? HalfStars() : over, [&] {  // the question would cover half of it
      return Text(rating_label(over))
          .font(Caption2, Weight::medium)
          .equalDigits()
          .color(QvlColor::inkSecondary)
          .fixed()
          .offset(0, 12)
          .silent();
    });
    // Derived from the prompt rather than stored. A write of either value clears the prompt, so
    // the popover or sheet can close through this binding but not open.
    const Binding<bool> isOpen{[shown = prompt.bind()] { return bool(shown.get()); },
                               [shown = prompt.bind()](bool) { shown.set(nullptr); }};
    const auto ask = [this] { return If(*prompt, [this] { return RatingPromptView{prompt, page}; }); };
    const View stars =
        StarInput(over ? over : now, 18, hover.bind(), [this](std::uint8_t at) { open(at); })
            .combine()
            .role(Role::slider)
            .adjust(step(1), step(-1))
            .action(std::string(model::rating_prompt_title(bool(now))), [this] { open(saved().value_or(6)); })
            .focus(focused.bind())
            .onKey([this](const KeyPress& key) {  // asks, as a click does: who scrolls by the arrow keys rates nothing
              const bool raises = key.key == "Up" || key.key == "Right",
                         lowers = key.key == "Down" || key.key == "Left";
              // Returning false leaves the key to others, so keys that mean nothing here are
              // passed on.
              if (!raises && !lowers && key.key != "Return" && key.key != "Space") return false;
              // Needs focus, no modifier and no open prompt; a repeated key thus does not replace
              // a prompt in use.
              if (!focused || key.modifiers || *prompt) return false;
              // The two flags count as 0 or 1. From a rating of 6, or from none, Up opens the
              // prompt at 7, Down at 5 and Return at 6.
              open(saved().value_or(6) + raises - lowers);
              return true;
            })
            .label("Your rating")
            .value(rating_label(now))
            .tooltip(over  ? rating_label(over)
                     : now ? "Your rating: " + rating_label(now)
                           : "Rate this book")
            .overlay(caption, Bottom, false)
            .task([this] { work.load(); });
    // The same binding and content serve both forms: a popover on the stars, or on a phone a sheet
    // with a title above them.
    if (!qvlPhone) return stars.popover(isOpen, ask);
    const View title =
        Text(now ? "Your rating" : "Rate this book").font(Caption, Weight::medium).color(QvlColor::inkSecondary);
    return VStack({.gap = 4}, {title.silent(), stars}).sheet(isOpen, ask, {.width = 440});
  }
};

}  // namespace

// Gives an empty view without a work or either client, which the phone hero tests for. The id
// names the work, so hover and prompt state are not carried over to another one.
View RatingControl(LibraryModel& library, const MaybeWork& work, const std::optional<core::Id>& book) {
  if (!work || !library.clients.social || !library.clients.rate_read) return {};
  return View(RatingStars{library.get<RateRead>().of(*work), library.get<Reviews>().page(*work), book})
      .id("rating " + work->text());
}

// The menu for a work's shelf. Without a shelf it reads "Add to Shelf" and is drawn prominently;
// with one it shows that shelf's title and checks it in the list.
View WorkShelfMenu(LibraryModel& library, const core::Id& id) {
  if (!library.clients.social || !library.clients.rate_read) return {};
  RateReadModel& work = library.get<RateRead>().of(id);
  const std::optional<model::Shelf> current = work.shelf();
  const std::string title(current ? reading_title(current) : "Add to Shelf");
  const auto item = [&](model::Shelf shelf) {
    const std::string name(reading_title(shelf));
    return Button(shelf == current ? Label(name, "checkmark") : Text(name), [&work, shelf] { work.setShelf(shelf); });
  };
  // Disabled while a choice is being saved, so that a second one cannot be sent from here before
  // the first is done.
  return Menu(Label(title, current ? "bookmark.fill" : "plus"), ForEach(model::shelf_options(), item))
      .with(qvlPill({.prominent = !current}))
      .fixed()
      .disabled(work.isSaving())
      .label("Reading status: " + title)
      .tooltip("Reading status");
}

}  // namespace app
