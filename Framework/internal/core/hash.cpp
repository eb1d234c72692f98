#include "core/hash.h"

#include "Basework/Data.h"
#include "Basework/Number.h"
#include "Basework/String.h"

namespace VL {

static constexpr uint32_t kNothing = 0;

void XXHashHelper::add(const BWString* text) { text ? addstr(*text) : add(kNothing); }

void XXHashHelper::add(const BWNumber* number) {
  if (!number) return add(kNothing);
  number->isFloating() ? add<double>(number->doubleValue()) : add<int64_t>(number->integerValue());
}

void XXHashHelper::add(const BWData* data) { data ? add(data->bytes(), data->length()) : add(kNothing); }

}  // namespace VL
