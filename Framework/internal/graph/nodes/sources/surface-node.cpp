/*
 * Serves requests for parts of an application's surface with as little copying as it can.
 * surfaceForROI first hands on the surface itself if its rows are aligned and nearly all of it is
 * wanted, then tries a view into its memory, and last copies the part to a new surface with
 * aligned rows. The surface can be replaced or released while the node lives, but the format code
 * and the size remain those of construction.
 */
#include "graph/nodes/sources/surface-node.h"

#include <algorithm>
#include <cstring>

#include "Plexa/DeviceWork.h"
#include "Plexa/Layout.h"
#include "Plexa/SurfaceLock.h"
#include "core/hash.h"
#include "core/log.h"
#include "core/print.h"
#include "core/settings.h"
#include "core/timer.h"
#include "device/context.h"
#include "device/surface-cache.h"
#include "format/pixel-format-type.h"
#include "format/platform-format.h"
#include "surface/planes.h"

namespace VL {

// The base class reads the surface before it is moved, and code_ is declared after surface_, so it
// reads the member that is already set.
SurfaceNode::SurfaceNode(ImageIndex image, Ref<Plexa> surface, ImageLeafContentDigest digest, PixelFormat requested,
                         const SourceModes& modes)
    : LeafNode(image, digest, format_from_Plexa(surface), requested, {PlexaGetWidth(surface), PlexaGetHeight(surface)},
               modes),
      surface_(std::move(surface)),
      code_(PlexaGetPixelFormat(surface_)) {}

// Since code_ and the size aren't updated, the new surface has to match the old one in both.
void SurfaceNode::set_surface(ImageIndex image, ImageLeafContentDigest digest, Ref<Plexa> surface) {
  imageIndex_ = image;
  contentDigest_ = digest;
  surface_ = std::move(surface);
}

// Surfaces without separate planes report 0, which counts as one plane here.
int32_t SurfaceNode::plane_count() const {
  return std::max<int32_t>(static_cast<int32_t>(PlexaGetPlaneCount(surface_)), 1);
}

vec2 SurfaceNode::chroma_scale_fix() const {
  if (plane_count() != 2) return {1, 1};
  const PlexaPlane &luma = PlexaGetPlane(surface_, 0), &chroma = PlexaGetPlane(surface_, 1);
  return chroma_scale(sourceFormat_, {luma.width, luma.height}, {chroma.width, chroma.height});
}

// Copies a region to a surface of the same format. Parts outside this surface are left out.
bool SurfaceNode::copy(const LXRect& r, const Ref<Plexa>& to) const {
  const auto planes = biplanar_format(code_);
  return SurfaceApplyPlaneBlock(to, [&](uint8_t* out, size_t plane, uint64_t, uint64_t, uint64_t) {
           const PlexaPlane &from = PlexaGetPlane(surface_, plane), &d = PlexaGetPlane(to, plane);
           const bool shared = plane && planes;
           // Positions are counted in elements of the plane. If chroma is halved across, r.x = 10
           // with elements one pixel wide gives x = 5, and with 2 bytes per element the row is
           // read from byte 10.
           const uint64_t x =
               static_cast<uint64_t>(std::max(r.x, 0.0)) / (shared ? planes->chromaDivX : 1) / from.elementWidth;
           const uint64_t y =
               static_cast<uint64_t>(std::max(r.y, 0.0)) / (shared ? planes->chromaDivY : 1) / from.elementHeight;
           const uint64_t start = x * from.bytesPerElement;
           // This check also keeps the two subtractions below from wrapping around.
           if (start >= from.bytesPerRow || y >= from.height) return;
           // A last element that is only partly covered is copied whole: a width of 5 with
           // elements of 2 pixels takes 3 elements.
           const uint64_t wanted = (d.width + d.elementWidth - 1) / d.elementWidth * d.bytesPerElement;
           // Neither the end of the source row nor that of the target row may be passed.
           const uint64_t bytes = std::min({wanted, from.bytesPerRow - start, d.bytesPerRow});
           const auto* in = static_cast<const uint8_t*>(PlexaGetBaseAddressOfPlane(surface_, plane)) + start;
           for (uint64_t row = 0; row < std::min(d.height, from.height - y); row++)
             std::memcpy(out + row * d.bytesPerRow, in + (y + row) * from.bytesPerRow, bytes);
         }) == kPlexaSuccess;
}

// Whether a part can be a view of the surface's memory. Not with planes or groups of pixels.
static bool has_views(const Ref<Plexa>& s) {
  return s && !PlexaGetPlaneCount(s) && PlexaGetPlane(s, 0).elementWidth == 1;
}

// The software renderer reads rows of any alignment; the device reads aligned ones, as it shares the CPU's memory.
bool reads_in_place(const Context& context, const Ref<Plexa>& surface, PixelFormat format) {
  if (!has_views(surface)) return false;
  return context.is_cpu() || (context.traits().readsAlignedRowsInPlace && VL_ENABLE_QUARN_BLIT() &&
                              SurfaceIsRowBytesAligned(surface, context.surface_rowbytes_alignment_for_input(format)));
}

// Unlike is_read_in_place, this doesn't ask for a single plane, because the surface is handed on
// itself and no address within it is needed.
bool SurfaceNode::is_read_whole_in_place(const Context& context) const {
  return std::max(size_.width, size_.height) <= context.max_texture_size() &&
         SurfaceIsRowBytesAligned(surface_, context.surface_rowbytes_alignment_for_input(sourceFormat_));
}

// The rectangle has to lie within the surface, as nothing is clamped here. Fractions of its origin
// and size are cut off.
Ref<Plexa> SurfaceNode::view(const LXRect& r) const {
  const PlexaPlane& p = PlexaGetPlane(surface_, 0);
  const auto x = static_cast<uint64_t>(r.x), y = static_cast<uint64_t>(r.y);
  auto* first = static_cast<uint8_t*>(PlexaGetBaseAddress(surface_)) + y * p.bytesPerRow + x * p.bytesPerElement;
  const Ref<Plexa> part = CreateSurfaceWrapped(static_cast<uint64_t>(r.width), static_cast<uint64_t>(r.height), code_,
                                               p.bytesPerRow, first);
  // The view has only an address in the memory of surface_, so it is tied to the surface that owns
  // this memory.
  PlexaSetWhole(part, surface_);
  return part;
}

SurfaceUse SurfaceNode::surfaceForROI(Context& context, const LXRect& r, Tileable::Stats& stats) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), index(), "surface_for_roi_from_surface",
                                   0, "[%g %g %g %g]", r.x, r.y, r.width, r.height);
  // The surface is null after release_resources.
  if (!surface_ || LXRectIsEmpty(r) || LXRectIsInfinite(r)) return {};
  stats.pixels += static_cast<uint64_t>(r.width) * static_cast<uint64_t>(r.height);

  const uint64_t alignment = context.surface_rowbytes_alignment_for_input(sourceFormat_);
  const bool aligned = SurfaceIsRowBytesAligned(surface_, alignment);
  if (aligned && takes_nearly_all(r, context.max_texture_size())) return RetainSurfaceFromCache(surface_);
  // For a device that copies sources, a view will do whatever the alignment of its rows.
  if (is_read_in_place(context) || (context.traits().copiesSources && has_views(surface_)))
    if (const Ref<Plexa> part = view(r)) return SurfaceUse(part);
  if (!aligned)
    vl_logger_performance().log(
        BWLog::Info,
        "VL_CONVERSION: Converted %zux%zu input surface to a new surface with required rowbytes "
        "alignment (of %d bytes).",
        size_.width, size_.height, alignment);

  const Ref<Plexa> part =
      CreateSurface(static_cast<uint64_t>(r.width), static_cast<uint64_t>(r.height), alignment, code_, false);
  if (!part) return {};
  // The lock is held until copy has returned, since the CPU reads the application's memory there.
  const SurfaceLock lock(surface_, kPlexaLockReadOnly);
  return copy(r, part) ? SurfaceUse(part) : SurfaceUse();
}

void SurfaceNode::add_args_to_hash(XXHashHelper& hash, uint64_t) const {
  if (contentDigest_) {
    hash.add(contentDigest_);
  } else {
    // Without a digest, the surface stands for its content, so a change of its ID or seed changes
    // the hash.
    hash.add(imageIndex_);
    hash.add(PlexaGetID(surface_));
    hash.add(PlexaGetSeed(surface_));  // the seed changes with the pixels
  }
  // The code, unlike the pixel format, also tells compressed surfaces from others.
  hash.add(code_);
  add_modes_to_hash(hash);
}

std::string name_for_surface(const Ref<Plexa>& s) {
  return bwFormat(" %p(%d) seed:%d", static_cast<const void*>(s.get()), PlexaGetID(s), PlexaGetSeed(s));
}

std::string name_for_compression(uint32_t code) {
  // The first character is in the top byte: "&BGA" is 0x26424741, and the shift leaves 0x26, which
  // is '&'.
  switch (code >> 24) {
    case '&': return "-compressed";
    case '-': return "-lossy75";
    case '/': return "-lossy62";
    case '|': return "-lossy50";
    default: return {};
  }
}

void SurfaceNode::print_for_graph_core(FILE* f, const NodeText&) const {
  fprintf(f, "Plexa");
  // A node whose surface was released can still be printed, because the format comes from code_.
  print_identity(f, contentDigest_, surface_ ? name_for_surface(surface_) : "");
  fprintf(f, " %s%s%s%s", texture_.srgb ? "s" : "", name_for_format(format_from_PixelFormatType(code_)),
          name_for_compression(code_), modes_.words());
}

}  // namespace VL
