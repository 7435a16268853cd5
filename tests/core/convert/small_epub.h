#pragma once
#include <string>
#include <utility>
#include <vector>

#include "tests/core/formats/zip_maker.h"

// A book of the given pages, named "0.xhtml", "1.xhtml" and so on, and of other files.
inline std::string small_epub(const std::vector<std::string>& pages, std::vector<CraftedEntry> files = {},
                              std::string package = {}) {
  std::vector<CraftedEntry> entries = {{"mimetype", "application/epub+zip"},
                                       {"META-INF/container.xml", "<rootfile full-path='p.opf'/>"}};
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const std::string name = std::to_string(i) + ".xhtml";
    package += "<item id='" + name + "' href='" + name + "' media-type='application/xhtml+xml'/>";
    package += "<itemref idref='" + name + "'/>";
    entries.push_back({name, pages[i], 8});
  }
  entries.push_back({"p.opf", "<package>" + package + "</package>", 8});
  std::ranges::move(files, std::back_inserter(entries));
  return crafted_zip(entries);
}

// A GIF of one pixel.
inline const std::string pixel("GIF89a\1\0\1\0\x80\0\0\0\0\0\xFF\xFF\xFF,\0\0\0\0\1\0\1\0\0\2\2D\1\0;", 35);
