#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "core/base/clock.h"
#include "core/model/reader/open_book.h"

namespace model {
struct BookReadingInfo;
}

namespace app {

// Whether somebody reads here, and so whether the place of an open book is stored: as the newest it would hide where
// the reader is on another device.
//
//              a page is turned   another device has a newer place     stored
//   arriving   reading            the book goes there, then visiting   nothing
//   visiting   reading            it is offered                        nothing
//   reading                       it is offered, then visiting         each place, once no newer one can be on its way
class PlaceKeeper {
 public:
  void read() { state_ = State::reading; }
  bool isReading() const { return state_ == State::reading; }
  bool stores() const { return isReading() && !isAsking(); }

  // Other devices are asked for their places. Of several questions only the last one has not expired.
  std::weak_ptr<char> ask() { return asking_ = std::make_shared<char>(); }
  bool isAsking() const { return asking_ != nullptr; }
  bool answered();  // whether the book goes to a newer place, if there is one

  // The newer place of another device, unless the reader was told of it or is there. Null: none.
  const model::ReaderPosition* news(const model::ResumePlan&, const std::optional<model::ReaderPosition>& here);

 private:
  enum class State : std::uint8_t { arriving, visiting, reading } state_ = State::arriving;
  std::shared_ptr<char> asking_;
  std::optional<model::Locator> told_;
};

// The way back to where the reading was left for a note, a map or another chapter. Who reads on there needs none.
class Trail {
 public:
  explicit Trail(const core::Clock& clock) : clock_(clock) {}

  // Until the reader reads on at what was only a glance, as at a footnote, the place before it is the one to store.
  void follow(const model::ReaderPosition& from, bool isGlance);
  void leaf(const model::ReaderPosition& from);  // by the contents or the slider, on and on
  void cameToChapter();                          // so it was no glance
  void begin() { has_begun_ = true; }
  void resume(const model::ReaderPosition& from) { links_ = {{from, false}}, begin(); }
  std::optional<model::ReaderPosition> back();
  void clear() { links_.clear(); }

  // Whether the way back may be another one by it.
  bool came(const std::optional<model::ReaderPosition>& before, const model::ReaderPosition& now, bool isPicture);

  const model::ReaderPosition* offered() const;  // null: nobody needs a way back
  struct Kept {
    const model::ReaderPosition *place, *wayBack;  // to be stored, and what leads back from there. Null: none
  };
  Kept kept(const std::optional<model::ReaderPosition>& now) const;

 private:
  struct Link {
    model::ReaderPosition from;
    bool isGlance;
  };
  bool isPlace(const model::ReaderPosition&) const;                      // that somebody wants back
  core::Clock::Time seenFor() const { return clock_.now() - came_at_; }  // the page in sight

  const core::Clock& clock_;
  std::vector<Link> links_;     // that were followed, and not yet back
  bool is_on_its_way_ = false;  // to where one leads; else pages are turned
  int turned_ = 0;              // pages, since then
  bool has_begun_ = false;      // to read; else the book was only opened
  core::Clock::Time came_at_{};
};

bool isFinished(const model::BookReadingInfo&);  // and not read on since

}  // namespace app
