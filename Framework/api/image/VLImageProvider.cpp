// Images whose pixels a block delivers, tile by tile.
#include "Velorin/VLImageProvider.h"

#include "Basework/Array.h"
#include "Basework/Null.h"
#include "Quarn/Device.h"
#include "Velorin/VLVector.h"
#include "Velorin/image/leaf-options.h"
#include "Work/OutsideQueues.h"
#include "core/log.h"
#include "image/pixel-images.h"
#include "image/source-images.h"

// Fills the first %{public}s of the messages that giveUp() logs, so each format string passed
// there has to begin with that placeholder.
static constexpr const char* kMethod =
    "-[VLImage(VLImageProvider) _initWithImageProvider:width:height:format:colorSpace:surfaceCache:options:]";

namespace {
struct Refused {};  // thrown after the reason was logged
}  // namespace

// Leaves helpers at any depth by throwing, and the handler of providedImage() turns that into a
// null image. A helper that calls this must therefore run inside providedImage(), or the exception
// goes on to the application.
template <class... A>
[[noreturn]] static void giveUp(const char* format, const A&... a) {
  complain(format, kMethod, a...);
  throw Refused{};
}

// The largest tile that fits into a texture of every device.
static size_t maximumSafeTileSize() {
  // Worked out on the first call and kept, so a device that is added later doesn't change the
  // result.
  static const size_t size = [] {
    // 0 stands for "no device seen yet". Without any device it is also the result, which chosen()
    // in tileSize() then treats as no request.
    uint64_t least = 0;
    for (const auto& device : QRNCopyAllDevices()) {
      const uint64_t most = std::min(device->maxTextureWidth2D(), device->maxTextureHeight2D());
      least = least ? std::min(least, most) : most;
    }
    return least;
  }();
  return size;
}

// The standard width or height of tiles, for an image of that width or height.
static size_t usualTile(size_t length) { return length < 1024 ? length : 512; }

// Turns the option into one tile size: a missing option means the whole image, BWNull the usual
// size, a number a square, and an array or vector a width and a height. For an image of 3000 by
// 800 pixels, BWNull gives tiles of 512 by 800.
static ISize tileSize(const Ref<BWObject>& option, ISize image) {
  // Compares as doubles before the cast, so a huge number is cut to the image instead of
  // overflowing. Below 1, and for NaN, the usual length applies; 256.7 becomes 256.
  const auto chosen = [](double asked, size_t length) {
    return asked >= 1 ? static_cast<size_t>(std::min(asked, static_cast<double>(length))) : usualTile(length);
  };
  // tileGrid() compares the result with the image size, and equality means that there is no grid.
  if (!option) return image;
  if (option->isKindOf<BWNull>()) return {usualTile(image.width), usualTile(image.height)};
  // Any other string goes on to the type checks below and is refused there.
  if (const auto text = as<BWString>(option); text && text->str() == kVLImageProviderMaximumTileSize) {
    const auto most = static_cast<double>(maximumSafeTileSize());
    return {chosen(most, image.width), chosen(most, image.height)};
  }
  // A plain number sets both sides. For an array or a vector, both values are replaced below.
  double width = option->doubleValue(), height = width;
  if (const auto pair = as<BWArray>(option)) {
    width = (*pair)[0]->doubleValue();
    height = (*pair)[1]->doubleValue();
  } else if (const auto vector = as<VLVector>(option)) {
    width = vector->X();
    height = vector->Y();
  } else if (!option->isKindOf<BWNumber>()) {
    giveUp("%{public}s kVLImageProviderTileSize value is not a BWNumber, BWArray, VLVector, or BWNull.");
  }
  return {chosen(width, image.width), chosen(height, image.height)};
}

// The widths of the columns, or the heights of the rows, that cover so many pixels.
static std::vector<uint64_t> tileLengths(const Ref<BWObject>& option, const char* key, size_t length) {
  // A missing array means a single tile in this direction, so an application may give widths
  // without heights or the other way round.
  if (!option) return {length};
  const auto* array = bwCast<BWArray>(option.get());
  if (!array) giveUp("%{public}s %{public}s value present but not an BWArray.", key);
  std::vector<uint64_t> lengths;
  uint64_t sum = 0;
  // Entries are checked before those beyond the image are ignored, so a bad entry refuses the
  // image even where its tile wouldn't be used.
  for (const auto& entry : *array) {
    if (!entry->isKindOf<BWNumber>())
      giveUp("%{public}s %{public}s is an BWArray but a non-BWNumber entry was found.", key);
    // A length of 0 would also keep the loop that fills up the rest from ending.
    if (entry->integerValue() < 1) giveUp("%{public}s %{public}s has an entry that is less than or equal to 0.", key);
    if (sum >= length) continue;  // ignores tiles beyond the image
    // Cut to the whole length, not to what is left, so the last tile may reach past the image. As
    // sum is still below length here, it stays below twice the length and can't overflow.
    lengths.push_back(std::min(static_cast<uint64_t>(entry->integerValue()), uint64_t{length}));
    sum += lengths.back();
  }
  // Happens for an empty array only: length is at least 1, so the first entry is always taken.
  if (lengths.empty()) return {length};
  // Repeats the last tile until the image is covered. A length of 1000 with the entries 300 and
  // 200 gives 300, 200, 200, 200, 200, which is 1100 together.
  for (; sum < length; sum += lengths.back()) lengths.push_back(lengths.back());
  return lengths;
}

// An empty grid means that the image is one tile. Arrays of widths or heights take precedence over
// a tile size.
static VL::TileGrid tileGrid(const BWDictionary* options, ISize image, VL::PixelFormat format) {
  if (!options) return {};
  const auto widths = (*options)[kVLImageProviderTileWidthArray], heights = (*options)[kVLImageProviderTileHeightArray];
  // Evaluated even if arrays are given, so a tile size of a wrong type refuses the image in that
  // case too.
  const ISize tile = tileSize((*options)[kVLImageProviderTileSize], image);
  // No tile ends between two pixels that share chroma.
  const auto across = [&](uint64_t width) { return VL::format_is_ycc_422(format) ? width + width % 2 : width; };
  if (widths || heights) {
    std::vector<uint64_t> columns = tileLengths(widths, kVLImageProviderTileWidthArray, image.width);
    // Rounding only enlarges columns, from 5 to 6 for example, so together they still cover the
    // width.
    std::ranges::transform(columns, columns.begin(), across);
    return VL::Tileable::TileRectGridMakeFromWidthAndHeightArrays(
        columns, tileLengths(heights, kVLImageProviderTileHeightArray, image.height));
  }
  // Compared before the width is rounded up. Otherwise a 4:2:2 image of odd width would get a grid
  // although one tile holds it.
  if (tile == image) return {};
  return VL::Tileable::TileRectGridMakeEqualSizedTilesWithImageSize(across(tile.width), tile.height, image.width,
                                                                    image.height);
}

// Without alpha, or if the application says that alpha is one, the result is opaque and clearEdges
// has no effect.
static VL::AlphaMode providerAlpha(VL::PixelFormat format, const BWDictionary* options, bool clearEdges) {
  using enum VL::AlphaMode;
  if (!VL::format_has_alpha(format) || optionBool(options, {kVLImageAlphaOne}, false)) return Opaque;
  // The format only supplies the default here; an explicit option wins over it.
  const bool premultiplied = optionBool(options, {kVLImagePremultiplied}, !VL::format_has_unpremul_alpha(format));
  return alphaMode(premultiplied ? Premultiplied : Unpremultiplied, clearEdges);
}

// An application's provider has fewer options than other sources, and any number but 0 sets a flag.
static LeafOptions clientOptions(const BWDictionary* options) {
  const auto set = [&](const char* key) { return optionBool(options, {key}, false); };
  LeafOptions o;
  // The one flag that is on when the option is missing.
  o.flipped = optionBool(options, {kVLImageFlipped}, true);
  o.clearEdges = set(kVLImageEdgesAreClear);
  o.modes.edge = set(kVLImageClampToEdge) ? VL::EdgeMode::Clamp : VL::EdgeMode::Black;
  o.modes.nearest = set(kVLImageNearestSampling);
  o.modes.cache = set(kVLImageCacheHint);
  // Clamping takes precedence over repeating, so the message appears only if the application asked
  // for repeating alone. The image is made in any case, with black edges.
  if (set(kVLImageEdgeRepeat) && !set(kVLImageClampToEdge))
    vl_logger_api().log(BWLog::Default, "VLImage kVLImageEdgeRepeat not supported.");
  o.digest = getContentDigestFromOptions(options);
  o.takeCompanions(options);
  if (options) {
    o.properties = as<BWDictionary>((*options)[kVLImageProperties]);
    o.headroom = (*options)[kVLImageContentHeadroom]->floatValue();
  }
  return o;
}

// The common end of the paths for blocks, provider objects, bitmaps and surfaces with three
// planes. It is a function try block, so a refusal in providerAlpha(), tileGrid() or any other
// step ends in the handler at the bottom and gives null.
Ref<VLImage> providedImage(VLImage::ProviderBlock provider, ISize size, VLFormat code, const Ref<LXColorSpace>& space,
                           const Ref<BWDictionary>& options, LeafOptions o, bool surfaceCache) try {
  // An empty block, a side of 0 or a side above 2147483647 gives null without a message. The
  // helpers below rely on sides of at least 1.
  constexpr size_t kLargest = INT32_MAX;
  if (!provider || !size.width || !size.height || size.width > kLargest || size.height > kLargest) return nullptr;
  VL::PixelFormat format = VL::format_modernize(code, kMethod);
  if (!VL::format_is_supported_source_provider(format))
    giveUp("%{public}s format %{public}s is not supported.", VL::name_for_format(format));

  // Replaces whatever alpha mode the caller put into o. It needs the modernized format, so it
  // can't move above the format checks.
  o.modes.alpha = providerAlpha(format, options.get(), o.clearEdges);
  // The provider's own digest key counts only if the caller found no digest under the general one.
  if (!o.digest) o.digest = getContentDigestFromOptions(options.get(), kVLImageProviderContentDigest);
  VL::Provider source{.name = as<BWString>((*options)[kVLImageProviderName])->str(),
                      .size = size,
                      .grid = tileGrid(options.get(), size, format),
                      .format = VL::format_for_codes_of(VL_NO_CM() ? nullptr : space, format),
                      .sharesFrames = surfaceCache,
                      .memory = o.memory};
  // The block has no parameter for a plane, so it is called for plane 0 and requests for other
  // planes write nothing. The provider is moved from here, which is why it was tested above.
  source.write = [provider = work::destroyedOutsideQueues(std::move(provider))](
                     void* memory, uint64_t plane, uint64_t rowBytes, uint64_t x, uint64_t y, uint64_t w, uint64_t h) {
    if (plane == 0) (*provider)(memory, rowBytes, x, y, w, h);
  };
  const auto leaf = make<VL::ProviderImage>(std::move(source), o.digest, o.headroom,
                                            (*options)[kVLImageYCCMatrix]->intValue(), o.properties, o.modes);
  // Goes with the format field of the source, which leaves out the colour space under the same
  // condition. The leaf is then finished without any colour conversion.
  if (VL_NO_CM()) return finishedLeaf(leaf, size, nullptr, o);
  return finishedLeaf(VL::with_codes_for(space, leaf, VL::Curve::Encode, format), size, space, o);
} catch (const Refused&) {
  return nullptr;
}

Ref<VLImage> VLImage::withImageProvider(ProviderBlock provider, size_t width, size_t height, VLFormat format,
                                        const Ref<LXColorSpace>& space, const Ref<BWDictionary>& options) {
  return providedImage(std::move(provider), {width, height}, format, space, options, clientOptions(options.get()));
}

// Wraps the object in a block and then takes the same path as a plain block. The user info is
// looked up once, here, and handed to each call.
Ref<VLImage> VLImage::imageWithImageProvider(const Ref<VLImageProvider>& provider, size_t width, size_t height,
                                             VLFormat format, const Ref<LXColorSpace>& space,
                                             const Ref<BWDictionary>& options) {
  if (!provider)
    return refuse("%{public}s provider does not implement provideImageData:bytesPerRow:origin::size::userInfo:.",
                  "-[VLImage(VLImageProvider) initWithImageProvider:size::format:colorSpace:options:]");
  const auto own = editableOptions(options);
  // An application that gives no name gets the class name of its provider.
  if (!(*own)[kVLImageProviderName]) own->set(kVLImageProviderName, provider->isa().name);
  const auto block = [provider, userInfo = (*own)[kVLImageProviderUserInfo]](void* memory, size_t rowBytes, size_t x,
                                                                             size_t y, size_t w, size_t h) {
    if (VL_LOG_IMAGE_PROVIDER())
      vl_logger_api().log(BWLog::Default, "VLImageProvider <%{public}s %p> %zux%zu at %zu,%zu", provider->isa().name,
                          provider.get(), w, h, x, y);
    provider->provideImageData(memory, rowBytes, x, y, w, h, userInfo);
  };
  // A provider that answers true to providesImageTexture() turns off the sharing of frames.
  return providedImage(block, {width, height}, format, space, own, clientOptions(own.get()),
                       !provider->providesImageTexture());
}

Ref<VLImage> VLImage::imageWithImageProvider(const Ref<VLImageProvider>& provider, const Any& userInfo, LXSize size,
                                             VLFormat format, bool flipped, const Ref<LXColorSpace>& space) {
  // Cuts fractions, so 640.9 becomes 640. Negative lengths become 0, for which providedImage()
  // returns null.
  const auto whole = [](double length) { return static_cast<size_t>(BWNumber::truncated(std::max(length, 0.0))); };
  return imageWithImageProvider(provider, whole(size.width), whole(size.height), format, space,
                                {{kVLImageProviderUserInfo, userInfo}, {kVLImageFlipped, flipped}});
}
