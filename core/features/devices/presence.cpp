/*
 * Compares the last listing of each reader with the library, and says for each asked book whether
 * a copy is there and still current. It also plans a sending: for each book either nothing
 * special, a conversion, or the reason why it can't go. For presence, the sure matches of a reader
 * are collected first, then the copies of each book are judged by edition and by metadata.
 */
#include "core/features/devices/presence.h"

#include <algorithm>
#include <map>
#include <utility>

#include "core/base/words.h"
#include "core/features/devices/library_files.h"
#include "core/features/devices/listing.h"
#include "core/features/library/files.h"
#include "core/model/devices/connected.h"
#include "core/model/library/texts.h"
#include "core/sync/highlight.h"

namespace features {
namespace {

using core::Id;
using model::BookFormat;
using State = model::DevicePresenceState;

// In what a reader shows of a book. It tells no series by itself, and a Kobo only the first author, and no update would
// give them more.
bool is_same(const model::BookMetadata& there, const model::BookMetadata& here, bool is_told_by_kobo) {
  using core::sync::normalise_title;
  // With one author there, the names here are cut to the first: "A" on a Kobo equals "A, B" in the
  // library. If the Kobo shows two, all names count.
  const bool tells_first = is_told_by_kobo && there.authors.size() == 1;
  const auto authors = [&](const model::BookMetadata& book) {
    std::vector<std::string> names = model::author_names(book);
    if (tells_first) names.resize(std::min<std::size_t>(names.size(), 1));
    return core::sync::normalise_author(core::joined(names, " "));
  };
  const auto series = [](const model::BookMetadata& book) {
    return book.series.transform([](const auto& one) { return std::pair(normalise_title(one.name), one.index); });
  };
  return normalise_title(there.title) == normalise_title(here.title) && authors(there) == authors(here) &&
         (!there.series || series(there) == series(here));
}

// Where files can't be read, the listing has only their names.
bool is_outdated(const model::DeviceBook& copy, const DeviceLink* link, const model::BookSummary& book,
                 model::DeviceKind kind, bool has_metadata) {
  const bool is_kobo = kind == model::DeviceKind::kobo;
  // What was sent for this very book is a better witness than the listing, which may show it
  // changed or cut.
  if (link && link->book_id == book.id && link->sent)
    return !is_same(*link->sent, book.metadata, is_kobo && link->is_as_listed);
  // Without readable metadata or a title there is nothing to compare, and the copy counts as
  // current.
  return has_metadata && !copy.metadata.title.empty() && !is_same(copy.metadata, book.metadata, is_kobo);
}

// Who has the PDF of a book, or its bare text, may still want the EPUB that the library has.
bool is_other_edition(const BookFormat& there, const BookFormat& here) {
  using enum BookFormat::Kind;
  const auto is_flowing = [](const BookFormat& one) {
    return one == epub || one == kepub || one == mobi || one == azw3;
  };
  const auto is_fixed = [](const BookFormat& one) {
    return one == pdf || one == txt || one == cbz || one == cbr || one == djvu;
  };
  // An EPUB and an AZW3 are the same edition here, and so is a format that is in neither list.
  return (is_flowing(there) && is_fixed(here)) || (is_fixed(there) && is_flowing(here));
}

std::optional<std::string> why_blocked(const model::ConnectedDevice& device) {
  // A lasting reason goes before the passing one of being busy.
  if (auto why = model::why_not_sending(device)) return why;
  if (device.busy) return device.name + " is busy. Wait for the current transfer to finish.";
  return {};
}

model::DeviceSendPlanItem plan_item(service::Account& account, const model::ConnectedDevice& device, const Id& id) {
  const auto book = account.cache->book(id);
  if (!book) return {.book_id = id, .problem = "This book isn't in your library any more."};
  if (book->protection) return {.book_id = id, .problem = model::protected_problem(*book->protection)};

  const std::vector<BookFormat> accepted = device.capabilities.value_or(model::Capabilities()).formats;
  const std::string family = model::family(device.kind, device.name);
  const BookFormat format = format_to_send(account, *book);
  const auto target = route(accepted, format);
  if (!target) {
    const std::string own = model::format_label(format);
    return {.book_id = id,
            .problem = family + " can't read " + own + ", and Quarrendel can't convert " + own + " to " +
                       (accepted.empty() ? "a format it reads" : model::format_label(accepted[0])) + " yet."};
  }
  // A Kobo's driver does that by itself.
  const bool becomes_kepub = format == BookFormat::epub && device.kind == model::DeviceKind::kobo &&
                             std::ranges::count(accepted, BookFormat(BookFormat::kepub));
  // An EPUB that stays an EPUB by its route is still announced as a conversion if the Kobo also
  // takes KEPUB.
  if (*target == format && !becomes_kepub) return {id};
  return {.book_id = id, .conversion = "Converting for " + family + "…"};
}

}  // namespace

std::vector<model::BookDevicePresence> presence(DeviceService& service, const std::vector<Id>& books,
                                                const core::Stop& stop) {
  std::vector<model::BookDevicePresence> all;
  if (books.empty()) return all;
  const auto account = service.context.accounts.current();
  for (const auto& reader : service.readers()) {
    // Without a listing, a book that isn't found is unknown rather than absent.
    const bool is_listed = reader->books() != nullptr;
    const auto device = service.device(reader->usb.key);
    const bool has_metadata = device && device->can(&model::Capabilities::read_books);
    const MatchedListing listing(service, *reader, *account, stop);
    // The pointers lead into listing.books, which the listing above holds for this whole turn of
    // the loop.
    std::multimap<Id, const model::DeviceBook*> copies;
    for (const model::DeviceBook& book : *listing.books) {
      if (book.state == model::DeviceBookState::missing) continue;
      const Match match = listing.match(book);
      const auto copy_of = match.sure();
      if (!copy_of) continue;
      // The hint puts a copy matched by its file in front of those with the same id; a plain
      // emplace puts the others behind. The loop below relies on this order.
      if (match.sign() == Match::file)  // before any other, since an update can go over it
        copies.emplace_hint(copies.lower_bound(*copy_of), *copy_of, &book);
      else
        copies.emplace(*copy_of, &book);
    }

    for (const Id& id : books) {
      // Each asked id gets an entry for each reader, also when no copy is found or the id is asked
      // twice.
      core::check(stop);
      model::BookDevicePresence& here = all.emplace_back(id, reader->usb.key, reader->info.display_name,
                                                         is_listed ? State::not_on_device : State::unknown);
      const auto book = copies.contains(id) ? account->cache->book(id) : std::nullopt;
      const auto format = book ? book_format(*account, *book) : std::nullopt;
      const auto [first, end] = copies.equal_range(id);
      for (auto copy = first; copy != end && here.state != State::on_device; ++copy) {
        const model::DeviceBook& file = *copy->second;
        // A reader with only the PDF of an EPUB thus keeps the state not_on_device.
        if (format && is_other_edition(file.format, *format)) continue;
        // A book that the cache no longer has can't be outdated, so its copy counts as current.
        const bool is_current = !book || !is_outdated(file, listing.link(file), *book, reader->info.kind, has_metadata);
        // The first copy gives the key, and only a current one replaces it. With an outdated A and
        // a current B the key is B's; with both outdated it stays A's, the one that an update can
        // go over if any can.
        if (is_current || !here.device_key)
          here.device_key = file.device_key, here.is_kept = listing.match(file).sign() == Match::file;
        here.state = is_current ? State::on_device : State::update_available;
      }
    }
  }
  return all;
}

model::DeviceSendPlan send_plan(DeviceService& service, const std::string& id, const std::vector<Id>& books,
                                const core::Stop& stop) {
  const auto device = service.device(id);
  if (!device) return {.blocked = std::string(model::no_device_text)};
  model::DeviceSendPlan plan;
  // A blocked plan still gets its items, so that the problems of single books are told as well.
  plan.blocked = why_blocked(*device);
  const auto account = service.context.accounts.current();
  for (const Id& book : books) {
    core::check(stop);
    plan.items.push_back(plan_item(*account, *device, book));
  }
  return plan;
}

}  // namespace features
