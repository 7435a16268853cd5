/*
 * Runs the desktop widgets: what they show and where they stand. When the host calls lookAgain,
 * look() reloads the snapshot and covers if the store's stamp has changed, and turn() publishes
 * the entries for the present moment and sets the timer for the next change. Apart from that,
 * place() opens a window and records it in placed_, which keep() writes to disk and restore()
 * reads back at the start.
 */
#include "app/ui/widgets/model.h"

#include <algorithm>

#include "core/base/files.h"
#include "core/json/codec.h"

namespace widgets {

JSON_ENUM(WidgetFamily, "small", "medium", "large")
JSON_DOCUMENT(Placed, F(kind), F(family), F(x), F(y))

namespace {

constexpr Size coverPixels{300, 300};
constexpr std::uint64_t largestPlaces = 1 << 16;  // bytes
const std::string scheme = "quarrendel://";

struct PlacedWidget {
  WidgetsModel& model;
  const WidgetKind& kind;
  WidgetFamily family;
  int number;

  View body() const {
    // The actions in this body bind the model itself and copy the number, never this view, so they
    // still work when the view has been copied or dropped.
    const Stage stage{family, model.isLocked(), [&model = model](const std::string& link) { model.open(link); }};
    // The outer link serves the parts that have none of their own, such as the signed-out view,
    // and opens the bare scheme.
    return WidgetLink(stage, scheme, ZStack({kind.view(*model.entries, stage)}).clip(rounded(cornerRadius)))
        .role(Role::group)
        .label(kind.name)
        .contextMenu(Group({Button("Add Widget…", [&model = model] { model.showGallery(); }),
                            Button("Remove", [&model = model, number = number] { model.remove(number); })}));
  }
};

}  // namespace

WidgetsModel::WidgetsModel(WidgetHost& host, Decoder& decoder, const std::filesystem::path& dataFolder, bool offers)
    : host_(host), decoder_(decoder), store_{dataFolder / "Widgets"}, places_(dataFolder / "widget-places.json") {
  host_.lookAgain = [this] { look(); };
  // look() goes first, so that entries are filled before restore() shows the first window.
  look();
  restore();
  if (placed_.empty() && offers) showGallery();
}

WidgetsModel::~WidgetsModel() {
  // The host outlives the model, and both its callback and those of the decoder hold this.
  host_.lookAgain = [] {};
  for (const Action& cancel : decoding_) cancel();
}

// --- What they show

void WidgetsModel::look() {
  // The stamp is taken before the load, so a change made meanwhile gives a different stamp and is
  // read at the next look.
  if (const WidgetStore::Stamp stamp = store_.stamp(); stamp != stamp_) {
    stamp_ = stamp;
    snapshot_ = store_.load();
    loadCovers();
  }
  turn();
}

// Files are named by their content, so a picture that is here already stays.
void WidgetsModel::loadCovers() {
  for (const Action& cancel : std::exchange(decoding_, {})) cancel();
  Covers before = std::exchange(covers_, {});
  for (std::size_t i = 0; snapshot_ && i < std::min(mostBooks, snapshot_->reading.size()); ++i) {
    const std::optional<std::string>& name = snapshot_->reading[i].cover;
    const auto file = store_.cover(name);
    // Assigns and tests at once: a picture from before is taken over and needs no decoding, while
    // a new name gets a null entry and goes on to the decoder.
    if (!file || (covers_[*name] = before[*name])) continue;
    decoding_.push_back(decoder_.file(*file, coverPixels, 2.0 / 3, [this, name](const Decoded& decoded) {
      covers_[*name] = decoded.picture;
      turn();
    }));
  }
}

void WidgetsModel::turn() {
  // One reading of the clock serves both calls, so the timer is reckoned from the same moment as
  // the entries.
  const std::uint64_t now = host_.now();
  entries = entriesAt(snapshot_, covers_, now);
  host_.wakeAt(nextTurn(snapshot_, now));
}

void WidgetsModel::open(const std::string& link) { host_.open(link.starts_with(scheme) ? link : scheme); }

// --- Where they stand

void WidgetsModel::showGallery() { host_.showGallery(WidgetGallery{*this}); }

void WidgetsModel::add(const WidgetKind& kind, WidgetFamily family) {
  place(kind, family, {});
  keep();
}

void WidgetsModel::remove(int number) {
  placed_.erase(number);
  keep();
  if (placed_.empty()) showGallery();
  host_.close(number);
}

void WidgetsModel::place(const WidgetKind& kind, WidgetFamily family, std::optional<Point> wanted) {
  const int number = ++numbers_;
  const auto moved = [this, number](Point to) {
    const auto found = placed_.find(number);
    // Nothing is found once the widget is removed, or while show() is still running, since the
    // entry is made after it; such moves are ignored.
    if (found == placed_.end()) return;
    found->second.x = to.x, found->second.y = to.y;
    keep();
  };
  const Point given =
      host_.show(number, {kind.name, PlacedWidget{*this, kind, family, number}, sizeOf(family), wanted, moved});
  // A widget wanted at x = 2500 but shown at 100 is still recorded at 2500, until it is moved.
  const Point at = wanted.value_or(given);  // its screen may come back
  placed_[number] = {kind.id, family, at.x, at.y};
}

void WidgetsModel::restore() {
  std::vector<Placed> kept;
  try {
    json::Error unread;
    const auto text = core::read_file_if_there(places_, largestPlaces);
    if (text && !json::decode(*text, kept, unread)) core::set_aside(places_);
  } catch (const core::FileError&) {}  // logged; the gallery opens
  // An entry whose kind is unknown gets no window, and the next keep() drops it from the file.
  for (const Placed& placed : kept)
    for (const WidgetKind& kind : widgetKinds())
      if (kind.id == placed.kind) place(kind, placed.family, Point{placed.x, placed.y});
}

// Window numbers are not saved; each run counts anew from 1, in the order of the file.
void WidgetsModel::keep() const {
  std::vector<Placed> all;
  for (const auto& [number, placed] : placed_) all.push_back(placed);
  try {
    core::write_file(places_, json::encode_pretty(all));
  } catch (const core::FileError&) {}  // logged; they stand until the program ends
}

}  // namespace widgets
