/*
 * Gives filter classes access to their inputs by key, and keeps a filter's name, enabled flag,
 * user info, version and observers. The inputs are members of the subclasses; VLFilterClassInfo
 * lists them with their byte offsets, and slot() turns an offset into the reference through which
 * setValue and valueForKey work. Keys that the class doesn't declare go on to the methods for
 * undefined keys, which handle the version and the filter that this one stands in for. The rest
 * lives in State, which is made on first need, so code that only reads must test state_ first.
 */
#include "Velorin/VLFilter.h"

#include "Basework/AffineTransform.h"
#include "Basework/DeepCopy.h"
#include "Basework/Null.h"
#include "Basework/Value.h"
#include "Velorin/VLFilterInterposer.h"
#include "Velorin/filter/filter-attributes.h"
#include "Work/DefaultFPEnvironment.h"
#include "core/log.h"
#include "core/settings.h"

BW_CLASS_IMPLEMENT(VLFilter, BWObject)

struct VLFilter::State {
  Ref<BWObject> version, userInfo;
  std::string name;
  bool enabled = true;
  BWObservers<std::string_view> observers;
  Ref<VLFilter> original;  // the filter that this one stands in for
  Ref<VLImage> originalOutput;
};

VLFilter::VLFilter() : discovery_(VLFilterClassInfo::takeDiscovery()) {}
VLFilter::~VLFilter() = default;

// Creates the state on the first call. Use it for writing; the getters look at state_ directly, so
// that asking a plain filter for its name or version allocates nothing.
VLFilter::State& VLFilter::state() {
  if (!state_) state_ = std::make_unique<State>();
  return *state_;
}

Ref<VLImage> VLFilter::outputImage() {
  // Lives until the function returns, so it covers the whole computation of the image, whether the
  // interposer or output() does it.
  const work::DefaultFPEnvironment fpEnvironment;
  return VL_ENABLE_FILTER_INTERPOSING() ? VLFilterInterposer::outputOf(*this) : output();
}

const std::vector<std::string>& VLFilter::inputKeys() const { return VLFilterClassInfo::of(isa()).inputKeys; }
const std::vector<std::string>& VLFilter::outputKeys() const { return VLFilterClassInfo::of(isa()).outputKeys; }
Ref<BWDictionary> VLFilter::attributes() const { return classAttributesForClass(&isa()); }

void VLFilter::setDefaults() {
  if (isNil()) return;
  if (_maxVersion() > 0) setValue(_defaultVersion(), kVLInputVersionKey);
  const auto custom = customAttributesOf(isa(), this);
  // Inputs for which defaultOf finds nothing keep the value that they have. Setting goes through
  // setValue, so observers hear of each default.
  for (const auto& i : VLFilterClassInfo::of(isa()).inputs)
    if (const auto value = defaultOf(i, custom)) setValue(value, i.declaration->key);
}

// Sets each input to its identity value, or to its default if the attributes give no identity. An
// input with neither keeps its current value.
void VLFilter::setIdentity() {
  const auto all = attributes();
  for (const auto& key : inputKeys()) {
    const auto input = as<BWDictionary>((*all)[key]);
    const auto identity = (*input)[kVLAttributeIdentity];
    if (const auto value = identity ? identity : (*input)[kVLAttributeDefault]) setValue(value, key);
  }
}

// Access to inputs by their keys.

Ref<BWObject>& VLFilter::slot(ptrdiff_t offset) const {
  return *reinterpret_cast<Ref<BWObject>*>(reinterpret_cast<char*>(const_cast<VLFilter*>(this)) + offset);
}

// Compares names up the chain of superclasses, so an object of a subclass counts too, and a
// declared name needs no lookup of its class.
static bool isOfClass(const BWObject& value, std::string_view name) {
  for (const BWClass* c = &value.isa(); c; c = c->super)
    if (name == c->name) return true;
  return false;
}

// Accepts the declared classes. Also BWNull for no value, a vector for a colour, and any form of a transform.
static bool takes(const VLInputDeclaration& d, const BWObject& value) {
  const std::string_view own = d.className;
  if (isOfClass(value, own) || (d.orClass && isOfClass(value, d.orClass)) || value.isKindOf<BWNull>()) return true;
  if (own == "VLColor") return value.isKindOf<VLVector>();
  // The conversion serves only as a test here; the matrix that it fills is dropped.
  if (BWAffineTransform::Struct m; own == "BWAffineTransform") return BWAffineTransform::fromObject(&value, m);
  return !BWClass::named(own);  // an unknown class name is an alias, which can't be checked
}

// Stores a value in the member declared for the key, then tells the observers. The check of the
// class only logs, and the value is stored in either case, so code that reads an input can't rely
// on its declared class.
void VLFilter::setValue(Any value, std::string_view key) {
  if (isNil()) return;
  const auto* input = VLFilterClassInfo::of(isa()).input(key);
  if (!input) return setValueForUndefinedKey(std::move(value), key);
  if (value && !takes(*input->declaration, *value))
    vl_logger_filter().log(BWLog::Error, "%s takes a %s for %s, not a %s.", isa().name, input->declaration->className,
                           key, value->isa().name);
  // A subclass may declare a key again that its base class has already declared, with a member of
  // its own. The base class still reads its old member, so both must hold the same value. This
  // loop copies the value and must come before the line that moves it away.
  for (const ptrdiff_t offset : input->inherited) slot(offset) = value;
  slot(input->offset) = std::move(value);
  changed(key);
}
void VLFilter::changed(std::string_view key) {
  if (state_) state_->observers.notify(key);
}

Ref<BWObject> VLFilter::valueForKey(std::string_view key) const {
  if (isNil()) return nullptr;
  const auto& info = VLFilterClassInfo::of(isa());
  if (const auto* input = info.input(key)) return slot(input->offset);
  auto* self = const_cast<VLFilter*>(this);
  // An output with a compute function is worked out by that function; an output without one is the
  // output image. Inputs are looked up first, so an input wins over an output of the same key.
  if (const auto* o = info.output(key)) return o->compute ? o->compute(self) : self->outputImage();
  return valueForUndefinedKey(key);
}

void VLFilter::standInFor(const Ref<VLFilter>& original) { state().original = original; }

static BWException unknownInput(const VLFilter& filter, std::string_view key) {
  std::string inputs;
  for (const auto& input : filter.inputKeys()) inputs += (inputs.empty() ? "" : ", ") + input;
  return {"BWUndefinedKeyException",
          bwFormat("%s has no key \"%s\", but %s", filter.isa().name, key, inputs.empty() ? "no inputs" : inputs)};
}

void VLFilter::setValueForUndefinedKey(Any value, std::string_view key) {
  // A filter that stands in for another passes on the inputs that only the original declares, and
  // drops other unknown keys without an exception. The version is exempt, because each of the two
  // keeps its own.
  if (state_ && state_->original && key != kVLInputVersionKey) {
    // This image is kept here and isn't handed to the original; valueForUndefinedKey returns it
    // under the same key.
    if (key == "inputOutputImage")
      state_->originalOutput = as<VLImage>(value);
    else if (VLFilterClassInfo::of(state_->original->isa()).input(key))
      state_->original->setValue(std::move(value), key);
    return;
  }
  if (key != kVLInputVersionKey) {
    if (isNil()) return;
    throw unknownInput(*this, key);
  }
  // A copy keeps later changes to the caller's object out of the filter. An object that yields no
  // copy is stored itself.
  const auto copied = value->copy();
  state().version = copied ? copied : value;
}

Ref<BWObject> VLFilter::valueForUndefinedKey(std::string_view key) const {
  if (key == kVLInputVersionKey) return state_ ? state_->version : nullptr;
  if (!state_ || !state_->original) return BWObject::valueForKey(key);
  if (key == "originalObject") return state_->original;
  return key == "inputOutputImage" ? Ref<BWObject>(state_->originalOutput) : state_->original->valueForKey(key);
}

std::shared_ptr<void> VLFilter::observe(std::string_view key, std::function<void()> block) {
  if (isNil()) return nullptr;
  return state().observers.add([key = std::string(key), block = std::move(block)](std::string_view changed) {
    // The output image depends on the inputs, so whoever observes it is called for a change of any
    // key, while other observers are called only for their own.
    if (key == changed || key == kVLOutputImageKey) block();
  });
}

// Properties other than inputs.

std::string VLFilter::name() const { return state_ && !state_->name.empty() ? state_->name : isa().name; }
void VLFilter::setName(std::string_view name) {
  if (!isNil()) state().name = name;
}
// Without a state nobody has changed the flag, and the filter counts as enabled.
bool VLFilter::isEnabled() const { return !isNil() && (!state_ || state_->enabled); }
void VLFilter::setEnabled(bool on) {
  if (!isNil()) state().enabled = on;
}
Ref<BWObject> VLFilter::userInfo() const { return state_ ? state_->userInfo : nullptr; }
void VLFilter::setUserInfo(const Any& info) {
  if (!isNil()) state().userInfo = info;
}
// Returns the version that was set on this filter, or the default version of its class if none
// was.
int VLFilter::compatibilityVersion() const {
  const auto stored = isNil() ? nullptr : valueForUndefinedKey(kVLInputVersionKey);
  return stored ? stored->intValue() : _defaultVersion();
}

uint64_t VLFilter::hash() const {
  uint64_t h = 0;
  for (const auto& key : inputKeys()) {
    const auto value = valueForKey(key);
    // The factor makes the order of the inputs count: sums a and b of two inputs give 33a + b, and
    // exchanged they give 33b + a.
    h = h * 33 + value->hash() + std::hash<double>{}(value->doubleValue());  // a number's hash ignores its fraction
  }
  return h;
}

// Makes a new filter of the same class and sets its inputs by key. Values other than lists are
// shared with the copy. Name, enabled flag, version and the original go along, but user info and
// observers don't.
Ref<BWObject> VLFilter::copy() const {
  if (isNil()) return nullptr;
  auto filter = Ref<VLFilter>::adopt(static_cast<VLFilter*>(isa().create()));
  if (!filter) return nullptr;
  for (const auto& key : inputKeys()) {
    const auto value = valueForKey(key);
    // Lists are copied, because the application may change them.
    const bool isList = value->isKindOf<BWArray>() || value->isKindOf<BWDictionary>();
    if (value) filter->setValue(isList ? bwDeepCopy(value) : value, key);
  }
  if (const auto version = valueForUndefinedKey(kVLInputVersionKey)) filter->setValue(version, kVLInputVersionKey);
  if (state_) {
    filter->state().name = state_->name;
    filter->state().enabled = state_->enabled;
    filter->state().original = state_->original;
    filter->state().originalOutput = state_->originalOutput;
  }
  return filter;
}

// Texts that describe a filter.

static std::string valueText(const Ref<BWObject>& value) { return value ? value->description() : "nil"; }

std::string VLFilter::description() const {
  std::string text = bwFormat("<%s: %p", isa().name, this);
  if (state_ && state_->version) text += " " + state_->version->description();
  for (const auto& key : inputKeys()) text += " " + key + "=" + valueText(valueForKey(key));
  return text + ">\n";
}

std::string VLFilter::debugDescription() const {
  std::string text = bwFormat("<%s: %p>\n", isa().name, this);
  if (state_ && state_->version) text += "    version=" + state_->version->description() + "\n";
  for (const auto& key : inputKeys()) {
    const auto value = valueForKey(key);
    BWAffineTransform::Struct m;
    // The kind is tested first, so that only transforms and BWValues are printed as a matrix;
    // other values keep their own description even if fromObject could read them.
    const bool transform = (value->isKindOf<BWAffineTransform>() || value->isKindOf<BWValue>()) &&
                           BWAffineTransform::fromObject(value.get(), m);
    text += "    " + key + "=" +
            (transform ? bwFormat("(a:%g b:%g c:%g d:%g tx:%g ty:%g)", m.m11, m.m12, m.m21, m.m22, m.tX, m.tY)
                       : valueText(value)) +
            "\n";
  }
  return text;
}
