// Native code by what it was made from.
#pragma once
#include <mutex>
#include <unordered_map>

#include "Quarn/Graphs.h"
#include "Quarn/Loader.h"

namespace quarn {

// The object files of a binary archive.
class CodeTable {
 public:
  using Object = std::shared_ptr<const std::string>;
  Object find(const Digest&) const;  // null when missing
  void add(const Digest&, Object);
  // False leaves the table empty and tells why. Code for another processor or from another build is left out.
  bool read(std::string_view file, std::string& message);
  std::string write() const;

 private:
  mutable std::mutex mutex_;
  std::unordered_map<Digest, Object, DigestHash> objects_;
};

CodeTable::Object findInArchives(const Digest&, const std::vector<Ref<QRNBinaryArchive>>&);

struct Program {
  std::shared_ptr<const std::string> object;
  std::unique_ptr<const LoadedCode> code;
};

// From the programs of this process, the archives, or the compiler, unless `find` is all that is allowed. Null leaves
// the reason; an empty one when nothing was found.
std::shared_ptr<const Program> programFor(const Graph&, const std::vector<Ref<QRNBinaryArchive>>&, bool findOnly,
                                          std::string& message);

}  // namespace quarn
