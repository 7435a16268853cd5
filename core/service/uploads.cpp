/*
 * Sends a book file to the service, in one piece below 16 MiB and otherwise in parts. upload_book
 * waits for its turn, opens the file and compares it with the announced size; an Upload then asks
 * for addresses, writes the bytes there and reports completion. An upload in parts keeps its id in
 * the account's cache, so that a later attempt sends just the parts that have not arrived. The
 * file is checked again after the last write and before completion. When completion was asked for
 * and the refusal is a conflict or not found, the whole course runs once more.
 */
#include "core/service/uploads.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <set>
#include <span>
#include <utility>
#include <vector>

#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/base/log.h"

namespace service {
namespace {

namespace fs = std::filesystem;
using api_client::ApiError;
using core::ErrorCategory;
using core::Failure;
using core::Id;
using model::Progress;

// 16777216 bytes; a file of exactly this size goes in parts already.
constexpr std::uint64_t sent_in_parts_from = 16 << 20;
constexpr std::uint64_t largest_part = 256 << 20;
constexpr std::size_t most_addresses = 100;  // asked for at once
// The largest number that fits the 16 bits to which send_missing casts it.
constexpr std::uint32_t last_part = 65'535;

struct FileChanged : Failure {
  explicit FileChanged(const fs::path& path)
      : Failure(ErrorCategory::invalid_input, path.string() + " changed while it was read; try again") {}
};

// The file as it was when the upload began. One that is replaced under its name goes on being read.
class BookFile {
 public:
  // Without O_NONBLOCK, opening a pipe would wait for a writer. The path is kept by reference and
  // must outlive this object.
  BookFile(const fs::path& path, std::uint64_t size)
      : path_(path), size_(size), file_(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)) {
    if (file_ < 0) throw unreadable();
    ::fstat(file_, &state_);
  }
  BookFile(const BookFile&) = delete;
  ~BookFile() { ::close(file_); }

  std::string read(std::uint64_t offset, std::uint64_t length) const {
    std::string bytes(length, '\0');
    // pread may deliver less than asked for, so reading goes on from where it stopped, also after
    // a signal. An end before the full length means that the file is shorter than announced.
    for (std::uint64_t at = 0; at < length;) {
      const ssize_t count = ::pread(file_, bytes.data() + at, length - at, static_cast<off_t>(offset + at));
      if (count < 0 && errno == EINTR) continue;
      if (count < 0) throw unreadable();
      if (count == 0) throw FileChanged(path_);
      at += static_cast<std::uint64_t>(count);
    }
    return bytes;
  }

  // Looks at the open file, not at its name: the size must be the announced one, the modification
  // time that of the opening.
  void check_unchanged() const {
    struct stat now{};
    ::fstat(file_, &now);
    if (static_cast<std::uint64_t>(now.st_size) != size_ || now.st_mtim.tv_sec != state_.st_mtim.tv_sec ||
        now.st_mtim.tv_nsec != state_.st_mtim.tv_nsec)
      throw FileChanged(path_);
  }

 private:
  // As a default argument, errno is taken at the call, before building the message can change it.
  Failure unreadable(int code = errno) const {
    return {ErrorCategory::invalid_input,
            "can't read " + path_.string() + ": " + core::FileError(code, path_).error().message};
  }

  const fs::path& path_;
  const std::uint64_t size_;
  const int file_;
  struct stat state_{};
};

// One book on its way.
class Upload {
 public:
  const api_client::ApiClient& api;
  const core::Clock& clock;
  const Accounts& accounts;
  const Credentials& credentials;
  Account& account;
  const model::CreateUpload& about;
  const Uploads::Report& report;
  const core::Stop& stop;
  const BookFile file;
  const std::string note = "upload.multipart." + about.blake3;  // has the id of an upload in parts until it is complete
  bool may_be_complete = false;                                 // the service was told that all is there

  UploadOutcome in_one_piece() {
    const model::UploadTicket ticket = ask(api_client::create_upload(about, new_key()));
    if (!ticket.already_present) {
      progress(Progress::Phase::uploading, 0);
      if (ticket.method && ticket.url) write(*ticket.method, *ticket.url, ticket.headers, 0, about.size);
      file.check_unchanged();
    }
    return {complete(api_client::complete_upload(ticket.upload_id)), ticket.already_present};
  }

  UploadOutcome in_parts() {
    std::optional<model::UploadStatus> upload = begun();
    if (!upload) {
      const model::MultipartUpload created = ask(api_client::create_upload_in_parts(about, new_key()));
      if (created.already_present) return {complete(api_client::complete_upload(created.upload_id)), true};
      // Stored before the first part goes out, so that a break from then on leaves something to go
      // on with.
      account.cache->set_meta(note, created.upload_id.text());
      upload = {.upload_id = created.upload_id, .part_size = created.part_size, .part_count = created.part_count};
    }
    try {
      send_missing(*upload);
      file.check_unchanged();
    } catch (const FileChanged&) {
      // The parts sent so far are of the former content; going on with them would mix two states
      // of the file.
      forget();
      throw;
    }
    try {
      const UploadOutcome outcome{complete(api_client::complete_upload_in_parts(upload->upload_id))};
      forget();
      return outcome;
    } catch (const ApiError& error) {
      // Its parts are not the file that was announced, and would never be.
      if (error.error().category == ErrorCategory::invalid_input) forget();
      throw;
    }
  }

 private:
  template <class T>
  T ask(const api_client::RequestFor<T>& request) const {
    // The credential is fetched anew for each request, as a token may expire during a long upload.
    return api.ask(request, credentials(account, stop), stop).value;
  }

  model::UploadCompleted complete(const api_client::RequestFor<model::UploadCompleted>& request) {
    progress(Progress::Phase::finishing, about.size);
    // Set before asking, because the service may have acted on the request even if its answer is
    // lost.
    may_be_complete = true;
    return ask(request);
  }

  // Made anew at each call, so that the second round in upload_book does not reuse the first one's
  // key.
  std::string new_key() const { return "upload-" + about.blake3 + "-" + Id::at(clock.unix_ms()).text(); }
  void progress(Progress::Phase phase, std::uint64_t done) const { report({phase, done, about.size}); }

  // An address is good for a time only, and the computer may have slept since.
  void write(const std::string& method, const std::string& url, const std::vector<model::HeaderPair>& headers,
             std::uint64_t offset, std::uint64_t length) const {
    accounts.check(account);
    try {
      api_client::write_to_storage(api, method, url, headers, file.read(offset, length), stop);
    } catch (const ApiError& refusal) {
      // A 403 is taken for an expired address. The stored id stays, so an upload in parts can be
      // resumed.
      if (refusal.status != 403) throw;
      throw Failure(ErrorCategory::unavailable, "The upload took too long. Try again to go on with it.");
    }
  }

  // What an earlier attempt has left at the service, when it can be gone on with.
  std::optional<model::UploadStatus> begun() const {
    const Id id = Id::parse(account.cache->get_meta(note).value_or(""));
    if (!id) return {};
    try {
      model::UploadStatus status = ask(api_client::upload_status(id));
      if (status.mode == model::UploadMode::multipart && status.state == model::UploadState::open) return status;
    } catch (const ApiError& error) {
      // Only not_found counts as nothing left. Other errors go up; otherwise a passing failure
      // would start a second upload beside the first.
      if (error.error().category != ErrorCategory::not_found) throw;
    }
    return {};
  }

  void send_missing(const model::UploadStatus& upload) const {
    const std::uint64_t part_size = std::clamp<std::uint64_t>(upload.part_size.value_or(about.size), 1, largest_part);
    // Where a part begins, capped at the file's size. For 600 MiB in parts of 256 MiB, parts 1 to
    // 3 begin at 0, 256 and 512 MiB, and offset(4) is 600, which leaves 88 MiB for part 3.
    const auto offset = [&](std::uint64_t part) { return std::min((part - 1) * part_size, about.size); };
    std::set<std::uint32_t> done;
    for (const model::UploadedPart& part : upload.parts) done.insert(part.part_number);
    std::vector<std::uint16_t> missing;
    std::uint64_t sent = 0;
    for (std::uint32_t part = 1; part <= std::min(upload.part_count.value_or(1), last_part); ++part) {
      if (done.contains(part))
        sent += offset(part + 1) - offset(part);
      else
        missing.push_back(static_cast<std::uint16_t>(part));
    }

    progress(Progress::Phase::uploading, sent);
    // 250 missing parts take three requests, for 100, 100 and 50 addresses, each made just before
    // its parts are sent, so that addresses do not age unused.
    for (std::span<const std::uint16_t> left = missing; !left.empty();) {
      const auto asked = left.first(std::min(left.size(), most_addresses));
      left = left.subspan(asked.size());
      const model::PartUrls addresses = ask(api_client::part_urls(upload.upload_id, asked));
      for (const auto& [number, method, url, headers] : addresses.parts) {
        // Zero is tested first, since offset would wrap around on it. A part that begins at the
        // file's end has no bytes.
        if (number == 0 || offset(number) == about.size)
          throw Failure(ErrorCategory::internal, "part " + std::to_string(number) + " is out of range");
        const std::uint64_t length = offset(number + 1) - offset(number);
        write(method, url, headers, offset(number), length);
        progress(Progress::Phase::uploading, sent += length);
      }
    }
  }

  void forget() const {
    // Throwing from here would hide the upload's outcome or the error being handled.
    try {
      account.cache->delete_meta(note);
    } catch (const Failure& failure) {  // the next attempt finds out that there is nothing to go on with
      core::log(core::Level::warn, "qvl_core", "the upload's id is still stored", {{"error", failure}});
    }
  }
};

}  // namespace

Uploads::Uploads(const api_client::ApiClient& api, const core::Clock& clock, Accounts& accounts,
                 Credentials credentials)
    : api_(api), clock_(clock), accounts_(accounts), credentials_(std::move(credentials)) {}

UploadOutcome Uploads::upload_book(Account& account, const fs::path& path, const model::CreateUpload& about,
                                   const Report& report, const core::Stop& stop) {
  const auto alone = one_at_a_time_.enter(stop);
  Upload upload{api_, clock_, accounts_, credentials_, account, about, report, stop, {path, about.size}};
  upload.file.check_unchanged();
  const auto send = [&] { return about.size < sent_in_parts_from ? upload.in_one_piece() : upload.in_parts(); };
  try {
    return send();
  } catch (const ApiError& refusal) {
    // As of an upload that was complete already, when the answer to that was lost: then the service has the file.
    const auto category = refusal.error().category;
    const bool is_over = category == ErrorCategory::conflict || category == ErrorCategory::not_found;
    // A refusal before completion was asked for goes straight to the caller, as does one in the
    // second round. In that round, the service can answer that the file is already present, and
    // then nothing is sent.
    if (!upload.may_be_complete || !is_over) throw;
  }
  return send();
}

}  // namespace service
