/*
 * Builds a reader's page and the ways it is put on screen: as a page with a key and a title for
 * navigation, as the reader's own page with something extra, and as a sheet. ProfilePageView has
 * the shared ProfilePageModel load and draws from its properties; content() picks between
 * skeleton, failure, notice and sections, and sections() arranges what the loaded data holds. The
 * section builders return an empty view when they have nothing, and sections() relies on that to
 * decide whether a failure takes their place. The views hold the model by shared pointer, while
 * the builders take it by reference.
 */
#include <algorithm>

#include "app/ui/design/in_sight.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/placeholder.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/profile_views.h"
#include "app/ui/social/quote_block.h"
#include "app/ui/social/review_card.h"
#include "app/ui/social/stars.h"
#include "app/ui/social/work_model.h"
#include "core/model/social/optimistic.h"
#include "core/model/social/texts.h"

namespace app {
namespace {

using model::ProfileSection;

constexpr Limits pageWidth{.max_w = 800, .align = Leading};

// The work is captured by copy, so the action still opens the same book after a later load has
// replaced the page's data. The navigation is captured by reference and has to outlive the action.
Action opening(ProfilePageModel& page, const model::WorkRef& work) {
  return [&navigation = page.social.library.navigation, work] { navigation.openWork(work.id, work.title); };
}

std::string spokenStars(HalfStars halfStars) { return halfStars ? ", " + model::stars_label(*halfStars) : ""; }
View stars(HalfStars halfStars) {
  return If(halfStars, [](double value) { return StarsView{value}; });
}

// --- Books and reviews

struct ProfileWorkItem {
  model::WorkRef work;
  std::optional<std::uint8_t> progress{};
  HalfStars halfStars{};
  double width = 0;
  Action open{};
  State<bool> hovering{false};

  View body() const {
    // The text scale of the stars is capped by the cover's width: the cap is 1.5 at a width of 120
    // and 1.25 at 100. The title keeps the reader's own text scale.
    const View label =
        VStack({.gap = 8, .align = Leading},
               {View(BookCover{.work = work.id, .title = work.title, .width = width, .lifted = hovering}).frame(width),
                Text(work.title).serif(Heading).color(QvlColor::ink).lines(2).fixed(false, true),
                If(progress, [](int percent) { return ProgressLine{percent}; }),
                stars(halfStars).environment(textScale, std::min(*textScale, width / 80))});  // five, side by side
    // Progress is tested for presence, not for its value, so a book just begun is spoken as "0
    // percent read", while one without progress has no such words.
    return Button(label.frame(width, Ideal, Leading), open)
        .buttonLook(PlainButton)
        .onHover(hovering.bind())
        .label(work.title + (progress ? ", " + std::to_string(*progress) + " percent read" : "") +
               spokenStars(halfStars))
        .hint("Opens the book's page");
  }
};

// Takes the works by value because width and action are filled in here; sections() leaves them at
// 0 and unset. An empty list gives an empty view, without even the heading, which lets orFailure
// in sections() put a failure there.
View ProfileWorkRow(ProfilePageModel& page, const char* title, std::vector<ProfileWorkItem> works, bool wide) {
  if (works.empty()) return {};
  Views items;
  for (ProfileWorkItem& item : works) {
    item.width = wide ? 120 : 100;
    item.open = opening(page, item.work);
    items.push_back(View(item).id(item.work.id.text()));
  }
  return VStack({.gap = 16, .align = Leading}, {PageSectionTitle(title), Flow(wide ? 24 : 16, items)}).limit(pageWidth);
}

View ProfileReviewRow(ProfilePageModel& page, const model::ReviewPreview& item) {
  const model::Review& review = item.review;
  // A count of zero is left out: with 3 likes and no comments just the heart is shown, and with
  // neither the whole row below is dropped.
  const auto count = [](std::uint64_t number, const char* symbol) {
    return If(number > 0, [&] { return Label(std::to_string(number), symbol); });
  };
  // A review without an excerpt is presented as one that contains spoilers, here and in the spoken
  // label of the button, so the two have to be changed together.
  const View texts = VStack(
      {.gap = 8, .align = Leading},
      {Text(review.work.title).serif(Heading).color(QvlColor::ink).lines(2), stars(review.half_stars),
       If(review.moderation_state == model::ModerationState::hidden,
          [] { return Label("Hidden by moderators", "eye.slash").font(Caption).color(QvlColor::inkSecondary); }),
       item.excerpt
           ? Text(*item.excerpt).serif(Body).color(QvlColor::ink).lines(4).fixed(false, true)
           : Label("This review contains spoilers", "eye.slash").font(Subheadline).color(QvlColor::inkSecondary),
       If(review.like_count + review.comment_count > 0, [&] {
         return HStack({.gap = 12}, {count(review.like_count, "heart"), count(review.comment_count, "bubble.left")})
             .font(Caption)
             .color(QvlColor::inkSecondary);
       })});
  const View cover = View(BookCover{.work = review.work.id, .title = review.work.title, .width = 56}).frame(56);
  // The id and the work are copied because the review belongs to page data that a later load may
  // replace before the button is pressed.
  const Action open = [&library = page.social.library, id = review.id, work = review.work] {
    library.get<Reviews>().open(id, work);
  };
  return Button(HStack({.gap = 16, .align = Top}, {cover, texts.fillWidth(Leading)}).padding(Vertical, 12), open)
      .buttonLook(PlainButton)
      .label("Review of " + review.work.title + spokenStars(review.half_stars) + ", " +
             item.excerpt.value_or("contains spoilers"))
      .hint("Opens the book's page")
      .with(qvlRule())
      .id(review.id.text());
}

View reviews(ProfilePageModel& page, const model::ProfilePageData& data) {
  if (data.reviews.empty()) return {};
  // The note tells that the list is cut short: 5 reviews with more to come give "Latest 5", while
  // 5 that are the whole list give no note.
  const auto latest = data.more_reviews ? std::optional("Latest " + std::to_string(data.reviews.size())) : std::nullopt;
  return VStack({.gap = 16, .align = Leading},
                {PageSectionTitle("Recent reviews", latest),
                 ForEach(data.reviews, [&](const auto& item) { return ProfileReviewRow(page, item); })})
      .limit(pageWidth);
}

View quotes(ProfilePageModel& page, const model::ProfilePageData& data) {
  std::vector<model::Quote> shown = data.quotes;
  // Works on a copy, since the page's data stays as it came. A quote whose wish does not stand is
  // dropped here, and if that leaves none, the section goes together with its heading.
  std::erase_if(shown,
                [&](const model::Quote& quote) { return !page.social.library.wishes.stands(quoteKey(quote.id)); });
  if (shown.empty()) return {};
  const auto block = [&](const model::Quote& quote) {
    const View passage =
        QuoteBlock{quote.spoiler, quote.text, quote.location_label, quote.attribution, opening(page, quote.work)};
    // A comment may give away as much as the passage does, so it is withheld for a spoiler too.
    // QuoteBlock hides the passage itself.
    const View comment =
        If(quote.spoiler ? std::nullopt : quote.comment, [](const std::string& said) { return ReviewBodyView{said}; });
    return VStack({.gap = 12, .align = Leading}, {passage, comment}).id(quote.id.text());
  };
  return VStack({.gap = 24, .align = Leading}, {PageSectionTitle("Quotes"), ForEach(shown, block)}).limit(pageWidth);
}

View lists(ProfilePageModel& page, const model::ProfilePageData& data) {
  LibraryModel& library = page.social.library;
  // Without a community client there are no lists to show, and Lists is not asked for.
  // ProfilePageView::body makes the same test before it reads the count of changes.
  if (!library.clients.community) return {};
  Views rows;
  for (const model::BookList& list : data.lists)
    if (library.get<Lists>().stands(list)) rows.push_back(BookListLink(library, list).id(list.id.text()));
  // Lists that no longer stand were skipped above. When no row remains, the button for all lists
  // is left out as well, even if the data says there are more.
  if (rows.empty()) return {};
  const View all = If(data.more_lists, [&] {
    return Button("All Lists",
                  [&library, handle = *page.handle] { library.navigation.push(listsPage(library, handle)); })
        .buttonLook(PlainButton)
        .font(Subheadline, Weight::medium)
        .color(QvlColor::accent);
  });
  return VStack({.gap = 12, .align = Leading}, {PageSectionTitle("Lists"), VStack({.gap = 0}, rows), all})
      .limit(pageWidth);
}

// --- In place of them

View SectionFailure(ProfilePageModel& page, const std::string& what) {
  // Trying again loads the whole page rather than the one section, as the failed sections came
  // with the page's answer. The model is captured by reference, so it must outlive this view.
  return LoadFailure("Couldn't load " + what + ".", [&page] { page.load(); });
}

// Sets running text for the two layouts: leading when wide, centred when narrow. The same
// alignment goes to the lines, to the block limited to the reading width and to the filled row,
// since changing one alone would leave the text off its axis.
View prose(const View& text, bool wide) {
  const Align align = wide ? Leading : Center;
  return text.serif(Body)
      .textAlign(align)
      .fixed(false, true)
      .limit({.max_w = QvlTokens::readingWidth, .align = align})
      .fillWidth(align);
}

View unavailable(ProfilePageModel& page, const core::CoreError& error) {
  // A handle that isn't found gets advice instead of a button, as asking again would not help.
  // Other errors get "Try Again".
  if (error.category == core::ErrorCategory::not_found)
    return EmptyState("person.crop.circle.badge.questionmark", "No reader called @" + *page.handle,
                      "Check the spelling, or search by name instead.");
  return EmptyState("exclamationmark.icloud", "Couldn't load @" + *page.handle, readable(error),
                    Button("Try Again", [&page] { page.load(); }).with(qvlPill({.prominent = true})));
}

// --- The page

using OpenShelf = Binding<std::shared_ptr<PublicShelfModel>>;

View sections(ProfilePageModel& page, bool wide, const OpenShelf& openShelf) {
  // The double dereference needs a loaded page. content() comes here only after profile() has
  // given a value and the blocked and locked cases have been ruled out.
  const model::ProfilePageData& data = **page.page;
  std::vector<ProfileWorkItem> reading, read;
  for (const auto& status : data.currently_reading) reading.push_back({status.work, status.progress_percent});
  for (const auto& entry : data.read_recently) read.push_back({{entry.work_id, entry.title}, {}, entry.half_stars});
  // What there is to show wins over a failure: a section listed in data.failed that still has rows
  // keeps them. The failure appears just when the view is empty and the section failed; a section
  // that is empty without having failed stays empty.
  const auto orFailure = [&](const View& shown, ProfileSection section, const char* what) {
    return shown || !std::ranges::count(data.failed, section) ? shown : SectionFailure(page, what);
  };
  // Setting the binding is what brings up the sheet in ProfilePageView. A new model is made for
  // each opening, so a shelf opened twice starts from a fresh load the second time.
  const auto open = [&page, openShelf](const model::CustomShelf& shelf) {
    openShelf.set(std::make_shared<PublicShelfModel>(page.social, page.handle, shelf));
  };
  const View nothing = If(page.isEmpty(), [&] {
    const std::string text =
        data.profile.relationship.is_self
            ? "Your page fills in as you shelve, rate and review books, and as you share quotes and lists."
            : "@" + *page.handle + " hasn't shared any reading yet.";
    return prose(Text(text).italic().color(QvlColor::inkSecondary), wide);
  });
  // Shelves have their own flag for failure in the model instead of an entry in data.failed, so
  // they go round orFailure. Shelves and their failure can therefore be shown together.
  return Group({orFailure(ProfileWorkRow(page, "Currently reading", reading, wide), ProfileSection::currently_reading,
                          "what they're reading"),
                orFailure(reviews(page, data), ProfileSection::reviews, "their reviews"),
                orFailure(ProfileWorkRow(page, "Read and rated", read, wide), ProfileSection::read_recently,
                          "the books they've read"),
                orFailure(quotes(page, data), ProfileSection::quotes, "their quotes"),
                orFailure(lists(page, data), ProfileSection::lists, "their lists"),
                If(!page.shelves->empty(), [&] { return ProfileShelvesSection(page, open); }),
                If(page.shelvesFailed.get(), [&] { return SectionFailure(page, "their shelves"); }), nothing});
}

Views content(ProfilePageModel& page, bool wide, const OpenShelf& openShelf, const View& extra) {
  const auto profile = page.profile();
  // An error replaces the page only while there is no profile. Once there is one, a failed load
  // leaves the page as it was, and this function doesn't mention it.
  if (!profile) return {*page.loadError ? unavailable(page, **page.loadError).padding(Top, 48) : ProfileSkeleton{wide}};
  const std::string at = "@" + profile->handle;
  // The hero is drawn in the cases below too, including for a blocked or private reader. The bio
  // goes away while the reader is blocked.
  Views parts{ProfileHero(page, *profile, wide), If(!profile->bio.empty() && !page.isBlocked(), [&] {
                return prose(Text(profile->bio).color(QvlColor::ink).selectable(), wide);
              })};
  if (profile->relationship.is_self) parts.push_back(extra);
  // The order of the tests matters, as the first that holds decides. A reader who is blocked and
  // also private gets the notice on blocking. The last test looks at the page as it came, where
  // `locked` may still be set although the profile with the reader's wishes over it no longer is;
  // the skeleton then leaves out its hero, because the real one is already in place.
  if (page.isBlocked())
    parts.push_back(ProfileNotice("hand.raised", "You blocked " + at,
                                  "You won't see each other's ratings, reviews or activity. Unblock to see their page "
                                  "again."));
  else if (model::profile_is_locked(*profile))
    parts.push_back(
        ProfileNotice("lock", "This account is private",
                      profile->relationship.following == model::FollowStatus::pending
                          ? "Your request to follow is waiting for " + at + " to approve it."
                          : "Follow " + at + " to see what they read, rate and review. They approve every follower."));
  else if (page.page->locked)  // it has just been opened to the reader, and its sections are on their way
    parts.push_back(If(page.isLoading(), [&] { return ProfileSkeleton{wide, false}; }));
  else
    parts.push_back(sections(page, wide, openShelf));
  return parts;
}

struct ProfilePageView {
  std::shared_ptr<ProfilePageModel> page;
  View extra{};
  State<std::shared_ptr<PublicShelfModel>> openShelf{};

  View body() const {
    const auto& me = page->social.me.get();
    // Holds the fields by value, so that a change of handle, name, bio or visibility is noticed
    // below and passed to followOwnProfile(). It is empty when nobody is signed in.
    const auto mine =
        me ? std::optional(std::tuple(me->handle, me->display_name, me->bio, me->account_visibility)) : std::nullopt;
    LibraryModel& library = page->social.library;
    const int listChanges = library.clients.community ? *library.get<Lists>().changes : 0;
    // The reader's own page shows shelves as they were last synced.
    const int shelfChanges = me && me->handle == page->handle ? *library.get<LibraryChanges>().count : 0;
    // The shared pointer is copied into the closure, which keeps the model alive for as long as
    // the frame may call it to lay out its parts.
    const View shown = PageFrame{.tint = placeholderTint(*page->handle).opacity(0.8),
                                 .parts = [page = page, open = openShelf.bind(),
                                           extra = extra](bool wide) { return content(*page, wide, open, extra); },
                                 .depth = 420,
                                 .narrowDepth = 400};
    // The tuple gathers what makes the loaded page out of date: relations to other readers,
    // returns of the sync, and changes to lists and to the reader's own shelves. A new source of
    // change has to be added here to bring about a load.
    return whileInSight(shown, std::tuple(*page->social.relations, *library.sync.returns, listChanges, shelfChanges),
                        [page = page] { page->load(); })
        .onChange(mine, [this] { page->followOwnProfile(); })
        .sheet(openShelf.bind(), [](const auto& shelf) { return PublicShelfView{shelf}; },
               {.width = 480, .height = 520});
  }
};

class ProfilePage final : public Page {
 public:
  explicit ProfilePage(std::shared_ptr<ProfilePageModel> model) : model_(std::move(model)) {}
  // The key is made from the present handle, so it changes when the reader's own handle does.
  std::string key() const override { return "profile/" + *model_->handle; }
  std::string title() const override {
    // Until a page has been loaded or restored there is no display name, and the handle takes its
    // place.
    return *model_->page ? model_->page->profile.display_name : "@" + *model_->handle;
  }
  View view() override { return ProfilePageView{model_}; }
  void refresh() override { model_->load(); }

 private:
  const std::shared_ptr<ProfilePageModel> model_;
};

struct ProfileSheet {
  std::shared_ptr<ProfilePageModel> page;
  View body() const {
    return VStack({.gap = 0}, {ProfilePageView{page}, Divider(),
                               HStack({Spacer(), Button("Done", dismiss, ButtonRole::cancel)}).padding(12)});
  }
};

}  // namespace

// The icon is silent and the parts are combined, so a screen reader meets one element with the
// title and the message.
View ProfileNotice(const char* symbol, const std::string& title, const std::string& message) {
  return HStack({.gap = 16, .align = Top},
                {Icon(symbol, IconSize::large).color(QvlColor::accent).silent(),
                 VStack({.gap = 8, .align = Leading},
                        {Text(title).serif(Heading).color(QvlColor::ink),
                         Text(message).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true)})
                     .fillWidth(Leading)})
      .padding(24)
      .background(QvlColor::surface, QvlShape::tile)
      .border(QvlColor::rule, 1, QvlShape::tile)
      .combine()
      .limit({.max_w = QvlTokens::readingWidth})
      .fillWidth();
}

std::shared_ptr<Page> profilePage(LibraryModel& library, const std::string& handle) {
  return std::make_shared<ProfilePage>(std::make_shared<ProfilePageModel>(library.get<SocialModel>(), handle));
}

// `extra` is handed on to content(), which shows it just for a profile whose relationship is_self.
// Before such a profile is there, it doesn't appear.
View OwnProfileView(std::shared_ptr<ProfilePageModel> page, View extra) {
  return ProfilePageView{std::move(page), std::move(extra)};
}

View ProfileView(std::shared_ptr<ProfilePageModel> page) { return ProfileSheet{std::move(page)}; }

}  // namespace app
