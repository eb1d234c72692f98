/*
 * Turns the arguments of a processor into a 64-bit digest. The function add picks a way to
 * identify an object by its class and calls itself for the contents of arrays and dictionaries,
 * feeding one running hash. An object that can't be identified makes the whole chain return false,
 * and the two public functions turn that into 0, so callers must read 0 as having no digest.
 */
#include "Velorin/kernel/processor-arguments.h"

#include <algorithm>

#include "Basework/Array.h"
#include "Basework/Null.h"
#include "Basework/Value.h"
#include "Lattix/Image.h"
#include "Neuralis/Model.h"
#include "Quarn/Pipeline.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLImageProcessorKernel.h"
#include "Velorin/VLVector.h"
#include "core/hash.h"
#include "core/log.h"

// Each object begins with its class and its length, so that different lists can't have the same bytes. Classes of
// several plug-ins may have the same name.
static void begin(VL::XXHashHelper& hash, const BWClass& c, uint64_t length) {
  hash.addstr(c.name);
  // The address can change from run to run, so a digest is only meaningful within one process.
  hash.add(reinterpret_cast<uintptr_t>(&c));
  hash.add(length);
}

template <class... A>
static bool failed(const char* format, const A&... a) {
  // The formats begin with a placeholder for "digestAdd", so the caller's values fill the ones
  // after it.
  vl_logger_performance().log(BWLog::Default, format, "digestAdd", a...);
  return false;
}

static bool add(VL::XXHashHelper&, const BWObject*);

static bool addBytes(VL::XXHashHelper& hash, const BWClass& c, const void* data, size_t length) {
  begin(hash, c, length);
  hash.add(data, length);
  return true;
}

static bool addValue(VL::XXHashHelper& hash, const BWValue& v) {
  const auto& type = v.objCType();
  if (type.empty()) return failed("%{public}s failed for BWValue object because it has no type encoding information.");
  // The bytes of a pointer are an address, which says nothing about the content behind it and may
  // be used again for something else.
  if (type.find_first_of("^*@") != type.npos)
    return failed("%{public}s failed for BWValue object because its encoding %{public}s contains %{public}s.", type,
                  type.find_first_of("^*") != type.npos ? "a pointer" : "an object");
  // The type is hashed because equal bytes can mean different values: the float 1 and the 32-bit
  // integer 1065353216 have the same four bytes.
  hash.addstr(type);
  return addBytes(hash, BWValue::class_, v.bytes(), v.size());
}

static bool addItems(VL::XXHashHelper& hash, const BWArray& a) {
  begin(hash, BWArray::class_, a.count());
  return std::all_of(a.begin(), a.end(), [&](const auto& item) { return add(hash, item.get()); });
}

static bool addEntries(VL::XXHashHelper& hash, const BWDictionary& d) {
  begin(hash, BWDictionary::class_, d.count());
  // Sorting by key gives equal dictionaries the same digest, whatever order they list their
  // entries in.
  std::vector<std::pair<std::string, Ref<BWObject>>> sorted(d.begin(), d.end());
  std::sort(sorted.begin(), sorted.end(), [](const auto& x, const auto& y) { return x.first < y.first; });
  return std::all_of(sorted.begin(), sorted.end(), [&](const auto& entry) {
    return addBytes(hash, BWString::class_, entry.first.data(), entry.first.size()) && add(hash, entry.second.get());
  });
}

// The first matching class wins, so a derived class has to be tested before its base.
static bool add(VL::XXHashHelper& hash, const BWObject* o) {
  const auto bytes = [&](const BWClass& c, const void* data, size_t length) { return addBytes(hash, c, data, length); };
  if (auto* n = bwCast<BWNumber>(o)) {
    begin(hash, BWNumber::class_, n->kind());
    // Both forms are needed. As doubles, 9007199254740992 and 9007199254740993 are the same, and
    // as integers 0.5 loses its fraction.
    hash.add(n->doubleValue());
    hash.add(n->integerValue());
    return true;
  }
  if (bwCast<BWNull>(o)) return bytes(BWNull::class_, nullptr, 0);
  if (auto* v = bwCast<BWValue>(o)) return addValue(hash, *v);
  if (auto* c = bwCast<VLColor>(o)) {
    begin(hash, VLColor::class_, c->numberOfComponents());
    hash.add(c->lxColor().get());
    return true;
  }
  if (auto* v = bwCast<VLVector>(o)) return bytes(VLVector::class_, v->_values(), v->count() * sizeof(double));
  if (auto* i = bwCast<VLImage>(o)) {
    const uint64_t digest = i->digest();
    return bytes(VLImage::class_, &digest, sizeof digest);
  }
  if (auto* d = bwCast<BWData>(o)) return bytes(BWData::class_, d->bytes(), d->length());
  if (auto* s = bwCast<BWString>(o)) return bytes(BWString::class_, s->str().data(), s->str().size());
  if (auto* a = bwCast<BWArray>(o)) return addItems(hash, *a);
  if (auto* d = bwCast<BWDictionary>(o)) return addEntries(hash, *d);
  if (auto* s = bwCast<LXColorSpace>(o)) {
    begin(hash, LXColorSpace::class_, 0);
    hash.add(s);
    return true;
  }
  if (o && o->isKindOf<LXImage>()) {
    const uint32_t identifier = LXImageGetIdentifier(Ref<LXImage>(static_cast<LXImage*>(const_cast<BWObject*>(o))));
    return bytes(LXImage::class_, &identifier, sizeof identifier);
  }
  if (auto* p = bwCast<QRNComputePipelineState>(o)) {
    const uint64_t identifier = p->uniqueIdentifier();
    return bytes(QRNComputePipelineState::class_, &identifier, sizeof identifier);
  }
  // A model is identified by its content, not its URL: a file may be trained anew, or loaded for another size.
  if (auto* m = bwCast<NQModel>(o)) {
    if (!m->rootModelURL()) return failed("%{public}s failed forNQModel object because it doesnt have a root URL.");
    const uint64_t digest = m->digest();
    return bytes(NQModel::class_, &digest, sizeof digest);
  }
  // A processor has no state, so its class identifies it.
  if (bwCast<VLImageProcessorKernel>(o)) return bytes(o->isa(), nullptr, 0);
  if (auto* own = bwCast<VLImageProcessorArgument>(o))
    if (const Ref<BWObject> standIn = own->VLImageProcessorDigestObject()) {
      // The argument's own class goes first, so it doesn't hash like its digest object passed
      // directly. That object must not be the argument itself, or the recursion would not end.
      begin(hash, own->isa(), 1);
      return add(hash, standIn.get());
    }
  return failed("%{public}s failed for %{public}s object.", o ? o->isa().name : "nil");
}

uint64_t digestOfArguments(const Ref<BWDictionary>& arguments) {
  VL::XXHashHelper hash;
  // Null arguments are no failure: they give the digest of an empty hash, whereas an empty
  // dictionary still adds its class and length.
  return !arguments || add(hash, arguments.get()) ? hash.digest() : 0;
}

// The processor is hashed first, so two classes with the same arguments differ. The functions of
// VLGenericQuarnProcessor share a class and differ by the name that applyWithExtent stores in the
// arguments.
uint64_t digestOfCall(const VLImageProcessorKernel& processor, const Ref<BWDictionary>& arguments) {
  VL::XXHashHelper hash;
  return add(hash, &processor) && (!arguments || add(hash, arguments.get())) ? hash.digest() : 0;
}
