#include "Codexa/RAW/DNGTags.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "Basework/Log.h"
#include "Work/ForEach.h"

namespace {

constexpr uint16_t kSubfileType = 254, kPhotometric = 262, kSubdirectories = 330, kDNGVersion = 50706;
constexpr uint16_t kActiveArea = 50829;
constexpr uint16_t kCropOrigin = 50719, kCropSize = 50720, kStoredOpcodes = 51008, kLinearOpcodes = 51009,
                   kDemosaicedOpcodes = 51022;
constexpr size_t kMostDirectories = 16, kMostOpcodes = 32;
enum OpcodeID : uint32_t {
  kWarpRectilinear = 1,
  kFixVignetteRadial = 3,
  kFixBadPixelsConstant = 4,
  kFixBadPixelsList = 5,
  kGainMap = 9
};
constexpr const char* kOpcodeNames[] = {
    "an unknown correction", "WarpRectilinear", "WarpFisheye", "FixVignetteRadial", "FixBadPixelsConstant",
    "FixBadPixelsList",      "TrimBounds",      "MapTable",    "MapPolynomial",     "GainMap",
    "DeltaPerRow",           "DeltaPerColumn",  "ScalePerRow", "ScalePerColumn",    "WarpRectilinear2"};
constexpr struct {
  uint16_t list;
  OpcodeID id;
} kApplied[] = {{kStoredOpcodes, kFixBadPixelsConstant}, {kStoredOpcodes, kFixBadPixelsList},
                {kLinearOpcodes, kFixVignetteRadial},    {kLinearOpcodes, kGainMap},
                {kDemosaicedOpcodes, kWarpRectilinear},  {kDemosaicedOpcodes, kFixVignetteRadial}};

double numberOf(const LXTagDirectory& tags, uint16_t tag) {
  const auto found = tags.find(tag);
  return found == tags.end() ? 0 : found->second.number();
}
bool holdsSensorValues(const LXTagDirectory& tags) {
  constexpr double kMosaic = 32803, kLinearRaw = 34892;
  return numberOf(tags, kPhotometric) == kMosaic || numberOf(tags, kPhotometric) == kLinearRaw;
}

// The directory beside the main one that has the full picture as the sensor saw it.
LXTagDirectory sensorDirectory(std::span<const uint8_t> file, const LXTagDirectory& main) {
  if (const auto places = main.find(kSubdirectories); places != main.end())
    for (size_t i = 0; i < std::min(places->second.count(), kMostDirectories); i++) {
      auto tags = LXReadTagDirectory(file, static_cast<size_t>(BWNumber::truncated(places->second.number(i))));
      if (holdsSensorValues(tags) && numberOf(tags, kSubfileType) == 0) return tags;
    }
  return {};
}

// A finished one in full size, which LibRaw would take for a mosaic.
bool isGrayPicture(const LXTagDirectory& main) {
  return main.contains(kPhotometric) && numberOf(main, kPhotometric) <= 1 && numberOf(main, kSubfileType) == 0 &&
         !main.contains(kDNGVersion);
}

// Opcodes are big-endian in every file. Past the end there are zeroes, and the reader is no longer sound.
struct Fields {
  std::span<const uint8_t> rest;
  bool sound = true;

  std::span<const uint8_t> take(size_t count) {
    sound &= count <= rest.size();
    const auto taken = rest.first(sound ? count : 0);
    rest = rest.subspan(taken.size());
    return taken;
  }
  uint64_t bits(size_t count) {
    uint64_t v = 0;
    for (const uint8_t byte : take(count)) v = v << 8 | byte;
    return v;
  }
  uint32_t whole() { return static_cast<uint32_t>(bits(4)); }
  float single() { return checked(std::bit_cast<float>(whole())); }
  double real() { return checked(std::bit_cast<double>(bits(8))); }
  template <class T>
  T checked(T v) {
    sound &= std::fabs(v) < 1e6;
    return sound ? v : 0;
  }
};

struct Opcode {
  uint32_t id;
  bool isOptional;
  Fields parameters;
};
std::vector<Opcode> opcodes(std::span<const uint8_t> list) {
  std::vector<Opcode> found;
  Fields fields{list};
  for (size_t left = std::min<size_t>(fields.whole(), kMostOpcodes); left > 0; left--) {
    const uint32_t id = fields.whole();
    fields.take(4);  // version
    const bool isOptional = fields.whole() & 1;
    const auto parameters = fields.take(fields.whole());
    if (fields.sound) found.push_back({id, isOptional, {parameters}});
  }
  return found;
}
// The parameters of each opcode of that kind.
std::vector<Fields> opcodes(std::span<const uint8_t> list, OpcodeID wanted) {
  std::vector<Fields> found;
  for (const auto& opcode : opcodes(list))
    if (opcode.id == wanted) found.push_back(opcode.parameters);
  return found;
}

// Radii count up to the farthest corner.
LXLensCorrection::Circle readCircle(Fields& fields, const codexa::RAWShot& shot) {
  const double width = static_cast<double>(shot.width), height = static_cast<double>(shot.height);
  const double x = fields.real() * width, y = fields.real() * height;
  return {x, y, std::hypot(std::max(x, width - x), std::max(y, height - y))};
}

// Fills a column of the table with a polynomial in the square of the radius.
void tabulate(codexa::RadialTable& table, size_t column, std::span<const double> coefficients) {
  table.resize(codexa::kRadialSteps + 1, {1, 1, 1, 1});
  for (size_t step = 0; step < table.size(); step++) {
    const double square = std::pow(static_cast<double>(step) / codexa::kRadialSteps, 2);
    double sum = 0;
    for (size_t k = coefficients.size(); k-- > 0;) sum = sum * square + coefficients[k];
    table[step][column] = static_cast<float>(sum);
  }
}

void readWarp(Fields fields, const codexa::RAWShot& shot, LXLensCorrection& lens) {
  const size_t planes = fields.whole();
  if (planes != 1 && planes != 3) return;
  double terms[3][6];  // four radial ones, two tangential ones
  for (size_t plane = 0; plane < planes; plane++)
    for (double& term : terms[plane]) term = fields.real();
  const auto circle = readCircle(fields, shot);
  if (!fields.sound) return;
  for (size_t c = 0; c < 3; c++) tabulate(lens.table, c, {terms[c % planes], 4});
  lens.tangential = {terms[1 % planes][4], terms[1 % planes][5]};
  lens.distortion = circle;
}

void readVignette(Fields fields, const codexa::RAWShot& shot, LXLensCorrection& lens) {
  double terms[6] = {1};
  for (double& term : std::span(terms).subspan(1)) term = fields.real();
  const auto circle = readCircle(fields, shot);
  if (!fields.sound) return;
  tabulate(lens.table, 3, terms);
  lens.vignette = circle;
}

// One direction of a gain map.
struct Axis {
  size_t begin = 0, end = 0, pitch = 0, points = 0;
  double spacing = 0, origin = 0;

  void countFrom(size_t pixel) {
    while (begin < pixel) begin += pitch;
    begin -= pixel;
    end -= std::min(end, pixel);
  }

  struct Between {
    size_t before, after;
    float share;
  };
  Between at(size_t pixel, size_t size) const {
    const double share = (static_cast<double>(pixel) + 0.5) / static_cast<double>(size);
    const double place = spacing > 0 ? std::clamp((share - origin) / spacing, 0.0, static_cast<double>(points - 1)) : 0;
    const auto before = static_cast<size_t>(place);
    return {before, std::min(before + 1, points - 1), static_cast<float>(place - std::floor(place))};
  }
};

void applyGainMap(Fields fields, const LXDecodedPixels& sensor, codexa::Site moved) {
  Axis down, across;
  size_t firstPlane, planes;
  for (size_t* field : {&down.begin, &across.begin, &down.end, &across.end, &firstPlane, &planes, &down.pitch,
                        &across.pitch, &down.points, &across.points})
    *field = fields.whole();
  for (double* field : {&down.spacing, &across.spacing, &down.origin, &across.origin}) *field = fields.real();
  const size_t mapPlanes = fields.whole();
  if (!down.pitch || !across.pitch || !down.points || !across.points || !mapPlanes ||
      fields.rest.size() / 4 / down.points / across.points < mapPlanes)
    return;
  down.countFrom(static_cast<size_t>(moved.row));
  across.countFrom(static_cast<size_t>(moved.column));
  std::vector<float> gains(down.points * across.points * mapPlanes);
  for (float& gain : gains) gain = fields.single();
  const size_t bottom = std::min(down.end, sensor.height()), right = std::min(across.end, sensor.width());
  if (!fields.sound || down.begin >= bottom) return;

  std::vector<Axis::Between> columns;
  for (size_t x = across.begin; x < right; x += across.pitch) columns.push_back(across.at(x, sensor.width()));
  const size_t components = sensor.kind().components(),
               endPlane = std::min({firstPlane + planes, components, size_t{3}});
  work::forEach((bottom - down.begin + down.pitch - 1) / down.pitch, SIZE_MAX, [&](size_t index) {
    const size_t y = down.begin + index * down.pitch;
    const auto rows = down.at(y, sensor.height());
    auto* values = reinterpret_cast<uint16_t*>(sensor.row(y));
    for (size_t plane = firstPlane; plane < endPlane; plane++) {
      const float* map = &gains[std::min(plane - firstPlane, mapPlanes - 1)];
      const auto gainAt = [&](size_t column) {
        return std::lerp(map[(rows.before * across.points + column) * mapPlanes],
                         map[(rows.after * across.points + column) * mapPlanes], rows.share);
      };
      for (size_t i = 0; i < columns.size(); i++) {
        uint16_t& value = values[(across.begin + i * across.pitch) * components + plane];
        const float gain = std::lerp(gainAt(columns[i].before), gainAt(columns[i].after), columns[i].share);
        const float lit = static_cast<float>(value - codexa::kSensorBlack) * gain + codexa::kSensorBlack;
        value = static_cast<uint16_t>(std::clamp<float>(lit + 0.5f, 0, codexa::kSensorWhite));
      }
    }
  });
}

}  // namespace

bool LXTIFFIsRAW(std::span<const uint8_t> file) {
  if (file.size() > 10 && file[8] == 'C' && file[9] == 'R') return true;  // the mark of CR2
  const auto main = LXReadTags(file).main;
  return holdsSensorValues(main) || main.contains(kDNGVersion) || !sensorDirectory(file, main).empty();
}

bool LXTIFFMayBeRAW(std::span<const uint8_t> file) {
  if (LXTIFFIsRAW(file)) return true;
  const auto main = LXReadTags(file).main;
  return !isGrayPicture(main) &&
         (!main.contains(kPhotometric) || main.contains(kSubdirectories) || numberOf(main, kSubfileType) == 1);
}

LXDNGTags::LXDNGTags(std::span<const uint8_t> file, const LXTagDirectory& main) {
  if (!main.contains(kDNGVersion)) return;
  if (!holdsSensorValues(main)) tags_ = sensorDirectory(file, main);
  tags_.insert(main.begin(), main.end());
}

bool LXDNGTags::areFloatingPoint() const {
  constexpr uint16_t kSampleFormat = 339;
  constexpr double kFloatingPoint = 3;
  return numberOf(tags_, kSampleFormat) == kFloatingPoint;
}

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

// Everything in the file counts from the corner of the active area, but LibRaw lets mosaics begin at even pixels.
codexa::Site LXDNGTags::moved(const codexa::RAWShot& shot) const {
  const auto area = numbers(kActiveArea);
  if (area.size() != 4) return {};
  const auto behind = [](int corner, double told) { return corner - told == 1 ? 1 : 0; };
  return {behind(shot.corner.column, area[1]), behind(shot.corner.row, area[0])};
}

void LXDNGTags::describe(LXDevelopment& d) const {
  d.readColors([&](uint16_t tag, const char*) { return numbers(tag); });

  auto origin = numbers(kCropOrigin), size = numbers(kCropSize);
  origin.resize(2);
  size.resize(2);
  const auto pixels = [](double v) { return static_cast<size_t>(v > 0 ? std::min(v + 0.5, 1e9) : 0); };
  codexa::Area crop{pixels(origin[0]), pixels(origin[1]), pixels(size[0]), pixels(size[1])};
  const auto move = [](size_t& begin, size_t& length, int by) {
    if (by && begin)
      begin--;
    else if (by && length)
      length--;
  };
  const auto by = moved(d.shot);
  move(crop.left, crop.width, by.column);
  move(crop.top, crop.height, by.row);
  if (crop.width && crop.height && crop.left + crop.width <= d.shot.width && crop.top + crop.height <= d.shot.height)
    d.shot.crop = crop;

  for (const auto& fields : opcodes(bytes(kDemosaicedOpcodes), kWarpRectilinear)) readWarp(fields, d.shot, d.lens);
  for (const uint16_t list : {kLinearOpcodes, kDemosaicedOpcodes})
    for (const auto& fields : opcodes(bytes(list), kFixVignetteRadial)) readVignette(fields, d.shot, d.lens);
  d.lens.expected = !d.lens.table.empty();
  tellOfSkippedOpcodes();
}

void LXDNGTags::tellOfSkippedOpcodes() const {
  for (const uint16_t list : {kStoredOpcodes, kLinearOpcodes, kDemosaicedOpcodes})
    for (const auto& opcode : opcodes(bytes(list)))
      if (std::ranges::none_of(kApplied, [&](const auto& a) { return a.list == list && a.id == opcode.id; }))
        BWLog("codexa", "raw")
            .log(opcode.isOptional ? BWLog::Info : BWLog::Default, "The RAW file asks for %s, which isn't applied.",
                 kOpcodeNames[opcode.id < std::size(kOpcodeNames) ? opcode.id : 0]);
}

codexa::BadPixels LXDNGTags::badPixels() const {
  codexa::BadPixels bad;
  for (auto fields : opcodes(bytes(kStoredOpcodes), kFixBadPixelsConstant)) {
    const uint32_t value = fields.whole();
    if (fields.sound) bad.value = value;
  }
  for (auto fields : opcodes(bytes(kStoredOpcodes), kFixBadPixelsList)) {
    fields.whole();  // the mosaic's phase
    const size_t points = fields.whole(), areas = fields.whole();
    for (size_t i = 0; fields.sound && i < points + areas; i++) {
      const size_t top = fields.whole(), left = fields.whole();
      const size_t bottom = i < points ? top + 1 : fields.whole(), right = i < points ? left + 1 : fields.whole();
      if (fields.sound && top < bottom && left < right) bad.areas.push_back({left, top, right - left, bottom - top});
    }
  }
  return bad;
}

codexa::UnevenBlack LXDNGTags::unevenBlack(const codexa::RAWShot& shot) const {
  constexpr uint16_t kColumns = 50715, kRows = 50716;
  const auto levels = [&](uint16_t tag) {
    const auto all = numbers(tag, SIZE_MAX);
    return std::vector<float>(all.begin(), all.end());
  };
  return {levels(kColumns), levels(kRows), moved(shot)};
}

void LXDNGTags::applyGainMaps(const LXDecodedPixels& sensor, const codexa::RAWShot& shot) const {
  for (const auto& fields : opcodes(bytes(kLinearOpcodes), kGainMap)) applyGainMap(fields, sensor, moved(shot));
}
