/*
 * Takes in book files, keeps them as numbered pieces in the database and gives them and copies of
 * them out again. An upload begins in create, its bytes arrive in transfer by way of tickets, and
 * complete checks the whole and makes it a book, which it also tells the reader's sync log. A
 * download is a ticket too, for the pieces of the original or of a copy that a worker has made.
 * What the methods share lies in the database and, for copies under way, in making_. Helpers such
 * as new_ticket, store and bytes lock the database themselves, so their callers let go of it
 * first.
 */
#include "local/uploads.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <vector>

#include "core/base/digest.h"
#include "core/base/time.h"
#include "core/model/library/book.h"
#include "local/answers.h"
#include "local/book_copies.h"
#include "local/matches.h"
#include "local/sync_log.h"

namespace local {
namespace {

using core::ErrorCategory;
using core::Id;

// Stored files rely on this number: transfer divides an offset by it to find the piece. With
// another value, files cut before would be read at the wrong places.
constexpr std::uint64_t piece_size = 8 << 20;  // of a stored file, and of an upload's parts
// One hour.
constexpr std::uint64_t ticket_life_ms = 3'600'000;
constexpr std::chrono::seconds patience(2);  // with a copy that is being made

// The storage takes only requests that carry what their ticket says.
const model::HeaderPair ticket_header{"X-Storage-Ticket", "1"};

// A book that a reader has deleted is not there any more. The plus lets the index of deletions be used.
constexpr std::string_view lasting =
    " NOT EXISTS (SELECT 1 FROM sync_ops WHERE sync_ops.reader = files.reader AND"
    " json_extract(body, '$.entity_id') = +files.book AND json_extract(body, '$.kind') = 'delete')";

Refused invalid(std::uint16_t status, std::string why) {
  return refused(status, "invalid-upload", ErrorCategory::invalid_input, std::move(why));
}

// The reader's book with just this file, or nothing.
std::string book_of(core::Database& database, const Id& reader, const std::string& blake3) {
  // A deleted book keeps its row in files but is not found here, so the same file sent again
  // becomes a new book with a new id.
  core::Statement known = database.query(
      "SELECT book FROM files WHERE reader = ? AND blake3 = ? AND" + std::string(lasting), reader.text(), blake3);
  return known.next() ? std::string(known.text(0)) : "";
}

// Only a view: the bytes must stay where they are until the statement has run.
std::span<const std::uint8_t> blob(std::string_view bytes) {
  return {reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()};
}

// "bytes=4-", "bytes=4-7" or "bytes=-4"; the first byte and the one behind the last. Nothing: it makes no sense.
std::optional<std::pair<std::uint64_t, std::uint64_t>> range(std::string_view text, std::uint64_t size) {
  // Without an equals sign find gives npos, and adding 1 makes that 0, which the next line
  // refuses.
  const std::size_t start = std::min(text.find('=') + 1, text.size()), dash = text.find('-', start);
  if (start == 0 || dash == text.npos) return {};
  // from_chars leaves its target alone when there are no digits, so an empty side of the dash
  // gives the fallback.
  const auto number = [](std::string_view digits, std::uint64_t otherwise) {
    std::from_chars(digits.data(), digits.data() + digits.size(), otherwise);
    return otherwise;
  };
  const std::string_view first = text.substr(start, dash - start), last = text.substr(dash + 1);
  // An empty first side asks for the tail: with size 10, "-4" gives 6 to 10, and "-40" is cut to
  // the whole file instead of going below zero.
  const std::uint64_t from = first.empty() ? size - std::min(number(last, 0), size) : number(first, size);
  // The text names the last byte and the result the one behind it: with size 10, "4-7" gives 4 and
  // 8. "4-" and "4-99" are both cut to 10.
  const std::uint64_t end = first.empty() ? size : std::min(number(last, size), size - 1) + 1;
  // Refuses a start at or behind the end of the file, such as "10-" with size 10, and a range that
  // runs backwards, such as "7-4". An empty file has no valid range at all.
  if (from >= size || from >= end) return {};
  return std::pair(from, end);
}

}  // namespace

// What a client needs for one kind of request to the storage: it must use this method and address
// and send these headers before the time is over.
struct Uploads::Ticket {
  std::string method, url;
  std::vector<model::HeaderPair> headers;
  std::string expires_at;
};

// The handlers keep a pointer to this object, so it must stay where it is for as long as the
// routes are served. The log's tables are prepared here too, because the queries on files look for
// deletions in sync_ops.
Uploads::Uploads(Routes& routes, State& state) : state_(state) {
  auto database = state.database.lock();
  SyncLog::prepare(*database);
  database->script(
      // `book` is there once the upload is complete, or when the reader had the file before.
      "CREATE TABLE IF NOT EXISTS uploads(id TEXT PRIMARY KEY, reader TEXT, key TEXT, answer TEXT, about TEXT,"
      " in_parts INTEGER, book TEXT, UNIQUE(reader, key));"
      "CREATE TABLE IF NOT EXISTS pieces(upload TEXT, number INTEGER, bytes BLOB, PRIMARY KEY(upload, number));"
      "CREATE TABLE IF NOT EXISTS files(book TEXT PRIMARY KEY, reader TEXT, upload TEXT, job TEXT, blake3 TEXT,"
      " size INTEGER);"
      "CREATE INDEX IF NOT EXISTS files_by_content ON files(reader, blake3);"
      "CREATE TABLE IF NOT EXISTS tickets(secret TEXT PRIMARY KEY, method TEXT, upload TEXT, first_piece INTEGER,"
      " size INTEGER, ends_ms INTEGER);"
      // `upload` has the pieces of a copy that is ready.
      "CREATE TABLE IF NOT EXISTS copies(book TEXT, kind TEXT, about TEXT, upload TEXT, filename TEXT,"
      " PRIMARY KEY(book, kind))");

  // These two look things up for the reader of the request and throw when nothing is found.
  // Handlers that go on with an id alone, such as the list of copies, must pass through them
  // first, as the table of copies names no reader.
  const auto upload = [this](Request& request) { return status(request.id(), request.reader); };
  const auto book = [this](Request& request) { return original(request.id(), request.reader); };
  const auto storage = [this](Request& request) { transfer(request.visit, request.variable("secret")); };
  routes.add("POST /v1/uploads", [this](Request& request) { create(request.visit, request.reader, false); });
  routes.add("POST /v1/uploads/multipart", [this](Request& request) { create(request.visit, request.reader, true); });
  routes.add("GET /v1/uploads/{id}", upload);
  routes.add("POST /v1/uploads/{id}/part-urls",
             [=, this](Request& request) { return part_urls(request.visit, upload(request)); });
  routes.add("POST /v1/uploads/{id}/complete",
             [this](Request& request) { return complete(request.id(), request.reader); });
  routes.add("GET /v1/books/{id}", [=, this](Request& request) { return record(book(request), request.reader); });
  routes.add("GET /v1/books/{id}/download",
             [=, this](Request& request) { return download(request.visit, book(request)); });
  routes.add("GET /v1/books/{id}/artefacts", [=, this](Request& request) { return copies(book(request).book); });
  routes.add("POST /v1/books/{id}/artefacts",
             [=, this](Request& request) { return copy(book(request), request.body<model::RequestArtefact>().kind); });
  // No reader is handed on here: the secret in the address finds the ticket, and the ticket says
  // which pieces are meant.
  routes.add_for_anybody("GET /storage/{secret}", storage);
  routes.add_for_anybody("PUT /storage/{secret}", storage);
}

// Counts the files of books that are not deleted, so deleting a book makes room at once.
// Unfinished uploads and copies do not count. The sum over no rows is null, hence the ifnull.
model::StorageUsage Uploads::usage(const Id& reader) {
  auto database = state_.database.lock();
  core::Statement row = database->query(
      "SELECT ifnull(sum(size), 0), count(*) FROM files WHERE reader = ? AND" + std::string(lasting), reader.text());
  row.next();
  return {static_cast<std::uint64_t>(row.integer(0)), quota, static_cast<std::uint64_t>(row.integer(1))};
}

// Writes down which pieces the secret stands for, so that transfer needs nothing else from the
// client. Use does not consume a ticket: a transfer that broke off can be repeated until the hour
// is over or complete has removed it.
Uploads::Ticket Uploads::new_ticket(Visit& visit, std::string_view method, const Id& upload, std::uint64_t first_piece,
                                    std::uint64_t size) {
  const std::string secret = new_secret();
  const std::uint64_t end = state_.clock.unix_ms() + ticket_life_ms;
  state_.database.lock()->run("INSERT INTO tickets VALUES (?, ?, ?, ?, ?, ?)", secret, method, upload.text(),
                              first_piece, size, end);
  // The address is built from the Host header, so the client is sent back to the name under which
  // it reached the service.
  return {std::string(method),
          "http://" + visit.header("Host") + "/storage/" + secret,
          {ticket_header},
          core::utc_text(end / 1000)};
}

// The Idempotency-Key decides whether this is a new upload: a key the reader has used before gets
// the stored answer again, whatever the body says now. Otherwise the answer is made, stored and
// sent.
void Uploads::create(Visit& visit, const Id& reader, bool in_parts) {
  const auto about = body_of<model::CreateUpload>(visit);
  const std::string key = visit.header("Idempotency-Key");
  if (key.empty()) throw invalid(400, "an upload needs an Idempotency-Key");
  if (about.size == 0) throw invalid(422, "the file is empty");
  if (!core::BlobHash::parse(about.blake3)) throw invalid(422, std::string(core::BlobHash::invalid));
  std::string answer, book;
  {
    // The lock ends with this block, because usage and new_ticket below take it themselves.
    auto database = state_.database.lock();
    core::Statement same =
        database->query("SELECT answer FROM uploads WHERE reader = ? AND key = ?", reader.text(), key);
    if (same.next()) answer = same.text(0);
    book = book_of(*database, reader, about.blake3);
  }
  if (!answer.empty()) return answer_json(visit, answer, 201, {});
  // A file the reader already has takes no new room. The min keeps the unsigned subtraction from
  // wrapping: with a quota of 100 and 120 used, the room is 0 and not a huge number.
  if (book.empty() && about.size > quota - std::min(usage(reader).used_bytes, quota))
    throw refused(403, "quota-exceeded", ErrorCategory::quota_exceeded, "there is no room for this book");

  const Id id = Id::random();
  const std::string expires_at = core::utc_text((state_.clock.unix_ms() + 24 * ticket_life_ms) / 1000);
  if (in_parts) {
    // Rounds up: 20 MiB make 3 parts, and exactly 8 MiB make 1.
    const auto count = static_cast<std::uint32_t>((about.size + piece_size - 1) / piece_size);
    answer = json::encode(model::MultipartUpload{id, !book.empty(), piece_size, count, expires_at});
  } else if (!book.empty()) {
    answer = json::encode(model::UploadTicket{.upload_id = id, .already_present = true, .expires_at = expires_at});
  } else {
    // One ticket covers the whole file, even if it is longer than a piece; store cuts it up.
    const Ticket ticket = new_ticket(visit, "PUT", id, 0, about.size);
    answer = json::encode(model::UploadTicket{id, false, ticket.method, ticket.url, ticket.headers, ticket.expires_at});
  }
  {  // a request that broke off may be repeated while it is still at work: both get one answer
    auto database = state_.database.lock();
    // An empty book becomes null, which status reads as open. If the reader has the file already,
    // the upload is complete from the start and needs no bytes.
    database->run("INSERT OR IGNORE INTO uploads VALUES (?, ?, ?, ?, ?, ?, nullif(?, ''))", id.text(), reader.text(),
                  key, answer, json::encode(about), in_parts, book);
    core::Statement first =
        database->query("SELECT answer FROM uploads WHERE reader = ? AND key = ?", reader.text(), key);
    if (first.next()) answer = first.text(0);
  }
  answer_json(visit, answer, 201, {});
}

// An upload of another reader is answered like one that does not exist.
model::UploadStatus Uploads::status(const Id& upload, const Id& reader) {
  auto database = state_.database.lock();
  core::Statement row = database->query("SELECT about, in_parts, book, answer FROM uploads WHERE id = ? AND reader = ?",
                                        upload.text(), reader.text());
  if (!row.next()) throw not_found("there is no such upload");
  model::CreateUpload about;
  json::Error unread;
  if (!json::decode(row.text(0), about, unread)) throw core::Failure(ErrorCategory::internal, unread.message);
  model::UploadStatus status{
      .upload_id = upload,
      .mode = row.integer(1) ? model::UploadMode::multipart : model::UploadMode::single,
      .state = row.is_null(2) ? model::UploadState::open : model::UploadState::completed,
      .size = about.size,
      .expires_at = core::utc_text((state_.clock.unix_ms() + 24 * ticket_life_ms) / 1000),
  };
  // The fields about parts stay unset for a file that is sent in one go.
  if (status.mode == model::UploadMode::single) return status;
  status.part_size = piece_size;
  status.part_count = static_cast<std::uint32_t>((about.size + piece_size - 1) / piece_size);
  core::Statement part =
      database->query("SELECT number, length(bytes) FROM pieces WHERE upload = ? ORDER BY number", upload.text());
  while (part.next()) {
    // Pieces count from 0 and parts from 1: piece 0 is reported as part 1.
    const auto number = static_cast<std::uint16_t>(part.integer(0) + 1);
    status.parts.push_back({number, static_cast<std::uint64_t>(part.integer(1)), "\"" + std::to_string(number) + "\""});
  }
  return status;
}

// Gives a ticket for each part asked for. The same part may be asked for again, and bytes sent
// anew replace the old piece.
model::PartUrls Uploads::part_urls(Visit& visit, const model::UploadStatus& upload) {
  const auto wish = body_of<model::PartUrlsRequest>(visit);
  if (upload.mode != model::UploadMode::multipart || upload.state != model::UploadState::open)
    throw refused(409, "upload-not-open", ErrorCategory::conflict, "the upload takes no parts");
  model::PartUrls answer{.expires_at = upload.expires_at};
  for (const std::uint16_t number : wish.part_numbers) {
    // Has to come before the subtractions below, which would wrap for a part 0 or one behind the
    // end.
    if (number == 0 || number > *upload.part_count) throw invalid(422, "there is no part " + std::to_string(number));
    // The last part is what remains: of 20 MiB, part 3 starts at 16 MiB and has 4 MiB.
    const std::uint64_t first = number - 1, size = std::min(piece_size, upload.size - first * piece_size);
    const Ticket ticket = new_ticket(visit, "PUT", upload.upload_id, first, size);
    answer.parts.push_back({number, ticket.method, ticket.url, ticket.headers});
  }
  return answer;
}

// Cuts the bytes into consecutive pieces: 20 MiB from piece 0 on become pieces 0, 1 and 2 with 8,
// 8 and 4 MiB. The lock is taken anew for each piece, so that other requests get their turn. If it
// breaks off, the pieces so far remain, and the same bytes sent again replace them.
void Uploads::store(const Id& upload, std::uint64_t first_piece, std::string_view bytes) {
  for (std::uint64_t at = 0; at < bytes.size(); at += piece_size)
    state_.database.lock()->run("INSERT OR REPLACE INTO pieces VALUES (?, ?, ?)", upload.text(), first_piece++,
                                blob(bytes.substr(at, piece_size)));
}

// Joins the pieces in order and stops at the first that is missing. A gap therefore makes the file
// too short, which complete notices by its size.
std::string Uploads::file(const Id& upload) {
  std::string file;
  for (std::uint64_t piece = 0;; ++piece) {
    const std::string next = bytes(upload, piece);
    if (next.empty()) return file;
    file += next;
  }
}

// Empty means that there is no such piece, as store writes none without bytes.
std::string Uploads::bytes(const Id& upload, std::uint64_t piece) {
  auto database = state_.database.lock();
  core::Statement row =
      database->query("SELECT bytes FROM pieces WHERE upload = ? AND number = ?", upload.text(), piece);
  return row.next() ? std::string(row.text(0)) : std::string();
}

// May be called again: an upload that is completed already skips the work and gets the same ids
// from the query at the end.
model::UploadCompleted Uploads::complete(const Id& upload, const Id& reader) {
  if (status(upload, reader).state == model::UploadState::open) {
    model::CreateUpload about;
    {
      auto database = state_.database.lock();
      core::Statement row = database->query("SELECT about FROM uploads WHERE id = ?", upload.text());
      json::Error unread;
      if (!row.next() || !json::decode(row.text(0), about, unread))
        throw core::Failure(ErrorCategory::internal, unread.message);
    }
    // Reading, hashing and parsing a whole book takes time, so all of it happens before the
    // database is locked for the transaction.
    const std::string file = this->file(upload);
    // Compares with what create was told. Missing, short or changed pieces end here, and the
    // upload stays open so that they can be sent again.
    if (file.size() != about.size || core::hex(core::blake3(file)) != about.blake3)
      throw invalid(422, "the file is not the one that was announced");
    const BookFacts facts = read_book(file, about.filename);
    if (facts.damaged) throw invalid(422, "the file is damaged");

    auto database = state_.database.lock();
    core::Transaction transaction(*database);
    const Id known = Id::parse(book_of(*database, reader, about.blake3));  // another computer was faster
    const Id book = known ? known : Id::random();
    // The condition on null lets only one caller complete the upload. If the reader got the same
    // file by another upload meanwhile, this one just points to that book, and no second row or
    // log entry is made.
    if (database->run("UPDATE uploads SET book = ? WHERE id = ? AND book IS NULL", book.text(), upload.text()) &&
        !known) {
      database->run("INSERT INTO files VALUES (?, ?, ?, ?, ?, ?)", book.text(), reader.text(), upload.text(),
                    Id::random().text(), about.blake3, about.size);
      // From here on the pieces are the book itself, and a ticket left over could still overwrite
      // them within its hour.
      database->run("DELETE FROM tickets WHERE upload = ?", upload.text());

      // The log shares the transaction with the row in files, so other computers never hear of a
      // book that was not stored. All entries carry the same time; the counter in say tells them
      // apart.
      SyncLog log(*database, reader);
      const std::uint64_t now = state_.clock.unix_ms();
      log.say(book, model::OpKind::create, {}, json::Value::Object{}, now);
      const auto set = [&](const char* field, json::Value value) {
        log.say(book, model::OpKind::set_field, field, std::move(value), now);
      };
      set("status", "ready");
      set("blake3", about.blake3);
      set("size", about.size);
      set("media_type", about.media_type);
      // A field that the file or its name does not yield is left out of the log, not written as
      // empty.
      if (const auto format = model::BookFormat::from_filename(about.filename)) set("format", format->word());
      set("metadata", json::to_value(facts.metadata));
      if (facts.protection) set("protection", *facts.protection);
      if (facts.cover) set("cover", json::Value::Object{{"blake3", *facts.cover}});
      match_book(state_.catalog(), *database, reader, book, facts.metadata, now);
    }
    transaction.commit();
  }

  auto database = state_.database.lock();
  core::Statement row = database->query(
      "SELECT files.book, job FROM uploads JOIN files ON files.book = uploads.book WHERE id = ?", upload.text());
  row.next();
  return {Id::parse(row.text(0)), Id::parse(row.text(1))};
}

// Unknown, deleted and other readers' books all end in the same answer. The upload found here is
// the id under which the book's pieces lie.
Uploads::Original Uploads::original(const Id& book, const Id& reader) {
  auto database = state_.database.lock();
  core::Statement row = database->query(
      "SELECT upload, about FROM files JOIN uploads ON uploads.id = upload WHERE files.book = ? AND files.reader = ?"
      " AND" +
          std::string(lasting),
      book.text(), reader.text());
  Original original{.book = book};
  json::Error unread;
  if (!row.next() || !json::decode(row.text(1), original.about, unread)) throw not_found("there is no such book");
  original.upload = Id::parse(row.text(0));
  return original;
}

// As its file describes it: what the reader has changed travels by sync.
model::Book Uploads::record(const Original& book, const Id& reader) {
  // Copied, so that its lock is gone again before the database is locked. It is searched by file
  // name, and a name it does not hold means ready.
  const auto left = *left_.lock();
  const auto found = left.find(book.about.filename);
  model::Book record{.id = book.book,
                     .blake3 = core::BlobHash::parse(book.about.blake3),
                     .size = book.about.size,
                     .media_type = book.about.media_type,
                     .format = model::BookFormat::from_filename(book.about.filename),
                     .status = found == left.end() ? model::BookStatus::ready : found->second};
  auto database = state_.database.lock();
  // The log is read here without replaying it. A body without the id in its text cannot match, and
  // instr finds that out without parsing JSON. The CAST keeps the digits at the start of the
  // stamp, which are its milliseconds.
  core::Statement row = database->query(
      "SELECT json_extract(body, '$.field'), json_extract(body, '$.value'), CAST(json_extract(body, '$.hlc') AS "
      "INTEGER)"
      " FROM sync_ops WHERE reader = ?1 AND instr(body, ?2) AND json_extract(body, '$.entity_id') = ?2",
      reader.text(), book.book.text());
  while (row.next()) {
    // The entry that created the book has no field; its stamp tells when the book came in.
    if (row.is_null(0)) record.created_at = core::utc_text(static_cast<std::uint64_t>(row.integer(2)) / 1000);
    if (row.text(0) == "metadata") record.metadata = body_of<model::BookMetadata>(std::string(row.text(1)));
    if (row.text(0) == "cover") record.has_cover = true;
  }
  return record;
}

// Without an artefact in the query the ticket is for the original. Otherwise the copy is made if
// need be, and one that is not ready within the patience is answered as not found, though work on
// it goes on.
model::DownloadTicket Uploads::download(Visit& visit, const Original& book) {
  Id upload = book.upload;
  model::CreateUpload about = book.about;
  if (const std::string wish = Form(visit.query)["artefact"]; !wish.empty()) {
    model::ArtefactKind kind{};
    json::Error unknown;
    if (!json::from_value(wish, kind, unknown) || copy(book, kind).status != model::ArtefactStatus::ready)
      throw not_found("there is no such copy of the book");
    auto database = state_.database.lock();
    // The artefact does not say where its bytes lie, so the row is read for the upload and the
    // file name.
    core::Statement row = database->query("SELECT upload, filename, about FROM copies WHERE book = ? AND kind = ?",
                                          book.book.text(), wish);
    model::Artefact ready;
    if (!row.next() || !json::decode(row.text(2), ready, unknown)) throw not_found("the copy has gone");
    upload = Id::parse(row.text(0));
    about = {.size = ready.size.value(), .filename = std::string(row.text(1)), .media_type = ready.media_type.value()};
  }
  const Ticket ticket = new_ticket(visit, "GET", upload, 0, about.size);
  return {ticket.method, ticket.url, ticket.headers, ticket.expires_at, about.size, about.media_type, about.filename};
}

// Gives the copy if there is one, else starts the work and waits a little. A copy still under way
// after that comes back as pending, and the client can ask again.
model::Artefact Uploads::copy(const Original& book, model::ArtefactKind kind) {
  const auto known = [&]() -> std::optional<model::Artefact> {
    const auto list = copies(book.book).artefacts;
    const auto found = std::ranges::find(list, kind, &model::Artefact::kind);
    return found == list.end() ? std::nullopt : std::optional(*found);
  };
  if (auto made = known(); made && made->status != model::ArtefactStatus::pending) return *std::move(made);

  const std::pair wish(book.book, kind);
  // Only the request that puts the wish into the set starts a worker; others for the same copy
  // wait for that one.
  if (making_.lock()->insert(wish).second) {
    workers_.run({}, [=, this](const core::Stop& stop) {
      // Nothing may leave this block by a throw, or the wish would stay in the set, be shown as
      // pending and never be tried again.
      try {
        make(book, kind, stop);
      } catch (...) { core::log_failure(std::current_exception()); }
      making_.lock()->erase(wish);
    });
  }
  {
    // Waits until the worker has removed the wish, two seconds have passed or the service ends.
    // The block gives the lock back before known, which needs it too.
    auto making = making_.lock();
    making.wait_until(state_.clock, state_.clock.now() + patience, state_.end.get_token(),
                      [&] { return !making->contains(wish); });
  }
  return known().value();
}

model::ArtefactList Uploads::copies(const Id& book) {
  model::ArtefactList list;
  // Must be read before the table. A worker writes its row first and removes its wish afterwards,
  // so a wish that is gone here has its row below. The other way round, a copy finished in between
  // would be in neither.
  const auto making = *making_.lock();
  auto database = state_.database.lock();
  for (core::Statement row = database->query("SELECT about FROM copies WHERE book = ?", book.text()); row.next();) {
    json::Error unread;
    // A row that cannot be decoded is left out and does not spoil the list.
    if (!json::decode(row.text(0), list.artefacts.emplace_back(), unread)) list.artefacts.pop_back();
  }
  const std::string now = core::utc_text(state_.clock.unix_ms() / 1000);
  // A wish whose row is already there is not listed a second time as pending.
  for (const auto& [of, kind] : making)
    if (of == book && std::ranges::find(list.artefacts, kind, &model::Artefact::kind) == list.artefacts.end())
      list.artefacts.push_back({.kind = kind, .status = model::ArtefactStatus::pending, .updated_at = now});
  return list;
}

// Runs in a worker. The pieces go in under a fresh id before the row that names them, so a
// download never finds a copy whose bytes are still being stored.
void Uploads::make(const Original& book, model::ArtefactKind kind, const core::Stop& stop) {
  BookCopy copy = make_copy(file(book.upload), kind, stop);
  copy.about.updated_at = core::utc_text(state_.clock.unix_ms() / 1000);
  const Id upload = Id::random();
  store(upload, 0, copy.bytes);
  const std::filesystem::path name = book.about.filename;
  // The kind is stored as its JSON word, since download searches for it with the text of the
  // query. The name takes the original's stem: novel.epub with the extension pdf becomes
  // novel.pdf.
  state_.database.lock()->run("INSERT OR REPLACE INTO copies VALUES (?, ?, ?, ?, ?)", book.book.text(),
                              *json::to_value(kind).text(), json::encode(copy.about), upload.text(),
                              name.stem().string() + "." + copy.extension);
}

// Serves both directions. The ticket must fit the method, so one for reading cannot write, and a
// wrong, expired or unfitting one gets the same refusal.
void Uploads::transfer(Visit& visit, const std::string& secret) {
  for (const char* name : {"Authorization", "DPoP", "Cookie"})
    if (visit.headers.find(name)) throw invalid(400, std::string(name) + " has no business here");
  if (visit.header(ticket_header.name) != ticket_header.value) throw invalid(403, "the ticket's headers are missing");

  Id upload;
  std::uint64_t piece = 0, size = 0;
  {
    // The block frees the database before the body is read, which may take as long as the client
    // likes.
    auto database = state_.database.lock();
    core::Statement row =
        database->query("SELECT upload, first_piece, size FROM tickets WHERE secret = ? AND method = ? AND ends_ms > ?",
                        secret, visit.method, state_.clock.unix_ms());
    if (!row.next()) throw refused(403, "no-ticket", ErrorCategory::forbidden, "this address has no use any more");
    upload = Id::parse(row.text(0));
    piece = static_cast<std::uint64_t>(row.integer(1));
    size = static_cast<std::uint64_t>(row.integer(2));
  }

  if (visit.method == "PUT") {
    // Compared as text and before reading, so a body of another announced length is refused
    // without being taken in.
    if (visit.header("Content-Length") != std::to_string(size)) throw invalid(400, "the length is not the announced");
    const std::string body = visit.body();
    // A part fills just its own piece, while a file sent in one go goes on into the following
    // ones.
    store(upload, piece, body);
    visit.answer(200, "", {{"ETag", "\"" + core::hex(core::blake3(body)) + "\""}});
    return;
  }

  std::uint64_t from = 0, end = size;
  net::Headers headers{{"Accept-Ranges", "bytes"}};
  const std::string wish = visit.header("Range");
  if (!wish.empty()) {
    // Nothing means a range that cannot be served; the answer then names the full size.
    const auto part = range(wish, size);
    if (!part) {
      visit.answer(416, "", {{"Content-Range", "bytes */" + std::to_string(size)}});
      return;
    }
    std::tie(from, end) = *part;
    // The header names the last byte itself, hence the minus one: 4 and 8 of 10 become "bytes
    // 4-7/10".
    headers.push_back({"Content-Range",
                       "bytes " + std::to_string(from) + "-" + std::to_string(end - 1) + "/" + std::to_string(size)});
  }
  std::string body;
  // Loads only the pieces that the range touches. From 9 to 17 MiB these are pieces 1 and 2; they
  // begin at 8 MiB, so the answer starts 1 MiB into the joined bytes and is 8 MiB long.
  for (std::uint64_t number = from / piece_size; number * piece_size < end; ++number) body += bytes(upload, number);
  const std::uint64_t skipped = from / piece_size * piece_size;
  visit.answer(wish.empty() ? 200 : 206, std::string_view(body).substr(from - skipped, end - from), headers);
}

}  // namespace local
