#pragma once
#include <functional>
#include <memory>
#include <optional>

#include "Basework/Array.h"
#include "Basework/AttributedString.h"
#include "Basework/Observers.h"
#include "Velorin/VLFilterDeclaration.h"
#include "Velorin/VLKernel.h"

class DQPixelBuffer;
class LXImageMetadata;

// A filter holds named inputs and makes images of them: recipes, as VLImage describes them. Inputs are set at any time;
// each call of outputImage() takes them as they are then. One filter is used by one thread at a time.
//
// A filter class is its inputs and one function. It is found by its name without more ado, and its defaults,
// attributes and archives follow from the declaration. To be listed in its categories it needs registerFilterName.
//
//   class SoftGlow : public VLFilter {
//     VL_FILTER(SoftGlow, VLFilter, .categories = {Stylize, StillImage}, .about = "Softens a picture.")
//     VL_INPUT(VLImage, inputImage);
//     VL_INPUT(BWNumber, inputAmount, .type = Scalar, .def = 0.5, .min = 0, .max = 1);
//
//     Ref<VLImage> output() override {
//       return inputImage->imageByApplyingFilter("VLGaussianBlur", {{"inputRadius", 8 * inputAmount->doubleValue()}});
//     }
//   };
class VLFilter : public BWObject {
 public:
  static BWClass class_;
  const BWClass& isa() const override { return class_; }
  using NilSafe = VLFilter;
  static VLFilter* nil() { return bwNil<VLFilter>(); }
  VLFilter();

  // With its defaults, and then the given inputs, set. Nil when there is no filter of that name.
  static Ref<VLFilter> filterWithName(std::string_view name);
  static Ref<VLFilter> filterWithName(std::string_view name, const Ref<BWDictionary>& inputs);
  static Ref<VLFilter> filterWithNameSetDefaults(std::string_view name, bool setDefaults);
  // As an older version of the filter computed; -1 for the current one.
  static Ref<VLFilter> filterWithNameCompatibilityVersion(std::string_view name, int version);

  // The development of a camera's RAW picture, driven by the keys of VLRAWFilter.h, which are also the options. Nil for
  // what can't be read.
  BW_EXPORT static Ref<VLFilter> filterWithImageURL(const Ref<BWURL>&, const Ref<BWDictionary>& options);
  BW_EXPORT static Ref<VLFilter> filterWithImageData(const Ref<BWData>&, const Ref<BWDictionary>& options);
  BW_EXPORT static Ref<VLFilter> filterWithDQPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& properties,
                                                         const Ref<BWDictionary>& options);
  BW_EXPORT static Ref<BWArray> supportedRawCameraModels();  // sorted; nil without the RAW module

  // Filters that something else than a class of their name makes. What the constructor answers is final.
  using Constructor = std::function<Ref<VLFilter>(std::string_view name)>;
  static void registerFilterName(std::string_view name, Constructor,
                                 const Ref<BWDictionary>& classAttributes = nullptr);
  static void unregisterFilterName(std::string_view name);
  // Called with each name that is registered, on a thread of the library, for as long as the result lives.
  [[nodiscard]] static std::shared_ptr<void> observeRegistrations(std::function<void(const std::string&)>);

  // The names of all filters that are in every one of the categories, sorted.
  static std::vector<std::string> filterNamesInCategories(const std::vector<std::string>& categories);
  static std::vector<std::string> filterNamesInCategory(std::string_view category) {
    return filterNamesInCategories({std::string(category)});
  }
  static std::vector<std::string> allCategories(bool withPrivate = false);
  static std::string localizedNameForFilterName(std::string_view name);
  static std::string localizedNameForCategory(std::string_view category);
  static std::string localizedDescriptionForFilterName(std::string_view name);
  static Ref<BWURL> localizedReferenceDocumentationForFilterName(std::string_view name);

  virtual const std::vector<std::string>& inputKeys() const;  // in the order of their declaration, parents' first
  virtual const std::vector<std::string>& outputKeys() const;
  // What there is to know of the filter, and under each input's key of that input.
  virtual Ref<BWDictionary> attributes() const;
  virtual void setDefaults();
  void setIdentity();  // inputs that change nothing, where there are such

  void setValue(Any value, std::string_view key) override;
  Ref<BWObject> valueForKey(std::string_view key) const override;
  virtual void setValueForUndefinedKey(Any value, std::string_view key);
  virtual Ref<BWObject> valueForUndefinedKey(std::string_view key) const;
  // Called after each change of the input, or of any input for "outputImage", for as long as the result lives.
  [[nodiscard]] std::shared_ptr<void> observe(std::string_view key, std::function<void()>);

  Ref<VLImage> outputImage();

  std::string name() const;  // by which filterWithName makes such a filter, unless another was set
  void setName(std::string_view);
  bool isEnabled() const;  // for those who chain filters; it changes nothing in the output
  void setEnabled(bool);
  Ref<BWObject> userInfo() const;
  void setUserInfo(const Any&);
  int compatibilityVersion() const;

  // Applies a kernel to arguments, over the extent that the options give, and asks regionOf which rectangle of each
  // image it reads.
  Ref<VLImage> apply(const Ref<VLKernel>&, const VLKernel::Arguments&, const Ref<BWDictionary>& options = nullptr);

  // Adjustments of a photo as its XMP metadata, and back. Filters say for themselves what they store; those of the
  // category XMPSerializable are stored as they are. The extent is the photo's. Crops and turns come back in the pixels
  // that they were made in, so edit and apply them at the same size. Nil when nothing can be stored, and no filters
  // from damaged data.
  static Ref<BWData> serializedXMPFromFilters(const std::vector<Ref<VLFilter>>&, const LXRect& inputImageExtent);
  static std::vector<Ref<VLFilter>> filterArrayFromSerializedXMP(const Ref<BWData>&, const LXRect& inputImageExtent);
  static Ref<VLFilter> filterWithString(std::string_view text);  // a line of that XMP: "VLExposureAdjust,EV=0.5"
  static Ref<BWArray> _propertyArrayFromFilters(const std::vector<Ref<VLFilter>>&, const LXRect& inputImageExtent);
  static std::vector<Ref<VLFilter>> _filterArrayFromProperties(const Ref<BWArray>&, const LXRect& inputImageExtent);
  static Ref<LXImageMetadata> _imageMetadataFromFilters(const std::vector<Ref<VLFilter>>&,
                                                        const LXRect& inputImageExtent);
  static std::vector<Ref<VLFilter>> _filterArrayFromImageMetadata(const Ref<LXImageMetadata>&,
                                                                  const LXRect& inputImageExtent);

  uint64_t hash() const override;
  Ref<BWObject> copy() const override;
  std::string description() const override;
  std::string debugDescription() const;
  Ref<BWAttributedString> debugGlimpseObject() const;  // a page about it; runs are "bold" or "code"
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

  // For filter classes.

  virtual Ref<VLImage> output() { return nullptr; }
  virtual bool isIdentity() { return false; }  // the inputs as they are leave the image as it is
  // Attributes that no declaration can hold, because they depend on the host; they go over the declared ones.
  virtual Ref<BWDictionary> customAttributes() const { return nullptr; }
  virtual int _defaultVersion() const { return 0; }
  virtual int _maxVersion() const { return 0; }  // 0 for filters that have always computed the same
  // The rectangle of a kernel's image argument that a rectangle of its result needs. `selector` is the name that the
  // kernel gives its own, or empty. Called on a copy of the filter, made when the kernel was applied.
  virtual std::optional<LXRect> regionOf(std::string_view selector, int index, const LXRect& dest, const Any& userInfo);
  // The metadata properties that describe it, nil for a filter without; and whether it could be set up from them.
  virtual Ref<BWArray> _outputProperties() const { return nullptr; }
  virtual bool _initFromProperties(const Ref<BWArray>&) { return false; }

  // The words of declarations: types, kinds of effect, other categories, sets of a user interface.
  static constexpr const char *Time = "Time", *Scalar = "Scalar", *Distance = "Distance", *Angle = "Angle",
                              *Boolean = "Boolean", *Integer = "Integer", *Count = "Count", *Position = "Position",
                              *Offset = "Offset", *Position3 = "Position3", *Rectangle = "Rectangle", *Color = "Color",
                              *OpaqueColor = "OpaqueColor", *Image = "Image", *Transform = "Transform";
  static constexpr const char *GeometryAdjustment = "GeometryAdjustment", *DistortionEffect = "DistortionEffect",
                              *Blur = "Blur", *Sharpen = "Sharpen", *ColorAdjustment = "ColorAdjustment",
                              *ColorEffect = "ColorEffect", *Stylize = "Stylize", *HalftoneEffect = "HalftoneEffect",
                              *TileEffect = "TileEffect", *Generator = "Generator", *Reduction = "Reduction",
                              *Gradient = "Gradient", *Transition = "Transition",
                              *CompositeOperation = "CompositeOperation";
  static constexpr const char *TavrinPrivate = "TavrinPrivate", *BuiltIn = "BuiltIn", *StillImage = "StillImage",
                              *Video = "Video", *Interlaced = "Interlaced", *NonSquarePixels = "NonSquarePixels",
                              *HighDynamicRange = "HighDynamicRange", *FilterGenerator = "FilterGenerator",
                              *LightingEffect = "LightingEffect", *XMPSerializable = "XMPSerializable";
  static constexpr const char *Basic = "Basic", *Intermediate = "Intermediate", *Advanced = "Advanced",
                              *Development = "Development";

 protected:
  ~VLFilter() override;
  void changed(std::string_view inputKey);  // tells observers

 private:
  template <class T>
  friend class VLInput;
  friend struct VLOutput;
  friend struct VLFilterClassInfo;
  friend class VLFilterInterposer;
  friend Ref<VLFilter> metaFilterForFilter(const Ref<VLFilter>& replacement, const Ref<VLFilter>& interposed);
  Ref<BWString> _serializedXMPString() const;
  struct State;  // what few filters have
  State& state();
  Ref<BWObject>& slot(ptrdiff_t offset) const;
  void declare(const VLInputDeclaration&, const void* input);
  void declare(const char* outputKey, VLOutput::Compute);
  // Keys that it lacks are the original's from then on.
  void standInFor(const Ref<VLFilter>& original);

  VLFilterClassInfo* discovery_;  // set only in the one that is made to read the declaration
  std::unique_ptr<State> state_;
};

template <class T>
VLInput<T>::VLInput(VLFilter* owner, const VLInputDeclaration& d) {
  static_assert(sizeof(VLInput) == sizeof(Ref<BWObject>));
  if (owner->discovery_) [[unlikely]]
    owner->declare(d, this);
}
inline VLOutput::VLOutput(VLFilter* owner, const char* key, Compute compute) {
  if (owner->discovery_) [[unlikely]]
    owner->declare(key, compute);
}

// The name of the class and of the one above it, then the members of VLFilterDeclaration. A class that gives none has
// those of the one above.
#define VL_FILTER(Self, Super, ...)                                                                           \
 public:                                                                                                      \
  using Self_ = Self;                                                                                         \
  static constexpr VLFilterDeclaration declaration_{__VA_ARGS__};                                             \
  static inline constinit BWClass class_{#Self, &Super::class_, &bwCreate<Self>, &declaration_, bwInLibrary}; \
  static inline const BWRegistrar registrar_{class_};                                                         \
  const BWClass& isa() const override { return class_; }
// The class and the key of an input, then the members of VLInputDeclaration.
#define VL_INPUT(Type, key_, ...)                                                                           \
  static constexpr VLInputDeclaration key_##_{.key = #key_, .className = #Type __VA_OPT__(, ) __VA_ARGS__}; \
  VLInput<Type> key_ { this, key_##_ }
// The class and the key of another output; the body that makes it follows: VL_OUTPUT(BWArray, outputPalette) { ... }
#define VL_OUTPUT(Type, key_)                                                                                          \
  [[no_unique_address]] VLOutput key_##_{this, #key_,                                                                  \
                                         [](VLFilter* f) -> Ref<BWObject> { return static_cast<Self_*>(f)->key_(); }}; \
  Ref<Type> key_()
