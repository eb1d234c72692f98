// Native code of programs, found by the digest of their graph.
#pragma once
#include <mutex>
#include <unordered_map>

#include "Basework/Data.h"
#include "Quarn/Graphs.h"
#include "Quarn/Loader.h"

namespace quarn {

// An object file in memory that `owner` keeps alive.
struct ObjectFile {
  std::string_view bytes;
  std::shared_ptr<const void> owner;
  explicit operator bool() const { return !bytes.empty(); }
  static ObjectFile of(std::string bytes);
};

// The object files of a binary archive, for several processor levels. Those from a file are mapped, not copied.
class CodeTable {
 public:
  ObjectFile find(const Digest&) const;  // code for this CPU; empty if it is missing or damaged
  void add(const Digest&, int level, ObjectFile);
  // If the file is damaged, the table is emptied and false returned, with a message. Code from another build is left
  // out.
  bool read(const Ref<BWData>& file, bool readsAll, std::string& message);
  std::string write() const;

 private:
  struct Entry {
    ObjectFile object;
    uint64_t check;
  };
  mutable std::mutex mutex_;
  std::unordered_map<Digest, Entry, DigestHash> objects_;
};

ObjectFile findInArchives(const Digest&, const std::vector<Ref<QRNBinaryArchive>>&);

struct Program {
  ObjectFile object;
  std::unique_ptr<const LoadedCode> code;
};

// Returns a program that the process already has, or else loads it from an archive or compiles it. With `findOnly`, an
// archive must have it. Returns null with the reason in `message`, which is empty if `findOnly` found nothing.
std::shared_ptr<const Program> programFor(const Graph&, const std::vector<Ref<QRNBinaryArchive>>&, bool findOnly,
                                          std::string& message);

}  // namespace quarn
