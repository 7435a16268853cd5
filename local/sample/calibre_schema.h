#pragma once

// The tables of a calibre library.
constexpr const char* calibre_schema = R"(
  CREATE TABLE books(id INTEGER PRIMARY KEY, title TEXT, sort TEXT, pubdate TIMESTAMP, series_index REAL DEFAULT 1.0,
                     author_sort TEXT, path TEXT DEFAULT '', uuid TEXT);
  CREATE TABLE authors(id INTEGER PRIMARY KEY, name TEXT, sort TEXT);
  CREATE TABLE series(id INTEGER PRIMARY KEY, name TEXT, sort TEXT);
  CREATE TABLE tags(id INTEGER PRIMARY KEY, name TEXT);
  CREATE TABLE publishers(id INTEGER PRIMARY KEY, name TEXT);
  CREATE TABLE ratings(id INTEGER PRIMARY KEY, rating INTEGER);
  CREATE TABLE languages(id INTEGER PRIMARY KEY, lang_code TEXT);
  CREATE TABLE books_authors_link(id INTEGER PRIMARY KEY, book INTEGER, author INTEGER, UNIQUE(book, author));
  CREATE TABLE books_series_link(id INTEGER PRIMARY KEY, book INTEGER, series INTEGER);
  CREATE TABLE books_tags_link(id INTEGER PRIMARY KEY, book INTEGER, tag INTEGER, UNIQUE(book, tag));
  CREATE TABLE books_publishers_link(id INTEGER PRIMARY KEY, book INTEGER, publisher INTEGER);
  CREATE TABLE books_ratings_link(id INTEGER PRIMARY KEY, book INTEGER, rating INTEGER);
  CREATE TABLE books_languages_link(id INTEGER PRIMARY KEY, book INTEGER, lang_code INTEGER);
  CREATE TABLE identifiers(id INTEGER PRIMARY KEY, book INTEGER, type TEXT, val TEXT);
  CREATE TABLE comments(id INTEGER PRIMARY KEY, book INTEGER, text TEXT);
  CREATE TABLE data(id INTEGER PRIMARY KEY, book INTEGER, format TEXT, uncompressed_size INTEGER, name TEXT);
  CREATE TABLE library_id(id INTEGER PRIMARY KEY, uuid TEXT);
  CREATE TABLE custom_columns(id INTEGER PRIMARY KEY, label TEXT, name TEXT, datatype TEXT, mark_for_delete BOOL
                              DEFAULT 0, is_multiple BOOL DEFAULT 0, normalized BOOL DEFAULT 0);
  PRAGMA user_version = 26;
)";
