// Rows that are selected by mouse and keys, and tables made of them.
#include "view/node.h"

namespace view {

struct ListContext {
  std::function<bool(const std::string&)> selected;
  std::function<void(const std::string&)> click;
};
static const Environment<std::shared_ptr<const ListContext>> nearestList{nullptr};

struct RowView {
  std::string id;
  View content;
  int badge;
  View body() const {
    const auto list = nearestList.get();
    const bool on = list && list->selected(id);
    View row =
        HStack({content, Spacer(),
                If(badge > 0,
                   [&] { return Text(std::to_string(badge)).font(Subheadline).color(ColorRole::inkSecondary); })})
            .padding(Horizontal, 10)
            .frame(Ideal, 28, Leading)
            .background(on ? Color(ColorRole::accent).opacity(0.2) : Clear, rounded(6));
    if (list) row = add(row, PressAttribute{[list, id = id] { list->click(id); }});
    return row.selected(on).role(Role::row);
  }
};
View Row(std::string id, View content, int badge) { return View(RowView{id, std::move(content), badge}).id(id); }
View Rows(Items items) {
  return LazyList(0, {items.n, items.id, [items](size_t i) { return Row(items.id(i), items.make(i)); }});
}

static View list(Views content, ListContext context) {
  return Scroll(VStack({.gap = 0, .align = Leading}, std::move(content)).padding(10))
      .environment(nearestList, std::make_shared<const ListContext>(std::move(context)))
      .role(Role::list);
}
View List(Views content) {
  return list(std::move(content), {[](const std::string&) { return false; }, [](const std::string&) {}});
}
View List(Binding<std::string> selected, Views content, ListOptions) {
  return list(std::move(content), {[selected](const std::string& id) { return selected.get() == id; }, selected.set});
}
View List(Binding<Ids> selected, Views content, ListOptions) {
  return list(std::move(content), {[selected](const std::string& id) { return selected.get().contains(id); },
                                   [selected](const std::string& id) { selected.set({id}); }});
}

}  // namespace view
