/*
 * Checks what a user is told when a device fails, and how book bytes are handed to a device.
 * System error numbers are turned into a DeviceError, whose text and kind decide the message and
 * whether a new attempt makes sense. The BookSource test covers chunks, rewinding and a declared
 * length that is not the real one.
 */
#include "core/devices/error.h"

#include <gtest/gtest.h>

#include "core/base/digest.h"
#include "core/devices/source.h"
#include "core/model/devices/book.h"
#include "core/model/devices/problem.h"
#include "tests/core/formats/error_of.h"

namespace devices {
namespace {

TEST(DeviceError, SaysWhatHappenedAndWhetherToTryAgain) {
  // Some numbers get a kind of their own, such as ENODEV for a lost device or EDQUOT, which counts
  // as a full disk; ENOENT stays a general io error. Extensions are compared without leading dots
  // or case, so "..TPZ" is Topaz, and of "a.tar.GZ" only the last ending counts.
  const std::tuple<DeviceError, std::string, bool> cases[] = {
      {DeviceError::from_io(ENOENT), "io: No such file or directory (os error 2)", true},
      {DeviceError::from_io(ENODEV), "device disconnected", true},
      {DeviceError::from_io(ETIMEDOUT), "io: timeout", true},
      {DeviceError::from_io(EDQUOT), "not enough free space", false},
      {DeviceError::from_io(EPERM), "access to the device was denied", false},
      {DeviceError::from_io(EROFS), "Its disk takes no changes any more. Eject it and plug it in again.", false},
      {DeviceError::from_io(EFBIG, 7), "file too large for this device's file system (limit 7 bytes)", false},
      {DeviceError::format_rejected(model::format_of_extension("..TPZ")), "format Topaz not accepted by this device",
       false},
      {DeviceError::format_rejected(*model::format_of_file_name("a.tar.GZ")),
       "format Other(\"gz\") not accepted by this device", false},
      {DeviceError::not_allowed({model::DeviceMode::degraded, "a \"b\""}),
       R"(not allowed in mode Degraded { reason: "a \"b\"" })", false}};
  for (const auto& [error, text, is_retryable] : cases) {
    EXPECT_EQ(error.what(), text);
    EXPECT_EQ(model::is_retryable(error.kind), is_retryable) << text;
  }
}

TEST(DeviceError, IsNotToldTwice) {
  using enum DeviceError::Kind;
  // An error of a bare kind says no more than the headline does, so the problem's text must be the
  // headline alone and not both in a row.
  for (const auto kind : {disconnected, no_space, access_denied})
    EXPECT_EQ(problem_text(model::device_problem(kind, DeviceError(kind).what())), headline(kind));
}

TEST(BookSource, GivesAllItsBytesAgainAfterARewindAndRefusesAnotherLength) {
  // The declared length is independent of the bytes really there. At the end copy() returns 0,
  // which is how the source learns that nothing is left. The lambda holds its own copy of the
  // bytes, so the source may outlive the argument.
  const auto over = [](std::string bytes, std::uint64_t declared) {
    return reader_source(declared, [bytes](std::uint64_t offset, std::span<char> buffer, const core::Stop&) {
      return bytes.copy(buffer.data(), buffer.size(), offset);
    });
  };
  // Two and a half chunks, so that the reading ends with a partial one.
  const std::string large = core::random_bytes(BookSource::chunk_size * 5 / 2);
  for (const auto& source : {bytes_source(large), over(large, large.size())}) {
    EXPECT_EQ(source->read({}).size(), BookSource::chunk_size);
    // One chunk is already used up here; without the rewind read_all() would miss it.
    source->rewind();
    EXPECT_TRUE(read_all(*source, {}) == large);
  }
  EXPECT_EQ(error_of<DeviceError>([&] { read_all(*over("1234567", 10), {}); }), "io: short read: 7 of 10 bytes");
  // Too many bytes are refused as well: the reading goes past the declared 5 and finds 7.
  EXPECT_EQ(error_of<DeviceError>([&] { read_all(*over("1234567", 5), {}); }), "io: short read: 7 of 5 bytes");
}

}  // namespace
}  // namespace devices
