/*
 * Turns a graph into loaded native code and keeps that code for reuse. programFor() digests the
 * graph, looks in the caller's archives, then among the programs of the process, and compiles when
 * neither gives a program that loads. A CodeTable holds object files under keys made of digest and
 * processor level; its write() lays out the head, the records and the objects in the form that
 * read() checks. The table of programs and each CodeTable guard their maps with a mutex of their
 * own.
 */
#include "Quarn/Program.h"

#include <xxhash.h>

#include <cstring>
#include <deque>

#include "Quarn/CompilerModule.h"
#include "Quarn/Pipeline.h"
#include "Quarn/TextureFunctions.h"

namespace quarn {
namespace {

constexpr uint64_t kCompilerBuild =
#include "compiler-build.inc"
    ;
constexpr char kArchiveMark[5] = "QRNA";

// An archive begins with this head, followed by a record for each object file, and the object files.
struct ArchiveHead {
  char mark[4];
  uint32_t count;
  uint64_t build, digest;  // the build of the compiler, and a digest of the records
};
struct ArchiveRecord {
  Digest key;
  uint64_t offset, length, check;
};
uint64_t digestOfBytes(const void* bytes, size_t length) { return XXH3_64bits(bytes, length); }

// Each processor level has code of its own, and thus a key of its own.
Digest keyOf(const Digest& d, int level) { return {d[0] + static_cast<uint64_t>(level), d[1]}; }

// All programs that are in use, and the latest ones, so that a program that is needed now and then isn't loaded each
// time.
class ProgramTable {
 public:
  std::shared_ptr<const Program> find(const Digest& d) {
    std::lock_guard lock(mutex_);
    auto found = programs_.find(d);
    // An entry whose program is gone gives null here, the same as a digest that was never added.
    return found == programs_.end() ? nullptr : found->second.lock();
  }
  void add(const Digest& d, const std::shared_ptr<const Program>& program) {
    std::shared_ptr<const Program> oldest;  // destroyed after the lock is released
    std::lock_guard lock(mutex_);
    programs_[d] = program;
    latest_.push_back(program);
    if (latest_.size() > kKept) {
      oldest = std::move(latest_.front());
      latest_.pop_front();
    }
    // Expired entries are swept out only after the map has grown enough, so that adding stays
    // cheap: first at 256 entries, and if all 256 survive, next at 2 * 256 + 256 = 768.
    if (programs_.size() < 2 * atLastCleaning_ + kKept) return;
    std::erase_if(programs_, [](auto& p) { return p.second.expired(); });
    atLastCleaning_ = programs_.size();
  }

 private:
  static constexpr size_t kKept = 256;
  std::mutex mutex_;
  std::unordered_map<Digest, std::weak_ptr<const Program>, DigestHash> programs_;
  std::deque<std::shared_ptr<const Program>> latest_;
  size_t atLastCleaning_ = 0;
};
ProgramTable& programs() {
  // Never deleted, so no destructor runs at exit while another thread may still use the table.
  static auto& table = *new ProgramTable;
  return table;
}

}  // namespace

ObjectFile ObjectFile::of(std::string bytes) {
  const auto owner = std::make_shared<const std::string>(std::move(bytes));
  // The view must be taken after the move, from the string in its final place, because a short
  // string keeps its characters inside the object itself.
  return {*owner, owner};
}

ObjectFile CodeTable::find(const Digest& d) const {
  std::lock_guard lock(mutex_);
  const auto found = objects_.find(keyOf(d, quarnProcessorLevel()));
  if (found == objects_.end()) return {};
  const auto& [object, check] = found->second;
  // Hashing again on each find catches damage that read() didn't look for when `readsAll` was
  // false.
  return digestOfBytes(object.bytes.data(), object.bytes.size()) == check ? object : ObjectFile();
}
void CodeTable::add(const Digest& d, int level, ObjectFile object) {
  const uint64_t check = digestOfBytes(object.bytes.data(), object.bytes.size());
  std::lock_guard lock(mutex_);
  // The first object for a key stays; a later one is dropped.
  objects_.try_emplace(keyOf(d, level), Entry{std::move(object), check});
}

bool CodeTable::read(const Ref<BWData>& file, bool readsAll, std::string& message) {
  const std::string_view bytes = file->text();
  const auto owner = std::make_shared<const Ref<BWData>>(file);
  ArchiveHead head{};
  // A file shorter than the head leaves the other fields zero, and the size test below rejects it.
  std::memcpy(&head, bytes.data(), std::min(bytes.size(), sizeof head));
  const size_t records = head.count * sizeof(ArchiveRecord);
  // The order matters: the records are hashed only once the file is known to be long enough to
  // hold them.
  bool good = std::string_view(head.mark, 4) == std::string_view(kArchiveMark, 4) &&
              bytes.size() >= sizeof head + records &&
              digestOfBytes(bytes.data() + sizeof head, records) == head.digest;
  if (good && head.build != kCompilerBuild) return true;
  std::lock_guard lock(mutex_);
  for (size_t i = 0; i < head.count && good; i++) {
    ArchiveRecord r;
    std::memcpy(&r, bytes.data() + sizeof head + i * sizeof r, sizeof r);
    // Subtracting avoids the overflow that offset + length could have. In a file of 100 bytes,
    // offset 60 with length 50 fails, since 50 > 40.
    good = r.offset <= bytes.size() && r.length <= bytes.size() - r.offset;
    if (!good) break;
    const std::string_view object = bytes.substr(r.offset, r.length);
    good = !readsAll || digestOfBytes(object.data(), object.size()) == r.check;
    objects_.try_emplace(r.key, Entry{{object, owner}, r.check});
  }
  if (good) return true;
  objects_.clear();
  message = "The binary archive is damaged.";
  return false;
}

std::string CodeTable::write() const {
  std::lock_guard lock(mutex_);
  std::vector<ArchiveRecord> records;
  std::string objects;
  // Offsets count from the start of the file, so the space for the head and all records must be
  // known before the first object is placed.
  const size_t start = sizeof(ArchiveHead) + objects_.size() * sizeof(ArchiveRecord);
  for (const auto& [key, entry] : objects_) {
    records.push_back({key, start + objects.size(), entry.object.bytes.size(), entry.check});
    objects += entry.object.bytes;
  }
  const size_t length = records.size() * sizeof(ArchiveRecord);
  ArchiveHead head{{}, static_cast<uint32_t>(records.size()), kCompilerBuild, digestOfBytes(records.data(), length)};
  std::memcpy(head.mark, kArchiveMark, 4);
  return std::string(reinterpret_cast<const char*>(&head), sizeof head) +
         std::string(reinterpret_cast<const char*>(records.data()), length) + objects;
}

ObjectFile findInArchives(const Digest& d, const std::vector<Ref<QRNBinaryArchive>>& archives) {
  for (auto& a : archives)
    if (ObjectFile found = a ? a->code()->find(d) : ObjectFile()) return found;
  return {};
}

std::shared_ptr<const Program> programFor(const Graph& g, const std::vector<Ref<QRNBinaryArchive>>& archives,
                                          bool findOnly, std::string& message) {
  const Digest digest = digestOf(g);
  auto object = findInArchives(digest, archives);
  // This comes before the look into the process's own table, so with `findOnly` a program that is
  // already loaded doesn't count unless an archive has it too.
  if (findOnly && !object) return nullptr;
  if (auto known = programs().find(digest)) return known;
  const auto load = [&](ObjectFile from) -> std::shared_ptr<const Program> {
    auto code = LoadedCode::load(from.bytes, message);
    if (!code) return nullptr;
    auto program = std::make_shared<Program>(std::move(from), std::move(code));
    programs().add(digest, program);
    return program;
  };
  // Archive code that doesn't load is compiled anew, except with `findOnly`, where null is
  // returned with the loader's message.
  if (object)
    if (auto program = load(std::move(object)); program || findOnly) return program;
  std::string made;
  message.clear();
  return buildProgram(g, quarnProcessorLevel(), made, message) ? load(ObjectFile::of(std::move(made))) : nullptr;
}

}  // namespace quarn
