#include "Codexa/PicturesOnDemand.h"

#include <algorithm>
#include <list>
#include <map>
#include <mutex>
#include <set>

#include "Codexa/DecodedPixels.h"
#include "Codexa/FileError.h"
#include "Codexa/ImageRows.h"
#include "Work/Events.h"
#include "Work/Limits.h"

namespace {

// A cache of the pixels that were decoded last, because a render asks for an image tile by tile. Removing an entry
// allocates no memory, since that also happens when there is none left.
class LatestPixels {
 public:
  LatestPixels() {
    work::onMemoryPressure([this] { letPass(); });
  }
  Ref<LXImage> of(const void* picture) {
    const std::lock_guard guard(lock_);
    const auto found = std::ranges::find(all_, picture, &Entry::picture);
    return found == all_.end() ? nullptr : found->pixels;
  }
  void add(const void* picture, const Ref<LXImage>& pixels) {
    std::list<Entry> released;  // destroyed after unlocking
    const std::lock_guard guard(lock_);
    const uint64_t bytes = bytesOf(pixels);
    const bool again = scopes_ && !decoded_.insert(picture).second;
    const bool stays = again && staying_ + bytes <= work::idleMemory();
    all_.push_back({picture, pixels, stays});
    (stays ? staying_ : passing_) += bytes;
    makeRoom(released);
  }
  void forget(const void* picture) {
    std::list<Entry> released;
    const std::lock_guard guard(lock_);
    decoded_.erase(picture);
    if (const auto found = std::ranges::find(all_, picture, &Entry::picture); found != all_.end())
      release(found, released);
  }

  void beginScope() {
    const std::lock_guard guard(lock_);
    scopes_++;
  }
  void endScope() {
    {
      const std::lock_guard guard(lock_);
      if (--scopes_) return;
      decoded_.clear();
    }
    letPass();
  }

 private:
  // The limit for entries whose `stays` is false. The newest one may be larger.
  static constexpr uint64_t kMostBytes = 256 << 20;
  struct Entry {
    const void* picture;
    Ref<LXImage> pixels;
    bool stays;  // keep the pixels until the last LXBandByBandScope ends, or memory runs short
  };
  static uint64_t bytesOf(const Ref<LXImage>& image) { return image->bytesPerRow() * image->height(); }
  void letPass() {
    std::list<Entry> released;
    const std::lock_guard guard(lock_);
    for (Entry& e : all_) e.stays = false;
    passing_ += std::exchange(staying_, 0);
    makeRoom(released);
  }
  void release(std::list<Entry>::iterator entry, std::list<Entry>& to) {
    (entry->stays ? staying_ : passing_) -= bytesOf(entry->pixels);
    to.splice(to.end(), all_, entry);
  }
  void makeRoom(std::list<Entry>& released) {
    for (auto next = all_.begin(); passing_ > kMostBytes && next != std::prev(all_.end());)
      if (const auto entry = next++; !entry->stays) release(entry, released);
  }

  std::mutex lock_;
  std::list<Entry> all_;                // the newest last
  uint64_t passing_ = 0, staying_ = 0;  // bytes of the entries whose `stays` is false, and true
  size_t scopes_ = 0;
  std::set<const void*> decoded_;  // images decoded since the first LXBandByBandScope that is still open
};
LatestPixels& latest() {
  static auto& pixels = *new LatestPixels;
  return pixels;
}

// False if the decoded image differs from what the file's header announced.
bool isOf(const LXPictureForm& form, const Ref<LXImage>& image) {
  return image->width() == form.width && image->height() == form.height && LXPixelKindOf(image) == form.kind;
}

class Picture : public std::enable_shared_from_this<Picture> {
 public:
  Picture(const LXPictureForm& form, LXDecode decode) : form_(form), decode_(std::move(decode)) {}
  ~Picture() { latest_.forget(this); }
  Picture(const Picture&) = delete;
  Picture& operator=(const Picture&) = delete;

  // Decodes the pixels if they aren't cached. Other threads wait meanwhile.
  Ref<LXImageProvider> pixels() {
    const std::lock_guard guard(lock_);
    // A damaged file isn't decoded again, because writers ask up to three times. Memory may be free the next time.
    if (error_ && error_->code() != kLXImageErrorNoMemory) return nullptr;
    auto image = latest_.of(this);
    error_ = nullptr;
    if (!image && (image = decode_(&error_))) {
      if (isOf(form_, image))
        latest_.add(this, image);
      else
        image = LXImageFail(&error_, kLXImageErrorDamaged, "The file holds another picture than it says.");
    }
    if (error_) LXImageFail(nullptr, LXImageError(error_->code()), error_->localizedDescription());
    return image->imageProvider();
  }
  Ref<BWError> error() {
    const std::lock_guard guard(lock_);
    return error_;
  }

  // Returns a reduced image, which is itself decoded on demand. Decoding it doesn't add the
  // full-size pixels to the cache.
  Ref<LXImage> smaller(const LXImageSquares& squares) {
    if (squares.side < 2 || squares.side > kLargestSquare || !LXCanReduceLight(form_.kind, form_.space)) return nullptr;
    if (std::min(form_.width, form_.height) <= (kSmallest - 1) * squares.side) return nullptr;
    const LXPixelKind kind{LXSample::Integer16, form_.kind.gray, LXAlpha::None};
    const LXPictureForm form{squares.width, squares.height, kind, form_.space};
    const std::lock_guard guard(lock_);
    auto& made = smaller_[squares];
    if (!made)
      made = LXPictureOnDemand(
          form, [squares, of = form_, own = weak_from_this(), decode = decode_](Ref<BWError>* error) -> Ref<LXImage> {
            const auto whole = own.lock();
            auto image = whole ? latest().of(whole.get()) : nullptr;
            if (!image) image = decode(error);
            return image && isOf(of, image) ? LXImageCreateWithReducedLight(image, squares) : nullptr;
          });
    return made;
  }

 private:
  // The image is only reduced here to at least kSmallest pixels on each side, by averaging squares whose side is at
  // most kLargestSquare.
  static constexpr size_t kSmallest = 16, kLargestSquare = 32;
  // Obtained by the constructor, because the first call of latest() allocates, which the destructor must not.
  LatestPixels& latest_ = latest();
  const LXPictureForm form_;
  const LXDecode decode_;
  std::mutex lock_;
  Ref<BWError> error_;  // of the last decoding
  std::map<LXImageSquares, Ref<LXImage>> smaller_;
};

Ref<LXImage> imageOf(const LXPictureForm& form, const std::shared_ptr<Picture>& picture) {
  LXImageProviderCallbacks callbacks;
  callbacks.copyImageBlockSet = [picture](LXImageProvider&, const LXRect& rect, const Ref<BWDictionary>& options) {
    return LXImageProviderCopyImageBlockSetWithOptions(picture->pixels(), rect, options);
  };
  callbacks.copyPlexa = [picture](LXImageProvider&, const Ref<BWDictionary>& options) {
    return LXImageProviderCopyPlexa(picture->pixels(), options);
  };
  callbacks.copySmaller = [picture](LXImageProvider&, const LXImageSquares& squares) {
    return picture->smaller(squares);
  };
  callbacks.error = [picture] { return picture->error(); };
  return LXImageWithPixels(form.width, form.height, form.kind, form.space, std::move(callbacks));
}

}  // namespace

Ref<LXImage> LXPictureOnDemand(const LXPictureForm& form, LXDecode decode) {
  return imageOf(form, std::make_shared<Picture>(form, std::move(decode)));
}

Ref<LXImage> LXPictureOnDemand(const Ref<LXImage>& decoded, LXDecode again) {
  const LXPictureForm form{decoded->width(), decoded->height(), LXPixelKindOf(decoded), decoded->colorSpace()};
  const auto picture = std::make_shared<Picture>(form, std::move(again));
  latest().add(picture.get(), decoded);
  return imageOf(form, picture);
}

LXBandByBandScope::LXBandByBandScope() { latest().beginScope(); }
LXBandByBandScope::~LXBandByBandScope() { latest().endScope(); }
