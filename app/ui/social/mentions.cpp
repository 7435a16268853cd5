/*
 * Turns the unfinished mention at the end of a bound text into a short list of readers to pick
 * from. Building the view reads the partial handle from the text, and a task tied to it asks the
 * service through a shared `MentionSearch`, whose answer brings the rows. A click writes the
 * completed text back through the binding, which the entry function wraps so that the caret moves
 * too.
 */
#include "app/ui/social/mentions.h"

#include <algorithm>

#include "app/ui/social/model.h"
#include "core/base/text.h"
#include "core/interface/social.h"
#include "core/model/social/handle.h"

namespace app {
namespace {

struct MentionSearch {
  static constexpr std::size_t most = 5;
  Prop<std::vector<model::PersonResult>> found{};  // of an earlier text until the answer comes
  Job job;

  void search(interface::SocialClient& client, const std::string& partial) {
    // Comes before the test for empty text, so that an answer still on its way can't fill the list
    // after it was emptied.
    job.cancel();
    if (partial.empty()) return found.set({});
    job.run(client.searchPeople(partial), [this](core::Result<model::PeopleSearchOutcome> outcome) {
      if (!outcome || outcome->kind != model::PeopleSearchOutcome::results) return;
      // Without the `min`, two hits would be padded with three blank people.
      outcome->items.resize(std::min(outcome->items.size(), most));
      found = std::move(outcome->items);
    });
  }
};

struct Suggestions {
  SocialModel& social;
  Binding<std::string> text;
  State<std::shared_ptr<MentionSearch>> people{std::make_shared<MentionSearch>()};

  View row(const model::PersonResult& person) const {
    const View line =
        HStack({AvatarView{person.display_name, person.handle, 24},
                Text(person.display_name).font(Subheadline, Weight::semibold).lines(1),
                Text("@" + person.handle).font(Caption).color(QvlColor::inkSecondary).lines(1), Spacer()});
    return Button(line.padding(Horizontal, 10).padding(Vertical, 6),
                  [text = text, handle = person.handle] { text.set(model::complete_mention(text.get(), handle)); })
        .buttonLook(PlainButton)
        .label("Mention " + person.display_name + ", @" + person.handle)
        .id(person.handle);
  }
  View body() const {
    // No mention becomes an empty partial, which hides the list at once, even before `search` has
    // emptied `found`.
    const std::string partial = model::trailing_mention(text.get()).value_or("");
    const std::shared_ptr<MentionSearch> search = people;
    const View list = If(!partial.empty() && !search->found->empty(), [&] {
      return VStack({.gap = 0, .align = Leading},
                    {ForEach(*search->found, [this](const auto& one) { return row(one); })})
          .background(QvlColor::well, QvlShape::tile)
          .transition();
    });
    return VStack({list}).task(partial,
                               [&client = social.client, search, partial] { search->search(client, partial); });
  }
};

}  // namespace

View MentionSuggestions(SocialModel& social, Binding<std::string> text, Binding<TextRange> selection) {
  const auto complete = [text, selection](std::string completed) {
    // Measured before the move below takes the text away.
    const int end = int(core::length(completed));
    text.set(std::move(completed));
    if (selection.bound()) selection.set({end, end});
  };
  return Suggestions{social, {text.get, complete}};
}

}  // namespace app
