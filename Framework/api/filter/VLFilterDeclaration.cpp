// Reads the declaration of a filter class once, from an instance.
#include "Velorin/VLFilterDeclaration.h"

#include "Basework/AffineTransform.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLFilter.h"
#include "Velorin/VLVector.h"
#include "core/log.h"

// Boxes a value from a declaration as an object. Several numbers could mean various things, so the
// declared class decides: a colour, a transform, or a vector for any other class.
Ref<BWObject> VLFilterValue::object(std::string_view className) const {
  switch (kind_) {
    case Missing: return nullptr;
    case Int: return BWNumber::box(static_cast<int>(few_[0]));
    case Double: return BWNumber::box(few_[0]);
    case Truth: return BWNumber::box(few_[0] != 0);
    case Text: return BWString::box(text_);
    case Numbers: break;
  }
  // Three numbers leave alpha at 1, so {1, 0.5, 0} becomes an opaque orange; a fourth number is
  // the alpha.
  if (className == "VLColor") return VLColor::colorWithRed(few_[0], few_[1], few_[2], count_ > 3 ? few_[3] : 1);
  if (className == "BWAffineTransform")
    return make<BWAffineTransform>(BWAffineTransform::Struct{few_[0], few_[1], few_[2], few_[3], few_[4], few_[5]});
  return VLVector::vectorWithValues(many_ ? many_ : few_, count_);
}

// Set while of() makes an instance to learn the inputs of a class. It is per thread, so that
// filters being made on other threads at that moment don't record anything.
static constinit thread_local VLFilterClassInfo* discovering = nullptr;

// Takes the pointer and clears it. The VLFilter constructor runs before the members of its
// subclasses are made, so the outermost filter gets the pointer, and filters that it creates for
// itself get nullptr.
VLFilterClassInfo* VLFilterClassInfo::takeDiscovery() { return std::exchange(discovering, nullptr); }

// Records an input of the class being read. discovery_ must be set. The entry keeps the address of
// `d`, so the declaration must live as long as the class info, which is never freed.
void VLFilter::declare(const VLInputDeclaration& d, const void* input) {
  std::vector<ptrdiff_t> inherited;
  // The key was declared by a base class before. The new entry replaces the old one but remembers
  // where the old member lies: a key declared at offset 64 and again at 96 ends with offset 96 and
  // inherited {64}. The offsets must be copied before the erase, since `parents` points into the
  // same vector.
  if (const auto* parents = discovery_->input(d.key)) {
    inherited = parents->inherited;
    inherited.push_back(parents->offset);
    discovery_->inputs.erase(discovery_->inputs.begin() + (parents - discovery_->inputs.data()));
    std::erase(discovery_->inputKeys, d.key);
  }
  const ptrdiff_t offset = static_cast<const char*>(input) - reinterpret_cast<const char*>(this);
  discovery_->inputs.push_back({&d, offset, std::move(inherited)});
  discovery_->inputKeys.push_back(d.key);
}

void VLFilter::declare(const char* key, VLOutput::Compute compute) {
  discovery_->outputs.push_back({key, compute});
  discovery_->outputKeys.push_back(key);
}

// Returns the inputs and outputs of a class, read from a temporary instance on first use and then
// kept with the class for good. A class that can't be made gets an empty result, which is kept as
// well.
const VLFilterClassInfo& VLFilterClassInfo::of(const BWClass& c) {
  const void* known = c.info.load(std::memory_order_acquire);
  if (known) return *static_cast<const VLFilterClassInfo*>(known);
  auto info = std::make_unique<VLFilterClassInfo>();
  if (c.create && &c != &VLFilter::class_) {  // VLFilter itself is only the class of nil
    discovering = info.get();
    const auto instance = Ref<BWObject>::adopt(c.create());
    // If create() gave up before it reached the VLFilter constructor, the pointer is still set.
    // Left there, the next filter on this thread would write to an info that isn't its own.
    discovering = nullptr;
    if (!instance)
      vl_logger_filter().log(BWLog::Error,
                             "The filter class %s has no inputs, since it can't be made without arguments. Give it a "
                             "default constructor.",
                             c.name);
  }
  // If two threads have read the declaration, both use the first result.
  if (c.info.compare_exchange_strong(known, info.get())) return *info.release();
  return *static_cast<const VLFilterClassInfo*>(known);
}

const VLFilterClassInfo::Input* VLFilterClassInfo::input(std::string_view key) const {
  for (const auto& i : inputs)
    if (key == i.declaration->key) return &i;
  return nullptr;
}
const VLFilterClassInfo::Output* VLFilterClassInfo::output(std::string_view key) const {
  for (const auto& o : outputs)
    if (key == o.key) return &o;
  return nullptr;
}
