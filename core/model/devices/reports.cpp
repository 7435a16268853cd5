/*
 * Picks the books of a plan that can be sent and sums up pulled books and captured highlights in a
 * line of text.
 */
#include "core/model/devices/reports.h"

#include "core/base/words.h"

namespace model {

std::vector<core::Id> sendable(const DeviceSendPlan& plan) {
  std::vector<core::Id> books;
  // A blocked plan gives an empty list, even if its items have no problem.
  for (const DeviceSendPlanItem& item : plan.items)
    if (!plan.blocked && !item.problem) books.push_back(item.book_id);
  return books;
}

std::string summary(const DevicePullReport& report, std::string_view device_name) {
  const std::string name(device_name);
  std::string text;
  // Puts ". " between sentences and nothing after the last.
  const auto say = [&](const std::string& sentence) { text += (text.empty() ? "" : ". ") + sentence; };
  if (!report.added.empty())
    say("Added " + core::counted(report.added.size(), "book") + " from " + name + " to your library");
  if (!report.failed.empty()) say(core::counted(report.failed.size(), "book") + " couldn't be added");
  // A stop reason loses its closing full stops to match the other sentences; one of dots alone
  // becomes empty, as npos plus one is 0. Books missing from the library are mentioned only if
  // nothing else was said.
  if (report.end == DevicePullReport::End::disconnected)
    say(name + " was disconnected. Connect it again to add the rest");
  else if (report.end == DevicePullReport::End::stopped)
    say("Stopped: " + report.stop_reason.substr(0, report.stop_reason.find_last_not_of('.') + 1));
  else if (text.empty() && report.not_in_library > 0)
    say(core::counted(report.not_in_library, "book") + " on " + name +
        (report.not_in_library == 1 ? " isn't" : " aren't") + " in your library");
  return text;
}

std::string summary(const HighlightCaptureReport& report) {
  using std::to_string;
  // Entries that can't be read replace the counts altogether.
  if (report.unreadable)
    return "Quarrendel can't read this reader's file of clippings. It has " +
           core::counted(report.unreadable, "entry", "entries") + " in a form that isn't known yet";
  std::string text = to_string(report.added) + " new, " + to_string(report.updated) + " updated, " +
                     to_string(report.unchanged) + " unchanged";
  if (report.unmatched) text += " · " + to_string(report.unmatched) + " not matched to a book";
  if (report.hidden) text += " · " + to_string(report.hidden) + " removed on the reader (kept here)";
  return text;
}

}  // namespace model
