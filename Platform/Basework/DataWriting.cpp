// Data on their way into a file.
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

// These answer 0, or the system's number for what went wrong.
int resultOf(int call) { return call < 0 ? errno : 0; }

// Never as standard error or its like: a host may have closed those, and messages would end up in the file. The one
// that gets such a number is held while the same is opened again, from its start.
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
    } else if (errno == EAGAIN) {  // a host's own may not wait by itself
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

// In place of what the file holds, which it keeps when there is no room for more.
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

constexpr int kMostLinks = 40;  // that the system follows

// Where the links lead, whether something is there or not.
fs::path behindLinks(fs::path path) {
  std::error_code noLink;
  for (int i = 0; i < kMostLinks && !noLink; i++)
    if (const fs::path next = fs::read_symlink(path, noLink); !noLink) path = path.parent_path() / next;
  return path;
}

std::string linkTo(int file) { return bwFormat("/proc/self/fd/%d", file); }

// The file of the host's that such a path as /dev/stdout names, if it can be written to; else less than 0.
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

// Calls the function with names that are short however long the path's own is, until one isn't taken.
template <class Take>
int takeNameBeside(const fs::path& path, fs::path& name, Take take) {
  static std::atomic<unsigned> next{0};
  for (;;) {
    name = path.parent_path() / bwFormat(".unfinished-%d-%u", getpid(), next++);
    const int result = take(name.c_str());
    if (result >= 0 || errno != EEXIST) return result;
  }
}

// Some sandboxes let a process rename its files, but not link them.
std::atomic<bool> mayLink{true};

// A new file in the same folder that has no name yet, so that nothing of it stays when the process is killed. Less than
// 0 where the file system has none, or the process couldn't name it.
int openUnnamed(const fs::path& path, mode_t mode) {
  const fs::path folder = path.has_parent_path() ? path.parent_path() : ".";
  const int file = mayLink ? openToWrite(folder.c_str(), O_TMPFILE, mode) : -1;
  if (file < 0 || access(linkTo(file).c_str(), F_OK) == 0) return file;
  close(file);
  return -1;
}

// Few may give a file away. What the old group was allowed is not for another; some file systems keep none of this.
void takeOwnersAndMode(int file, const struct stat& old) {
  const bool sameGroup = fchown(file, old.st_uid, old.st_gid) == 0 || fchown(file, -1, old.st_gid) == 0;
  const mode_t asOthers = (old.st_mode & (S_IRWXU | S_IRWXO)) | (old.st_mode & S_IRWXO) << 3;
  fchmod(file, sameGroup ? old.st_mode & ACCESSPERMS : asOthers);
}

// The bytes are on the disk before they get the name, so that a loss of power leaves one of the two files whole.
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
  // The host goes on writing into the file that it has open, before and after what is written here. Such a file may
  // have no name, or be a socket, which can't be opened again.
  if (const int own = hostsOwnFile(path); own >= 0) return writeAll(own, bytes);
  if (!S_ISREG(old.st_mode) || !fs::equivalent(path, target, ignored)) return writeInto(path, bytes);
  // Another file may take its name whatever its own rights are. Who may not write to it may not do that either.
  if (faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) != 0) return errno;
  const int failure = replace(target, &old, bytes);
  // One may write into a file whose folder takes no others, or which a container has mounted by itself.
  const bool mayBeWritten = failure == EACCES || failure == EPERM || failure == EROFS || failure == EBUSY;
  return mayBeWritten && overwrite(target, old, bytes) == 0 ? 0 : failure;
}

}  // namespace

bool BWData::writeToFile(const std::string& path, Ref<BWError>* error) const {
  // Where making the data has failed, the file of before is still good.
  const int failure = isNil() ? ENODATA : save(path, text());
  if (failure) BWError::setFromErrno(error, failure, path);
  return !failure;
}
