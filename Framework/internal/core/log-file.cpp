// The stream for debugging prints.
#include <cstring>

#include "core/log.h"
#include "core/setting.h"

namespace {

// Writes to the general log, with one message for each line.
class LineCollector {
 public:
  // Reports all bytes as written, since a smaller count would signal an error to stdio. The loop
  // ends because take() consumes at least one byte of a chunk that isn't empty.
  static ssize_t write(void* self, const char* bytes, size_t count) {
    std::string_view rest(bytes, count);
    while (!rest.empty()) rest.remove_prefix(static_cast<LineCollector*>(self)->take(rest));
    return static_cast<ssize_t>(count);
  }

 private:
  static constexpr size_t kLongest = 1024;

  size_t take(std::string_view chunk) {
    const BWLog& log = vl_logger_general();
    // The explicit length 2 keeps the null character in the set; a plain literal would end before
    // it.
    const size_t end = chunk.find_first_of(std::string_view("\n\0", 2));
    if (end != chunk.npos) {
      const std::string line = line_ + std::string(chunk.substr(0, end));
      line_.clear();
      if (!line.empty()) log.log(BWLog::Default, "%s", line);
      return end + 1;
    }
    // With 1000 bytes held, a chunk of 100 without a line end exceeds 1024: the held text and the
    // chunk are then logged as separate, marked pieces.
    if (line_.size() + chunk.size() <= kLongest) {
      line_ += chunk;
      return chunk.size();
    }
    if (!line_.empty()) log.log(BWLog::Default, "%s...", line_);
    line_.clear();
    log.log(BWLog::Default, "...%s...", chunk);
    return chunk.size();
  }

  std::string line_;
};

FILE* openLogStream() {
  static auto& collector = *new LineCollector;
  FILE* stream = fopencookie(&collector, "w", {nullptr, &LineCollector::write, nullptr, nullptr});
  // Unbuffered, so prints reach the collector at once and only it holds partial lines.
  if (stream) std::setvbuf(stream, nullptr, _IONBF, 0);
  return stream;
}

FILE* openStream(const std::string& name) {
  if (name == "stderr") return stderr;
  if (name == "stdout") return stdout;
  if (name == "oslog") return openLogStream();
  const std::string path = bwFormat("%s/%s", VL_TEMP_DIR(), name);
  vl_logger_general().log(BWLog::Default, "VL_LOG_FILE path: %s", path);
  return std::fopen(path.c_str(), "ae");
}

}  // namespace

FILE* VL_LOG_FILE() {
  static constinit VL::setting::Kept<FILE*> value;
  return value.get([] {
    const auto name = VL::setting::text("VL_LOG_FILE");
    FILE* stream = name ? openStream(*name) : nullptr;
    // A missing setting and a failed open both fall back to standard error.
    return stream ? stream : stderr;
  });
}
