// Programs that were compiled ahead of time.
#pragma once
#include <map>
#include <memory>
#include <set>
#include <shared_mutex>

#include "device/render-types.h"
#include "gpu/quarn-utilities.h"

class BWURL;

// These return nil, and log why, if a file can't be used.
Ref<QRNBinaryArchive> VLLoadBinaryArchive(const Ref<BWURL>&);
Ref<QRNLibrary> VLLoadQIRArchive(const Ref<BWURL>&);
// Tells the log whether the archive has the code of each of the library's functions.
void testBinaryArchive(const Ref<QRNLibrary>&, const Ref<QRNBinaryArchive>&);

namespace VL {

// A library whose functions are named after the digests of programs, "vl_" and 16 digits; the native code that came
// with it; or such code alone.
struct KernelArchivePair {
  Ref<QRNLibrary> library;
  Ref<QRNBinaryArchive> binary;
  explicit operator bool() const { return library || binary; }
};

// Archives are only added, never removed. Thread-safe.
class KernelArchive {
 public:
  void add(KernelArchivePair);
  struct Found {
    Ref<QRNFunction> function;  // nil if no archive has it
    QRNBinaryArchives archives;
  };
  bool contains(ProgramDigest) const;  // whether an archive has the program's function
  Found find(ProgramDigest, const std::string& programName) const;
  QRNBinaryArchives loose() const;  // code without a library, and that of common programs

  // Archives that every new context uses.
  static void setNamed(const std::string& name, KernelArchivePair);
  static void removeNamed(const std::string& name);
  static void clearNamed();
  static KernelArchivePair named(const std::string& name);  // empty when there is none
  static std::shared_ptr<KernelArchive> ofAllNamed(uint32_t contextIndex);

 private:
  struct Entry {
    KernelArchivePair pair;
    std::set<std::string, std::less<>> names;
  };
  mutable std::shared_mutex lock_;
  std::vector<Entry> entries_;
  QRNBinaryArchives loose_;
};

}  // namespace VL
