// Recognises lines of text with Tesseract.
#include <dlfcn.h>
#include <tesseract/baseapi.h>
#include <tesseract/resultiterator.h>

#include <algorithm>
#include <cstdarg>
#include <map>
#include <memory>
#include <mutex>
#include <stdexcept>

#include "Basework/Export.h"
#include "Basework/Process/WithoutOpenMP.h"
#include "Scribbet/ReaderModule.h"

namespace reader {
namespace {

using Engine = std::unique_ptr<tesseract::TessBaseAPI>;

// When an engine starts, Tesseract reads a font from TIFF images, and removes the process's handlers for TIFF errors.
// While an object of this class exists, there is no such handler; then the host's own is restored.
class HostHandler {
  using Handler = void(const char* module, const char* format, va_list);

 public:
  explicit HostHandler(const char* setter)
      : set_(reinterpret_cast<Handler* (*)(Handler*)>(dlsym(RTLD_DEFAULT, setter))),
        before_(set_ ? set_(nullptr) : nullptr) {}
  ~HostHandler() {
    if (set_) set_(before_);
  }
  HostHandler(const HostHandler&) = delete;

 private:
  Handler* (*const set_)(Handler*);
  Handler* const before_;
};

// A pool of engines. An engine can only be used by one thread at a time, and takes long to start. So once it is done,
// it is kept for the next line.
class Engines {
 public:
  Engine take(const std::string& language) {
    const std::lock_guard guard(lock_);
    std::vector<Engine>& idle = idle_[installed(language)];
    if (idle.empty()) return started(installed(language));
    Engine engine = std::move(idle.back());
    idle.pop_back();
    return engine;
  }
  void give(Engine engine) {
    const std::lock_guard guard(lock_);
    idle_[engine->GetInitLanguagesAsString()].push_back(std::move(engine));
  }

 private:
  static Engine started(const std::string& language) {
    const HostHandler errors("TIFFSetErrorHandler"), warnings("TIFFSetWarningHandler");
    auto engine = std::make_unique<tesseract::TessBaseAPI>();
    engine->SetVariable("debug_file", "/dev/null");
    if (engine->Init(nullptr, language.c_str(), tesseract::OEM_LSTM_ONLY))
      throw std::runtime_error("Tesseract's data for '" + language + "' can't be loaded.");
    engine->SetPageSegMode(tesseract::PSM_SINGLE_LINE);
    engine->SetVariable("tessedit_do_invert", "0");
    return engine;
  }

  std::string installed(const std::string& language) {
    if (language == kEnglish) return language;
    // Only an engine that has been started can tell which languages are installed.
    if (languages_.empty()) idle_[kEnglish].emplace_back(started(kEnglish))->GetAvailableLanguagesAsVector(&languages_);
    return std::ranges::count(languages_, language) ? language : kEnglish;
  }

  static constexpr const char* kEnglish = "eng";
  std::mutex lock_;
  std::vector<std::string> languages_;
  std::map<std::string, std::vector<Engine>> idle_;
};

std::vector<Word> wordsOf(tesseract::TessBaseAPI& engine) {
  constexpr auto kLevel = tesseract::RIL_WORD;
  std::vector<Word> words;
  const std::unique_ptr<tesseract::ResultIterator> place(engine.GetIterator());
  for (bool more = place != nullptr; more; more = place->Next(kLevel)) {
    const std::unique_ptr<const char[]> text(place->GetUTF8Text(kLevel));
    Word word{.text = text ? text.get() : ""};
    std::erase(word.text, ' ');
    if (word.text.empty() || !place->BoundingBox(kLevel, &word.left, &word.top, &word.right, &word.bottom)) continue;
    word.confidence = place->Confidence(kLevel) / 100;
    words.push_back(std::move(word));
  }
  return words;
}

std::vector<Word> read(const Strip& strip, const Language& language) {
  static auto& engines = *new Engines;
  // Recognition has tiny steps. OpenMP's threads spin while they wait for these, which is many times slower if the
  // cores are busy.
  const WithoutOpenMP alone;
  Engine engine = engines.take(language.data);
  engine->SetVariable("tessedit_char_whitelist", language.alphabet.c_str());
  engine->SetImage(strip.gray, strip.width, strip.height, 1, strip.width);
  engine->SetSourceResolution(300);
  std::vector<Word> words = engine->Recognize(nullptr) ? std::vector<Word>() : wordsOf(*engine);
  engine->Clear();
  engines.give(std::move(engine));
  return words;
}

}  // namespace
}  // namespace reader

extern "C" BW_EXPORT const reader::Module scribbet_module = {.read = &reader::read};
