/*
 * Draws one post of a club's thread as a card, with its author, text, quote and buttons. A post is
 * sent, waiting or refused, and this decides what the menu, the age and the foot show. Actions on
 * a sent post go to the page or the social model, those on an unsent one to the page's outbox. The
 * menu is built once for each drawing and serves the dots, the context menu and the foot of a
 * refused post.
 */
#include <algorithm>

#include "app/ui/clubs/thread_views.h"
#include "app/ui/design/looks.h"
#include "app/ui/social/ages.h"
#include "app/ui/social/conversations.h"
#include "app/ui/social/quote_block.h"

namespace app {

// Stands both in the menu and at the foot, so the rule that only those who can post may reply is
// kept in one place.
static View replyButton(const ClubPostCard& card) {
  return If(card.page->canPost.get(), [&] {
    return Button(Label("Reply", "arrowshape.turn.up.left"),
                  [page = card.page, id = card.post.id] { page->reply(id); });
  });
}

static View pendingButtons(const ClubPostCard& card) {
  ClubOutbox& outbox = card.page->outbox;
  // The outbox knows a post by its pending id, not by the id that the other actions use.
  const std::string id = card.post.pending_id;
  // A post that is still waiting can only be dropped; trying again makes sense after a refusal.
  return Group(
      {If(card.post.refusal,
          [&] { return Button(Label("Try Again", "arrow.clockwise"), [&outbox, id] { outbox.retry(id); }); }),
       Button(Label("Don't Send", "xmark.circle"), [&outbox, id] { outbox.discard(id); }, ButtonRole::destructive)});
}

static View postMenu(const ClubPostCard& card) {
  // Has to come first: the entries below, such as hiding, reporting and deleting, are for a post
  // that has been sent.
  if (card.post.pending()) return pendingButtons(card);
  const auto& page = card.page;
  const ShownPost& post = card.post;
  SocialModel& social = page->social;
  const std::string handle = post.author.handle;
  // The post is copied, so a press asks for what the label said when it was drawn, even if the
  // post has changed since.
  const auto hide = [&] {
    return Button(post.hidden ? Label("Restore Post", "eye") : Label("Hide Post", "eye.slash"),
                  [page, post] { page->setHidden(post, !post.hidden); });
  };
  const auto own = [&] {
    return Button(Label("Delete Post", "trash"), [page, post] { page->deletePost(post); }, ButtonRole::destructive);
  };
  // Muting is asked for at once, while blocking just notes the handle in confirmBlock and blocks
  // nobody yet.
  const auto others = [&] {
    return Group({Divider(),
                  Button(Label("Report Post…", "flag"),
                         [&social, id = post.id, handle] {
                           social.report(model::ReportTargetType::club_post, id.text(), "@" + handle + "'s post");
                         }),
                  Button(Label("Mute @" + handle, "speaker.slash"), [page, handle] { page->mute(handle); }),
                  Button(
                      Label("Block @" + handle + "…", "hand.raised"), [page, handle] { page->confirmBlock = handle; },
                      ButtonRole::destructive)});
  };
  // The last entry is a choice: who can delete the post gets Delete, and everyone else gets
  // Report, Mute and Block. The right to hide is separate and can go with either.
  return Group({replyButton(card),
                Button(Label("Copy", "doc.on.doc"),
                       [&social, text = post.body] { social.library.surroundings.desktop.copy(text); }),
                If(post.can_hide(social.myHandle(), page->canModerate), hide),
                If(post.can_delete(social.myHandle()), own, others)});
}

static View authorLine(const ClubPostCard& card, const View& menu) {
  LibraryModel& library = card.page->social.library;
  const ShownPost& post = card.post;
  const View author =
      Button(HStack({View(AvatarView{post.author.display_name, post.author.handle, 28}).silent(),
                     Text(post.author.display_name).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(1)}),
             [&library, handle = post.author.handle] { library.navigation.openProfile(handle); })
          .buttonLook(PlainButton);
  // The refusal counts only for a pending post. A sent one shows its age, whatever else is set.
  const View age = !post.pending() ? View(Age{&library, post.created_at}).color(QvlColor::inkSecondary)
                   : post.refusal  ? Text("Not sent").color(QvlColor::red).fixed()
                                   : Text("Waiting to send").color(QvlColor::accent).fixed();
  const View dots = Icon("ellipsis").color(QvlColor::inkSecondary).frame(28, 24);
  return HStack({author, age.font(Caption), Spacer(),
                 qvlStatic ? dots
                           : Menu(dots, menu)
                                 .buttonLook(PlainButton)
                                 .fixed()
                                 .label("More about " + post.author.display_name)
                                 .tag("post-more")});
}

// Gives each spoiler in the text a button of its own. Runs with the same spoiler number share one,
// as the set takes a number once: runs with 0, 0 and 1 give two buttons.
static View spoilerButtons(const std::string& body, const Binding<Spans>& revealed) {
  Spans spans;
  for (const model::TextBlock& block : model::render_review(body))
    for (const model::TextRun& run : block.runs)
      if (run.spoiler) spans.insert(*run.spoiler);
  if (spans.empty()) return {};
  Views buttons;
  for (const std::uint32_t span : spans) {
    // Counts the buttons made so far, not the span's own value: spans 4 and 9 become "1" and "2".
    // A single spoiler goes without a number.
    const std::string number = spans.size() == 1 ? "" : " " + std::to_string(buttons.size() + 1);
    const bool isOpen = revealed.get().contains(span);
    buttons.push_back(Button(
        isOpen ? Label("Hide spoiler" + number, "eye.slash") : Label("Show spoiler" + number, "eye"), [revealed, span] {
          // Reads the set at the press and not at the drawing, so spoilers opened in between stay
          // open. If erase() finds nothing to remove, the spoiler was closed and is opened now.
          Spans open = revealed.get();
          if (!open.erase(span)) open.insert(span);
          revealed.set(std::move(open));
        }));
  }
  return Flow(12, buttons).buttonLook(PlainButton).font(Caption, Weight::medium).color(QvlColor::accent);
}

View ClubPostCard::body() const {
  const View menu = postMenu(*this);
  // Comes from the page and not from the post. The button at the foot and the card's own action
  // both use this one value, so they can't disagree.
  const model::LikeState likes = page->likes(post);
  const Action like = [this] { page->toggleLike(post); };
  // The body and the spoiler buttons are bound to the same `revealed`, so a spoiler opened in one
  // place is open in the other. A hidden post is dimmed, not left out.
  const View text = If(!post.body.empty(), [&] {
    return View(ReviewBodyView{post.body, revealed.bind(), serifFont(Body)})
        .color(QvlColor::ink)
        .fillWidth(Leading)
        .opacity(post.hidden ? 0.6 : 1);
  });
  const View quote = If(post.quote, [](const model::ClubQuote& passage) {
    return QuoteBlock{.text = passage.text,
                      .location = passage.location_label,
                      .attribution = passage.attribution.empty() ? "Your highlight" : passage.attribution};
  });
  // A refused post shows the reason with the menu's entries laid out as buttons, so the way to
  // send or drop it is in plain sight. One that waits has no foot, and a sent one gets Like and
  // Reply.
  const View foot = post.refusal ? VStack({.gap = 8, .align = Leading},
                                          {IssueLabel(*post.refusal), HStack({menu}).controlSize(ControlSize::small)})
                                 : If(!post.pending(), [&] {
                                     return HStack({.gap = 24}, {LikeButton(likes, like), replyButton(*this)})
                                         .buttonLook(PlainButton)
                                         .font(Caption)
                                         .color(QvlColor::inkSecondary);
                                   });
  const View panel =
      VStack(
          {.gap = 8, .align = Leading},
          {If(!answered.empty(),
              [&] {
                return Label("Replying to " + answered, "arrowshape.turn.up.left")
                    .font(Caption)
                    .color(QvlColor::inkSecondary)
                    .lines(1);
              }),
           authorLine(*this, menu),
           If(post.hidden,
              [] { return Label("Hidden by a moderator", "eye.slash").font(Caption).color(QvlColor::inkSecondary); }),
           text, spoilerButtons(post.body, revealed.bind()), quote, foot})
          .padding(12)
          .with(qvlFill(post.pending() ? QvlColor::well.opacity(0.5) : QvlColor::surface, QvlShape::tile));
  // The line is 2 wide and starts at 32, so it ends at 34. A reply's panel starts at 46, which
  // leaves a gap of 12 between them; change one number and the others have to follow.
  const View rail = If(isReply, [] { return Filled(capsule(), QvlColor::rule).frame(2).padding(Leading, 32); });
  const View card = panel.padding(Leading, isReply ? 46 : 0)
                        .overlay(rail, Leading, false)
                        .contextMenu(menu)
                        .role(Role::group)
                        .label("Post by " + post.author.display_name);
  // A pending post gets no like action, just as its foot has no like button.
  return post.pending() ? card : card.action(likes.liked ? "Unlike" : "Like", like);
}

}  // namespace app
