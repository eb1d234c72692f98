/*
 * Makes portrait objects by class name, from a bundle that is loaded from a path at the first
 * request, or from the library's own classes. Each factory goes through objectOfClass(), which has
 * the bundle loaded before it searches the list of classes. Values and renderers are then
 * initialized, and one that refuses is dropped and nil returned.
 */
#include "depth/bundle/portrait-bundle.h"

#include "Basework/Bundle.h"
#include "core/log.h"

BW_CLASS_IMPLEMENT(VLPortraitMetadata, BWObject)
BW_CLASS_IMPLEMENT(VLPortraitValues, BWObject)
BW_CLASS_IMPLEMENT(VLPortraitRenderer, BWObject)

bool VLPortraitValues::initWithDictionary(const Ref<BWDictionary>& values) {
  // isNil() covers a call through a nil reference, which portraitValues() makes when no class was
  // found.
  if (isNil() || !values) return false;
  // The copy keeps later changes to the caller's dictionary out of this object.
  values_ = as<BWDictionary>(values->copy());
  return true;
}

namespace {

Ref<BWBundle> loadBundle() {
  const char* path = VL_DAVADIROVA_PATH();
  if (!path) return nullptr;
  const auto bundle = BWBundle::bundleWithPath(path);
  Ref<BWError> error;
  if (bundle && bundle->load(&error)) return bundle;
  const std::string why = bundle ? error->description() : "There is no such folder.";
  vl_logger_api().log(BWLog::Error, "Unable to load the portrait bundle at %{public}s: %{public}s", path, why);
  return nullptr;
}

// The result is kept even if it is nil, so a failed load is logged once and not tried again. The
// reference is never destroyed, which avoids unloading at exit.
const Ref<BWBundle>& bundleOfAnotherMaker() {
  static const auto& bundle = *new Ref<BWBundle>(loadBundle());
  return bundle;
}

template <class T>
Ref<T> objectOfClass(std::string_view name) {
  const Ref<BWBundle>& bundle = bundleOfAnotherMaker();
  const BWClass* found = nullptr;
  // A library class is taken only while nothing else is found, but a class of the bundle replaces
  // an earlier match. The bundle's class thus wins wherever the two stand in the list.
  for (const BWClass* c = BWClass::first(); c; c = c->next)
    if (c->name == name && c->create && c->isSubclassOf(T::class_) && (c->library ? !found : bundle->defines(*c)))
      found = c;
  return found ? Ref<T>::adopt(static_cast<T*>(found->create())) : nullptr;
}

}  // namespace

Ref<VLPortraitMetadata> portraitMetadata() { return objectOfClass<VLPortraitMetadata>("BQSDOFMetadata"); }

Ref<VLPortraitValues> portraitValues(std::string_view className, const Ref<BWDictionary>& values) {
  const auto object = objectOfClass<VLPortraitValues>(className);
  return object->initWithDictionary(values) ? object : nullptr;
}

Ref<VLPortraitRenderer> portraitRenderer(std::string_view className) {
  const auto object = objectOfClass<VLPortraitRenderer>(className);
  return object->initWithQuarnQueue(nullptr) ? object : nullptr;
}
