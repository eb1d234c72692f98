/*
 * Runs compute functions over whole maps, with helpers to size threadgroups and to cut textures
 * out of inputs. WholeMapProcessor works in two stages: applyToWholeMaps() stores the extent of
 * each input in the arguments, and processWithInputs() later reads them through roiForInput() to
 * get one texture per input for process(). The order of the inputs has to stay the same
 * throughout, as extents and textures are matched by index alone.
 */
#include "depth/device-work.h"

#include "Basework/Array.h"
#include "Velorin/VLVector.h"
#include "core/log.h"
#include "depth/maps.h"
#include "filters/processor-pixels.h"

// Asking also makes the pipelines and puts them in the cache, so their first use later is usually
// quick.
bool hasFunctions(std::initializer_list<std::string_view> names) {
  return std::ranges::all_of(names, [](std::string_view name) { return static_cast<bool>(computePipeline(name)); });
}

// For limits of 512 threads and a width of 32, a grid of 96 by 40 first gives 32 across, leaving
// 16 threads and a grid width of 3, then 8 down, leaving 2 threads and 5 rows. The search adds
// nothing to that, and the group is 32 by 8.
void qrnutl_ComputeThreadGroupParameters(uint32_t mostThreads, uint32_t executionWidth, uint32_t* groupWidth,
                                         uint32_t* groupHeight, uint32_t gridWidth, uint32_t gridHeight) {
  // Factors of two that the grid's sides share with the limits become part of the threadgroup at once.
  const auto allEven = [](uint32_t bits) { return bits && bits % 2 == 0; };
  uint32_t twosAcross = 1, twosDown = 1;
  // An OR is even only if every value in it is even. allEven() also rejects 0, since halving zeros
  // would never end.
  for (; allEven(mostThreads | executionWidth | gridWidth); twosAcross *= 2)
    mostThreads /= 2, executionWidth /= 2, gridWidth /= 2;
  for (; allEven(mostThreads | gridHeight); twosDown *= 2) mostThreads /= 2, gridHeight /= 2;

  uint32_t across = 1, down = 1;
  // Tries each width that divides the grid, and builds the height from the factors 2, 3, 5 and 7
  // of the rows while the group stays within the limit. Larger prime factors are left out: 11
  // remaining rows add nothing to the height.
  for (uint32_t i = 1; i <= std::min(executionWidth, mostThreads); ++i) {
    if (gridWidth % i) continue;
    uint32_t j = 1, rows = gridHeight;
    for (const uint32_t prime : {2u, 3u, 5u, 7u})
      for (; rows % prime == 0 && uint64_t{prime} * i * j <= mostThreads; rows /= prime) j *= prime;
    // On a tie the later, and so wider, group wins.
    if (i * j >= across * down) across = i, down = j;
  }
  *groupWidth = across * twosAcross;
  *groupHeight = down * twosDown;
}

void dispatchInWholeGroups(ComputePass& pass, std::string_view function, uint32_t gridWidth, uint32_t gridHeight) {
  pass.function(function);
  const auto pipeline = computePipeline(function);
  // Returning is enough here, because pass.function() has failed as well and pass.end() will
  // report it.
  if (!pipeline) return;
  uint32_t width, height;
  qrnutl_ComputeThreadGroupParameters(static_cast<uint32_t>(pipeline->maxTotalThreadsPerThreadgroup()),
                                      static_cast<uint32_t>(pipeline->threadExecutionWidth()), &width, &height,
                                      gridWidth, gridHeight);
  // Both divisions are exact, as the sides of the group divide those of the grid. A grid of 96 by
  // 40 in groups of 32 by 8 takes 3 by 5 groups.
  pass.groups({gridWidth / width, gridHeight / height}, {width, height});
}

Ref<QRNTexture> textureOfRect(VLImageProcessorInput& input, const LXRect& rect, const Ref<QRNCommandBuffer>& commands) {
  const auto all = input.quarnTexture();
  if (!all || LXRectIsEmpty(rect) || !LXRectContainsRect(input.region(), rect)) return nullptr;
  const QRNSize size{static_cast<uint64_t>(rect.width), static_cast<uint64_t>(rect.height)};
  // The rectangle lies within the input's region, so if the sizes agree it is taken to be the
  // whole texture and no copy is needed.
  if (all->width() == size.width && all->height() == size.height) return all;
  const auto part = scratchTexture(all->pixelFormat(), size.width, size.height);
  if (!part) return nullptr;
  const LXPoint place = placeInMemory(input, rect);
  // The new texture has no content until `commands` runs, so the caller must commit them ahead of
  // any work that reads it.
  const auto copier = commands->blitCommandEncoder();
  copier->copyFromTexture(all, 0, {static_cast<uint64_t>(place.x), static_cast<uint64_t>(place.y)}, size, part, 0, {});
  copier->endEncoding();
  return part;
}

Ref<VLImage> WholeMapProcessor::applyToWholeMaps(const LXRect& extent, std::vector<Ref<VLImage>> inputs,
                                                 const Ref<BWDictionary>& arguments) const {
  if (LXRectIsEmpty(extent) || LXRectIsInfinite(extent) || !std::ranges::all_of(inputs, hasFiniteArea)) return nullptr;
  const auto extents = make<BWArray>();
  for (auto& input : inputs) {
    // The extent has to be noted before the clamping, which makes the image infinite. It is
    // rounded to whole pixels because textureOfRect() turns the sides into integers.
    extents->push_back(LXRectIntegral(input->extent()));
    input = input->imageByClampingToExtent();
  }
  // This changes the caller's dictionary, so one dictionary shouldn't serve several calls with
  // different inputs.
  arguments->set("imageExtents", extents);
  Ref<BWError> error;
  const auto result = applyWithExtent(extent, inputs, arguments, &error);
  if (error) vl_logger_filter().log(BWLog::Error, "Error = %s", error->description());
  return result;
}

// The requested output rectangle is ignored: each input is needed as a whole, whatever part of the
// result is asked for.
LXRect WholeMapProcessor::roiForInput(int input, const Ref<BWDictionary>& arguments, const LXRect&) const {
  const auto extents = as<BWArray>((*arguments)["imageExtents"]);
  return as<VLVector>((*extents)[static_cast<size_t>(input)])->LXRectValue();
}

bool WholeMapProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                          const Ref<VLImageProcessorOutput>& output, Ref<BWError>*) const {
  // The copies are committed first, because the processor may commit work that reads them to the same queue.
  const auto copies = output->quarnCommandBuffer()->commandQueue()->commandBuffer();
  std::vector<Ref<QRNTexture>> textures;
  for (const auto& input : inputs) {
    // The number of textures so far is the index of the current input, which holds only while each
    // input adds exactly one.
    const LXRect rect = roiForInput(static_cast<int>(textures.size()), arguments, output->region());
    textures.push_back(input ? textureOfRect(*input, rect, copies) : nullptr);
    // Leaving here means that the copies are never committed, and process() isn't called with a
    // missing texture.
    if (!textures.back()) return false;
  }
  copies->commit();
  return process(textures, *arguments, *output);
}
