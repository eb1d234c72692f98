// Filters by name: those that were registered, then the classes of the library, of the application and of filter
// bundles.
#include <algorithm>
#include <map>
#include <mutex>

#include "Basework/DeepCopy.h"
#include "Basework/Formats/IgnoringCase.h"
#include "Basework/Process/CallGate.h"
#include "Velorin/VLFilter.h"
#include "Velorin/filter/composed-filter.h"
#include "Velorin/filter/filter-attributes.h"
#include "Velorin/filter/filter-registry.h"
#include "Velorin/filter/system-filters.h"
#include "Velorin/filter/translations.h"
#include "Velorin/filter/unlisted-filters.h"
#include "Work/Queue.h"
#include "core/host.h"
#include "core/log.h"
#include "core/thrown.h"

namespace {

struct Registration {
  VLFilter::Constructor constructor;
  Ref<BWDictionary> attributes;
};
struct Registry {
  std::mutex lock;
  std::map<std::string, Registration, std::less<>> byName;
  BWObservers<std::string> observers;
  const std::shared_ptr<work::Queue> queue = work::Queue::create(std::string(VL::kIdentifier) + ".VLFilterRegistry");

  Registration find(std::string_view name) {
    const std::lock_guard guard(lock);
    const auto found = byName.find(name);
    return found == byName.end() ? Registration() : found->second;
  }
};
Registry& registry() {
  static auto& r = *new Registry;
  return r;
}

}  // namespace

Ref<BWDictionary> registeredAttributes(std::string_view name) { return registry().find(name).attributes; }

bool mayComeFromOutside(const BWClass& filter) {
  const auto isIn = [name = std::string_view(filter.name)](const auto& names) {
    return std::ranges::find(names, name) != std::ranges::end(names);
  };
  // Composed filters are restored by the name that the application registered for them.
  return !filter.library || filter.isSubclassOf(VLComposedFilter::class_) || isIn(builtinFilterNames()) ||
         isIn(kUnlistedFilters);
}

bool mayComeFromOutside(std::string_view name) {
  const BWClass* c = registry().find(name).constructor ? nullptr : filterClassNamed(name);
  return !c || mayComeFromOutside(*c);
}

void VLFilter::registerFilterName(std::string_view name, Constructor constructor, const Ref<BWDictionary>& attributes) {
  constexpr const char* kMethod = "[VLFilter registerFilterName:constructor:classAttributes:]";
  if (name.empty()) return vl_logger_filter().log(BWLog::Error, "%s needs a name parameter.", kMethod);
  if (!constructor)
    return vl_logger_filter().log(BWLog::Error, "%s registration of '%s' should provide a contructor object or class.",
                                  kMethod, name);
  Registry& r = registry();
  Registration registration{std::move(constructor), as<BWDictionary>(bwDeepCopy(attributes))};
  {
    const std::lock_guard guard(r.lock);
    // The replaced constructor is destroyed without the lock, since that may lead back here.
    std::swap(r.byName[std::string(name)], registration);
  }
  r.queue->async([&r, name = std::string(name)] { r.observers.notify(name); });
}

void VLFilter::unregisterFilterName(std::string_view name) {
  if (name.empty())
    return vl_logger_filter().log(BWLog::Error, "[VLFilter unregisterFilterName:] needs a name parameter.");
  Registry& r = registry();
  decltype(r.byName)::node_type ended;  // destroyed after the lock is released, since that may lead back here
  const std::lock_guard guard(r.lock);
  if (const auto found = r.byName.find(name); found != r.byName.end()) ended = r.byName.extract(found);
}

std::shared_ptr<void> VLFilter::observeRegistrations(std::function<void(const std::string&)> block) {
  const auto calls = std::make_shared<BWCallGate>();
  // Catches what an application's code throws, as nobody else would on the library's thread.
  auto handle = registry().observers.add([calls, block = std::move(block)](const std::string& name) {
    const BWCallGate::Call call(*calls);
    if (!call) return;
    try {
      block(name);
    } catch (...) {
      vl_logger_filter().log(BWLog::Error, "An observer of registered filters threw an exception: %s", VL::thrown());
    }
  });
  return {handle.get(), [calls, handle](void*) mutable { calls->close(), handle = nullptr; }};
}

static Ref<VLFilter> made(std::string_view name) {
  if (const auto registered = registry().find(name); registered.constructor) {
    auto filter = registered.constructor(name);
    if (const auto composed = as<VLComposedFilter>(filter)) composed->setRegisteredName(name);
    return filter;
  }
  const BWClass* c = filterClassNamed(name);
  return c && c->create ? Ref<VLFilter>::adopt(static_cast<VLFilter*>(c->create())) : nullptr;
}

Ref<VLFilter> VLFilter::filterWithNameSetDefaults(std::string_view name, bool defaults) {
  auto filter = made(name);
  if (filter && defaults) filter->setDefaults();
  return filter;
}

Ref<VLFilter> VLFilter::filterWithName(std::string_view name) {
  return filterWithNameSetDefaults(name, !VL::host().desktop || VL::host().current);
}

Ref<VLFilter> VLFilter::filterWithName(std::string_view name, const Ref<BWDictionary>& inputs) {
  auto filter = filterWithNameSetDefaults(name, true);
  if (filter)
    for (const auto& [key, value] : *inputs) filter->setValue(value, key);
  else  // calls without inputs only ask whether the filter exists, so they aren't logged
    vl_logger_filter().log(BWLog::Error, "There is no filter named '%s'.", name);
  return filter;
}

Ref<VLFilter> VLFilter::filterWithNameCompatibilityVersion(std::string_view name, int version) {
  auto filter = filterWithName(name);
  if (filter && version != -1) filter->setValue(version, kVLInputVersionKey);
  return filter;
}

Ref<VLFilter> filterFromOutside(std::string_view name) {
  auto filter = mayComeFromOutside(name) ? VLFilter::filterWithName(name) : nullptr;
  if (const auto composed = as<VLComposedFilter>(filter)) composed->distrustInputs();
  return filter;
}

// Lists of categories and filters.

std::vector<std::string> VLFilter::allCategories(bool withPrivate) {
  std::vector<std::string> all{
      kVLCategoryGeometryAdjustment, kVLCategoryDistortionEffect,  kVLCategoryBlur,      kVLCategorySharpen,
      kVLCategoryColorAdjustment,    kVLCategoryColorEffect,       kVLCategoryStylize,   kVLCategoryHalftoneEffect,
      kVLCategoryTileEffect,         kVLCategoryGenerator,         kVLCategoryReduction, kVLCategoryGradient,
      kVLCategoryTransition,         kVLCategoryCompositeOperation};
  if (withPrivate) all.push_back(kVLCategoryTavrinPrivate);
  return all;
}

std::vector<std::string> VLFilter::filterNamesInCategories(const std::vector<std::string>& asked) {
  const auto has = [](const auto& all, std::string_view word) { return std::ranges::find(all, word) != all.end(); };
  const bool withPrivate = has(asked, kVLCategoryTavrinPrivate);
  const auto fits = [&](const std::vector<std::string>& categories) {
    return std::ranges::all_of(asked, [&](const auto& word) { return has(categories, word); });
  };
  std::vector<std::string> names;
  const auto addClass = [&](const char* name) {
    const BWClass* c = BWClass::named(name);
    const auto categories = classCategoriesForClass(c);
    if (c && fits(categories) && (withPrivate || !has(categories, kVLCategoryTavrinPrivate))) names.push_back(name);
  };
  for (const char* name : builtinFilterNames()) addClass(name);
  for (const auto& f : systemFilters()) addClass(f.name.c_str());

  Registry& r = registry();
  const std::lock_guard guard(r.lock);
  for (const auto& [name, registration] : r.byName) {
    std::vector<std::string> categories;
    if (const auto list = as<BWArray>((*registration.attributes)[kVLAttributeFilterCategories]))
      for (const auto& word : *list) categories.push_back(word->description());
    if (fits(categories)) names.push_back(name);
  }
  std::ranges::sort(names, bwLessIgnoringCase);
  return names;
}

// Localised names and descriptions.

std::string VLFilter::localizedNameForFilterName(std::string_view name) {
  return as<BWString>((*classAttributesForName(name))[kVLAttributeFilterDisplayName])->str();
}

std::string VLFilter::localizedNameForCategory(std::string_view category) {
  constexpr std::string_view kPrefix = "VLCategory";
  return translated("Categories", category,
                    category.starts_with(kPrefix) ? spokenName(category.substr(kPrefix.size())) : category);
}

std::string VLFilter::localizedDescriptionForFilterName(std::string_view name) {
  const auto attributes = classAttributesForName(name);
  if (const auto text = (*attributes)[kVLAttributeDescription]->description(); !text.empty()) return text;
  if (const auto bundle = systemFilterBundle(name))
    return bundle->localizedString(bwFormat("%s.description", name), "", "Filters");
  const BWClass* c = BWClass::named(name);
  return c && c->library ? localizedNameForFilterName(name) : std::string(name);
}

Ref<BWURL> VLFilter::localizedReferenceDocumentationForFilterName(std::string_view name) {
  return as<BWURL>((*classAttributesForName(name))[kVLAttributeReferenceDocumentation]);
}
