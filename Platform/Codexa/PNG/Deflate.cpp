// Why not a library: ISA-L's files are 2 to 25 % larger for photos and 22 % for a page of text. libdeflate can't join
// streams, which strips on all cores need. zlib at level 6 makes files as small, but takes up to 16 times as long.
#include "Codexa/PNG/Deflate.h"

#include <isa-l/igzip_lib.h>
#include <zlib.h>

#include <array>
#include <cmath>
#include <memory>
#include <numeric>
#include <utility>

#include "Codexa/PNG/DeflateCodes.h"
#include "Codexa/PNG/DeflateMatches.h"

namespace {

using Bytes = std::span<const uint8_t>;

// Files are about as large as zlib makes them with its usual effort, in a fifth of the time.
constexpr LXDeflateEffort kForPhotographs{8, 2, 32}, kForDrawings{4, 64, 128}, kForSample{4, 16, 64};

// Literals and the lengths of matches share one set of codes, distances have their own.
constexpr size_t kEndOfBlock = 256, kFirstLength = 257, kSymbols = 286, kDistances = 30;

// A match length or distance: a symbol for its highest bits, followed by the others as extra bits (RFC 1951, 3.2.5).
struct Number {
  size_t symbol;
  uint64_t rest = 0;
  int restBits = 0;
};
Number numberOf(size_t value, int bits) {
  const int rest = std::max(0, static_cast<int>(std::bit_width(value)) - 1 - bits);
  return {(static_cast<size_t>(rest) << bits) + (value >> rest), value & ((size_t{1} << rest) - 1), rest};
}
Number lengthOf(const LXDeflateMatches::Match& m) {
  constexpr size_t kShortest = 3, kLongest = 258;
  return m.length == kLongest ? Number{kSymbols - 1 - kFirstLength} : numberOf(m.length - kShortest, 2);
}
Number distanceOf(const LXDeflateMatches::Match& m) { return numberOf(m.distance - 1, 1); }

struct Counts {
  std::array<uint32_t, kSymbols> symbols{};
  std::array<uint32_t, kDistances> distances{};

  void add(const Counts& other) {
    std::ranges::transform(symbols, other.symbols, symbols.begin(), std::plus());
    std::ranges::transform(distances, other.distances, distances.begin(), std::plus());
  }
  // The size in bits with ideal codes: the entropy.
  double bits() const { return bitsOf(symbols) + bitsOf(distances); }

 private:
  static double bitsOf(std::span<const uint32_t> counts) {
    const double all = std::accumulate(counts.begin(), counts.end(), 0.0);
    double bits = all > 0 ? all * std::log2(all) : 0;
    for (const uint32_t count : counts)
      if (count) bits -= count * std::log2(count);
    return bits;
  }
};

// Some literals, then a match. The last step that `blockOf` adds has an empty match.
struct Step {
  uint32_t literals;
  LXDeflateMatches::Match match;
};

struct Block {
  const uint8_t* bytes;
  size_t firstStep, lastStep;
  Counts counts;
  double bits = 0;

  // Merges the next block into this one if that takes fewer bits, because each block has to store its own codes.
  bool takeIn(const Block& next) {
    constexpr double kBitsOfCodes = 600;
    Counts both = counts;
    both.add(next.counts);
    const double bitsOfBoth = both.bits();
    if (bitsOfBoth > bits + next.bits + kBitsOfCodes) return false;
    counts = both;
    bits = bitsOfBoth;
    lastStep = next.lastStep;
    return true;
  }
};

struct Codes {
  std::vector<LXDeflateCode> symbols, distances;

  // The fixed Huffman codes (RFC 1951, 3.2.6).
  static const Codes& usual() {
    static const auto& codes = *new Codes([] {
      std::array<uint8_t, 288> symbols;
      std::fill(symbols.begin(), symbols.begin() + 144, 8);
      std::fill(symbols.begin() + 144, symbols.begin() + 256, 9);
      std::fill(symbols.begin() + 256, symbols.begin() + 280, 7);
      std::fill(symbols.begin() + 280, symbols.end(), 8);
      return Codes{LXDeflateCodesOf(symbols), LXDeflateCodesOf(std::vector<uint8_t>(kDistances, 5))};
    }());
    return codes;
  }
  size_t bitsFor(const Counts& counts) const {
    const auto bits = [](const auto& codes, const auto& counts) {
      return std::transform_reduce(counts.begin(), counts.end(), codes.begin(), size_t{0}, std::plus(),
                                   [](size_t count, LXDeflateCode code) { return count * code.length; });
    };
    return bits(symbols, counts.symbols) + bits(distances, counts.distances);
  }
};

// Dynamic Huffman codes (RFC 1951, 3.2.7). The block stores their lengths, with run lengths
// and Huffman codes for these.
class OwnCodes : public Codes {
 public:
  explicit OwnCodes(const Counts& counts)
      : Codes{LXDeflateCodesFor(counts.symbols, 15), LXDeflateCodesFor(counts.distances, 15)} {
    const auto used = [](const auto& codes, size_t least) {
      size_t count = codes.size();
      while (count > least && !codes[count - 1].length) count--;
      return count;
    };
    symbolCount_ = used(symbols, kFirstLength);
    distanceCount_ = used(distances, 1);
    std::vector<uint8_t> lengths;
    for (size_t i = 0; i < symbolCount_; i++) lengths.push_back(symbols[i].length);
    for (size_t i = 0; i < distanceCount_; i++) lengths.push_back(distances[i].length);
    for (size_t i = 0; i < lengths.size();) {
      const auto end = std::find_if(lengths.begin() + i, lengths.end(), [&](uint8_t l) { return l != lengths[i]; });
      addRun(lengths[i], end - lengths.begin() - i);
      i = end - lengths.begin();
    }
    std::array<uint32_t, 19> lengthCounts{};
    for (const Number& step : steps_) lengthCounts[step.symbol]++;
    lengthCodes_ = LXDeflateCodesFor(lengthCounts, 7);
    lengthCodeCount_ = std::size(kOrder);
    while (lengthCodeCount_ > 4 && !lengthCodes_[kOrder[lengthCodeCount_ - 1]].length) lengthCodeCount_--;
  }

  size_t bits() const {
    size_t sum = 14 + 3 * lengthCodeCount_;
    for (const Number& step : steps_) sum += lengthCodes_[step.symbol].length + step.restBits;
    return sum;
  }

  void write(LXDeflateBits& bits) const {
    bits.put(symbolCount_ - kFirstLength, 5);
    bits.put(distanceCount_ - 1, 5);
    bits.put(lengthCodeCount_ - 4, 4);
    bits.flush();
    for (size_t i = 0; i < lengthCodeCount_; i++) {
      bits.put(lengthCodes_[kOrder[i]].length, 3);
      bits.flush();
    }
    for (const Number& step : steps_) {
      bits.put(lengthCodes_[step.symbol]);
      bits.put(step.rest, step.restBits);
      bits.flush();
    }
  }

 private:
  static constexpr uint8_t kOrder[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

  void addRun(uint8_t length, size_t count) {
    if (length) steps_.push_back({length}), count--;
    const size_t most = length ? 6 : 138;
    for (size_t part; count >= 3; count -= part) {
      part = std::min(count, most);
      steps_.push_back(length       ? Number{16, part - 3, 2}
                       : part <= 10 ? Number{17, part - 3, 3}
                                    : Number{18, part - 11, 7});
    }
    steps_.insert(steps_.end(), count, {length});
  }

  size_t symbolCount_, distanceCount_, lengthCodeCount_;
  std::vector<Number> steps_;
  std::vector<LXDeflateCode> lengthCodes_;
};

void write(Block block, const std::vector<Step>& steps, LXDeflateBits& bits) {
  constexpr int kUsualCodes = 1 << 1, kOwnCodes = 2 << 1;
  block.counts.symbols[kEndOfBlock] = 1;
  const OwnCodes own(block.counts);
  const bool usual = Codes::usual().bitsFor(block.counts) <= own.bits() + own.bitsFor(block.counts);
  const Codes& codes = usual ? Codes::usual() : own;
  bits.put(usual ? kUsualCodes : kOwnCodes, 3);
  if (!usual) own.write(bits);
  const LXDeflateCode* symbols = codes.symbols.data();
  const uint8_t* next = block.bytes;
  for (const Step& step : std::span(steps).subspan(block.firstStep, block.lastStep - block.firstStep)) {
    const uint8_t* end = next + step.literals;
    for (; next + 3 <= end; next += 3) {
      for (int i = 0; i < 3; i++) bits.put(symbols[next[i]]);
      bits.flush();
    }
    while (next < end) bits.put(symbols[*next++]);
    bits.flush();
    if (!step.match.length) continue;
    const Number length = lengthOf(step.match), distance = distanceOf(step.match);
    bits.put(symbols[kFirstLength + length.symbol]);
    bits.put(length.rest, length.restBits);
    bits.put(codes.distances[distance.symbol]);
    bits.flush();
    bits.put(distance.rest, distance.restBits);
    bits.flush();
    next += step.match.length;
  }
  bits.put(symbols[kEndOfBlock]);
  bits.flush();
}

Block blockOf(Bytes bytes, size_t from, size_t end, LXDeflateMatches& matches, size_t content,
              std::vector<Step>& steps) {
  Block block{bytes.data() + from, steps.size()};
  const size_t last = bytes.size() - std::min(bytes.size(), LXDeflateMatches::kAhead), searched = std::min(end, last);
  size_t literals = from;
  const auto add = [&](size_t to, LXDeflateMatches::Match match) {
    for (size_t i = literals; i < to; i++) block.counts.symbols[bytes[i]]++;
    steps.push_back({static_cast<uint32_t>(to - literals), match});
  };
  LXDeflateMatches::Match held;
  for (size_t at = from; at < searched;) {
    const auto match = held.length ? std::exchange(held, {}) : matches.find(at, end - at);
    // Lazy matching: a match that begins one byte later may be longer.
    if (match.length && match.length < content && at + 1 < searched)
      held = matches.find(at + 1, end - at - 1, match.length);
    if (!match.length || held.length) {
      constexpr size_t kPatience = 256;  // after a long stretch without a match, positions are skipped
      at += held.length ? 1 : 1 + (at - literals) / kPatience;
      continue;
    }
    add(at, match);
    block.counts.symbols[kFirstLength + lengthOf(match).symbol]++;
    block.counts.distances[distanceOf(match).symbol]++;
    literals = at + match.length;
    for (at += 2; at < std::min(literals, last); at += match.length > 64 ? 8 : 1) matches.enter(at);
    at = literals;
  }
  add(end, {});
  block.lastStep = steps.size();
  block.bits = block.counts.bits();
  return block;
}

// Appends blocks, none of them final.
void deflate(Bytes bytes, LXDeflateEffort effort, LXDeflateBits& bits) {
  constexpr size_t kStretch = 1 << 14;
  LXDeflateMatches matches(bytes, effort);
  std::optional<Block> block;
  std::vector<Step> steps;
  for (size_t at = 0; at < bytes.size(); at += kStretch) {
    Block next = blockOf(bytes, at, std::min(at + kStretch, bytes.size()), matches, effort.content, steps);
    if (block && block->takeIn(next)) continue;
    if (block) write(*block, steps, bits);
    block = next;
  }
  if (block) write(*block, steps, bits);
}

size_t mostBytesOf(size_t count) { return count + count / 8 + 1024; }

size_t sizeWith(Bytes bytes, LXDeflateEffort effort) {
  std::vector<uint8_t> out(mostBytesOf(bytes.size()));
  LXDeflateBits bits(out.data());
  deflate(bytes, effort, bits);
  return bits.end() - out.data();
}

// Compresses a sample from the middle as a photograph and as a drawing, and chooses the effort by the sizes.
LXDeflateEffort effortFor(Bytes bytes) {
  constexpr size_t kSample = 1 << 14;
  const Bytes sample = bytes.size() <= kSample ? bytes : bytes.subspan((bytes.size() - kSample) / 2, kSample);
  const size_t ofDrawing = sizeWith(sample, kForSample), ofPhotograph = sizeWith(sample, kForPhotographs);
  const bool soonDone = ofDrawing < sample.size() / 12, worthIt = ofDrawing < ofPhotograph / 20 * 19;
  return soonDone || worthIt ? kForDrawings : kForPhotographs;
}

}  // namespace

std::vector<uint8_t> LXDeflatePiece(Bytes bytes) {
  const auto out = std::make_unique_for_overwrite<uint8_t[]>(mostBytesOf(bytes.size()));
  LXDeflateBits bits(out.get());
  deflate(bytes, effortFor(bytes), bits);
  bits.put(0, 3);  // an empty stored block, which fills up the last byte; then its LEN and NLEN
  uint8_t* end = bits.end();
  for (const uint8_t byte : {0, 0, 0xFF, 0xFF}) *end++ = byte;
  return {out.get(), end};
}

std::vector<uint8_t> LXDeflate(Bytes bytes) {
  std::vector<uint8_t> out(mostBytesOf(bytes.size()));
  LXDeflateBits bits(out.data());
  bits.put(0x0178, 16);
  deflate(bytes, effortFor(bytes), bits);
  bits.put(0b011, 10);  // an empty final block
  out.resize(bits.end() - out.data());
  const uint32_t sum = isal_adler32(1, bytes.data(), bytes.size());
  for (int shift = 24; shift >= 0; shift -= 8) out.push_back(static_cast<uint8_t>(sum >> shift));
  return out;
}

std::optional<std::vector<uint8_t>> LXInflate(std::span<const uint8_t> bytes, size_t most) {
  constexpr size_t kFirst = 1 << 12;
  z_stream stream{};
  if (bytes.size() > UINT32_MAX || inflateInit(&stream) != Z_OK) return {};
  stream.next_in = const_cast<uint8_t*>(bytes.data());
  stream.avail_in = static_cast<uInt>(bytes.size());
  std::vector<uint8_t> out;
  int result = Z_OK;
  while (result == Z_OK && out.size() <= most) {
    const size_t done = out.size();
    out.resize(std::max(kFirst, std::min(2 * done, most + 1)));
    stream.next_out = out.data() + done;
    stream.avail_out = static_cast<uInt>(out.size() - done);
    result = inflate(&stream, Z_NO_FLUSH);
    out.resize(out.size() - stream.avail_out);
  }
  inflateEnd(&stream);
  if (result != Z_STREAM_END || out.size() > most) return {};
  return out;
}
