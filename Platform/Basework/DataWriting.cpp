// Writes data to files.
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "Basework/Data.h"

namespace fs = std::filesystem;

namespace {

// Returns 0 or an errno value, like all functions here that write to files.
int resultOf(int call) { return call < 0 ? errno : 0; }

// Opens a file to write, but never as descriptor 0 to 2. The application may have closed those, and messages
// for standard error would end up in the file. If open() returns one of them, it is kept open while the file
// is opened again.
int openToWrite(const char* path, int flags, mode_t mode = 0) {
  const int file = open(path, O_WRONLY | O_CLOEXEC | flags, mode);
  if (file < 0 || file > STDERR_FILENO) return file;
  const int other = openToWrite(path, flags & ~(O_CREAT | O_EXCL), mode), failure = errno;
  close(file);
  errno = failure;
  return other;
}

int writeAll(int file, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t n = write(file, bytes.data(), bytes.size());
    if (n >= 0) {
      bytes.remove_prefix(static_cast<size_t>(n));
    } else if (errno == EAGAIN) {  // an application's own descriptor may be non-blocking
      pollfd room{file, POLLOUT, 0};
      poll(&room, 1, -1);
    } else if (errno != EINTR) {
      return errno;
    }
  }
  return 0;
}

int writeInto(const std::string& path, std::string_view bytes) {
  const int file = openToWrite(path.c_str(), O_TRUNC | O_NOCTTY);
  if (file < 0) return errno;
  const int failure = writeAll(file, bytes), closing = resultOf(close(file));
  return failure ? failure : closing;
}

// Overwrites a file in place. If there is no space for larger content, the file doesn't change.
int overwrite(const fs::path& path, const struct stat& old, std::string_view bytes) {
  const int file = openToWrite(path.c_str(), 0);
  if (file < 0) return errno;
  int failure = std::cmp_greater(bytes.size(), old.st_size)
                    ? posix_fallocate(file, old.st_size, static_cast<off_t>(bytes.size()) - old.st_size)
                    : 0;
  if (failure)
    resultOf(ftruncate(file, old.st_size));
  else
    failure = writeAll(file, bytes);
  if (!failure) failure = resultOf(ftruncate(file, static_cast<off_t>(bytes.size())));
  const int closing = resultOf(close(file));
  return failure ? failure : closing;
}

constexpr int kMostLinks = 40;  // Linux follows at most 40 links in a path, too

// The target of a chain of symbolic links, whether it exists or not.
fs::path behindLinks(fs::path path) {
  std::error_code noLink;
  for (int i = 0; i < kMostLinks && !noLink; i++)
    if (const fs::path next = fs::read_symlink(path, noLink); !noLink) path = path.parent_path() / next;
  return path;
}

std::string linkTo(int file) { return bwFormat("/proc/self/fd/%d", file); }

// For paths such as /dev/stdout: the application's own descriptor, if it is writable; otherwise less than 0.
int hostsOwnFile(fs::path path) {
  std::error_code isNone;
  for (int i = 0; i < kMostLinks; i++) {
    if (fs::equivalent(path.parent_path(), "/proc/self/fd", isNone)) {
      const int file = std::atoi(path.filename().c_str()), flags = fcntl(file, F_GETFL);
      return flags >= 0 && (flags & O_ACCMODE) != O_RDONLY ? file : -1;
    }
    const fs::path next = fs::read_symlink(path, isNone);
    if (isNone) return -1;
    path = path.parent_path() / next;
  }
  return -1;
}

// Calls `take` with new temporary names in the same folder, until it doesn't report that the name exists. The names are
// short, however long the path's own name is.
template <class Take>
int takeNameBeside(const fs::path& path, fs::path& name, Take take) {
  static std::atomic<unsigned> next{0};
  for (;;) {
    name = path.parent_path() / bwFormat(".unfinished-%d-%u", getpid(), next++);
    const int result = take(name.c_str());
    if (result >= 0 || errno != EEXIST) return result;
  }
}

// Some sandboxes allow a process to rename files, but not to link them.
std::atomic<bool> mayLink{true};

// Creates a file without a name in the same folder, so that nothing remains if the process is killed. Less than 0 if
// the file system doesn't support that, or if the file couldn't be linked later.
int openUnnamed(const fs::path& path, mode_t mode) {
  const fs::path folder = path.has_parent_path() ? path.parent_path() : ".";
  const int file = mayLink ? openToWrite(folder.c_str(), O_TMPFILE, mode) : -1;
  if (file < 0 || access(linkTo(file).c_str(), F_OK) == 0) return file;
  close(file);
  return -1;
}

// Copies owner and mode of the old file as far as possible. If the group can't be kept, the new group gets only the
// rights that everybody had.
void takeOwnersAndMode(int file, const struct stat& old) {
  const bool sameGroup = fchown(file, old.st_uid, old.st_gid) == 0 || fchown(file, -1, old.st_gid) == 0;
  const mode_t asOthers = (old.st_mode & (S_IRWXU | S_IRWXO)) | (old.st_mode & S_IRWXO) << 3;
  fchmod(file, sameGroup ? old.st_mode & ACCESSPERMS : asOthers);
}

// Writes a new file and renames it. The bytes are synced to the disk first, so that after a power failure either the
// old or the new file is complete.
int replace(const fs::path& path, const struct stat* old, std::string_view bytes) {
  const mode_t mode = old ? 0600 : 0666;
  fs::path name;
  int file = openUnnamed(path, mode);
  const bool isUnnamed = file >= 0;
  if (!isUnnamed)
    file = takeNameBeside(path, name, [&](const char* n) { return openToWrite(n, O_CREAT | O_EXCL, mode); });
  if (file < 0) return errno;
  if (old) takeOwnersAndMode(file, *old);
  int failure = writeAll(file, bytes);
  if (!failure && fsync(file) != 0 && errno != EINVAL) failure = errno;
  if (!failure && isUnnamed && takeNameBeside(path, name, [&](const char* n) {
                                 return linkat(AT_FDCWD, linkTo(file).c_str(), AT_FDCWD, n, AT_SYMLINK_FOLLOW);
                               }) < 0) {
    mayLink = false;
    close(file);
    return replace(path, old, bytes);
  }
  if (const int closing = resultOf(close(file)); !failure) failure = closing;
  if (!failure) failure = resultOf(rename(name.c_str(), path.c_str()));
  if (failure && !name.empty()) unlink(name.c_str());
  return failure;
}

int save(const std::string& path, std::string_view bytes) {
  struct stat old{};
  if (stat(path.c_str(), &old) != 0) return errno == ENOENT ? replace(behindLinks(path), nullptr, bytes) : errno;
  // An open file that is reached through /proc may have no name.
  const fs::path target = behindLinks(path);
  std::error_code ignored;
  // Write to the descriptor that the application has open, because it continues to write there. Such a file may have no
  // name, or be a socket that can't be opened again.
  if (const int own = hostsOwnFile(path); own >= 0) return writeAll(own, bytes);
  if (!S_ISREG(old.st_mode) || !fs::equivalent(path, target, ignored)) return writeInto(path, bytes);
  // A rename doesn't check the rights of the old file, so check them here.
  if (faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) return errno;
  const int failure = replace(target, &old, bytes);
  // A file may be writable although its folder isn't, or although it is a mount point itself, as in containers.
  const bool mayBeWritten = failure == EACCES || failure == EPERM || failure == EROFS || failure == EBUSY;
  return mayBeWritten && overwrite(target, old, bytes) == 0 ? 0 : failure;
}

}  // namespace

bool BWData::writeToFile(const std::string& path, Ref<BWError>* error) const {
  // If creating the data failed, the old file must be kept.
  const int failure = isNil() ? ENODATA : save(path, text());
  if (failure) BWError::setFromErrno(error, failure, path);
  return !failure;
}
