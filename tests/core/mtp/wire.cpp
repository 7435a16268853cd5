// Bytes as the standard has them, written by hand: the device of the other tests shares our codec.
#include <gtest/gtest.h>

#include "core/mtp/initiator.h"
#include "tests/core/mtp/device.h"

namespace {

using namespace mtp_test;

std::string bytes(std::string_view hex) {
  std::string out;
  for (std::size_t at = 0; (at = hex.find_first_not_of(' ', at)) != hex.npos; at += 2)
    out += static_cast<char>(std::stoi(std::string(hex.substr(at, 2)), nullptr, 16));
  return out;
}

TEST(MtpWire, WhatWeWrite) {
  EXPECT_EQ(encode_params(ContainerType::command, open_session, 7, {1}), bytes("10000000 0100 0210 07000000 01000000"));
  EXPECT_EQ(encode_string("€𝄞"), bytes("04 AC20 34D8 1EDD 0000"));
  const std::string folder = bytes("01000100 0130 0000 00000000") + std::string(26, '\0') +
                             bytes("FFFFFFFF 0100 00000000 00000000 02 4100 0000 00 00 00");
  const ObjectInfo info{0x10001, format::folder, 0, root, "A"};
  EXPECT_EQ(info.encode(), folder);
  EXPECT_EQ(ObjectInfo::parse(folder), info);
  EXPECT_EQ(ObjectInfo::parse(folder.substr(0, 52)).filename, "");
  EXPECT_THROW(ObjectInfo::parse(folder.substr(0, 51)), MtpError);
}

TEST(MtpWire, BadContainersAreNamed) {
  const std::pair<std::string, std::string> cases[] = {
      {"0C000000 0300 0120 010000", "short container: 11 bytes"},
      {"0C000000 0500 0120 01000000", "container type 0x0005 is invalid"},
      {"0B000000 0300 0120 01000000", "container length 11 is smaller than the header"},
      {"FFFFFFFF 0300 0120 01000000", "short container: 12 bytes"},
      {"0E000000 0300 0120 01000000 0000", "parameter bytes not a multiple of 4"},
      {"1C000000 0400 0240 01000000" + std::string(32, '0'), "4 parameters (max 5)"}};
  for (const auto& one : cases)
    EXPECT_EQ(failure_of([&] { decode_params(bytes(one.first)); }), "MTP protocol error: " + one.second);
}

TEST(MtpWire, CountsAreCutToWhatIsThere) {
  EXPECT_EQ(Cursor(bytes("05 4100 00D8 4200")).string(), "A\uFFFDB");
  EXPECT_EQ(decode_u32_array(bytes("FFFFFFFF 01000000 02000000 03")), (Params{1, 2}));
  const std::string list = "03000000 09000000 01DC 0440 01000000 0700  09000000 04DC 0100 FF  09000000 04DC 0200 FF";
  const auto elements = parse_prop_list(bytes(list));
  ASSERT_TRUE(elements);
  EXPECT_EQ(elements->at(1).value.index(), 0u);
  EXPECT_EQ(std::get<std::uint64_t>(elements->at(2).value), 255u);
  EXPECT_FALSE(parse_prop_list(bytes(list + "00")));
  EXPECT_FALSE(parse_prop_list(bytes("FF" + list.substr(2))));
}

struct Script final : usb::Link {
  std::deque<std::string> answers;
  std::vector<std::string> requests;

  void write(std::string_view, usb::Timeout) override {}
  std::size_t read(EndpointKind, std::span<char> buffer, usb::Timeout limit) override {
    if (answers.empty()) throw UsbError::timeout(limit);
    const std::size_t count = answers[0].copy(buffer.data(), buffer.size());
    answers.pop_front();
    return count;
  }
  std::size_t control(const usb::ControlRequest& request, std::span<char> data, usb::Timeout) override {
    if (request.type == 0xA1) return bytes("0400 0120").copy(data.data(), data.size());
    requests.push_back(static_cast<char>(request.request) + std::string(data.begin(), data.end()));
    return data.size();
  }
  void clear_halt(EndpointKind) override {}
  std::size_t packet_size(EndpointKind) const override { return 64; }
  std::uint8_t interface_number() const override { return 0; }
};

TEST(MtpWire, DataIsReadHoweverADeviceCutsIt) {
  const auto header = [](std::string length) { return bytes(length + "0200 0910 01000000"); };
  const std::string ok = bytes("0C000000 0300 0120 01000000"), full(52, 'x');
  const std::string cancel = bytes("64 0140 01000000"), reset = bytes("66");
  const struct {
    std::deque<std::string> transfers;
    std::string result;
    std::vector<std::string> requests;
  } cases[] = {
      {{header("0F000000"), "abc", ok}, "abc"},
      {{header("0F000000") + "abc" + ok}, "abc"},
      {{header("0F000000") + "abc?", ok.substr(0, 5), ok.substr(5)}, "abc"},
      {{header("40000000") + full, "", ok}, full},
      {{header("40000000") + full, ok}, full},
      {{header("FFFFFFFF") + full, ok}, full},
      {{header("FFFFFFFF") + full + "abc", ok}, full + "abc"},
      {{bytes("0C000000 0300 0920 01000000")}, "MTP response 0x2009 to operation 0x1009"},
      {{header("20000000") + "abc", ok}, "incomplete transfer: 3 of 20 bytes", {cancel}},
      {{header("0F000000") + "abc"}, "timed out after 20s", {cancel}},
      {{bytes("0C000000 0200 0910 05000000")}, "MTP protocol error: data header 0x1009/5 for 0x1009/1", {reset}},
      {{bytes("0C000000 0300 0120 05000000")}, "MTP protocol error: response txid 5 for 1 (op 0x1009)", {reset}},
  };
  for (const auto& one : cases) {
    const HurriedClock clock;
    auto link = std::make_unique<Script>();
    Script& script = *link;
    script.answers = one.transfers;
    Initiator initiator(std::move(link), clock);
    std::string data;
    const std::string failure =
        failure_of([&] { initiator.transaction(get_object, {1}, [&](std::string_view chunk) { data += chunk; }, {}); });
    EXPECT_EQ(failure.empty() ? data : failure, one.result);
    EXPECT_EQ(script.requests, one.requests) << one.result;
  }
}

TEST(MtpWire, MicrosoftsDescriptorsNameTheFirstFunctionThatHasAnId) {
  const auto read = [](const std::string& text, const std::string& functions) {
    return usb::read_ms_os_descriptor([&](const usb::ControlRequest& request, std::span<char> answer) {
      if (request.request != 6 && request.request != 0xFE) throw UsbError::stall(EndpointKind::bulk_in);
      return (request.request == 6 ? text : functions).copy(answer.data(), answer.size());
    });
  };
  const std::string text = "1203 4D00 5300 4600 5400 3100 3000 3000";
  const std::string empty = bytes("28000000 0001 0400 02") + std::string(31, '\0');
  const std::string both = empty + bytes("0001 4D5450") + std::string(19, '\0');
  EXPECT_EQ(read(bytes(text + "FE00"), both), (usb::MsOsCompat{"MTP", 0xFE}));
  EXPECT_FALSE(read(bytes(text + "FE00"), empty));
  EXPECT_FALSE(read(bytes(text + "0100"), both));
  EXPECT_FALSE(read(bytes(text), both));
}

}  // namespace
