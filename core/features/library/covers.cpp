/*
 * Finds covers and author portraits in the account's cache and downloads those that are missing. A
 * note in the cache leads to the hash of a blob, and the hash to its path; where that fails, a
 * MissingCover joins or starts the single download for its key in the shared CoverDownloads. A
 * download checks type, byte count and pixels before it stores the blob and its note, and a miss
 * is recorded to put off the next try. The lock on that shared state is held for bookkeeping, not
 * during transfers. The path lookups only read the cache, while the fetch calls and the prefetch
 * may use the network.
 */
#include "core/features/library/covers.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <map>
#include <tuple>
#include <utility>
#include <vector>

#include "core/api_client/books.h"
#include "core/api_client/catalog.h"
#include "core/api_client/transfers.h"
#include "core/base/feed.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/catalog/work.h"
#include "core/features/makers.h"
#include "core/features/reading/reading.h"
#include "core/formats/cover.h"
#include "core/formats/thumbnail.h"
#include "core/interface/library.h"
#include "core/net/status.h"

namespace features {

using core::ErrorCategory;
using core::Failure;
using core::Id;
using core::Stop;
using interface::CoverSize;
using Path = interface::CoverClient::Path;

// Whose picture it is. Those of the catalog have one size, and their id for a version.
enum class Pictured { book, work, author };

// Shared through Context::covers, so that callers on different threads find each other's downloads
// and misses. The account's generation in the key keeps the downloads of one account from being
// taken for those of another.
struct CoverDownloads {
  using Key = std::tuple<std::uint64_t, Pictured, Id, CoverSize>;  // the first is the account's generation
  // The last failure for a key, overwritten by the next one. It counts only for the version it
  // names, so a new cover is tried at once.
  struct Miss {
    std::string version;  // of the cover
    core::Clock::Time at{};
    std::uint64_t changes = 0;  // of the accounts, by then
    // Not simply the number of tries: a hopeless miss adds 16 in one go.
    std::uint32_t count = 0;
    bool is_asked_for = false;  // the service knows that it is to make the cover
  };
  struct State {
    // An entry is put in by fetch() and taken out by the download itself when it ends.
    std::map<Key, core::Work<Path>> running;
    std::map<Key, Miss> misses;
  };
  core::Guarded<State> state;
  // Atomic because it is read and set without the lock on state.
  std::atomic<bool> by_work = false;  // what the catalog calls a cover by: its work's id, or one of its own
  core::Feed<interface::CoverReady> ready;
};

std::shared_ptr<CoverDownloads> make_cover_downloads() { return std::make_shared<CoverDownloads>(); }

namespace {

// The first limit holds for all accounts and kinds of picture together, as they share one map of
// running downloads.
constexpr std::size_t most_at_once = 4, most_after_sync = 48;
constexpr std::chrono::seconds first_wait(30), longest_wait(3'600);
constexpr std::uint32_t hopeless = 16;  // misses at once, when the service can't make the cover

constexpr std::uint32_t longest_side = 16'384;
// Needed beside the limit on the sides: 16384 by 2441 is 39,993,344 pixels and passes, while one
// more row makes 40,009,728 and is refused.
constexpr std::uint64_t most_pixels = 40'000'000;

struct Kind {
  std::string_view word;
  model::ArtefactKind artefact;
  cache::BlobKind blob;
  std::uint64_t most_bytes;
};
const Kind& kind_of(CoverSize size) {
  // The shifts give 2 MiB for a thumbnail and 20 MiB for a cover. Both objects are static, so the
  // returned reference stays valid.
  static constexpr Kind thumbnail{"thumbnail", model::ArtefactKind::thumbnail, cache::BlobKind::thumbnail, 2 << 20},
      cover{"cover", model::ArtefactKind::cover, cache::BlobKind::cover, 20 << 20};
  return size == CoverSize::thumbnail ? thumbnail : cover;
}

// Under which the cache notes the file of a cover. A new version has none yet.
std::string note(CoverSize size, std::string_view version) {
  return "cover." + std::string(kind_of(size).word) + "." + std::string(version);
}

// Has no version in it, unlike a book's note, so a picture once stored is used for as long as its
// blob is there.
std::string note(Pictured pictured, const Id& id) {
  return (pictured == Pictured::work ? "cover.work." : "photo.author.") + id.text();
}

// Without a digest there is no version, even if cover_version is set, and no cover is looked for.
// With a digest, cover_version wins and the digest stands in where it is missing.
std::optional<std::string> cover_version(const model::BookSummary& book) {
  return book.blake3 && book.cover_version ? book.cover_version : book.blake3;
}

Path stored(service::Account& account, const std::string& note) {
  const auto hash = core::BlobHash::parse(account.cache->get_meta(note).value_or(""));
  return hash ? account.cache->blob_path(hash) : std::nullopt;
}

Failure refusal(std::string message) { return {ErrorCategory::internal, std::move(message)}; }
Failure too_large() { return refusal("the cover is too large"); }

bool is_shown(std::string_view media_type) {
  // Parameters and case don't matter: "image/JPEG; q=1" is taken as "image/jpeg".
  const std::string type = core::lower(core::trim(media_type.substr(0, media_type.find(';'))));
  return type == "image/jpeg" || type == "image/png" || type == "image/webp";
}

// A header that is no plain text says nothing.
bool is_refused(const std::string* type) {
  // A missing or unreadable type isn't refused here; the bytes themselves decide later. Callers
  // put a refused type into their message, which is plain text for this reason too.
  return type && std::ranges::all_of(*type, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); }) &&
         !is_shown(*type);
}

// Goes by the bytes and not by what a header claims.
bool is_picture(const std::string& bytes) {
  const auto type = formats::sniff_image(bytes);
  return type && is_shown(formats::media_type(*type));
}

// Reads the body piece by piece and gives up before a piece would pass the limit, so no more than
// most_bytes is ever gathered.
std::string read_picture(net::Response response, std::uint64_t most_bytes, const Stop& stop) {
  const std::string* const type = response.headers.find("Content-Type");
  if (is_refused(type)) throw refusal("the cover arrived as " + *type + ", not an image we show");
  if (const std::string* const length = response.headers.find("Content-Length")) {
    std::uint64_t announced = 0;
    // A length that can't be parsed or overflows leaves 0 here. That does no harm to the limit,
    // since the announced length only serves to refuse early and the loop below counts what really
    // comes.
    std::from_chars(length->data(), length->data() + length->size(), announced);
    if (announced > most_bytes) throw too_large();
  }
  std::string bytes;
  while (const auto piece = response.next(stop)) {
    if (bytes.size() + piece->size() > most_bytes) throw too_large();
    bytes += *piece;
  }
  check_picture(bytes);
  return bytes;
}

std::string catalog_picture(api_client::Answer answer, Pictured pictured) {
  const auto refuse = [&](const std::string& fault) {
    return refusal(pictured == Pictured::work ? "the catalog cover " + fault
                                              : "the portrait isn't a JPEG, PNG or WebP image within the size limit");
  };
  const std::string* const type = answer.headers.find("Content-Type");
  if (is_refused(type)) throw refuse("is " + *type + ", not an image we show");
  if (answer.body.size() > kind_of(CoverSize::cover).most_bytes) throw refuse("is too large");
  // check_picture() would find this too, but with words about a cover; asked here first, a
  // portrait gets its own message.
  if (!is_picture(answer.body)) throw refuse("isn't a JPEG, PNG or WebP image");
  check_picture(answer.body);
  // A member isn't moved on return by itself, and a copy could be as large as 20 MiB.
  return std::move(answer.body);
}

// A cover or a portrait that is not on this computer.
class MissingCover {
 public:
  MissingCover(const Context& context, std::shared_ptr<service::Account> account, Id book, CoverSize size,
               std::string version)
      : context_(context),
        account_(std::move(account)),
        pictured_(Pictured::book),
        id_(std::move(book)),
        size_(size),
        version_(std::move(version)),
        note_(note(size, version_)) {}
  // With the id as its version, the last miss for this key is never outdated by a new version.
  MissingCover(const Context& context, std::shared_ptr<service::Account> account, Pictured pictured, Id id)
      : context_(context),
        account_(std::move(account)),
        pictured_(pictured),
        id_(std::move(id)),
        size_(CoverSize::cover),
        version_(id_.text()),
        note_(note(pictured, id_)) {}

  // The stop ends this wait. Nothing comes back both when the service has no picture and when it
  // is too early to ask again.
  Path wait(const Stop& stop) const {
    const auto work = fetch(stop);
    return work ? work->wait(stop) : std::nullopt;
  }

  // Its one download, for all who ask. It goes on though they do not wait for it. Nothing: it is not time to try again.
  std::optional<core::Work<Path>> fetch(const Stop& stop) const {
    auto state = context_.covers->state.lock();
    const auto is_running = [&] { return state->running.contains(key_); };
    // Waits until there is a decision: the same picture is already under way, it isn't time to try
    // again, or one of the four places is free. The checks below are made under the same lock, in
    // the same order.
    state.wait(stop, [&] { return is_running() || must_wait(*state) || state->running.size() < most_at_once; });
    if (is_running()) return state->running.at(key_);
    if (must_wait(*state)) return {};
    // Started with the lock held: run() needs that lock to take its entry out, so it can't do so
    // before the entry is in. It works on a copy, as this object may be gone by then.
    auto work = context_.workers.start([self = *this](const Stop& end) { return self.run(end); });
    state->running.emplace(key_, work);
    return work;
  }

 private:
  using State = CoverDownloads::State;

  // The pointer leads into the map, so it may be used only while the caller holds the lock.
  const CoverDownloads::Miss* last_miss(const State& state) const {
    const auto miss = state.misses.find(key_);
    return miss == state.misses.end() || miss->second.version != version_ ? nullptr : &miss->second;
  }

  // Takes the lock itself, so it must not be called by anyone who holds it.
  bool is_asked_for() const {
    auto state = context_.covers->state.lock();
    const CoverDownloads::Miss* const miss = last_miss(*state);
    return miss && miss->is_asked_for;
  }

  // Until there was a sync since the last miss, and then for longer after each one.
  bool must_wait(const State& state) const {
    const CoverDownloads::Miss* const miss = last_miss(state);
    if (!miss) return false;
    if (miss->changes == context_.accounts.changes()) return true;
    // Doubles with each miss: 30 s, 60 s, 120 s, up to 1920 s at the seventh, then the cap of an
    // hour. The count is at least 1 here, since run() records nothing else, and the inner minimum
    // keeps the shift at 16 or less.
    const auto wait = std::min(first_wait * (1 << std::min(miss->count - 1, hopeless)), longest_wait);
    return context_.clock.now() - miss->at < wait;
  }

  // Ends in one of three ways: a path clears the miss, a miss or failure is recorded, and a
  // cancelled download changes neither, so it may be tried again at once.
  Path run(const Stop& stop) const {
    const bool is_book = pictured_ == Pictured::book;
    Path path;
    std::uint32_t misses = 0;
    bool asks = false;
    std::exception_ptr failure;
    try {
      path = stored(*account_, note_);  // another download may have ended just now
      if (!path) path = is_book ? download(stop) : download_from_catalog(stop);
      // The service is asked to make a cover once per version, and only for books. Later misses
      // count 1 each, while a work or author without a picture counts 16 and so waits the full
      // hour.
      asks = is_book && !path && !is_asked_for();
      if (!path) misses = asks ? ask_for_it(stop) : is_book ? 1 : hopeless;
    } catch (const core::Cancelled&) { failure = std::current_exception(); } catch (const std::exception& error) {
      log(pictured_ == Pictured::work ? "work cover fetch failed" : "cover fetch failed", error);
      misses = 1;
      failure = std::current_exception();
    }
    {
      // The miss is written and the entry erased under one lock. Otherwise someone waiting in
      // fetch() could see the download gone but no miss yet, and start it again.
      auto state = context_.covers->state.lock();
      if (misses > 0) {
        const auto* const last = last_miss(*state);
        // Adds to the last miss of the same version, with the old count cut to 16, so the sum
        // stays at 32 or below. For another version the count begins anew and the request is no
        // longer remembered.
        state->misses[key_] = {version_, context_.clock.now(), context_.accounts.changes(),
                               misses + (last ? std::min(last->count, hopeless) : 0),
                               asks || (last && last->is_asked_for)};
      } else if (path) {
        state->misses.erase(key_);
      }
      state->running.erase(key_);
    }
    // Thrown only after the entry is erased, or the key would seem to be running for ever and keep
    // its place.
    if (failure) std::rethrow_exception(failure);
    // Sent after the lock is released, so a listener may ask for covers in turn. Works and authors
    // aren't announced.
    if (path && is_book) context_.covers->ready.send({id_, size_});
    return path;
  }

  // Nothing: the service has none.
  Path download(const Stop& stop) const {
    const Kind& kind = kind_of(size_);
    model::DownloadTicket ticket;
    try {
      ticket = context_.service_for(*account_)
                   .ask(Errors::plain, api_client::download_ticket(id_, kind.artefact), stop)
                   .value;
    } catch (const api_client::ApiError& error) {
      // No cover is an answer and not a failure: run() then decides whether to ask for one.
      if (error.status == 404) return {};
      throw;
    }
    // The ticket is checked before the transfer, so an unfit cover isn't downloaded at all. The
    // response is checked again, as it may differ from the ticket.
    if (!is_shown(ticket.media_type))
      throw refusal("the server's cover is " + ticket.media_type + ", not an image we show");
    if (ticket.size > kind.most_bytes)
      throw refusal("the server's cover is too large (" + std::to_string(ticket.size) + " bytes)");

    std::string bytes;
    try {
      net::Response response = api_client::open_ticket(
          context_.core.api, ticket,
          {"the server's cover link isn't a URL", "the server's cover link isn't one we fetch"}, stop);
      // The ticket may be good and its file still missing, which again means that there is none.
      if (response.status == 404) return {};
      if (!response.ok())
        throw Failure(ErrorCategory::unavailable, "cover download refused (" + net::status_text(response.status) + ")");
      bytes = read_picture(std::move(response), kind.most_bytes, stop);
    } catch (const net::Error& error) {
      throw Failure(ErrorCategory::unavailable, std::string("couldn't download the cover: ") + error.what());
    }

    return store(bytes, id_);
  }

  Path download_from_catalog(const Stop& stop) const {
    const ServiceCall service = context_.service_for(*account_);
    const auto fetch = [&](const api_client::Request& request) {
      // A picture from the catalog belongs to no book of the library, so none is named to the
      // cache.
      return store(catalog_picture(service.send(Errors::plain, request, stop), pictured_), {});
    };
    try {
      if (pictured_ == Pictured::author) return fetch(api_client::author_photo(id_));
      const auto cover = service.ask(Errors::plain, api_client::catalog_work(id_), stop).value.cover;
      if (!cover) return {};
      // Read once, so that the second try below uses the other name even if another download
      // changes the flag in between.
      const bool by_work = context_.covers->by_work;
      try {
        return fetch(api_client::catalog_cover(by_work ? id_ : cover->id));
      } catch (const api_client::ApiError& error) {
        if (error.status != 404) throw;
      }
      Path path = fetch(api_client::catalog_cover(by_work ? cover->id : id_));
      // Reached only if the second name worked, as fetch() throws otherwise; later downloads then
      // begin with that name. If both names give 404, the outer handler returns nothing.
      context_.covers->by_work = !by_work;
      return path;
    } catch (const api_client::ApiError& error) {
      if (error.status == 404) return {};
      throw;
    }
  }

  Path store(const std::string& bytes, const std::optional<Id>& book) const {
    // The account may have changed during the download, so this comes before anything is written.
    context_.accounts.check(*account_);
    const core::BlobHash hash = account_->cache->put_blob(bytes, kind_of(size_).blob, book).hash;
    // The note follows the blob, so it never names a hash that hasn't been put in. The path is
    // asked for last, after make_room() has had its turn.
    account_->cache->set_meta(note_, hash.text());
    context_.core.make_room(*account_, pictured_ == Pictured::work ? "work cover download" : "cover download");
    return account_->cache->blob_path(hash);
  }

  // Has the service make it, for another time. Gives how much this miss counts.
  std::uint32_t ask_for_it(const Stop& stop) const {
    try {
      const auto answer = context_.service_for(*account_)
                              .ask(Errors::plain, api_client::request_artefact(id_, kind_of(size_).artefact), stop)
                              .value;
      if (answer.status == model::ArtefactStatus::unavailable) return hopeless;
    } catch (const Failure& error) { log("cover request failed", error); }
    return 1;
  }

  void log(std::string_view message, const std::exception& error) const {
    core::log(core::Level::debug, "qvl_core::covers", message,
              {{pictured_ == Pictured::book ? "book_id" : "id", id_.text()}, {"error", error}});
  }

  // Held by value, because the copy of this object that runs the download may outlive the caller.
  const Context context_;
  const std::shared_ptr<service::Account> account_;
  const Pictured pictured_;
  const Id id_;
  const CoverSize size_;
  const std::string version_, note_;
  // Built from the members above, so it has to stay below them. The constructors likewise read
  // version_ and id_, not their arguments, which have been moved from.
  const CoverDownloads::Key key_{account_->generation, pictured_, id_, size_};
};

Path fetch_cover(const Context& context, const std::shared_ptr<service::Account>& account, const Id& id, CoverSize size,
                 const Stop& stop) {
  const auto book = account->cache->book(id);
  const auto version = book ? cover_version(*book) : std::nullopt;
  if (!version) return {};
  // A stored cover is returned even while the book is pending; only a download has to wait for the
  // end of the upload.
  if (auto path = stored(*account, note(size, *version))) return path;
  if (book->status == "pending") return {};  // its upload has not ended
  return MissingCover(context, account, id, size, *version).wait(stop);
}

Path fetch_from_catalog(const Context& context, const std::shared_ptr<service::Account>& account, Pictured pictured,
                        const Id& id, const Stop& stop) {
  if (auto path = stored(*account, note(pictured, id))) return path;
  // A null id would name no picture, so it starts no request.
  return id ? MissingCover(context, account, pictured, id).wait(stop) : std::nullopt;
}

class Covers final : public interface::CoverClient {
 public:
  explicit Covers(const Context& context) : context_(context) {}

  Path coverPath(const Id& id, CoverSize size) override {
    // now() wraps the path in a second optional; value_or() folds the two, so no account and no
    // cover both give nothing.
    return context_.now([&](service::Account& account) { return cover_path(account, id, size); })
        .value_or(std::nullopt);
  }

  core::Call<Path> fetchCover(Id id, CoverSize size) override {
    return {context_.workers, [=, this](const Stop& stop) -> Path {
              // Signed out, the answer is simply no cover, and current() isn't asked.
              if (!context_.core.session.is_signed_in()) return {};
              return fetch_cover(context_, context_.accounts.current(), id, size, stop);
            }};
  }

  std::optional<Id> coverBook(const Id& work) override {
    return context_.now([&](service::Account& account) { return standing(account, work).copy; }).value_or(std::nullopt);
  }

  std::optional<Id> ownedBook(const Id& work) override {
    return context_.now([&](service::Account& account) { return owned_copy(account, work); }).value_or(std::nullopt);
  }

  Path workCoverPath(const Id& work, CoverSize size) override {
    return context_.now([&](service::Account& account) { return work_cover_path(account, work, size); })
        .value_or(std::nullopt);
  }

  core::Call<Path> fetchWorkCover(Id work, CoverSize size) override {
    return {context_.workers, [=, this](const Stop& stop) -> Path {
              if (!context_.core.session.is_signed_in()) return {};
              const auto account = context_.accounts.current();
              // The cover of the reader's own copy goes first. If it is missing or fails to
              // arrive, the catalog's is tried.
              if (const auto book = standing(*account, work).copy) {
                try {
                  if (Path own = fetch_cover(context_, account, *book, size, stop)) return own;
                } catch (const Failure&) {
                  // It is in the log, and the catalog may have one.
                }
              }
              return fetch_from_catalog(context_, account, Pictured::work, work, stop);
            }};
  }

  core::Feed<interface::CoverReady>::Listening onCoverReady(std::function<void(interface::CoverReady)> hear) override {
    return context_.covers->ready.listen(std::move(hear));
  }

 private:
  const Context context_;
};

}  // namespace

void check_picture(const std::string& bytes) {
  if (!is_picture(bytes)) throw refusal("the cover isn't a JPEG, PNG or WebP image");
  const auto size = formats::thumbnail::dimensions(bytes);
  if (!size) throw refusal("the cover's size can't be read");
  const auto [width, height] = *size;
  // A side of zero is refused as well. The product is taken in 64 bits, so large sides can't wrap
  // round and slip under the limit.
  if (std::min(width, height) == 0 || std::max(width, height) > longest_side ||
      std::uint64_t(width) * height > most_pixels)
    throw refusal("the cover is " + std::to_string(width) + "×" + std::to_string(height) +
                  " pixels, too large to show");
}

// Looks only for the present version: when it changes, the old file no longer counts and nothing
// is returned until the new one is stored.
std::optional<std::filesystem::path> cover_path(service::Account& account, const Id& id, CoverSize size) {
  const auto book = account.cache->book(id);
  const auto version = book ? cover_version(*book) : std::nullopt;
  return version ? stored(account, note(size, *version)) : std::nullopt;
}

Path work_cover_path(service::Account& account, const Id& work, CoverSize size) {
  const auto book = standing(account, work).copy;
  if (Path own = book ? cover_path(account, *book, size) : std::nullopt) return own;
  // The catalog has one size, so the size asked for matters only to the own copy above.
  return stored(account, note(Pictured::work, work));
}

Path author_photo_path(service::Account& account, const Id& author) {
  return stored(account, note(Pictured::author, author));
}

Path fetch_author_photo(const Context& context, const Id& author, const Stop& stop) {
  if (!context.core.session.is_signed_in()) return {};
  return fetch_from_catalog(context, context.accounts.current(), Pictured::author, author, stop);
}

// Starts or joins up to limit downloads, then waits for them all. Covers whose time to try again
// hasn't come give no work and don't use up the limit.
void prefetch_thumbnails(const Context& context, std::size_t limit, const Stop& stop) {
  if (!context.core.session.is_signed_in()) return;
  const auto account = context.accounts.current();
  std::vector<core::Work<Path>> downloads;
  for (auto& [book, version] : account->cache->missing_covers(note(CoverSize::thumbnail, ""))) {
    if (downloads.size() == limit) break;
    const MissingCover cover(context, account, std::move(book), CoverSize::thumbnail, std::move(version));
    // Blocks while four other downloads are running, so this loop goes no faster than they end.
    if (auto download = cover.fetch(stop)) downloads.push_back(*std::move(download));
  }
  for (const auto& download : downloads) {
    try {
      download.wait(stop);
    } catch (const Failure&) {}  // it is in the log
  }
}

void start_prefetch(const Context& context) {
  // The context is captured by value, as the work goes on after the caller has returned; nobody
  // waits for it.
  context.workers.start([context](const Stop& stop) { prefetch_thumbnails(context, most_after_sync, stop); });
}

std::unique_ptr<interface::CoverClient> make_covers(const Context& context) {
  return std::make_unique<Covers>(context);
}

}  // namespace features
