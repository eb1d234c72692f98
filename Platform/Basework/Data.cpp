/*
 * Holds a range of bytes together with a function that releases them. Allocated memory, mapped
 * files and parts of other data all end in withBytesNoCopy() and differ only in that function.
 * Allocation goes through ofZeros(), which tries once more after asking for memory to be relieved.
 * Files are either mapped or read into a buffer that grows until the end of the file.
 */
#include "Basework/Data.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "Work/Events.h"
#include "Work/Limits.h"
#include "Work/OutsideQueues.h"

BW_CLASS_IMPLEMENT(BWData, BWObject)

BWData::~BWData() {
  if (release_) work::callOutsideQueues(std::move(release_));
}

Ref<BWData> BWData::withBytesNoCopy(const void* bytes, size_t length, std::function<void()> release) {
  auto d = make<BWData>();
  d->bytes_ = {static_cast<const uint8_t*>(bytes), length};
  d->release_ = std::move(release);
  return d;
}

static constexpr size_t kHugePage = 2 << 20;
// Allocates zeroed memory. The first `huge` bytes use huge pages, because page faults of new memory cost more than
// filling it. malloc keeps blocks of a few megabytes for reuse. Larger ones come from calloc as new, zeroed pages.
static uint8_t* zeros(size_t length, size_t huge) {
  constexpr size_t kMostKept = 32 << 20;
  const bool isKept = huge && length <= kMostKept;
  void* memory = nullptr;
  // At least one byte is requested, because calloc() may return null for none, and null means
  // failure here.
  if (!isKept)
    memory = std::calloc(std::max<size_t>(length, 1), 1);
  else if (posix_memalign(&memory, kHugePage, std::max(length, huge)))
    return nullptr;
  auto* const bytes = static_cast<uint8_t*>(memory);
  if (!bytes || !huge) return bytes;
  // The distance to the next huge page: 16 bytes past a boundary it is 2097136. Aligned blocks
  // have 0. In a larger block only the whole huge pages after this point are advised.
  const size_t before = -reinterpret_cast<uintptr_t>(bytes) % kHugePage;
  madvise(bytes + before, isKept ? huge : (length - before) / kHugePage * kHugePage, MADV_HUGEPAGE);
  // A reused block still has its old contents. This comes after madvise(), so that the first touch
  // of new memory can already get huge pages.
  if (isKept) std::memset(bytes, 0, length);
  return bytes;
}

static Ref<BWData> ofZeros(size_t length, size_t huge, uint8_t** bytes) {
  *bytes = zeros(length, huge);
  if (!*bytes) {
    work::relieveMemoryPressure();
    *bytes = zeros(length, huge);
  }
  return *bytes ? BWData::withBytesNoCopy(*bytes, length, [p = *bytes] { std::free(p); }) : nullptr;
}

// The memory, though not the length, is rounded up by at most half a huge page, which is worthwhile for pixels.
Ref<BWData> BWData::withLength(size_t length, uint8_t** bytes) {
  // Rounds to the nearest multiple of 2 MB: 3 MB gives 4 MB, 2.5 MB gives 2 MB, and less than 1 MB
  // gives 0, which means ordinary pages.
  return ofZeros(length, (length + kHugePage / 2) / kHugePage * kHugePage, bytes);
}

Ref<BWData> BWData::withBytes(const void* bytes, size_t length) {
  uint8_t* memory;
  auto d = withLength(length, &memory);
  if (d && length) std::memcpy(memory, bytes, length);
  return d;
}

namespace {
struct File {
  int descriptor;
  ~File() {
    if (descriptor >= 0) close(descriptor);
  }
};
}  // namespace

static Ref<BWData> mapped(int file, size_t length) {
  void* p = mmap(nullptr, length, PROT_READ, MAP_PRIVATE, file, 0);
  if (p == MAP_FAILED) return nullptr;
  return BWData::withBytesNoCopy(p, length, [=] { munmap(p, length); });
}

// Allocates memory for a file's bytes. It isn't rounded up to huge pages, because there may be hundreds of files.
static Ref<BWData> roomToFill(size_t length, uint8_t** bytes) {
  if (work::mayTakeMemory(length)) return ofZeros(length, length / kHugePage * kHugePage, bytes);
  errno = ENOMEM;
  return nullptr;
}

// The buffer must have room before each read(), since a read of no bytes returns 0 like the end of
// the file. Hence the caller's extra byte: 100 bytes are read into 101, and the next read finds
// the end without growing the buffer.
static Ref<BWData> readWhole(int file, size_t expected) {
  uint8_t* bytes;
  auto data = roomToFill(expected, &bytes);
  for (size_t done = 0; data;) {
    const ssize_t n = read(file, bytes + done, data->length() - done);
    if (n < 0 && errno != EINTR) return nullptr;
    if (n == 0) return data->subdata(0, done);
    // An interrupted read has n = -1, which counts as 0 here, so the loop repeats it.
    done += std::max<ssize_t>(n, 0);
    if (done < data->length()) continue;
    // `full` keeps the old buffer alive until it is copied. Without room for a new one, `data` is
    // nil and the loop ends.
    const auto full = std::exchange(data, roomToFill(done + std::max<size_t>(done / 2, 4096), &bytes));
    if (data) std::memcpy(bytes, full->bytes(), done);
  }
  return nullptr;
}

Ref<BWData> BWData::withContentsOfFile(const std::string& path, Reading reading, Ref<BWError>* error) {
  const File file{open(path.c_str(), O_RDONLY | O_CLOEXEC)};
  struct stat status{};
  Ref<BWData> d;
  if (file.descriptor >= 0 && fstat(file.descriptor, &status) == 0) {
    const size_t length = S_ISREG(status.st_mode) ? status.st_size : 0;  // other kinds of files have no known length
    // Length 0 is read even if mapping was requested: mmap() refuses it, and pipes or files in
    // /proc may have contents nevertheless.
    d = reading == Reading::Mapped && length ? mapped(file.descriptor, length) : readWhole(file.descriptor, length + 1);
  }
  if (!d) BWError::setFromErrno(error, errno, path);
  return d;
}

Ref<BWData> BWData::subdata(size_t offset, size_t length) const {
  if (isNil()) return nullptr;
  // Limited before the subtraction, which therefore can't wrap. Of 10 bytes, (8, 5) gives the last
  // 2, and an offset of 12 gives empty data.
  offset = std::min(offset, this->length());
  length = std::min(length, this->length() - offset);
  // The release function does nothing when called; its capture keeps the owner of the bytes alive.
  return withBytesNoCopy(bytes() + offset, length, [owner = Ref<const BWData>(this)] {});
}

bool BWData::isEqual(const BWObject& other) const {
  auto* d = bwCast<BWData>(&other);
  return d && std::equal(bytes_.begin(), bytes_.end(), d->bytes_.begin(), d->bytes_.end());
}

// Large data stay cheap to hash, but those that differ only after the first 80 bytes collide.
uint64_t BWData::hash() const { return std::hash<std::string_view>{}(text().substr(0, 80)); }

std::string BWData::description() const {
  std::string out = bwFormat("{length = %zu, bytes = 0x", length());
  for (size_t i = 0; i < std::min<size_t>(length(), 24); i++) out += bwFormat("%02x", bytes_[i]);
  return out + (length() > 24 ? " …}" : "}");
}

// The copy is this same object, so bytes written through the pointer from withLength() would
// change in both.
Ref<BWObject> BWData::copy() const { return const_cast<BWData*>(this); }
