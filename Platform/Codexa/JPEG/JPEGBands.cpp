#include "Codexa/JPEG/JPEGBands.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <utility>

extern "C" {
#include <jpeglib.h>
}

namespace {

// Two rows of each band are decoded only for their neighbours, so bands should be large. But many bands let all
// cores finish at the same time.
constexpr size_t kLeastBandRows = 8, kLeastBandPixels = 1 << 17, kMostBands = 32;

size_t bandRowsOf(const jpeg_decompress_struct& j) {
  const size_t rowPixels = size_t{j.image_width} * DCTSIZE * j.max_v_samp_factor;
  return std::max({kLeastBandRows, kLeastBandPixels / rowPixels, j.total_iMCU_rows / kMostBands});
}

// A coefficient takes as many bits as its magnitude has; a negative one is stored with these bits inverted.
int64_t takeValue(LXJPEGBitReader& reader, int bits) {
  const int64_t stored = reader.take(bits), all = (1 << bits) - 1;
  return stored > all / 2 ? stored : stored - all;
}
bool putValue(LXJPEGBitWriter& writer, const LXJPEGCodes& codes, int64_t value) {
  const int bits = std::bit_width(static_cast<uint64_t>(std::abs(value)));
  const auto code = codes.codeOf(bits);
  if (!code.length) return false;
  writer.put(code.bits, code.length);
  writer.put(static_cast<uint32_t>(value < 0 ? value + (1 << bits) - 1 : value), bits);
  return true;
}

}  // namespace

bool LXJPEGBands::suit(std::span<const uint8_t> file, const jpeg_decompress_struct& j) {
  return !j.progressive_mode && !j.arith_code && j.comps_in_scan == j.num_components &&
         j.MCU_rows_in_scan == j.total_iMCU_rows && j.total_iMCU_rows >= 2 * bandRowsOf(j) && LXFindJPEGScan(file);
}

LXJPEGBands::LXJPEGBands(std::span<const uint8_t> file, const jpeg_decompress_struct& j)
    : file_(file),
      scan_(*LXFindJPEGScan(file)),
      height_(j.image_height),
      rowHeight_(DCTSIZE * j.max_v_samp_factor),
      rows_(j.total_iMCU_rows),
      unitsInRow_(j.MCUs_per_row),
      unitsToRestart_(j.restart_interval),
      bandRows_(bandRowsOf(j)) {
  const auto codes = [&](const JHUFF_TBL* table) {
    return &codes_.try_emplace(table, std::span(table->bits).subspan<1>(), table->huffval).first->second;
  };
  for (const int component : std::span(j.MCU_membership, j.blocks_in_MCU)) {
    const jpeg_component_info& c = *j.cur_comp_info[component];
    unit_.push_back({component, codes(j.dc_huff_tbl_ptrs[c.dc_tbl_no]), codes(j.ac_huff_tbl_ptrs[c.ac_tbl_no])});
  }
  places_.push_back({LXJPEGBitReader(file.subspan(scan_.data))});
  opening_ = Opening{0, {}, places_[0].reader};
}

std::optional<LXJPEGBands::Band> LXJPEGBands::next() {
  std::unique_lock guard(lock_);
  auto opening = std::exchange(opening_, std::nullopt);
  if (!opening) return {};
  for (size_t row = opening->row + bandRows_; !opening_ && row + 2 < rows_; row++) {
    if (!findRow(row + 2)) return {};
    opening_ = openingAt(row);
  }
  if (!opening_ && !findRow(rows_)) return {};
  const size_t top = opening->row, end = opening_ ? opening_->row + 1 : rows_, first = std::exchange(first_, end);
  const uint8_t* dataEnd = places_.back().reader.place();
  guard.unlock();
  return Band{fileFrom(std::move(*opening), dataEnd), top, first, end};
}

bool LXJPEGBands::findRow(size_t row) {
  while (places_.size() <= row) {
    Place place = places_.back();
    if (!skipRow(place, places_.size() - 1)) return false;
    places_.push_back(place);
  }
  return true;
}

bool LXJPEGBands::skipRow(Place& place, size_t row) const {
  LXJPEGBitReader reader = place.reader;  // a local copy, which can stay in registers
  for (size_t done = row * unitsInRow_ + 1; done <= (row + 1) * unitsInRow_; done++) {
    for (const Block& block : unit_) {
      reader.fill();
      const auto code = block.first->next(reader);
      reader.skip(code.length);
      place.last[block.component] += takeValue(reader, code.valueBits());
      if (!code.length || !block.others->skipCoefficients(reader)) return false;
    }
    if (!unitsToRestart_ || done % unitsToRestart_ || done == rows_ * unitsInRow_) continue;
    if (!reader.passMarker(JPEG_RST0 + (done / unitsToRestart_ - 1) % 8)) return false;
    place.last = {};
  }
  place.reader = reader;
  return reader.ahead() >= 0;
}

// Begins a band at that row. Its first MCU has no predecessor, so its DC coefficients are written anew, as
// differences from 0. Returns nullopt if the Huffman table lacks a code for that, or if the file has restart
// markers and none is before that row.
std::optional<LXJPEGBands::Opening> LXJPEGBands::openingAt(size_t row) const {
  auto [reader, last] = places_[row];
  if (unitsToRestart_)
    return row * unitsInRow_ % unitsToRestart_ ? std::nullopt : std::optional(Opening{row, {}, reader});
  LXJPEGBitWriter bits;
  for (const Block& block : unit_) {
    reader.fill();
    auto code = block.first->next(reader);
    reader.skip(code.length);
    if (!putValue(bits, *block.first, std::exchange(last[block.component], 0) + takeValue(reader, code.valueBits())))
      return {};
    for (int k = 1; k < LXJPEGCodes::kBlock; k += code.advance()) {
      reader.fill();
      code = block.others->next(reader);
      bits.put(reader.take(code.length + code.valueBits()), code.length + code.valueBits());
    }
  }
  return Opening{row, std::move(bits), reader};
}

std::vector<uint8_t> LXJPEGBands::fileFrom(Opening opening, const uint8_t* end) const {
  auto& [row, bits, rest] = opening;
  std::vector<uint8_t>& file = bits.bytes;
  const size_t length = end - rest.place();
  file.reserve(scan_.data + length + length / 32);
  file.insert(file.begin(), file_.begin(), file_.begin() + scan_.data);
  scan_.setHeight(file, height_ - row * rowHeight_);
  if (unitsToRestart_ || row == 0)  // the data begin at a whole byte
    file.insert(file.end(), rest.place(), end);
  else
    bits.endWith(rest, end);
  file.insert(file.end(), {0xFF, JPEG_EOI});
  return std::move(file);
}
