/*
 * Draws a sample timeline from posts written here, independent of the sample services. The model
 * repeats a few posts into a long list, and the screen turns them into a lazy list of cards. A
 * card gets its flags as plain values, looked up by post id in the model, and its buttons change
 * the model by that id. The J and K shortcuts go through move, which sets both the focus and the
 * scroll target. Cards hold a bare pointer to the model, so the model has to outlive them.
 */
#include "app/gallery/timeline.h"

#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace gallery {

// One post for each kind of card. Ratings count half stars, so 9 is 4.5 stars. A group post puts
// its book titles into one string with line breaks, which PostCard::group splits again, and names
// no author.
static const std::vector<Post> first_posts = {
    {.kind = Post::finished,
     .reader = "Maren Lindqvist",
     .verb = "finished a book",
     .ago = "2h",
     .title = "The Moonstone",
     .author = "Wilkie Collins",
     .text = "I was sure it was the doctor. I was sure it was the doctor twice.",
     .halfStars = 9,
     .likes = 12},
    {.kind = Post::quote,
     .reader = "Tomás Rey",
     .verb = "saved a passage",
     .ago = "3h",
     .title = "Middlemarch",
     .author = "George Eliot",
     .text = "If we had a keen vision and feeling of all ordinary human life, it would be like hearing the grass grow "
             "and the squirrel’s heart beat, and we should die of that roar which lies on the other side of silence.",
     .likes = 48,
     .comments = 5},
    {.kind = Post::progress,
     .reader = "Ines Okafor",
     .verb = "is reading",
     .ago = "5h",
     .title = "Twenty Thousand Leagues Under the Seas",
     .author = "Jules Verne",
     .percent = 64,
     .likes = 3},
    {.kind = Post::review,
     .reader = "Hugo Berg",
     .verb = "wrote a review",
     .ago = "8h",
     .title = "The Tenant of Wildfell Hall",
     .author = "Anne Brontë",
     .text = "It starts as gossip about a new neighbour and ends as one of the angriest books of its century. The "
             "diary in the middle is the heart of it: nobody explains anything, she only writes down what happened "
             "that day, and you see the house closing around her. Her sister's heroes shout at the weather. Here the "
             "villain is charming at breakfast.\n\nThe frame is a little stiff, and Gilbert is no prize. Read it all "
             "the same, and read the preface to the second edition first.",
     .halfStars = 8,
     .likes = 21,
     .comments = 1},
    {.kind = Post::rated,
     .reader = "Kavita Nielsen",
     .verb = "rated a book",
     .ago = "1d",
     .title = "Kim",
     .author = "Rudyard Kipling",
     .halfStars = 7,
     .likes = 1},
    {.kind = Post::group,
     .reader = "Jonas Marlowe",
     .verb = "wants to read 3 books",
     .ago = "1d",
     .title = "Villette\nDracula\nThe Age of Innocence"},
};

// Builds the list aside and assigns it once, so posts changes a single time. The content repeats:
// with six samples, post-0 and post-6 read the same.
TimelineModel::TimelineModel() {
  std::vector<Post> all;
  for (int i = 0; i < 60; ++i) {
    all.push_back(first_posts[size_t(i) % first_posts.size()]);
    // The id must differ even where the content repeats, because focus, likes, hiding and the list
    // itself all go by it.
    all.back().id = "post-" + std::to_string(i);
  }
  posts = std::move(all);
}
// erase returns how many ids it removed. Zero means the id was not there, so it is put in.
void TimelineModel::toggle(Prop<std::set<std::string>>& set, const std::string& id) {
  set.edit([&](auto& ids) {
    if (!ids.erase(id)) ids.insert(id);
  });
}
// Moves the focus by step and stays within the list: from the last of 60 posts, index 59, a step
// of 1 stays at 59.
void TimelineModel::move(int step) {
  const auto& all = posts.peek();
  // An empty list would give clamp an upper bound of -1, below its lower bound, which is
  // undefined.
  if (all.empty()) return;
  const auto now = std::ranges::find(all, focused.peek(), &Post::id);
  // -1 stands for no focus, or for a focused post that was hidden since. A step of 1 then lands on
  // the first post, and a step of -1 is clamped to it too.
  const int at = now == all.end() ? -1 : int(now - all.begin());
  focused = all[size_t(std::clamp(at + step, 0, int(all.size()) - 1))].id;
  // The scroll view is bound to this, so the newly focused card is brought into view.
  scrollTo = focused.peek();
}

// --- Pieces of a card

static View stars(int half, double size) {
  // Star i is full from 2i halves and half at 2i - 1. With half = 7, stars 1 to 3 are full, star 4
  // is the half one (2 * 4 - 1 = 7) and star 5 is faint. With 8, star 4 is full. Zero gives five
  // faint stars.
  std::vector<View> all;
  for (int i = 1; i <= 5; ++i)
    all.push_back(Icon(half == 2 * i - 1 ? "star.leadinghalf.filled" : "star.fill")
                      .color(half >= 2 * i - 1 ? QvlColor::accent : QvlColor::inkTertiary.opacity(0.45)));
  // The five icons are combined under one label, which gives the rating in stars: 7 halves become
  // 3.5.
  return HStack({.gap = 0.12 * size}, all)
      .font({.size = size})
      .combine()
      .label(core::number_text(half / 2.0) + " of 5 stars");
}

// The height follows from the width through coverAspect, so callers choose just the width. The
// small covers in quotes and groups pass false, since their titles stand beside or below them.
static View cover(const Post& post, double width, bool title = true) {
  return View(CoverPlaceholder{post.title, post.author, title})
      .frame(width, width / QvlTokens::coverAspect)
      .with(qvlCoverStyle(width))
      .silent();
}

static View title(const Post& post, TextStyle style = Title) {
  return Button(Text(post.title).serif(style).color(QvlColor::ink).fixed(false, true), [] {})
      .buttonLook(PlainButton)
      .label("Open " + post.title);
}

static View avatar(const Post& post, double size) {
  // Indexed by post.kind, so the order has to match the kinds of Post, as the table in
  // PostCard::body does. A new kind needs an entry in both.
  static constexpr struct {
    const char* symbol;
    Color color;
  } badges[] = {{"checkmark", CardTone::green},    {"pencil", QvlColor::accent},  {"book.closed.fill", CardTone::blue},
                {"quote.opening", CardTone::gold}, {"star.fill", CardTone::gold}, {"plus", CardTone::stone}};
  std::string initials;
  // Takes the first letter of each word. From the second word on, at stands on the space, and
  // adding at > 0 steps past it. "Maren Lindqvist" is read at 0 and 6 and gives "ML"; then find
  // returns npos and the loop ends.
  for (size_t at = 0; at != std::string::npos && at < post.reader.size(); at = post.reader.find(' ', at))
    initials += core::first_letter(std::string_view(post.reader).substr(at += at > 0));
  // Half the avatar, but at least 15: an avatar of 34 gets 17, one of 26 gets 15 instead of 13.
  const double badge = std::max(size / 2, 15.0);
  return Text(initials)
      .font(qvlFixed({.size = 0.38 * size, .weight = Weight::semibold}))
      .color(White)
      .frame(size, size)
      .background(placeholderTint(post.reader), circle())
      .overlay(Icon(badges[post.kind].symbol)
                   .font(qvlFixed({.size = 0.55 * badge / 1.2}))
                   .color(QvlColor::surface)
                   .frame(badge, badge)
                   .background(badges[post.kind].color, circle())
                   .border(QvlColor::surface, 2, circle(), 1)
                   .offset(4, 4),
               BottomTrailing)
      .silent();
}

struct PostCard {
  Post post;
  // Not owned. The screen's list callbacks hold the shared pointer.
  TimelineModel* model;
  // Worked out by the screen from the model's sets. They are values, not lookups, so that
  // comparing two cards shows whether one of them changed.
  bool focused = false, liked = false, expanded = false, wanted = false;
  // Belong to the single card: hovering lights the border and the menu button, blocking opens the
  // alert in body.
  State<bool> hovering{false}, blocking{false};
  bool operator==(const PostCard&) const = default;

  // Used for the "More" button and for the context menu, so both offer the same entries.
  View menu() const {
    // The first word of the name in lower case, so "Maren Lindqvist" becomes "@maren". A name
    // without a space is used whole.
    const std::string handle = "@" + core::lower(post.reader.substr(0, post.reader.find(' ')));
    return Group(
        {Button(Label("Open Book", "book"), [] {}), Button(Label("View Profile", "person.crop.circle"), [] {}),
         Button(Label("Copy Link", "link"), [] {}), Divider(),
         Button(Label("Hide This Post", "eye.slash"),
                [model = model, id = post.id] {
                  // The id is captured by value, since this edit takes away the very post the card
                  // was made from. Just the post with this id goes; others with the same content
                  // stay.
                  model->posts.edit([&](auto& all) { std::erase_if(all, [&](const Post& p) { return p.id == id; }); });
                }),
         Button(Label("Mute " + handle, "speaker.slash"), [] {}),
         Button(Label("Block " + handle + "…", "hand.raised"), [this] { blocking = true; }, ButtonRole::destructive)});
  }

  // The plain form has a smaller avatar and no rule below, for the compact card of a rating.
  View who(bool plain = false) const {
    const View name =
        Text({{.text = post.reader, .color = QvlColor::ink, .weight = Weight::semibold}, {.text = ' ' + post.verb}})
            .font(Subheadline)
            .color(QvlColor::inkSecondary)
            .lines(3)
            .fixed(false, true);
    // The menu button is made transparent instead of being left out, so the row keeps its layout
    // when the pointer comes and goes. Keyboard focus shows it as well.
    const View row = HStack({.gap = 12}, {avatar(post, plain ? 26 : 34), name, Spacer(4),
                                          Text(post.ago).font(Caption).color(QvlColor::inkTertiary).fixed(),
                                          Menu(Icon("ellipsis").color(QvlColor::inkSecondary), menu())
                                              .buttonLook(PlainButton)
                                              .label("More")
                                              .opacity(hovering || focused ? 1 : 0)});
    return plain ? row : row.padding(Bottom, 12).with(qvlRule());
  }

  View barButton(const std::string& text, const char* symbol, Action f, Color color = QvlColor::inkSecondary) const {
    return Button(Label(text, symbol), std::move(f)).buttonLook(PlainButton).color(color);
  }
  View like() const {
    // post.likes does not include the viewer, so liked adds one: 12 becomes 13. At zero the button
    // shows the word "Like" in place of a number.
    const int likes = post.likes + liked;
    return barButton(
               likes ? std::to_string(likes) : "Like", liked ? "heart.fill" : "heart",
               [model = model, id = post.id] { model->toggle(model->liked, id); },
               liked ? QvlColor::accent : QvlColor::inkSecondary)
        .label(liked ? "Unlike" : "Like")
        .value(core::counted(std::uint64_t(likes), "like"));
  }
  // The like button comes first and the callers add the rest. A Spacer in their list pushes what
  // follows to the far side.
  View bar(Views more) const {
    Views all{like()};
    all.insert(all.end(), more.begin(), more.end());
    return HStack({.gap = 24}, all)
        .font(Subheadline)
        .padding(Top, 12)
        .fillWidth(Leading)
        .overlay(Filled({}, QvlColor::rule).frame(Ideal, 1), Top, false);
  }
  View comment() const {
    return barButton(post.comments ? core::counted(std::uint64_t(post.comments), "comment") : "Comment", "bubble.left",
                     [] {});
  }
  // The pill is prominent while the book is not yet wanted, and steps back once it is. Pressing it
  // again takes the book off.
  View wantToRead() const {
    return Button(Label(wanted ? "On Want to read" : "Want to read", wanted ? "checkmark" : "plus"),
                  [model = model, id = post.id] { model->toggle(model->wanted, id); })
        .with(qvlPill({.size = Pill::card, .prominent = !wanted}));
  }

  // Offers two layouts, cover beside the text or cover above it. The reading figures, the device
  // line and the "You rated it" stars are fixed sample text, so they do not follow the post.
  View finished() const {
    const auto art = [this](double width) {
      return cover(post, width)
          .shadow({.color = Black.opacity(0.32), .radius = 16, .y = 12})
          .rotation(-3)
          .padding(Vertical, 26)
          .padding(Horizontal, 22);
    };
    const View badge = Icon("checkmark")
                           .font(qvlFixed({.size = 18}))
                           .color(QvlColor::surface)
                           .frame(42, 42)
                           .background(CardTone::green, circle())
                           .shadow({.color = Black.opacity(0.25), .radius = 8, .y = 4})
                           .padding(16)
                           .silent();
    // Shared by both layouts, which differ in the cover's width: 128 beside the text, 112 above
    // it.
    const auto panel = [&](const View& inner) {
      const Gradient glow{.stops = {{CardTone::gold.opacity(0.32), 0}, {CardTone::gold.opacity(0), 1}},
                          .from = {0.3, 0.2},
                          .to = {1, 0.7},
                          .radial = true};
      return inner.background(glow)
          .background(CardTone::gold.opacity(0.14))
          .background(QvlColor::well)
          .overlay(badge, BottomTrailing, false);
    };
    const auto figure = [](const char* value, const char* label) {
      return VStack({.gap = 2, .align = Leading},
                    {Text(value).serif(Title).equalDigits(), Text(label).font(Caption).color(QvlColor::inkTertiary)});
    };
    // Brings its own padding of 18, because body gives a finished card none.
    const View text =
        VStack(
            {.gap = 12, .align = Leading},
            {who(), title(post).padding(Top, 4), stars(post.halfStars, 24),
             HStack({.gap = 24, .align = Top},
                    {figure("17", "days"), figure("9h 40m", "read"), figure("528", "pages")}),
             Text("Read on paper and on a Kobo").font(Caption).color(QvlColor::inkSecondary),
             Text({{.text = "“ ", .font = serifFont(Title3), .color = CardTone::blue}, {.text = post.text}})
                 .font(Body)
                 .fixed(false, true),
             bar({Spacer(), HStack({.gap = 4}, {Text("You rated it").font(Caption), stars(7, 11)})}).padding(Top, 8)})
            .padding(18);
    const View below = VStack({.gap = 0}, {panel(art(112).fillWidth()), text.fillWidth(Leading)});
    // Large text goes straight to the stacked layout, without trying the columns.
    if (qvlLargeText()) return below;
    // The columns need 500 in width, 200 for the panel and at least 300 for the text. Where that
    // does not fit, the stacked layout is taken.
    return FirstThatFits(Axis::horizontal, {HStack({.gap = 0, .align = Top},
                                                   {panel(art(128).frame(200).limit({.max_h = Unbounded})),
                                                    text.limit({.min_w = 300, .max_w = Unbounded, .align = Leading})}),
                                            below});
  }

  // Whether the text is open is kept in the model by post id, not in the card, so it does not
  // depend on this card staying alive in the lazy list.
  View review() const {
    // Folded text is cut at six lines. Zero lifts the limit.
    const View words = Text(post.text)
                           .serif(Body)
                           .lines(expanded ? 0 : 6)
                           .fixed(false, true)
                           .padding(Leading, 16)
                           .overlay(Filled({}, QvlColor::accent).frame(2, Ideal), Leading, false);
    const View more = Button(expanded ? "Show less" : "Read the full review →",
                             [model = model, id = post.id] { model->toggle(model->expanded, id); })
                          .buttonLook(PlainButton)
                          .font(Subheadline, Weight::semibold)
                          .color(QvlColor::accent)
                          .padding(Leading, 16);
    return VStack({.gap = 16, .align = Leading},
                  {who(),
                   HStack({.gap = 16, .align = Top},
                          {VStack({.gap = 4, .align = Leading}, {title(post), stars(post.halfStars, 14)}), Spacer(),
                           cover(post, 56)}),
                   VStack({.gap = 8, .align = Leading}, {words, more}), bar({comment(), Spacer(), wantToRead()})});
  }

  // The quotation mark is set at 56 but framed 30 high and moved up by 16, so it takes little room
  // above the passage. The chapter is fixed sample text.
  View quote() const {
    return VStack({.gap = 16, .align = Leading},
                  {who(),
                   VStack({.gap = 0, .align = Leading},
                          {Text("“")
                               .font({.size = 56, .family = Family::serif})
                               .color(QvlColor::accent)
                               .offset(0, -16)
                               .frame(Ideal, 30, TopLeading)
                               .silent(),
                           Text(post.text).serif(Title, Weight::regular).italic().selectable().fixed(false, true)}),
                   Button(HStack({.gap = 12}, {cover(post, 32, false),
                                               VStack({.gap = 2, .align = Leading},
                                                      {Text(post.title).font(Subheadline, Weight::semibold),
                                                       Text("Chapter 20").font(Caption).color(QvlColor::inkSecondary)}),
                                               Spacer()}),
                          [] {})
                       .buttonLook(PlainButton),
                   bar({comment(), Spacer(), barButton("Save to my highlights", "bookmark", [] {})})});
  }

  // The viewer's place, the other reader's initials and the page line are fixed sample text that
  // has to agree with the post: 64 percent is page 301 of 470, and 64 - 31 gives the "33% behind".
  // Change them together.
  View progress() const {
    // The minimum of 22 by 22 keeps a short text in a round marker. Longer text widens it to a
    // capsule.
    const auto marker = [](std::string text, Color fill, Color ink) {
      return Text(std::move(text))
          .font(qvlFixed({.size = 9, .weight = Weight::bold}))
          .color(ink)
          .padding(Horizontal, 5)
          .limit({.min_w = 22, .min_h = 22})
          .background(fill, capsule())
          .border(QvlColor::surface, 2.5, capsule())
          .fixed();
    };
    // Bar, ticks and markers are placed by the real width, so they are built inside Geometry. The
    // marker helper is captured by value because this function runs later, once the size is known.
    const View journey =
        Geometry([=, this](Size size) {
          // Keeps a marker's middle 14 away from both ends. At a width of 300, 64 percent is 192,
          // while 100 percent is held at 286. The inner max keeps the upper bound from falling
          // below 14 on widths under 28, which clamp does not allow.
          const auto at = [&](int percent) {
            return std::clamp(size.w * percent / 100, 14.0, std::max(14.0, size.w - 14));
          };
          // The filled part is at least 10 wide, as much as it is high, so that a small percentage
          // still shows a round end.
          std::vector<View> all{
              Filled(capsule(), QvlColor::well).frame(Ideal, 10),
              Filled(capsule(), CardTone::blue).frame(std::max(10.0, size.w * post.percent / 100), 10)};
          // Each tick is 2 wide, so 1 is taken off to centre it: at a width of 300 the first
          // starts at 74.
          for (const int n : {25, 50, 75})
            all.push_back(Filled({}, QvlColor::surface).frame(2, 16).offset(size.w * n / 100 - 1, 0));
          // A frame of zero width makes the offset count from the marker's middle instead of its
          // left edge, which is what at gives.
          all.push_back(marker("You", QvlColor::accent, QvlColor::onAccent).frame(0).offset(at(31), 0));
          all.push_back(marker("IO", CardTone::blue, QvlColor::surface).frame(0).offset(at(post.percent), 0));
          return ZStack(Leading, all).frame(size.w, 22);
        })
            .frame(Ideal, 22)
            .combine()
            .label(post.reader + " is at " + std::to_string(post.percent) + " percent, you at 31");
    // Side by side the two texts would be cramped at large sizes, so they are stacked there.
    const View ends = qvlLargeText()
                          ? VStack({.gap = 2, .align = Leading}, {Text("Started Monday"), Text("Page 301 of 470")})
                          : HStack({Text("Started Monday"), Spacer(), Text("Page 301 of 470").equalDigits()});
    return VStack(
        {.gap = 16, .align = Leading},
        {who(),
         HStack({.gap = 16, .align = Top},
                {cover(post, 60), VStack({.align = Leading}, {title(post), journey.padding(Top, 8),
                                                              ends.font(Caption).color(QvlColor::inkTertiary)})}),
         HStack({Filled(circle(), QvlColor::accent).frame(8, 8),
                 Text("You are reading this too, 33% behind").font(Caption).color(QvlColor::inkSecondary)}),
         bar({Spacer(), barButton("Read it together", "person.2", [] {})})});
  }

  // The compact card: it uses the plain header and places the like button beside the readers'
  // rating instead of in a bar.
  View rated() const {
    std::vector<View> bars;
    // Shares of the tallest bar, which is 26 high and in full gold. A share of 0.2 gives 5.2, and
    // 0.1 would give 2.6 but is raised to 3 so it stays visible. The bars and the text beside them
    // are fixed samples.
    for (const double share : {0.1, 0.2, 0.55, 1.0, 0.7})
      bars.push_back(
          Filled(rounded(2), CardTone::gold.opacity(share == 1 ? 1 : 0.35)).frame(7, std::max(share * 26, 3.0)));
    return VStack(
        {.gap = 12, .align = Leading},
        {HStack({.gap = 16, .align = Top},
                {cover(post, 56), VStack({.gap = 4, .align = Leading}, {who(true), title(post, Heading).padding(Top, 2),
                                                                        stars(post.halfStars, 13)})}),
         HStack({.gap = 12, .align = Bottom},
                {HStack({.gap = 2, .align = Bottom}, bars).frame(Ideal, 26, Bottom).silent(),
                 Text("4.1 from 812 readers").font(Caption).color(QvlColor::inkSecondary), Spacer(8),
                 like().font(Subheadline)})});
  }

  // Splits the title at its line breaks into one cover and one title run per book.
  View group() const {
    std::vector<View> covers;
    std::vector<Run> titles;
    for (size_t at = 0; at < post.title.size();) {
      // find gives npos after the last title, and min turns that into the end of the string.
      // "Villette\nDracula" is cut at 0 to 8 and 9 to 16. The next start then lies past the end,
      // and the loop stops. An empty title gives no covers.
      const size_t end = std::min(post.title.find('\n', at), post.title.size());
      const std::string one = post.title.substr(at, end - at);
      covers.push_back(cover({.title = one}, 48, false));
      // Just the first title starts at 0, so the comma comes between titles and not before them.
      if (at > 0) titles.push_back({.text = ", "});
      titles.push_back({.text = one, .action = [] {}});
      at = end + 1;
    }
    return VStack({.gap = 16, .align = Leading},
                  {who(), HStack({.gap = 10}, covers), Text(titles).serif(Heading).fixed(false, true)});
  }

  // Picks the content by kind and puts the shared card around it: padding, border, hover, context
  // menu and the block alert.
  View body() const {
    // Indexed by post.kind, in the same order as the badges in avatar. A wrong order would draw a
    // post with another kind's layout.
    View (PostCard::* const kinds[])() const = {&PostCard::finished, &PostCard::review, &PostCard::progress,
                                                &PostCard::quote,    &PostCard::rated,  &PostCard::group};
    // The coloured panel of a finished post has to reach the card's edge, so the padding is left
    // to finished(). The clip below then cuts the panel to the card's shape.
    const bool bleeds = post.kind == Post::finished;
    const Shape& shape = QvlShape::card;
    // Focus wins over hovering, and also makes the border 1.5 wide instead of 1.
    const Color line = focused    ? QvlColor::accent.opacity(0.7)
                       : hovering ? QvlColor::inkTertiary.opacity(0.5)
                                  : QvlColor::rule;
    return (this->*kinds[post.kind])()
        .padding(bleeds ? 0 : 18)
        .fillWidth(Leading)
        .background(QvlColor::surface, shape)
        .clip(shape)
        .border(line, focused ? 1.5 : 1, shape)
        .onHover(hovering.bind())
        .contextMenu(menu())
        .alert(blocking.bind(), [this] {
          return Alert{.title = "Block " + post.reader + "?",
                       .message = "You won't see each other's activity, and any follow between you ends.",
                       .buttons = {{"Block", {}, ButtonRole::destructive}}};
        });
  }
};

View TimelineScreen::body() const {
  // The list gets a count, an id for each index and a builder for each index, so cards can be made
  // as they are needed. Going by post id rather than index lets a card keep its identity when one
  // above it is hidden.
  const Items cards{model->posts->size(), [m = model](size_t i) { return m->posts.peek()[i].id; },
                    [m = model](size_t i) {
                      const Post& post = m->posts.peek()[i];
                      // The flags are looked up here on each build, so a change in the model
                      // reaches the card as a new value.
                      return View(PostCard{post, m.get(), *m->focused == post.id, m->liked->contains(post.id),
                                           m->expanded->contains(post.id), m->wanted->contains(post.id)});
                    }};
  // Makes an action for a given distance: J moves one post down, K one up.
  const auto step = [m = model](int by) { return [m, by] { m->move(by); }; };
  // The side padding is added to the width limit, so the feed itself can still reach the full
  // feedWidth.
  return Scroll(Axis::vertical,
                VStack({.gap = 24, .align = Leading},
                       {SectionHeader{.title = "Timeline", .subtitle = "From the 14 readers you follow"},
                        LazyList(16, cards)})
                    .padding(Horizontal, QvlSpace::pageCompact)
                    .padding(Vertical, 32)
                    .limit({.max_w = QvlTokens::feedWidth + 2 * QvlSpace::pageCompact})
                    .fillWidth(),
                {.to = model->scrollTo.bind()})
      .background(QvlColor::paper)
      .shortcut("J", step(1))
      .shortcut("K", step(-1));
}

}  // namespace gallery
