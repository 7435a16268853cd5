/*
 * Makes the gallery's library of 500 books, the same on every run. The first 24 come from a table
 * of classics; the rest are put together from four short word lists, with the book's index
 * choosing each word. The list is built on the first call of books() and shared from then on, so
 * references into it stay valid and an index always means the same book.
 */
#include "app/gallery/books.h"

#include <iterator>

namespace gallery {

// The order counts: BookModel takes the entry at index 1, and the texts of the book page are
// written for it. A year before the common era is negative.
static const struct {
  const char *title, *author;
  int year;
} classics[] = {{"Middlemarch", "George Eliot", 1871},
                {"The Tenant of Wildfell Hall", "Anne Brontë", 1848},
                {"Moby-Dick", "Herman Melville", 1851},
                {"Bleak House", "Charles Dickens", 1853},
                {"The Moonstone", "Wilkie Collins", 1868},
                {"Persuasion", "Jane Austen", 1817},
                {"The Age of Innocence", "Edith Wharton", 1920},
                {"Walden", "Henry David Thoreau", 1854},
                {"Kim", "Rudyard Kipling", 1901},
                {"Frankenstein", "Mary Shelley", 1818},
                {"The Odyssey", "Homer", -700},
                {"Little Women", "Louisa May Alcott", 1868},
                {"Twenty Thousand Leagues Under the Seas", "Jules Verne", 1870},
                {"Villette", "Charlotte Brontë", 1853},
                {"The Time Machine", "H. G. Wells", 1895},
                {"Anna Karenina", "Leo Tolstoy", 1877},
                {"Les Misérables", "Victor Hugo", 1862},
                {"The Awakening", "Kate Chopin", 1899},
                {"Emma", "Jane Austen", 1815},
                {"The Strange Case of Dr Jekyll and Mr Hyde", "Robert Louis Stevenson", 1886},
                {"Far from the Madding Crowd", "Thomas Hardy", 1874},
                {"North and South", "Elizabeth Gaskell", 1854},
                {"The Brothers Karamazov", "Fyodor Dostoevsky", 1880},
                {"Dracula", "Bram Stoker", 1897}};
static const char* const firsts[] = {"The Salt",  "Winter",     "A Quiet",  "The Last",    "Paper", "The Glass",
                                     "Northern",  "The Hidden", "Distant",  "The Orchard", "Blue",  "The Clockmaker's",
                                     "Forgotten", "Silver",     "The Long", "Borrowed",    "Wild"};
static const char* const seconds[] = {"Road",  "Light",   "Harbour", "Letters", "Garden", "Atlas", "Hours",
                                      "House", "Weather", "Tide",    "Kitchen", "Birds",  "Bridge"};
static const char* const names[] = {"Ann",   "Bo",   "Cora", "Daniel", "Edith", "Farid",
                                    "Grace", "Hugo", "Ines", "Jonas",  "Kavita"};
static const char* const families[] = {"Lee", "Berg", "Finch", "Okafor", "Marlowe", "Nielsen", "Castellano"};

// A local static is initialised once, even if several threads make the first call together.
const std::vector<Book>& books() {
  static const std::vector<Book> all = [] {
    std::vector<Book> made;
    for (size_t i = 0; i < 500; ++i) {
      Book book{.id = "book-" + std::to_string(i)};
      if (i < std::size(classics)) {
        book.title = classics[i].title, book.author = classics[i].author, book.year = classics[i].year;
      } else {
        // Dividing the index first makes the second word change more slowly than the first. Index
        // 24 gives firsts[7] and seconds[8], "The Hidden Weather", by names[2] and families[4],
        // "Cora Marlowe", in 1974. There are only 17 × 13 = 221 such titles for 476 books, so
        // titles repeat and only the id tells books apart.
        book.title = std::string(firsts[i % std::size(firsts)]) + ' ' + seconds[i / 3 % std::size(seconds)];
        book.author = std::string(names[i % std::size(names)]) + ' ' + families[i / 5 % std::size(families)];
        book.year = int(1950 + i % 75);
      }
      // Locks indices 6, 43, 80 and so on up to 487, 14 books in all.
      book.locked = i % 37 == 6;
      made.push_back(std::move(book));
    }
    return made;
  }();
  return all;
}

}  // namespace gallery
