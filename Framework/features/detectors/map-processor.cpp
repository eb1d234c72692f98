/*
 * Runs a vision request as a step of a render and brings its map back as an image. mapOf prepares
 * colours and row order and starts the kernel; processWithInputs later makes the request, lets the
 * subclass check the map, and copies it to the output. The picture's extent travels in the
 * arguments as "rect", because the kernel's methods see only those.
 */
#include "detectors/map-processor.h"

#include <cstring>

#include "Plexa/SurfaceLock.h"
#include "Sightline/Observation.h"
#include "Velorin/VLVector.h"
#include "filters/filter-kit.h"
#include "filters/processor-rows.h"

// Copies the red channel into green and blue, multiplied by `others`.
static Ref<VLImage> redWith(const Ref<VLImage>& image, double others) {
  // Red is left alone: with 1 the result is a gray, and with 0 a pure red.
  return image->imageByApplyingFilter("VLColorMatrix",
                                      {{"inputGVector", vec(others, 0, 0)}, {"inputBVector", vec(others, 0, 0)}});
}

Ref<VLImage> MapProcessor::mapOf(const Ref<VLImage>& picture, const LXRect& extent,
                                 const Ref<BWDictionary>& others) const {
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const auto arguments = BWDictionary::of({{"rect", VLVector::vectorWithLXRect(picture->extent())}});
  arguments->addEntriesFrom(*others);
  // The rows are flipped within the picture's extent here, but within the map's extent below, as
  // the two may differ in size.
  const auto seen = withTopRowFirst(picture->imageByColorMatchingWorkingSpaceToColorSpace(sRGB), picture->extent());
  const auto map = withTopRowFirst(applyWithExtent(extent, {seen}, arguments), extent);
  // Converts the map to the working space as a gray: a pure red would become darker, and partly green and blue, in a
  // working space with a larger gamut.
  return map ? redWith(redWith(map, 1)->imageByColorMatchingColorSpaceToWorkingSpace(sRGB), 0) : VLImage::emptyImage();
}

// Ignores the part of the output that is wanted, since the request must see the whole picture for
// any part of its map.
LXRect MapProcessor::roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const {
  return as<VLVector>((*arguments)["rect"])->LXRectValue();
}

// The map lies at the origin, whatever region the render has given the output.
static void copyMap(const Ref<Plexa>& map, VLImageProcessorOutput& output) {
  const LXRect whole{0, 0, static_cast<double>(PlexaGetWidth(map)), static_cast<double>(PlexaGetHeight(map))};
  const LXRect& region = output.region();
  const LXRect part = LXRectIntersection(whole, region);
  const size_t pixelBytes = PlexaGetBytesPerElement(map), fromRow = PlexaGetBytesPerRow(map),
               toRow = output.bytesPerRow();
  auto* to = static_cast<uint8_t*>(output.baseAddress());
  // Where the region reaches beyond the map nothing is copied, so those pixels must be cleared
  // first.
  if (part != region) std::memset(to, 0, toRow * static_cast<size_t>(region.height));
  if (LXRectIsEmpty(part)) return;

  // Rows are stored from the top while y grows upwards, so rows are counted from the upper edge.
  // For a map of 100 x 100 and a region at (10, 20) of size 50 x 60, reading starts 100 - 80 = 20
  // rows down and 10 pixels in, and writing starts at offset 0.
  const auto offsetIn = [&](const LXRect& r, size_t rowBytes) {
    return static_cast<size_t>(LXRectGetMaxY(r) - LXRectGetMaxY(part)) * rowBytes +
           static_cast<size_t>(part.x - r.x) * pixelBytes;
  };
  // Held until the function returns, as the base address may be used only while the surface is
  // locked.
  const SurfaceLock lock(map, kPlexaLockReadOnly);
  const auto* from = static_cast<const uint8_t*>(PlexaGetBaseAddress(map)) + offsetIn(whole, fromRow);
  to += offsetIn(region, toRow);
  // Copies by rows because the two strides can differ. The pixel size is the map's, so the output
  // format must have the same.
  for (size_t row = 0; row < part.height; row++)
    std::memcpy(to + row * toRow, from + row * fromRow, static_cast<size_t>(part.width) * pixelBytes);
}

bool MapProcessor::processWithInputs(const Inputs& inputs, const Ref<BWDictionary>& arguments,
                                     const Ref<VLImageProcessorOutput>& output, Ref<BWError>* error) const {
  const Ref<DQPixelBuffer> pixels = inputs[0]->pixelBuffer();
  if (!pixels) return fail(error, errorDomain(), "Couldn't get the pixel buffer from input image");
  const Ref<OQRequest> asked = request(*arguments);
  if (!OQImageRequestHandler::withDQPixelBuffer(pixels)->performRequests({asked}, error)) return false;
  const Ref<Plexa> map = as<OQPixelBufferObservation>((*asked->results())[0])->pixelBuffer()->plexa();
  // Must come before the copy, which relies on the map's format. The empty rectangle is fine, as
  // roiForInput doesn't read it.
  if (!accepts(map, roiForInput(0, arguments, {}), error)) return false;
  copyMap(map, *output);
  return true;
}

// Returns false so that callers can report an error and leave in one statement.
bool MapProcessor::fail(Ref<BWError>* error, const char* domain, const char* message) {
  BWError::set(error, domain, 1, {{"VLNonLocalizedDescriptionKey", message}, {kBWLocalizedDescriptionKey, message}});
  return false;
}
