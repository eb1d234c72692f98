// Shows luma in the colours of a table.
#include <span>

#include "filters/color/known-headroom.h"
#include "filters/color/luma-map.vlkl.h"
#include "filters/filter-kit.h"

namespace {

// Replaces each pixel by the entry of a 256-colour table that its luma selects. The tables are
// written down as a few stops, which table() fills out to a full row of pixels. VLLumaMap holds
// the shared kernel call in output() and asks its subclass for the row through lumaTable(). The
// macro at the end makes such a subclass from a list of stops.
constexpr size_t kEntries = 256;

// A colour of the table. Colours between the given ones are interpolated.
struct Stop {
  // The entries of a list must rise from 0 to 255. table() looks one stop back unless an entry
  // matches exactly, and it searches forward without checking for the end.
  int entry;
  uint8_t red, green, blue;
};
constexpr Stop kXRay[] = {{0, 242, 247, 206}, {24, 214, 219, 179}, {56, 168, 171, 132}, {107, 89, 92, 53},
                          {141, 43, 45, 8},   {166, 10, 9, 2},     {174, 0, 0, 0},      {255, 0, 0, 0}};
constexpr Stop kThermal[] = {{0, 36, 0, 26},      {5, 47, 0, 31},      {9, 77, 0, 47},      {15, 128, 0, 65},
                             {18, 156, 0, 71},    {22, 188, 0, 74},    {29, 235, 0, 67},    {33, 250, 6, 53},
                             {38, 253, 51, 50},   {40, 253, 71, 51},   {55, 253, 162, 61},  {62, 253, 201, 68},
                             {73, 251, 246, 76},  {82, 217, 255, 75},  {93, 173, 255, 70},  {117, 62, 255, 63},
                             {130, 20, 255, 65},  {142, 22, 255, 85},  {155, 23, 255, 132}, {175, 32, 255, 219},
                             {187, 35, 254, 250}, {195, 33, 233, 250}, {206, 30, 183, 248}, {225, 25, 69, 246},
                             {228, 25, 55, 246},  {233, 25, 13, 246},  {237, 25, 0, 246},   {255, 25, 0, 246}};

Ref<BWData> table(std::span<const Stop> stops) {
  std::vector<uint8_t> bytes;
  const Stop* to = stops.data();
  // The stop moves forward with i and never back, so one pass over the list is enough.
  for (int i = 0; i < int(kEntries); ++i) {
    while (to->entry < i) ++to;
    // On an exact match the stop serves as both ends. Entry 0 needs this, since no stop comes
    // before it.
    const Stop& from = to->entry == i ? *to : to[-1];
    // Entry 12 of kXRay lies between the stops 0 and 24, so t is 0.5 and its red is 242 - 14 =
    // 228.
    const double t = to->entry == i ? 0 : double(i - from.entry) / (to->entry - from.entry);
    // Adding 0.5 makes the cast round instead of cutting off. The difference is computed as an
    // int, so falling channels work too.
    const auto between = [&](uint8_t a, uint8_t b) { return static_cast<uint8_t>(a + (b - a) * t + 0.5); };
    // Blue comes first and alpha last, to match the kVLFormatBGRA8 that output() gives for these
    // bytes.
    bytes.insert(bytes.end(),
                 {between(from.blue, to->blue), between(from.green, to->green), between(from.red, to->red), 255});
  }
  return BWData::withBytes(bytes.data(), bytes.size());
}

class VLLumaMap : public VLFilter {
  VL_FILTER(VLLumaMap, VLFilter, .about = "What the filters that look a colour up by its luma have in common.")
  VL_INPUT(VLImage, inputImage);

  virtual Ref<BWData> lumaTable() const { return nullptr; }
  Ref<VLImage> output() override {
    const auto colors = lumaTable();
    if (!inputImage || !colors) return nullptr;
    // A pixel of the result needs just the same pixel of the picture, but its luma may point
    // anywhere in the table, so the table is requested whole.
    const Region region = [](int i, const LXRect& r) { return i == 0 ? r : LXRect{0, 0, kEntries, 1}; };
    // The table image is named after the subclass, which keeps the names of the different tables
    // apart.
    return kernelImage(VL::_lumaMap, inputImage->extent(), region,
                       {inputImage, tableImage(isa().name, colors, kEntries, 1, kVLFormatBGRA8)}, upToWhite());
  }
};

// Each subclass builds its table at the first call and keeps it for the life of the process. The
// reference to a heap object means that no destructor runs at exit, when other threads may still
// be rendering.
#define VL_LUMA_MAP(Self, stops, sentence)                                                                            \
  class Self final : public VLLumaMap {                                                                               \
    VL_FILTER(Self, VLLumaMap, "10", "10.11", {ColorEffect, Video, Interlaced, NonSquarePixels, StillImage, BuiltIn}, \
              sentence)                                                                                               \
    Ref<BWData> lumaTable() const override {                                                                          \
      static const auto& one = *new Ref<BWData>(table(stops));                                                        \
      return one;                                                                                                     \
    }                                                                                                                 \
  };
VL_LUMA_MAP(VLXRay, kXRay, "Shows a picture as a pale negative, like a radiograph.")
VL_LUMA_MAP(VLThermal, kThermal,
            "Shows brightness as colours, from purple for black through red, yellow and green to blue for white.")

}  // namespace
