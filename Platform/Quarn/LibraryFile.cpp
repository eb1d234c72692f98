#include "Quarn/LibraryFile.h"

#include <xxhash.h>

#include "Quarn/Serial.h"

namespace quarn {
namespace {

// Increase this when Quarn/Language/abi.h or Quarn/Serial.h changes.
constexpr uint64_t kLibraryVersion = 2;
constexpr char kLibraryMark[5] = "QRNL";

struct Head {
  char mark[4];
  uint32_t size;  // size of this head
  uint64_t version, digest;
};

}  // namespace

std::string sealFile(const char (&mark)[5], uint64_t version, std::string contents) {
  Head head{{}, sizeof(Head), version, XXH3_64bits(contents.data(), contents.size())};
  std::memcpy(head.mark, mark, 4);
  return std::string(reinterpret_cast<char*>(&head), sizeof head) + contents;
}

FileState openFile(const char (&mark)[5], uint64_t version, std::string_view file, std::string_view& contents) {
  Head head;
  if (file.size() < sizeof head) return FileState::Damaged;
  std::memcpy(&head, file.data(), sizeof head);
  contents = file.substr(sizeof head);
  if (std::memcmp(head.mark, mark, 4) || head.size != sizeof head ||
      head.digest != XXH3_64bits(contents.data(), contents.size()))
    return FileState::Damaged;
  return head.version == version ? FileState::Good : FileState::OtherVersion;
}

std::string writeLibrary(const LibraryCode& library) {
  Writer w;
  w(library);
  return sealFile(kLibraryMark, kLibraryVersion, std::move(w.bytes));
}

FileState readLibrary(std::string_view file, LibraryCode& library) {
  std::string_view contents;
  const FileState state = openFile(kLibraryMark, kLibraryVersion, file, contents);
  if (state != FileState::Good) return state;
  Reader r(contents);
  r(library);
  return r.complete() ? FileState::Good : FileState::Damaged;
}

}  // namespace quarn
