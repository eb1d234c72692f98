// Native code by what it was made from.
#pragma once
#include <mutex>
#include <unordered_map>

#include "Basework/Data.h"
#include "Quarn/Graphs.h"
#include "Quarn/Loader.h"

namespace quarn {

// An object file in memory of whoever made it.
struct ObjectFile {
  std::string_view bytes;
  std::shared_ptr<const void> owner;
  explicit operator bool() const { return !bytes.empty(); }
  static ObjectFile of(std::string bytes);
};

// The object files of a binary archive, for processors of several levels. Those of a file are read when they are found.
class CodeTable {
 public:
  ObjectFile find(const Digest&) const;  // for this processor; empty when it is missing or damaged
  void add(const Digest&, int level, ObjectFile);
  // False leaves the table empty and tells why. Code from another build is left out.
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

// From the programs of this process, the archives, or the compiler, unless `find` is all that is allowed. Null leaves
// the reason; an empty one when nothing was found.
std::shared_ptr<const Program> programFor(const Graph&, const std::vector<Ref<QRNBinaryArchive>>&, bool findOnly,
                                          std::string& message);

}  // namespace quarn
