// OpenEXR's C++ part, for lossy compression, for pictures in luma and chroma, and for deep ones.
#include <ImfCompositeDeepScanLine.h>
#include <ImfDeepScanLineInputPart.h>
#include <ImfFrameBuffer.h>
#include <ImfHeader.h>
#include <ImfIO.h>
#include <ImfInputPart.h>
#include <ImfMultiPartInputFile.h>
#include <ImfRgbaFile.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "Codexa/Modules.h"
#include "LossyChunks.h"

namespace {

class Stream final : public Imf::IStream {
 public:
  explicit Stream(codexa::File file) : IStream("image"), file_(file) {}
  bool read(char* to, int count) override {
    if (at_ > file_.size() || static_cast<size_t>(count) > file_.size() - at_) throw std::out_of_range("too short");
    std::memcpy(to, file_.data() + at_, static_cast<size_t>(count));
    at_ += static_cast<size_t>(count);
    return at_ < file_.size();
  }
  uint64_t tellg() override { return at_; }
  void seekg(uint64_t at) override { at_ = at; }

 private:
  const codexa::File file_;
  uint64_t at_ = 0;
};

// Checks that all attributes are complete, because the library allocates and fills memory for an attribute before
// reading it. Each has a name, a type and its length. A header ends with an empty name; in a file with several parts,
// another one follows the last header. Returns the offset after them.
size_t checkAttributes(codexa::File file) {
  constexpr size_t kStart = 8, kLength = 4;
  const auto nameEnd = [&](size_t at) {
    return static_cast<size_t>(std::find(file.begin() + at, file.end(), 0) - file.begin());
  };
  const bool several = file.size() > kStart && file[5] & 0x10;
  for (size_t at = kStart; at < file.size();) {
    if (file[at] == 0) {
      if (!several || ++at >= file.size() || file[at] == 0) return at + 1;
      continue;
    }
    at = nameEnd(std::min(nameEnd(at) + 1, file.size())) + 1;
    int32_t length = -1;
    if (at < file.size() && file.size() - at >= kLength) std::memcpy(&length, &file[at], kLength);
    if (length < 0 || static_cast<size_t>(length) > file.size() - at - kLength) break;
    at += kLength + static_cast<size_t>(length);
  }
  throw std::out_of_range("too short");
}

// If chunk offsets are missing, the library would search for the chunks itself, and may find
// others than those that were checked.
constexpr bool kLooksForChunks = false;

bool hasAllPlaces(const Imf::MultiPartInputFile& input) {
  for (int part = 0; part < input.parts(); part++)
    if (!input.partComplete(part)) return false;
  return true;
}

// The memory was allocated for the size that the C library has read.
bool fits(const Imath::Box2i& window, const codexa::Picture& p) {
  return int64_t{window.max.x} - window.min.x + 1 == static_cast<int64_t>(p.width) &&
         int64_t{window.max.y} - window.min.y + 1 == static_cast<int64_t>(p.height);
}

// The library counts rows from the frame's top.
int placeOf(size_t row, const Imath::Box2i& window) { return window.min.y + static_cast<int>(row); }

// Tells the library where each component of the pixels lies in memory.
Imf::FrameBuffer frameOf(const codexa::Picture& p, const codexa::EXRChannels& channels, const Imath::Box2i& window,
                         uint8_t* pixels, size_t rowBytes) {
  Imf::FrameBuffer frame;
  const auto type = p.kind.sample == LXSample::Float32 ? Imf::FLOAT : Imf::HALF;
  for (size_t c = 0; c < p.kind.components(); c++)
    if (!channels[c].empty())
      frame.insert(channels[c],
                   Imf::Slice::Make(type, pixels + c * p.kind.sampleBytes(), window, p.kind.bytes(), rowBytes));
  return frame;
}

// Returns the offset of the part's chunk table. The tables of all parts follow the headers.
size_t placesOfChunks(const Imf::MultiPartInputFile& input, int part, size_t headersEnd) {
  for (int earlier = 0; earlier < part; earlier++)
    headersEnd += sizeof(uint64_t) * static_cast<size_t>(std::max(input.header(earlier).chunkCount(), 0));
  return headersEnd;
}

bool decodeChannels(codexa::File file, int part, const codexa::Picture& p, const codexa::EXRChannels& channels,
                    codexa::Rows rows, uint8_t* pixels, size_t rowBytes) try {
  const size_t headersEnd = checkAttributes(file);
  Stream stream(file);
  Imf::MultiPartInputFile parts(stream, 0, kLooksForChunks);
  Imf::InputPart input(parts, part);
  const Imath::Box2i window = input.header().dataWindow();
  if (!fits(window, p)) return false;
  checkLossyChunks(input, file, placesOfChunks(parts, part, headersEnd));
  input.setFrameBuffer(frameOf(p, channels, window, pixels, rowBytes));
  input.readPixels(placeOf(rows.begin, window), placeOf(rows.end, window) - 1);
  return true;
} catch (const std::exception&) {
  return false;
}

bool decodeLumaAndChroma(codexa::File file, int, const codexa::Picture& p, const codexa::EXRChannels&,
                         codexa::Rows rows, uint8_t* pixels, size_t rowBytes) try {
  const size_t headersEnd = checkAttributes(file);
  Stream streamOfChunks(file), stream(file);
  Imf::MultiPartInputFile parts(streamOfChunks, 0, kLooksForChunks);
  Imf::InputPart chunks(parts, 0);
  if (!fits(chunks.header().dataWindow(), p) || !hasAllPlaces(parts)) return false;
  checkLossyChunks(chunks, file, headersEnd);
  Imf::RgbaInputFile input(stream, 0);
  const Imath::Box2i window = input.dataWindow();
  // The library expects the address of pixel (0, 0), which may lie far outside.
  const uintptr_t origin = reinterpret_cast<uintptr_t>(pixels) - static_cast<uintptr_t>(window.min.y) * rowBytes -
                           static_cast<uintptr_t>(window.min.x) * sizeof(Imf::Rgba);
  input.setFrameBuffer(reinterpret_cast<Imf::Rgba*>(origin), 1, rowBytes / sizeof(Imf::Rgba));
  input.readPixels(placeOf(rows.begin, window), placeOf(rows.end, window) - 1);
  return true;
} catch (const std::exception&) {
  return false;
}

// Composites the samples of each pixel from back to front.
bool decodeDeep(codexa::File file, int number, const codexa::Picture& p, const codexa::EXRChannels& channels,
                codexa::Rows rows, uint8_t* pixels, size_t rowBytes) try {
  constexpr int64_t kMostSamples = 1 << 22;  // of all pixels in a row
  Imf::CompositeDeepScanLine::setMaximumSampleCount(kMostSamples);
  Stream stream(file);
  Imf::MultiPartInputFile input(stream, 0, kLooksForChunks);
  Imf::DeepScanLineInputPart part(input, number);
  Imf::CompositeDeepScanLine flat;
  flat.addSource(&part);
  const Imath::Box2i window = flat.dataWindow();
  if (!fits(window, p)) return false;
  flat.setFrameBuffer(frameOf(p, channels, window, pixels, rowBytes));
  for (int y = placeOf(rows.begin, window); y < placeOf(rows.end, window); y++) flat.readPixels(y, y);
  return true;
} catch (const std::exception&) {
  return false;
}

}  // namespace

extern "C" __attribute__((visibility("default")))
const codexa::EXRModule codexa_module{&decodeChannels, &decodeLumaAndChroma, &decodeDeep};
