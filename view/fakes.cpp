/*
 * Answers requests for the desktop and for pictures within the call itself, from fields that a
 * test has filled before. Questions, addresses and announcements are noted in `asked` in the order
 * they come, while copied things go to fields of their own. Listeners wait in a list until send()
 * calls them.
 */
#include <algorithm>

#include "view/decoder.h"
#include "view/desktop.h"

namespace view {

const Environment<Desktop*> desktop{nullptr};

void FakeDesktop::send(Event event) {
  // Walks a copy, as a listener may add or remove others meanwhile. One removed during the walk is
  // still called this time.
  const auto now = listeners;
  for (const auto& listener : now)
    if (listener) listener(event);
}
void FakeDesktop::openFiles(const FileQuestion& q, std::function<void(std::vector<std::string>)> answer) {
  asked.push_back("open files: " + q.title);
  answer(files);
}
void FakeDesktop::saveFile(const FileQuestion& q, std::function<void(std::string)> answer) {
  asked.push_back("save file: " + q.name);
  answer(files.empty() ? "" : files.front());
}
void FakeDesktop::copy(const std::string& text) { copied = text; }
void FakeDesktop::copy(const Picture& picture) { copied_picture = picture; }
void FakeDesktop::openAddress(const std::string& address) { asked.push_back("open " + address); }
void FakeDesktop::openFile(const std::string& path) { asked.push_back("open " + path); }
void FakeDesktop::showInFolder(const std::string& path) { asked.push_back("show " + path); }
Action FakeDesktop::onEvent(std::function<void(Event)> f) {
  listeners.push_back(std::move(f));
  // Empties the slot but keeps it, since erasing would shift the indices that other listeners
  // hold. The desktop must outlive this function.
  return [this, i = listeners.size() - 1] { listeners[i] = nullptr; };
}
std::int64_t FakeDesktop::wallClock() { return now; }
void FakeDesktop::announce(const std::string& text) { asked.push_back("announce " + text); }
bool FakeDesktop::screenReader() { return reads; }
std::string FakeDesktop::draw(const View&, Size, double) { return "picture"; }

static std::function<void()> answer(const FakeDecoder& decoder, const std::string& what, const Decoder::Answer& f) {
  const bool broken = std::find(decoder.broken.begin(), decoder.broken.end(), what) != decoder.broken.end();
  // Lends its address to every picture, which is thus not null but has no pixels to read.
  static const auto nothing = std::make_shared<char>();
  f(broken ? Decoded{} : Decoded{Picture(nothing, reinterpret_cast<const Bitmap*>(nothing.get())), {2, 3}, 0x808080});
  // The answer has been given already, so there is nothing to call off.
  return [] {};
}
std::function<void()> FakeDecoder::file(const std::string& path, Size, double, Answer f) {
  asked.push_back(path);
  return answer(*this, path, f);
}
std::function<void()> FakeDecoder::bytes(std::string data, Size, Answer f) {
  asked.push_back(std::to_string(data.size()) + " bytes");
  // `broken` is compared with the data itself, though `asked` notes only its size.
  return answer(*this, data, f);
}

}  // namespace view
