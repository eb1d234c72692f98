/*
 * Keeps a URL as one escaped text and works out its parts at each request. pathRange finds where
 * the path lies, path() unescapes that piece, and withPath escapes a plain path and puts it
 * between the unchanged rest. Methods that add or remove a component go through path() and
 * withPath, so they handle plain text only.
 */
#include "Basework/URL.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "Basework/Coder.h"

BW_CLASS_IMPLEMENT(BWURL, BWObject)

static std::string escaped(std::string_view path) {
  std::string out;
  for (const char c : path) {
    const bool letter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
    // '%', '?' and '#' must not be in this set: unescaped, they would read as an escape or end the
    // path. "a b#1" becomes "a%20b%231".
    if (letter || std::string_view("/-._~!$&'()*+,;=:@").find(c) != std::string_view::npos)
      out += c;
    else
      out += bwFormat("%%%02X", static_cast<uint8_t>(c));
  }
  return out;
}

// %00 isn't unescaped, since paths end at a zero.
static std::string unescaped(std::string_view text) {
  std::string out;
  for (size_t i = 0; i < text.size(); i++) {
    uint8_t byte = 0;
    // The end pointer shows that both digits were hexadecimal, since from_chars also succeeds
    // after one. "%4G" therefore stays as it is.
    if (text[i] == '%' && i + 2 < text.size() &&
        std::from_chars(&text[i + 1], &text[i + 1] + 2, byte, 16).ptr == &text[i + 1] + 2 && byte) {
      out += static_cast<char>(byte);
      i += 2;
    } else {
      out += text[i];
    }
  }
  return out;
}

// The range of the path in the URL's text.
static std::pair<size_t, size_t> pathRange(std::string_view text) {
  size_t start = text.find(':');
  if (start == std::string_view::npos) return {0, 0};
  start++;
  if (text.substr(start).starts_with("//")) start = std::min(text.find_first_of("/?#", start + 2), text.size());
  return {start, std::min(text.find_first_of("?#", start), text.size())};
}

Ref<BWURL> BWURL::fileURLWithPath(std::string_view path) {
  if (path.empty() || path.find('\0') != path.npos) return nullptr;
  std::error_code ignored;
  auto absolute = std::filesystem::absolute(std::filesystem::path(path), ignored);
  auto u = make<BWURL>();
  // Normalizing works on the text alone, without looking at the disk: "/a/./b/../c" becomes
  // "/a/c".
  u->text_ = "file://" + escaped(absolute.lexically_normal().string());
  return u;
}

Ref<BWURL> BWURL::URLWithString(std::string_view text) {
  const size_t colon = text.find(':');
  // A separator before the colon means that the colon ends no scheme, as in "a/b:c".
  if (colon == std::string_view::npos || colon == 0 || text.find_first_of("/?# ") < colon) return nullptr;
  auto u = make<BWURL>();
  u->text_ = text;
  return u;
}

std::string BWURL::scheme() const { return text_.substr(0, std::min(text_.find(':'), text_.size())); }

std::string BWURL::path() const {
  const auto [start, end] = pathRange(text_);
  return unescaped(std::string_view(text_).substr(start, end - start));
}

// For "/a/b/" the library would give an empty file name, so slashes at the end go first; a lone
// "/" stays.
static std::filesystem::path trimmed(std::string path) {
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();
  return path;
}

std::string BWURL::lastPathComponent() const { return trimmed(path()).filename().string(); }

std::string BWURL::pathExtension() const {
  const std::string extension = trimmed(path()).extension().string();
  return extension.empty() ? extension : extension.substr(1);
}

Ref<BWURL> BWURL::withPath(std::string_view path) const {
  if (isNil()) return nullptr;
  const auto [start, end] = pathRange(text_);
  auto u = make<BWURL>();
  // Takes a plain path; one that is already escaped would have its '%' escaped again.
  u->text_ = text_.substr(0, start) + escaped(path) + text_.substr(end);
  return u;
}

Ref<BWURL> BWURL::URLByAppendingPathComponent(std::string_view name) const {
  const std::string base = path();
  return withPath(base + (base.ends_with('/') ? "" : "/") + std::string(name));
}

Ref<BWURL> BWURL::URLByDeletingLastPathComponent() const {
  const std::string parent = trimmed(path()).parent_path().string();
  // The result ends in a slash, as a folder: "/a/b" gives "/a/", and "/a" gives "/" without
  // doubling it.
  return withPath(parent.ends_with('/') ? parent : parent + "/");
}

bool BWURL::isEqual(const BWObject& other) const {
  auto* u = bwCast<BWURL>(&other);
  return u && u->text_ == text_;
}

void BWURL::encodeWithCoder(BWCoder& coder) const { coder.encodeObject(text_, "url"); }

bool BWURL::initWithCoder(BWCoder& coder) {
  const auto url = URLWithString(coder.decode<BWString>("url")->str());
  text_ = url->text_;
  return static_cast<bool>(url);
}

Ref<BWObject> BWURL::copy() const { return const_cast<BWURL*>(this); }
