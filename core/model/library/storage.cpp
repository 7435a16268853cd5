/*
 * Gives the types of storage.h their JSON form and picks the cheapest plan with more room. Enums
 * are listed with their texts and records with their fields, so a field added in the header must
 * be listed here too before it is part of the JSON.
 */
#include "core/model/library/storage.h"

#include "core/json/codec.h"

namespace model {

// Texts and enumerators are paired by position alone, so both lists need the same order: "azw3"
// stands second here and in storage.h.
JSON_ENUM(ArtefactKind, "kepub", "azw3", "epub", "cover", "thumbnail")
JSON_ENUM(ArtefactStatus, "pending", "ready", "failed", "unavailable")
JSON_ENUM(UploadMode, "single", "multipart")
JSON_ENUM(UploadState, "open", "completed", "aborted", "expired")
JSON_RECORD(Artefact, F(kind), F(status), F(size), F(media_type), F(producer), F(source), F(version), F(reason),
            F(updated_at))
JSON_RECORD(ArtefactList, F(artefacts, tolerant))
JSON_RECORD(RequestArtefact, F(kind))
JSON_RECORD(HeaderPair, F(name), F(value))
JSON_RECORD(DownloadTicket, F(method), F(url), F(headers), F(expires_at), F(size), F(media_type), F(filename))
JSON_RECORD(CreateUpload, F(blake3), F(size), F(filename), F(media_type))
JSON_RECORD(UploadTicket, F(upload_id), F(already_present), F(method), F(url), F(headers), F(expires_at))
JSON_RECORD(MultipartUpload, F(upload_id), F(already_present), F(part_size), F(part_count), F(expires_at))
JSON_RECORD(PartUrlsRequest, F(part_numbers))
JSON_RECORD(PresignedPart, F(part_number), F(method), F(url), F(headers))
JSON_RECORD(PartUrls, F(parts), F(expires_at))
JSON_RECORD(UploadedPart, F(part_number), F(size), F(etag))
JSON_RECORD(UploadStatus, F(upload_id), F(mode), F(state), F(size), F(part_size), F(part_count), F(parts, dflt),
            F(expires_at))
JSON_RECORD(UploadCompleted, F(book_id), F(job_id))
JSON_RECORD(StorageUsage, F(used_bytes), F(quota_bytes), F(books))
JSON_RECORD(PlanOffer, F(id), F(name), F(price_cents), F(currency), F(quota_bytes))
JSON_RECORD(PlanStatus, F(plan), F(name), F(status), F(renews_at), F(cancel_at_period_end), F(used_bytes),
            F(quota_bytes), F(purchasable), F(manageable), F(plans))

const PlanOffer* next_plan(const PlanStatus& now) {
  // Points into now.plans, so the result lasts only while that vector lives unchanged.
  const PlanOffer* next = nullptr;
  // With 5 GB now and offers of 50 GB at 900 cents and 20 GB at 400, the first is taken, then
  // replaced by the second. At equal prices the earlier offer stays.
  for (const PlanOffer& offer : now.plans)
    if (offer.quota_bytes > now.quota_bytes && (!next || offer.price_cents < next->price_cents)) next = &offer;
  return next;
}

}  // namespace model
