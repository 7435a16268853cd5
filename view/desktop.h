#pragma once
// What lies outside of a window. The shell and the gallery have the real one, tests the fake.

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "view/view.h"

namespace view {

struct FileQuestion {
  std::string title;
  std::vector<std::string> endings{};  // "epub"; empty: all files
  bool many = false, folder = false;
  std::string name{};  // saving: the name suggested
};

class Desktop {
 public:
  virtual ~Desktop() = default;
  // Answers are given on the main thread; an empty list or path means "cancelled".
  virtual void openFiles(const FileQuestion&, std::function<void(std::vector<std::string>)>) = 0;
  virtual void saveFile(const FileQuestion&, std::function<void(std::string)>) = 0;

  virtual void copy(const std::string& text) = 0;
  virtual void copy(const Picture&) = 0;

  virtual void openAddress(const std::string&) = 0;    // http, https and mailto only
  virtual void openFile(const std::string& path) = 0;  // with the program that the reader has for it
  virtual void showInFolder(const std::string& path) = 0;

  enum class Event : uint8_t { active, inactive, sleep, wake };
  // Until the returned function is called. `sleep` is told before the machine sleeps.
  virtual Action onEvent(std::function<void(Event)>) = 0;
  // Asked for when `sleep` is told: the machine waits, for some seconds, until the last of these has gone.
  virtual std::shared_ptr<void> stayAwake() = 0;

  virtual std::int64_t wallClock() = 0;           // milliseconds since 1970
  virtual void announce(const std::string&) = 0;  // read aloud by a screen reader
  virtual bool screenReader() = 0;                // is one active?
  // A second click within this time makes a double one.
  virtual std::chrono::milliseconds doubleClickTime() = 0;
  // A picture of a view of fixed size, at so many pixels a point; as a PNG file's bytes.
  virtual std::string draw(const View&, Size, double scale) = 0;
};

// Handed down to all views; null where there is none.
extern const Environment<Desktop*> desktop;

// Records what was asked, answers what the test has put in.
class FakeDesktop : public Desktop {
 public:
  std::vector<std::string> files;  // the next answer to openFiles; saveFile takes the first
  std::string copied;
  Picture copied_picture;
  std::vector<std::string> asked;  // "open https://...", "show /path", ... in order
  std::vector<std::function<void(Event)>> listeners;
  std::shared_ptr<void> awake = std::make_shared<char>();  // use_count() == 1: the machine may sleep
  bool reads = false;
  std::int64_t now = 1'700'000'000'000;

  void send(Event);
  void openFiles(const FileQuestion&, std::function<void(std::vector<std::string>)>) override;
  void saveFile(const FileQuestion&, std::function<void(std::string)>) override;
  void copy(const std::string&) override;
  void copy(const Picture&) override;
  void openAddress(const std::string&) override;
  void openFile(const std::string&) override;
  void showInFolder(const std::string&) override;
  Action onEvent(std::function<void(Event)>) override;
  std::shared_ptr<void> stayAwake() override { return awake; }
  std::int64_t wallClock() override;
  void announce(const std::string&) override;
  bool screenReader() override;
  std::chrono::milliseconds doubleClickTime() override { return std::chrono::milliseconds(400); }
  std::string draw(const View&, Size, double scale) override;
};

}  // namespace view
