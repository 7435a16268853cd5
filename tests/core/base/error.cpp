/*
 * Checks that errors of the system are reported in English even while the C library speaks another
 * language. A made-up locale translates a single message, and the test compares what readable()
 * gives for exceptions thrown under it.
 */
#include "core/base/error.h"

#include <gtest/gtest.h>
#include <libintl.h>

#include <cerrno>
#include <clocale>
#include <cstring>

#include "core/base/files.h"
#include "tests/support/folder.h"

using namespace core;
namespace fs = std::filesystem;

namespace {

// A desktop whose language has one word for one error of the system.
class OtherLanguage {
 public:
  OtherLanguage() {
    const fs::path texts = folder_ / "xx/LC_MESSAGES";
    fs::create_directory(folder_ / "xx");
    fs::copy("/usr/lib/locale/C.utf8/LC_MESSAGES", texts);
    const std::string english = "No such file or directory", other = "Nenio";
    const auto at = static_cast<std::uint32_t>(english.size()), size = static_cast<std::uint32_t>(other.size());
    // A message catalogue with one entry: the 44 bytes of this head, then the English text and its
    // translation, each closed by a NUL. The pairs (at, 44) and (size, 44 + at + 1) are the length
    // and offset of the two texts: 25 letters and a NUL put the second at 70.
    const std::uint32_t head[] = {0x950412de, 0, 1, 28, 36, 0, 0, at, 44, size, 44 + at + 1};
    write_file(texts / "libc.mo",
               std::string(reinterpret_cast<const char*>(head), sizeof head) + english + '\0' + other + '\0');
    ::setenv("LOCPATH", folder_.path.c_str(), 1);
    ::bindtextdomain("libc", folder_.path.c_str());
    std::setlocale(LC_MESSAGES, "xx");
  }
  OtherLanguage(const OtherLanguage&) = delete;
  ~OtherLanguage() {
    std::setlocale(LC_MESSAGES, "C");
    ::unsetenv("LOCPATH");
  }

 private:
  support::Folder folder_;
};

template <class F>
std::string error_of(const F& work) {
  try {
    work();
  } catch (...) { return readable(to_error(std::current_exception())); }
  return {};
}

}  // namespace

TEST(Errors, OfTheSystemAreInEnglishAsAllElseIs) {
  const OtherLanguage desktop;
  // Proves that the locale took hold; without it the checks below would pass for nothing.
  ASSERT_STREQ(std::strerror(ENOENT), "Nenio");
  EXPECT_EQ(error_of([] { read_file("/none", 1); }), "No such file or directory");
  EXPECT_EQ(error_of([] { fs::rename("/none", "/other"); }),
            "filesystem error: cannot rename: No such file or directory [/none] [/other]");
}
