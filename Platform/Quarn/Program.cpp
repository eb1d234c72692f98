#include "Quarn/Program.h"

#include <deque>

#include "Quarn/CompilerModule.h"
#include "Quarn/LibraryFile.h"
#include "Quarn/Pipeline.h"
#include "Quarn/Serial.h"
#include "Quarn/TextureFunctions.h"

namespace quarn {
namespace {

constexpr uint64_t kCompilerBuild =
#include "compiler-build.inc"
    ;
constexpr char kArchiveMark[5] = "QRNA";
uint64_t archiveVersion() { return kCompilerBuild + quarnProcessorLevel(); }

// The programs that somebody holds, and the latest ones, so that a program that comes and goes is not made each time.
class ProgramTable {
 public:
  std::shared_ptr<const Program> find(const Digest& d) {
    std::lock_guard lock(mutex_);
    auto found = programs_.find(d);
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
  static auto& table = *new ProgramTable;
  return table;
}

}  // namespace

CodeTable::Object CodeTable::find(const Digest& d) const {
  std::lock_guard lock(mutex_);
  auto found = objects_.find(d);
  return found == objects_.end() ? nullptr : found->second;
}
void CodeTable::add(const Digest& d, Object object) {
  std::lock_guard lock(mutex_);
  objects_.try_emplace(d, std::move(object));
}

bool CodeTable::read(std::string_view file, std::string& message) {
  std::string_view contents;
  const FileState state = openFile(kArchiveMark, archiveVersion(), file, contents);
  if (state == FileState::OtherVersion) return true;
  Reader r(contents);
  uint64_t count = 0;
  if (state == FileState::Good) r(count);
  std::lock_guard lock(mutex_);
  for (uint64_t i = 0; i < count && !r.failed(); i++) {
    Digest d{};
    auto object = std::make_shared<std::string>();
    r(d[0]), r(d[1]), r(*object);
    objects_.try_emplace(d, std::move(object));
  }
  if (state == FileState::Good && r.complete()) return true;
  objects_.clear();
  message = "The binary archive is damaged.";
  return false;
}

std::string CodeTable::write() const {
  Writer w;
  std::lock_guard lock(mutex_);
  w(static_cast<uint64_t>(objects_.size()));
  for (auto& [digest, object] : objects_) w(digest[0]), w(digest[1]), w(*object);
  return sealFile(kArchiveMark, archiveVersion(), std::move(w.bytes));
}

CodeTable::Object findInArchives(const Digest& d, const std::vector<Ref<QRNBinaryArchive>>& archives) {
  for (auto& a : archives)
    if (auto found = a ? a->code()->find(d) : nullptr) return found;
  return nullptr;
}

std::shared_ptr<const Program> programFor(const Graph& g, const std::vector<Ref<QRNBinaryArchive>>& archives,
                                          bool findOnly, std::string& message) {
  const Digest digest = digestOf(g);
  auto object = findInArchives(digest, archives);
  if (findOnly && !object) return nullptr;
  if (auto known = programs().find(digest)) return known;
  const auto load = [&](std::shared_ptr<const std::string> from) -> std::shared_ptr<const Program> {
    auto code = LoadedCode::load(*from, message);
    if (!code) return nullptr;
    auto program = std::make_shared<Program>(std::move(from), std::move(code));
    programs().add(digest, program);
    return program;
  };
  if (object)
    if (auto program = load(std::move(object)); program || findOnly) return program;
  auto made = std::make_shared<std::string>();
  message.clear();
  return buildProgram(g, quarnProcessorLevel(), *made, message) ? load(std::move(made)) : nullptr;
}

}  // namespace quarn
