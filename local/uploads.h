#pragma once
#include <map>
#include <set>
#include <string>
#include <utility>

#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "core/base/workers.h"
#include "core/model/library/book.h"
#include "core/model/library/storage.h"
#include "local/routes.h"

namespace local {

constexpr std::uint64_t quota = 1ull << 30;

// Book files: uploads, downloads, the copies made of them and the storage behind all.
class Uploads {
 public:
  Uploads(Routes& routes, State& state);

  model::StorageUsage usage(const core::Id& reader);
  void leave_book(const std::string& filename, model::BookStatus status) { (*left_.lock())[filename] = status; }

 private:
  struct Ticket;
  struct Original {
    core::Id book, upload;
    model::CreateUpload about;
  };

  Ticket new_ticket(Visit& visit, std::string_view method, const core::Id& upload, std::uint64_t first_piece,
                    std::uint64_t size);
  void create(Visit& visit, const core::Id& reader, bool in_parts);
  model::UploadStatus status(const core::Id& upload, const core::Id& reader);
  model::PartUrls part_urls(Visit& visit, const model::UploadStatus& upload);
  model::UploadCompleted complete(const core::Id& upload, const core::Id& reader);
  Original original(const core::Id& book, const core::Id& reader);  // refuses what is not the reader's
  model::Book record(const Original& book, const core::Id& reader);
  model::DownloadTicket download(Visit& visit, const Original& book);
  void transfer(Visit& visit, const std::string& secret);  // to or from the storage, where nobody is signed in
  std::string bytes(const core::Id& upload, std::uint64_t piece);
  std::string file(const core::Id& upload);
  void store(const core::Id& upload, std::uint64_t first_piece, std::string_view bytes);

  // Copies are made when somebody first asks for them. One that takes long is pending meanwhile.
  model::Artefact copy(const Original& book, model::ArtefactKind kind);
  model::ArtefactList copies(const core::Id& book);
  void make(const Original& book, model::ArtefactKind kind, const core::Stop& stop);

  State& state_;
  core::Guarded<std::set<std::pair<core::Id, model::ArtefactKind>>> making_;
  core::Guarded<std::map<std::string, model::BookStatus>> left_;  // by the names of their files; the others are ready
  core::Workers workers_;                                         // goes first: its jobs use the others
};

}  // namespace local
