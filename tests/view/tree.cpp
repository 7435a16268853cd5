/*
 * Checks when bodies are evaluated again, where State lives, and how often hooks and tasks run. A
 * test changes a Prop or presses a button, lets the Probe settle and compares the page, or a
 * counter or list that the views write to. The views point to what the test declares, so that has
 * to be declared before the Probe and outlive it.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/support/seed.h"
#include "view/input.h"
#include "view/probe.h"

using namespace view;

namespace {

struct Person {
  Prop<int> total{0};
  Prop<std::string> name{"Ada"};
};

struct Counter {
  Person* model;
  int* evaluations;
  State<int> count{0};
  View body() const {
    ++*evaluations;
    return HStack({
        Text("Count " + std::to_string(count)).font(Title),
        Text("Total " + std::to_string(model->total)),
        Button("Add",
               [this] {
                 // Both writes come from one press and lead to one evaluation, so two presses
                 // after the first drawing make 3.
                 count = count + 1;
                 model->total = model->total + 1;
               }),
        Button("Locked", [] {}).disabled(),
    });
  }
};

}  // namespace

TEST(Tree, APressChangesStateAndModelWithOneEvaluation) {
  Person model;
  int evaluations = 0;
  Probe page(Counter{&model, &evaluations});
  EXPECT_EQ(evaluations, 1);
  page.press("Add").press("Add");
  EXPECT_TRUE(page.has("Count 2")) << page.dump();
  EXPECT_TRUE(page.has("Total 2"));
  EXPECT_EQ(evaluations, 3);

  model.name = "Grace";  // nobody read it
  model.total = 2;       // equal
  page.settle();
  EXPECT_EQ(evaluations, 3);
  EXPECT_THROW(page.press("Locked"), std::runtime_error);
}

TEST(Tree, ABindingReadByAModifierDoesNotEvaluateTheView) {
  Person model;
  int evaluations = 0;
  Prop<bool> focused{false}, shown{false};
  Probe page(
      View(Counter{&model, &evaluations}).focus(focused.bind()).sheet(shown.bind(), [] { return Text("Sheet"); }));
  focused = true;
  shown = true;
  page.settle();
  EXPECT_TRUE(page.sheet().has("Sheet"));
  EXPECT_EQ(evaluations, 1);
}

TEST(Tree, TwoPlacesOfOneViewCountForThemselves) {
  Person model;
  int evaluations = 0;
  // One description used twice: each place in the tree gets a count of its own, so Add in one must
  // leave the other at 0.
  const View counter = Counter{&model, &evaluations};
  Probe page(VStack({counter, counter}));
  page.press("Add");
  EXPECT_EQ(page.all("Count 1").size(), 1u) << page.dump();
  EXPECT_EQ(page.all("Count 0").size(), 1u);
}

// --- Whatever happens to a list: what belongs to a row stays with its id.

namespace {

struct Note {
  std::string id;
  State<int> count{0};
  State<std::string> text{};
  View body() const {
    return HStack({Text(id + " " + std::to_string(count)),
                   Button("Add", [this] { count = count + 1; }).tag("add " + id),
                   Field(text.bind(), {.hint = "field " + id})});
  }
};

struct Notes {
  Prop<std::vector<std::string>>* ids;
  View body() const {
    // Separators carry no id and may occur more than once; the other ids must be unique, as State
    // is kept by them.
    return VStack({Text("Notes"), ForEach(ids->get(), [](const std::string& id) {
                     return id == "-" ? Text("a line between") : View(Note{id}).id(id);
                   })});
  }
};

}  // namespace

TEST(Tree, StateFocusAndTypedTextFollowTheId) {
  struct Known {
    int count = 0;
    std::string text;
    bool operator==(const Known&) const = default;
  };
  for (unsigned round = 0; round < 25; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    std::mt19937 random(support::seed() + round);
    const auto below = [&](size_t n) { return size_t(random() % n); };
    Prop<std::vector<std::string>> ids;
    std::map<std::string, Known> known;
    std::string focused;
    int names = 0;
    Probe page(Notes{&ids}, {900, 3000});
    for (int step = 0; step < 40; ++step) {
      const auto now = ids.peek();
      const std::string one = now.empty() ? "-" : now[below(now.size())];
      switch (below(6)) {
        case 0: ids.edit([&](auto& v) { std::shuffle(v.begin(), v.end(), random); }); break;
        case 1:
          ids.edit([&](auto& v) {
            // names only counts up, so an id that was removed does not return in this round and
            // meets no old state.
            for (size_t n = below(4); n > 0; --n)
              v.insert(v.begin() + long(below(v.size() + 1)), below(4) ? "n" + std::to_string(names++) : "-");
          });
          break;
        case 2: ids.edit([&](auto& v) { std::erase_if(v, [&](const std::string&) { return below(4) == 0; }); }); break;
        case 3:
          if (one != "-") page.press("add " + one), ++known[one].count;
          break;
        default:
          if (one == "-") break;
          known[one].text = "text " + std::to_string(step);
          page.type("field " + one, known[one].text);
          focused = one;
      }
      page.settle();
      std::erase_if(known, [&](const auto& k) { return std::count(ids->begin(), ids->end(), k.first) == 0; });
      if (std::count(ids->begin(), ids->end(), focused) == 0) focused.clear();
      std::string expected = "Notes\n";
      // A row n3 with two presses and the text of step 7 reads "n3 2", "Add", "field n3: text 7",
      // each on its own line. known[id] makes an entry with 0 and no text for a row not yet
      // touched.
      for (const std::string& id : ids.peek())
        expected += id == "-" ? "a line between\n"
                              : id + ' ' + std::to_string(known[id].count) + "\nAdd\nfield " + id +
                                    (known[id].text.empty() ? "" : ": " + known[id].text) + '\n';
      ASSERT_EQ(page.text(), expected) << page.dump();
      // Looked up anew after each step: the focus has to be on the element that now carries the
      // id, wherever the row was moved. Pressing Add leaves focused as it was, so it must not take
      // the focus.
      const Element* field = focused.empty() ? nullptr : page.find("field " + focused).element;
      ASSERT_EQ(page.tree().input().focused(), field) << page.dump();
    }
  }
}

// --- Life

TEST(Tree, TasksAndHooksRunOnceForEachStayAndKey) {
  std::vector<std::string> log;
  const auto note = [&log](std::string what) { return [&log, what] { log.push_back(what); }; };
  Prop<bool> shown{true};
  Prop<int> key{1}, other{0};
  struct Page {
    Prop<bool>* shown;
    Prop<int>*key, *other;
    std::function<Action(std::string)> note;
    View body() const {
      const int now = *key;
      // Reading other makes its change evaluate the body again; with now unchanged no hook may
      // run.
      return VStack({Text(std::to_string(*other)), If(*shown, [&] {
                       return Text("page")
                           .onAppear(note("appear"))
                           .onDisappear(note("disappear"))
                           .onChange(now, note("change"))
                           .task(now, [note = note, now] {
                             note("load " + std::to_string(now))();
                             return note("cancel " + std::to_string(now));
                           });
                     })});
    }
  };
  // Sorts both sides, so the order of hooks within a step is not checked, and empties the log for
  // the next one.
  const auto happened = [&](std::vector<std::string> expected) {
    std::sort(log.begin(), log.end());
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(log, expected);
    log.clear();
  };
  {
    Probe page(Page{&shown, &key, &other, note});
    happened({"appear", "load 1"});
    other = 1;
    page.settle();
    happened({});
    // Two writes before one settle count as one change: 2 is never loaded.
    key = 2;
    key = 3;
    page.settle();
    happened({"cancel 1", "load 3", "change"});
    shown = false;
    page.settle();
    happened({"cancel 3", "disappear"});
    shown = true;
    page.settle();
    happened({"appear", "load 3"});
  }
  // The Probe is gone by now, which has to cancel the task and tell the hooks just as leaving the
  // page does.
  happened({"cancel 3", "disappear"});
}

TEST(Tree, OnlyReadersOfAnEnvironmentValueAreEvaluated) {
  static const Environment<int> depth{0};
  // Static, as the bodies of local structs cannot use an ordinary local variable; it outlives a
  // run of the test and so is set to 0 below.
  static int evaluations;
  evaluations = 0;
  struct Reader {
    View body() const {
      ++evaluations;
      return Text("depth " + std::to_string(depth));
    }
    // Lets an equal description be recognised: Page makes new Readers and a new Other when inner
    // changes, but only the Reader under the changed value is evaluated, so 3 becomes 4.
    bool operator==(const Reader&) const = default;
  };
  struct Other {
    View body() const {
      ++evaluations;
      return Text("other");
    }
    bool operator==(const Other&) const = default;
  };
  Prop<int> inner{5};
  struct Page {
    Prop<int>* inner;
    View body() const { return VStack({Reader{}, Other{}, VStack({Reader{}}).environment(depth, *inner)}); }
  };
  Probe page(Page{&inner});
  EXPECT_TRUE(page.has("depth 0") && page.has("depth 5")) << page.dump();
  EXPECT_EQ(evaluations, 3);
  inner = 6;
  page.settle();
  EXPECT_TRUE(page.has("depth 6"));
  EXPECT_EQ(evaluations, 4);
  page.with(depth, 1);
  EXPECT_TRUE(page.has("depth 1") && page.has("depth 6"));
  EXPECT_EQ(evaluations, 6);  // the inner one too: it asks for the same value
}

TEST(Tree, HooksAreThoseOfTheNewestDescription) {
  struct Reader {
    std::string name;
    std::vector<std::string>* done;
    View body() const {
      // The hooks read name through this, so they show which Reader they came from; those of the
      // first one would log the shorter name.
      return Text(name).task([this] { done->push_back("begin " + name); }).onChange(name.size(), [this] {
        done->push_back("change " + name);
      });
    }
  };
  struct Writer {  // in the same turn
    Prop<std::string>* name;
    // Reads and writes the same Prop, so it would go on evaluating itself but for the limit: 19
    // characters and 21 more make 40, which is no longer under 40, and from then on it writes an
    // equal value.
    View body() const {
      *name = name->get().size() < 40 ? name->peek() + " and a long name more" : name->peek();
      return Text(*name);
    }
  };
  Prop<std::string> name{"a name that is long"};
  std::vector<std::string> done;
  Probe page(Later{[&] { return VStack({Reader{name, &done}, Writer{&name}}); }});
  EXPECT_EQ(done, (std::vector<std::string>{"begin " + *name, "change " + *name}));
}
