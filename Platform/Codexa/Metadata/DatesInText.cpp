/*
 * Rewrites a date from free text into XMP's form by trying the scanf patterns of kForms in turn.
 * The first that matches to its end decides: its numbers are range-checked, then the text behind
 * them gives a fraction of a second, AM or PM, and a zone. The pattern with a time must precede
 * its date-only twin, which would match the same text and lose the time.
 */
#include "Codexa/Metadata/DatesInText.h"

#include <cstdio>

#include "Basework/String.h"

// The year is the first value, then month, day, hour, minute, second, the month's name and how much was read.
static constexpr const char* kForms[] = {
    "%1$4d%*1[-:]%2$2d%*1[-:]%3$2d%*1[T ]%4$2d:%5$2d:%6$2d%8$n",       // 2026:05:04 10:11:12
    "%1$4d%*1[-:]%2$2d%*1[-:]%3$2d%8$n",                               // 2026-05-04
    "%*[A-Za-z]%*[, ]%3$2d %7$3[A-Za-z] %1$4d %4$2d:%5$2d:%6$2d%8$n",  // Mon, 04 May 2026 10:11:12
    "%3$2d %7$3[A-Za-z] %1$4d %4$2d:%5$2d:%6$2d%8$n",                  // 4 May 2026 10:11:12
    "%*[A-Za-z] %7$3[A-Za-z] %3$2d %4$2d:%5$2d:%6$2d %1$4d%8$n",       // Mon May  4 10:11:12 2026
};

// Converts +02:00, +0200, Z or GMT to the form of XMP. Empty for other names, since several zones share them.
static std::string zoneOf(const std::string& text) {
  if (text == "Z" || text == "GMT" || text == "UTC") return "Z";
  char sign[2];
  int hours, minutes;
  // +0200 stops the first pattern at the missing colon, after two values, so the second one reads
  // it.
  const bool isTold = std::sscanf(text.c_str(), "%1[-+]%2d:%2d", sign, &hours, &minutes) == 3 ||
                      std::sscanf(text.c_str(), "%1[-+]%2d%2d", sign, &hours, &minutes) == 3;
  return isTold ? bwFormat("%s%02d:%02d", sign, hours, minutes) : "";
}

std::string LXDateInText(std::string_view text) {
  for (const char* form : kForms) {
    // Set anew for each pattern, since a failed one may have filled some of them. The hour stays
    // -1 if the text has no time.
    int year = 0, month = 0, day = 0, hour = -1, minute = 0, second = 0, length = 0;
    char name[4] = "";
    const std::string all(text);
    std::sscanf(all.c_str(), form, &year, &month, &day, &hour, &minute, &second, name, &length);
    // %n stands last in each pattern, so the length stays 0 unless all before it matched.
    if (!length) continue;
    constexpr std::string_view kNames = "JanFebMarAprMayJunJulAugSepOctNovDec";
    // May is found at 12, and 12 / 3 + 1 = 5.
    if (const size_t at = kNames.find(name); *name) month = at == kNames.npos ? 0 : static_cast<int>(at) / 3 + 1;
    std::string rest = all.substr(static_cast<size_t>(length));
    const std::string fraction = rest.starts_with('.') ? rest.substr(0, rest.find_first_not_of("0123456789", 1)) : "";
    rest.erase(0, std::min(rest.find_first_not_of(' ', fraction.size()), rest.size()));
    if (rest.starts_with("PM") || rest.starts_with("AM")) hour = hour % 12 + (rest[0] == 'P' ? 12 : 0);
    if (month < 1 || month > 12 || day < 1 || day > 31 || hour > 23 || minute > 59 || second > 60) return "";
    const std::string date = bwFormat("%04d-%02d-%02d", year, month, day);
    return hour < 0 ? date : date + bwFormat("T%02d:%02d:%02d", hour, minute, second) + fraction + zoneOf(rest);
  }
  return "";
}
