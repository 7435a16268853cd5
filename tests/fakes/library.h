#pragma once
#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "core/base/call.h"
#include "core/base/feed.h"
#include "core/base/guarded.h"
#include "core/base/workers.h"
#include "core/model/library/book.h"
#include "core/model/library/lists.h"
#include "core/model/reading/board.h"

namespace fakes {

inline core::Id id(int number) {  // of a book 1, 2, 3; of its work 101 ...
  const std::string digits = std::to_string(number);
  return core::Id::parse("01900000-0000-7000-8000-" + std::string(12 - digits.size(), '0') + digits);
}

// "The Salt Road" and "Winter Light" of one series, and "A Field Guide to Clouds", a PDF without a status.
inline std::vector<model::BookSummary> three_books() {
  std::vector<model::BookSummary> books(3);
  for (int number = 1; model::BookSummary & book : books) {
    book.id = id(number);
    book.work_id = id(100 + number);
    book.created_hlc = "170000000000" + std::to_string(number) + "-000000-fake";
    book.modified_hlc = book.created_hlc;
    book.blake3 = std::string(64, static_cast<char>('0' + number));
    book.size = number * 1'500'000;
    book.status = "ready";
    book.media_type = number == 3 ? "application/pdf" : "application/epub+zip";
    book.metadata.language = "en";
    ++number;
  }
  model::BookMetadata &road = books[0].metadata, &light = books[1].metadata, &clouds = books[2].metadata;
  road.title = "The Salt Road";
  road.authors = {{"Ann Lee", "Lee, Ann"}};
  road.series = {"River Saga", 1};
  road.published = "2019-05-02";
  road.tags = {"sea"};
  road.description = "A trader loses her ship.\n\nShe walks home.";
  books[0].genres = {"Fantasy"};
  light.title = "Winter Light";
  light.authors = {{"Ann Lee", "Lee, Ann"}, {"Bo Berg", {}}};
  light.series = {"River Saga", 2};
  light.published = "2021";
  books[1].genres = {"Fantasy"};
  clouds.title = "A Field Guide to Clouds";
  clouds.authors = {{"Cora Finch", {}}};
  clouds.tags = {"weather", "to lend"};
  books[2].collections = {"Study"};
  return books;
}

// What all fakes work on, and what a test tells them. Methods go by their name:
//   library.errors["sync"] = error;     fails until it is taken out
//   library.hold("sync");               from now on such calls are answered only after release("sync")
//   library.asked("sync") == 1
class FakeLibrary {
 public:
  std::vector<model::BookSummary> books = three_books();
  std::vector<model::SmartShelf> shelves;
  std::vector<model::Highlight> highlights;
  std::map<core::Id, model::BookReadingInfo> reading = {{id(1), {.status = model::Shelf::reading}},
                                                        {id(2), {.status = model::Shelf::read}}};

  std::map<std::string, core::CoreError> errors;
  int asked(const std::string& method) const {
    const auto found = asked_.find(method);
    return found == asked_.end() ? 0 : found->second;
  }
  void hold(const std::string& method) { held_.lock()->insert(method); }
  void release(const std::string& method) { held_.lock()->erase(method); }

  // The record with this id, or a failure.
  template <class T>
  static T& find(std::vector<T>& records, const core::Id& id, const std::string& missing) {
    const auto found = std::ranges::find(records, id, &T::id);
    if (found == records.end()) throw core::Failure(core::ErrorCategory::not_found, missing);
    return *found;
  }
  model::BookSummary& book(const core::Id& id) { return find(books, id, "That book isn't in your library."); }

  core::Feed<model::Edited> edited;  // edited.send(...): something was changed

  core::Id new_id() { return id(next_id_++); }

  // For the fakes: `work` is done at once, also when its answer is held back. It may throw a core::Failure.
  template <class F, class T = std::invoke_result_t<F>>
  core::Result<T> now(const std::string& method, F work) {
    ++asked_[method];
    if (const auto error = errors.find(method); error != errors.end()) return std::unexpected(error->second);
    try {
      if constexpr (std::is_void_v<T>)
        return work(), core::Result<T>();
      else
        return work();
    } catch (const core::Failure& failure) { return std::unexpected(failure.error()); }
  }
  template <class F, class T = std::invoke_result_t<F>>
  core::Call<T> later(const std::string& method, F work) {
    core::Result<T> result = now(method, std::move(work));
    if (!held_.lock()->contains(method)) return result;
    return {workers_, [=, this](const core::Stop& stop) {
              auto held = held_.lock();
              held.wait(stop, [&] { return !held->contains(method); });
              if (!result) throw core::Failure(result.error());
              if constexpr (!std::is_void_v<T>) return *result;
            }};
  }

 private:
  std::map<std::string, int> asked_;
  int next_id_ = 1000;
  core::Guarded<std::set<std::string>> held_;
  core::Workers workers_;
};

}  // namespace fakes
