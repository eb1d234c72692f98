#include "Velorin/kernel/processor-call.h"

#include "core/thrown.h"
#include "core/timer.h"
#include "device/surface-cache.h"
#include "format/platform-format.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-formats.h"
#include "surface/planes.h"

namespace VL {

bool processorFormatIsSupported(PixelFormat f, bool input) {
  switch (f) {
    case kVLFormatNil:
    case kVLFormatR8:
    case kVLFormatRG8:
    case kVLFormatBGRA8:
    case kVLFormatA2RGB10:
    case kVLFormatA2BGR10:
    case kVLFormatRh:
    case kVLFormatRGh:
    case kVLFormatRGBAh:
    case kVLFormatRf:
    case kVLFormatRGf:
    case kVLFormatRGBAf: return true;
    case kVLFormatYCC420f:
    case kVLFormatYCC420v:
    case kVLFormatYCC420f10:
    case kVLFormatYCC420v10:
    case kVLFormatYCC420f10Packed:
    case kVLFormatYCC420v10Packed:
    case kVLFormatYCC420fh: return input;
    default: return false;
  }
}

namespace {

// Returns all pixels that a rectangle touches. Edges within a thousandth of a whole number count as whole.
IRect wholePixels(const LXRect& r) { return IRectFromLXRect(LXRectInset(r, 0.001, 0.001)); }

// The position of a part in the surface of a region. Surfaces have their top row first.
IRect placeIn(const IRect& region, const IRect& part) {
  const auto top = [](const IRect& r) { return r.y + static_cast<int32_t>(r.height); };
  return {part.x - region.x, top(region) - top(part), part.width, part.height};
}

// Copies a tile of a rendered input into a surface of its own. Pixels outside the rendered part are transparent.
Ref<Plexa> cutOut(Context& context, const Ref<Plexa>& from, const IRect& rendered, const IRect& tile, bool isComplete) {
  const IRect common = IRectFromLXRect(LXRectIntersection(LXRectFromIRect(rendered), LXRectFromIRect(tile)));
  const Ref<Plexa> to = CreateSurface(tile.width, tile.height, 0, PlexaGetPixelFormat(from), common != tile);
  if (!to || !common.width || !common.height) return to;
  const IRect source = placeIn(rendered, common), place = placeIn(tile, common);
  const auto* gpu = object_cast<QuarnContext>(&context);
  if (isComplete || !gpu || !gpu->has_client_command_buffer()) {
    CopySurfacePart(from, source, to, place);
    return to;
  }
  // In an application's command buffer, the input isn't rendered yet, and nobody can wait for it: the device makes the
  // copy.
  const uint32_t format = VLQuarnFormatForFormat(format_from_Plexa_ignore_values(from), false);
  const auto texture = [&](const Ref<Plexa>& s, uint32_t usage) {
    return VLQuarnTextureCreateFromPlexa("VLImageProcessor::createTileInput", gpu->device(), s, 0, format, usage);
  };
  VLQuarnCommandBufferCopyTexture(gpu->current_command_buffer(), texture(to, QRNTextureUsageShaderWrite),
                                  texture(from, QRNTextureUsageShaderRead), {place.x, place.y}, source);
  return to;
}

// If the processor throws, the render fails with that as its error, as for setError().
void run(const ProcessorWork& work, const std::string& name, const VLImageProcessorKernel::Inputs& inputs,
         const Ref<VLImageProcessorOutput>& output) {
  try {
    work(inputs, output);
  } catch (...) {
    Ref<BWError> error;
    BWError::set(&error, "VLImageProcessorKernel", 5, bwFormat("%s threw an exception: %s", name, thrown()));
    output->setError(error);
  }
}

// Tells the device which surfaces the processor's work uses, so that other work on them waits for it, and keeps them
// out of the cache until then.
void post_process(const VLImageProcessorKernel::Inputs& inputs, VLImageProcessorOutput& output, Context& context) {
  if (!output.quarnCommandBufferRequested()) return;
  const Ref<QRNCommandBuffer> commands = output.quarnCommandBuffer();
  const auto held = std::make_shared<std::vector<SurfaceUse>>();
  for (const auto& input : inputs) {
    commands->useSurface(input->surface(), false);
    held->push_back(RetainSurfaceFromCache(input->surface()));
  }
  commands->useSurface(output.surface(), true);
  if (object_cast<QuarnContext>(&context))
    return commands->addCompletedHandler([held](QRNCommandBuffer&) { held->clear(); });
  commands->commit();
  VLQuarnCommandBufferWaitUntilCompleted(commands);
  output.setError(commands->error());
}

}  // namespace

Processor::Regions processorRegions(const std::vector<Ref<Image>>& inputs, Processor::Regions asked) {
  std::vector<LXRect> extents;
  for (const auto& input : inputs) extents.push_back(input->extent_unclamped());
  return [extents = std::move(extents), asked = std::move(asked)](int32_t input, const LXRect& output) {
    std::vector<LXRect> regions = asked(input, output);
    if (LXRectIsInfinite(output)) return regions;
    const LXRect& all = extents[static_cast<size_t>(input)];
    for (LXRect& r : regions)
      if (LXRectIsInfinite(r)) r = LXRectIsInfinite(all) ? output : all;
    return regions;
  };
}

Processor::Callback processorCallback(const Processor& p, bool isOurs, ProcessorWork work) {
  return [name = p.name, regions = p.regions, synchronized = p.synchronizeInputs, isOurs,
          work = std::move(work)](const ProcessorCall& call) {
    Context& context = call.context;
    if (!isOurs && !call.roiTileIndex) ClearSurface(call.output.surface);  // the surface may still hold another picture
    const auto output = make<VLImageProcessorOutput>(call.output, context, call.task);
    const auto index = static_cast<size_t>(call.roiTileIndex);
    VLImageProcessorKernel::Inputs inputs;
    size_t tileCount = 1;
    for (size_t i = 0; i < call.inputs.size(); ++i) {
      const std::vector<LXRect> tiles = regions(static_cast<int32_t>(i), call.output.region);
      if (i == 0) tileCount = tiles.size();
      ProcessorPixels in = call.inputs[i];
      // The library's own processors find their part in a larger surface.
      if (!isOurs && in.surface && tiles.size() > 1 && index < tiles.size()) {
        const IRect tile = wholePixels(tiles[index]), rendered = wholePixels(in.region);
        if (tile != rendered)
          in = {cutOut(context, in.surface, rendered, tile, synchronized), {}, in.digest, LXRectFromIRect(tile)};
      }
      inputs.push_back(make<VLImageProcessorInput>(in, context, index, tileCount));
    }
    {
      const SignpostTimer timer(vl_signpost_log_render(), context.index(), 0, "processor_process", 0, "%{public}s",
                                name);
      run(work, name, inputs, output);
    }
    const SignpostTimer timer(vl_signpost_log_render(), context.index(), 0, "processor_postprocess", 0);
    post_process(inputs, *output, context);
  };
}

}  // namespace VL
