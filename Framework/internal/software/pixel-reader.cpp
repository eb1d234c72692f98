/*
 * Compiles one set of decoding functions twice, into the namespaces plain and wide, and picks one
 * by use_wide_rows() at each call. On CPUs other than x86-64, wide is an alias of plain, so the
 * choice makes no difference there.
 */
#include "software/pixel-reader.h"

#include <bit>
#include <cstring>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include "Pixway/Half.h"
#include "software/processor.h"

namespace VL {
namespace {

template <class T>
VL_INLINE T load(const uint8_t* from, int64_t index) {
  // Copying the bytes lets a row start at any address.
  T value;
  std::memcpy(&value, from + index * int64_t{sizeof value}, sizeof value);
  return value;
}

namespace plain {
#define VL_WIDE_FORM 0
#include "software/pixel-reader-forms.inc"
#undef VL_WIDE_FORM
}  // namespace plain

#if defined(__x86_64__)
#pragma clang attribute push(VL_WIDE, apply_to = function)
namespace wide {
#define VL_WIDE_FORM 1
#include "software/pixel-reader-forms.inc"
#undef VL_WIDE_FORM
}  // namespace wide
#pragma clang attribute pop
#else
namespace wide = plain;
#endif

}  // namespace

const PixelReader& reader_for_format(PixelFormat format) {
  return use_wide_rows() ? wide::readerFor(format) : plain::readerFor(format);
}

}  // namespace VL
