// Title and cover of a PDF full of pictures, beside a plain search through its bytes.
#include <random>

#include "bench/bench.h"
#include "core/formats/pdf/metadata.h"
#include "tests/core/formats/pdf_maker.h"

int main() {
  std::mt19937 random;
  std::vector<std::string> objects{"<</Pages 2 0 R>>", "<</Count 250/Kids[3 0 R]>>",
                                   "<</Type/Page/Resources<</XObject<</X 4 0 R>>>>>>"};
  std::string places, texts;
  // `places` pairs each object number, 1000 to 2999, with the offset at which its text starts in
  // `texts`. The offset is read before the text is added, so the first pair is "1000 0".
  for (int i = 0; i < 2'000; ++i) {
    places += std::to_string(1000 + i) + " " + std::to_string(texts.size()) + " ";
    texts += "<</Title(Sea)/Author(Ann)/Next " + std::to_string(i) + " 0 R>>";
  }
  for (int i = 0; i < 250; ++i) {
    // A JPEG's first bytes, then noise up to 200,000 bytes; 250 of these make the 50 MB.
    std::string picture = "\xFF\xD8\xFF";
    while (picture.size() < 200'000) picture += static_cast<char>(random());
    objects.push_back(pdf_stream("/Subtype/Image/Filter/DCTDecode/Width 900/Height 900", picture));
  }
  objects.push_back(packed_objects(2'000, places, texts));
  // Object 1000 is the first of the packed ones, so the title can't be had without unpacking them.
  const std::string file = pdf_file(objects, "/Info 1000 0 R") + "\nstartxref\n0\n%%EOF\n";

  const auto search = [&] { bench::keep(file.find("not there")); };
  bench::report("metadata of a 50 MB PDF", [&] { bench::keep(formats::pdf::read(file)); }, search, 3);
  bench::report("its cover", [&] { bench::keep(formats::pdf::extract_cover(file)); }, search, 3);
}
