// Helpers that save a photo with all of its metadata in another file.
#pragma once
#include <gtest/gtest.h>

#include "Codexa/DecodedPixels.h"
#include "Codexa/ImageDestination.h"
#include "Codexa/ImageSource.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/FileRecord.h"
#include "Codexa/Metadata/PhotoResources.h"

using Tag = LXImageMetadataTag;
using Bytes = std::vector<uint8_t>;
inline constexpr const char* kTypes[] = {kLXImageTypeJPEG, kLXImageTypePNG, kLXImageTypeTIFF, kLXImageTypeHEIC};
inline constexpr uint16_t kTitle = 0x9C9B, kPersonsName = 0xC6D2, kFocalPlane = 0xA20E, kUnknown = 0xA999,
                          kExposure = 0x829A;
// The offset of the maker note in the block. Notes may contain offsets that count from the start
// of the block, so they break if the note moves.
inline constexpr size_t kNotePlace = 700;

// The picture is uniform, so tests that use it can judge only the metadata and the size.
inline Ref<LXImage> picture(size_t side = 16, const char* space = kLXColorSpaceSRGB) {
  const LXDecodedPixels pixels(side, side, {});
  for (size_t y = 0; y < side; y++) std::fill_n(pixels.row(y), pixels.rowBytes(), uint8_t{200});
  return pixels.image(LXColorSpaceCreateWithName(space));
}

inline Ref<BWData> fileOf(const char* type, const Ref<BWDictionary>& properties, const Ref<LXImage>& image) {
  const auto destination = LXImageDestinationCreate(type);
  LXImageDestinationAddImage(destination, image, properties);
  return LXImageDestinationFinalize(destination);
}
// The result is read from the new file alone, including its file record, so it shows what has
// really been written.
inline Ref<BWDictionary> savedAgain(const char* type, const Ref<BWDictionary>& properties, const Ref<LXImage>& image) {
  return LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(fileOf(type, properties, image)), 0);
}

inline void addSegment(Bytes& to, uint8_t marker, std::string_view signature, std::span<const uint8_t> bytes) {
  // The length of a JPEG segment includes its own two bytes, but not the marker. A signature of 6
  // bytes and 30 bytes of data give 38, written as 00 26. The sum must not exceed 65535, since the
  // casts would drop the rest.
  const size_t length = 2 + signature.size() + bytes.size();
  to.insert(to.end(), {0xFF, marker, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)});
  to.insert(to.end(), signature.begin(), signature.end());
  to.insert(to.end(), bytes.begin(), bytes.end());
}

// Returns tags as a camera writes them, with a maker note. The note must keep its offset in the block, and the block's
// byte order.
inline LXTagBlock cameraTags(bool bigEndian) {
  LXTagBlock block;
  // The values below are the same for both byte orders, with the low byte first. Only the written
  // block differs.
  block.bigEndian = bigEndian;
  block.notePlace = kNotePlace;
  block.main[0x010F] = {LXTagType::Text, {'M', 'e', 0}};
  // Two-byte characters with the low byte first, and a terminator of two bytes.
  block.main[kTitle] = {LXTagType::Byte, {'T', 0, 'i', 0, 0, 0}};
  block.main[kPersonsName] = {LXTagType::Undefined, {'E', 'v', 'e', 0, 0, 0, 0, 0}};
  block.exif[kExposure] = {LXTagType::Rational, {10, 0, 0, 0, 88, 2, 0, 0}};  // 10/600, which has a shorter form
  // 0x0201 / 7 = 513 / 7, about 73.3. Tests of scaled images calculate with it.
  block.exif[kFocalPlane] = {LXTagType::Rational, {1, 2, 0, 0, 7, 0, 0, 0}};
  block.exif[kUnknown] = {LXTagType::Short, {1, 2, 3, 4}};
  Bytes note(40);
  // The bytes count from 1 to 40, so a shifted, shortened or swapped note can't pass for the right
  // one.
  for (size_t i = 0; i < note.size(); i++) note[i] = static_cast<uint8_t>(i + 1);
  block.exif[kLXMakerNoteTag] = {LXTagType::Undefined, note};
  block.gps[0x0000] = {LXTagType::Byte, {2, 3, 0, 0}};
  block.gps[0x0001] = {LXTagType::Text, {'N', 0}};
  block.gps[0x7777] = {LXTagType::Long, {1, 2, 3, 4}};
  block.interoperability[1] = {LXTagType::Text, {'R', '9', '8', 0}};
  return block;
}

// Puts metadata segments together by hand and places them before those of a plain JPEG file, then
// reads the whole. The properties thus come from a file that this library's own metadata writer
// hasn't arranged.
inline Ref<BWDictionary> propertiesOfPhoto(const LXTagBlock& tags) {
  const auto destination = LXImageDestinationCreate(kLXImageTypeJPEG);
  LXImageDestinationAddImage(destination, picture(), nullptr);
  const auto plain = LXImageDestinationFinalize(destination);
  Bytes file{0xFF, 0xD8};
  addSegment(file, 0xE1, kLXExifSignature, LXWriteTags(tags));
  // Three IPTC datasets: the keyword "sea", a caption with é as the single byte E9, which isn't
  // valid UTF-8, and a date whose day is 00.
  const Bytes record{0x1C, 2,    25,   0, 3,  's', 'e', 'a', 0x1C, 2,   120, 0,   4,   'c', 'a',
                     'f',  0xE9, 0x1C, 2, 55, 0,   8,   '2', '0',  '2', '6', '1', '2', '0', '0'};
  addSegment(file, 0xED, kLXResourcesSignature, LXResourcesWithPressRecord(record));
  // The first two bytes of the plain file are its start marker, which the new file already has.
  file.insert(file.end(), plain->bytes() + 2, plain->bytes() + plain->length());
  return LXImageSourceCopyPropertiesAtIndex(LXImageSourceCreateWithData(BWData::withBytes(file.data(), file.size())),
                                            0);
}

inline Ref<BWDictionary> propertiesOfPhoto(bool bigEndian) { return propertiesOfPhoto(cameraTags(bigEndian)); }

// The reference points into the properties, so they must outlive it.
inline const LXFileRecord& recordOf(const Ref<BWDictionary>& properties) {
  return *as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord]);
}
// Tests expect an empty text for a tag that has been removed.
inline std::string textAt(const Ref<BWDictionary>& properties, std::string_view path) {
  return LXImageMetadataCopyTagWithPath(as<LXImageMetadata>((*properties)[kLXImagePropertyMetadata]), path)->text();
}

// Sets the XMP as if the photo's file had contained it.
inline constexpr const char* kDublinCore = "http://purl.org/dc/elements/1.1/";
inline void setXMP(const Ref<BWDictionary>& properties,
                   const std::vector<std::pair<std::string, std::string>>& values) {
  const auto metadata = LXImageMetadataCreateWithValues(kDublinCore, "dc", values);
  // The record stands for the content of the file, and the properties for what the application
  // wants to save. Both get the same object, so nothing seems to have been edited.
  as<LXFileRecord>((*properties)[kLXImagePropertyFileRecord])->xmp = metadata;
  properties->set(kLXImagePropertyMetadata, metadata);
}
