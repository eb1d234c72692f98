/*
 * Builds the dictionaries that describe filters and their inputs: names, categories, texts, ranges
 * and defaults. The facts come in layers, from the table of well-known inputs through the class's
 * declaration and translated texts to custom attributes, and a later layer overrides an earlier
 * one. Custom attributes are themselves a blend of what the filter class returns and what was
 * registered under its name. A request by name goes to the class if there is one, and otherwise
 * straight to the registered attributes.
 */
#include "Velorin/filter/filter-attributes.h"

#include <algorithm>
#include <cctype>
#include <numbers>

#include "Basework/Process/Module.h"
#include "Velorin/filter/filter-registry.h"
#include "Velorin/filter/system-filters.h"
#include "Velorin/filter/translations.h"
#include "core/log.h"

static bool isFilter(const BWClass* c) { return c && c->isSubclassOf(VLFilter::class_); }
// Classes found in a system filter bundle count as well as those of the library; both get the
// extra categories and the documentation link below.
static bool isOurs(const BWClass& c) { return c.library || systemFilterBundle(c.name); }

// Default attributes for inputs with these keys.
static constexpr double kHalfTurn = std::numbers::pi;
static constexpr VLInputDeclaration kWellKnown[] = {
    {.key = "inputIntensity",
     .type = "Scalar",
     .def = 1.0,
     .min = 0.0,
     .sliderMin = 0.0,
     .sliderMax = 1.0,
     .identity = 0.0},
    {.key = "inputTime",
     .type = "Time",
     .def = 0.0,
     .min = 0.0,
     .max = 1.0,
     .sliderMin = 0.0,
     .sliderMax = 1.0,
     .identity = 0.0},
    {.key = "inputAngle",
     .type = "Angle",
     .def = 0.0,
     .sliderMin = -kHalfTurn,
     .sliderMax = kHalfTurn,
     .identity = 0.0},
    {.key = "inputImage", .type = "Image"},
    {.key = "inputMaskImage", .type = "Image"},
    {.key = "inputBackgroundImage", .type = "Image"},
    {.key = "inputShadingImage", .type = "Image"},
    {.key = "inputTargetImage", .type = "Image"},
    {.key = "inputGradientImage", .type = "Gradient"},
    {.key = "inputCenter", .type = "Position", .def = {150, 150}},
    {.key = "inputExtent", .type = "Rectangle", .def = {0, 0, 640, 80}},
};

static const VLInputDeclaration& wellKnown(const VLInputDeclaration& d) {
  static constexpr VLInputDeclaration kNothing;
  // Some inputs take an image where others of the same name take numbers.
  const bool onlyImages = std::string_view(d.className) == "VLImage" && !d.orClass;
  // An inputIntensity that takes only images skips the row with the default 1.0 and ends with
  // kNothing, so it gets no numeric range. If it also names an orClass, the row applies.
  for (const auto& row : kWellKnown)
    if (std::string_view(d.key) == row.key && !(onlyImages && row.def)) return row;
  return kNothing;
}

// Default descriptions for the library's own inputs of these names.
static constexpr std::pair<std::string_view, const char*> kUsualDescriptions[] = {
    {"inputAmount", "How strong the effect is."},
    {"inputAngle", "The angle, in radians."},
    {"inputAspectRatio", "A further factor for the width."},
    {"inputBackgroundImage", "The picture that lies below."},
    {"inputBias", "What is added to the result."},
    {"inputBrightness", "What is added to all tones."},
    {"inputCenter", "Where the effect has its middle."},
    {"inputColor", "The colour of the effect."},
    {"inputColor0", "The first colour."},
    {"inputColor1", "The second colour."},
    {"inputColorSpace",
     "The space in which the colours are worked on; without one the working space, whose values are light."},
    {"inputContrast", "How far dark and bright are drawn apart."},
    {"inputExtent", "The rectangle that is worked on."},
    {"inputImage", "The picture to work on."},
    {"inputIntensity", "How much of the effect is mixed in."},
    {"inputMaskImage", "Where, and how strongly, the effect applies."},
    {"inputPoint0", "The first point."},
    {"inputPoint1", "The second point."},
    {"inputRadius", "How far the effect reaches, in pixels."},
    {"inputSaturation", "How vivid the colours are; 0 is gray."},
    {"inputScale", "The factor by which sizes or amounts are multiplied."},
    {"inputShadingImage", "A picture of a lit sphere, from which surfaces take their light."},
    {"inputSharpness", "How sharp the result is."},
    {"inputTargetImage", "The picture in which the transition ends."},
    {"inputThreshold", "The level at which the effect sets in."},
    {"inputTime", "How far the transition has come, from 0 to 1."},
    {"inputTransform", "The affine transform to apply."},
    {"inputWeights", "The weight of each pixel, row by row."},
    {"inputWidth", "The width of the effect's pattern, in pixels."},
};

// Writes just the fields that the declaration sets. Unset ones must leave the dictionary alone,
// because declared() calls this twice on the same one.
static void addDeclared(BWDictionary& to, const VLInputDeclaration& d, std::string_view className) {
  const std::pair<const char*, const VLFilterValue&> values[] = {{kVLAttributeMin, d.min},
                                                                 {kVLAttributeMax, d.max},
                                                                 {kVLAttributeSliderMin, d.sliderMin},
                                                                 {kVLAttributeSliderMax, d.sliderMax},
                                                                 {kVLAttributeDefault, d.def},
                                                                 {kVLAttributeIdentity, d.identity}};
  for (const auto& [key, value] : values)
    if (value) to.set(key, value.object(className));
  // The declaration holds the short form: "Scalar" is stored as "VLAttributeTypeScalar".
  if (d.type) to.set(kVLAttributeType, std::string("VLAttributeType") + d.type);
  if (d.ui) to.set(kVLUIParameterSet, std::string("VLUISet") + d.ui);
  if (d.displayName) to.set(kVLAttributeDisplayName, d.displayName);
  if (d.about) to.set(kVLAttributeDescription, d.about);
}

static Ref<BWDictionary> declared(const VLInputDeclaration& d) {
  auto attributes = make<BWDictionary>();
  // The usual values go in first so that the declaration can override them one by one. An
  // inputIntensity that declares just a sliderMax of 2 keeps the default 1, the minimum 0 and the
  // identity 0 from the table.
  addDeclared(*attributes, wellKnown(d), d.className);
  addDeclared(*attributes, d, d.className);
  return attributes;
}

// Returns the declaration of the class, or of its nearest base class that has one.
static const VLFilterDeclaration& declarationOf(const BWClass& c) {
  static constexpr VLFilterDeclaration kNone;
  for (auto* at = &c; at; at = at->super) {
    auto* d = static_cast<const VLFilterDeclaration*>(at->declaration);
    // A declaration with neither pell nor ossa nor a first category is passed over. A class that
    // declares no more than a text thus takes its categories from a base class.
    if (d && (d->pell || d->ossa || d->categories[0])) return *d;
  }
  return kNone;
}

// Merges one level deep, with `from` winning. If `to` has {default 5, min 0} for an input and
// `from` has {default 8}, the result is {default 8, min 0}; a plain set would lose the minimum.
// Values that aren't dictionaries on both sides are replaced whole.
static void merge(BWDictionary& to, const BWDictionary& from) {
  for (const auto& [key, value] : from) {
    auto* nested = bwCast<BWDictionary>(value.get());
    const auto before = nested ? as<BWDictionary>(to[key]) : nullptr;
    if (before) {
      // The nested dictionary may still belong to the attributes that the filter returned, so a
      // copy is changed instead.
      const auto both = as<BWDictionary>(before->copy());
      both->addEntriesFrom(*nested);
      to.set(key, both);
    } else {
      to.set(key, value);
    }
  }
}

// Asks the given instance, or else a filter made just for this question if the class can be
// created. Where both sources have a value, the registered one wins. If just one source exists,
// its dictionary is returned itself, not a copy, so callers must not change it.
Ref<BWDictionary> customAttributesOf(const BWClass& c, const VLFilter* instance) {
  const auto made = instance || !c.create ? nullptr : Ref<BWObject>::adopt(c.create());
  const auto own = instance ? instance->customAttributes()
                   : made   ? static_cast<VLFilter*>(made.get())->customAttributes()
                            : nullptr;
  const auto registered = registeredAttributes(c.name);
  if (!own || !registered) return own ? own : registered;
  const auto both = as<BWDictionary>(own->copy());
  merge(*both, *registered);
  return both;
}

// Looks for a default in the custom attributes, then the declaration, then the well-known row, and
// goes through the same three for an identity value if none has one. An inputIntensity that
// declares neither gets 1, the row's default, and not 0, its identity.
Ref<BWObject> defaultOf(const VLFilterClassInfo::Input& i, const Ref<BWDictionary>& custom) {
  const VLInputDeclaration& d = *i.declaration;
  const VLInputDeclaration& known = wellKnown(d);
  const auto own = as<BWDictionary>((*custom)[d.key]);
  const auto first = [&](const char* key, const VLFilterValue& declared, const VLFilterValue& usual) {
    const auto value = (*own)[key];
    return value ? value : (declared ? declared : usual).object(d.className);
  };
  const auto value = first(kVLAttributeDefault, d.def, known.def);
  return value ? value : first(kVLAttributeIdentity, d.identity, known.identity);
}

// Custom categories replace the declared ones and are taken word for word. Filters that aren't
// ours get no additions, and VLFilter itself has no categories.
std::vector<std::string> classCategoriesForClass(const BWClass* c) {
  if (!isFilter(c) || c == &VLFilter::class_) return {};
  std::vector<std::string> categories;
  const auto given = (*customAttributesOf(*c))[kVLAttributeFilterCategories];
  if (auto* array = bwCast<BWArray>(given.get())) {
    for (const auto& word : *array) categories.push_back(word->description());
  } else {
    // A value that isn't an array is logged and then ignored, so the declared categories apply as
    // if none had been given.
    if (given)
      vl_logger_api().log(BWLog::Info, "%{public}s kVLAttributeFilterCategories for class %{public}s is not an array",
                          "+[VLFilterClassCategories classCategoriesForClass:]", c->name);
    // Unused places in the declaration are null. The others lack the prefix: "Blur" becomes
    // "VLCategoryBlur".
    for (const char* word : declarationOf(*c).categories)
      if (word) categories.push_back(std::string("VLCategory") + word);
  }
  if (!isOurs(*c)) return categories;

  // Returning here means that a filter of ours without categories is listed as private and gets no
  // further category.
  if (categories.empty()) return {kVLCategoryTavrinPrivate};
  // Filters that move pixels, and don't compute colours, also work for HDR.
  static constexpr const char* kAnyRange[] = {kVLCategoryGeometryAdjustment,
                                              kVLCategoryDistortionEffect,
                                              kVLCategoryTransition,
                                              kVLCategoryBlur,
                                              kVLCategorySharpen,
                                              kVLCategoryTileEffect};
  const auto has = [&](const char* word) { return std::ranges::find(categories, word) != categories.end(); };
  // The check keeps the category from appearing twice when the filter already lists it.
  if (std::ranges::any_of(kAnyRange, has) && !has(kVLCategoryHighDynamicRange))
    categories.push_back(kVLCategoryHighDynamicRange);
  return categories;
}

std::string_view shortInputKey(std::string_view key) {
  constexpr std::string_view kPrefix = "input";
  // "inputRadius" becomes "Radius", but a key that is just "input" stays whole, so the result is
  // empty only for an empty key.
  return key.starts_with(kPrefix) && key != kPrefix ? key.substr(kPrefix.size()) : key;
}

// Removes at most one prefix, and none that is the whole name. "VLHDRToneMap" loses "VL"; a space
// goes before the T, a capital followed by a small letter, and before the M, which follows one:
// "HDR Tone Map". A digit also starts a word after a small letter, so "inputColor0" becomes "Color
// 0", while "inputPoint10" stays together as "Point 10".
std::string spokenName(std::string_view name) {
  for (std::string_view prefix : {"VL", "SKF", "input"})
    if (name.starts_with(prefix) && name.size() > prefix.size()) {
      name.remove_prefix(prefix.size());
      break;
    }
  // Both tests are false past the end, so the loop may ask about i + 1 at the last letter. The
  // cast is needed because std::isupper and std::islower are undefined for negative values.
  const auto upper = [&](size_t i) { return i < name.size() && std::isupper(static_cast<unsigned char>(name[i])); };
  const auto lower = [&](size_t i) { return i < name.size() && std::islower(static_cast<unsigned char>(name[i])); };
  std::string text;
  for (size_t i = 0; i < name.size(); ++i) {
    // A word begins after a lower-case letter, and with the last capital before one.
    if (i && ((lower(i - 1) && !lower(i)) || (upper(i) && lower(i + 1)))) text += ' ';
    text += name[i];
  }
  return text;
}

static std::string displayNameOf(const BWClass& c) {
  // Only library classes get a spoken name. Classes of a system bundle are looked up there by
  // class name, and a class with neither shows its plain class name.
  if (c.library) return translated("Filters", c.name, spokenName(c.name));
  const auto bundle = systemFilterBundle(c.name);
  return bundle ? bundle->localizedString(c.name, c.name, "Filters") : c.name;
}

static Ref<BWDictionary> inputAttributes(const BWClass& c, const VLFilterClassInfo::Input& i,
                                         const Ref<BWDictionary>& custom) {
  const VLInputDeclaration& d = *i.declaration;
  auto attributes = declared(d);
  attributes->set(kVLAttributeClass, d.className);
  const std::string_view className = d.className, shortKey = shortInputKey(d.key);
  // Fills in a type from the class name only if neither the declaration nor the well-known row has
  // set one.
  if (c.library && !(*attributes)[kVLAttributeType]) {
    if (className == "VLColor") attributes->set(kVLAttributeType, kVLAttributeTypeColor);
    if (className == "VLImage") attributes->set(kVLAttributeType, kVLAttributeTypeImage);
  }
  if (c.library) {
    const auto usual = std::ranges::find(kUsualDescriptions, d.key, [](const auto& row) { return row.first; });
    const std::string about = translatedInput("Descriptions", c.name, d.key, d.about,
                                              usual == std::end(kUsualDescriptions) ? "" : usual->second);
    // An empty text must not replace a description that declared() has already set.
    if (!about.empty()) attributes->set(kVLAttributeDescription, about);
    attributes->set(kVLAttributeDisplayName, translatedInput("Keys", c.name, d.key, d.displayName, spokenName(d.key)));
  } else if (!d.displayName) {
    // Reached only for classes outside the library whose input declares no display name. The
    // bundle's table is asked for a key made of the class name, a dot and the input key; without a
    // bundle, the short key is shown.
    const auto bundle = systemFilterBundle(c.name);
    const std::string key = bwFormat("%s.%s", c.name, d.key);
    attributes->set(kVLAttributeDisplayName,
                    bundle ? bundle->localizedString(key, shortKey, "Filters") : std::string(shortKey));
    const std::string text = bundle ? bundle->localizedString(key + ".description", "", "Filters") : "";
    if (!text.empty()) attributes->set(kVLAttributeDescription, text);
  }
  // Comes last so that custom attributes override all that was set above, including translated
  // texts. Attributes that they don't mention stay.
  if (const auto own = as<BWDictionary>((*custom)[d.key])) attributes->addEntriesFrom(*own);
  return attributes;
}

Ref<BWDictionary> classAttributesForClass(const BWClass* c) {
  if (!isFilter(c)) return nullptr;
  auto all = make<BWDictionary>();
  // The base class is a filter but has nothing to describe, so it gets an empty dictionary, unlike
  // a class that is no filter, which gets nil.
  if (c == &VLFilter::class_) return all;
  const auto custom = customAttributesOf(*c);
  const auto add = [&](const char* key, Any standard) {
    const auto own = (*custom)[key];
    // An empty text, as in a plug-in's list, counts as missing.
    const bool isBlank = as<BWString>(own) && as<BWString>(own)->str().empty();
    all->set(key, own && !isBlank ? own : standard);
  };
  add(kVLAttributeFilterName, c->name);
  add(kVLAttributeFilterDisplayName, displayNameOf(*c));
  // Reads the class's own declaration and not declarationOf(), so a text about a base class is
  // never shown for a class derived from it.
  const auto* own = static_cast<const VLFilterDeclaration*>(c->declaration);
  const std::string about = own && own->about ? own->about : "";
  const std::string text = c->library ? translated("Descriptions", c->name, about) : about;
  add(kVLAttributeDescription, text.empty() ? nullptr : Any(text));
  auto categories = make<BWArray>();
  for (const auto& word : classCategoriesForClass(c)) categories->push_back(word);
  // Set directly and not through add(), as classCategoriesForClass() has already considered the
  // custom value. add() would put the raw value back, without the added categories and even if it
  // isn't an array.
  all->set(kVLAttributeFilterCategories, categories);
  if (isOurs(*c)) {
    add(kVLAttributeFilterAvailable_Pell, declarationOf(*c).pell);
    add(kVLAttributeFilterAvailable_Ossa, declarationOf(*c).ossa);
    const auto page = BWURL::fileURLWithPath(bwProductFile("filters.md"));
    add(kVLAttributeReferenceDocumentation, BWURL::URLWithString(page->absoluteString() + "#" + c->name));
  } else {
    add(kVLAttributeReferenceDocumentation, nullptr);
  }
  // Inputs share the dictionary with the filter's own attributes, each as a nested dictionary
  // under its key. The custom attributes are fetched once above and passed on, as fetching them
  // may create a filter.
  for (const auto& i : VLFilterClassInfo::of(*c).inputs) all->set(i.declaration->key, inputAttributes(*c, i, custom));
  return all;
}

Ref<BWDictionary> classAttributesForName(std::string_view name) {
  const BWClass* c = filterClassNamed(name);
  // Names without a class have just what was registered with them, returned as it is, with no
  // standard names or categories filled in.
  return c ? classAttributesForClass(c) : registeredAttributes(name);
}
