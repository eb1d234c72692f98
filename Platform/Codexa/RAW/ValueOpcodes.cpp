/*
 * Changes sensor values in place as an opcode asks. correctValues copies the parameters, lets
 * Region read the area at their front, and hands the rest to the function for that opcode. This
 * function reads and checks its own numbers, then passes a small function to correctLight, which
 * turns the chosen values into linear light, calls it and stores the results. Parameters have to
 * be read in their stored order, and a failed check returns before a value is changed.
 */
#include "Codexa/RAW/ValueOpcodes.h"

#include "Work/ForEach.h"

namespace codexa {
namespace {

// Every `pitch`-th row or column from `begin` on. `skipped` ones lie before the image.
struct Steps {
  size_t begin = 0, end = 0, pitch = 1, skipped = 0;

  // Makes `pixel` the new origin and keeps the phase of the pattern. With begin 1, pitch 4 and
  // pixel 6, begin goes to 5 and 9, ends as 3, and two steps are skipped. An end before the new
  // origin becomes 0, which leaves no steps.
  void countFrom(size_t pixel) {
    for (; begin < pixel; skipped++) begin += pitch;
    begin -= pixel;
    end -= std::min(end, pixel);
  }
  // Rounds up: from 3 to 12 with a pitch of 4 there are three steps, at 3, 7 and 11.
  size_t count() const { return begin < end ? (end - begin + pitch - 1) / pitch : 0; }
  size_t at(size_t i) const { return begin + i * pitch; }
};

struct Region {
  Steps down, across;
  size_t firstPlane = 0, endPlane = 0;
  bool isMosaic = false;  // each pixel has one value, and its colour tells the plane

  Region(Fields& fields, const SensorValues& sensor, Site moved, bool ofColors)
      : isMosaic(ofColors && std::ranges::any_of(sensor.colors, [](uint8_t color) { return color > 0; })) {
    size_t planes = 0;
    // The order of this list is the order of the parameters, not that of the members.
    for (size_t* field :
         {&down.begin, &across.begin, &down.end, &across.end, &firstPlane, &planes, &down.pitch, &across.pitch})
      *field = fields.whole();
    // With a pitch of 0, countFrom might never end and count would divide by zero.
    fields.sound &= down.pitch && across.pitch;
    if (!fields.sound) return;
    down.countFrom(static_cast<size_t>(moved.row));
    across.countFrom(static_cast<size_t>(moved.column));
    // The ends can be limited to the sensor only now that they count from the image's corner.
    down.end = std::min(down.end, sensor.height);
    across.end = std::min(across.end, sensor.width);
    // A mosaic has one sample per pixel but up to three colours, so there the number of samples
    // must not limit the planes.
    endPlane = std::min({firstPlane + planes, isMosaic ? SIZE_MAX : sensor.samples, size_t{3}});
  }
};

// `correct` gets a linear value, 1 where the sensor is full, with its row, column and plane, and returns the new value.
// Rows and columns count within the region.
template <class Correct>
void correctLight(const Region& region, const SensorValues& sensor, const Correct& correct) {
  const int black = sensor.black;
  const auto range = static_cast<float>(kSensorWhite - black);
  const size_t components = sensor.samples, columns = region.across.count();
  // Rows are handled in parallel, so `correct` may only read what its calls share.
  work::forEach(region.down.count(), SIZE_MAX, [&](size_t row) {
    constexpr size_t kPeriod = SensorValues::kPeriod;
    uint16_t* values = sensor.row(region.down.at(row));
    const uint8_t* colors = &sensor.colors[region.down.at(row) % kPeriod * kPeriod];
    for (size_t plane = region.firstPlane; plane < region.endPlane; plane++)
      for (size_t column = 0; column < columns; column++) {
        const size_t x = region.across.at(column);
        if (region.isMosaic && colors[x % kPeriod] != plane) continue;
        uint16_t& value = values[region.isMosaic ? x : x * components + plane];
        // Black becomes 0 and kSensorWhite 1. A value below black gives negative light, which
        // `correct` has to expect.
        const float light = correct(static_cast<float>(value - black) / range, row, column, plane);
        value =
            static_cast<uint16_t>(std::clamp<float>(light * range + static_cast<float>(black) + 0.5f, 0, kSensorWhite));
      }
  });
}

// One axis of a gain map's grid.
struct Axis {
  size_t points = 0;
  double spacing = 0, origin = 0;

  struct Between {
    size_t before, after;
    float share;
  };
  // Finds the two grid points around the centre of each pixel. For pixel 49 of 100, with 5 points,
  // spacing 0.25 and origin 0, the share is 0.495 and the place 1.98: points 1 and 2, with 0.98 of
  // the second. Pixels outside the grid take its nearest edge. There must be at least one point,
  // or `points - 1` would wrap.
  std::vector<Between> under(const Steps& steps, size_t size) const {
    std::vector<Between> all;
    for (size_t i = 0; i < steps.count(); i++) {
      const double share = (static_cast<double>(steps.at(i)) + 0.5) / static_cast<double>(size);
      const double place =
          spacing > 0 ? std::clamp((share - origin) / spacing, 0.0, static_cast<double>(points - 1)) : 0;
      const auto before = static_cast<size_t>(place);
      all.push_back({before, std::min(before + 1, points - 1), static_cast<float>(place - std::floor(place))});
    }
    return all;
  }
};

void applyGainMap(Fields fields, const Region& region, const SensorValues& sensor) {
  Axis down, across;
  for (size_t* field : {&down.points, &across.points}) *field = fields.whole();
  for (double* field : {&down.spacing, &across.spacing, &down.origin, &across.origin}) *field = fields.real();
  const size_t mapPlanes = fields.whole();
  // Divides the bytes that are left instead of multiplying the counts, whose product could
  // overflow, and does so before the counts set the size of an allocation.
  if (!down.points || !across.points || !mapPlanes || fields.rest.size() / 4 / down.points / across.points < mapPlanes)
    return;
  std::vector<float> gains(down.points * across.points * mapPlanes);
  for (float& gain : gains) gain = fields.single();
  if (!fields.sound) return;

  const auto rows = down.under(region.down, sensor.height), columns = across.under(region.across, sensor.width);
  correctLight(region, sensor, [&](float light, size_t y, size_t x, size_t plane) {
    // If the map has fewer planes than the region, its last plane serves for the others. The
    // planes of one grid point lie side by side, hence the steps of `mapPlanes` below.
    const float* map = &gains[std::min(plane - region.firstPlane, mapPlanes - 1)];
    const auto gainAt = [&, row = rows[y]](size_t column) {
      return std::lerp(map[(row.before * across.points + column) * mapPlanes],
                       map[(row.after * across.points + column) * mapPlanes], row.share);
    };
    return light * std::lerp(gainAt(columns[x].before), gainAt(columns[x].after), columns[x].share);
  });
}

// Curves begin at black. Values below it are noise, and keep their distance from it.
template <class Curve>
void applyCurve(const Region& region, const SensorValues& sensor, const Curve& curve) {
  // Light of -0.02 gives the curve's value at 0, less 0.02. Light above 1 is taken as 1.
  correctLight(region, sensor,
               [&](float light, auto...) { return curve(std::clamp(light, 0.0f, 1.0f)) + std::min(light, 0.0f); });
}

void applyTable(Fields fields, const Region& region, const SensorValues& sensor) {
  std::vector<float> table(std::min<size_t>(fields.whole(), 65536));
  for (float& entry : table) entry = static_cast<float>(fields.bits(2)) / 65535;
  if (!fields.sound || table.empty()) return;
  // Rounds to the nearest entry, so light of 0.5 asks for entry 32768. A shorter table answers
  // with its last entry.
  applyCurve(region, sensor,
             [&](float light) { return table[std::min(static_cast<size_t>(light * 65535 + 0.5f), table.size() - 1)]; });
}

void applyPolynomial(Fields fields, const Region& region, const SensorValues& sensor) {
  constexpr size_t kMostTerms = 9;
  double terms[kMostTerms];
  // The stored number is the degree, and a polynomial has one term more than that.
  const size_t count = size_t{fields.whole()} + 1;
  if (count > kMostTerms) return;
  for (double& term : std::span(terms, count)) term = fields.real();
  if (!fields.sound) return;
  applyCurve(region, sensor, [&](float light) {
    double sum = 0;
    // Starts from the highest term. Terms 1, 2, 3 at light 0.5 give 3, then 3.5, then 2.75.
    for (size_t k = count; k-- > 0;) sum = sum * light + terms[k];
    return static_cast<float>(sum);
  });
}

// Applies a list with a number for each row or column of the region.
void applyNumbers(Fields fields, const Region& region, const SensorValues& sensor, bool perRow, bool scale) {
  const Steps& steps = perRow ? region.down : region.across;
  const size_t count = fields.whole();
  // The list also has numbers for the steps that lie before the image. They are dropped, so that
  // the first number left belongs to the region's first row or column.
  fields.take(4 * std::min(steps.skipped, count));
  if (count < steps.skipped + steps.count() || fields.rest.size() / 4 < steps.count()) return;
  std::vector<float> numbers(steps.count());
  for (float& number : numbers) number = fields.single();
  if (!fields.sound) return;
  correctLight(region, sensor, [&](float light, size_t row, size_t column, size_t) {
    const float number = numbers[perRow ? row : column];
    return scale ? light * number : light + number;
  });
}

}  // namespace

// Relies on the opcodes handled here having consecutive numbers.
bool changesValues(uint32_t id) { return id >= kMapTable && id <= kScalePerColumn; }

void correctValues(const Opcode& opcode, const SensorValues& sensor, Site moved, bool ofColors) {
  if (!changesValues(opcode.id)) return;
  Fields fields = opcode.parameters;
  const Region region(fields, sensor, moved, ofColors);
  if (!fields.sound) return;
  switch (opcode.id) {
    case kMapTable: return applyTable(fields, region, sensor);
    case kMapPolynomial: return applyPolynomial(fields, region, sensor);
    case kGainMap: return applyGainMap(fields, region, sensor);
    default:
      // The four opcodes left differ in the axis and in adding or multiplying. The second test
      // needs both scaling opcodes to have higher numbers than both that add.
      applyNumbers(fields, region, sensor, opcode.id == kDeltaPerRow || opcode.id == kScalePerRow,
                   opcode.id >= kScalePerRow);
  }
}

}  // namespace codexa
