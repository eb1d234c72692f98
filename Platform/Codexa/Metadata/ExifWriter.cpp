
#include "Codexa/Metadata/ExifBlock.h"

namespace {

constexpr uint16_t kExif = 0x8769, kGPS = 0x8825, kMakerNote = 0x927C;

class Writer {
 public:
  explicit Writer(std::vector<uint8_t>& out, size_t base = 0) : out_(out), base_(base) {}

  // Where the directory stands. The last 4 bytes before the values say where the next one is: nowhere so far.
  size_t directory(const LXTagDirectory& tags) {
    align();
    const size_t start = out_.size();
    put(tags.size(), 2);
    size_t entry = out_.size();
    out_.resize(entry + 12 * tags.size() + 4);
    nextLink_ = out_.size() - 4;
    for (auto& [tag, value] : tags) {
      set(entry, tag, 2);
      set(entry + 2, static_cast<uint16_t>(value.type), 2);
      set(entry + 4, value.count(), 4);
      if (value.bytes.size() > 4) {
        align();
        set(entry + 8, out_.size() - base_, 4);
        out_.insert(out_.end(), value.bytes.begin(), value.bytes.end());
      } else {
        std::copy(value.bytes.begin(), value.bytes.end(), out_.begin() + static_cast<ptrdiff_t>(entry) + 8);
      }
      entry += 12;
    }
    return start - base_;
  }
  size_t nextLink() const { return nextLink_; }
  size_t place() const { return out_.size() - base_; }
  void set(size_t at, uint64_t value, size_t size) {
    for (size_t i = 0; i < size; i++) out_[at + i] = static_cast<uint8_t>(value >> 8 * i);
  }
  void put(uint64_t value, size_t size) {
    out_.resize(out_.size() + size);
    set(out_.size() - size, value, size);
  }

 private:
  void align() {
    if ((out_.size() - base_) % 2) out_.push_back(0);
  }
  std::vector<uint8_t>& out_;
  size_t base_, nextLink_ = 0;
};

LXTag pointer(size_t to) {
  LXTag tag{LXTagType::Long, std::vector<uint8_t>(4)};
  for (size_t i = 0; i < 4; i++) tag.bytes[i] = static_cast<uint8_t>(to >> 8 * i);
  return tag;
}

// In the form that the reader knows.
LXTag makerNote(const LXTagDirectory& tags) {
  constexpr char head[] = "Tavrin\0\0\0\0\0\1II";
  LXTag note{LXTagType::Undefined, std::vector<uint8_t>(head, head + sizeof head - 1)};
  Writer(note.bytes).directory(tags);
  return note;
}

size_t writeAll(Writer& writer, const LXTagBlock& block) {
  LXTagDirectory main = block.main, exif = block.exif;
  if (!block.maker.empty()) exif[kMakerNote] = makerNote(block.maker);
  if (!exif.empty()) main[kExif] = pointer(writer.directory(exif));
  if (!block.gps.empty()) main[kGPS] = pointer(writer.directory(block.gps));
  return writer.directory(main);
}

}  // namespace

std::vector<uint8_t> LXWriteTags(const LXTagBlock& block) {
  std::vector<uint8_t> out{'I', 'I', '*', 0, 0, 0, 0, 0};
  Writer writer(out);
  writer.set(4, writeAll(writer, block), 4);
  if (!block.thumbnail.empty()) {
    const size_t link = writer.nextLink();
    const size_t picture = writer.place();
    out.insert(out.end(), block.thumbnail.begin(), block.thumbnail.end());
    const LXTag jpeg{LXTagType::Short, {6, 0}};
    writer.set(
        link, writer.directory({{0x0103, jpeg}, {0x0201, pointer(picture)}, {0x0202, pointer(block.thumbnail.size())}}),
        4);
  }
  return out;
}
