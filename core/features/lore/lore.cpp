#include "core/interface/lore.h"

#include <algorithm>

#include "core/api_client/addresses.h"
#include "core/base/text.h"
#include "core/features/asking.h"
#include "core/features/makers.h"
#include "core/features/reading/reading.h"
#include "core/interface/library.h"
#include "core/model/lore/elements.h"
#include "core/sync/settings.h"

namespace features {
namespace {

using api_client::lore_address;
using api_client::ReadSoFar;
using core::Call;
using core::Failure;
using core::Id;
using model::LoreKind;
using model::LoreOverview;
using model::LorePositionSource;
using model::LoreScopeRef;
using Service = const Asking&;

constexpr std::size_t longest_search = 100;
constexpr std::uint32_t whole_book = INT32_MAX;  // as a chapter; the service counts with a sign

Id checked(const Id& id, const std::string& name) {
  if (!id) throw Failure(core::ErrorCategory::invalid_input, name + " is not an id");
  return id;
}

std::string path_of(const LoreScopeRef& scope) {
  return (scope.is_series ? "/v1/lore/series/" : "/v1/lore/works/") + checked(scope.id, "scope id").text();
}

std::optional<ReadSoFar> so_far(const interface::LoreClient::Position& position) {
  if (!position) return {};
  return ReadSoFar{checked(position->work_id, "work_id"), position->chapter.value_or(whole_book)};
}

struct Read {
  std::optional<double> part;  // of a work, in the copy that is furthest
  bool is_told = true;         // to the service, with all else about its copies
};

Read read_here(const service::Account& account, const Id& work) {
  Read read;
  try {
    for (const model::BookSummary& copy : account.cache->books_with({.works = {work}})) {
      read.is_told &= !copy.has_pending;
      try {
        const model::BookReading reading = book_reading(account, copy.id);
        if (reading.status == model::Shelf::read)
          read.part = 1;
        else if (reading.progress)
          read.part = std::max(read.part.value_or(0), std::clamp(reading.progress->percent / 100, 0.0, 1.0));
      } catch (const Failure&) {
        // It was deleted just now.
      }
    }
  } catch (const Failure&) {
    // Without the library, the service's position holds.
  }
  return read;
}

// Where the service has only guessed the position, this computer may know a later one; or an earlier one, to which the
// reader has just gone back.
model::LorePageView lore_page(Service service, const LoreScopeRef& scope, std::optional<LoreKind> kind) {
  std::optional<std::string> only;
  if (kind && kind != LoreKind::other) only = model::lore_kind_name(*kind);
  const auto page = service.get<LoreOverview>(lore_address(path_of(scope), {}, only));
  const auto source = page.position ? page.position->source : model::PositionSource::unknown;
  if (!page.available || (source != model::PositionSource::shelf && source != model::PositionSource::default_))
    return model::lore_page_view(page);

  std::optional<ReadSoFar> here;
  bool is_told = true;
  for (auto book = page.books.rbegin(); book != page.books.rend() && !here; ++book) {
    const Read read = read_here(*service.account, book->work_id);
    if (!read.part) continue;
    is_told &= read.is_told;
    if (model::is_begun(page.books, *book, *read.part)) here = {book->work_id, {}, *read.part};
  }
  if (!here && !is_told) here = {page.books.front().work_id};
  if (!here) return model::lore_page_view(page);
  const auto own = service.get<LoreOverview>(lore_address(path_of(scope), here, only));
  const bool is_better = own.position && (model::further(own.books, *own.position, *page.position) ||
                                          (!is_told && model::further(own.books, *page.position, *own.position)));
  return is_better ? model::lore_page_view(own, LorePositionSource::progress) : model::lore_page_view(page);
}

// The overview can't be had for an earlier place than the service knows. A sync soon tells it.
bool tells_too_much(const service::Account& account, const model::LoreBookOverview& overview) {
  if (!overview.position || overview.position->source != model::PositionSource::shelf) return false;
  const Read read = read_here(account, overview.work_id);
  return read.part && !read.is_told && overview.chapter > *read.part * overview.chapters;
}

model::LoreEntityView lore_entity(Service service, const Id& id, const interface::LoreClient::Position& position,
                                  const interface::LoreReveal& reveal) {
  const std::string path = "/v1/lore/entities/" + checked(id, "entity_id").text();
  const auto at = so_far(position);
  model::RevealLoreRequest wish;
  for (const Id& item : reveal.items) wish.items.push_back(checked(item, "item id"));
  if (reveal.through_work)
    wish.through = {checked(*reveal.through_work, "work_id"), reveal.through_chapter.value_or(0)};
  const auto entity = reveal.empty()
                          ? service.get<model::LoreEntity>(lore_address(path, at, {}))
                          : service.write<model::LoreEntity>("POST", lore_address(path + "/reveal", at, {}), wish);
  model::LoreBooks books;
  try {  // Every page names them, and that of titles and ranks is short.
    books = service.get<LoreOverview>(lore_address(path_of(model::lore_scope(entity.scope)), at, "title")).books;
  } catch (const Failure&) {
    // Its passages then name chapters only.
  }
  return model::lore_entity_view(entity, books, position ? position->source : LorePositionSource::default_);
}

bool always_shows_spoilers(const service::Account& account) {
  try {
    return core::sync::get_bool(account.cache->settings_state(), interface::setting::lore_always_show_spoilers) == true;
  } catch (const Failure&) { return false; }
}

class Lore final : public interface::LoreClient {
 public:
  explicit Lore(const Context& context) : context_(context) {}

  Call<std::vector<model::LoreDirectoryEntry>> loreDirectory() override {
    return asking(context_, [](Service service) {
      const auto directory = service.get<model::Page<model::LoreDirectoryItem>>("/v1/lore");
      std::vector<model::LoreDirectoryEntry> entries;
      for (const auto& item : directory.items) entries.push_back(model::lore_directory_entry(item));
      return entries;
    });
  }
  Call<model::LorePageView> lore(LoreScopeRef scope, std::optional<LoreKind> kind) override {
    return asking(context_, [=](Service service) { return lore_page(service, scope, kind); });
  }
  Call<model::LoreEntityView> loreEntity(Id id, Position position, interface::LoreReveal reveal) override {
    return asking(context_, [=](Service service) { return lore_entity(service, id, position, reveal); });
  }
  Call<model::LoreSearchView> loreSearch(LoreScopeRef scope, std::string query, Position position) override {
    return asking(context_, [=](Service service) {
      const std::string path = path_of(scope), text(core::cut(core::trim(query), longest_search));
      if (text.empty()) return model::LoreSearchView();
      return model::lore_search_view(service.get<LoreOverview>(lore_address(path, so_far(position), {}, text)), text);
    });
  }
  Call<void> setLorePosition(Id work, std::uint32_t chapter) override {
    return asking(context_, [=](Service service) {
      service.write<model::LorePosition>("PUT", "/v1/lore/position",
                                         model::PutLorePosition{checked(work, "work_id"), chapter});
    });
  }
  Call<void> clearLorePosition(Id work) override {
    return asking(context_, [=](Service service) {
      service.send({.method = "DELETE", .address = "/v1/lore/position/" + checked(work, "work_id").text()});
    });
  }
  Call<std::optional<model::BookOverview>> bookOverview(Id work) override {
    return asking(context_, [=](Service service) -> std::optional<model::BookOverview> {
      if (!work) throw Failure(core::ErrorCategory::invalid_input, "Not a valid work id.");
      const bool all = always_shows_spoilers(*service.account);
      const auto overview = service.ask_if_there(api_client::RequestFor<model::LoreBookOverview>{
          {.address = "/v1/lore/works/" + work.text() + "/overview" + (all ? "?spoilers=all" : "")}});
      if (!overview || (!all && tells_too_much(*service.account, *overview))) return {};
      return model::book_overview_view(*overview, all);
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::LoreClient> make_lore(const Context& context) { return std::make_unique<Lore>(context); }

}  // namespace features
