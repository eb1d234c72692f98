#include "Velorin/VLFilterInterposer.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "Basework/Process/ThreadLocal.h"
#include "Velorin/filter/system-filters.h"
#include "core/log.h"
#include "core/settings.h"

namespace {

struct Inserted {
  std::string filter, imageName;
  Ref<BWDictionary> settings;
};
struct Changes {
  std::vector<Inserted> before, after;
  std::optional<Inserted> instead;
  bool skip = false;
};
struct Table {
  std::mutex lock;
  std::map<std::string, Changes, std::less<>> byClass;
};
Table& table() {
  static auto& t = *new Table;
  return t;
}

bool has(const VLFilter& f, std::string_view input) {
  return std::ranges::find(f.inputKeys(), input) != f.inputKeys().end();
}

Ref<VLFilter> made(const Inserted& i) {
  auto filter = VLFilter::filterWithNameSetDefaults(i.filter, true);
  if (filter)
    for (const auto& [key, value] : *i.settings) filter->setValue(value, key);
  return filter;
}

void copyInputs(const VLFilter& from, VLFilter& to) {
  for (const auto& key : from.inputKeys())
    if (const auto value = from.valueForKey(key); value && has(to, key)) to.setValue(value, key);
}

// The classes whose inserted filters are running on this thread. Within these, the classes aren't changed: otherwise
// one that is followed by a filter of its own class would never end.
struct Changing {
  std::vector<const BWClass*> classes;
};
std::vector<const BWClass*>& changing() { return bwThreadLocal<Changing>().classes; }

Ref<VLImage> outputAmid(const VLFilter& f, VLFilter& inserted) {
  struct Scope {
    explicit Scope(const BWClass& c) { changing().push_back(&c); }
    ~Scope() { changing().pop_back(); }
  } const scope(f.isa());
  return inserted.outputImage();
}

// Restores the filter's input images, which prepended filters replace for one output.
struct OwnImages {
  explicit OwnImages(VLFilter& f) : filter(f) {}
  ~OwnImages() {
    for (const auto& [input, image] : images) filter.setValue(image, input);
  }
  VLFilter& filter;
  std::map<std::string, Ref<BWObject>> images;
};

void prepend(VLFilter& f, const Inserted& i, OwnImages& own) {
  if (!has(f, i.imageName))
    return vl_logger_filter().log(BWLog::Error, "No input on filter %@ named %@", f.isa().name, i.imageName);
  const auto filter = made(i);
  if (!filter) return;
  copyInputs(f, *filter);
  if (!has(f, kVLInputImageKey) && has(*filter, kVLInputImageKey))
    filter->setValue(f.valueForKey(i.imageName), kVLInputImageKey);
  own.images.emplace(i.imageName, f.valueForKey(i.imageName));
  f.setValue(outputAmid(f, *filter), i.imageName);
}

Ref<VLImage> append(VLFilter& f, const Ref<VLImage>& image, const Inserted& i) {
  const auto filter = made(i);
  if (!filter) return image;
  if (has(*filter, kVLInputImageKey)) filter->setValue(image, kVLInputImageKey);
  if (has(*filter, "inputOriginalFilter")) filter->setValue(Ref<VLFilter>(&f), "inputOriginalFilter");
  return outputAmid(f, *filter);
}

Ref<VLImage> replaced(VLFilter& f, const Ref<VLImage>& output, const Inserted& by) {
  const auto filter = metaFilterForFilter(VLFilter::filterWithNameSetDefaults(by.filter, true), Ref<VLFilter>(&f));
  if (!filter) return output;
  for (const auto& [key, value] : *by.settings) filter->setValue(value, key);
  filter->setValue(output, "inputOutputImage");
  return outputAmid(f, *filter);
}

// Changes the filters that are inserted for a class, if that is a filter class and interposing is on.
template <class Change>
Ref<BWDictionary> change(std::string_view className, const Ref<BWDictionary>& arguments, Change apply) {
  if (!VL_ENABLE_FILTER_INTERPOSING() || !filterClassNamed(className)) return nullptr;
  auto settings = arguments ? as<BWDictionary>(arguments->copy()) : make<BWDictionary>();
  Table& t = table();
  std::lock_guard guard(t.lock);
  constexpr size_t kMostClasses = 90;
  if (t.byClass.size() == kMostClasses && !t.byClass.contains(className)) {
    vl_logger_filter().log(BWLog::Error, "Can't wrap anymore classes without some additional macro magic.");
    vl_logger_filter().log(BWLog::Error, "%s will *not* be wrapped.", className);
    return nullptr;
  }
  apply(t.byClass[std::string(className)], settings);
  return settings;
}

}  // namespace

Ref<VLFilter> metaFilterForFilter(const Ref<VLFilter>& replacement, const Ref<VLFilter>& interposed) {
  const auto filter = as<VLFilter>(replacement->copy());
  if (!filter || !interposed) return nullptr;
  filter->standInFor(interposed);
  copyInputs(*interposed, *filter);
  return filter;
}

Ref<BWDictionary> VLFilterInterposer::filterNameAppend(std::string_view className, std::string_view appended,
                                                       const Ref<BWDictionary>& arguments) {
  return change(className, arguments, [&](Changes& c, const Settings& settings) {
    c.after.push_back({std::string(appended), "", settings});
  });
}
Ref<BWDictionary> VLFilterInterposer::filterNamePrepend(std::string_view className, std::string_view prepended,
                                                        std::string_view imageName,
                                                        const Ref<BWDictionary>& arguments) {
  return change(className, arguments, [&](Changes& c, const Settings& settings) {
    c.before.push_back({std::string(prepended), std::string(imageName), settings});
  });
}
Ref<BWDictionary> VLFilterInterposer::filterNameReplacement(std::string_view className, std::string_view replacement,
                                                            const Ref<BWDictionary>& arguments) {
  // Only checks that the replacement exists. The arguments are left out, as they may be for the original filter's keys.
  if (!VLFilter::filterWithName(replacement)) return nullptr;
  return change(className, arguments, [&](Changes& c, const Settings& settings) {
    c.instead = Inserted{std::string(replacement), "", settings};
  });
}
void VLFilterInterposer::addFilterToSkip(std::string_view className) {
  change(className, nullptr, [](Changes& c, const Settings&) { c.skip = true; });
}

Ref<VLImage> VLFilterInterposer::outputOf(VLFilter& f) {
  if (std::ranges::find(changing(), &f.isa()) != changing().end()) return f.output();
  Changes changes;
  {
    Table& t = table();
    std::lock_guard guard(t.lock);
    const auto found = t.byClass.find(std::string_view(f.isa().name));
    if (found != t.byClass.end()) changes = found->second;
  }
  if (changes.skip) {
    const auto image = has(f, kVLInputImageKey) ? as<VLImage>(f.valueForKey(kVLInputImageKey)) : nullptr;
    return image ? image : VLImage::emptyImage();
  }
  OwnImages own(f);
  for (const auto& i : changes.before) prepend(f, i, own);
  Ref<VLImage> image = f.output();
  if (changes.instead) image = replaced(f, image, *changes.instead);
  for (const auto& i : changes.after) image = append(f, image, i);
  return image;
}
