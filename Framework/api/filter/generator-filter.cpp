/*
 * Runs a generator's graph of connected objects as if it were one filter. Setting an input writes
 * straight to the inner objects exported under that name, and nothing is computed then. Reading an
 * output goes through the connections in their order, copies each source's value to its target,
 * and then asks the exported object. The inner objects hold the values, so reading changes them
 * too, although the methods for it are const.
 */
#include "Velorin/filter/generator-filter.h"

#include <unistd.h>

#include <algorithm>
#include <map>
#include <utility>

#include "core/complaints.h"

static bool contains(const std::vector<std::string>& keys, std::string_view key) {
  return std::ranges::find(keys, key) != keys.end();
}

// Sorts the exported names into inputs and outputs by the first object exported under each. Names
// whose first object is not a filter land in neither list, but valueForKey can still read them.
VLFilterGeneratorVLFilter::VLFilterGeneratorVLFilter(Ref<VLFilterGenerator> own) : generator_(std::move(own)) {
  for (const auto& [name, entries] : generator_->exportedKeys()) {
    const auto filter = entries.empty() ? nullptr : as<VLFilter>(entries[0].object);
    if (!filter) continue;
    if (contains(filter->inputKeys(), entries[0].key)) inputs_.push_back(name);
    if (contains(filter->outputKeys(), entries[0].key)) outputs_.push_back(name);
  }
}

// Returns null for unknown names and for names without entries, so callers may use the first entry
// of a result unchecked. The pointer leads into the generator's own table.
const std::vector<VLFilterGenerator::ExportedKey>* VLFilterGeneratorVLFilter::exported(std::string_view name) const {
  if (generator_)
    for (const auto& [exported, entries] : generator_->exportedKeys())
      if (exported == name && !entries.empty()) return &entries;
  return nullptr;
}

Ref<BWDictionary> VLFilterGeneratorVLFilter::attributes() const {
  if (!generator_) return nullptr;
  // Works on a copy, so that the entries added below don't end up in the generator. A name that
  // has no attributes yet takes those of the inner key that it stands for.
  auto all = as<BWDictionary>(generator_->customAttributes()->copy());
  if (generator_->classAttributes()) all->addEntriesFrom(*generator_->classAttributes());
  for (const auto& [name, entries] : generator_->exportedKeys()) {
    const auto filter = entries.empty() ? nullptr : as<VLFilter>(entries[0].object);
    if (filter && !(*all)[name]) all->set(name, (*filter->attributes())[entries[0].key]);
  }
  return withRegisteredName(std::move(all));
}

void VLFilterGeneratorVLFilter::setValue(Any value, std::string_view key) {
  if (!contains(inputs_, key)) return setValueForUndefinedKey(std::move(value), key);
  // A name can stand for keys of several objects, and all of them get the value. The lookup can't
  // fail here, since the constructor puts only names with entries into inputs_.
  for (const auto& e : *exported(key)) e.object->setValue(value, e.key);
  set_.emplace(key);
  changed(key);
}

bool VLFilterGeneratorVLFilter::isAsMade(std::string_view key) const {
  const auto* entries = exported(key);
  // Reading gives the value of the first object only. Until the input is set, the other objects
  // under that name may hold different values, which this one wouldn't show.
  return entries && entries->size() > 1 && !set_.contains(key);
}

Ref<BWObject> VLFilterGeneratorVLFilter::valueForKey(std::string_view key) const {
  const auto* entries = exported(key);
  if (!entries) return nullptr;
  const auto& [object, inner] = (*entries)[0];
  const auto feedsIt = [&](const auto& c) { return c->targetObject() == object && c->targetKey() == inner; };
  // An input that no connection feeds is read directly, without running the graph. Outputs, and
  // inputs that a connection overwrites, need the values passed on first.
  if (!contains(inputs_, key) || std::ranges::any_of(generator_->connections(), feedsIt)) propagateConnections();
  try {
    return object->valueForKey(inner);
  } catch (const BWException& e) {  // an old file may name a key that the filter no longer has
    complainOfFilter("\"%@\" of a filter graph is missing: %@", key, e.reason);
    return nullptr;
  }
}

Ref<VLImage> VLFilterGeneratorVLFilter::output() {
  if (generator_ && !exported(kVLOutputImageKey))
    complainOfFilter("A filter graph shows nothing before the \"outputImage\" of its last filter is exported.");
  return as<VLImage>(valueForKey(kVLOutputImageKey));
}

void VLFilterGeneratorVLFilter::distrustInputs() {
  // A second call returns at once. That also ends the recursion if graphs contain each other.
  if (!std::exchange(trustsInputs_, false)) return;
  const auto distrust = [](const Ref<BWObject>& object) {
    if (const auto inner = as<VLComposedFilter>(object)) inner->distrustInputs();
  };
  for (const auto& c : generator_->connections()) {
    distrust(c->sourceObject());
    distrust(c->targetObject());
  }
  for (const auto& [name, entries] : generator_->exportedKeys())
    for (const auto& e : entries) distrust(e.object);
}

// Loads the image if the value is the path or the URL of an existing file.
static Ref<BWObject> loaded(const VLFilterGenerator& generator, const Ref<BWObject>& value) {
  // Anything that doesn't lead to a readable image comes back unchanged, so ordinary text can
  // still flow through a connection.
  const auto text = as<BWString>(value);
  const auto url = as<BWURL>(value);
  if (!text && !url->isFileURL()) return value;
  const std::string path = generator._fileNamed(text ? text->str() : url->path());
  const bool exists = !path.empty() && access(path.c_str(), F_OK) == 0;
  const auto image = exists ? VLImage::imageWithContentsOfURL(BWURL::fileURLWithPath(path)) : nullptr;
  return image ? Ref<BWObject>(image) : value;
}

// Prevents an untrusted graph from putting a dictionary into itself, directly or indirectly.
static bool mayTake(const Ref<BWObject>& target, const Ref<BWObject>& value) {
  // Lists and filters are refused as well, because a dictionary can be reached through them.
  return !as<BWDictionary>(target) || !(as<BWDictionary>(value) || as<BWArray>(value) || as<VLFilter>(value));
}

namespace {

// Caches values that flow through the graph, because filters compute their outputs for each reader, and there may be
// thousands. An object's values are valid until it is changed, because other changes reach it through connections only.
class FlowingValues {
 public:
  // Returns the value of the source's key. If the key is empty, that is the source itself.
  const Ref<BWObject>& read(const Ref<BWObject>& source, std::string_view key) {
    // A null result is cached like any other. Keys are kept as views, so their text must outlive
    // the cache.
    const auto [entry, isNew] = values_[source.get()].try_emplace(key);
    if (isNew) entry->second = key.empty() ? source : source->valueForKey(key);
    return entry->second;
  }
  // Drops the values of all keys of the object, since each of its outputs may depend on the input
  // about to change.
  void willChange(const BWObject* target) { values_.erase(target); }

 private:
  std::map<const BWObject*, std::map<std::string_view, Ref<BWObject>>> values_;
};

}  // namespace

// The order of the connections matters: if B feeds C before A has fed B, C gets what B computed
// from its earlier input. An exception ends the pass, and targets not yet reached keep the values
// they had.
void VLFilterGeneratorVLFilter::propagateConnections() const try {
  FlowingValues values;
  for (const auto& c : generator_->connections()) {
    const bool isOwn = c->sourceKey().empty();  // the value is part of the graph, so no input changes it
    // This is a copy of the reference, because willChange may erase the cached entry while the
    // value is still needed.
    auto value = values.read(c->sourceObject(), c->sourceKey());
    // With distrusted inputs, a path that arrives through some object's key stays text, while one
    // that is itself the source of a connection is still loaded.
    if (isOwn || trustsInputs_) value = loaded(*generator_, value);
    const auto& target = c->targetObject();
    // A missing value doesn't clear the target, which keeps what it had.
    if (!value || !target || !mayTake(target, value)) continue;
    values.willChange(target.get());
    target->setValue(value, c->targetKey());
  }
} catch (const BWException& e) {
  vl_logger_filter().log(BWLog::Error,
                         "The filter graph is not conclusive. Most likely an input image has not been set. %@: %@",
                         e.name, e.reason);
}

void VLFilterGeneratorVLFilter::become(const VLComposedFilter& filter) {
  const auto& other = static_cast<const VLFilterGeneratorVLFilter&>(filter);
  // The generator is copied so that this filter has a graph of its own to set values in. The cast
  // above requires a filter of this same class.
  generator_ = as<VLFilterGenerator>(other.generator_->copy());
  inputs_ = other.inputs_;
  outputs_ = other.outputs_;
  set_ = other.set_;
  trustsInputs_ = other.trustsInputs_;
}
