/*
 * Breaks objects down to raw bytes for the digest. A colour adds its space and then its
 * components, and a space adds its property list, which is walked down to text, data and numbers.
 * The order in which parts are added is part of the digest.
 */
#include "core/hash.h"

#include <random>

#include "Basework/Array.h"
#include "Basework/Data.h"
#include "Lattix/Color.h"

namespace VL {

static constexpr uint32_t kNothing = 0;

const XXHashHelper::Secret& XXHashHelper::secret() {
  // Made once, on first use, and shared by the helpers of the process, so equal content gives
  // equal digests. It must outlive them, because xxHash's state keeps a pointer to it.
  static const Secret numbers = [] {
    Secret made;
    std::random_device source;
    // random_device yields 32 bits per call, so a number takes two.
    for (uint64_t& number : made) number = uint64_t{source()} << 32 | source();
    return made;
  }();
  return numbers;
}

void XXHashHelper::add(const BWString* text) { text ? addstr(*text) : add(kNothing); }

void XXHashHelper::add(const BWNumber* number) {
  if (!number) return add(kNothing);
  // The integer 1 and the floating-point 1.0 add different bytes.
  number->isFloating() ? add<double>(number->doubleValue()) : add<int64_t>(number->integerValue());
}

void XXHashHelper::add(const BWData* data) { data ? add(data->bytes(), data->length()) : add(kNothing); }

static void addPropertyList(XXHashHelper& hash, const BWObject* value) {
  if (auto* text = bwCast<BWString>(value)) hash.add(text);
  if (auto* data = bwCast<BWData>(value)) hash.add(data);
  if (auto* number = bwCast<BWNumber>(value)) hash.add(number);
  if (auto* array = bwCast<BWArray>(value))
    for (auto& item : *array) addPropertyList(hash, item.get());
}

void XXHashHelper::add(const LXColorSpace* space) {
  if (!space) return addstr("nilLXColorSpaceRef");
  // The temporary reference keeps the list alive until the call returns.
  addPropertyList(*this, LXColorSpaceCopyPropertyList(const_cast<LXColorSpace*>(space)).get());
}

void XXHashHelper::add(const LXColor* color) {
  if (!color) return add(kNothing);
  add(color->colorSpace().get());
  for (double v : color->components()) add<double>(v);
}

}  // namespace VL
