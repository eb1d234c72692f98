#include "LossyChunks.h"

#include <ImfChannelList.h>
#include <ImfHeader.h>
#include <ImfTileDescription.h>
#include <strings.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

// How DWA compresses a channel: without loss, by DCT in blocks, or by run lengths.
enum Scheme : uint8_t { Unknown, Blocks, Runs };

// The scheme for channels of this name, without their layer, and this type.
struct Rule {
  std::string name;
  Scheme scheme;
  bool anyCase;
  int type;
};

// DWA's rules for chunks of version 0 and 1. Newer chunks contain their own rules.
std::vector<Rule> usualRules() {
  std::vector<Rule> rules;
  for (const char* name : {"r", "red", "g", "grn", "green", "b", "blu", "blue", "y", "by", "ry"})
    for (const int type : {Imf::HALF, Imf::FLOAT}) rules.push_back({name, Blocks, true, type});
  for (const int type : {Imf::UINT, Imf::HALF, Imf::FLOAT}) rules.push_back({"a", Runs, true, type});
  return rules;
}

class Reader {
 public:
  Reader(const char* data, size_t size) : data_(data), end_(data + size) {}
  template <class T>
  T read() {
    T value;
    if (static_cast<size_t>(end_ - data_) < sizeof value) throw std::out_of_range("too short");
    std::memcpy(&value, data_, sizeof value);
    data_ += sizeof value;
    return value;
  }
  std::string readName() {
    std::string name;
    while (const char c = read<char>()) name += c;
    return name;
  }
  const char* place() const { return data_; }

 private:
  const char *data_, *const end_;
};

std::vector<Rule> readRules(Reader& reader) {
  std::vector<Rule> rules;
  const char* end = reader.place();
  for (end += reader.read<uint16_t>(); reader.place() < end;) {
    const std::string name = reader.readName();
    const auto packing = reader.read<uint8_t>(), type = reader.read<uint8_t>();
    rules.push_back({name, static_cast<Scheme>(packing >> 2 & 3), (packing & 1) != 0, type});
  }
  return rules;
}

Scheme schemeOf(const std::string& channel, int type, const std::vector<Rule>& rules) {
  const std::string name = channel.substr(channel.rfind('.') + 1);
  Scheme scheme = Unknown;  // if several rules fit, the last one applies
  for (const Rule& r : rules)
    if (r.type == type && (r.anyCase ? strcasecmp(r.name.c_str(), name.c_str()) == 0 : r.name == name))
      scheme = r.scheme;
  return scheme;
}

// How many columns or rows of a channel lie between two pixels; with subsampling there are fewer.
uint64_t samplesIn(int first, int last, int sampling) {
  return static_cast<uint64_t>(std::floor(1.0 * last / sampling) - std::ceil(1.0 * first / sampling) + 1);
}

struct Needed {
  uint64_t bytes[3] = {}, blocks = 0;  // the uncompressed bytes of each Scheme, and the DCT blocks

  Needed(const Imf::ChannelList& channels, const Imath::Box2i& part, const std::vector<Rule>& rules) {
    for (auto c = channels.begin(); c != channels.end(); ++c) {
      const Imf::Channel& channel = c.channel();
      const uint64_t width = samplesIn(part.min.x, part.max.x, channel.xSampling),
                     height = samplesIn(part.min.y, part.max.y, channel.ySampling);
      const Scheme scheme = schemeOf(c.name(), channel.type, rules);
      bytes[scheme] += width * height * (channel.type == Imf::HALF ? 2 : 4);
      if (scheme == Blocks) blocks += (width + 7) / 8 * ((height + 7) / 8);
    }
  }
};

void check(const Imf::ChannelList& channels, const Imath::Box2i& part, const char* data, int size) {
  if (static_cast<uint64_t>(size) >= Needed(channels, part, {}).bytes[Unknown]) return;  // stored uncompressed
  Reader reader(data, static_cast<size_t>(size));
  struct Told {
    uint64_t version, unknownBytes, unknownPacked, detailsPacked, meansPacked, runsPacked, runsUnpacked, runsBytes,
        details, means, packing;
  };
  const Told told = reader.read<Told>();
  const Needed needed(channels, part, told.version < 2 ? usualRules() : readRules(reader));
  if (needed.bytes[Unknown] > told.unknownBytes || needed.bytes[Runs] > told.runsBytes || needed.blocks > told.means)
    throw std::out_of_range("channels without data");
}

// Returns the compressed data of a tile. The library would return tiles in the order in which they are stored,
// whichever you ask for. The table of offsets begins with the largest level, row by row.
const char* tileData(codexa::File file, size_t places, int tile, int& size) {
  constexpr size_t kCoordinates = 16;
  const bool several = file[5] & 0x10;  // a multi-part file, in which each chunk begins with its part number
  const auto* bytes = reinterpret_cast<const char*>(file.data());
  const auto at = [&](size_t place) {
    if (place > file.size()) throw std::out_of_range("too short");
    return Reader(bytes + place, file.size() - place);
  };
  const auto place = at(places + 8 * static_cast<size_t>(tile)).read<uint64_t>();
  if (place > file.size()) throw std::out_of_range("too short");
  Reader chunk = at(place + (several ? 4 : 0) + kCoordinates);
  size = chunk.read<int32_t>();
  if (size < 0 || static_cast<size_t>(size) > file.size() - static_cast<size_t>(chunk.place() - bytes))
    throw std::out_of_range("too short");
  return chunk.place();
}

}  // namespace

void checkLossyChunks(Imf::InputPart& input, codexa::File file, size_t places) {
  const Imf::Header& header = input.header();
  const auto compression = header.compression();
  if (compression != Imf::DWAA_COMPRESSION && compression != Imf::DWAB_COMPRESSION) return;
  const Imath::Box2i all = header.dataWindow();
  const bool tiled = header.hasTileDescription();
  const int width = tiled ? static_cast<int>(header.tileDescription().xSize) : all.max.x - all.min.x + 1,
            height = tiled                                  ? static_cast<int>(header.tileDescription().ySize)
                     : compression == Imf::DWAA_COMPRESSION ? 32
                                                            : 256;
  const char* data;
  int size, tile = 0;
  for (int64_t y = all.min.y; y <= all.max.y; y += height)
    for (int64_t x = all.min.x; x <= all.max.x; x += width) {
      if (tiled)
        data = tileData(file, places, tile++, size);
      else
        input.rawPixelData(static_cast<int>(y), data, size);
      const auto last = [](int64_t first, int length, int end) {
        return static_cast<int>(std::min<int64_t>(first + length - 1, end));
      };
      check(header.channels(),
            {{static_cast<int>(x), static_cast<int>(y)}, {last(x, width, all.max.x), last(y, height, all.max.y)}}, data,
            size);
    }
}
