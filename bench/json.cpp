// Reading and writing records beside only checking the syntax of the same text.
#include "bench/bench.h"
#include "core/json/reader.h"
#include "core/json/record.h"
#include "core/model/library/book.h"
#include "core/model/library/genres.h"
#include "core/model/timeline/feed.h"

namespace {

// Times json::decode and json::encode beside a bare json::Reader that walks over the same text, so
// the ratio shows what building or writing the records costs on top of the syntax. A page of about
// 6 MB covers long input, and 50,000 copies of one small document cover the cost of starting anew
// for each text. A third part sets genre_of beside fold on the same subjects. Failures are printed
// and the run goes on, so a sample that no longer parses shows up as messages among the results.
void skip(const std::string& text) {
  json::Reader reader(text);
  if (!reader.skip()) std::puts(reader.error().message.c_str());
}

// The value is returned whether or not decode succeeded; a failure shows only as the printed
// message.
template <class T>
T read(const std::string& text) {
  json::Error error;
  T value;
  if (!json::decode(text, value, error)) std::puts(error.message.c_str());
  return value;
}

void feed() {
  constexpr std::size_t size = 6'000'000;
  const std::string start =
      R"({"id":"0190a5c2-7b1e-7c3d-8f00-1a2b3c4d5e6f","actor":{"handle":"ana","display_name":"Ana"},)"
      R"("work":{"id":"0190a5c2-7b1e-7c3d-8f00-1a2b3c4d5e70","title":"The Waves"},)"
      R"("created_at":"2026-03-01T10:00:00Z",)";
  const std::string end = R"("engagement":{"likes":3,"comments":1,"reshares":0,"liked_by_me":true},"page_count":228,)"
                          R"("mine":{"shelf":"reading","progress_percent":40},"saved":false})";
  // Each kind is spliced between `start` and `end`, which is why each one ends in a comma.
  const std::string kinds[] = {
      R"("type":"rated","half_stars":9,"finished_on":"2026-02-27",)",
      R"("type":"reviewed","review_id":"0190a5c2-7b1e-7c3d-8f00-1a2b3c4d5e71","spoiler":false,)"
      R"("excerpt":"Six voices that speak in turn, from childhood to old age, and between them the sea.","half_stars":8,)",
      R"("type":"shelved","shelf":"reading","progress_percent":12,)"};
  std::string page = "{\"items\":[";
  // The size is tested before an item is added, so the page passes 6,000,000 bytes by less than
  // one item. Items 0, 1, 2 and 3 are rated, reviewed, shelved and rated again; the first gets no
  // comma before it.
  for (std::size_t i = 0; page.size() < size; ++i) page += (i ? "," : "") + start + kinds[i % std::size(kinds)] + end;
  page += "],\"next_cursor\":\"n\"}";

  const auto syntax = [&] { skip(page); };
  bench::report("read 6 MB of feed items", [&] { bench::keep(read<model::Page<model::FeedItem>>(page)); }, syntax, 10);
}

void books() {
  const std::string book =
      R"({"title":"The Waves","authors":[{"name":"Virginia Woolf","sort":"Woolf, Virginia"}],"language":"en",)"
      R"("publisher":"Hogarth Press","published":"1931-10-08","description":"Six friends, from childhood to old age.",)"
      R"("identifiers":[{"scheme":"isbn","value":"9780156949606"}],"series":null,"tags":["sea"],)"
      R"("subjects":["Fiction","Modernism"]})";
  const std::vector<std::string> texts(50'000, book);
  const auto syntax = [&] {
    for (const std::string& text : texts) skip(text);
  };
  // Lives outside both measurements, because the second one encodes what the first has decoded.
  std::vector<model::BookMetadata> books(texts.size());
  bench::report(
      "read 50,000 book documents",
      [&] {
        for (std::size_t i = 0; i < texts.size(); ++i) books[i] = read<model::BookMetadata>(texts[i]);
      },
      syntax, 10);
  // Writing has no syntax check of its own, so it is set beside the same walk over the input texts
  // as reading.
  bench::report(
      "write them",
      [&] {
        for (const model::BookMetadata& book : books) bench::keep(json::encode(book));
      },
      syntax, 10);
}

void genres() {
  using namespace model::genres;
  const std::string subjects[] = {"Fiction / Fantasy / Epic",
                                  "Detective and mystery stories, English",
                                  "Science Fiction (Classic) [Paperback]",
                                  "Fiction - Romance",
                                  "Historical fiction",
                                  "Ciencia Ficción",
                                  "Sea in literature",
                                  "Juvenile Nonfiction"};
  constexpr int books = 50'000;
  // Eight subjects for each of 50,000 books make 400,000 calls in a run, here and in the measured
  // part.
  const auto folding = [&] {
    for (int book = 0; book < books; ++book) {
      for (const std::string& subject : subjects) bench::keep(fold(subject));
    }
  };
  bench::report(
      "genres of 50,000 books",
      [&] {
        for (int book = 0; book < books; ++book) {
          for (const std::string& subject : subjects) bench::keep(genre_of(subject));
        }
      },
      folding, 6);
}

}  // namespace

int main() {
  feed();
  books();
  genres();
}
