#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "core/base/clock.h"
#include "core/model/reader/open_book.h"

namespace app {

// Whether somebody reads here, and so whether the place of an open book may be stored: as the newest it would hide
// where the reader is on another device.
//
//               a page is turned   other devices are asked   one has a newer place, and then: visiting
//   visiting    reading            arriving                  is offered
//   arriving    returning                                    the book goes there
//   returning                                                is offered
//   reading                        returning                 is offered
//
// `reading` stores each place; `returning` waits for the answer, or for the end of the book.
class PlaceKeeper {
 public:
  enum class State : std::uint8_t { visiting, arriving, returning, reading };

  State state() const { return state_; }
  bool isReading() const { return state_ == State::returning || state_ == State::reading; }
  bool isAsking() const { return state_ == State::arriving || state_ == State::returning; }

  void read() { state_ = isAsking() ? State::returning : State::reading; }
  void ask() { state_ = isReading() ? State::returning : State::arriving; }
  void answered() { state_ = isReading() ? State::reading : State::visiting; }
  void visit() { state_ = State::visiting; }

  // The newer place of another device, unless the reader was told of it or is there. Null: none.
  const model::ReaderPosition* news(const core::Result<model::ResumePlan>&,
                                    const std::optional<model::ReaderPosition>& here);

 private:
  State state_ = State::visiting;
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
  void resume(const model::ReaderPosition& from) { links_ = {{from, false}}; }
  std::optional<model::ReaderPosition> back();
  void clear();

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
  core::Clock::Time seenFor() const { return clock_.now() - came_at_; }  // the page in sight

  const core::Clock& clock_;
  std::vector<Link> links_;     // that were followed, and not yet back
  bool is_on_its_way_ = false;  // to where one leads; else pages are turned
  int turned_ = 0;              // pages, since then
  core::Clock::Time came_at_{};
};

}  // namespace app
