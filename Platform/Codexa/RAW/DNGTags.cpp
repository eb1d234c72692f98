/*
 * Finds the sensor image among the directories of a TIFF file, and turns a DNG's tags into crop,
 * lens corrections, black levels and pixel corrections. The three free functions judge a file by
 * its tags alone. An LXDNGTags holds the sensor image's directory by itself and merged with the
 * main one; its other methods read from these two. The opcode lists are split by effect: bad
 * pixels and changes to stored values go to storedCorrections(), later changes of values to
 * correction(), and warps and vignettes to describe(). The shot passed in must already have its
 * corner, size and stretch factors, since positions are shifted and scaled by them.
 */
#include "Codexa/RAW/DNGTags.h"

#include <algorithm>
#include <cmath>

#include "Basework/Log.h"
#include "Codexa/RAW/LensOpcodes.h"
#include "Codexa/RAW/Tiles.h"
#include "Codexa/RAW/ValueOpcodes.h"

namespace {

using namespace codexa;
constexpr uint16_t kSubfileType = 254, kPhotometric = 262, kSubdirectories = 330, kDNGVersion = 50706;
constexpr uint16_t kActiveArea = 50829;
constexpr uint16_t kCropOrigin = 50719, kCropSize = 50720, kStoredOpcodes = 51008, kLinearOpcodes = 51009,
                   kDemosaicedOpcodes = 51022;
// The count of subdirectories comes from the file, so this limits how many of them are read.
constexpr size_t kMostDirectories = 16;
// Indexed by opcode ID, so the order must stay that of the IDs. Entry 0 also stands for IDs past
// the end.
constexpr const char* kOpcodeNames[] = {
    "an unknown correction", "WarpRectilinear", "WarpFisheye", "FixVignetteRadial", "FixBadPixelsConstant",
    "FixBadPixelsList",      "TrimBounds",      "MapTable",    "MapPolynomial",     "GainMap",
    "DeltaPerRow",           "DeltaPerColumn",  "ScalePerRow", "ScalePerColumn",    "WarpRectilinear2"};
// Opcodes handled other than by changing values, each for one list only: a warp counts after
// demosaicing, but not in the list for linear values. describe() passes on only what is found
// here, and tellOfSkippedOpcodes() stays silent about it.
constexpr struct {
  uint16_t list;
  codexa::OpcodeID id;
} kApplied[] = {{kStoredOpcodes, kFixBadPixelsConstant}, {kStoredOpcodes, kFixBadPixelsList},
                {kLinearOpcodes, kFixVignetteRadial},    {kDemosaicedOpcodes, kWarpRectilinear},
                {kDemosaicedOpcodes, kWarpFisheye},      {kDemosaicedOpcodes, kFixVignetteRadial}};
bool isApplied(uint16_t list, uint32_t id) {
  return std::ranges::any_of(kApplied, [&](const auto& a) { return a.list == list && a.id == id; });
}

// A missing tag reads as 0. For the subfile type that is also the TIFF default, a full-size image.
// For the photometric interpretation 0 is a real value, so callers that must tell it from a
// missing tag also ask contains().
double numberOf(const LXTagDirectory& tags, uint16_t tag) {
  const auto found = tags.find(tag);
  return found == tags.end() ? 0 : found->second.number();
}
constexpr double kMosaic = 32803, kLinearRaw = 34892;
bool holdsSensorValues(const LXTagDirectory& tags) {
  return numberOf(tags, kPhotometric) == kMosaic || numberOf(tags, kPhotometric) == kLinearRaw;
}

// The IFD beside the main one that has the full sensor image.
LXTagDirectory sensorDirectory(std::span<const uint8_t> file, const LXTagDirectory& main) {
  if (const auto places = main.find(kSubdirectories); places != main.end())
    for (size_t i = 0; i < std::min(places->second.count(), kMostDirectories); i++) {
      // Each value of the tag is the offset of another directory in the file.
      auto tags = LXReadTagDirectory(file, static_cast<size_t>(BWNumber::truncated(places->second.number(i))));
      // Subfile type 0 is the image in full size, while reduced ones have 1. The first match wins.
      if (holdsSensorValues(tags) && numberOf(tags, kSubfileType) == 0) return tags;
    }
  // An empty directory means that there is none; callers test it with empty().
  return {};
}

// A finished gray image in full size, which LibRaw would take for a mosaic.
bool isGrayPicture(const LXTagDirectory& main) {
  // Interpretations 0 and 1 are gray with white or black as zero. The tag must be present, because
  // numberOf() would return 0 without it.
  return main.contains(kPhotometric) && numberOf(main, kPhotometric) <= 1 && numberOf(main, kSubfileType) == 0 &&
         !main.contains(kDNGVersion);
}

// In Canon's files, the IFD of the sensor image has no size. All other images are previews.
bool isCR2(std::span<const uint8_t> file) { return file.size() > 10 && file[8] == 'C' && file[9] == 'R'; }

// Turns the parameters of FixBadPixelsList into areas. Points come first, with a row and a column
// each, then rectangles with top, left, bottom and right. Bottom and right are exclusive, so the
// point at row 5, column 9 becomes left 9, top 5, width 1, height 1.
std::vector<codexa::Area> badAreas(Fields fields) {
  std::vector<codexa::Area> bad;
  fields.whole();  // BayerPhase
  const size_t points = fields.whole(), areas = fields.whole();
  // The counts come from the file, so the loop also ends as soon as a read has failed.
  for (size_t i = 0; fields.sound && i < points + areas; i++) {
    const size_t top = fields.whole(), left = fields.whole();
    const size_t bottom = i < points ? top + 1 : fields.whole(), right = i < points ? left + 1 : fields.whole();
    // Empty or inverted rectangles are dropped; their sizes would wrap around below zero.
    if (fields.sound && top < bottom && left < right) bad.push_back({left, top, right - left, bottom - top});
  }
  return bad;
}

}  // namespace

bool LXTIFFIsRAW(std::span<const uint8_t> file) {
  if (isCR2(file)) return true;
  const auto main = LXReadTags(file).main;
  // A DNG version is enough, even if no directory with sensor values is found.
  return holdsSensorValues(main) || main.contains(kDNGVersion) || !sensorDirectory(file, main).empty();
}

bool LXTIFFHasOnlySensorsPicture(std::span<const uint8_t> file) {
  if (isCR2(file)) return true;
  const auto main = LXReadTags(file).main;
  // When the sensor image is in a subdirectory, the main image must be marked as reduced. A main
  // image in full size counts as a picture of its own.
  return holdsSensorValues(main) || (numberOf(main, kSubfileType) == 1 && !sensorDirectory(file, main).empty());
}

bool LXTIFFMayBeRAW(std::span<const uint8_t> file) {
  if (LXTIFFIsRAW(file)) return true;
  const auto main = LXReadTags(file).main;
  // Weaker hints suffice here: no photometric interpretation, any subdirectories, or a reduced
  // main image. A gray picture is ruled out first, even if it has subdirectories.
  return !isGrayPicture(main) &&
         (!main.contains(kPhotometric) || main.contains(kSubdirectories) || numberOf(main, kSubfileType) == 1);
}

LXDNGTags::LXDNGTags(std::span<const uint8_t> file, const LXTagDirectory& main) {
  if (!main.contains(kDNGVersion)) return;
  // Without a sensor directory, sensor_ stays empty and tags_ gets the main tags alone.
  tags_ = sensor_ = holdsSensorValues(main) ? main : sensorDirectory(file, main);
  // Inserting keeps entries that exist, so the sensor image's tags win over those of the main one.
  tags_.insert(main.begin(), main.end());
}

std::optional<std::vector<uint8_t>> LXDNGTags::rowsOfTiles(std::span<const uint8_t> file) const {
  return LXRowsOfTiles(file, sensor_);
}

size_t LXDNGTags::widthOfCompressedTiles() const {
  constexpr uint16_t kCompression = 259, kTileWidth = 322;
  constexpr double kLosslessJPEG = 7;
  if (numberOf(sensor_, kCompression) != kLosslessJPEG) return 0;
  // The clamp comes before the conversion, which is undefined for negative or too large numbers.
  return static_cast<size_t>(std::clamp(numberOf(sensor_, kTileWidth), 0.0, 1e9));
}

bool LXDNGTags::isLossy() const {
  constexpr uint16_t kCompression = 259;
  constexpr double kLossyJPEG = 34892;
  // Asks sensor_ rather than tags_, where the compression of a preview in the main directory could
  // stand in for a missing tag.
  return numberOf(sensor_, kCompression) == kLossyJPEG;
}

// Whether LibRaw misreads the pattern of colour filters: it takes all but 6 × 6 for eight rows of two.
bool LXDNGTags::hasUnusualMosaic() const {
  constexpr uint16_t kSides = 33421, kColors = 33422;
  constexpr size_t kMost = 16, kRows = 8, kColumns = 2;
  // The limit is 36 instead of the usual 16, to hold a whole pattern of 6 × 6.
  const auto sides = numbers(kSides), colors = numbers(kColors, 36);
  if (numberOf(sensor_, kPhotometric) != kMosaic || sides.size() != 2 || (sides[0] == 6 && sides[1] == 6)) return false;
  // The product of the sides must match the number of colours, which also keeps the indices below
  // within the pattern.
  if (colors.empty() || colors.size() > kMost || sides[0] * sides[1] != static_cast<double>(colors.size())) return true;
  const auto rows = static_cast<size_t>(sides[0]), columns = static_cast<size_t>(sides[1]);
  // The file's pattern repeats after its own sides and LibRaw's after 8 × 2, so this area covers
  // every combination of both. A 2 × 2 pattern agrees: row 3, column 1 is entry 3 either way. In a
  // 4 × 4 pattern, row 1, column 0 is entry 4 for the file but entry 2 for LibRaw, so it passes
  // only if such colours are equal.
  for (size_t y = 0; y < kRows * rows; y++)
    for (size_t x = 0; x < kColumns * columns; x++)
      if (colors[y % rows * columns + x % columns] != colors[(y % kRows * kColumns + x % kColumns) % colors.size()])
        return true;
  return false;
}

// Whether the values are in an order that LibRaw can't read. It reads row by row, and only the
// first of several compressed strips.
bool LXDNGTags::hasUnusualOrder() const {
  constexpr uint16_t kCompression = 259, kStrips = 273, kTiles = 324, kBlocks = 50974, kRowsApart = 50975,
                     kColumnsApart = 52547;
  const auto strips = sensor_.find(kStrips);
  // Compression 1 means none, and a missing tag reads as 0, so only compressed strips are refused.
  if (strips != sensor_.end() && strips->second.count() > 1 && !sensor_.contains(kTiles) &&
      numberOf(sensor_, kCompression) > 1)
    return true;
  // These factors are 1 when pixels are in plain order, and a missing tag gives no numbers to
  // test.
  return std::ranges::any_of(std::array{kBlocks, kRowsApart, kColumnsApart}, [&](uint16_t tag) {
    return std::ranges::any_of(numbers(tag), [](double v) { return v > 1; });
  });
}

const char* LXDNGTags::whyUnsupported() const {
  constexpr uint16_t kCompression = 259, kSamples = 277, kPlanes = 284, kSampleFormat = 339, kLinearization = 50712;
  constexpr double kFloatingPoint = 3, kDeflate = 8, kJPEGXL = 52546;
  if (numberOf(tags_, kSampleFormat) == kFloatingPoint) return "RAW files in floating point aren't supported.";
  if (numberOf(sensor_, kCompression) == kJPEGXL) return "RAW files with JPEG XL in them aren't supported.";
  if (numberOf(sensor_, kCompression) == kDeflate) return "RAW files in deflated whole numbers aren't supported.";
  if (numberOf(sensor_, kPlanes) == 2 && numberOf(sensor_, kSamples) > 1)
    return "RAW files with each colour by itself aren't supported.";
  if (hasUnusualOrder()) return "RAW files with their pixels in such an order aren't supported.";
  if (hasUnusualMosaic()) return "RAW files with such a mosaic of colours aren't supported.";
  // Only lossy files with one of these two tags need the check of the polynomials below.
  if (!isLossy() || (!tags_.contains(kLinearOpcodes) && !tags_.contains(kLinearization))) return nullptr;
  // LibRaw makes the values of lossy files linear by the polynomials of the three colours. If such a file has an opcode
  // list or a linearization table without them, LibRaw uses uninitialized memory.
  constexpr uint32_t kAllColors = 0b111, kHighestDegree = 8;
  // One bit for each colour plane: planes 0, 1 and 2 together give 0b111.
  uint32_t colors = 0;
  bool sound = true;
  for (auto fields : opcodes(bytes(kLinearOpcodes), kMapPolynomial)) {
    fields.take(16);  // top, left, bottom, right
    const uint32_t plane = fields.whole();
    fields.take(12);  // the number of planes, the row pitch, the column pitch
    // The order matters: the degree is the next field, and `sound` is asked last so that it covers
    // that read too. Once false, the result stays false, and no later plane is counted.
    sound &= plane < 3 && fields.whole() <= kHighestDegree && fields.sound;
    // Shifts only after the plane was found to be below 3.
    colors |= sound ? 1U << plane : 0;
  }
  return sound && colors == kAllColors ? nullptr
                                       : "Lossy RAW files without a polynomial for each colour aren't supported.";
}

// Returns at most `most` values, so a huge count in the file doesn't fill memory. A missing tag
// gives an empty vector, which callers notice by its size.
std::vector<double> LXDNGTags::numbers(uint16_t tag, size_t most) const {
  std::vector<double> all;
  if (const auto found = tags_.find(tag); found != tags_.end())
    for (size_t i = 0; i < std::min(found->second.count(), most); i++) all.push_back(found->second.number(i));
  return all;
}

std::span<const uint8_t> LXDNGTags::bytes(uint16_t tag) const {
  const auto found = tags_.find(tag);
  return found == tags_.end() ? std::span<const uint8_t>() : found->second.bytes;
}

// Positions in the file count from the corner of the active area. LibRaw may begin a pixel later, because it lets
// mosaics begin at even pixels. Returns this difference.
codexa::Site LXDNGTags::moved(const codexa::RAWShot& shot) const {
  const auto area = numbers(kActiveArea);
  if (area.size() != 4) return {};
  // Only a difference of exactly one pixel counts. With a left edge of 51 and LibRaw's corner at
  // column 52 it is 1; anything else gives 0. The area is stored as top, left, bottom, right,
  // hence the swapped indices below.
  const auto behind = [](int corner, double told) { return corner - told == 1 ? 1 : 0; };
  return {behind(shot.corner.column, area[1]), behind(shot.corner.row, area[0])};
}

bool LXDNGTags::tellsLight() const {
  constexpr uint16_t kNeutral = 50728, kWhite = 50729;
  return numbers(kWhite).size() == 2 && numbers(kNeutral).empty();
}

// The crop is shifted by LibRaw's offset first, then stretched to the shot's size, and only then
// cut to the chosen part. The shift is in unstretched sensor pixels, so it can't come after the
// stretching.
void LXDNGTags::describe(LXDevelopment& d) const {
  d.readValues([&](uint16_t tag, const char*) { return numbers(tag); });

  auto origin = numbers(kCropOrigin), size = numbers(kCropSize);
  // Missing values become 0. A crop without a size is then rejected below, and the shot keeps the
  // one it had.
  origin.resize(2);
  size.resize(2);
  // Rounds to the nearest pixel. Negative numbers and NaN become 0, and the upper limit keeps the
  // conversion defined.
  const auto pixels = [](double v) { return static_cast<size_t>(v > 0 ? std::min(v + 0.5, 1e9) : 0); };
  codexa::Area crop{pixels(origin[0]), pixels(origin[1]), pixels(size[0]), pixels(size[1])};
  // The image begins a pixel later, so positions in it are one lower: 8 becomes 7 with the same
  // length. A crop that begins at 0 loses its first pixel instead, and 4000 pixels become 3999.
  const auto move = [](size_t& begin, size_t& length, int by) {
    if (by && begin)
      begin--;
    else if (by && length)
      length--;
  };
  const auto by = moved(d.shot);
  move(crop.left, crop.width, by.column);
  move(crop.top, crop.height, by.row);
  const auto stretch = [](size_t& begin, size_t& length, double factor) {
    const auto stretched = [&](size_t v) { return static_cast<size_t>(static_cast<double>(v) * factor + 0.5); };
    // Rounds both edges and takes their difference, so the far edge lands where it would by
    // itself. With factor 1.5, 5 pixels from 3 become 7 from 5, ending at 12. The length must be
    // set first, since it needs the old beginning.
    length = stretched(begin + length) - stretched(begin);
    begin = stretched(begin);
  };
  stretch(crop.left, crop.width, d.shot.wider);
  stretch(crop.top, crop.height, d.shot.higher);
  if (crop.width && crop.height && crop.left + crop.width <= d.shot.width && crop.top + crop.height <= d.shot.height)
    d.shot.crop = crop;
  cropAsChosen(d.shot.crop);

  // The list for stored values is left out: its applied opcodes fix bad pixels, which
  // storedCorrections() handles.
  for (const uint16_t list : {kLinearOpcodes, kDemosaicedOpcodes})
    for (const auto& opcode : opcodes(bytes(list)))
      if (isApplied(list, opcode.id)) correctLens(opcode, d.shot, d.lens);
  // Must follow the loop, which may fill the table. The flag later ends up in the default lens
  // correction option.
  d.lens.expected = !d.lens.table.empty();
  tellOfSkippedOpcodes();
}

// Applies the crop that the photographer has chosen, in the camera or later. It is stored as fractions of the whole.
void LXDNGTags::cropAsChosen(codexa::Area& crop) const {
  constexpr uint16_t kChosenCrop = 51125;
  const auto sides = numbers(kChosenCrop);  // top, left, bottom and right
  // Written as negated conditions so that NaN fails them too.
  if (sides.size() != 4 || !(0 <= sides[0] && sides[0] < sides[2] && sides[2] <= 1) ||
      !(0 <= sides[1] && sides[1] < sides[3] && sides[3] <= 1))
    return;
  const auto choose = [](size_t& begin, size_t& length, double from, double to) {
    const auto pixels = [&](double share) { return static_cast<size_t>(share * static_cast<double>(length) + 0.5); };
    // Of 1000 pixels, 0.1 to 0.75 skips 100 and leaves 650. The difference can't be negative,
    // because `from` is below `to`.
    const size_t skipped = pixels(from), left = pixels(to) - skipped;
    // A share that rounds to nothing leaves this direction uncropped.
    if (!left) return;
    begin += skipped;
    length = left;
  };
  choose(crop.top, crop.height, sides[0], sides[2]);
  choose(crop.left, crop.width, sides[1], sides[3]);
}

void LXDNGTags::tellOfSkippedOpcodes() const {
  // Opcodes that change values count as applied, except those for stored values in lossy files,
  // for which storedCorrections() returns nothing.
  for (const uint16_t list : {kStoredOpcodes, kLinearOpcodes, kDemosaicedOpcodes})
    for (const auto& opcode : opcodes(bytes(list)))
      if (!isApplied(list, opcode.id) && !(codexa::changesValues(opcode.id) && (list != kStoredOpcodes || !isLossy())))
        BWLog("codexa", "raw")
            .log(opcode.isOptional ? BWLog::Info : BWLog::Default, "The RAW file asks for %s, which isn't applied.",
                 kOpcodeNames[opcode.id < std::size(kOpcodeNames) ? opcode.id : 0]);
}

// Consecutive lists of bad pixels are merged, so that none is filled in from another.
codexa::RAWDecoder::StoredCorrections LXDNGTags::storedCorrections() const {
  codexa::RAWDecoder::StoredCorrections all;
  if (isLossy()) return all;
  const auto addBad = [&](const codexa::BadPixels& bad) {
    auto* const before = all.empty() ? nullptr : std::get_if<codexa::BadPixels>(&all.back());
    // An entry holds one constant at most, so a second constant starts a new entry. Constant,
    // list, constant gives two entries, the list being merged into the first. A change of values
    // in between also ends the run, which keeps the file's order.
    if (!before || (before->value && bad.value)) return void(all.emplace_back(bad));
    before->areas.insert(before->areas.end(), bad.areas.begin(), bad.areas.end());
    if (bad.value) before->value = bad.value;
  };
  for (const auto& opcode : opcodes(bytes(kStoredOpcodes))) {
    Fields fields = opcode.parameters;
    if (opcode.id == kFixBadPixelsConstant) {
      const uint32_t value = fields.whole();
      if (fields.sound) addBad({{}, value});
    } else if (opcode.id == kFixBadPixelsList) {
      addBad({badAreas(fields), {}});
    } else if (codexa::changesValues(opcode.id)) {
      // Captures the opcode by value, because the loop's variable is gone when the function runs.
      all.emplace_back([opcode](const SensorValues& stored) { codexa::correctValues(opcode, stored, {}, false); });
    }
  }
  return all;
}

// The black levels that vary between pixels, less the average of each colour, which LibRaw subtracts.
codexa::BlackPattern LXDNGTags::blackPattern() const {
  constexpr uint16_t kSides = 50713, kLevels = 50714, kSamples = 277;
  constexpr size_t kMostLevels = 4096;
  const auto sides = numbers(kSides), levels = numbers(kLevels, kMostLevels);
  const auto whole = [](double v) { return static_cast<size_t>(v > 0 ? std::min<double>(v, kMostLevels) : 0); };
  const size_t colors = whole(numberOf(sensor_, kSamples)), count = levels.size();
  // Applies only to several samples per pixel, and only if rows × columns × samples gives exactly
  // the number of levels.
  if (colors < 2 || !count || sides.size() != 2 || whole(sides[0]) * whole(sides[1]) * colors != count) return {};
  codexa::BlackPattern pattern{whole(sides[1]) * colors, {levels.begin(), levels.end()}};
  for (size_t c = 0; c < colors; c++) {
    double sum = 0;
    for (size_t i = c; i < count; i += colors) sum += levels[i];
    // The mean is rounded down, so its fraction stays in the pattern. Levels of 10 and 13 for one
    // colour have the mean 11.5, taken as 11, which leaves -1 and 2.
    const auto mean = static_cast<float>(std::floor(sum * static_cast<double>(colors) / static_cast<double>(count)));
    for (size_t i = c; i < count; i += colors) pattern.levels[i] -= mean;
  }
  return pattern;
}

codexa::UnevenBlack LXDNGTags::unevenBlack(const codexa::RAWShot& shot) const {
  constexpr uint16_t kColumns = 50715, kRows = 50716;
  const auto levels = [&](uint16_t tag) {
    // There is a level for each column or row, so the usual limit of 16 numbers must not apply.
    const auto all = numbers(tag, SIZE_MAX);
    return std::vector<float>(all.begin(), all.end());
  };
  return {levels(kColumns), levels(kRows), moved(shot), blackPattern()};
}

codexa::RAWDecoder::Correct LXDNGTags::correction(const codexa::RAWShot& shot) const {
  auto wanted = opcodes(bytes(kLinearOpcodes));
  std::erase_if(wanted, [&](const Opcode& opcode) {
    // LibRaw has applied the polynomials of lossy files when it decoded them.
    return !codexa::changesValues(opcode.id) || (isLossy() && opcode.id == kMapPolynomial);
  });
  auto later = opcodes(bytes(kDemosaicedOpcodes));
  std::erase_if(later, [](const Opcode& opcode) { return !codexa::changesValues(opcode.id); });
  // Null tells the caller that there is nothing to correct.
  if (wanted.empty() && later.empty()) return nullptr;
  // The offset is computed now, so the function doesn't need the shot later. The list for linear
  // values runs before the one for demosaiced values, and the last argument tells them apart.
  return [wanted, later, by = moved(shot)](const SensorValues& sensor) {
    for (const Opcode& opcode : wanted) codexa::correctValues(opcode, sensor, by, false);
    for (const Opcode& opcode : later) codexa::correctValues(opcode, sensor, by, true);
  };
}
