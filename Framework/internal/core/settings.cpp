/*
 * Defines the functions that return settings, most of them generated from the table. Each
 * generated one caches its value and calls the reader for its kind again only when the generation
 * has changed. A reader looks at the overrides first, then at the environment and, for some kinds,
 * at the user's defaults, before it falls back to the built-in value. SettingOverride changes the
 * overrides and raises the generation under the lock that the readers hold too.
 */
#include "core/settings.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <map>

#include "Basework/Formats/IgnoringCase.h"
#include "Basework/Process/UserDefaults.h"
#include "core/log.h"
#include "core/setting.h"

namespace VL::setting {

// Starts at 1 because a Kept starts at 0: the first get therefore always reads.
std::atomic<uint32_t> generation{1};

// Recursive, since Kept::get holds it while a reader locks it again in environmentText or
// userDefault. The mutex is never destroyed, so settings can still be read while the process
// exits.
std::recursive_mutex& lock() {
  static auto& m = *new std::recursive_mutex;
  return m;
}

using Overrides = std::map<std::string, std::optional<std::string>, std::less<>>;
static Overrides& overrides() {
  static auto& o = *new Overrides;
  return o;
}

std::optional<std::string> environmentText(const char* name) {
  const Turn turn;
  // An override without text hides the variable of the environment, and `text` then goes on to the
  // user's defaults.
  if (auto found = overrides().find(name); found != overrides().end()) return found->second;
  const char* text = std::getenv(name);
  return text ? std::optional<std::string>(text) : std::nullopt;
}

Ref<BWObject> userDefault(const char* name) {
  const Turn turn;
  static auto& defaults = *new Ref<BWDictionary>;
  static uint32_t readAt = 0;
  // `readAt` starts at 0, so the first call loads the defaults; later calls load them again only
  // after an override has come or gone.
  if (readAt != generation) defaults = bwUserDefaults(kIdentifier);
  readAt = generation;
  return (*defaults)[name];
}

// A number or text from the user's defaults; nil for other values.
static Ref<BWObject> plainDefault(const char* name) {
  auto value = userDefault(name);
  return value->isKindOf<BWNumber>() || value->isKindOf<BWString>() ? value : nullptr;
}

std::optional<std::string> text(const char* name) {
  if (auto text = environmentText(name)) return text;
  const auto value = plainDefault(name);
  return value ? std::optional<std::string>(value->description()) : std::nullopt;
}

// Stops at the first character that isn't part of the number and clamps to 32 bits: "12abc" gives
// 12, "3000000000" gives 2147483647.
int32_t leadingInteger(std::string_view text) {
  return static_cast<int32_t>(
      std::clamp<long>(std::strtol(std::string(text).c_str(), nullptr, 10), INT32_MIN, INT32_MAX));
}

// The copy outlives later overrides, so pointers that callers already hold stay good. Each new
// read of a text that is set adds another copy.
static const char* kept(const std::optional<std::string>& text) {
  return text ? forever(std::make_unique<std::string>(*text)).c_str() : nullptr;
}

namespace {

// Reads settings: one function for each kind.
struct Read {
  static bool Bool(const char* name, bool standard) {
    if (const auto text = environmentText(name)) {
      const int32_t number = leadingInteger(*text);
      // "2" gives the built-in value, but a word such as "abc" counts as 0 and gives false.
      return number == 0 || number == 1 ? number : standard;
    }
    const auto value = plainDefault(name);
    return value ? value->boolValue() : standard;
  }
  static int32_t EnvInt(const char* name, int32_t standard) {
    const auto text = environmentText(name);
    // The built-in value is for an unset variable only: "abc" gives 0.
    return text ? leadingInteger(*text) : standard;
  }
  static int32_t Int(const char* name, int32_t standard) {
    if (const auto text = environmentText(name)) return leadingInteger(*text);
    const auto value = plainDefault(name);
    return value ? value->intValue() : standard;
  }
  static uint64_t ULong(const char* name, uint64_t standard) {
    if (const auto text = environmentText(name)) return std::strtoull(text->c_str(), nullptr, 10);
    const auto value = plainDefault(name);
    return value ? static_cast<uint64_t>(value->integerValue()) : standard;
  }
  static double Double(const char* name, double standard) {
    if (const auto text = environmentText(name)) return bwDoubleFromText(*text);
    const auto value = plainDefault(name);
    return value ? value->doubleValue() : standard;
  }
  // The environment's text is judged by its first character, so "yes" gives 'Y'. A text in the
  // user's defaults must be the single letter: "yes" gives 0 there, which means undecided. A
  // variable that is set but not understood also gives 0, without a look at the defaults.
  static char YesNo(const char* name, char) {
    if (const auto text = environmentText(name)) {
      const char first = text->c_str()[0];
      return first == '1' || first == 'Y' || first == 'y'   ? 'Y'
             : first == '0' || first == 'N' || first == 'n' ? 'N'
                                                            : 0;
    }
    const auto value = userDefault(name);
    if (const auto word = as<BWString>(value))
      return word->str() == "Y" || word->str() == "y" ? 'Y' : word->str() == "N" || word->str() == "n" ? 'N' : 0;
    if (!value->isKindOf<BWNumber>()) return 0;
    return value->intValue() == 1 ? 'Y' : value->intValue() == 0 ? 'N' : 0;
  }
  static const char* EnvText(const char* name, const char*) { return kept(environmentText(name)); }
  static const char* Text(const char* name, const char*) { return kept(text(name)); }
};

}  // namespace
}  // namespace VL::setting

using VL::setting::Kept;
using VL::setting::Read;

// `kind` names both the type of the value and the function of Read that makes it, so a new kind
// needs both.
#define VL_SETTING(kind, name, standard, purpose)                 \
  VL::setting::kind name() {                                      \
    static constinit Kept<VL::setting::kind> value;               \
    return value.get([] { return Read::kind(#name, standard); }); \
  }
VL_SETTINGS(VL_SETTING)
#undef VL_SETTING

uint32_t VL_PLEXA_WRAPPING(uint32_t callersFlag) { return callersFlag & static_cast<uint32_t>(VL_PLEXA_WRAPPING()); }

int32_t VL_EDIT_RED_EYE_VERSION() {
  static constinit Kept<int32_t> value;
  return value.get([] {
    const int32_t version = Read::Int("VL_EDIT_RED_EYE_VERSION", 3);
    // Unset gives 3, and 0 is turned into 1, so callers never get 0.
    return version == 0 ? 1 : version;
  });
}

bool VL_CACHE_PROGRAM_GRAPH() {
  static constinit Kept<bool> value;
  return value.get([] {
    const bool on = Read::Bool("VL_CACHE_PROGRAM_GRAPH", true);
    // The other setting is asked only if the cache is on. As the result is kept, the message is
    // logged once per generation, not at each call.
    if (!on || !VL_PRINT_TREE_dump_timing()) return on;
    x_log("Program Graph cache disabled when using VL_PRINT_TREE dump_timing\n");
    return false;
  });
}

int32_t VL_WORKING_FORMAT() {
  static constinit Kept<int32_t> value;
  return value.get([] {
    static constexpr struct {
      std::string_view name;
      int32_t code;
    } formats[] = {{"BGRA8", 266}, {"RGBA8", 264}, {"RGBAh", 2056}, {"RGBAf", 2312}};
    const auto name = VL::setting::environmentText("VL_WORKING_FORMAT");
    // The name must match exactly, including case; an unset or unknown one gives 0.
    for (auto& f : formats)
      if (name == f.name) return f.code;
    return 0;
  });
}

const char* VL_TEMP_DIR() {
  // Found once and kept for good; a new generation doesn't change it.
  static const auto& folder = *new std::string([] {
    std::error_code error;
    const auto path = std::filesystem::temp_directory_path(error);
    return error ? "/" : path.string();
  }());
  return folder.c_str();
}

int32_t getHXPreferenceNumber(std::string_view key, std::string_view domain, int32_t standard) {
  const auto value = (*bwUserDefaults(domain))[key];
  if (value->isKindOf<BWNumber>()) return value->intValue();
  const auto text = as<BWString>(value);
  if (!text) return standard;
  // "5" gives 5 here. Texts whose number is below 1 go on to the words: "0" gives 0, while "-3"
  // and "0.5" match none and give `standard`.
  if (const int32_t number = VL::setting::leadingInteger(*text); number >= 1) return number;
  const auto is = [&](const char* word) { return bwEqualIgnoringCase(*text, word); };
  return is("true") || is("yes") ? 1 : is("false") || is("no") || is("0") ? 0 : standard;
}

float getHXPreferenceFloat(std::string_view key, std::string_view domain, float standard) {
  const auto value = (*bwUserDefaults(domain))[key];
  return value->isKindOf<BWNumber>() || value->isKindOf<BWString>() ? value->floatValue() : standard;
}

namespace VL {

SettingOverride::SettingOverride(const char* name, const char* text) : name_(name) {
  const setting::Turn turn;
  setting::overrides()[name] = text ? std::optional<std::string>(text) : std::nullopt;
  // Raised before the lock is released: a thread that sees the new generation waits for the lock
  // and then reads the new text.
  setting::generation++;
}

SettingOverride::~SettingOverride() {
  const setting::Turn turn;
  // The entry is removed, not set back to an earlier override, so the environment counts again.
  setting::overrides().erase(name_);
  setting::generation++;
}

}  // namespace VL
