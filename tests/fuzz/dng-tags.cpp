// The tags of a DNG file, read without LibRaw, because it would refuse most of the fuzzer's files.
#include "Codexa/RAW/DNGTags.h"
#include "Framework/features/raw/shots.h"
#include "fuzz/search.h"

// Feeds any bytes to the reader of the tags, then passes what it read to the steps that use it, up
// to correcting sensor values. Results are dropped, so only a crash or a fuzzer limit fails a run.
// The samples start the search from files with different opcode lists.
constexpr int kSide = 32;

std::vector<Ref<BWData>> samples() {
  Shot shot{.scene = [](double, double) { return gray(0.2); }, .width = kSide, .height = kSide};
  std::vector<Ref<BWData>> files{shot.dng()};
  shot.demosaicedOpcodes = opcode(1, {1}, {1, -0.06, 0, 0, 0.01, 0.01, 0.5, 0.5});
  shot.storedOpcodes = opcode(5, {0, 1, 1, 4, 5, 6, 7, 8, 9}, {});
  shot.linearOpcodes = opcode(3, {}, {0.5, 0, 0, 0, 0, 0.5, 0.5});
  files.push_back(shot.dng());
  // Replaces only the linear list, so this file still carries the other two lists set above.
  shot.linearOpcodes = opcode(9, {0, 0, kSide, kSide, 0, 1, 1, 1, 1, 2}, {1, 1, 0, 0}, {1}, {1, 2});
  files.push_back(shot.dng());
  shot.demosaicedOpcodes = shot.linearOpcodes;
  files.push_back(shot.dng());
  return files;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  LXTIFFMayBeRAW({data, size});
  const LXDNGTags tags({data, size}, LXReadTags({data, size}).main);
  LXDevelopment development;
  development.shot = {
      .width = kSide, .height = kSide, .crop = {.width = kSide, .height = kSide}, .red = codexa::Site{}};
  tags.describe(development);
  development.described(make<BWDictionary>(), nullptr);
  tags.unevenBlack(development.shot);
  tags.badPixels();
  // Holds exactly 32 × 32 = 1024 values, matching the shot and the sensor, so a correction that
  // goes beyond them leaves the buffer.
  std::vector<uint16_t> values(kSide * kSide, codexa::kSensorWhite / 2);
  codexa::SensorValues sensor{values.data(), kSide, kSide, 1, kSide};
  sensor.colors[0] = 2;
  if (const auto correct = tags.correction(development.shot)) correct(sensor);
  return 0;
}
