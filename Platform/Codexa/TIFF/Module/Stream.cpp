/*
 * Lets libtiff read a file from memory, or write one to a vector, through callbacks that share the
 * position in Stream. openStream first looks for the layers in the chosen IFD, so the page must be
 * set before. The input is never changed: readBytes patches the copy that it hands to libtiff, so
 * that the file seems to begin with the page and to have no layers.
 */
#include "Stream.h"

#include <algorithm>
#include <cstring>

namespace {

Stream& of(thandle_t handle) { return *static_cast<Stream*>(handle); }
size_t sizeOf(const Stream& s) { return s.output ? s.output->size() : s.input.size(); }

// BigTIFF has the version 43, which is '+', in byte 2 or 3 depending on the byte order.
size_t wordOf(const Stream& s) { return s.input[2] == '+' || s.input[3] == '+' ? 8 : 4; }

size_t placeOfLayers(const Stream& s) {
  constexpr size_t kHeader = 16, kMostTags = 1000, kLayers = 0x935C;
  if (s.output || s.input.size() < kHeader) return 0;
  const auto number = [&](size_t at, size_t size) {
    size_t v = 0;
    // Bytes beyond the end count as zero, so a directory that is cut off can't cause a read
    // outside the input.
    for (size_t i = 0; i < size && at < s.input.size() && i < s.input.size() - at; i++)
      v |= size_t{s.input[at + i]} << 8 * (s.input[0] == 'M' ? size - 1 - i : i);
    return v;
  };
  const size_t word = wordOf(s), head = word == 8 ? 8 : 2, directory = s.page ? s.page : number(word, word);
  if (directory >= s.input.size()) return 0;
  size_t entry = directory + head;
  // An entry has a tag and a type of 2 bytes each, then a count and a value of one word each: 12
  // bytes, or 20 in BigTIFF.
  for (size_t left = std::min(number(directory, head), kMostTags); left > 0; left--, entry += 4 + 2 * word)
    if (number(entry, 2) == kLayers) return entry;
  return 0;
}

// Makes the layers look empty. libtiff would copy them twice for each opening, and they can be
// many times as large as the image.
void hideLayers(const Stream& s, uint8_t* to, size_t count) {
  const size_t length = s.layers + 4;
  // Only the part of the entry's count that this read covers is cleared. For an entry at 100 with
  // 4-byte words, the count is at 104 to 107, and a read from 106 clears its first two bytes.
  for (size_t at = std::max(length, s.at); at < std::min(length + wordOf(s), s.at + count); at++) to[at - s.at] = 0;
}

// Replaces the offset of the first IFD in the header, because libtiff would read all IFDs before the page's own. That
// offset is as many bytes after the start as it is long: 4, or 8 in BigTIFF.
void beginWithPage(const Stream& s, uint8_t* to, size_t count) {
  const size_t word = wordOf(s);
  for (size_t i = 0; i < word; i++)
    if (word + i >= s.at && word + i < s.at + count)
      to[word + i - s.at] = static_cast<uint8_t>(s.page >> 8 * (s.input[0] == 'M' ? word - 1 - i : i));
}

tmsize_t readBytes(thandle_t handle, void* to, tmsize_t count) {
  Stream& s = of(handle);
  const codexa::File bytes = s.output ? codexa::File(*s.output) : s.input;
  const size_t there = s.at < bytes.size() ? std::min<size_t>(count, bytes.size() - s.at) : 0;
  if (there) std::memcpy(to, bytes.data() + s.at, there);
  if (s.page) beginWithPage(s, static_cast<uint8_t*>(to), there);
  if (s.layers) hideLayers(s, static_cast<uint8_t*>(to), there);
  // The position moves last, because both patches take it as the place of the buffer's first byte.
  s.at += there;
  return static_cast<tmsize_t>(there);
}

tmsize_t writeBytes(thandle_t handle, void* from, tmsize_t count) {
  Stream& s = of(handle);
  if (!s.output) return 0;
  // If a seek went past the end, resizing fills the gap with zeros.
  if (s.at + count > s.output->size()) s.output->resize(s.at + count);
  std::memcpy(s.output->data() + s.at, from, count);
  s.at += count;
  return count;
}

toff_t seek(thandle_t handle, toff_t offset, int from) {
  Stream& s = of(handle);
  // The place isn't checked against the size: beyond the end, readBytes returns 0.
  s.at = offset + (from == SEEK_CUR ? s.at : from == SEEK_END ? sizeOf(s) : 0);
  return s.at;
}

// libtiff may use the input in place.
int map(thandle_t handle, void** base, toff_t* size) {
  const Stream& s = of(handle);
  *base = const_cast<uint8_t*>(s.input.data());
  *size = s.input.size();
  // 0 makes libtiff use the callbacks for output, whose memory can move as it grows.
  return !s.output;
}

}  // namespace

TIFFFile openStream(Stream& s, bool inPlace) {
  s.at = 0;
  s.layers = placeOfLayers(s);
  const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                 &TIFFOpenOptionsFree);
  // Returning 1 keeps libtiff from calling its global handlers as well.
  const auto silent = [](TIFF*, void*, const char*, const char*, va_list) { return 1; };
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), silent, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), silent, nullptr);
  // "l" writes little-endian, and "m" forbids mapping. Files with layers are never mapped, because
  // libtiff would then read the IFD without readBytes, which hides them.
  return TIFFFile(TIFFClientOpenExt(
      "image",
      s.output               ? "wl"
      : inPlace && !s.layers ? "r"
                             : "rm",
      &s, readBytes, writeBytes, seek, [](thandle_t) { return 0; },
      [](thandle_t handle) { return static_cast<toff_t>(sizeOf(of(handle))); }, map, [](thandle_t, void*, toff_t) {},
      options.get()));
}
