// There is no sharing service on this desktop: what is shared is copied or saved.
#include <filesystem>
#include <fstream>

#include "view/controls/parts.h"
#include "view/desktop.h"
#include "view/tree.h"

namespace view {

static bool isAddress(const std::string& text) { return text.starts_with("https://") || text.starts_with("http://"); }

// A picture can be made of a view of fixed size.
static Size sizeOf(const View& picture) {
  // Both sides must be above zero, else the result is the empty Size, so callers need to test only
  // the width.
  const auto* frame = picture ? picture.node()->find<FrameAttribute>() : nullptr;
  return frame && frame->size.w > 0 && frame->size.h > 0 ? frame->size : Size{};
}

// The menu turns each thing into buttons, and those that save go through `save`. A failed write
// puts its message in `failure`; text there opens the alert, and closing the alert clears it.
struct ShareView {
  View label;
  std::function<std::vector<Drag>()> things;
  State<std::string> failure{};

  // `write` gives false when it could not.
  Action save(Desktop& outside, std::string name, std::function<bool(const std::string& path)> write) const {
    // The dialog's callback has its own copies of `name`, `write` and the binding, but only a
    // reference to the desktop, which must outlive it. An empty path writes nothing and reports
    // nothing.
    return [&outside, name, write, failure = failure.bind()] {
      outside.saveFile({.title = "Save", .name = name}, [name, write, failure](const std::string& path) {
        if (!path.empty() && !write(path)) failure.set("\"" + name + "\" could not be saved.");
      });
    };
  }

  // One thing can give several buttons: a link with two files and no picture gives three. With no
  // text, picture or files the group is empty.
  View items(const Drag& thing, Desktop& outside) const {
    std::vector<View> all;
    const bool link = isAddress(thing.text);
    if (!thing.text.empty())
      all.push_back(Button(Label(link ? "Copy Link" : "Copy Text", link ? "link" : "doc.on.doc"),
                           [&outside, text = thing.text] { outside.copy(text); }));
    if (const Size size = sizeOf(thing.picture); size.w > 0)
      all.push_back(
          Button(Label("Save Picture…", "square.and.arrow.down"),
                 save(outside, "picture.png", [&outside, size, picture = thing.picture](const std::string& path) {
                   // Closed before the test, because buffered bytes may be written only then, and
                   // a full disk would otherwise go unnoticed.
                   std::ofstream file(path, std::ios::binary);
                   file << outside.draw(picture, size, 2);
                   file.close();
                   return bool(file);
                 })));
    for (const std::string& file : thing.files) {
      const std::string name = std::filesystem::path(file).filename().string();
      all.push_back(Button(Label("Save \"" + name + "\"…", "square.and.arrow.down"),
                           save(outside, name, [file](const std::string& path) {
                             // With an error code the copy returns false where it would otherwise
                             // throw, so a failure reaches the alert. A file already at the path
                             // is replaced.
                             std::error_code error;
                             return std::filesystem::copy_file(
                                 file, path, std::filesystem::copy_options::overwrite_existing, error);
                           })));
    }
    return Group(all);
  }

  View body() const {
    return Menu(label, Later{[this]() -> View {
                  // Looked up when the menu's content is built. Without a desktop the menu has no
                  // entries, and past this check `items` can take it by reference.
                  Desktop* outside = desktop;
                  if (!outside) return {};
                  return ForEach(things(), [&](const Drag& thing) { return items(thing, *outside); });
                }})
        .alert({[failure = failure.bind()] { return !failure.get().empty(); },
                [failure = failure.bind()](bool) { failure.set({}); }},
               [this] { return Alert{.title = failure}; });
  }
};

View ShareButton(View label, std::function<std::vector<Drag>()> things) {
  return ShareView{std::move(label), std::move(things)};
}

}  // namespace view
