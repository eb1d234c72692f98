/*
 * Runs the data, URL, log, bundle and user folder code against the real system, with temporary
 * folders, a socket, a pipe and child processes. The data tests save with writeToFile and read
 * again to see what arrived. State of the whole process, such as the effective user, the log sink
 * and HOME, has to be put back before a test ends. Closed standard files and lowered limits are
 * left to a forked child, whose exit status tells the result.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <latch>
#include <thread>
#include <vector>

#include "Basework/Basework.h"
#include "Basework/Process/UserDefaults.h"
#include "support/folder.h"
#include "support/log-capture.h"

TEST(Data, GoesToAFileAndBack) {
  const TestFolder folder;
  const std::string path = folder / "a b.bin";
  std::string content(10000, 'x');
  content[9999] = 'y';
  ASSERT_TRUE(BWData::withBytes("old", 3)->writeToFile(path));
  // The mapping refers to the first file itself, not to its name. The save below has to put a new
  // file under that name, since writing in place would change the mapped pages.
  auto old = BWData::withContentsOfFile(path, BWData::Reading::Mapped);
  ASSERT_TRUE(BWData::withBytes(content.data(), content.size())->writeToFile(path));
  EXPECT_EQ(old->text(), "old") << "a replaced file must not change what was mapped";
  for (auto reading : {BWData::Reading::Copied, BWData::Reading::Mapped})
    EXPECT_EQ(BWData::withContentsOfFile(path, reading)->text(), content);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1) << "no temporary file stays";

  Ref<BWError> error;
  EXPECT_FALSE(BWData::withContentsOfFile(folder / "none", BWData::Reading::Copied, &error));
  EXPECT_EQ(error->code(), ENOENT);
  EXPECT_FALSE(BWData::withBytes("x", 1)->writeToFile(folder / "no/folder", &error));
  EXPECT_FALSE(BWData::withContentsOfFile(folder.path));
  EXPECT_GT(BWData::withContentsOfFile("/proc/self/status")->length(), 100u) << "a file that does not tell its length";
}

// Functions that archive a document or encode an image return nil on failure.
TEST(Data, NilDoesntOverwriteAFile) {
  const TestFolder folder;
  const std::string path = folder.write("file", "old");
  Ref<BWError> error;
  EXPECT_FALSE(Ref<BWData>()->writeToFile(path, &error));
  EXPECT_EQ(error->code(), ENODATA);
  EXPECT_EQ(BWData::withContentsOfFile(path)->text(), "old");
}

// A shell may redirect all output of an application to one file, so /dev/fd/N continues at its position. If that file
// was deleted, another one may have the name that /proc shows for it.
TEST(Data, ContinuesAnOpenFileAtItsPosition) {
  const TestFolder folder;
  const std::string path = folder / "file", other = folder.write("file (deleted)", "other");
  const int flags = O_RDWR | O_CREAT;
  // After unlink, /proc shows the target of this descriptor as the old path with (deleted)
  // appended, which is just the name of the other file. Following the link by its text would
  // overwrite that one.
  const int nameless = open(path.c_str(), flags, 0600);
  unlink(path.c_str());
  for (const int file : {open(path.c_str(), flags, 0600), nameless, memfd_create("file", 0)}) {
    ASSERT_EQ(write(file, "before ", 7), 7);
    // Opening /dev/fd/N anew would give a position of its own that starts at 0, and the data would
    // replace the word before. The writes of 7, 5 and 5 bytes add up to 17 only if they share one
    // position.
    EXPECT_TRUE(BWData::withBytes("data ", 5)->writeToFile(bwFormat("/dev/fd/%d", file)));
    EXPECT_EQ(write(file, "after", 5), 5);
    char all[32] = {};
    EXPECT_EQ(pread(file, all, sizeof all, 0), 17);
    EXPECT_STREQ(all, "before data after");
    close(file);
  }
  EXPECT_EQ(BWData::withContentsOfFile(other)->text(), "other");
}

// Sockets can't be opened by their path, and a non-blocking one takes only a part of the data at a time.
TEST(Data, IsWrittenToAnOpenSocket) {
  int ends[2];
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends), 0);
  // 4 MiB are more than a socket usually buffers, so the writer has to wait for the reader and go
  // on after partial writes.
  const std::string content(4 << 20, 'x');
  std::string got;
  std::thread reader([&] {
    fcntl(ends[1], F_SETFL, 0);
    std::vector<char> part(1 << 16);
    for (ssize_t n; (n = read(ends[1], part.data(), part.size())) > 0;) got.append(part.data(), static_cast<size_t>(n));
  });
  EXPECT_TRUE(BWData::withBytes(content.data(), content.size())->writeToFile(bwFormat("/proc/self/fd/%d", ends[0])));
  // Closing the writing end lets read return 0. Without it, join would wait forever.
  close(ends[0]);
  reader.join();
  close(ends[1]);
  EXPECT_TRUE(got == content);
}

// Daemons close stdin, stdout and stderr. The next file that is opened gets such a number, though other threads may
// still write messages to it.
TEST(Data, IsntMixedWithMessagesIfStdoutIsClosed) {
  const TestFolder folder;
  const std::string path = folder / "file", content(1 << 20, 'x');
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    for (const int file : {0, 1, 2}) close(file);
    std::atomic<bool> ends{false};
    std::thread other([&] {
      // Writes to the numbers 0, 1 and 2 in turn. A file that was opened and kept under one of
      // them could receive the message too, and then its size may no longer fit.
      for (int file = 0; !ends; file = (file + 1) % 3) {
        [[maybe_unused]] const ssize_t written = write(file, "message", 7);
      }
    });
    bool isGood = true;
    for (int i = 0; i < 20 && isGood; i++)
      isGood = BWData::withBytes(content.data(), content.size())->writeToFile(path) &&
               std::filesystem::file_size(path) == content.size();
    ends = true;
    // _exit runs no destructors. That of the thread, which isn't joined, would end the process
    // with terminate.
    _exit(isGood ? 7 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 7) << status;
}

// The file is writable, but its folder isn't, so a temporary file can't replace it.
TEST(Data, OverwritesAFileThatCanNotBeReplaced) {
  namespace fs = std::filesystem;
  const TestFolder folder;
  const std::string path = folder.write("file", "old");
  fs::permissions(path, fs::perms(0666));
  fs::permissions(folder.path, fs::perms(0555));
  const uid_t user = geteuid();
  if (!user) ASSERT_EQ(seteuid(54321), 0);  // root may do anything
  // The second text is shorter than the first, so the file would read "newger" if it weren't
  // truncated.
  for (const char* text : {"longer", "new"}) {
    EXPECT_TRUE(BWData::withBytes(text, std::strlen(text))->writeToFile(path));
    EXPECT_EQ(BWData::withContentsOfFile(path)->text(), text);
  }
  EXPECT_FALSE(BWData::withBytes("x", 1)->writeToFile(folder / "another"));
  // The former user has to be back before the next line, as another user may not change the
  // permissions of this folder.
  ASSERT_EQ(seteuid(user), 0);
  fs::permissions(folder.path, fs::perms(0755));
}

TEST(Data, DoesntReplaceAReadOnlyFile) {
  namespace fs = std::filesystem;
  const TestFolder folder;
  const std::string path = folder.write("file", "old");
  fs::permissions(path, fs::perms(0444));
  // The folder would allow a replacement, so it is the mode of the file itself that has to prevent
  // it.
  fs::permissions(folder.path, fs::perms(0777));
  const uid_t user = geteuid();
  if (!user) ASSERT_EQ(seteuid(54321), 0);  // root may do anything
  Ref<BWError> error;
  EXPECT_FALSE(BWData::withBytes("new", 3)->writeToFile(path, &error));
  EXPECT_EQ(error->code(), EACCES);
  EXPECT_EQ(BWData::withContentsOfFile(path)->text(), "old");
  ASSERT_EQ(seteuid(user), 0);
}

TEST(Data, KeepsPermissionsSymbolicLinksAndPipes) {
  namespace fs = std::filesystem;
  const TestFolder folder;
  const auto save = [](const std::string& path) { return BWData::withBytes("new", 3)->writeToFile(path); };
  const auto content = [](const std::string& path) { return std::string(BWData::withContentsOfFile(path)->text()); };

  // The common umask 022 would turn 0775 into 0755 for a new file, so passing the mode to open
  // isn't enough to keep it.
  for (const fs::perms mode : {fs::perms(0600), fs::perms(0775)}) {
    fs::permissions(folder.write("own", "old"), mode);
    EXPECT_TRUE(save(folder / "own"));
    EXPECT_EQ(fs::status(folder / "own").permissions(), mode);
  }

  folder.write("far/there", "old");
  // The target is relative to the folder far, where this link is. The chain to-there, far/link,
  // far/there works only if each target is resolved from the folder of its own link. The third
  // link points to a file that the save has to create.
  fs::create_symlink("there", folder / "far/link");
  fs::create_symlink("far/link", folder / "to-there");
  fs::create_symlink("far/not-yet", folder / "to-not-yet");
  for (const std::string name : {"there", "not-yet"}) {
    EXPECT_TRUE(save(folder / ("to-" + name)));
    EXPECT_TRUE(fs::is_symlink(folder / ("to-" + name)));
    EXPECT_EQ(content(folder / ("far/" + name)), "new");
  }
  fs::create_symlink("circle", folder / "circle");
  EXPECT_FALSE(save(folder / "circle"));

  ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
  // A reader must exist first, because opening a pipe to write normally waits for one. O_NONBLOCK
  // lets this open return without a writer.
  const int reader = open((folder / "pipe").c_str(), O_RDONLY | O_NONBLOCK);
  EXPECT_TRUE(save(folder / "pipe"));
  char got[8] = {};
  EXPECT_EQ(read(reader, got, sizeof got), 3);
  close(reader);
  EXPECT_TRUE(fs::is_fifo(folder / "pipe"));

  // 255 bytes are the longest name that common Linux file systems allow, so a temporary name can't
  // be made by adding to it.
  EXPECT_TRUE(save(folder / std::string(255, 'n')));
  EXPECT_FALSE(save(folder / "far"));
}

// A process that is killed while it writes leaves neither an incomplete file nor a temporary one.
TEST(Data, LeavesNoIncompleteFile) {
  const TestFolder folder;
  const std::string path = folder.write("file", "old");
  if (const int unnamed = open(folder.path.c_str(), O_WRONLY | O_TMPFILE, 0600); unnamed < 0)
    GTEST_SKIP() << "The file system doesn't support O_TMPFILE.";
  else
    close(unnamed);
  constexpr size_t kMost = 1 << 20;
  const std::string content(4 * kMost, 'x');
  const auto data = BWData::withBytesNoCopy(content.data(), content.size());
  const pid_t child = fork();
  if (child == 0) {
    // The data has 4 MiB and the limit is 1 MiB, so the signal comes in the middle of writing. The
    // core limit of 0 prevents a core file.
    const rlimit none{0, 0}, most{kMost, kMost};
    setrlimit(RLIMIT_CORE, &none);
    setrlimit(RLIMIT_FSIZE, &most);  // a larger file ends the process with SIGXFSZ
    data->writeToFile(path);
    _exit(0);
  }
  int status = 0;
  ASSERT_EQ(waitpid(child, &status, 0), child);
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(BWData::withContentsOfFile(path)->text(), "old");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 1);
}

TEST(Data, PartsKeepTheWholeAlive) {
  bool released = false;
  auto whole = BWData::withBytesNoCopy("abcdef", 6, [&] { released = true; });
  // The length is cut to the 2 bytes that are left. Adding it to the offset would wrap around, as
  // 4 + SIZE_MAX is 3.
  auto part = whole->subdata(4, SIZE_MAX);
  whole = nullptr;
  EXPECT_FALSE(released);
  EXPECT_TRUE(part->isEqual(*BWData::withBytes("ef", 2)));
  part = nullptr;
  EXPECT_TRUE(released);
}

TEST(URL, SplitsPathsAndTexts) {
  // The part /tmp/.. is removed from the path. absoluteString encodes the umlaut as its two UTF-8
  // bytes C3 A4 and the percent sign as %25, and path decodes them.
  const auto file = BWURL::fileURLWithPath("/tmp/../photos/ä 100%.tar.gz");
  EXPECT_EQ(file->absoluteString(), "file:///photos/%C3%A4%20100%25.tar.gz");
  EXPECT_EQ(file->path(), "/photos/ä 100%.tar.gz");
  EXPECT_EQ(file->pathExtension(), "gz");
  EXPECT_EQ(file->URLByDeletingLastPathComponent()->URLByAppendingPathComponent("b?c")->path(), "/photos/b?c");
  const auto web = BWURL::URLWithString("https://host/a/b.png?size=1#top");
  EXPECT_EQ(web->scheme() + " " + web->lastPathComponent(), "https b.png");
  EXPECT_EQ(BWURL::URLWithString("data:%4")->path(), "%4");
  EXPECT_FALSE(BWURL::URLWithString("/only/a:path"));
  // System calls would end the path at the zero byte, and so open another file.
  EXPECT_FALSE(BWURL::fileURLWithPath(std::string_view("/a\0b.jpg", 8)));
  EXPECT_EQ(BWURL::URLWithString("file:///a%00b.jpg")->path(), "/a%00b.jpg");
}

TEST(Log, FormatsForItsSink) {
  static constexpr BWLog log("org.example", "parts");
  const LogCapture capture;
  log.log(BWLog::Info, "%{public}s has %d", "it", 3);
  EXPECT_EQ(capture.text(), "parts: it has 3\n");
}

// `setSink` waits for calls of the old sink. After that, the application may free what the old sink uses.
TEST(Log, DoesntCallASinkThatWasReplaced) {
  static constexpr BWLog log("org.example", "parts");
  std::latch begun(1);
  std::atomic<bool> ended{false};
  BWLog::setSink([&](const BWLog&, BWLog::Level, const std::string&) {
    begun.count_down();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    ended = true;
  });
  std::thread other([] { log.log(BWLog::Info, "slow"); });
  // Waits until the old sink is running. The sink sets ended 50 ms later, so a setSink that didn't
  // wait would return while it is still false.
  begun.wait();
  BWLog::setSink(nullptr);
  EXPECT_TRUE(ended);
  other.join();

  int calls = 0;
  BWLog::setSink([&](const BWLog&, BWLog::Level, const std::string&) {
    calls++;
    // A message that is logged within the sink must not be passed to it again, or the calls would
    // nest without end.
    log.log(BWLog::Info, "of its own");
    BWLog::setSink(nullptr);  // must not wait for the call that it is part of
  });
  for (int i = 0; i < 2; i++) log.log(BWLog::Info, "once");
  EXPECT_EQ(calls, 1);
}

TEST(Log, IndentsLinesAndEscapesControlCodesOfNames) {
  if (access("/dev/log", F_OK) == 0) GTEST_SKIP() << "The messages go to the system's log.";
  static constexpr BWLog log("org.example", "parts");
  testing::internal::CaptureStderr();
  // The line break in the name is followed by four spaces, so the rest can't pass for a new
  // message, and the escape character is printed as \x1B.
  log.log(BWLog::Error, "No '%s'.", "a\n[org.example:parts] b\x1B[2J");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "[org.example:parts] No 'a\n    [org.example:parts] b\\x1B[2J'.\n");
}

TEST(Bundle, FindsItsResources) {
  const TestFolder folder;
  folder.write("A.plugin/Info.plist", "<dict><key>BWBundleIdentifier</key><string>org.example.a</string></dict>");
  folder.write("A.plugin/Resources/en.lproj/Description.strings", "<dict><key>Blur</key><string>Soft</string></dict>");
  folder.write("A.plugin/mask.vlkernel", "kernel");
  folder.write("secret.txt", "");
  const auto bundle = BWBundle::bundleWithPath(folder / "A.plugin");
  EXPECT_EQ(bundle->bundleIdentifier(), "org.example.a");
  EXPECT_EQ(bundle->localizedString("Blur", "?", "Description"), "Soft");
  EXPECT_EQ(bundle->localizedString("Sharpen", "?", "Description"), "?");
  EXPECT_EQ(bundle->pathForResource("mask", "vlkernel"), bundle->bundlePath() + "/mask.vlkernel");
  // secret.txt does exist outside the bundle, so the path with .. and the absolute one have to be
  // refused, while the third name is simply missing.
  for (const std::string& name : {std::string("../secret"), folder / "secret", std::string("none")})
    EXPECT_EQ(bundle->pathForResource(name, "txt"), "") << name;
  Ref<BWError> error;
  EXPECT_FALSE(bundle->preflight(&error));
  EXPECT_EQ(error->code(), ENOENT);
  EXPECT_FALSE(bundle->load(&error));
  EXPECT_FALSE(BWBundle::bundleWithPath(folder / "B.plugin"));
}

// A service may run without HOME, and its working folder may contain files from strangers.
TEST(UserFolder, IsNeverBelowTheWorkingFolder) {
  const char* const home = getenv("HOME");
  // This is a copy, because setenv may overwrite or free the text that getenv returned.
  const std::string before = home ? home : "";
  const auto folderWith = [](const char* value, const char* newHome) {
    newHome ? setenv("HOME", newHome, true) : unsetenv("HOME");
    setenv("VL_TEST_FOLDER", value, true);
    return bwUserFolder("VL_TEST_FOLDER", "below");
  };
  EXPECT_EQ(folderWith("/own", "/hers"), "/own");
  EXPECT_EQ(folderWith("", "/hers"), "/hers/below");
  // A relative or empty variable counts as unset, so HOME is used. A relative HOME gives an empty
  // result.
  EXPECT_EQ(folderWith("own", "/hers"), "/hers/below");
  EXPECT_EQ(folderWith("own", nullptr), "");
  EXPECT_EQ(folderWith("", "home"), "");
  home ? setenv("HOME", before.c_str(), true) : unsetenv("HOME");
  unsetenv("VL_TEST_FOLDER");
}
