#pragma once
#include "app/ui/widgets/host.h"
#include "app/ui/widgets/store.h"
#include "app/ui/widgets/views.h"
#include "view/decoder.h"

namespace widgets {

JSON_DECLARE(WidgetFamily);
struct Placed {
  std::string kind;
  WidgetFamily family{};
  double x = 0, y = 0;
};
JSON_DECLARE(Placed);

// The widgets that the reader has put on the desktop, and what they show.
class WidgetsModel {
 public:
  // As long as there is none it offers them.
  WidgetsModel(WidgetHost&, Decoder&, const std::filesystem::path& dataFolder, bool offers = true);
  ~WidgetsModel();

  Prop<Entries> entries;
  void add(const WidgetKind&, WidgetFamily);
  void remove(int number);
  void showGallery();
  bool isEmpty() const { return placed_.empty(); }
  void open(const std::string& link);  // one that is not Quarrendel's own only starts it
  bool isLocked() const { return host_.isLocked; }

 private:
  void look();
  void loadCovers();
  void turn();
  void place(const WidgetKind&, WidgetFamily, std::optional<Point>);
  void restore();
  void keep() const;

  WidgetHost& host_;
  Decoder& decoder_;
  const WidgetStore store_;
  const std::filesystem::path places_;
  WidgetStore::Stamp stamp_{};
  Snapshot snapshot_;
  Covers covers_;
  std::vector<Action> decoding_;  // each cancels one
  std::map<int, Placed> placed_;
  int numbers_ = 0;
};

// Every widget in every size, to choose from.
struct WidgetGallery {
  WidgetsModel& model;
  View body() const;
};

}  // namespace widgets
