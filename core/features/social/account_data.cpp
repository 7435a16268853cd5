/*
 * Fetches the export as one string and, as a separate step, writes such a string to a path. A
 * failed write is sorted by its errno into advice for the reader.
 */
#include "core/features/social/account_data.h"

#include <cerrno>

#include "core/api_client/account.h"
#include "core/base/files.h"

namespace features {

std::string export_social_data(const Asking& service) { return service.send(api_client::social_export()).body; }

void save_social_data(const std::filesystem::path& path, std::string_view bytes) {
  using enum core::ErrorCategory;
  try {
    core::write_file(path, bytes);
  } catch (const core::FileError& error) {
    // A used-up quota (EDQUOT) and a file over the size limit (EFBIG) are met like a full disk:
    // with room elsewhere.
    if (error.code == ENOSPC || error.code == EDQUOT || error.code == EFBIG)
      throw core::Failure(quota_exceeded,
                          "There isn't enough space to save the export. Free up some space or choose another disk.");
    if (error.code == EACCES || error.code == EPERM || error.code == EROFS)
      throw core::Failure(forbidden, "You can't save to that location. Choose another folder.");
    throw core::Failure(internal, "Couldn't save the export (" + error.error().message + "). Try another location.");
  }
}

}  // namespace features
