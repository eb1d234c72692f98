/*
 * Gives applications access to an internal image: a VLImage holds a reference to a VL::Image in
 * image_, and most methods forward to it. The factories return nil instead of wrapping nil. An
 * object without an internal image, as the default constructor makes, answers with zero, nil or an
 * empty rectangle. Extents aren't forwarded as they are, but rounded to whole pixels first.
 */
#include "Velorin/VLImage.h"

#include "Velorin/VLColor.h"
#include "Velorin/VLFilterShape.h"
#include "Velorin/image/leaf-options.h"
#include "core/log.h"
#include "core/print.h"
#include "core/settings.h"
#include "image/fill-image.h"

// The public formats have the same numbers as the internal ones.
#define VL_SAME_FORMAT(code, name, ...) static_assert(::kVLFormat##name == VL::kVLFormat##name);
// outputFormat() relies on this when it returns an internal format as a public one without
// converting it.
VL_PIXEL_FORMATS(VL_SAME_FORMAT)

BW_CLASS_IMPLEMENT(VLImage, BWObject)

VLImage::VLImage() = default;
VLImage::VLImage(Ref<VL::Image> image) : image_(std::move(image)) {}
// image_ is cleared inside the call, so that a last reference is dropped there and not by the
// member's own destructor.
VLImage::~VLImage() {
  // Released without recursion, because recipes can be very deep.
  if (image_) VL::Object::performDeferredRoot([this] { image_ = nullptr; });
}

Ref<VLImage> VLImage::imageWithInternalRepresentation(Ref<VL::Image> image) {
  return image ? make<VLImage>(std::move(image)) : nullptr;
}

Ref<VLImage> VLImage::imageWithColor(const Ref<VLColor>& color) {
  return color ? imageWithInternalRepresentation(make<VL::FillImage>(color->lxColor())) : nullptr;
}
Ref<VLImage> VLImage::withColorR(double r, double g, double b, double a) {
  return imageWithInternalRepresentation(
      make<VL::FillImage>(static_cast<float>(r), static_cast<float>(g), static_cast<float>(b), static_cast<float>(a)));
}
Ref<VLImage> VLImage::withEmptyClearColor() { return imageWithInternalRepresentation(make<VL::FillImage>()); }

// Each image is made at the first call and never freed, so the returned reference stays valid even
// while the process exits.
#define VL_SHARED_IMAGE(name, value)                       \
  const Ref<VLImage>& VLImage::name() {                    \
    static const auto& image = *new Ref<VLImage>((value)); \
    return image;                                          \
  }
VL_SHARED_IMAGE(emptyImage, withEmptyClearColor())
VL_SHARED_IMAGE(blackImage, imageWithColor(VLColor::blackColor()))
VL_SHARED_IMAGE(whiteImage, imageWithColor(VLColor::whiteColor()))
VL_SHARED_IMAGE(grayImage, imageWithColor(VLColor::grayColor()))
VL_SHARED_IMAGE(redImage, imageWithColor(VLColor::redColor()))
VL_SHARED_IMAGE(greenImage, imageWithColor(VLColor::greenColor()))
VL_SHARED_IMAGE(blueImage, imageWithColor(VLColor::blueColor()))
VL_SHARED_IMAGE(cyanImage, imageWithColor(VLColor::cyanColor()))
VL_SHARED_IMAGE(magentaImage, imageWithColor(VLColor::magentaColor()))
VL_SHARED_IMAGE(yellowImage, imageWithColor(VLColor::yellowColor()))
VL_SHARED_IMAGE(clearImage, imageWithColor(VLColor::clearColor()))

// An edge that extends less than a thousandth into a pixel adds no row or column.
static LXRect wholePixels(const LXRect& r) {
  // The inset comes before the rounding outwards: a right edge at 100.0005 moves to 99.9995 and
  // ends at 100, while one at 100.5 moves to 100.499 and ends at 101.
  constexpr double kOverhang = 0.001f;
  return LXRectIntegral(LXRectInset(r, kOverhang, kOverhang));
}
LXRect VLImage::extent() const { return image_ ? wholePixels(image_->extent()) : LXRect{}; }
// Returns the infinite rectangle for one pixel that is repeated infinitely: such an image is a colour, without a
// position.
static LXRect ofPicture(const LXRect& r) { return r.width <= 1 && r.height <= 1 ? LXRectInfinite : wholePixels(r); }
// The internal image is asked for its picture only if the extent is infinite; a finite extent is
// returned as it is. _extentThatRepeats() does the same with the unclamped extent.
LXRect VLImage::_extentOfPicture() const {
  const LXRect e = extent();
  return LXRectIsInfinite(e) ? ofPicture(image_->picture()) : e;
}
LXRect VLImage::_extentThatRepeats() const {
  const LXRect e = extent();
  return LXRectIsInfinite(e) ? ofPicture(image_->extent_unclamped()) : e;
}

Ref<VLFilterShape> VLImage::definition() const { return VLFilterShape::shapeWithRect(extent()); }

// Copied deeply, so that changes to the result don't reach the internal image, which other objects
// may share.
Ref<BWDictionary> VLImage::properties() const { return image_ ? dictionaryDeepCopy(image_->properties()) : nullptr; }
Ref<LXColorSpace> VLImage::colorSpace() const { return image_ ? image_->colorspace() : nullptr; }
Ref<LXColorSpace> VLImage::baseColorSpace() const { return image_ ? image_->baseColorspace() : nullptr; }
float VLImage::contentHeadroom() const { return image_ ? image_->headroom() : 0; }
bool VLImage::isOpaque() const { return image_ && image_->alpha_one(); }
VLFormat VLImage::outputFormat() const { return image_ ? image_->output_format() : 0; }
Ref<BWURL> VLImage::url() const { return image_ ? bwCast<BWURL>(image_->url()) : nullptr; }
Ref<BWObject> VLImage::userInfo() const { return image_ ? image_->user_info() : nullptr; }
// The info is kept in the internal image, so it is shared by every VLImage that wraps the same
// one.
void VLImage::setUserInfo(const Any& info) {
  if (image_) image_->set_user_info(info);
}
uint64_t VLImage::digest() const { return image_ ? image_->digest() : 0; }
uint64_t VLImage::recipeDigest() const { return image_ ? image_->recipe_digest() : 0; }
// No second object is made, so user info that is set through the copy shows in the original too.
Ref<BWObject> VLImage::copy() const { return self(); }
void VLImage::setValue(Any, std::string_view key) {
  vl_logger_api().log(BWLog::Error, "%{public}s not supported for keypath %{public}@.",
                      "-[VLImage setValue:forKeyPath:]", key);
}

std::string VLImage::description() const {
  return bwFormat("<VLImage: %p extent %s>", this, VLFilterShape::extentText(extent()));
}

std::string VLImage::debugDescription() const {
  // print_graph() writes to a FILE, so the text is collected through a stream and then returned as
  // a string.
  return VL::stream_to_string([this](FILE* f) {
           VL::fprintf(f, "%s\n", description());
           VL::Image::print_graph(image_.get(), f);
         })
      ->str();
}

void VLImage::printTree() const {
  VL::stream_to_file(VL_LOG_FILE(), [this](FILE* f) {
    VL::fprintf(f, "<VLImage: %p> printTree:\n", this);
    VL::Image::print_graph(image_.get(), f);
    VL::fprintf(f, "\n\n");
  });
}
