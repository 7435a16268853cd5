/*
 * Draws the like and comment buttons of a review and the sheet with its comments. The sheet's list
 * and composer share one CommentsModel and meet only there: a row sets `replyingTo`, the composer
 * shows it and posts the draft, and the list draws what rows() then gives. What concerns a single
 * view, such as revealed spoilers or the text selection, is its own State. ReviewActionsBar stands
 * outside the sheet and goes through Conversations, which opens it.
 */
#include <algorithm>

#include "app/ui/library/window_toasts.h"
#include "app/ui/social/comments_model.h"
#include "app/ui/social/mentions.h"
#include "app/ui/social/paging.h"
#include "app/ui/social/review_card.h"

namespace app {

constexpr char commentsOff[] = "bubble.left.and.exclamationmark.bubble.right";

// The spoken label names what a press would do, then the count, such as "Like, 3 likes".
View LikeButton(model::LikeState like, Action toggle) {
  const View label = Label(std::to_string(like.count), like.liked ? "heart.fill" : "heart");
  return Button(like.liked ? label.color(QvlColor::accent) : label, std::move(toggle))
      .buttonLook(PlainButton)
      .label((like.liked ? "Unlike, " : "Like, ") + counted(like.count, "like"));
}

// `enabled` changes the symbol and the label only. The button still runs `open` when comments are
// off, so those already there can be read.
View CommentsButton(std::uint64_t count, bool enabled, Action open) {
  return Button(Label(std::to_string(count), enabled ? "bubble.left" : commentsOff), std::move(open))
      .buttonLook(PlainButton)
      .label((enabled ? "" : "Comments are off, ") + counted(count, "comment"));
}

static View actionsBar(Conversations& conversations, const model::Review& shown, Action open) {
  // Takes the id and the like by value, as `shown` may be a temporary. A press asks for the
  // opposite of what this bar showed.
  const Action toggle = [&conversations, id = shown.id, liked = shown.liked_by_me] {
    conversations.setLiked(id, !liked);
  };
  return HStack({.gap = 16}, {LikeButton({shown.liked_by_me, shown.like_count}, toggle),
                              CommentsButton(shown.comment_count, shown.comments_enabled, std::move(open))})
      .font(Caption)
      .color(QvlColor::inkSecondary)
      .fixed();
}

// What is drawn comes from conversations.shown(), which may differ from `said`; opening passes on
// `said` and `asked` as they came. Without a community client there is no bar.
View ReviewActionsBar(LibraryModel& library, const model::Review& said, Wishes::Moment asked) {
  if (!library.clients.community) return {};
  Conversations& conversations = library.get<Conversations>();
  return actionsBar(conversations, conversations.shown(said, asked),
                    [&conversations, said, asked] { conversations.open(said, asked); });
}

namespace {

using Thread = std::shared_ptr<CommentsModel>;

View aside(const View& text) { return text.font(Caption).color(QvlColor::inkSecondary); }
View smallButton(View label, Action action) {
  return Button(std::move(label), std::move(action)).buttonLook(PlainButton).font(Caption).color(QvlColor::accent);
}

// One comment of the thread. `row.delivery` decides its form: a posted one has the menu, one being
// sent is dimmed and has none, and a failed one offers to try again or delete.
struct CommentRow {
  Thread thread;
  ThreadRow row;
  State<Spans> revealed{};
  State<bool> asking{false};  // about the draft, before the sheet gives way to the author's page

  View menu() const {
    const model::Comment& comment = row.comment;
    const std::string& handle = comment.author.handle;
    // The closures here copy the thread and the comment, so they don't depend on this row when the
    // reader picks an item.
    const View reply =
        Button(Label("Reply", "arrowshape.turn.up.left"), [thread = thread, comment] { thread->replyingTo = comment; });
    const View remove = Button(
        Label("Delete Comment", "trash"), [thread = thread, comment] { thread->remove(comment); },
        ButtonRole::destructive);
    const Reportable reportable{"Report Comment…", model::ReportTargetType::comment, comment.id.text(),
                                "@" + handle + "'s comment"};
    // Replying goes away with the author's switch for comments, deleting depends on canDelete(),
    // and the items about the author are left out for the reader's own comments.
    return Menu(Icon("ellipsis.circle").color(QvlColor::inkSecondary),
                {thread->review().comments_enabled ? reply : View(), thread->canDelete(comment) ? remove : View(),
                 If(!thread->social.isMe(handle), [&] { return AuthorMenuItems(thread->social, handle, reportable); })})
        .buttonLook(ToolbarButton)
        .fixed()
        .label("More about " + comment.author.display_name)
        .tag("comment-more");
  }

  View text() const {
    // Returns before the body is parsed, so a hidden comment shows neither its text nor a spoiler
    // button.
    if (row.comment.moderation_state == model::ModerationState::hidden)
      return aside(Label("Hidden by moderators", "eye.slash"));
    const auto document = model::parse_post(row.comment.body);
    // An empty set means that nothing is revealed. If even one span is open, the button reads
    // "Hide spoilers" and a press covers them all again.
    const Action toggle = [this] { revealed = revealed->empty() ? allSpans(row.comment.body) : Spans(); };
    return Group({ReviewBodyView{row.comment.body, revealed.bind()}, If(document && document->spoiler_spans > 0, [&] {
                    return smallButton(
                        revealed->empty() ? Label("Show spoilers", "eye") : Label("Hide spoilers", "eye.slash"),
                        toggle);
                  })});
  }

  View body() const {
    constexpr std::uint32_t deepest = 6;
    const model::Comment& comment = row.comment;
    // The draft is discarded first, because the sheet guards itself while there is input. Then the
    // profile is opened, and the sheet closes last.
    const Action openAuthor = [this, close = *dismiss] {
      thread->discardDraft();
      thread->social.library.navigation.openProfile(row.comment.author.handle);
      close();
    };
    const Alert question{.title = "Discard your changes?",
                         .buttons = {{"Keep Editing", {}, ButtonRole::cancel},
                                     {"Discard Changes", openAuthor, ButtonRole::destructive}}};
    // With input in the composer a press only raises the question, and its "Discard Changes" runs
    // the same openAuthor. Without input it runs at once.
    const View author = Button(HStack({.gap = 6, .align = Baseline},
                                      {Text(comment.author.display_name).font(Subheadline, Weight::semibold),
                                       aside(Text("@" + comment.author.handle))}),
                               [this, openAuthor] { thread->hasInput() ? asking.set(true) : openAuthor(); })
                            .alert(asking.bind(), [question] { return question; })
                            .buttonLook(PlainButton)
                            .lines(1);
    const View failure = If(row.delivery == Delivery::failed, [this] {
      return HStack({.gap = 12},
                    {IssueLabel("Not posted"), smallButton("Try Again", [this] { thread->tryAgain(row.comment.id); }),
                     smallButton("Delete", [this] { thread->discard(row.comment.id); })});
    });
    const View header = HStack({View(AvatarView{comment.author.display_name, comment.author.handle, 24}).silent(),
                                author, Spacer(), row.delivery == Delivery::posted ? menu() : View()});
    const View all = VStack({.gap = 4, .align = Leading}, {header, text(), failure})
                         .opacity(row.delivery == Delivery::sending ? 0.6 : 1)
                         .padding(Vertical, 4)
                         .role(Role::group)
                         .label("Comment by " + comment.author.display_name);
    // Has to return here: `depth` is unsigned, and the subtraction below would wrap around at 0.
    if (comment.depth == 0) return all;
    // The inner padding makes room for the rule at the left, the outer one indents. Depth 1 is
    // indented by 0, depth 3 by 28, and from depth 6 on it stays at 70, so that long exchanges
    // keep some width.
    return all.padding(Leading, 10)
        .overlay(Filled({}, QvlColor::rule).frame(2), Leading, false)
        .padding(Leading, (std::min(comment.depth, deepest) - 1) * 14);
  }
};

// Apart from the composer, so that typing does not touch it.
struct CommentList {
  Thread thread;
  bool operator==(const CommentList&) const = default;

  View body() const {
    // A shared copy, because the list makes its rows lazily after this body has returned. The
    // comment's id identifies a row, so new comments above it don't change which one it is.
    const auto rows = std::make_shared<const std::vector<ThreadRow>>(thread->rows());
    const Items items{rows->size(), [rows](std::size_t i) { return (*rows)[i].comment.id.text(); },
                      [rows, thread = thread](std::size_t i) -> View { return CommentRow{thread, (*rows)[i]}; }};
    const bool isGone = thread->isGone;
    // "No comments yet." waits for the first load; before that an empty list says nothing. A
    // review that is gone shows its message at once, even if there are still rows.
    const View nothing = If(isGone || (rows->empty() && thread->comments.isLoaded), [isGone] {
      return Text(isGone ? "This review isn't available any more." : "No comments yet.").color(QvlColor::inkSecondary);
    });
    const View all = VStack({.gap = 12, .align = Leading},
                            {nothing, LazyList(10, items), isGone ? View() : PagingFooter(thread->comments)});
    return Scroll(Axis::vertical, all.fillWidth(Leading).padding(Horizontal, 20).padding(Vertical, 12),
                  {.to = thread->reveal.bind()})
        .fill();
  }
};

struct CommentComposer {
  Thread thread;
  State<TextRange> selection{};
  // Counts changes of the reply target. Only the change matters, as it brings the focus back to
  // the field.
  State<int> replies{0};
  bool operator==(const CommentComposer&) const = default;

  View form() const {
    const model::CommentCheck& check = thread->check;
    const View reply = If(*thread->replyingTo, [this](const model::Comment& parent) {
      return HStack({aside(Text("Replying to @" + parent.author.handle)), Spacer(),
                     smallButton("Cancel Reply", [this] { thread->replyingTo = std::nullopt; })});
    });
    // The id of the parent is watched, with an empty id for no reply. Starting, switching or
    // cancelling a reply therefore raises `replies`, and the reader can type on without a click.
    const View field =
        Field(thread->draft.bind(), {.hint = "Add a comment",
                                     .from = 2,
                                     .to = 6,
                                     .submit = [this] { thread->post(); },
                                     .selection = selection.bind()})
            .label("Add a comment")
            .defaultFocus()
            .focusWhen(replies)
            .onChange(*thread->replyingTo ? thread->replyingTo->id : core::Id(), [this] { replies = replies + 1; });
    // An untouched composer shows no complaints; they appear with the first character.
    const View issues = If(!thread->draft->empty(), [&] {
      return ForEach(check.issues, [](const core::FieldIssue& issue) { return IssueLabel(issue.message); });
    });
    std::string notified;
    // Mentions of ann and bob give "Notifies @ann, @bob".
    for (const std::string& handle : check.mentions) notified += (notified.empty() ? "Notifies @" : ", @") + handle;
    // The count and its limit come from the check and not from the draft's bytes, so the numbers
    // agree with what is checked.
    const View last = HStack(
        {If(!notified.empty(), [&] { return aside(Text(notified)).lines(2); }), Spacer(),
         aside(Text(std::to_string(check.chars) + "/" + std::to_string(check.max_chars))).equalDigits().fixed(),
         Button("Post", [this] { thread->post(); }).buttonLook(ProminentButton).disabled(!thread->canPost()).fixed()});
    return Group(
        {reply, field, MentionSuggestions(thread->social, thread->draft.bind(), selection.bind()), issues, last});
  }

  // A text that was typed before comments went off stays in sight.
  View body() const {
    const bool enabled = thread->review().comments_enabled;
    const View off = Label("The author turned comments off.", commentsOff).color(QvlColor::inkSecondary);
    // With comments off the notice comes first, and the form follows only if there is a draft.
    // Once that is emptied, the form goes too.
    return VStack({.gap = 8, .align = Leading},
                  {enabled ? View() : off, enabled || !thread->draft->empty() ? form() : View()})
        .fillWidth(Leading)
        .padding(Horizontal, 20)
        .padding(Vertical, 14)
        .guardInput(thread->hasInput(), [thread = thread] { thread->discardDraft(); });
  }
};

struct CommentsSheet {
  Thread thread;

  View body() const {
    LibraryModel& library = thread->social.library;
    const model::Review review = thread->review();
    // Only the review's author gets the switch. It asks the thread for the state each time and not
    // the local `review`, which is a copy from when this body ran.
    const View allow = If(thread->isMyReview(), [this] {
      return Toggle("Allow comments",
                    {[thread = thread] { return thread->review().comments_enabled; },
                     [thread = thread](bool on) { thread->setCommentsEnabled(on); }},
                    ToggleLook::onOff)
          .fixed();
    });
    // The bar is the one under a review, but its comments button does nothing here, as the sheet
    // is already open. The like button works as elsewhere.
    const View head = VStack(
        {.gap = 12, .align = Leading},
        {HStack({Text("Comments").serif(Title2).heading(), Spacer(), Button("Done", dismiss, ButtonRole::cancel)}),
         HStack({actionsBar(library.get<Conversations>(), review, [] {}), Spacer(), allow})});
    // The toasts lie over the list alone, so they don't cover the composer below it.
    const View list = View(CommentList{thread}).overlay(SheetToasts{library, Bottom}, Bottom);
    const Action load = [thread = thread] { thread->load(); };
    return VStack({.gap = 0}, {head.padding(20), Divider(), list, Divider(), CommentComposer{thread}})
        .refresh(load)
        .onChange(*thread->social.relations, load);  // else a muted reader's comments are still counted
  }
};

}  // namespace

View CommentsView(std::shared_ptr<CommentsModel> thread) { return CommentsSheet{std::move(thread)}; }

}  // namespace app
