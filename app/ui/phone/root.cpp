// The four tabs and their stacks.
#include "app/ui/library/hero.h"
#include "app/ui/library/window_toasts.h"
#include "app/ui/phone/screens.h"
#include "app/ui/window/views.h"
#include "view/touch.h"

namespace app {
namespace {

struct TabKind {
  PhoneTab tab;
  const char *name, *title, *symbol;
  View (*root)(LibraryModel&);
};
// The order must be that of the PhoneTab values: Stacks builds its views in this order and picks
// one by the tab's number. The tab bar shows them in this order too.
constexpr TabKind tabs[] = {{PhoneTab::home, "home", "Home", "house", PhoneHomeView},
                            {PhoneTab::library, "library", "Library", "books.vertical", PhoneLibraryView},
                            {PhoneTab::profile, "profile", "Profile", "person.crop.circle", PhoneProfileView},
                            {PhoneTab::explore, "explore", "Explore", "magnifyingglass", PhoneExploreView}};

// Holds pointers so that it can be compared. Those to TabKind point into `tabs`, which lives as
// long as the program, so equal tabs have equal addresses.
struct TabRoot {
  LibraryModel* library;
  const TabKind* kind;
  bool operator==(const TabRoot&) const = default;
  View body() const { return kind->root(*library); }
};

struct Pushed {
  LibraryModel* library;
  PhoneNavigator::Screen screen;
  // The number alone tells two screens apart. The same route pushed twice is two screens, and a
  // screen keeps its identity without its route being compared.
  bool operator==(const Pushed& other) const { return screen.number == other.screen.number; }
  View body() const { return PhoneRouteView(*library, screen.route); }
};

// One tab with the screens pushed on it. Path, depth and cuts are asked of the navigator with this
// tab's value, so each tab keeps its own way back.
struct PhoneTabStack {
  LibraryModel* library;
  const TabKind* kind;
  State<bool> visited{false};  // until then it costs nothing
  State<std::shared_ptr<HeroRegistry>> hero{std::make_shared<HeroRegistry>()};
  bool operator==(const PhoneTabStack&) const = default;

  View body() const {
    PhoneNavigator* const phone = library->navigation.phone;
    const PhoneTab tab = kind->tab;
    // A tab is built the first time it is selected. Its pages set `visited` when they appear, and
    // from then on it stays built while another tab is in front.
    if (!visited && phone->tab != tab) return Spacer();
    // Each screen learns its depth in the stack: the root has 0 and path[i] has i + 1, so a path
    // of two screens gives 0, 1 and 2. All screens of a tab share one hero registry.
    const auto at = [phone, tab, hero = *hero](const View& screen, std::size_t depth) {
      return screen.environment(qvlZoom, ZoomContext{hero, phone, tab, int(depth)});
    };
    return Pages(at(TabRoot{library, kind}, 0),
                 {.depth = [=] { return phone->path(tab).size(); },
                  .id = [=](std::size_t i) { return std::to_string(phone->path(tab)[i].number); },
                  .make = [=, library =
                                  library](std::size_t i) { return at(Pushed{library, phone->path(tab)[i]}, i + 1); },
                  .cut = [=](std::size_t depth) { phone->cut(tab, depth); }})
        .onAppear([this] { visited = true; });
  }
};

struct TabBar {
  PhoneNavigator& phone;

  View button(const TabKind& kind) const {
    const bool isSelected = phone.tab == kind.tab;
    const View symbol = Icon(kind.symbol, IconSize::large)
                            .font(Title3)
                            .frame(56, 30)
                            .background(isSelected ? QvlColor::accent.opacity(0.14) : Clear, QvlShape::capsule);
    const View title = Text(kind.title).font(Caption, isSelected ? Weight::semibold : Weight::medium).lines(1);
    return Button(VStack({.gap = 2}, {symbol, title})
                      .color(isSelected ? QvlColor::accent : QvlColor::inkSecondary)
                      .padding(Vertical, 6)
                      .fillWidth(),
                  [&phone = phone, tab = kind.tab] { phone.select(tab); })
        .buttonLook(PlainButton)
        .label(kind.title)
        .selected(isSelected)
        .tag(std::string("tab-") + kind.name);
  }
  View body() const {
    return HStack({.gap = 0}, {ForEach(tabs, [this](const TabKind& kind) { return button(kind); })})
        .environment(textScale, std::min(*textScale, 1.3))  // all four must fit side by side
        .background(QvlColor::surface)
        .role(Role::group)
        .label("Tabs");
  }
};

// Closes only when all is saved.
struct EditDetails {
  LibraryModel& library;
  // True from the wish to close until the save has ended; "Done" is disabled for that time.
  State<bool> closing{false};

  View body() const {
    const PhoneNavigator& phone = *library.navigation.phone;
    const std::shared_ptr<MetadataEditor> editor = library.editing.editor;
    // Either flag implies that there is an editor, so the code that tests isTyped first may use
    // the pointer.
    const bool isSaving = editor && editor->isSaving, isTyped = editor && editor->isTyped();
    // Starts the save before it asks to close, so that isSaving can already hold the sheet open.
    // It also runs when the tab or the depth of its path changes, as a link in the sheet can lead
    // to another screen.
    const Action done = [this, isTyped] {
      if (isTyped) library.editing.save(MetadataEditor::typed);
      closing = true;
    };
    return View(Inspector{library})
        .title("Edit Details")
        .toolbar(Button("Done", done).disabled(*closing))
        .onChange(closing && !isSaving,
                  [this, isSaving, isTyped] {
                    // Reached once a close is wanted and no save is running. After a save that
                    // took, nothing is typed any more and the sheet goes. If text is still typed
                    // the save did not take it: the sheet stays and "Done" can be pressed again.
                    if (!closing || isSaving) return;
                    closing = false;
                    if (!isTyped) library.navigation.showInspector = false;
                  })
        .onChange(std::pair(*phone.tab, phone.path(phone.tab).size()), done)  // it has led somewhere
        .guardInput(isTyped && !editor->issues->empty(), [editor] {
          if (editor) editor->revert();
        });
  }
};

struct Stacks {
  LibraryModel& library;
  View body() const {
    Views stacks;
    for (const TabKind& kind : tabs) stacks.push_back(PhoneTabStack{&library, &kind});
    // The tab's number is an index into `stacks`, which has one entry for each of `tabs`, in the
    // same order.
    return OneOf(std::size_t(*library.navigation.phone->tab), stacks).fill();
  }
};

}  // namespace

View onPhone(const View& window) { return window.environment(qvlPhone, true).environment(touchMode, true); }

View PhoneTabsView(LibraryModel& library) {
  // Used when the sheet is dismissed other than by "Done", which sets showInspector itself. What
  // is typed goes to the save before the flag drops.
  const Binding<bool> editing{[&library] { return *library.navigation.showInspector; },
                              [&library](bool shown) {
                                const auto& editor = library.editing.editor.peek();
                                if (!shown && editor && editor->isTyped()) library.editing.save(MetadataEditor::typed);
                                library.navigation.showInspector = shown;
                              }};
  const auto bar = [&library] { return Group({Divider(), TabBar{*library.navigation.phone}}); };
  // The toasts lie over the stacks only, so they end above the tab bar. The bar gives way while
  // the keyboard is up.
  return VStack({.gap = 0}, {View(Stacks{library}).overlay(ToastsOverPages{library}, Bottom), If(!keyboardShown, bar)})
      .sheet(editing, [&library] { return EditDetails{library}; }, {.height = 760});
}

}  // namespace app
