// Two readers of one household, each with a library, share two computers, a Kobo and a Kindle. Whatever they do and
// however late their computers sync: at rest each book is in each library once, nothing is gone that no one deleted,
// and no highlight is in another book.
//
// QVL_SEED and QVL_ROUNDS play more; a failure tells all steps.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <set>
#include <thread>

#include "core/base/files.h"
#include "core/convert/azw3.h"
#include "core/convert/epub_writer.h"
#include "core/features/devices/progress.h"
#include "core/features/devices/pull.h"
#include "core/features/devices/send.h"
#include "core/features/features.h"
#include "core/formats/book_file.h"
#include "core/interface/library.h"
#include "core/sync/op.h"
#include "local/readers/hub.h"
#include "local/service.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/seed.h"
#include "tests/support/token_store.h"

namespace {

namespace fs = std::filesystem;
using core::Id;
using model::Progress;
using Works = std::set<std::string>;  // by their publisher, which nothing here looks at or changes

// Volumes with numbers and without, names in several scripts, and books that are easily taken for each other.
constexpr struct {
  const char *title, *author = "Ada Ek";
} works[] = {{"The Lantern Road: The First Night"},
             {"The Lantern Road: The Second Night"},
             {"Moss and Iron"},
             {"Moss and Iron (Vol. 2)"},
             {"Emma: A Novel"},
             {"Emma: A Novel", "Bo Li"},
             {"Dune"},
             {"Dune: Excerpt"},
             {"Dune", "Bo Li"},
             {"C++ by Night"},
             {"C by Night"},
             {"Война и мир"},
             {"海辺のカフカ"}};

std::string mark_of(std::size_t work) { return {'W', static_cast<char>('a' + work)}; }

// With an ISBN, by which also the other reader's copy is known when it was renamed, converted and sent.
std::string file_of(std::size_t work) {
  const std::string isbn = "978000000" + std::to_string(100 + work);
  int sum = 0;
  for (std::size_t i = 0; i < isbn.size(); ++i) sum += (isbn[i] - '0') * (i % 2 ? 3 : 1);
  const auto& [title, author] = works[work];
  std::string words;  // so that no two files have the same size
  for (std::size_t i = 0; i < 4 * work; ++i) words += core::hex(core::blake3(title + std::to_string(i)));
  convert::EpubWriter book(title);
  book.add("OEBPS/one.xhtml",
           "<?xml version=\"1.0\" encoding=\"UTF-8\"?><html xmlns=\"http://www.w3.org/1999/xhtml\"><head><title>One"
           "</title></head><body><p>" +
               std::string(title) + " by " + author + " begins" + words + "</p></body></html>",
           "application/xhtml+xml");
  return book.finish({.title = title,
                      .authors = {{author}},
                      .publisher = mark_of(work),
                      .identifiers = {{{}, isbn + std::to_string((10 - sum % 10) % 10)}}},
                     {"OEBPS/one.xhtml"}, {{"One", "OEBPS/one.xhtml"}}, {});
}

struct Computer {
  Computer(support::TestLoop& loop, support::ManualClock& clock, const local::LocalService& service,
           const fs::path& folder, const fs::path& readers)
      : loop(loop), clock(clock), core{{service.url(), service.issuer(), folder, false}, clock, store}, hub(readers) {
    devices.start();
  }
  ~Computer() { core.finish(); }

  void sign_in(const std::string& token) {
    if (token == who) return;
    if (!who.empty()) sync(), core.session.sign_out({});
    core.session.adopt({who = token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  }
  cache::Cache& cache() { return *core.accounts.current()->cache; }
  template <class T>
  T get(core::Call<T> call) {
    core::Result<T> result = loop.result(std::move(call));
    if (!result) throw core::Failure(result.error());
    if constexpr (!std::is_void_v<T>) return *std::move(result);
  }
  void sync() {
    clock.advance(std::chrono::seconds(5));
    get(features.clients().core->sync([](Progress) {}));
  }
  void plug(const std::string& as) {
    id = hub.plug(kind = as);
    get_ready();
  }
  void get_ready() {
    bool has_settled = false;
    loop.until([&] {
      const auto device = devices.device(id);
      if (device && device->state == model::DeviceState::detecting && !std::exchange(has_settled, true))
        clock.advance(std::chrono::milliseconds(1500));
      return device && device->state == model::DeviceState::ready;
    });
    features::list_books(devices, id, {}, {});
  }
  // The cable is pulled at the n-th step of `work`, or after it.
  void pull_cable(std::size_t n, const std::function<void()>& work) {
    hub.readers.stall_step(id, n);
    std::stop_source done;
    std::jthread working([&] {
      ::devices::attempt(work);
      done.request_stop();
    });
    try {
      hub.readers.wait_for_stall(id, done.get_token());
    } catch (const core::Cancelled&) {}  // it had fewer steps
    hub.unplug(kind);
    loop.until([&] { return !devices.device(id); });
  }
  void refuse_eject() {
    hub.readers.hold_busy(id, true);
    EXPECT_THROW(devices.eject(id, {}), core::Failure);
    hub.readers.hold_busy(id, false);
    get_ready();
  }
  void unplug() {
    devices.eject(id, {});
    hub.unplug(kind);
    loop.until([&] { return !devices.device(id); });
  }

  support::TestLoop& loop;
  support::ManualClock& clock;
  std::string who, kind, id;
  support::MemoryStore store;
  service::Core core;
  features::Features features{core};
  local::Hub hub;
  const features::ServiceCall call{core.api, [this](const core::Stop&) { return api_client::Bearer{who}; }};
  features::DeviceService devices{{core, call,
                                   [this](const service::Account& account, const core::Stop& stop) {
                                     return core.session.fresh_credential(account, stop);
                                   }},
                                  hub.backend()};
  const core::Feed<interface::DevicesChanged>::Listening wakes_loop = devices.changes.listen([](auto) {});
};

class Household : public testing::Test {
 protected:
  Household() {
    for (const char* who : readers) service.accept_token(who, std::string(who) + "@example.org");
    desk.sign_in("ann"), laptop.sign_in("ben");
    for (Computer* each : {&desk, &laptop}) each->sync();
  }

  std::size_t below(std::size_t n) { return random() % n; }
  void say(const std::string& what) { said += "  " + what + "\n"; }

  // What the files on a reader are, whatever any listing says.
  static std::vector<std::pair<fs::path, model::BookMetadata>> books_in(const fs::path& folder) {
    std::vector<std::pair<fs::path, model::BookMetadata>> books;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
      if (entry.is_regular_file() && (entry.path().extension() == ".epub" || entry.path().extension() == ".azw3") &&
          !devices::is_temp_name(entry.path().filename().native()))
        books.emplace_back(entry.path(), formats::read_metadata(core::read_file(entry.path(), 1 << 24)).metadata);
    return books;
  }
  static Works works_in(const fs::path& folder) {
    Works works;
    for (const auto& [_, book] : books_in(folder))
      if (book.publisher.value_or("").starts_with('W')) works.insert(*book.publisher);
    return works;
  }
  fs::path main_of(const std::string& kind) const { return folder / "readers" / kind / "main"; }

  std::string text_of(Computer& at) const { return (&at == &desk ? "desk, " : "laptop, ") + at.who + ": "; }

  void import(Computer& at) {
    const std::size_t work = below(std::size(works));
    if (owed[at.who].contains(mark_of(work))) return;  // who adds another file of it wants two
    const fs::path file = folder / "book.epub";
    core::write_file(file, file_of(work));
    say(text_of(at) + "adds " + works[work].title + " by " + works[work].author);
    at.get(at.features.clients().core->importFile(file, [](Progress) {}));
    at.sync();
    deleted[at.who].erase(mark_of(work));
    owed[at.who].insert(mark_of(work));
  }

  void edit(Computer& at) {
    const auto books = at.cache().list_books();
    if (books.empty()) return;
    const model::BookSummary& book = books[below(books.size())];
    if (below(3)) {
      const std::string number = std::to_string(++renamed);
      const bool is_corrected = below(2) && !book.metadata.title.contains('(');
      const std::string title = is_corrected ? book.metadata.title + " (Edition " + number + ")" : "Renamed " + number;
      say(text_of(at) + "calls " + book.metadata.title + " " + title);
      at.cache().record({core::sync::set_field("book", book.id.text(), "title", title)});
    } else {
      say(text_of(at) + "deletes " + book.metadata.title);
      at.cache().record({core::sync::delete_entity("book", book.id.text())});
      at.sync();  // or the same file, when it is added elsewhere meanwhile, would go with it
      deleted[at.who].insert(book.metadata.publisher.value_or(""));
      owed[at.who].erase(book.metadata.publisher.value_or(""));
    }
  }

  // From another computer, also under a name that another file had.
  void put(const std::string& kind) {
    if (!fs::exists(main_of(kind))) return;
    const std::size_t work = below(std::size(works));
    const bool is_kindle = kind == kindle;
    const std::string name =
        (is_kindle ? "documents/download" : "download") + std::to_string(below(3)) + (is_kindle ? ".azw3" : ".epub");
    const std::string epub = file_of(work);
    say("somebody puts " + std::string(works[work].title) + " by " + works[work].author + " on the " + kind + " as " +
        name);
    const std::string file = is_kindle ? convert::to_azw3(epub, [](float) {}, {}).bytes : epub;
    core::write_file(main_of(kind) / name, file);
    put_there[main_of(kind) / name] = core::hex(core::blake3(file));
  }

  // Somebody marks a passage; its text is the book's mark.
  void highlight(const std::string& kind) {
    if (!fs::exists(main_of(kind))) return;
    const auto files = books_in(main_of(kind));
    if (files.empty()) return;
    const auto& [file, metadata] = files[below(files.size())];
    const std::string work = metadata.publisher.value_or("");
    if (!work.starts_with('W')) return;
    const std::string path = file.lexically_relative(main_of(kind)), number = std::to_string(10 * ++marks);
    say("somebody marks " + path + ", " + metadata.title + ", on the " + kind);
    if (kind == kindle) {
      const fs::path clippings = main_of(kind) / "documents/My Clippings.txt";
      core::write_file(clippings, core::read_file(clippings, 1 << 20) + metadata.title + " (" +
                                      metadata.authors.at(0).name + ")\r\n- Your Highlight on Location " + number +
                                      "\r\n\r\n" + work + "\r\n==========\r\n");
    } else {
      core::Database(main_of(kind) / ".kobo/KoboReader.sqlite", core::Database::Access::foreign)
          .run(
              "INSERT INTO Bookmark(BookmarkID, VolumeID, ContentID, Text, Type) "
              "SELECT ?1, ContentID, ContentID, ?2, 'highlight' FROM content WHERE ContentID = ?3 AND ___FileSize = ?4",
              number, work, "file:///mnt/onboard/" + path, fs::file_size(file));
    }
  }

  void chores(Computer& at) {
    features::sync_with_library(at.devices, at.id, {}, {});
    features::import_highlights(at.devices, at.id, {}, {});
    for (const auto& book : at.cache().list_books()) {
      owed[at.who].insert(book.metadata.publisher.value_or(""));
      ever_in[at.who].insert(book.blake3.value_or(""));
    }
  }

  void use(Computer& at, const std::string& kind) {
    say(text_of(at) + "plugs in the " + kind);
    at.plug(kind);
    if (below(4)) say("  which does its chores"), chores(at);
    if (below(6) == 0 && kind != "kindle-mtp") {
      say("  which refuses an eject");
      at.refuse_eject();
      features::list_books(at.devices, at.id, {}, {});
    }
    const Works before = works_in(main_of(kind));
    if (const auto books = at.cache().list_books(); !books.empty() && below(6) == 0) {
      const model::BookSummary& book = books[below(books.size())];
      const std::size_t n = 1 + below(60);
      say("  is pulled at step " + std::to_string(n) + " of sending " + book.metadata.title);
      at.pull_cable(n, [&] { features::send_books(at.devices, at.id, {book.id}, {}, {}, {}); });
      EXPECT_TRUE(std::ranges::includes(works_in(main_of(kind)), before)) << "a pulled cable has removed a book";
      return;
    }
    for (std::size_t i = below(3); i > 0; --i) {
      const auto books = at.cache().list_books();
      if (books.empty()) break;
      const model::BookSummary& book = books[below(books.size())];
      const auto sent = features::send_books(at.devices, at.id, {book.id}, {}, {}, {}).at(0);
      say("  sends " + book.metadata.title + (sent.problem ? ": " + sent.problem->message : ""));
    }
    const Works after = works_in(main_of(kind));
    EXPECT_TRUE(std::ranges::includes(after, before)) << "a send has removed a book";
    std::erase_if(put_there, [&](const auto& file) {
      const auto& [path, hash] = file;
      if (!fs::exists(path) || core::hex(core::blake3(core::read_file(path, 1 << 24))) == hash) return false;
      EXPECT_TRUE(ever_in[at.who].contains(hash)) << path << " was somebody else's, and a send has written over it";
      return true;
    });
    if (const auto there = features::books_on_device(at.devices, at.id, {}); !there.empty() && below(3) == 0) {
      const auto& book = there[below(there.size())];
      say("  removes " + book.path);
      if (book.library_book_id && !book.may_be_another) {  // "They stay in your library"
        const auto kept = at.cache().book(*book.library_book_id);
        const auto file = formats::read_metadata(core::read_file(main_of(kind) / book.path, 1 << 24)).metadata;
        EXPECT_EQ(kept->metadata.publisher, file.publisher) << book.path;
      }
      features::delete_books(at.devices, at.id, {book.device_key}, {});
    }
    at.unplug();
  }

  void step() {
    Computer& at = below(2) ? desk : laptop;
    const std::string kind = below(2) ? "kobo" : kindle;
    switch (below(9)) {
      case 0: return import(at);
      case 1:
      case 2: return edit(at);
      case 3: return put(kind);
      case 4: return say(text_of(at) + "syncs"), at.sync();
      case 5: return highlight(kind);
      case 6: return at.sign_in(readers[below(2)]), say(text_of(at) + "signs in");
      default: return use(at, kind);
    }
  }

  void rest() {
    say("rest");
    for (int again = 0; again < 2; ++again)
      for (const char* who : readers)
        for (Computer* at : {&desk, &laptop}) {
          at->sign_in(who), at->sync();
          for (const std::string& kind : {std::string("kobo"), kindle})
            at->plug(kind), chores(*at), at->unplug(), at->sync();
        }
    for (const char* who : readers) {
      desk.sign_in(who), desk.sync();
      std::multiset<std::string> books;
      for (const auto& book : desk.cache().list_books())
        if (book.metadata.publisher.value_or("").starts_with('W')) books.insert(*book.metadata.publisher);
      Works expected = owed[who];
      std::erase_if(expected, [](const std::string& work) { return !work.starts_with('W'); });
      for (const std::string& kind : {std::string("kobo"), kindle}) expected.merge(works_in(main_of(kind)));
      for (const std::string& work : expected)
        EXPECT_EQ(books.count(work), deleted[who].contains(work) ? 0 : 1) << who << ", " << work;
      owed[who].insert(books.begin(), books.end());
      Works on_readers;  // with the titles that their marks have
      for (const std::string& kind : {std::string("kobo"), kindle})
        for (const auto& [_, book] : books_in(main_of(kind)))
          on_readers.insert(kind + book.publisher.value_or("") + book.title);
      for (const model::Highlight& mark : desk.cache().list_highlights({})) {
        if (mark.text.size() != 2) continue;
        const auto book = desk.cache().book(mark.book_id.value_or(Id()));
        if (book) {
          EXPECT_EQ(book->metadata.publisher, mark.text) << who << ", a highlight";
        } else if (!mark.book_id && !mark.hidden_at_source && books.contains(mark.text)) {
          const std::string reader = mark.source == "kobo" ? "kobo" : kindle;
          EXPECT_FALSE(on_readers.contains(reader + mark.text + mark.source_title.value_or("")))
              << who << ", " << mark.text << " " << mark.source_key;
        }
      }
    }
  }

  static constexpr const char* readers[] = {"ann", "ben"};
  support::TestLoop loop;
  support::ManualClock clock;
  support::Folder folder;
  local::LocalService service{folder / "service", clock};
  Computer desk{loop, clock, service, folder / "desk", folder / "readers"},
      laptop{loop, clock, service, folder / "laptop", folder / "readers"};
  std::map<std::string, Works> deleted, owed;  // by reader
  std::map<fs::path, std::string> put_there;   // by others than this program, with their hashes
  std::map<std::string, Works> ever_in;        // the hashes of each reader's files
  std::mt19937 random{support::seed()};
  const std::string kindle = below(2) ? "kindle" : "kindle-mtp";
  std::string said;
  int renamed = 0, marks = 0;
};

TEST_F(Household, EachBookIsInEachLibraryOnceAndNothingIsLost) {
  const char* const wanted = std::getenv("QVL_ROUNDS");
  for (int rounds = wanted ? std::atoi(wanted) : 1; rounds > 0 && !HasFailure(); --rounds) {
    for (int i = 0; i < 12 && !HasFailure(); ++i) step();
    if (!HasFailure()) rest();
  }
  if (HasFailure()) std::cout << said;
}

}  // namespace
