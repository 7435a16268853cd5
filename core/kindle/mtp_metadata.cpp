/*
 * Finds out title, authors, protection and thumbnail key of a book on the device while reading as
 * little of it as possible. infer_metadata starts from the file name and lets better sources
 * overwrite that: the head of a MOBI-like file, or for KFX the metadata in the sidecar folder and
 * then a small book itself. A source that fails leaves the earlier result standing.
 */
#include "core/kindle/mtp_metadata.h"

#include <algorithm>
#include <array>

#include "core/base/text.h"
#include "core/devices/volume/naming.h"
#include "core/formats/error.h"
#include "core/formats/kfx.h"
#include "core/kindle/head.h"
#include "core/kindle/model.h"

namespace kindle {
namespace {

// Without a title nothing is taken over, not even the protection or the key, so the record stays
// as the file name gave it.
void use_mobi_head(ListedMeta& to, const std::optional<std::string>& head) {
  if (!head) return;
  formats::mobi::Info info = formats::mobi::read(*head);
  if (info.metadata.title.empty()) return;
  to.metadata = std::move(info.metadata);
  to.source = MetaSource::file;
  to.drm = info.encrypted;
  to.thumb_key = std::move(info.asin);
  to.cdetype = std::move(info.cde_type);
}

void use_kfx(ListedMeta& to, const std::optional<std::string>& bytes, MetaSource source) {
  if (!bytes) return;
  auto [metadata, details] = formats::kfx::read(*bytes);
  // These titles are placeholders; turning them down leaves the source at file_name, which lets
  // the next one be tried.
  if (std::ranges::count(std::array{"", "metadata", "Unknown"}, metadata.title)) return;
  to.metadata = std::move(metadata);
  to.source = source;
  to.drm = details.drm_entities;
  to.thumb_key = details.content_id ? details.content_id : details.asin;
  to.cdetype = std::move(details.cde_content_type);
}

}  // namespace

Inferred infer_metadata(mtp::Client& client, mtp::StorageId storage, const mtp::Found& book, const core::Stop& stop) {
  constexpr std::uint64_t largest_asset = 16 << 20, largest_kfx = 8 << 20;
  const mtp::Entry& file = book.entry;
  Inferred inferred{{.size = file.size, .modified = file.modified, .metadata = meta_from_file_name(file.name)}};
  ListedMeta& meta = inferred.meta;
  const auto try_source = [&](const auto& step) {
    try {
      step();
    } catch (const formats::FormatError&) {
      // The file is what it is.
    } catch (const core::Failure& failure) {
      // A failure may come from the stop itself, which has to end the listing and not count as a
      // bad source.
      core::check(stop);
      // With the session the handles of all books have gone.
      if (mtp::is_disconnected(failure) || !client.is_current(file)) throw;
      // The file may well be readable later, so the result is marked as not worth caching. A
      // format error above leaves the mark alone, as the same bytes would fail again.
      inferred.is_lasting = false;
    }
  };

  const std::string extension = extension_of(file.name), assets = sidecar_folder(book.path) + "/assets/";
  if (std::ranges::count(std::array{"azw", "azw3", "azw4", "mobi", "prc"}, extension)) {
    const auto read = [&](std::uint32_t at, std::uint32_t most) { return client.read_partial(file, at, most, stop); };
    try_source([&] { use_mobi_head(meta, read_mobi_head(file.size, read)); });
  } else if (extension == "kfx") {
    if (file.folded != "metadata.kfx") {
      try_source([&] {
        use_kfx(meta, client.read_path(storage, assets + "metadata.kfx", largest_asset, stop), MetaSource::kfx_assets);
      });
      // The whole book is fetched only when its assets gave nothing and it is no larger than 8
      // MiB.
      if (meta.source == MetaSource::file_name && file.size <= largest_kfx)
        try_source([&] { use_kfx(meta, client.read(file, stop), MetaSource::file); });
    }
    // Has to follow use_kfx, which assigns drm and would wipe out what the voucher tells.
    try_source([&] { meta.drm |= client.find(storage, assets + "voucher", stop).has_value(); });
  }
  if (meta.source == MetaSource::file_name)
    core::log(core::Level::debug, "qvl_kindle::mtp", "no embedded metadata; using the file name", {{"ext", extension}});
  return inferred;
}

model::BookMetadata meta_from_file_name(std::string_view name) {
  const std::string_view stem = devices::without_loose_end(devices::stem_of(name));
  if (const auto tags = parse_amazon_name(stem))
    return {.title = tags->title, .identifiers = {{{model::IdentifierScheme::asin}, tags->asin}}};
  // The last dash divides, so "A - B - C" gives the title "A - B" and the author "C". If either
  // side is empty, the whole stem becomes the title.
  if (const std::size_t dash = stem.rfind(" - "); dash != stem.npos) {
    const std::string title(core::trim(stem.substr(0, dash))), author(core::trim(stem.substr(dash + 3)));
    if (!title.empty() && !author.empty()) return {.title = title, .authors = {{author}}};
  }
  return {.title = std::string(stem)};
}

}  // namespace kindle
