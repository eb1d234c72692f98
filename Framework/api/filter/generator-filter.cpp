#include "Velorin/filter/generator-filter.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "core/complaints.h"

static bool contains(const std::vector<std::string>& keys, std::string_view key) {
  return std::ranges::find(keys, key) != keys.end();
}

VLFilterGeneratorVLFilter::VLFilterGeneratorVLFilter(Ref<VLFilterGenerator> own) : generator_(std::move(own)) {
  for (const auto& [name, entries] : generator_->exportedKeys()) {
    const auto filter = entries.empty() ? nullptr : as<VLFilter>(entries[0].object);
    if (!filter) continue;
    if (contains(filter->inputKeys(), entries[0].key)) inputs_.push_back(name);
    if (contains(filter->outputKeys(), entries[0].key)) outputs_.push_back(name);
  }
}

const std::vector<VLFilterGenerator::ExportedKey>* VLFilterGeneratorVLFilter::exported(std::string_view name) const {
  if (generator_)
    for (const auto& [exported, entries] : generator_->exportedKeys())
      if (exported == name && !entries.empty()) return &entries;
  return nullptr;
}

Ref<BWDictionary> VLFilterGeneratorVLFilter::attributes() const {
  if (!generator_) return nullptr;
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
  for (const auto& e : *exported(key)) e.object->setValue(value, e.key);
  set_.emplace(key);
  changed(key);
}

bool VLFilterGeneratorVLFilter::isAsMade(std::string_view key) const {
  const auto* entries = exported(key);
  return entries && entries->size() > 1 && !set_.contains(key);
}

Ref<BWObject> VLFilterGeneratorVLFilter::valueForKey(std::string_view key) const {
  const auto* entries = exported(key);
  if (!entries) return nullptr;
  propagateConnections();
  try {
    return (*entries)[0].object->valueForKey((*entries)[0].key);
  } catch (const BWException& e) {  // a file may be older than the filter
    complainOfFilter("\"%@\" of a filter graph is missing: %@", key, e.reason);
    return nullptr;
  }
}

void VLFilterGeneratorVLFilter::distrustInputs() {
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

// A text or an address is a picture's file, if there is one.
static Ref<BWObject> loaded(const Ref<BWObject>& value) {
  const auto path = as<BWString>(value);
  const auto url = path ? BWURL::fileURLWithPath(*path) : as<BWURL>(value);
  const bool plainText = path && access(path->str().c_str(), F_OK) != 0;
  const auto image = url && !plainText ? VLImage::imageWithContentsOfURL(url) : nullptr;
  return image ? Ref<BWObject>(image) : value;
}

// A stranger's graph could put a dictionary into itself, by whatever way round.
static bool mayTake(const Ref<BWObject>& target, const Ref<BWObject>& value) {
  return !as<BWDictionary>(target) || !(as<BWDictionary>(value) || as<BWArray>(value) || as<VLFilter>(value));
}

void VLFilterGeneratorVLFilter::propagateConnections() const try {
  for (const auto& c : generator_->connections()) {
    const auto& source = c->sourceObject();
    const bool isOwn = c->sourceKey().empty();  // part of the graph, which no input changes
    auto value = isOwn ? source : source->valueForKey(c->sourceKey());
    if (generator_->loadsFiles() && (isOwn || trustsInputs_)) value = loaded(value);
    const auto& target = c->targetObject();
    if (value && target && mayTake(target, value)) target->setValue(value, c->targetKey());
  }
} catch (const BWException& e) {
  vl_logger_filter().log(BWLog::Error,
                         "The filter graph is not conclusive. Most likely an input image has not been set. %@: %@",
                         e.name, e.reason);
}

void VLFilterGeneratorVLFilter::become(const VLComposedFilter& filter) {
  const auto& other = static_cast<const VLFilterGeneratorVLFilter&>(filter);
  generator_ = as<VLFilterGenerator>(other.generator_->copy());
  inputs_ = other.inputs_;
  outputs_ = other.outputs_;
  set_ = other.set_;
  trustsInputs_ = other.trustsInputs_;
}
