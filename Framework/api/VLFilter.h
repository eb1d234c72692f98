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

// A filter holds named inputs and makes images of them: recipes, as VLImage describes them. You can set inputs at any
// time; each call of outputImage() uses their current values. Filters aren't thread-safe.
//
// A filter class declares its inputs and overrides output(). filterWithName() then finds it by its name; defaults,
// attributes and archives follow from the declaration. To list the filter in its categories, call registerFilterName().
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

  // Make a filter with its default inputs, then set the given ones. Nil if there is no filter of that name.
  static Ref<VLFilter> filterWithName(std::string_view name);
  static Ref<VLFilter> filterWithName(std::string_view name, const Ref<BWDictionary>& inputs);
  static Ref<VLFilter> filterWithNameSetDefaults(std::string_view name, bool setDefaults);
  // Makes a filter that computes as an older version of it did; -1 for the current one.
  static Ref<VLFilter> filterWithNameCompatibilityVersion(std::string_view name, int version);

  // Make a filter that develops a camera's RAW file. VLRAWFilter.h has the keys of its inputs, which can also be given
  // as options. Nil if the data can't be read.
  BW_EXPORT static Ref<VLFilter> filterWithImageURL(const Ref<BWURL>&, const Ref<BWDictionary>& options);
  BW_EXPORT static Ref<VLFilter> filterWithImageData(const Ref<BWData>&, const Ref<BWDictionary>& options);
  BW_EXPORT static Ref<VLFilter> filterWithDQPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWDictionary>& properties,
                                                         const Ref<BWDictionary>& options);
  BW_EXPORT static Ref<BWArray> supportedRawCameraModels();  // sorted; nil without the RAW module

  // Registers a filter that a function makes, for names that no class has. If the function returns nil, there is no
  // such filter.
  using Constructor = std::function<Ref<VLFilter>(std::string_view name)>;
  static void registerFilterName(std::string_view name, Constructor,
                                 const Ref<BWDictionary>& classAttributes = nullptr);
  static void unregisterFilterName(std::string_view name);
  // Calls the function with each name that is registered from now on, on a thread of the library, until the returned
  // object is destroyed.
  [[nodiscard]] static std::shared_ptr<void> observeRegistrations(std::function<void(const std::string&)>);

  // Return the sorted names of the filters that are in all of the categories.
  static std::vector<std::string> filterNamesInCategories(const std::vector<std::string>& categories);
  static std::vector<std::string> filterNamesInCategory(std::string_view category) {
    return filterNamesInCategories({std::string(category)});
  }
  static std::vector<std::string> allCategories(bool withPrivate = false);
  static std::string localizedNameForFilterName(std::string_view name);
  static std::string localizedNameForCategory(std::string_view category);
  static std::string localizedDescriptionForFilterName(std::string_view name);
  static Ref<BWURL> localizedReferenceDocumentationForFilterName(std::string_view name);

  // In the order of declaration, those of base classes first.
  virtual const std::vector<std::string>& inputKeys() const;
  virtual const std::vector<std::string>& outputKeys() const;
  // Describes the filter and, under the key of each input, that input. VLConstants.h has the keys.
  virtual Ref<BWDictionary> attributes() const;
  virtual void setDefaults();
  void setIdentity();  // sets inputs to values that leave the image unchanged, if there are any

  void setValue(Any value, std::string_view key) override;
  Ref<BWObject> valueForKey(std::string_view key) const override;
  virtual void setValueForUndefinedKey(Any value, std::string_view key);
  virtual Ref<BWObject> valueForUndefinedKey(std::string_view key) const;
  // Calls the function after each change of the input, or of any input for "outputImage", until the returned object is
  // destroyed.
  [[nodiscard]] std::shared_ptr<void> observe(std::string_view key, std::function<void()>);

  Ref<VLImage> outputImage();

  std::string name() const;  // the name for filterWithName(), unless another was set
  void setName(std::string_view);
  bool isEnabled() const;  // for your own use; has no effect on the output
  void setEnabled(bool);
  Ref<BWObject> userInfo() const;
  void setUserInfo(const Any&);
  int compatibilityVersion() const;

  // Applies a kernel to arguments, over the extent that the options give. regionOf() returns the region of interest of
  // each image.
  Ref<VLImage> apply(const Ref<VLKernel>&, const VLKernel::Arguments&, const Ref<BWDictionary>& options = nullptr);

  // Store the adjustments of a photo as XMP metadata, and read them back. Each filter decides how it is stored; those
  // of the category XMPSerializable are stored with their inputs. The extent is that of the photo. Crops and rotations
  // are stored in pixels, so apply them to the photo at the same size. Nil if nothing can be stored, and no filters if
  // the data are damaged.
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
  Ref<BWAttributedString> debugGlimpseObject() const;  // a page for people; its runs are "bold" or "code"
  void encodeWithCoder(BWCoder&) const override;
  bool initWithCoder(BWCoder&) override;

  // The members below are for filter classes, which override them.

  virtual Ref<VLImage> output() { return nullptr; }
  virtual bool isIdentity() { return false; }  // whether the current inputs leave the image unchanged
  // Attributes that depend on the host, and so can't be declared. They override the declared ones.
  virtual Ref<BWDictionary> customAttributes() const { return nullptr; }
  virtual int _defaultVersion() const { return 0; }
  virtual int _maxVersion() const { return 0; }  // the newest version; 0 for filters that have always computed the same
  // Region of interest: returns the rectangle of image argument `index` that is needed to compute `dest`. `selector` is
  // the kernel's ROISelector(), or empty. Called on a copy of the filter, made when the kernel was applied.
  virtual std::optional<LXRect> regionOf(std::string_view selector, int index, const LXRect& dest, const Any& userInfo);
  // The metadata properties that describe the filter, nil if it has none. The second function sets the filter from
  // them, and returns whether it could.
  virtual Ref<BWArray> _outputProperties() const { return nullptr; }
  virtual bool _initFromProperties(const Ref<BWArray>&) { return false; }

  // Constants for declarations: types, kinds of effects, other categories, and levels of a user interface.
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
  void changed(std::string_view inputKey);  // notifies observers

 private:
  template <class T>
  friend class VLInput;
  friend struct VLOutput;
  friend struct VLFilterClassInfo;
  friend class VLFilterInterposer;
  friend Ref<VLFilter> metaFilterForFilter(const Ref<VLFilter>& replacement, const Ref<VLFilter>& interposed);
  Ref<BWString> _serializedXMPString() const;
  struct State;  // data that only few filters need
  State& state();
  Ref<BWObject>& slot(ptrdiff_t offset) const;
  void declare(const VLInputDeclaration&, const void* input);
  void declare(const char* outputKey, VLOutput::Compute);
  // Makes this filter stand in for the original: keys that it lacks are read from and written to the original.
  void standInFor(const Ref<VLFilter>& original);

  VLFilterClassInfo* discovery_;  // set only in the instance that is made to collect the declarations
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

// Takes the class and its base class, then the members of VLFilterDeclaration; without these the class has those of its
// base class.
#define VL_FILTER(Self, Super, ...)                                                                           \
 public:                                                                                                      \
  using Self_ = Self;                                                                                         \
  static constexpr VLFilterDeclaration declaration_{__VA_ARGS__};                                             \
  static inline constinit BWClass class_{#Self, &Super::class_, &bwCreate<Self>, &declaration_, bwInLibrary}; \
  static inline const BWRegistrar registrar_{class_};                                                         \
  const BWClass& isa() const override { return class_; }
// Takes the class and the key of an input, then the members of VLInputDeclaration.
#define VL_INPUT(Type, key_, ...)                                                                           \
  static constexpr VLInputDeclaration key_##_{.key = #key_, .className = #Type __VA_OPT__(, ) __VA_ARGS__}; \
  VLInput<Type> key_ { this, key_##_ }
// Takes the class and the key of another output. The body that computes it follows: VL_OUTPUT(BWArray, outputPalette) {
// ... }
#define VL_OUTPUT(Type, key_)                                                                                          \
  [[no_unique_address]] VLOutput key_##_{this, #key_,                                                                  \
                                         [](VLFilter* f) -> Ref<BWObject> { return static_cast<Self_*>(f)->key_(); }}; \
  Ref<Type> key_()
