#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/tokens.h"
#include "core/interface/library.h"

namespace app {

// One cover in one size, shared by all views that show it.
struct CoverSlot {
  Prop<Picture> picture{};            // null: there is none yet
  Prop<std::optional<Color>> tint{};  // its mean colour; stays when the picture is let go
};

// Whose cover: a book's, or the catalog's of a work.
struct CoverKey {
  CoverKey(const core::Id& of, bool work = false) : id(of), isWork(work) {}
  core::Id id;
  bool isWork;
  auto operator<=>(const CoverKey&) const = default;
};

// Covers as pictures. Those that no view shows go, oldest first, when they pass the budget.
class CoverStore {
 public:
  static constexpr std::size_t budget = 48 << 20;  // bytes

  CoverStore(interface::CoverClient&, view::Decoder&);
  ~CoverStore();
  CoverSlot& slot(const CoverKey&, interface::CoverSize);
  // Loads the picture, at least so many pixels high. The function returned ends the interest.
  Action want(const CoverKey&, interface::CoverSize, double pixels);
  void dropUnseen();
  std::optional<core::Id> bookOf(const core::Id& work) const;
  bool isOwned(const core::Id& work) const;  // see CoverClient::ownedBook
  // Of the book, else of the library's copy of the work, else of the work.
  std::optional<CoverKey> keyOf(const std::optional<core::Id>& book, const std::optional<core::Id>& work) const;

 private:
  struct Entry;
  Entry& entry(const CoverKey&, interface::CoverSize);
  interface::CoverClient::Path pathOf(const Entry&) const;
  void look(Entry&);
  void decode(Entry&, const std::string& path);
  void leave(Entry&);
  static void stop(Entry&);
  void drop(Entry&);
  void keepUnseen(std::size_t most);  // bytes

  interface::CoverClient& client_;
  view::Decoder& decoder_;
  std::map<std::pair<CoverKey, interface::CoverSize>, std::unique_ptr<Entry>> entries_;
  std::map<std::uint64_t, Entry*> unseen_;  // with a picture that no view shows, by when the last one left
  std::uint64_t left_ = 0;
  std::size_t unseen_bytes_ = 0;
  core::Feed<interface::CoverReady>::Listening ready_;
};

extern const Environment<CoverStore*> covers;     // null: placeholders only
extern const Environment<double> pixelsPerPoint;  // of the screen

// A book's cover, or its placeholder.
struct BookCover {
  std::optional<core::Id> book{}, work{};  // `book` wins
  std::string title;
  std::optional<std::string> author{};
  interface::CoverSize size = interface::CoverSize::thumbnail;
  double width = 120;
  bool showsTitle = true, lifted = false, liftMoves = true;
  View body() const;
  bool operator==(const BookCover&) const = default;
};

}  // namespace app
