/*
 * Draws one thread of a club as a page. The page holds the thread's model for as long as it is
 * open and hands it to ClubThreadView, which puts the scrolled column above the composer's bar.
 * The column first settles whether there is an error, a wait or something to read, and the content
 * then chooses between the gate and the cards. Views keep no posts of their own: they read the
 * model's props, and buttons call back into the model. Reading starts and stops with the view's
 * time in sight, through watch() and rest().
 */
#include <algorithm>
#include <span>

#include "app/ui/clubs/thread_views.h"
#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/in_sight.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/library/window_toasts.h"
#include "core/base/words.h"

namespace app {
namespace {

using Thread = std::shared_ptr<ClubThreadModel>;

View blurredPreview(const ShownPosts& posts) {
  const auto lines = [](const auto& post) {
    return VStack({.gap = 8, .align = Leading}, {Text(post->author.display_name).font(Subheadline, Weight::semibold),
                                                 Text(post->body).serif(Body).lines(3)})
        .fillWidth(Leading);
  };
  // A bar takes its width from the room it is given: with 300 across, a part of 0.9 makes it 270
  // wide and 12 high.
  const auto bar = [](double part) {
    return Geometry([part](Size room) {
             return Filled(capsule(), QvlColor::inkSecondary.opacity(0.3)).frame(room.w * part, 12);
           })
        .frame(Ideal, 12);
  };
  // Bars stand in while there is no post to blur. Else at most four posts are drawn, and the min
  // keeps first() within the span: two posts give two, nine give four.
  const View content = posts.empty() ? Group({bar(0.9), bar(0.7), bar(0.95)})
                                     : ForEach(std::span(posts).first(std::min<std::size_t>(posts.size(), 4)), lines);
  return VStack({.gap = 16, .align = Leading}, {content})
      .redacted()  // blurred letters can still be read
      .color(QvlColor::ink)
      .blur(10)
      .opacity(0.6)
      .silent()
      .mouseThrough();
}

View gate(const Thread& page) {
  const View card =
      VStack({.gap = 12},
             {Icon("eye.slash").font(Title2).color(QvlColor::accent).silent(),
              Text(page->thread->gate_text.value_or("You haven't reached this section yet"))
                  .font(Headline)
                  .color(QvlColor::ink)
                  .fixed(false, true),
              Text("Posts here may spoil what comes next.").font(Subheadline).color(QvlColor::inkSecondary),
              Button(Label("Show Anyway", "eye"), [page] { page->reveal(); }).with(qvlPill({.prominent = true}))})
          .textAlign(Center)
          .padding(24)
          .limit({.max_w = 360})
          .background(QvlColor::surface, QvlShape::card)
          .border(QvlColor::edge, 0.5, QvlShape::card);
  // The least height keeps room for the card when the preview behind it is short.
  return ZStack({blurredPreview(page->posts()), card}).limit({.max_w = Unbounded, .min_h = 280});
}

View cards(const Thread& page) {
  // The closures below run after this function has returned, so they share one snapshot. The
  // count, the keys and the cards then agree on which post has index i, even if the model changes
  // in between.
  const auto posts = std::make_shared<const ShownPosts>(page->posts());
  // An empty list means "no posts" only when nothing more can be read; otherwise the list is drawn
  // with no rows for now.
  if (posts->empty() && !page->list.hasMore)
    return Text(page->canPost ? "No posts yet. Start the conversation." : "No posts yet.")
        .serif(Body)
        .italic()
        .color(QvlColor::inkSecondary)
        .padding(Vertical, 24);
  const auto card = [page, posts](std::size_t i) -> View {
    const ShownPost& post = *(*posts)[i];
    if (!post.parent_id) return ClubPostCard{page, post};
    const auto parent = std::ranges::find(*posts, *post.parent_id, &ShownPost::id);
    // A reply right under its parent needs no name: with the parent at 2 and the reply at 3 it is
    // marked as a reply, with the parent at 0 it names that author instead. The check of i comes
    // first, as there is no position before the first post to compare with.
    if (i > 0 && parent == posts->begin() + std::ptrdiff_t(i) - 1) return ClubPostCard{page, post, true};
    // The parent may be absent, being not read yet, deleted or by someone muted, so it is only
    // dereferenced when it was found.
    return ClubPostCard{page, post, false, parent == posts->end() ? "a post" : (*parent)->author.display_name};
  };
  // Rows go by the post's key and not by its index, since indexes shift when older posts are put
  // in front or one is removed.
  return LazyList(16, {posts->size(), [posts](std::size_t i) { return (*posts)[i]->key(); }, card});
}

struct ClubThreadContent {
  Thread page;
  // This compares the pointers, so two contents with the same model are equal whatever posts it
  // holds.
  bool operator==(const ClubThreadContent&) const = default;

  View body() const {
    const View title = HStack({Text(page->title()).serif(Title).color(QvlColor::ink).heading().fixed(false, true),
                               If(page->thread->locked, [] { return ClubChip("Locked", "lock.fill").fixed(); })});
    const View more = If(!page->isGated() && page->list.hasMore && !page->list.isLoadingMore, [&] {
      // The action takes its own copy of the pointer, because it runs later, when this struct may
      // be gone.
      return Button("Load More", [page = page] { page->loadMore(); }).buttonLook(PlainButton).color(QvlColor::accent);
    });
    const View posts = page->isGated() ? gate(page) : cards(page);
    // While the ending stands for the list, the posts not read yet are older and the button goes
    // above. Once the ending is empty, the list runs from the oldest post, so what is missing is
    // newer and the button goes below.
    const bool isBelow = page->ending->empty();  // what is missing
    return VStack({.gap = 16, .align = Leading}, {title, isBelow ? posts : more, isBelow ? more : posts})
        .fillWidth(Leading);
  }
};

View column(const Thread& page) {
  // An error takes the whole page only before the thread was opened. Afterwards the posts that
  // were read stay, and "Load More" is the way to try again.
  if (!page->isOpen && *page->list.error)
    return EmptyState("exclamationmark.icloud", "Couldn't load the thread", readable(**page->list.error),
                      Button("Try Again", [page] { page->load(); }));
  if (!page->isOpen)
    return If(page->list.isLoaded, [&] {  // and it is long
      return VStack({.gap = 12}, {Spinner(), Text("Reading " + core::counted(page->thread->post_count, "post") + "…")
                                                 .font(Subheadline)
                                                 .color(QvlColor::inkSecondary)});
    });
  const View content = View(ClubThreadContent{page}).limit({.max_w = QvlTokens::readingWidth}).padding(Horizontal, 20);
  // The clear strip at the foot carries the id of the end, so a jump there has a target below the
  // last post, even when there are no posts.
  return Scroll(
             Axis::vertical,
             VStack({.gap = 0}, {content.padding(Top, 16), Filled({}, Clear).frame(1, 16).id(page->end)}).fillWidth(),
             {.startAtEnd = page->staysAtEnd, .to = page->jump.bind(), .toward = Bottom})
      .tag("club-posts");
}

Alert blockQuestion(const Thread& page) {
  // The handle is copied into the button's action, since closing the alert clears confirmBlock and
  // the block must still reach the account that was asked about.
  const std::string handle = page->confirmBlock.get().value_or("");
  return {.title = "Block @" + handle + "?",
          .message =
              "You won't see each other's posts, likes or progress in this club or anywhere else, and any "
              "follows between you are removed.",
          .buttons = {{"Block", [page, handle] { page->block(handle); }, ButtonRole::destructive}}};
}

struct ThreadMenu {
  Thread page;
  View body() const {
    const View lock = If(page->canModerate && *page->thread, [&] {
      // The state is kept as it was when the label was made, so a press asks for what the label
      // said even if the thread has changed since.
      const bool locked = page->thread->locked;
      return Button(locked ? Label("Unlock Thread", "lock.open") : Label("Lock Thread", "lock"),
                    [page = page, locked] { page->setLocked(!locked); });
    });
    return Menu(Icon("ellipsis"),
                {lock, Button(Label("Refresh", "arrow.clockwise"), [page = page] { page->load(); }).shortcut("Ctrl+R"),
                 Button(Label("Report Thread…", "flag"), [page = page] { page->reportThread(); })})
        .label("More")
        .tag("thread-more");
  }
};

class ClubThreadPage final : public PageOfClub, public ShowsToasts {
 public:
  // The base is initialised before page_, so the club's id is read while the pointer is still
  // there; only then is it moved.
  explicit ClubThreadPage(Thread page) : PageOfClub(page->composer.clubID), page_(std::move(page)) {}
  std::string key() const override { return "club-thread/" + page_->composer.threadID.text(); }
  std::string title() const override { return page_->title(); }
  View tools() override { return ThreadMenu{page_}; }
  View view() override { return ClubThreadView{page_, WindowToasts{page_->social.library, Top}}; }
  void refresh() override { page_->load(); }

 private:
  const Thread page_;
};

}  // namespace

View ClubThreadView::body() const {
  // A text that was typed before the thread was locked stays in sight.
  const bool writes = page->canPost || (page->list.isLoaded && page->composer.hasInput());
  // Text in the composer does not bring the bar out from behind a gate, nor before the composer is
  // ready.
  const View bar = If(writes && !page->isGated() && page->composer.isReady, [&] {
    return VStack({.gap = 0},
                  {Divider(), View(ClubComposer{page}).limit({.max_w = QvlTokens::readingWidth + 32}).fillWidth()})
        .background(QvlColor::paper);
  });
  // Behind a gate the reader may have come as far by the next change of the library.
  const std::pair readAgainAt(page->social.relations.get(),
                              page->isGated() ? page->social.library.get<LibraryChanges>().count.get() : 0);
  // The toasts lie over the column alone, so they never cover the bar.
  const View shown = VStack({.gap = 0}, {ZStack({column(page)}).fill().overlay(toasts, Top), bar});
  // The pair is what restarts the reading. Without a gate its second value stays 0, so changes of
  // the library then leave the thread alone.
  return whileInSight(shown.background(QvlColor::paper), readAgainAt,
                      [page = page] {
                        page->watch();
                        // The counterpart of watch() holds the pointer too, so the model lives
                        // until it has been put to rest.
                        return [page] { page->rest(); };
                      })
      .sheet(page->choosingQuote.bind(), [page = page] { return ClubQuotePicker{page}; }, {.width = 460})
      .alert({[page = page] { return bool(*page->confirmBlock); },
              [page = page](bool) { page->confirmBlock = std::nullopt; }},
             [page = page] { return blockQuestion(page); });
}

std::shared_ptr<PageOfClub> clubThreadPage(LibraryModel& library, const core::Id& club, const core::Id& thread,
                                           const std::string& title) {
  // The model must be made as a shared pointer, since it derives from enable_shared_from_this.
  return std::make_shared<ClubThreadPage>(std::make_shared<ClubThreadModel>(library, club, thread, title));
}

}  // namespace app
