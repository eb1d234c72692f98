/*
 * Holds a graph of filters and plain values that can be changed, copied, and turned into a single
 * filter. Connections lead from a key of one object to a key of another, and exported keys give
 * names to inputs and outputs of the graph. objects() numbers the objects taking part, and both
 * copy() and the archive code rely on that numbering. filter() works on a sorted copy, so the
 * graph can be changed further without affecting filters already made from it.
 */
#include "Velorin/VLFilterGenerator.h"

#include <algorithm>
#include <set>

#include "Velorin/filter/generator-filter.h"
#include "core/complaints.h"
#include "core/stack.h"

BW_CLASS_IMPLEMENT(VLFilterGeneratorConnection, BWObject)
BW_CLASS_IMPLEMENT(VLFilterGenerator, BWObject)

std::string VLFilterGeneratorConnection::description() const {
  return bwFormat("{VLFilterGeneratorConnection (%@,%@) to (%@,%@) withUserInfo %@}", source_, sourceKey_, target_,
                  targetKey_, userInfo_);
}

// Builds and changes the graph.

Ref<VLFilterGeneratorConnection> VLFilterGenerator::connectObject(const Any& source, std::string_view sourceKey,
                                                                  const Any& target, std::string_view targetKey,
                                                                  const Any& userInfo) {
  // One end may be nil, but not both. copy() relies on that when it uses the returned connection
  // without a test.
  if (isNil() || (!source && !target)) return nullptr;
  return connections_.emplace_back(make<Connection>(source, sourceKey, target, targetKey, userInfo));
}

void VLFilterGenerator::disconnectObject(const Any& source, std::string_view sourceKey, const Any& target,
                                         std::string_view targetKey) {
  // A copy of the list, because removeConnection erases from connections_ during the loop.
  const auto all = connections_;
  for (const auto& c : all)
    if (c->sourceObject() == source && c->targetObject() == target && c->sourceKey() == sourceKey &&
        c->targetKey() == targetKey)
      removeConnection(c);
}

// Takes the connection by value, which keeps it alive after the erase even if the list held the
// last other reference; its two ends are still needed below. A connection of another generator
// changes nothing.
void VLFilterGenerator::removeConnection(Ref<Connection> c) {
  if (!c || !std::erase(connections_, c)) return;
  dropExportsOf(c->sourceObject().get());
  dropExportsOf(c->targetObject().get());
}

// An object that has lost its last connection leaves the graph, and its exported keys go with it.
// This must run after the connection is erased, or that would still be found. The name stays in
// exported_ with an empty list, which sortConnections has to allow for.
void VLFilterGenerator::dropExportsOf(const BWObject* object) {
  if (!connectionsForObject(object).empty()) return;
  for (auto& [name, entries] : exported_)
    std::erase_if(entries, [&](const ExportedKey& e) { return e.object.get() == object; });
}

std::vector<Ref<VLFilterGeneratorConnection>> VLFilterGenerator::connectionsForObject(const BWObject* object) const {
  std::vector<Ref<Connection>> found;
  for (const auto& c : connections_)
    if (c->sourceObject().get() == object || c->targetObject().get() == object) found.push_back(c);
  return found;
}

void VLFilterGenerator::exportKey(std::string_view key, const Any& object, std::string_view name) {
  if (isNil() || key.empty() || !object) return;
  // Without a name the key itself is the name. Exporting the radius of two filters under one name
  // gives one entry with two targets. New names go to the end, so exported_ keeps the order in
  // which names first appeared.
  const std::string_view as = name.empty() ? key : name;
  auto found = std::ranges::find(exported_, as, [](const auto& e) -> std::string_view { return e.first; });
  if (found == exported_.end()) found = exported_.insert(found, {std::string(as), {}});
  found->second.push_back({object, std::string(key)});
}

void VLFilterGenerator::removeExportedKey(std::string_view name) {
  std::erase_if(exported_, [&](const auto& e) { return e.first == name; });
}

void VLFilterGenerator::setAttributesForExportedKey(const Ref<BWDictionary>& attributes, std::string_view name) {
  if (!isNil()) customAttributes_->set(name, attributes);
}

// Lists the objects of the graph without repeats, first those of the connections, then those that
// are only exported. `numbers` maps the address of each object to its place in the list. With
// connections A to B and B to C, the objects A, B and C get 0, 1 and 2.
std::vector<Ref<BWObject>> VLFilterGenerator::objects(std::map<const BWObject*, size_t>& numbers) const {
  std::vector<Ref<BWObject>> all;
  const auto add = [&](const Ref<BWObject>& o) {
    if (!o || numbers.contains(o.get())) return;
    // Filters are compared by identity, plain values by content.
    const auto found = std::ranges::find_if(all, [&](const auto& other) { return bwEqual(other.get(), o.get()); });
    // For a new object `found` is the end, so the number is the place that push_back fills next.
    // An equal value at another address gets the number of the first and isn't listed again.
    numbers[o.get()] = static_cast<size_t>(found - all.begin());
    if (found == all.end()) all.push_back(o);
  };
  for (const auto& c : connections_) {
    add(c->sourceObject());
    add(c->targetObject());
  }
  for (const auto& [name, entries] : exported_)
    for (const auto& e : entries) add(e.object);
  return all;
}

// Sorts the connections topologically, so that each comes after those that feed its source. Removes those that don't
// lead to the filter whose output image is exported.
void VLFilterGenerator::sortConnections() {
  const auto output = std::ranges::find_if(exported_, [](const auto& e) {
    return !e.second.empty() && e.second[0].key == kVLOutputImageKey &&
           e.second[0].object->template isKindOf<VLFilter>();
  });
  // Without an exported output image there is nothing to start from, and the connections stay as
  // they are.
  if (output == exported_.end()) return;
  std::vector<Ref<Connection>> sorted;
  std::set<const BWObject*> visited;
  // Goes from the output back to the sources, and adds the connections into an object after those
  // that feed its sources. With the list B to C, A to B, X to Y and the output at C, it visits C,
  // B and A, then adds A to B and B to C; X to Y is never reached.
  const auto visit = [&](const auto& self, const BWObject* object) -> void {
    // An object that feeds several others is handled once. This also ends the recursion if the
    // connections form a circle.
    if (!visited.insert(object).second) return;
    const auto touching = connectionsForObject(object);
    for (const auto& c : touching)
      if (c->targetObject().get() == object) VL::with_stack_room([&] { self(self, c->sourceObject().get()); });
    for (const auto& c : touching)
      if (c->targetObject().get() == object) sorted.push_back(c);
  };
  visit(visit, output->second[0].object.get());
  connections_ = std::move(sorted);
}

Ref<BWObject> VLFilterGenerator::copy() const {
  if (isNil()) return nullptr;
  auto to = make<VLFilterGenerator>();
  std::map<const BWObject*, size_t> numbers;
  std::vector<Ref<BWObject>> copies;
  // `copies` runs parallel to the numbered objects, so a number finds the copy that belongs to an
  // object. An object used in several connections is thus copied once, and the copied graph has
  // the same shape. Objects that yield no copy are shared.
  for (const auto& o : objects(numbers)) {
    const auto copied = o->copy();
    copies.push_back(copied ? copied : o);
  }
  const auto copyOf = [&](const Ref<BWObject>& o) { return o ? copies[numbers.at(o.get())] : nullptr; };
  for (const auto& c : connections_)
    to->connectObject(copyOf(c->sourceObject()), c->sourceKey(), copyOf(c->targetObject()), c->targetKey())
        ->setType(c->type());
  for (const auto& [name, entries] : exported_)
    for (const auto& e : entries) to->exportKey(e.key, copyOf(e.object), name);
  to->customAttributes_ = as<BWDictionary>(customAttributes_->copy());
  to->classAttributes_ = as<BWDictionary>(classAttributes_->copy());
  to->folder_ = folder_;
  // Only the copy is sorted and trimmed; this generator keeps connections that lead nowhere yet.
  to->sortConnections();
  return to;
}

std::string VLFilterGenerator::_fileNamed(const std::string& name) const {
  // No folder at all means that no file may be opened, and the result is empty. An empty folder
  // means no restriction, and the name is returned unchanged.
  if (!folder_ || folder_->empty()) return folder_ ? name : "";
  std::error_code error;
  const auto path = std::filesystem::weakly_canonical(*folder_ / name, error);
  // Compares whole path components after links and ".." are resolved. With the folder /a/b,
  // "../c.png" becomes /a/c.png and is refused, and so is a file in /a/bc. folder_ must be a
  // canonical path itself for this to match.
  if (std::ranges::mismatch(*folder_, path).in1 == folder_->end()) return path.string();
  if (std::filesystem::is_regular_file(path, error))
    complainOfFilter("A generator from a file only opens images beside that file and below it, not %s.", path.string());
  return "";
}

std::string VLFilterGenerator::description() const {
  auto list = make<BWArray>();
  for (const auto& c : connections_) list->push_back(c);
  return bwFormat("{VLFilterGenerator %@}", list);
}

// Makes filters of the graph, and registers it under a name.

Ref<VLFilter> VLFilterGenerator::filter() const {
  return isNil() ? nullptr : make<VLFilterGeneratorVLFilter>(as<VLFilterGenerator>(copy()));
}

void VLFilterGenerator::registerFilterName(std::string_view name) {
  if (isNil()) return;
  auto attributes = classAttributes_ ? as<BWDictionary>(classAttributes_->copy()) : make<BWDictionary>();
  if (!(*attributes)[kVLAttributeFilterDisplayName]) attributes->set(kVLAttributeFilterDisplayName, name);
  // The registration holds a reference to the generator and asks it for a new filter each time.
  // Later changes to the graph therefore show in filters made afterwards, while the attributes are
  // those of this moment.
  VLFilter::registerFilterName(
      name, [self = Ref<VLFilterGenerator>(this)](std::string_view) { return self->filter(); }, attributes);
}
