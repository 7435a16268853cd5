/*
 * Links values to the evaluations that read them, and finds what stands behind State and
 * Environment members. Between Reader::begin and end, Source::read puts a link into the lists of
 * both sides; Source::changed walks its list and tells the readers. Lookups start at the running
 * element and go up through its parents, so code that uses a State needs a Tree::Scope around it.
 */
#include "view/state.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

#include "view/tree.h"

namespace view {

const Environment<bool> wideLayout{true};
const Environment<bool> reducedMotion{false};
const Environment<double> textScale{1};
const Environment<bool> enabled{true};
const Environment<std::function<void()>> dismiss{[] {}};

namespace detail {

// One for each value that a reader has read: a member of two lists, so that both can be forgotten in linear time.
struct ReadLink {
  const Source* source;
  Reader* reader;
  ReadLink* next_of_reader;
  ReadLink *before, *after;  // among the source's readers
};

static Reader* reading = nullptr;
static unsigned long long evaluations = 0;

Source::~Source() {
  for (ReadLink* link = first_; link; link = link->after) link->source = nullptr;
}

// Mostly a reader reads the same again: then its links stay.
void Source::read() const {
  if (!reading || noted_in_ == reading->evaluation_) return;
  noted_in_ = reading->evaluation_;
  ReadLink*& next = *reading->next_;
  if (!next || next->source != this) {
    // A reader that read X, Y, Z and now reads X, W keeps the first link, drops the other two here
    // and appends W. Had it read only X, end() would drop the rest.
    reading->forget(next);
    next = new ReadLink{this, reading, nullptr, nullptr, first_};
    if (first_) first_->before = next;
    first_ = next;
  }
  reading->next_ = &next->next_of_reader;
}

void Source::changed() {
  for (ReadLink* link = first_; link; link = link->after) {
    if (link->reader->told_) continue;
    // Set before the call and cleared by begin(), so ten writes before the next evaluation tell a
    // reader once.
    link->reader->told_ = true;
    link->reader->changed();
  }
}

void Reader::begin() {
  told_ = false;
  evaluation_ = ++evaluations;
  next_ = &first_;
  outer_ = reading;
  reading = this;
}

void Reader::end() {
  forget(*next_);
  reading = outer_;
}

void Reader::forget(ReadLink*& from) {
  while (ReadLink* link = from) {
    from = link->next_of_reader;
    if (link->source) {
      (link->before ? link->before->after : link->source->first_) = link->after;
      if (link->after) link->after->before = link->before;
    }
    delete link;
  }
}

static const Element* running = nullptr;  // whose body or handler runs

std::shared_ptr<void> state(const void* member, std::shared_ptr<void> (*make)(const void*)) {
  for (const Element* e = running; e; e = e->parent) {
    ptrdiff_t offset;
    if (!e->holds(member, offset)) continue;
    // Kept by the member's offset in the view struct, so the value stays when a new description
    // brings a new struct. The initial value counts on first use only.
    auto& slot = const_cast<Element*>(e)->states_[offset];
    if (!slot) slot = make(member);
    return slot;
  }
  throw std::logic_error("State is used outside of its view: a closure that runs later captures bind(), not this");
}

const void* environment(const void* key) {
  if (running && reading) {
    auto& read = const_cast<Element*>(running)->environment_read_;
    if (std::find(read.begin(), read.end(), key) == read.end()) read.push_back(key);
  }
  for (const Element* e = running; e; e = e->parent) {
    const void* found = nullptr;
    e->node->each<EnvironmentAttribute>([&](const EnvironmentAttribute& a) {
      if (!found && a.key == key) found = a.value.get();
    });
    if (found) return found;
    // The tree's own values are asked at its topmost element, before the walk goes on into the
    // tree of the host.
    if (!e->parent || &e->parent->tree != &e->tree)
      if (auto at = e->tree.environment_.find(key); at != e->tree.environment_.end()) return at->second.get();
  }
  return nullptr;
}

}  // namespace detail

Tree::Scope::Scope(const Element& element) : outer(std::exchange(detail::running, &element)) {}
Tree::Scope::~Scope() { detail::running = outer; }

Element* Tree::running() { return const_cast<Element*>(detail::running); }

}  // namespace view
