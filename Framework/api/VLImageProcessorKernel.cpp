/*
 * Turns a processor class into an image. applyWithExtent() checks the formats and inputs, and
 * packs what the class answers into a VL::Processor, which a new ProcessorImage takes over. The
 * render later calls back: first `regions`, to learn which parts of the inputs are needed, then
 * `callback`, which wraps the surfaces and runs processWithInputs(). Both ask
 * roiTileArrayForInput(), so a class must give the same tiles each time for the same arguments and
 * rectangle.
 */
#include "Velorin/VLImageProcessorKernel.h"

#include <cstring>

#include "Quarn/Command.h"
#include "Velorin/private/processor-arguments.h"
#include "core/log.h"
#include "core/signpost.h"
#include "image/processor-image.h"
#include "render/context.h"
#include "render/tile-task.h"
#include "surface/surface.h"

constinit BWClass VLImageProcessorKernel::class_{"VLImageProcessorKernel", &BWObject::class_, nullptr, nullptr, true};

// What a class leaves as it is.
LXRect VLImageProcessorKernel::roiForInput(int, const Ref<BWDictionary>&, const LXRect& r) const { return r; }
std::vector<LXRect> VLImageProcessorKernel::roiTileArrayForInput(int input, const Ref<BWDictionary>& arguments,
                                                                 const LXRect& r) const {
  // A class that overrides only roiForInput() thus gets exactly one tile per input.
  return {roiForInput(input, arguments, r)};
}
VLFormat VLImageProcessorKernel::formatForInputAtIndex(int, const Ref<BWDictionary>&) const { return 0; }
VLFormat VLImageProcessorKernel::outputFormat(const Ref<BWDictionary>&) const { return 0; }
std::string VLImageProcessorKernel::logDescription(const Ref<BWDictionary>&) const { return isa().name; }

static constexpr const char* kDomain = "VLImageProcessorKernel";

static bool isSupported(VL::PixelFormat f, bool input) {
  switch (f) {
    case VL::kVLFormatNil:
    case VL::kVLFormatR8:
    case VL::kVLFormatRG8:
    case VL::kVLFormatBGRA8:
    case VL::kVLFormatA2RGB10:
    case VL::kVLFormatA2BGR10:
    case VL::kVLFormatRh:
    case VL::kVLFormatRGh:
    case VL::kVLFormatRGBAh:
    case VL::kVLFormatRf:
    case VL::kVLFormatRGf:
    case VL::kVLFormatRGBAf: return true;
    // Inputs may also be biplanar 4:2:0, with that one exception. Outputs may not.
    default: return input && VL::format_is_ycc_420(f) && VL::format_is_ycc_biplanar(f) && f != VL::kVLFormatYCC420f16;
  }
}

// A tile of what was rendered of an input, in a surface of its own; what lies outside is 0.
static Ref<Plexa> cutOut(VL::Context& context, const Ref<Plexa>& from, const IRect& rendered, const IRect& tile) {
  auto surface = CreateSurface(tile.width, tile.height, 0, PlexaGetPixelFormat(from), true);
  // If the tile and the rendered part don't meet, the new surface is returned as it was created.
  const IRect common = IRectFromLXRect(LXRectIntersection(LXRectFromIRect(rendered), LXRectFromIRect(tile)));
  if (!surface || !common.width || !common.height) return surface;
  const size_t element = PlexaGetBytesPerElement(from);
  const auto row = [](const Ref<Plexa>& s, const IRect& r, int64_t y) {  // surfaces begin with their top row
    // Here y grows upwards, while rows in memory run downwards. With r.y = 10 and a height of 4, y
    // = 13 is row 0 and y = 10 is row 3.
    return static_cast<uint8_t*>(PlexaGetBaseAddress(s)) +
           static_cast<uint64_t>(r.y + static_cast<int64_t>(r.height) - 1 - y) * PlexaGetBytesPerRow(s);
  };
  // Both locks must come before the loop, since `row` reads the base addresses there.
  PlexaLock(from, kPlexaLockReadOnly);
  PlexaLock(surface, 0);
  // Copies row by row, as the two surfaces can differ in row length and origin. With common.x = 5,
  // tile.x = 2 and 4 bytes per element, writing starts 12 bytes into the row.
  for (int64_t y = common.y; y < common.y + static_cast<int64_t>(common.height); ++y)
    std::memcpy(row(surface, tile, y) + static_cast<uint64_t>(common.x - tile.x) * element,
                row(from, rendered, y) + static_cast<uint64_t>(common.x - rendered.x) * element,
                common.width * element);
  PlexaUnlock(surface, 0);
  PlexaUnlock(from, kPlexaLockReadOnly);
  return surface;
}

// Edges within a thousandth of a whole number count as whole.
static IRect wholePixels(const LXRect& r) { return IRectFromLXRect(LXRectInset(r, 0.001, 0.001)); }

static VL::Processor::Callback callbackOf(const VLImageProcessorKernel& kernel, const Ref<BWDictionary>& arguments,
                                          const std::string& name) {
  // The kernel is captured by reference and must outlive the renders of the image. The arguments
  // and the name are held by the callback itself.
  return [&kernel, arguments, name](const std::vector<Ref<Plexa>>& surfaces, const std::vector<VL::Texture>&,
                                    const std::vector<VL::NodeContentDigest>& digests, const std::vector<LXRect>& rects,
                                    const std::vector<bool>&, const Ref<Plexa>& outputSurface, const VL::Texture&,
                                    VL::NodeContentDigest digest, const LXRect& rect, bool, int32_t tileIndex,
                                    VL::Context& context, VL::TileTask* task) {
    const auto output = make<VLImageProcessorOutput>(outputSurface, digest, rect, context, task);
    const auto index = static_cast<size_t>(tileIndex);
    VLImageProcessorKernel::Inputs inputs;
    size_t tileCount = 1;
    for (size_t i = 0; i < surfaces.size(); ++i) {
      const auto tiles = kernel.roiTileArrayForInput(static_cast<int>(i), arguments, rect);
      // The first input decides the number that all inputs report. Without inputs it stays 1.
      if (i == 0) tileCount = tiles.size();
      Ref<Plexa> surface = surfaces[i];
      LXRect region = rects[i];
      // The render may deliver more than the current tile, for example the union of several. With
      // the tiles x = 0 to 100 and 100 to 200 and a rendered region from 0 to 200, index 1 gets a
      // copy of the right half. An input with a single tile, or with too few for this index, is
      // passed on as it was rendered.
      if (const LXRect tile = index < tiles.size() ? tiles[index] : region;
          surface && tiles.size() > 1 && wholePixels(tile) != wholePixels(region)) {
        surface = cutOut(context, surface, wholePixels(region), wholePixels(tile));
        region = tile;
      }
      inputs.push_back(make<VLImageProcessorInput>(surface, digests[i], region, context, index, tileCount));
    }

    Ref<BWError> error;
    // Lives until the end of the callback, so the measured interval includes the wait for the
    // device.
    const VL::Signpost interval(vl_signpost_log_render(), VL::signpostID(context.index(), 0), "processor_process",
                                "%{public}s", name);
    // A failure must not pass as success, so one without an error gets code 4 here.
    if (!kernel.processWithInputs(inputs, arguments, output, &error) && !error)
      BWError::set(&error, kDomain, 4, bwFormat("%s failed without saying why.", name));
    // Whatever was encoded is committed, also after a failure. The wait makes sure that the output
    // is finished, and that the buffer's error is known, before the callback returns. An error
    // from the processor itself takes precedence over it.
    if (output->quarnCommandBufferRequested()) {
      const auto commands = output->quarnCommandBuffer();
      commands->commit();
      commands->waitUntilCompleted();
      if (!error) error = commands->error();
    }
    output->setError(error);
  };
}

Ref<VLImage> VLImageProcessorKernel::applyWithExtent(const LXRect& extent, const std::vector<Ref<VLImage>>& inputs,
                                                     const Ref<BWDictionary>& given, Ref<BWError>* error) const {
  constexpr const char* kMethod = "+[VLImageProcessorKernel applyWithExtent:inputs:arguments:error:]";
  constexpr const char* kFormats = "R8, Rh, Rf, BGRA8, RGBAh, RGBAf";
  // Comes before all checks, so an empty extent gives an empty image even with inputs or formats
  // that would be refused below.
  if (LXRectIsEmpty(extent)) return VLImage::emptyImage();
  const auto refuse = [&](int code, const std::string& why) -> Ref<VLImage> {
    BWError::set(error, kDomain, code, BWDictionary::of({{"VLNonLocalizedDescriptionKey", why}}));
    return nullptr;
  };
  // What the caller changes later is not looked at.
  const auto arguments = as<BWDictionary>(given->copy());

  VL::Processor p;
  // Formats are modernized first, so the check and the render see the same value.
  p.outputFormat = VL::format_modernize(outputFormat(arguments), kMethod);
  if (!skipFormatChecks() && !isSupported(p.outputFormat, false))
    return refuse(1, bwFormat("outputFormat must be 0, %s.", kFormats));
  std::vector<Ref<VL::Image>> images;
  for (const auto& input : inputs) {
    // The index of this input, because its image is only added below.
    const int i = static_cast<int>(images.size());
    if (!input) return refuse(2, bwFormat("input %d is not a VLImage.", i));
    images.push_back(input->_internalRepresentation());
    p.inputFormats.push_back(VL::format_modernize(formatForInputAtIndex(i, arguments), kMethod));
    if (!skipFormatChecks() && !isSupported(p.inputFormats.back(), true))
      return refuse(3, bwFormat("formatForInputAtIndex:%d must be 0, %s.", i, kFormats));
  }

  p.name = logDescription(arguments);
  p.argumentsDigest = digestOfArguments(arguments);
  // A digest of 0 costs only this message; the image is made all the same.
  if (!p.argumentsDigest)
    vl_logger_performance().log(BWLog::Default,
                                "%{public}s each object in arguments dictionary be an BWArray, BWDictionary, BWNumber, "
                                "BWValue, BWData, BWString, "
                                "BWNull, VLVector, VLColor, VLImage, LXImageRef or LXColorSpaceRef for Velorin to "
                                "cache optimally (%{public}@).",
                                kMethod, isa().name);
  // The tiles returned here are the ones that the callback later looks up by its tile index, so
  // both must pass the same arguments.
  p.regions = [this, arguments](int32_t input, const LXRect& r) { return roiTileArrayForInput(input, arguments, r); };
  p.callback = callbackOf(*this, arguments, p.name);
  // Formats with one channel store no alpha and count as opaque. For others, including 0, the
  // class decides.
  p.alphaOne = p.outputFormat == VL::kVLFormatR8 || p.outputFormat == VL::kVLFormatRh ||
               p.outputFormat == VL::kVLFormatRf || outputIsOpaque();
  p.allowsCompressed = allowCompressedInputsAndOutputs();
  p.canOutputLossyCompressed = canOutputLossyCompressed();
  p.canReduceOutputChannels = canReduceOutputChannels();
  p.allowsPartialOutputRegion = allowPartialOutputRegion();
  p.synchronizeInputs = synchronizeInputs();
  // Hands over the images and the processor by moving them, so `p` has to be complete by now.
  return VLImage::imageWithInternalRepresentation(make<VL::ProcessorImage>(std::move(images), extent, std::move(p)));
}
