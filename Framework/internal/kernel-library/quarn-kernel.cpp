/*
 * Gets a kernel's function from a GPU library with the application's constants set, and computes
 * digests of the code and the constants. The constants are loosely typed objects in dictionaries,
 * so they are checked against the shapes of their declared types and packed into bytes before the
 * library is asked for the function. The digest of the constants is ready after construction,
 * while the function is fetched on first use and then kept.
 */
#include "kernel-library/quarn-kernel.h"

#include <cstring>
#include <map>
#include <optional>

#include "Basework/Array.h"
#include "Pixway/Half.h"
#include "core/hash.h"
#include "core/log.h"

namespace VL {
namespace {

struct Shape {
  QRNDataType element = QRNDataTypeNone;
  size_t items = 0;
};
// Follows the order of the codes: vectors of one to four numbers, and for floats and halves then nine matrices.
std::optional<Shape> shapeOf(int64_t type) {
  if (type < QRNDataTypeFloat || type > QRNDataTypeBool4) return {};
  const auto shape = [](int64_t element, int64_t items) -> Shape {
    return {static_cast<QRNDataType>(element), static_cast<size_t>(items)};
  };
  // From Int on, four codes in a row share an element type. A code 6 past QRNDataTypeInt gives the
  // element 4 past it and 3 items.
  if (type >= QRNDataTypeInt) return shape(type - (type - QRNDataTypeInt) % 4, (type - QRNDataTypeInt) % 4 + 1);
  const int64_t element = type < QRNDataTypeHalf ? QRNDataTypeFloat : QRNDataTypeHalf, i = type - element;
  // The first four codes are vectors. After them, i = 4 gives 2 * 2 = 4 items, i = 7 gives 3 * 2 =
  // 6 and i = 12 gives 4 * 4 = 16.
  return shape(element, i < 4 ? i + 1 : ((i - 4) / 3 + 2) * ((i - 4) % 3 + 2));
}

// Writes one number in the size of its element type and returns that size, so that the caller can
// put the next one right behind it. Signed and unsigned types of one width share a case, since
// only the low bits are kept. The default is for the 8-bit integers.
size_t store(const BWNumber& n, QRNDataType type, uint8_t* to) {
  const auto put = [to](auto v) {
    std::memcpy(to, &v, sizeof v);
    return sizeof v;
  };
  const auto real = static_cast<float>(n.doubleValue());
  switch (type) {
    case QRNDataTypeFloat: return put(real);
    case QRNDataTypeHalf: return put(PixwayHalfFromFloat(real));
    case QRNDataTypeInt:
    case QRNDataTypeUInt: return put(static_cast<int32_t>(n.integerValue()));
    case QRNDataTypeShort:
    case QRNDataTypeUShort: return put(static_cast<int16_t>(n.integerValue()));
    case QRNDataTypeBool: return put(n.boolValue());
    default: return put(static_cast<int8_t>(n.integerValue()));
  }
}

// The result holds views and bare pointers into the dictionary, which must outlive it. Sorting by
// name makes a digest independent of the order in which the dictionary lists its entries.
std::map<std::string_view, const BWObject*> sorted(const BWDictionary& d) {
  std::map<std::string_view, const BWObject*> all;
  for (const auto& [key, value] : d) all.emplace(key, value.get());
  return all;
}

}  // namespace

size_t items_of_constant(int64_t type) { return shapeOf(type).value_or(Shape()).items; }

Ref<QRNFunctionConstantValues> function_constants(const BWDictionary* constants, const BWDictionary* types) {
  auto values = make<QRNFunctionConstantValues>();
  const bool normalized = false;
  // Set before the check for null, so that the function gets it even if the application has no
  // constants.
  values->setConstantValue(&normalized, QRNDataTypeBool, kNormalizedConstant);
  if (!constants) return values;
  for (const auto& [name, value] : *constants) {
    const auto complain = [&name = name](const std::string& why) {
      vl_logger_compile().log(BWLog::Error, "Could not set the function constant '%{public}s' because %{public}s.",
                              name, why);
    };
    const Ref<BWObject> declared = types ? (*types)[name] : nullptr;
    // A constant without a declared type is a single float, so an array is accepted only with a
    // declared type.
    const int64_t type = declared ? declared->integerValue() : QRNDataTypeFloat;
    const std::optional<Shape> shape = shapeOf(type);
    const auto* array = bwCast<BWArray>(value.get());
    if (!shape) {
      complain("its type is unsupported");
    } else if (shape->items == 1 ? !bwCast<BWNumber>(value.get()) : !array || array->count() != shape->items) {
      complain(shape->items == 1 ? "the client object is not a BWNumber"
                                 : bwFormat("the client object is not a BWArray with %d items", shape->items));
    } else {
      // Room for the largest shape, a 4x4 matrix of floats: 16 * 4 = 64 bytes.
      uint8_t bytes[64] = {};
      size_t end = 0;
      for (size_t i = 0; i < shape->items; ++i) {
        const Ref<BWObject> item = array ? (*array)[i] : value;
        const auto* number = bwCast<BWNumber>(item.get());
        if (!number)
          vl_logger_compile().log(BWLog::Error,
                                  "Could not set index %d for the function constant '%{public}s' because the client "
                                  "object is not a BWNumber.",
                                  i, name);
        // An item that is not a number counts as 0 here, so the items behind it keep their places
        // and the constant is still set.
        end += store(number ? *number : *BWNumber::no(), shape->element, bytes + end);
      }
      values->setConstantValue(bytes, static_cast<QRNDataType>(type), name);
    }
  }
  return values;
}

void add_constants_to_digest(XXHashHelper& hash, const BWDictionary* constants, const BWDictionary* types) {
  if (!constants) return;
  for (const auto& [name, value] : sorted(*constants)) {
    hash.addstr(name);
    if (const auto* array = bwCast<BWArray>(value))
      for (const auto& item : *array) hash.add(bwCast<BWNumber>(item.get()));
    else
      hash.add(bwCast<BWNumber>(value));
    // The same numbers become different bytes under another type, so the type must change the
    // digest too.
    if (types) hash.add((*types)[name]->integerValue());
  }
}

QuarnKernel::QuarnKernel(std::string name, Ref<VLKernelLibrary> library, bool stitchable,
                         const Ref<BWDictionary>& constants, Ref<BWDictionary> constantTypes, std::vector<bool> halves)
    : name_(std::move(name)),
      library_(std::move(library)),
      stitchable_(stitchable),
      halves_(std::move(halves)),
      constants_(constants),
      constantTypes_(std::move(constantTypes)) {
  XXHashHelper hash(XXHashHelper::Kind::Lasting);
  add_constants_to_digest(hash, constants_.get(), constantTypes_.get());
  constantsDigest_ = hash.digest();
  if (!VL_LOG_QUARN_FUNCTION_HASH()) return;
  const size_t count = constants_->count();
  vl_logger_compile().log(BWLog::Default,
                          "QRNFunction %{public}s bitcode digest %{public}llx constants digest %{public}llx constants "
                          "key size %{public}lu",
                          name_, codeDigest(), constantsDigest_, count);
  if (!count) return;
  const auto [key, value] = *sorted(*constants_).begin();
  vl_logger_compile().log(BWLog::Default, "QRNFunction %{public}s : %{public}@ : %{public}@", name_, key,
                          value->description());
}

const Ref<QRNFunction>& QuarnKernel::function() const {
  // Kernels may be used from several threads, and the others wait here for the first. A null
  // result is kept as well, so a failed lookup is not repeated.
  std::call_once(made_, [this] {
    function_ = library_->functionWithName(name_, function_constants(constants_.get(), constantTypes_.get()));
  });
  return function_;
}

// A library with source text counts as having the function, because asking it could start a
// compilation.
bool QuarnKernel::mayHaveFunction() const { return !library_->source().empty() || function(); }

bool QuarnKernel::isFromLibrary(std::string_view list) const {
  return library_->url() && list.find(library_->url()->lastPathComponent()) != list.npos;
}

uint64_t QuarnKernel::codeDigest() const {
  if (!library_->source().empty()) return library_->digest();  // the source identifies the code
  // A library without source text has to supply the function itself, whose hash then stands for
  // the code; 0 means that there is none.
  if (!function()) return 0;
  XXHashHelper hash(XXHashHelper::Kind::Lasting);
  hash.add(function()->bitCodeHash());
  return hash.digest();
}

}  // namespace VL
