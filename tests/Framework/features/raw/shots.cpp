/*
 * Makes raw photos of computed scenes and measures how they are developed. Shot::sensor() turns
 * the scene's colours into the numbers a camera would store, dng() adds tags that describe them,
 * and tiffFile() lays both out as bytes. The sensor values and the tags are derived from the same
 * fields of Shot, so a change to one side needs the matching change to the other. Developed
 * renders an image into floating-point pixels, on which the tests take their measures.
 */
#include "shots.h"

#include <bit>

#include "support/dice.h"

namespace {

const LXMatrix3& srgbToXYZ() {
  static const auto m = LXPrimariesToXYZ({{0.64, 0.33}, {0.30, 0.60}, {0.15, 0.06}, {0.3127, 0.3290}});
  return m;
}

// Writes the lowest size bytes of v, by default with the lowest first: 0x1234 in two bytes becomes
// 34 12, or 12 34 if bigEndian is set.
void append(std::vector<uint8_t>& bytes, uint64_t v, int size, bool bigEndian = false) {
  for (int i = 0; i < size; i++) bytes.push_back(uint8_t(v >> 8 * (bigEndian ? size - 1 - i : i)));
}

template <class Range>
Tag tagOf(Type type, const Range& range) {
  return {type, std::vector<double>(std::begin(range), std::end(range))};
}

}  // namespace

// Numbers are written in little-endian order, as the header of tiffFile() announces. Fractions get
// the fixed denominator 1000000, so 0.25 becomes 250000 / 1000000 and finer digits are rounded
// away. Negative numbers keep their two's complement form when cut to four bytes.
std::vector<uint8_t> Tag::bytes() const {
  std::vector<uint8_t> all;
  for (const double v : numbers) {
    if (type == Double) {
      append(all, std::bit_cast<uint64_t>(v), 8);
      continue;
    }
    const bool ratio = type == Rational || type == SignedRational;
    append(all, uint64_t(std::llround(ratio ? v * 1e6 : v)), type == Short ? 2 : type == Long || ratio ? 4 : 1);
    if (ratio) append(all, 1000000, 4);
  }
  return all;
}

// The main directory starts at byte 8, the second at kBeside and the pixels at kPixels. The
// resize() calls fill the gaps with zeros but would also cut off a longer directory, so each one
// must end, with its large values, before the next place.
Ref<BWData> tiffFile(const Tags& main, const Tags& beside, const std::vector<uint8_t>& pixels) {
  std::vector<uint8_t> file{'I', 'I', 42, 0, 8, 0, 0, 0};
  const auto addDirectory = [&](const Tags& directory) {
    // A directory takes 2 bytes for the count, 12 per entry and 4 for the link to the next one;
    // values that don't fit into an entry follow from here.
    const size_t behind = file.size() + 6 + 12 * directory.size();
    std::vector<uint8_t> large;
    append(file, directory.size(), 2);
    for (const auto& [number, tag] : directory) {
      auto bytes = tag.bytes();
      append(file, number, 2);
      append(file, tag.type, 2);
      append(file, tag.numbers.size(), 4);
      // Up to 4 bytes stand in the entry itself, otherwise their offset does. The offset has to be
      // taken before large grows by this value.
      if (bytes.size() > 4) append(file, behind + large.size(), 4);
      auto& to = bytes.size() > 4 ? large : file;
      // Padding fills the four-byte field of a short value. A tag without numbers would leave that
      // field out and shift the entries behind it, so dng() removes such tags beforehand.
      bytes.resize((bytes.size() + 3) / 4 * 4);
      to.insert(to.end(), bytes.begin(), bytes.end());
    }
    append(file, 0, 4);
    file.insert(file.end(), large.begin(), large.end());
  };
  addDirectory(main);
  file.resize(kBeside);
  addDirectory(beside);
  file.resize(kPixels);
  file.insert(file.end(), pixels.begin(), pixels.end());
  return BWData::withBytes(file.data(), file.size());
}

// The camera's response to the light, scaled to a green of 1. If knowsLight is off, it is that of
// the default light, whatever light the scene really has.
LXTriple Shot::neutral() const {
  const auto n = LXMatrix3Apply(kXYZToCamera, LXChromaticityToXYZ(knowsLight ? light : Shot().light));
  return {n[0] / n[1], 1, n[2] / n[1]};
}

// Returns 0 for red, 1 for green and 2 for blue. In the 2 x 2 tile, XOR with redSite gives 0 at
// the red site, two set bits at the opposite one and a single bit at the two greens. With redSite
// 1, pixel (1, 0) gives 1 ^ 1 = 0, red, and (0, 1) gives 2 ^ 1 = 3, blue.
int Shot::colorOfSite(int x, int y) const {
  constexpr const char* kSix[] = {"110112", "112110", "201021", "112110", "110112", "021201"};
  return sixBySix ? kSix[y % 6][x % 6] - '0' : std::popcount(unsigned((2 * (y & 1) + (x & 1)) ^ redSite));
}

std::vector<uint16_t> Shot::sensor() const {
  // The matrices lead from linear sRGB to XYZ, over D50 to the light of the scene, and from there
  // to the camera's channels.
  LXMatrix3 toLight;
  LXMatrix3Invert(LXAdaptationToD50(LXChromaticityToXYZ(light)), toLight);
  const auto toD50 = LXMatrix3Multiply(LXAdaptationToD50(LXChromaticityToXYZ(Shot().light)), srgbToXYZ());
  auto toCamera = LXMatrix3Multiply(kXYZToCamera, LXMatrix3Multiply(toLight, toD50));
  // White gets the colour of the light, even if the adaptation to this light is limited.
  const auto white = LXMatrix3Apply(kXYZToCamera, LXChromaticityToXYZ(light)),
             adapted = LXMatrix3Apply(toCamera, gray(1));
  for (size_t i = 0; i < 9; i++) toCamera[i] *= white[i / 3] / adapted[i / 3];
  // The strongest channel of gray(1) fills the range exactly; the other channels stay lower, as
  // white balance hasn't been applied yet.
  const double full = std::ranges::max(LXMatrix3Apply(toCamera, gray(1)));
  // The fixed seed gives the same noise on each call, so repeated files of one shot are identical.
  Dice dice(1);
  std::vector<uint16_t> values;
  const auto add = [&](double v, double black, double white = kWhite) {
    double chance = 0;
    for (int i = 0; i < 3; i++) chance += dice.between(-1000, 1000) / 1000.0;
    // Noise added to the square root grows with the brightness, as that of light does: 0.25 with a
    // deviation of 0.01 becomes 0.51 squared, 0.2601. max() keeps colours with negative channels
    // out of the root.
    v = std::pow(std::sqrt(std::max(v / full, 0.0)) + noise * chance, 2);
    v += darkNoise * dice.between(-1000, 1000) / 1000.0;
    // Values are cut off at white but not at black, so dark noise can go below black. The black
    // level must be high enough to keep the sum from falling below 0.
    values.push_back(uint16_t(std::lround(black + (white - black) * std::min(v, 1.0))));
  };
  const int samples = redSite < 0 ? 3 : 1;
  for (int y = -covered; y < height + 2 * margin; y++)
    for (int x = -coveredColumns(); x < width + 2 * margin; x++) {
      // Covered pixels draw no random numbers, so the visible ones get the same noise with or
      // without them.
      if (x < 0 || y < 0) {
        values.insert(values.end(), size_t(samples), kBlack);
        continue;
      }
      // An empty list counts as 0, and a short one repeats its last entry.
      const auto of = [](const std::vector<double>& all, int i) {
        return all.empty() ? 0 : all[std::min(size_t(i), all.size() - 1)];
      };
      const double black = kBlack + of(columnBlacks, x) + of(rowBlacks, y);
      const int site = 2 * (y & 1) + (x & 1);
      // The scene is asked at pixel centres, with its origin at the corner of the cropped picture.
      // In the margin it therefore gets coordinates below 0 or beyond the size.
      const auto seen = LXMatrix3Apply(toCamera, scene(x - margin + 0.5, y - margin + 0.5));
      if (redSite >= 0)
        add(seen[size_t(colorOfSite(x, y))], black + of(siteBlacks, site));
      else
        for (int c = 0; c < 3; c++)
          add(seen[size_t(c)], black + of(siteBlacks, siteBlacks.size() == 12 ? 3 * site + c : c),
              whites.empty() ? kWhite : whites.at(size_t(c)));
    }
  return values;
}

Ref<BWData> Shot::dng() const {
  auto values = sensor();
  const double samples = redSite < 0 ? 3 : 1, rows = height + 2.0 * margin + covered;
  const size_t columns = size_t(width + 2 * margin + coveredColumns());
  // The function in stored may replace each value just before writing. Its column and row count
  // from the corner of the file, with covered pixels and margins included.
  for (size_t i = 0; stored && i < values.size(); i++) {
    const size_t pixel = i / size_t(samples);
    values[i] = uint16_t(std::lround(stored(values[i], int(pixel % columns), int(pixel / columns))));
  }
  Tags tags = {{254, {Long, {0}}},
               {256, {Long, {double(columns)}}},
               {257, {Long, {rows}}},
               {258, {Short, std::vector<double>(size_t(samples), 16)}},
               {259, {Short, {1}}},
               {262, {Short, {redSite < 0 ? 34892.0 : 32803}}},
               {271, tagOf(Text, "Example")},
               {272, tagOf(Text, "Test One")},
               {273, {Long, {kPixels}}},
               {274, {Short, {double(orientation)}}},
               {277, {Short, {samples}}},
               {278, {Long, {rows}}},
               {279, {Long, {2.0 * double(values.size())}}},
               {34665, {Long, {kBeside}}},
               {50706, {Byte, {1, 4, 0, 0}}},
               {50714, {Short, std::vector<double>(size_t(samples), kBlack)}},
               {50717, {Short, std::vector<double>(size_t(samples), kWhite)}},
               {50719, {Long, {double(margin), double(margin)}}},
               {50720, {Long, {double(width), double(height)}}},
               {50721, tagOf(SignedRational, kXYZToCamera)},
               {50728, tagOf(Rational, neutral())},
               {50778, {Short, {21}}}};
  if (redSite >= 0) {
    const int side = sixBySix ? 6 : 2;
    tags[33421] = {Short, {double(side), double(side)}};
    tags[33422].type = Byte;
    for (int i = 0; i < side * side; i++) tags[33422].numbers.push_back(colorOfSite(i % side, i / side));
  }
  if (covered) tags[50829] = {Long, {double(covered), double(coveredColumns()), rows, double(columns)}};
  if (pixelHeight != 1) tags[50718] = tagOf(Rational, std::vector{1.0, pixelHeight});
  if (!siteBlacks.empty()) {
    if (siteBlacks.size() >= 4) tags[50713] = {Short, {2, 2}};
    tags[50714] = tagOf(Short, siteBlacks);
    // sensor() adds these levels to kBlack, whereas the tag states the full black. The offsets of
    // columns and rows below are stored as they are.
    for (double& level : tags[50714].numbers) level += kBlack;
  }
  if (!whites.empty()) tags[50717] = tagOf(Short, whites);
  if (!columnBlacks.empty()) tags[50715] = {SignedRational, columnBlacks};
  if (!rowBlacks.empty()) tags[50716] = {SignedRational, rowBlacks};
  if (!storedOpcodes.empty()) tags[51008] = tagOf(Undefined, storedOpcodes);
  if (!linearOpcodes.empty()) tags[51009] = tagOf(Undefined, linearOpcodes);
  if (!demosaicedOpcodes.empty()) tags[51022] = tagOf(Undefined, demosaicedOpcodes);
  // Coming last, others can replace any tag set above, or remove it by giving no numbers.
  for (const auto& [number, tag] : others) tags[number] = tag;
  std::erase_if(tags, [](const auto& entry) { return entry.second.numbers.empty(); });

  std::vector<uint8_t> pixels;
  if (tileSide) {
    const size_t side = size_t(tileSide);
    std::vector<double> places;
    for (size_t top = 0; top < size_t(rows); top += side)
      for (size_t left = 0; left < columns; left += side) {
        places.push_back(double(kPixels + pixels.size()));
        for (size_t i = 0; i < side * side; i++) {
          // Tiles at the right and bottom keep their full size, with zeros beyond the picture: of
          // 64 rows, a second tile of 48 holds 16 real ones.
          const size_t x = left + i % side, y = top + i / side;
          for (size_t s = 0; s < size_t(samples); s++)
            append(pixels, x < columns && y < size_t(rows) ? values[(y * columns + x) * size_t(samples) + s] : 0, 2);
        }
      }
    for (const uint16_t tag : {273, 278, 279}) tags.erase(tag);
    tags[322] = tags[323] = {Long, {double(tileSide)}};
    tags[324] = {Long, places};
    tags[325] = {Long, std::vector<double>(places.size(), 2 * samples * tileSide * tileSide)};
  } else {
    for (const uint16_t v : values) append(pixels, v, 2);
  }
  return tiffFile(tags, {{34855, {Short, {double(sensitivity)}}}}, pixels);
}

// Turns off the settings that would alter tones, noise or edges, so that developed colours can be
// compared with those of the scene.
void makePlain(VLFilter& filter) {
  for (const char* key : {kVLInputBoostKey, kVLInputLuminanceNoiseReductionAmountKey,
                          kVLInputColorNoiseReductionAmountKey, kVLInputNoiseReductionSharpnessAmountKey})
    filter.setValue(0, key);
}

Ref<VLRAWFilter> Shot::plainFilter() const {
  const auto raw = filter();
  makePlain(*raw);
  return raw;
}

// Builds a list with a single entry. Its numbers are big-endian, unlike the rest of the file. The
// size counts the parameters alone: one whole and eight reals make 4 * (1 + 2 * 8) = 68 bytes.
std::vector<uint8_t> opcode(uint32_t id, const std::vector<uint32_t>& wholes, const std::vector<double>& reals,
                            const std::vector<uint32_t>& moreWholes, const std::vector<float>& singles) {
  std::vector<uint8_t> list;
  const auto size = uint32_t(4 * (wholes.size() + 2 * reals.size() + moreWholes.size() + singles.size()));
  for (const uint32_t v : {1u, id, 0x01030000u, 0u, size}) append(list, v, 4, true);
  for (const uint32_t v : wholes) append(list, v, 4, true);
  for (const double v : reals) append(list, std::bit_cast<uint64_t>(v), 8, true);
  for (const uint32_t v : moreWholes) append(list, v, 4, true);
  for (const float v : singles) append(list, std::bit_cast<uint32_t>(v), 4, true);
  return list;
}

// Byte 3 is the lowest of the big-endian count, so the sum of both counts must stay below 256. The
// count of the second list is skipped, and its entries follow those of the first.
std::vector<uint8_t> listOf(std::vector<uint8_t> first, const std::vector<uint8_t>& second) {
  first[3] = uint8_t(first[3] + second[3]);
  first.insert(first.end(), second.begin() + 4, second.end());
  return first;
}

// The initialiser of pixels reads width and height, so the class has to declare these two first. A
// row takes 16 * width bytes, four floats per pixel, and the extended colour space keeps values
// below 0 and above 1.
Developed::Developed(const Ref<VLImage>& image, const Ref<BWDictionary>& contextOptions)
    : width(int(image->extent().width)), height(int(image->extent().height)), pixels(size_t(width * height)) {
  EXPECT_FALSE(pixels.empty());
  VLContext::contextWithOptions(contextOptions)
      ->render(image, pixels.data(), 16 * width, image->extent(), kVLFormatRGBAf,
               LXColorSpaceCreateWithName(kLXColorSpaceExtendedLinearSRGB));
}

Color Developed::at(int x, int y) const {
  const auto& p = pixels.at(size_t(y * width + x));
  return {p[0], p[1], p[2]};
}

// The rectangle needs whole numbers and must not be empty, as the sum is divided by its area.
double Developed::mean(const LXRect& r, const Measure& measure) const {
  double sum = 0;
  for (int y = int(r.y); y < r.y + r.height; y++)
    for (int x = int(r.x); x < r.x + r.width; x++) sum += measure(at(x, y));
  return sum / (r.width * r.height);
}

double Developed::deviation(const LXRect& r, const Measure& measure) const {
  const double middle = mean(r, measure);
  return std::sqrt(mean(r, [&](const Color& c) { return std::pow(measure(c) - middle, 2); }));
}

double Developed::largestDifference(const Developed& other) const {
  if (width != other.width || height != other.height) return HUGE_VAL;
  double largest = 0;
  // The negated comparison also catches NaN, which then counts as an infinite difference, so a
  // broken pixel can't pass a limit.
  for (size_t i = 0; i < pixels.size(); i++)
    for (size_t c = 0; c < 4; c++)
      if (const double d = std::fabs(pixels[i][c] - other.pixels[i][c]); !(d <= largest))
        largest = d == d ? d : HUGE_VAL;
  return largest;
}
