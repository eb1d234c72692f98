/*
 * Keeps a text as runs, each with its own dictionary of attributes, and joins, compares and
 * archives it run by run. Classes of attributes enter a process-wide linked list through
 * BWAttributeClass, and classesOfAttributes() adds them to the classes of plain values. Both
 * directions of archiving use that set: writing reports attributes outside it, and reading hands
 * it to the coder as what may be created.
 */
#include "Basework/AttributedString.h"

#include <algorithm>

#include "Basework/Array.h"
#include "Basework/Coder.h"
#include "Basework/Null.h"
#include "Basework/URL.h"
#include "Basework/Value.h"

BW_CLASS_IMPLEMENT(BWAttributedString, BWObject)

static constinit std::atomic<const BWAttributeClass*> attributeClasses{nullptr};

// Pushes onto the list without a lock. If another thread was faster, the failed exchange puts the
// new head into `next`, so the loop just tries again. Entries are never removed.
BWAttributeClass::BWAttributeClass(const BWClass& c) : type(c), next(attributeClasses.load()) {
  while (!attributeClasses.compare_exchange_weak(next, this)) {
  }
}

static BWClassSet classesOfAttributes() {
  BWClassSet all{&BWString::class_,     &BWNumber::class_, &BWData::class_, &BWArray::class_,
                 &BWDictionary::class_, &BWValue::class_,  &BWURL::class_,  &BWNull::class_};
  for (const auto* c = attributeClasses.load(); c; c = c->next) all.push_back(&c->type);
  return all;
}

std::string BWAttributedString::string() const {
  std::string all;
  for (auto& run : runs_) all += run.text;
  return all;
}

// The runs must be split alike: "ab" in one run doesn't equal "a" and "b" in two, even with the
// same attributes.
bool BWAttributedString::isEqual(const BWObject& other) const {
  auto* s = bwCast<BWAttributedString>(&other);
  return s && std::equal(runs_.begin(), runs_.end(), s->runs_.begin(), s->runs_.end(), [](auto& a, auto& b) {
           return a.text == b.text && bwEqual(a.attributes.get(), b.attributes.get());
         });
}

std::string BWAttributedString::description() const {
  std::string all;
  for (auto& run : runs_) all += run.text + run.attributes->description();
  return all;
}

Ref<BWObject> BWAttributedString::copy() const { return const_cast<BWAttributedString*>(this); }

static constexpr const char *kRuns = "runs", *kText = "text", *kAttributes = "attributes";

void BWAttributedString::encodeWithCoder(BWCoder& coder) const {
  const BWClassSet known = classesOfAttributes();
  const auto runs = make<BWArray>();
  for (const Run& run : runs_) {
    // Found here, a class that reading would refuse makes the archive fail while it is written.
    for (const auto& [name, value] : *run.attributes)
      if (std::ranges::none_of(known, [&](const BWClass* c) { return value->isa().isSubclassOf(*c); }))
        coder.fail(bwFormat("%s can't be archived as the attribute \"%s\" of a text", value->isa().name, name));
    runs->push_back(BWDictionary::of({{kText, run.text}, {kAttributes, run.attributes}}));
  }
  coder.encodeObject(runs, kRuns);
}

bool BWAttributedString::initWithCoder(BWCoder& coder) {
  const auto runs = as<BWArray>(coder.decodeObject(classesOfAttributes(), kRuns));
  for (const auto& one : *runs) {
    const auto run = as<BWDictionary>(one);
    runs_.push_back({as<BWString>((*run)[kText])->str(), as<BWDictionary>((*run)[kAttributes])});
  }
  // A list without runs is a success, a missing or refused one is not.
  return static_cast<bool>(runs);
}
