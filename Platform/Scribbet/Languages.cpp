#include "Scribbet/Languages.h"

#include <algorithm>
#include <cctype>

namespace reader {

// The last one is used for unknown languages.
static constexpr struct Known {
  std::string_view code;
  const char* data;
  const char* ownCharacters;  // letters and marks beyond ASCII
} kLanguages[] = {
    {"da", "dan", "æøåéÆØÅÉ"},
    {"nl", "nld", "áäéèëíïóöúüÉËÏ"},
    {"fr", "fra", "àâæçéèêëîïôœùûüÿÀÂÆÇÉÈÊËÎÏÔŒÙÛÜŸ«»"},
    {"de", "deu", "äöüßÄÖÜ"},
    {"is", "isl", "áðéíóúýþæöÁÐÉÍÓÚÝÞÆÖ"},
    {"it", "ita", "àèéìòùÀÈÉÌÒÙ"},
    {"no", "nor", "æøåéÆØÅÉ"},
    {"pt", "por", "áàâãçéêíóôõúÁÀÂÃÇÉÊÍÓÔÕÚ"},
    {"es", "spa", "áéíñóúüÁÉÍÑÓÚÜ¿¡"},
    {"se", "swe", "åäöéÅÄÖÉ"},
    {"en", "eng", ""},
};

Language languageFor(std::string_view text) {
  const size_t semicolon = text.find(';');
  const std::string_view code = text.substr(0, semicolon);
  const Known& known = *std::ranges::find(kLanguages, std::end(kLanguages) - 1, code, &Known::code);
  Language language{known.data};
  if (code != "ASCII" && semicolon == text.npos) return language;

  for (char c = ' '; c <= '~'; c++) language.alphabet += c;
  language.alphabet += known.ownCharacters;
  if (semicolon != text.npos) language.alphabet += text.substr(semicolon + 1);
  return language;
}

size_t lettersAndDigitsIn(std::string_view text) {
  // In UTF-8, letters beyond ASCII begin with C3 or higher, but not with E2, as typographic marks do.
  return std::ranges::count_if(text, [](char c) {
    const auto byte = static_cast<uint8_t>(c);
    return std::isalnum(byte) || (byte >= 0xC3 && byte != 0xE2);
  });
}

std::string withoutDiacritics(std::string text) {
  // For the letters from U+00C0 to U+00FF, which in UTF-8 are C3 80 to C3 BF. A dot means that there is
  // no plain letter.
  constexpr std::string_view kPlain = "AAAAAA.CEEEEIIII.NOOOOO.OUUUUY..aaaaaa.ceeeeiiii.nooooo.ouuuuy.y";
  for (size_t i = 0; (i = text.find('\xC3', i)) != text.npos; i++)
    if (const char plain = kPlain[text[i + 1] & 0x3F]; plain != '.') text.replace(i, 2, 1, plain);
  return text;
}

}  // namespace reader
