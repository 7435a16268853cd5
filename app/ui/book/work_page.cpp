/*
 * Lays out the page of a catalog work and connects it to its model. workPage wraps a
 * CatalogWorkModel in a WorkPage, whose view starts the load and draws content from the model's
 * current state. The page, its view and the frame's callback share ownership of the model, so it
 * lives as long as one of them needs it. A refresh and the retry button both go through reload,
 * which also covers the community part.
 */
#include "app/ui/book/community.h"
#include "app/ui/book/phone/views.h"
#include "app/ui/book/views.h"
#include "app/ui/book/work_model.h"
#include "app/ui/catalog/views.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/design/share.h"
#include "app/ui/design/texts.h"
#include "app/ui/lore/views.h"
#include "app/ui/reading/views.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "view/touch.h"

namespace app {
namespace {

// Passes the number of paragraphs as the preview length, so the description is shown in full.
// Without one, a pending work gets a redacted placeholder of similar shape, and a work that is no
// longer pending gets nothing.
View about(const model::CatalogWork& work) {
  if (!work.description.empty()) return AboutSection(work.description, work.description.size());
  if (!work.pending) return {};
  return VStack({.gap = 16, .align = Leading},
                {PageSectionTitle("About this book"),
                 Text("The description of this book is on its way from the catalog and will appear here in a moment, "
                      "without reloading the page.")
                     .serif(Body)
                     .redacted()
                     .label("Loading the description")})
      .transition();
}

// A phone has its own set of actions and returns before the rest is built. Elsewhere the rating
// sits in the same branch as the menu, so without a social client both are absent and only the
// shelf and buy controls remain.
View actions(CatalogWorkModel& page, const PageSubject& subject, bool wide) {
  LibraryModel& library = page.library;
  if (qvlPhone) return PhoneWorkActions(library, subject);
  const View more = If(library.clients.social, [&] {
    return Menu(Icon("ellipsis"), CommunityMenuItems(library, page.workID, page.title()))
        .label("More actions")
        .with(qvlPill())
        .fixed();
  });
  const View rating =
      RatingControl(library, page.workID, library.covers ? library.covers->bookOf(page.workID) : std::nullopt);
  return HeroActions(wide,
                     Group({WorkShelfMenu(library, page.workID), WorkShelvesButton(library, subject),
                            BuyButton(library, page.workID)}),
                     If(more, [&] { return HStack({.gap = 12}, {rating, more}); }));
}

void reload(CatalogWorkModel& page) {
  page.load();
  // The community of a work that no catalog knows is not requested, matching the page, which
  // leaves that section out.
  if (!*page.isUnknown) reloadCommunity(page.library, page.workID);
}

Views content(CatalogWorkModel& page, bool wide) {
  // An empty work takes the place of one that has not arrived, so the code below can read its
  // fields without checks. The title comes from page.title() instead, which falls back to the one
  // the page was opened with.
  const model::CatalogWork work = page.work.get().value_or(model::CatalogWork());
  const auto author = work.authors.empty() ? std::nullopt : std::optional(work.authors.front());
  // A work first published in "1965" starts its line with "1965  ·  " before the editions; without
  // a year the editions stand alone. The line is drawn only when page.work is set, as the empty
  // work would otherwise claim a count of editions.
  const std::string facts =
      (work.first_published ? *work.first_published + "  ·  " : "") + counted(work.editions_count, "edition");
  const View series =
      If(work.series_id, [&](const core::Id& id) { return SeriesBlockView(page.library, id, page.workID, {}); });
  const View subjects = If(!work.subjects.empty(), [&] {
    return Text(core::joined(work.subjects, "  ·  "))
        .font(Caption)
        .color(QvlColor::inkSecondary)
        .label("Subjects: " + core::joined(work.subjects, ", "));
  });
  const PageSubject subject{page.workID, {}, page.title(), work.authors};
  const View cover = HeroCover({.work = page.workID, .title = page.title(), .author = author}, wide);
  const View heading = HeroHeading(page.library, {}, page.title(), work.authors, work.author_ids);
  // Empty when nothing failed. The same text drives the retry notice in the hero and is passed on
  // to the community section.
  const std::string why = *page.failed ? readable(**page.failed) : "";
  const View failure = If(!why.empty(), [&] { return LoadFailure(why, [&page] { reload(page); }); });
  const View reads = PageReads(page.library, subject);
  const Limits column{.max_w = QvlTokens::readingWidth, .align = Leading};
  // An unknown work keeps only its hero and the reader's own reads. The actions, description,
  // series and community are dropped because they rely on a catalog entry.
  if (*page.isUnknown) return {PageHero(wide, cover, {heading, failure}), reads.limit(column)};
  return {
      PageHero(wide, cover,
               {heading,
                If(work.series_line,
                   [](const std::string& line) { return Text(line).font(Subheadline).color(QvlColor::inkSecondary); }),
                If(*page.work, [&] { return Text(facts).font(Subheadline).color(QvlColor::inkSecondary); }), failure,
                actions(page, subject, wide).padding(Top, 8)}),
      VStack({.gap = 48, .align = Leading},
             {BookAbout{page.library, page.workID, about(work)}, reads, series,
              LoreInlineSection(page.library, {false, page.workID, page.title()}), subjects,
              CommunitySection(page.library, page.workID, why), WorkClubsSection(page.library, page.workID)})
          .limit(column)};
}

struct CatalogWorkView {
  std::shared_ptr<CatalogWorkModel> page;
  View body() const {
    // The callback captures the shared pointer by value, so the frame can call it for either width
    // without depending on this view object.
    return View(PageFrame{.tint = coverTint({}, page->workID, page->title()),
                          .parts = [page = page](bool wide) { return content(*page, wide); },
                          .scrollTo = scrollToReview(page->library, page->workID, Binding<std::string>::constant(""))})
        .task(page->library.sync.returns.get(), [this] { page->load(); });
  }
};

class WorkPage final : public Page {
 public:
  explicit WorkPage(std::shared_ptr<CatalogWorkModel> model) : model_(std::move(model)) {}
  // The prefix keeps a work's key apart from the key of another kind of page that uses the same
  // id.
  std::string key() const override { return "work/" + model_->workID.text(); }
  std::string title() const override { return model_->title(); }
  View view() override {
    return onSight(CatalogWorkView{model_}, [&library = model_->library] {
      if (!library.navigation.phone) library.browse.selectedBooks = Ids();  // no other book's details stand beside it
    });
  }
  void refresh() override { reload(*model_); }
  View tools() override {
    if (!model_->library.clients.social || *model_->isUnknown) return {};
    // Sharing works before the load has finished: the title then comes from the fallback and the
    // list of authors is empty, which leaves the cover without an author.
    const auto authors = *model_->work ? model_->work->authors : std::vector<std::string>();
    return ShareTool(model::SharedBook{model_->workID, title(), authors},
                     {{}, model_->workID, title(), authors.empty() ? std::nullopt : std::optional(authors.front())});
  }

 private:
  const std::shared_ptr<CatalogWorkModel> model_;
};

}  // namespace

std::shared_ptr<Page> workPage(LibraryModel& library, const core::Id& work, const std::string& title) {
  return std::make_shared<WorkPage>(std::make_shared<CatalogWorkModel>(library, work, title));
}

}  // namespace app
