// Makes a thumbnail of each upload in a process of its own, whose memory and time are limited. A hostile file can end
// that process, but not the service:
//
//   decode-uploads 2000 20 photo.jpg other.heic    # allows 2000 MB and 20 s for each file
//
// The thumbnails, photo.jpg.small.jpg and so on, have no metadata, which could tell where a photo was taken.
#include <Velorin/Velorin.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

// Runs in the process of the upload.
static bool makeThumbnail(const char* upload, const char* thumbnail, rlim_t bytes) {
  const rlimit memory{bytes, bytes};
  setrlimit(RLIMIT_DATA, &memory);
  const auto photo = VLImage::imageWithContentsOfFile(upload, {{kLXImageSourceThumbnailMaxPixelSize, 800},
                                                               {kVLImageApplyOrientationProperty, true},
                                                               {kVLImageToneMapHDRtoSDR, true}});
  if (!photo) return false;
  const auto page = VLImage::whiteImage()->imageByCroppingToRect(photo->extent());  // behind transparent logos
  const auto small = photo->imageByCompositingOverImage(page)->imageBySettingProperties(make<BWDictionary>());
  return VLContext::context()->writeJPEGRepresentationOfImage(small, BWURL::fileURLWithPath(thumbnail),
                                                              LXColorSpaceCreateWithName(kLXColorSpaceSRGB));
}

// Runs in the service, on any thread. The service must not ignore SIGCHLD, because waitpid() then can't tell how a
// process ended.
static const char* decode(const char* upload, const char* megabytes, int seconds) {
  const std::string thumbnail = std::string(upload) + ".small.jpg";
  const char* words[] = {"/proc/self/exe", "--worker", megabytes, upload, thumbnail.c_str(), nullptr};
  pid_t worker;
  if (posix_spawn(&worker, words[0], nullptr, nullptr, const_cast<char**>(words), environ)) return "no process";
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  int status = -1;
  while (waitpid(worker, &status, WNOHANG) == 0) {  // it can't wait until a given time
    if (std::chrono::steady_clock::now() > end) kill(worker, SIGKILL);
    usleep(1000);
  }
  return !WIFEXITED(status) ? "ended its process" : WEXITSTATUS(status) ? "can't be read" : "done";
}

int main(int count, char** words) {
  if (count == 5 && !std::strcmp(words[1], "--worker"))
    return makeThumbnail(words[3], words[4], std::strtoull(words[2], nullptr, 10) * 1'000'000) ? 0 : 1;
  if (count < 4) return std::fprintf(stderr, "decode-uploads <megabytes> <seconds> <upload>...\n"), 2;
  for (int i = 3; i < count; i++) std::printf("%s: %s\n", words[i], decode(words[i], words[1], std::atoi(words[2])));
}
