/*
 * Holds the records for stored files, their download and upload, the room used and the plans that
 * give more. An upload in one piece is described by an UploadTicket, one in parts by a
 * MultipartUpload, whose parts get their addresses through PartUrlsRequest and PartUrls. The
 * upload_id links either of them to an UploadStatus. Each type is declared for JSON right after
 * its definition, and storage.cpp lists its texts or fields.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/refs.h"

namespace model {

// The order is bound to the list of texts in storage.cpp. The first enumerator is also what a
// fresh record holds, as its members start with {}.
enum class ArtefactKind { kepub, azw3, epub, cover, thumbnail };
JSON_DECLARE(ArtefactKind);

enum class ArtefactStatus { pending, ready, failed, unavailable };
JSON_DECLARE(ArtefactStatus);

enum class UploadMode { single, multipart };
JSON_DECLARE(UploadMode);

enum class UploadState { open, completed, aborted, expired };
JSON_DECLARE(UploadState);

struct Artefact {
  ArtefactKind kind{};
  ArtefactStatus status{};
  std::optional<std::uint64_t> size;
  std::optional<std::string> media_type, producer, source, version, reason;
  std::string updated_at;
};
JSON_DECLARE(Artefact);

struct ArtefactList {
  std::vector<Artefact> artefacts;
};
JSON_DECLARE(ArtefactList);

struct RequestArtefact {
  ArtefactKind kind{};
};
JSON_DECLARE(RequestArtefact);

struct HeaderPair {
  std::string name, value;
};
JSON_DECLARE(HeaderPair);

struct DownloadTicket {
  std::string method, url;
  std::vector<HeaderPair> headers;
  std::string expires_at;
  std::uint64_t size = 0;
  std::string media_type, filename;
};
JSON_DECLARE(DownloadTicket);

struct CreateUpload {
  std::string blake3;
  std::uint64_t size = 0;
  std::string filename, media_type;
};
JSON_DECLARE(CreateUpload);

// The answer to a book that is sent in one piece.
struct UploadTicket {
  Id upload_id;
  bool already_present = false;
  // Either may be missing here, unlike in DownloadTicket, so look before use.
  std::optional<std::string> method, url;
  std::vector<HeaderPair> headers;
  std::string expires_at;
};
JSON_DECLARE(UploadTicket);

struct MultipartUpload {
  Id upload_id;
  bool already_present = false;
  std::uint64_t part_size = 0;
  std::uint32_t part_count = 0;
  std::string expires_at;
};
JSON_DECLARE(MultipartUpload);

struct PartUrlsRequest {
  std::vector<std::uint16_t> part_numbers;
};
JSON_DECLARE(PartUrlsRequest);

// Every part has its own method, address and headers, so those of one part do not serve for
// another.
struct PresignedPart {
  std::uint16_t part_number = 0;
  std::string method, url;
  std::vector<HeaderPair> headers;
};
JSON_DECLARE(PresignedPart);

struct PartUrls {
  std::vector<PresignedPart> parts;
  std::string expires_at;
};
JSON_DECLARE(PartUrls);

struct UploadedPart {
  std::uint16_t part_number = 0;
  std::uint64_t size = 0;
  std::string etag;
};
JSON_DECLARE(UploadedPart);

struct UploadStatus {
  Id upload_id;
  UploadMode mode{};
  UploadState state{};
  std::uint64_t size = 0;
  // Not every upload has these two, whereas a MultipartUpload always holds both.
  std::optional<std::uint64_t> part_size;
  std::optional<std::uint32_t> part_count;
  std::vector<UploadedPart> parts;
  std::string expires_at;
};
JSON_DECLARE(UploadStatus);

struct UploadCompleted {
  Id book_id, job_id;
};
JSON_DECLARE(UploadCompleted);

struct StorageUsage {
  std::uint64_t used_bytes = 0, quota_bytes = 0, books = 0;
};
JSON_DECLARE(StorageUsage);

struct PlanOffer {
  std::string id, name;
  // Whole cents, so that prices compare exactly.
  std::uint32_t price_cents = 0;
  std::string currency;
  std::uint64_t quota_bytes = 0;
};
JSON_DECLARE(PlanOffer);

struct PlanStatus {
  std::string plan, name;
  std::optional<std::string> status, renews_at;
  bool cancel_at_period_end = false;
  std::uint64_t used_bytes = 0, quota_bytes = 0;
  bool purchasable = false, manageable = false;
  std::vector<PlanOffer> plans;
};
JSON_DECLARE(PlanStatus);
// The result points into now.plans: do not keep it longer than now, nor pass a temporary and use
// it later.
const PlanOffer* next_plan(const PlanStatus& now);  // the cheapest with more room, or null

}  // namespace model
