#include "local/sample/highlights.h"

#include "core/base/files.h"

namespace local::sample {

static constexpr char passages[] = R"(title,authors,chapter,place,colour,tags,favourite,time,text,note
Pride and Prejudice,Jane Austen,Chapter 1,Page 1,yellow,openings,yes,2025-03-02T20:10:00Z,"It is a truth universally acknowledged, that a single man in possession of a good fortune, must be in want of a wife.",The whole book in one sentence.
Pride and Prejudice,Jane Austen,Chapter 1,Page 3,green,wit,,2025-03-02T20:16:00Z,"You mistake me, my dear. I have a high respect for your nerves. They are my old friends.",
Pride and Prejudice,Jane Austen,Chapter 5,Page 18,pink,,,2025-03-03T21:02:00Z,"I could easily forgive his pride, if he had not mortified mine.",
Pride and Prejudice,Jane Austen,Chapter 5,Page 19,blue,,,2025-03-03T21:05:00Z,"Pride relates more to our opinion of ourselves, vanity to what we would have others think of us.",Mary is right for once.
Pride and Prejudice,Jane Austen,Chapter 11,Page 52,yellow,reading; wit,yes,2025-03-06T19:40:00Z,I declare after all there is no enjoyment like reading! How much sooner one tires of any thing than of a book!,Said by somebody who is not reading.
Pride and Prejudice,Jane Austen,Chapter 36,Page 196,orange,,,2025-03-14T22:31:00Z,"Till this moment, I never knew myself.",
Pride and Prejudice,Jane Austen,Chapter 57,Page 341,green,wit,,2025-03-21T18:12:00Z,"For what do we live, but to make sport for our neighbours, and laugh at them in our turn?",
Pride and Prejudice,Jane Austen,Chapter 58,Page 346,yellow,,,2025-03-21T18:44:00Z,Think only of the past as its remembrance gives you pleasure.,
A Study in Scarlet,Arthur Conan Doyle,Mr. Sherlock Holmes,Page 7,yellow,openings,,2025-09-08T07:50:00Z,"You have been in Afghanistan, I perceive.",
A Study in Scarlet,Arthur Conan Doyle,The Science of Deduction,Page 15,blue,method,yes,2025-09-08T08:20:00Z,"I consider that a man's brain originally is like a little empty attic, and you have to stock it with such furniture as you choose.",And I keep everything.
A Study in Scarlet,Arthur Conan Doyle,The Lauriston Garden Mystery,Page 27,blue,method,,2025-09-09T07:45:00Z,It is a capital mistake to theorize before you have all the evidence. It biases the judgment.,
A Study in Scarlet,Arthur Conan Doyle,What John Rance Had to Tell,Page 40,pink,,,2025-09-10T07:55:00Z,"There's the scarlet thread of murder running through the colourless skein of life, and our duty is to unravel it.",
A Study in Scarlet,Arthur Conan Doyle,Our Advertisement Brings a Visitor,Page 43,yellow,,,2025-09-11T08:01:00Z,Where there is no imagination there is no horror.,
A Study in Scarlet,Arthur Conan Doyle,Light in the Darkness,Page 64,green,method,,2025-09-12T08:04:00Z,It is a mistake to confound strangeness with mystery.,
The Sign of the Four,Arthur Conan Doyle,The Science of Deduction,Page 2,orange,,,2025-11-01T16:00:00Z,"My mind rebels at stagnation. Give me problems, give me work.",
The Sign of the Four,Arthur Conan Doyle,The Science of Deduction,Page 8,blue,method,,2025-11-01T16:20:00Z,"I never guess. It is a shocking habit, destructive to the logical faculty.",
The Sign of the Four,Arthur Conan Doyle,The Statement of the Case,Page 17,yellow,,,2025-11-02T15:10:00Z,I never make exceptions. An exception disproves the rule.,
The Sign of the Four,Arthur Conan Doyle,Sherlock Holmes Gives a Demonstration,Page 46,blue,method,yes,2025-11-04T21:30:00Z,"When you have eliminated the impossible, whatever remains, however improbable, must be the truth.",Only if the list was complete.
The Sign of the Four,Arthur Conan Doyle,The Baker Street Irregulars,Page 73,green,wit,,2025-11-06T21:12:00Z,"I never remember feeling tired by work, though idleness exhausts me completely.",
The Sign of the Four,Arthur Conan Doyle,The End of the Islander,Page 90,yellow,,,2025-11-08T20:02:00Z,,
The Time Machine,H. G. Wells,Introduction,Page 2,blue,time,,2026-01-17T10:05:00Z,There is no difference between Time and any of the three dimensions of Space except that our consciousness moves along it.,Written in 1895.
The Time Machine,H. G. Wells,Time Travelling,Page 20,yellow,time,,2026-01-17T11:15:00Z,"As I put on pace, night followed day like the flapping of a black wing.",
The Time Machine,H. G. Wells,The Sunset of Mankind,Page 35,orange,,,2026-01-18T09:40:00Z,Strength is the outcome of need; security sets a premium on feebleness.,
The Time Machine,H. G. Wells,The Trap of the White Sphinx,Page 88,green,,yes,2026-01-20T20:25:00Z,There is no intelligence where there is no change and no need of change.,
The Time Machine,H. G. Wells,Epilogue,Page 104,pink,,,2026-01-21T22:00:00Z,"Even when mind and strength had gone, gratitude and a mutual tenderness still lived on in the heart of man.",The two white flowers.
Notes from the Allotment,Ida Marsh,A Word Before,Page 1,yellow,reading,,2026-04-05T12:00:00Z,"A library is not the books that one has read. It is the ones that wait, and the order in which they wait.",
Notes from the Allotment,Ida Marsh,Something to Mark,Page 2,green,reading,,2026-04-05T12:10:00Z,"Some sentences ask to be underlined, and some are only noticed on the second reading.",
Notes from the Allotment,Ida Marsh,Something to Mark,Page 2,pink,,,2026-04-05T12:12:00Z,The margin is the one part of a book that its author leaves to somebody else.,"So here I am.
On a second line, too."
Notes from the Allotment,Ida Marsh,Something to Mark,Page 2,,,,2026-04-05T12:14:00Z,,Sow the broad beans before the last chapter.
Notes from the Allotment,Ida Marsh,The Last Page,Page 3,orange,,,2026-04-05T12:20:00Z,Every book ends a little before the reader does.,
Notes from the Allotment,Ida Marsh,The Last Page,Page 3,,,,2026-04-05T12:25:00Z,,"Lend it to Bo, who says ""soon"" and means it."
Walden,Henry David Thoreau,Reading,Page 107,yellow,reading,,2026-05-30T06:30:00Z,How many a man has dated a new era in his life from the reading of a book!,
)";

std::filesystem::path write_highlights(const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder);
  const std::filesystem::path file = folder / "Highlights.csv";
  if (!exists(file)) core::write_file(file, passages);
  return file;
}

}  // namespace local::sample
