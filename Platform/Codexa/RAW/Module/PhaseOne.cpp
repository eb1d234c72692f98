/*
 * Checks a file's correction entries for zero divisors and for grids that run past the end.
 * areCorrectionsSound walks the list of entries and picks a check by each one's tag. Numbers reads
 * the values for it, with offsets counted from the block's start and in the block's own byte
 * order.
 */
#include "PhaseOne.h"

#include <cstdint>

namespace {

class Numbers {
 public:
  Numbers(codexa::File file, size_t place) : file_(file.subspan(std::min(place, file.size()))) {
    // 0x4949 reads the same in either order, so this works before the order is known.
    isLittleEndian_ = number(0, 2) == 0x4949;
  }
  // Returns ones behind the end, as LibRaw does.
  uint32_t number(size_t at, size_t size) const {
    uint32_t v = 0;
    for (size_t i = 0; i < size; i++) {
      const size_t place = at + (isLittleEndian_ ? size - 1 - i : i);
      v = v << 8 | (place < file_.size() ? file_[place] : 0xFF);
    }
    return v;
  }
  size_t size() const { return file_.size(); }

 private:
  codexa::File file_;
  bool isLittleEndian_ = false;
};

bool hasDivisors(const Numbers& all, size_t place) {
  constexpr size_t kQuadrants = 4, kCurveBytes = 64;
  for (size_t i = 1; i <= kQuadrants; i++)
    if (uint16_t(all.number(place + i * kCurveBytes - 4, 4)) == 0) return false;
  return true;
}

// Whether the file has a whole grid of corrections, with `pointBytes` bytes for each of its points.
bool hasWholeGrid(const Numbers& all, size_t place, size_t pointBytes) {
  constexpr size_t kHead = 16;
  const auto points = [&](size_t side) {
    const size_t length = all.number(place + side, 2), step = all.number(place + side + 4, 2);
    // A partial step counts as a point: length 100 with step 32 gives 131 / 32 = 4. A step of 0
    // gives no points instead of a division by zero.
    return step ? (length + step - 1) / step : 0;
  };
  return place + kHead + points(4) * points(6) * pointBytes <= all.size();
}

}  // namespace

bool areCorrectionsSound(codexa::File file, size_t place) {
  constexpr size_t kHead = 8, kEntry = 12;
  const Numbers all(file, place);
  const size_t list = all.number(kHead, 4), count = all.number(list, 4);
  // This also bounds the loop. If the list's offset is past the end, the count reads as 0xFFFFFFFF
  // and fails here.
  if (list + kHead + count * kEntry > all.size()) return false;
  for (size_t i = 0; i < count; i++) {
    const size_t entry = list + kHead + i * kEntry, data = all.number(entry + 8, 4);
    switch (all.number(entry, 4)) {
      case 0x41F:
        if (!hasDivisors(all, data)) return false;
        break;
      case 0x401:
      case 0x40B:
        if (!hasWholeGrid(all, data, 4)) return false;
        break;
      case 0x410:
      case 0x416:
        if (!hasWholeGrid(all, data, 2)) return false;
    }
  }
  return true;
}
