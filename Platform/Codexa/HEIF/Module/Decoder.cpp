/*
 * Reads HEIF files through libheif in two steps. The first lists the images that stand alone, the
 * primary one first, with their auxiliary images, thumbnails and metadata. The second decodes one
 * described picture into memory that the caller provides, and keeps the opened file in the
 * caller's object, so that further pictures don't need it parsed again. Both hold a LibraryUse,
 * which sets up libheif on first use, for as long as they call it. Files that can't be parsed give
 * false, while a lack of memory throws.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <new>
#include <optional>
#include <string_view>

#include "Context.h"
#include "StretchedAlpha.h"

namespace {

// Returns false for damaged files. Throws if there was no memory, because another attempt may succeed.
bool isGoodWithMemory(const heif_error& e) {
  // libheif reports an exceeded size limit with the same code as a failed allocation. Only the
  // subcode tells them apart, and a limit would be exceeded again on another attempt.
  if (e.code == heif_error_Memory_allocation_error && e.subcode != heif_suberror_Security_limit_exceeded)
    throw std::bad_alloc();
  return isGood(e);
}

// The context reads from the file's bytes without copying them, so they must stay in place for as
// long as it is used, also when it is kept between calls of decode.
Context open(codexa::File file) {
  Context context(heif_context_alloc());
  const bool good =
      isGoodWithMemory(heif_context_read_from_memory_without_copy(context.get(), file.data(), file.size(), nullptr));
  return good ? std::move(context) : nullptr;
}

// Frees the context that decode leaves with the caller, which may happen late. Once the process
// ends the guard is refused, and the context is left as it is.
void release(void* opened) {
  if (const BWExitGuard<heif_context> guard; guard) heif_context_free(static_cast<heif_context*>(opened));
}

// Metadata that several images of a file share.
class Album {
 public:
  // Reads each item only once, because many images may refer to it.
  codexa::SharedBytes metadata(const heif_image_handle* h, heif_item_id id) {
    // Creates an empty entry if there is none. Failed reads are kept as well, as an empty vector,
    // so they aren't repeated for the next image.
    auto& kept = metadata_[id];
    if (kept) return kept;
    std::vector<uint8_t> bytes(heif_image_handle_get_metadata_size(h, id));
    if (!bytes.empty() && !isGood(heif_image_handle_get_metadata(h, id, bytes.data()))) bytes.clear();
    return kept = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
  }

 private:
  std::map<heif_item_id, codexa::SharedBytes> metadata_;
};

void readMetadata(const heif_image_handle* h, codexa::HEIFPicture& p, Album& album) {
  // Both start as an empty vector, so that they are never null. If a file has several blocks of a
  // kind, the last one counts.
  p.exif = p.xmp = std::make_shared<const std::vector<uint8_t>>();
  std::vector<heif_item_id> ids(heif_image_handle_get_number_of_metadata_blocks(h, nullptr));
  heif_image_handle_get_list_of_metadata_block_IDs(h, nullptr, ids.data(), static_cast<int>(ids.size()));
  for (const heif_item_id id : ids) {
    const std::string_view type = heif_image_handle_get_metadata_type(h, id);
    const std::string_view content = heif_image_handle_get_metadata_content_type(h, id);
    if (type == "Exif")
      p.exif = album.metadata(h, id);
    else if (content == "application/rdf+xml")
      p.xmp = album.metadata(h, id);
  }
}

codexa::HEIFPicture describe(const heif_image_handle* h, uint32_t item, Album& album) {
  codexa::HEIFPicture p;
  p.item = item;
  // libheif returns signed numbers. Negative ones would become huge when converted to an unsigned
  // size.
  p.width = std::max(0, heif_image_handle_get_width(h));
  p.height = std::max(0, heif_image_handle_get_height(h));
  p.bits = heif_image_handle_get_luma_bits_per_pixel(h);
  // Also catches the negative result that libheif gives if the depth is unknown.
  if (p.bits < 8) p.bits = 8;
  p.kind.sample = p.bits > 8 ? LXSample::Integer16 : LXSample::Integer8;
  // An alpha image of another size than the picture counts too. It is brought to the picture's
  // size when decoding.
  if (heif_image_handle_has_alpha_channel(h) || alphaOfAnotherSize(h))
    p.kind.alpha = heif_image_handle_is_premultiplied_alpha(h) ? LXAlpha::Premultiplied : LXAlpha::Straight;
  readMetadata(h, p, album);
  return p;
}

void readRole(const heif_image_handle* master, const heif_image_handle* h, codexa::HEIFPicture& p) {
  const char* role = nullptr;
  if (isGood(heif_image_handle_get_auxiliary_type(h, &role)) && role) p.role = role;
  // The string belongs to libheif and is released only after it was copied above.
  if (role) heif_image_handle_free_auxiliary_types(h, &role);
  heif_item_id depth = 0;
  // Only the first depth image of the master is asked for, so any other auxiliary image keeps its
  // default range.
  if (heif_image_handle_get_list_of_depth_image_IDs(master, &depth, 1) != 1 || depth != p.item) return;
  const heif_depth_representation_info* info = nullptr;
  if (!heif_image_handle_get_depth_image_representation_info(master, p.item, &info) || !info) return;
  // The range can be given as distances or as disparities, and each pair is used only if both of
  // its ends are there.
  const bool far = info->has_z_near && info->has_z_far, apart = info->has_d_min && info->has_d_max;
  if (info->depth_representation_type == heif_depth_representation_type_uniform_Z && far)
    p.depth = {info->z_near, info->z_far, true};
  else if (info->depth_representation_type == heif_depth_representation_type_uniform_inverse_Z && far)
    p.depth = {1 / info->z_far, 1 / info->z_near};
  else if (apart)
    p.depth = {info->d_min, info->d_max};
  heif_depth_representation_info_free(info);
}

bool readAuxiliaries(const heif_image_handle* h, codexa::HEIFPicture& p, Album& album) {
  std::vector<heif_item_id> ids(
      heif_image_handle_get_number_of_auxiliary_images(h, LIBHEIF_AUX_IMAGE_FILTER_OMIT_ALPHA));
  // Alpha is left out because it belongs to the pixels of the picture itself.
  heif_image_handle_get_list_of_auxiliary_image_IDs(h, LIBHEIF_AUX_IMAGE_FILTER_OMIT_ALPHA, ids.data(),
                                                    static_cast<int>(ids.size()));
  for (const heif_item_id id : ids) {
    heif_image_handle* auxiliary = nullptr;
    if (!isGood(heif_image_handle_get_auxiliary_image_handle(h, id, &auxiliary))) continue;
    const Handle owner(auxiliary);
    p.auxiliaries.push_back(describe(auxiliary, id, album));
    // Tells handleOf that this item must be reached through its master.
    p.auxiliaries.back().master = p.item;
    readRole(h, auxiliary, p.auxiliaries.back());
  }
  return true;
}

// Items without a master are opened directly. The others are asked for from their master's handle,
// which is released here once the second handle exists.
Handle handleOf(heif_context* context, const codexa::HEIFPicture& p) {
  heif_image_handle* handle = nullptr;
  heif_context_get_image_handle(context, p.master ? p.master : p.item, &handle);
  if (!p.master || !handle) return Handle(handle);
  const Handle master(handle);
  heif_image_handle* beside = nullptr;
  // The description doesn't say whether the item is an auxiliary image or a thumbnail, so both are
  // tried. If neither fits, the handle is null and decode fails.
  if (!isGood(heif_image_handle_get_auxiliary_image_handle(handle, p.item, &beside)))
    heif_image_handle_get_thumbnail(handle, p.item, &beside);
  return Handle(beside);
}

// Copies `taken` of the four components of each pixel: the first ones, but alpha as the last if there are several.
// Samples of more than 8 bits are widened to 16.
void copyRow(const uint8_t* from, int width, int bits, size_t taken, uint8_t* to) {
  for (int x = 0; x < width; x++)
    for (size_t i = 0; i < taken; i++) {
      // For gray with alpha, two are taken: components 0 and 3. With four, all are taken in order.
      const size_t component = 4 * size_t(x) + (i > 0 && i + 1 == taken ? 3 : i);
      if (bits <= 8) {
        *to++ = from[component];
        continue;
      }
      uint16_t v;
      std::memcpy(&v, from + 2 * component, 2);
      // Repeats the highest bits in the gap, so that the largest value stays the largest: with 10
      // bits, 1023 becomes 65472 + 63 = 65535. A plain shift would leave white slightly dark.
      v = static_cast<uint16_t>(v << (16 - bits) | v >> (2 * bits - 16));
      std::memcpy(to, &v, 2);
      to += 2;
    }
}

// Converts the colours of a row from the range between `p.black` and `p.white` to the full range.
void stretch(uint8_t* row, int width, const codexa::HEIFPicture& p, int bits) {
  const LXPixelKind& kind = p.kind;
  const bool wide = kind.sampleBytes() > 1;
  // The range is given in steps of 8 bits, whatever the image's depth. With 8 bits a step is 1.
  // With 10 bits it is 65535 * 4 / 1023, about 256.2, so a black of 16 lies near 4100 in the
  // widened samples.
  const double largest = wide ? 65535 : 255, step = largest * std::exp2(bits - 8) / (std::exp2(bits) - 1);
  const double black = p.black * step, white = p.white * step;
  const auto all = [&]<class T>(T* samples) {
    // Alpha comes after the colours in each pixel and isn't touched.
    const size_t components = kind.components(), colors = kind.gray ? 1 : 3;
    for (size_t x = 0; x < static_cast<size_t>(width); x++)
      for (size_t i = 0; i < colors; i++) {
        T& v = samples[x * components + i];
        // With black at 16 and white at 235, 126 becomes 110 / 219 * 255, rounded to 128. Values
        // outside the range are cut off, as they would overflow the sample. White must be above
        // black.
        v = static_cast<T>(std::lround(std::clamp((v - black) / (white - black), 0.0, 1.0) * largest));
      }
  };
  wide ? all(reinterpret_cast<uint16_t*>(row)) : all(row);
}

}  // namespace

LibraryUse::LibraryUse() {
  // Checked before the first call into libheif.
  if (!guard_) throw std::bad_alloc();
  // Never undone: heif_deinit() in the application would otherwise remove the decoders and encoders.
  [[maybe_unused]] static const bool once = (heif_init(nullptr), decodeIntoGray(), addHEVCDecoder(), true);
}

std::vector<heif_item_id> standingAlone(heif_context* context) {
  std::vector<heif_item_id> ids(heif_context_get_number_of_top_level_images(context));
  heif_context_get_list_of_top_level_image_IDs(context, ids.data(), static_cast<int>(ids.size()));
  return ids;
}

bool describe(codexa::File file, uint32_t besideMain, std::vector<codexa::HEIFPicture>& pictures) {
  // Declared before the context, so that it is destroyed after it.
  const LibraryUse use;
  const Context context = open(file);
  if (!context) return false;
  heif_item_id primary = 0;
  heif_context_get_primary_image_ID(context.get(), &primary);
  std::vector<heif_item_id> ids = standingAlone(context.get());
  // Moves the primary image to the front and keeps the order of the others: 3, 5, 7 with 7 as the
  // primary one becomes 7, 3, 5.
  if (const auto first = std::find(ids.begin(), ids.end(), primary); first != ids.end())
    std::rotate(ids.begin(), first, first + 1);
  // This item is listed as an auxiliary image of the first picture instead, at the end of this
  // function.
  std::erase(ids, besideMain);
  Album album;
  for (const heif_item_id id : ids) {
    heif_image_handle* handle = nullptr;
    // An image that can't be opened is skipped, so the rest of the file stays readable.
    if (!isGood(heif_context_get_image_handle(context.get(), id, &handle))) continue;
    const Handle owner(handle);
    // Images without a size are left out, because nothing limits what they cost.
    if (heif_image_handle_get_width(handle) < 1 || heif_image_handle_get_height(handle) < 1) continue;
    pictures.push_back(describe(handle, id, album));
    if (!readAuxiliaries(handle, pictures.back(), album)) return false;
    // Asks for one thumbnail at most. Without any, the field keeps its initial value.
    heif_image_handle_get_list_of_thumbnail_IDs(handle, &pictures.back().thumbnail, 1);
  }
  heif_image_handle* beside = nullptr;
  if (besideMain && !pictures.empty()) heif_context_get_image_handle(context.get(), besideMain, &beside);
  const Handle owner(beside);
  // Goes before the other auxiliary images. Its master stays unset, so decode opens it directly by
  // its own number.
  if (beside) pictures[0].auxiliaries.insert(pictures[0].auxiliaries.begin(), describe(beside, besideMain, album));
  return !pictures.empty();
}

bool decode(codexa::File file, const codexa::HEIFPicture& p, const codexa::MakePixels& make, codexa::OpenHEIF& opened) {
  const LibraryUse use;
  // Reuses the file that an earlier call has opened. If opening fails, the pointer stays null, and
  // the next call tries again.
  if (!opened) opened = {open(file).release(), release};
  auto* const context = static_cast<heif_context*>(opened.get());
  const Handle handle = context ? handleOf(context, p) : nullptr;
  if (!handle) return false;
  // Limits what libheif may allocate. A grid has its size a second time, in its data, so its limit goes by the file's
  // length. Auxiliary images and thumbnails must be as small as described.
  constexpr double kLargestBlock = 64;
  const double told = kLargestBlock + std::max(p.width, p.height);
  // libheif's limit applies to each side, hence the root of the number of pixels. A thumbnail
  // described as 320 × 240 gets 320 + 64 = 384.
  const double side = p.master ? told : std::max(std::sqrt(codexa::mostHEIFPixels(file.size())), told);
  heif_context_set_maximum_image_size_limit(context,
                                            static_cast<int>(std::min(side, double{codexa::kLongestHEIFSide})));
  const BWOwned<heif_decoding_options, heif_decoding_options_free> options(heif_decoding_options_alloc());
  // Makes libheif report an error for damage that it would otherwise pass over.
  options->strict_decoding = 1;
  // Declared outside the condition, so that it lasts to the end of the function and also covers
  // the decoding of a separate alpha image.
  std::optional<HEVCOnThisThread> alone;
  if (p.oneByOne) {
    heif_context_set_max_decoding_threads(context, 0);
    alone.emplace();
  }
  // Gray images are decoded as RGB, too: for grids, libheif offers nothing else.
  const bool wide = p.bits > 8;
  heif_image* decoded = nullptr;
  const heif_error result =
      heif_decode_image(handle.get(), &decoded, heif_colorspace_RGB,
                        wide ? heif_chroma_interleaved_RRGGBBAA_LE : heif_chroma_interleaved_RGBA, options.get());
  if (!isGoodWithMemory(result)) return false;
  const Image image(decoded);
  int stride = 0;
  const uint8_t* plane = heif_image_get_plane_readonly(decoded, heif_channel_interleaved, &stride);
  // Some phones code thumbnails with green rows below the image, which are cut off here.
  const int wholeWidth =
      std::min(heif_image_get_width(decoded, heif_channel_interleaved), heif_image_handle_get_width(handle.get()));
  const int wholeHeight =
      std::min(heif_image_get_height(decoded, heif_channel_interleaved), heif_image_handle_get_height(handle.get()));
  const int bits = heif_image_get_bits_per_pixel_range(decoded, heif_channel_interleaved);
  // The caller's samples have the size that was described. If the decoded depth is on the other
  // side of 8 bits, the rows would be copied with the wrong sample size.
  if (!plane || wholeWidth < 1 || wholeHeight < 1 || bits > 16 || (bits > 8) != wide) return false;
  codexa::HEIFCrop::Area area{0, 0, static_cast<size_t>(wholeWidth), static_cast<size_t>(wholeHeight)};
  // The crop is only applied to images with a master, and takes into account whether libheif has
  // already cropped the image.
  if (p.master) area = p.crop.of(area.width, area.height, isCropped(handle.get()));
  const int width = static_cast<int>(area.width), height = static_cast<int>(area.height);
  // Prepared before the caller is asked for memory, so that damaged alpha fails without any pixels
  // having been made.
  const StretchedAlpha alpha(handle.get(), width, height, p.crop, *options);
  if (alpha.isDamaged()) return false;
  size_t rowBytes = 0;
  // The caller also sets the distance between rows here, which may be more than a row needs. Null
  // ends the decoding.
  uint8_t* pixels = make(width, height, rowBytes);
  if (!pixels) return false;
  // Skips the rows and columns that are cut off. A pixel has four components, so 8 or 4 bytes.
  plane += area.top * static_cast<size_t>(stride) + area.left * (wide ? 8 : 4);
  for (int y = 0; y < height; y++) {
    copyRow(plane + ptrdiff_t{y} * stride, width, bits, p.kind.components(), pixels + y * rowBytes);
    // A black of zero means that there is nothing to stretch. This works on samples already
    // widened by copyRow, so it must come after it.
    if (p.black > 0) stretch(pixels + y * rowBytes, width, p, bits);
    // Comes after copyRow, which has written an alpha component of its own for each pixel.
    if (p.kind.alpha != LXAlpha::None) alpha.fill(y, pixels + y * rowBytes, p.kind);
  }
  return true;
}
