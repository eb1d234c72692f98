/*
 * Makes filters out of a description and a kernel file in a bundle, for plug-ins without code.
 * kernelFileFilter finds the file and prepares the attributes, and setupInputs must then succeed
 * before the filter is handed out. It turns the declared inputs into keys, attributes and initial
 * values; output passes the current values to the kernel in the declared order. Copies of a filter
 * share the kernel file, so a reload reaches all of them, but each has its own input values.
 */
#include "Velorin/filter/kernel-file-filter.h"

#include <algorithm>
#include <mutex>

#include "Basework/DeepCopy.h"
#include "Basework/Process/UserDefaults.h"
#include "Velorin/VLColor.h"
#include "Velorin/VLKernel.h"
#include "Velorin/VLPlugIn.h"
#include "Velorin/VLSampler.h"
#include "Velorin/VLVector.h"
#include "Velorin/filter/composed-filter.h"
#include "Work/Events.h"
#include "core/complaints.h"

namespace {

// The kernel of a file. While filters are developed, it is reloaded when the file changes.
class KernelFile {
 public:
  // Loads at once. If that fails, the object still exists and kernel() returns null.
  explicit KernelFile(std::string path) : path_(std::move(path)) { load(); }
  // The caller gets a reference of its own, so a kernel in use stays alive when a reload replaces
  // it.
  Ref<VLKernel> kernel() const {
    std::lock_guard guard(lock_);
    return kernel_;
  }
  // May run again from the file watch while filters read the kernel. A failed load also replaces
  // the kernel, with null, so an error in the file shows instead of the old result.
  void load() {
    Ref<BWError> error;
    const auto text = BWData::withContentsOfFile(path_, BWData::Reading::Copied, &error);
    if (!text) complainOfFilter("Unable to load kernel code at \"%@\": %@", path_, error);
    const auto kernel = text ? VLKernel::kernelWithString(text->text()) : nullptr;
    if (text && !kernel) complainOfFilter("Unable to parse kernel code at \"%@\".", path_);
    // The lock is taken only for the exchange. Reading and parsing come before it, so kernel()
    // doesn't wait for them.
    std::lock_guard guard(lock_);
    kernel_ = kernel;
  }
  const std::string& path() const { return path_; }

 private:
  const std::string path_;
  mutable std::mutex lock_;
  Ref<VLKernel> kernel_;
};

bool isDebugging() {
  // Read once per process, so a change of the setting takes effect at the next start.
  static const bool on = (*bwUserDefaults("org.velorin.filtlets"))["debugFiltlets"]->boolValue();
  return on;
}

Ref<VLImage> imageNamed(const std::string& name, const BWBundle& bundle) {
  // Splits at the last dot: a.b.png is looked up as a.b with the type png, and a name without a
  // dot has an empty type. What the bundle doesn't contain is tried as a file path.
  const size_t dot = name.rfind('.');
  const std::string resource =
      bundle.pathForResource(name.substr(0, dot), dot == name.npos ? "" : std::string_view(name).substr(dot + 1));
  const auto image = VLImage::imageWithContentsOfURL(BWURL::fileURLWithPath(resource.empty() ? name : resource));
  if (!image) complainOfFilter("Unable to find image \"%@\".", name);
  // A missing image is reported but doesn't make the input fail; the kernel gets an empty image in
  // its place.
  return image ? image : VLImage::withEmptyClearColor();
}

// The initial value of an input; nil for a class of which no value can be made.
Ref<BWObject> defaultValue(const std::string& className, const Ref<BWObject>& given, const BWBundle& bundle) {
  const BWClass* c = BWClass::named(className);
  // A value that already fits the declared class is used as it is. Descriptions may also give
  // text, which is converted below by the declared class: "0.5" for a BWNumber becomes the number
  // 0.5. A class that isn't listed works only with a value that fits it.
  if (given && c && given->isa().isSubclassOf(*c)) return given;
  const auto text = as<BWString>(given);
  if (className == "BWNumber") return BWNumber::box(given->doubleValue());
  if (className == "VLColor") return text ? VLColor::colorWithString(*text) : make<VLColor>();
  if (className == "VLVector") return text ? VLVector::vectorWithString(*text) : make<VLVector>();
  if (className == "VLImage") return text ? imageNamed(text->str(), bundle) : VLImage::withEmptyClearColor();
  return nullptr;
}

class VLPlugInStandardFilter final : public VLComposedFilter {
  VL_FILTER(VLPlugInStandardFilter, VLComposedFilter,
            .about = "What plug-ins without code of their own make filters of.")
  VLPlugInStandardFilter() = default;
  VLPlugInStandardFilter(std::shared_ptr<KernelFile> file, Ref<BWDictionary> attributes, const Ref<BWBundle>& bundle)
      : file_(std::move(file)), attributes_(std::move(attributes)), bundle_(bundle) {
    // The callback holds the kernel file and not the filter, so it stays valid when the filter is
    // gone.
    if (isDebugging()) watch_ = std::make_shared<work::FileWatch>(file_->path(), [file = file_] { file->load(); });
  }

  // Sets the inputs to their initial values. Returns false when an input can't be made.
  bool setupInputs() {
    // Meant to run once per filter, because it appends to keys_. After a failure the filter is
    // only partly set up and must be dropped.
    const auto list = as<BWArray>((*attributes_)[kVLInputs]);
    for (const auto& entry : *list) {
      // Copied because the display name and default are replaced below, and the plug-in's
      // description should stay as it was.
      auto input = as<BWDictionary>(entry->copy());
      const auto text = [&](const char* key) { return as<BWString>((*input)[key])->str(); };
      const std::string key = text(kVLAttributeName), shown = text(kVLAttributeDisplayName);
      const auto value = defaultValue(text(kVLAttributeClass), (*input)[kVLAttributeDefault], *bundle_);
      if (!value || key.empty()) {
        complainOfFilter("Filter input class is invalid (%@).", text(kVLAttributeClass));
        return false;
      }
      const std::string& name = shown.empty() ? key : shown;
      input->set(kVLAttributeDisplayName, bundle_->localizedString(name, name, "Description"));
      // From here on the default is the converted object and no longer its text. defaultOf relies
      // on that when it resets an input.
      input->set(kVLAttributeDefault, value);
      inputs_->set(key, value);
      // The order of the keys is the order of the kernel's arguments.
      keys_.push_back(key);
      attributes_->set(key, input);
    }
    attributes_->set(kVLOutputImageKey, BWDictionary::of({{kVLAttributeClass, "VLImage"}}));
    return true;
  }

  const std::vector<std::string>& inputKeys() const override { return keys_; }
  Ref<BWDictionary> attributes() const override {
    // Copied deeply, because copies of the filter share this dictionary and its inner ones; a
    // caller's change would otherwise reach all of them.
    return withRegisteredName(as<BWDictionary>(bwDeepCopy(attributes_)));
  }
  void setDefaults() override {
    // Goes through setValue, so that each reset input is also reported as changed.
    for (const auto& key : keys_) setValue(defaultOf(key), key);
  }
  void setValue(Any value, std::string_view key) override {
    if (std::ranges::find(keys_, key) == keys_.end()) return setValueForUndefinedKey(std::move(value), key);
    // A kernel needs all its arguments. So nil resets an image, and leaves other inputs as they are.
    if (!value && !as<VLImage>((*inputs_)[key])) return;
    // Only images get here without a value, and they return to their declared default.
    inputs_->set(key, value ? std::move(value) : Any(defaultOf(std::string(key))));
    changed(key);
  }
  Ref<BWObject> valueForKey(std::string_view key) const override {
    // Keys that the description doesn't declare are left to the base class.
    return std::ranges::find(keys_, key) == keys_.end() ? VLFilter::valueForKey(key) : (*inputs_)[key];
  }

  Ref<VLImage> output() override {
    VLKernel::Arguments arguments;
    for (const auto& key : keys_) {
      const auto value = (*inputs_)[key];
      const auto image = as<VLImage>(value);
      // Images are wrapped in samplers, through which kernels read pixels. Numbers, colors and
      // vectors are passed as they are.
      arguments.push_back(image ? Any(VLSampler::samplerWithImage(image)) : Any(value));
    }
    // The kernel is fetched anew for each output, which is how a reloaded file takes effect. It is
    // null if the file couldn't be loaded or the filter was made without one.
    return apply(file_ ? file_->kernel() : nullptr, arguments);
  }

 private:
  Ref<BWObject> defaultOf(const std::string& key) const {
    // Finds the input's own attributes, which setupInputs stored under its key.
    return (*as<BWDictionary>((*attributes_)[key]))[kVLAttributeDefault];
  }
  void become(const VLComposedFilter& filter) override {
    // The cast requires a filter of this same class. File, attributes, bundle and watch are shared
    // with the other filter.
    const auto& other = static_cast<const VLPlugInStandardFilter&>(filter);
    file_ = other.file_;
    attributes_ = other.attributes_;
    bundle_ = other.bundle_;
    // The entries are copied into this filter's own dictionary, so setting an input later doesn't
    // change the other filter.
    inputs_->addEntriesFrom(*other.inputs_);
    keys_ = other.keys_;
    watch_ = other.watch_;
  }

  std::shared_ptr<KernelFile> file_;
  Ref<BWDictionary> attributes_;
  Ref<BWBundle> bundle_;
  const Ref<BWDictionary> inputs_ = make<BWDictionary>();
  std::vector<std::string> keys_;
  // Null unless debugging. Copies share it, so watching goes on until the last of them is gone.
  std::shared_ptr<work::FileWatch> watch_;
};

}  // namespace

Ref<VLFilter> kernelFileFilter(const Ref<BWDictionary>& description, std::string_view kernelFile,
                               const Ref<BWBundle>& bundle) {
  const std::string path = bundle->pathForResource(kernelFile, kVLKernelFileExtension);
  if (path.empty()) {
    complainOfFilter("Kernel file \"%@\" could not be found. The Filtlet seems to be defect.", kernelFile);
    return nullptr;
  }
  // The copy takes the localized name and the entries that setupInputs adds, so one description
  // can serve for many filters.
  auto attributes = as<BWDictionary>((*description)[kVLFilterAttributes]->copy());
  if (!attributes) attributes = make<BWDictionary>();
  const std::string shown = as<BWString>((*attributes)[kVLAttributeFilterDisplayName])->str();
  attributes->set(kVLAttributeFilterDisplayName, bundle->localizedString(shown, shown, "Description"));
  const auto filter = make<VLPlugInStandardFilter>(std::make_shared<KernelFile>(path), std::move(attributes), bundle);
  // An input that can't be made refuses the whole filter, since the kernel would lack an argument.
  return filter->setupInputs() ? filter : nullptr;
}
