/*
 * Finds a kernel's text in a table by its hash and swaps in the corrected text. The hash becomes a
 * key, and the entry under it either is the new text or lists replacements to make. The
 * one-argument form uses a built-in property list, parsed on first use and kept for the life of
 * the process.
 */
#include "kernel-library/compatibility.h"

#include "Basework/PropertyList.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/usage-event.h"

namespace VL {

static const BWDictionary& libraryTable() {
  static const auto& table = *new Ref<BWDictionary>([] {
    static constexpr std::string_view text =
#include "kernel-library/faulty-kernels.plist.inc"
        ;
    return as<BWDictionary>(bwPropertyListFromData({reinterpret_cast<const uint8_t*>(text.data()), text.size()}));
  }());
  return *table;
}

uint64_t kernel_text_hash(std::string_view text) {
  XXHashHelper hash(XXHashHelper::Kind::Lasting);
  // Text after the first zero doesn't count, so "abc" and "abc\0xyz" share a key. Without a zero,
  // find gives npos and substr takes the whole text.
  hash.addstr(text.substr(0, text.find('\0')));
  return hash.digest();
}

static std::string replaceAll(std::string text, std::string_view piece, std::string_view by) {
  // Moving i past the inserted text keeps a replacement from being replaced again: "a" by "aa"
  // turns "aba" into "aabaa" and stops.
  for (size_t i = 0; !piece.empty() && (i = text.find(piece, i)) != text.npos; i += by.size())
    text.replace(i, piece.size(), by);
  return text;
}

Ref<BWString> modifiedKernelStringForQuill(Ref<BWString> text, const BWDictionary& table) {
  if (!text || !VL_ENABLE_CRUFT_OVERRIDE() || !table.count()) return text;
  const std::string key = bwFormat("0x%llX", kernel_text_hash(*text));
  const Ref<BWObject> entry = table[key];
  Ref<BWString> result = as<BWString>(entry);
  // The pieces are applied one after another to the same string, so a later one can match what an
  // earlier one put in.
  if (const auto pieces = as<BWDictionary>(entry)) {
    std::string changed = text->str();
    for (const auto& [piece, by] : *pieces) changed = replaceAll(std::move(changed), piece, by->description());
    result = BWString::box(changed);
  }
  if (!result) return text;
  reportUsage("CruftCompat", [key] { return BWDictionary::of({{"newKey", key}}); });
  if (VL_LOG_CRUFT_OVERRIDE())
    vl_logger_filter().log(BWLog::Default, "VL_LOG_CRUFT_OVERRIDE:\nkey: %s\nreplaced string:\n%s\nwith:\n%s\n", key,
                           *text, *result);
  return result;
}

Ref<BWString> modifiedKernelStringForQuill(Ref<BWString> text) {
  return modifiedKernelStringForQuill(std::move(text), libraryTable());
}

}  // namespace VL
