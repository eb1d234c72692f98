/*
 * Turns a named function of a device library into a kernel's code, specialized by constants that
 * come from a client. The constructor packs each constant into the bytes of its device type, asks
 * the library for the function with those values, and then computes two digests: one of the
 * constants, one of the function's bitcode. add_to_digest later mixes them into the digest of the
 * kernel that owns this object. Packing goes from a type code to an element type and a count, and
 * from there to raw bytes.
 */
#include "gpu/quarn-kernel.h"

#include <cstring>
#include <map>

#include "Basework/Array.h"
#include "Basework/Number.h"
#include "Pixway/Pixway.h"
#include "core/hash.h"
#include "core/log.h"

namespace VL {
namespace {

// What a type of the device is made of.
struct Shape {
  // A count of 0 marks a type that can't be used; set_constant tests for it.
  QRNDataType element = QRNDataTypeNone;
  size_t count = 0;
};
// Relies on the type codes being consecutive: one to four components, and for float and half nine
// matrices after them.
Shape shape_of(int64_t type) {
  if (type < QRNDataTypeFloat || type > QRNDataTypeBool4) return {};
  for (const QRNDataType e : {QRNDataTypeFloat, QRNDataTypeHalf})
    if (type >= e && type < e + 13) {
      const auto i = static_cast<size_t>(type - e);
      // With i = 8, a matrix gives (4 / 3 + 2) * (4 % 3 + 2) = 3 * 3 = 9 elements; i = 12 gives 4
      // * 4 = 16.
      return {e, i < 4 ? i + 1 : ((i - 4) / 3 + 2) * ((i - 4) % 3 + 2)};  // matrices from 2 x 2 to 4 x 4
    }
  // The integer and bool types come in runs of four. Six past Int gives the element type Int + 4
  // and a count of 3.
  const int64_t i = type - QRNDataTypeInt;
  return {static_cast<QRNDataType>(QRNDataTypeInt + i / 4 * 4), static_cast<size_t>(i % 4 + 1)};
}

// Writes a number as an element of its type; returns its bytes.
size_t pack(const BWObject& number, QRNDataType element, uint8_t* to) {
  // The size written follows from the type of the argument, so the casts below decide how many
  // bytes an element takes.
  const auto put = [to](auto v) {
    std::memcpy(to, &v, sizeof v);
    return sizeof v;
  };
  switch (element) {
    case QRNDataTypeFloat: return put(number.floatValue());
    case QRNDataTypeHalf: {
      const float value = number.floatValue();
      uint16_t half = 0;
      PixwayHalvesFromFloats(&value, &half, 1);
      return put(half);
    }
    case QRNDataTypeShort:
    // Signed and unsigned types share a case because the cast keeps the low bits: -1 becomes
    // 0xFFFF for both.
    case QRNDataTypeUShort: return put(static_cast<uint16_t>(number.integerValue()));
    case QRNDataTypeChar:
    case QRNDataTypeUChar: return put(static_cast<uint8_t>(number.integerValue()));
    case QRNDataTypeBool: return put(static_cast<uint8_t>(number.boolValue()));
    default: return put(static_cast<uint32_t>(number.integerValue()));
  }
}

// False ends the constants: the rest stays without values.
bool set_constant(QRNFunctionConstantValues& values, const std::string& name, const Ref<BWObject>& value,
                  int64_t type) {
  const Shape shape = shape_of(type);
  if (!shape.count) {
    x_log("Could not set the function constant '%s' because its type is unsupported.\n", name);
    return false;
  }
  // Room for the largest shape, 16 elements of 4 bytes. The zeroes also serve as values for array
  // items that aren't numbers.
  uint8_t bytes[64] = {};
  if (shape.count == 1) {
    const auto number = as<BWNumber>(value);
    if (!number) {
      x_log("Could not set the function constant '%s' because the client object is not a BWNumber.\n", name);
      return false;
    }
    pack(*number, shape.element, bytes);
  } else {
    const auto list = as<BWArray>(value);
    if (!list || list->count() != shape.count) {
      x_log("Could not set the function constant '%s' because the client object is not a BWArray with %d items.\n",
            name, shape.count);
      return false;
    }
    // Packs a zero just to learn the element's size; the loop overwrites it. A bad item is logged
    // and stays 0, and the constant is still set.
    const size_t width = pack(*BWNumber::box(0), shape.element, bytes);
    for (size_t i = 0; i < shape.count; ++i) {
      if (const auto number = as<BWNumber>((*list)[i]))
        pack(*number, shape.element, bytes + i * width);
      else
        x_log("Could not set index %d for the function constant '%s' because the client object is not a BWNumber.\n", i,
              name);
    }
  }
  values.setConstantValue(bytes, static_cast<QRNDataType>(type), name);
  return true;
}

// What isn't a number adds nothing, so digest_of can pass arrays here too and add their items
// afterwards.
void add_number(XXHashHelper& hash, const BWObject* value) {
  if (const auto* number = bwCast<BWNumber>(value)) hash.add(number);
}

// Sorts by name first, so that equal constants give the same digest whatever order the dictionary
// yields them in. The type counts as well, since the same number packs to different bytes as a
// float and as an int.
uint64_t digest_of(const BWDictionary& constants, const Ref<BWDictionary>& types) {
  std::map<std::string, const BWObject*> sorted;
  for (const auto& [name, value] : constants) sorted[name] = value.get();
  XXHashHelper hash;
  for (const auto& [name, value] : sorted) {
    hash.addstr(name);
    add_number(hash, value);
    if (const auto* list = bwCast<BWArray>(value))
      for (size_t i = 0; i < list->count(); ++i) add_number(hash, (*list)[i].get());
    add_number(hash, (*types)[name].get());
  }
  return hash.digest();
}

}  // namespace

QuarnKernel::QuarnKernel(std::string name, const Ref<QRNLibrary>& library, std::string url, Ref<BWDictionary> constants,
                         Ref<BWDictionary> constantTypes, bool hasText)
    : url_(std::move(url)),
      constants_(constants ? std::move(constants) : make<BWDictionary>()),
      types_(std::move(constantTypes)),
      hasText_(hasText) {
  const auto values = make<QRNFunctionConstantValues>();
  bool good = true;
  for (const auto& [constant, value] : *constants_) {
    const Ref<BWObject> type = (*types_)[constant];
    // After the first failure `good` stays false and short-circuits the remaining calls. The
    // function is still requested, with the values set up to then.
    good = good && set_constant(*values, constant, value, type ? type->integerValue() : int64_t{QRNDataTypeFloat});
  }
  const bool normalized = false;
  if (good) values->setConstantValue(&normalized, QRNDataTypeBool, "velorin::_texture2D_is_normalized");

  function_ = library->newFunctionWithName(name, values);
  // The second lookup takes no constant values.
  if (!function_) function_ = library->newExternFunctionWithName(name);
  constantsDigest_ = digest_of(*constants_, types_);
  // Without a function the bitcode digest stays 0, but the constants' digest is already set.
  if (!function_) return;
  XXHashHelper code;
  code.add(function_->bitCodeHash());
  bitcodeDigest_ = code.digest();
  if (VL_LOG_QUARN_FUNCTION_HASH())
    vl_logger_compile().log(
        BWLog::Default,
        "QRNFunction %{public}s bitcode digest %{public}llx constants digest %{public}llx constants "
        "key size %{public}lu",
        name, bitcodeDigest_, constantsDigest_, constants_->count());
}

bool QuarnKernel::isFromLibrary(std::string_view list) const {
  // If there is no slash, rfind returns npos and npos + 1 wraps to 0, so the whole string is the
  // file name. A name that ends in a slash gives an empty one, which find would locate in any
  // list; hence the test below.
  const std::string file = url_.substr(url_.rfind('/') + 1);
  return !file.empty() && list.find(file) != std::string_view::npos;
}

void QuarnKernel::add_to_digest(XXHashHelper& hash) const {
  hash.add(constantsDigest_);
  // The bitcode is left out where the kernel's text already sets it apart.
  if (!hasText_) hash.add(bitcodeDigest_);
}

}  // namespace VL
