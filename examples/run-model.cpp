// Runs a trained model on a photo, and writes the resulting image:
//
//   run-model style.onnx photo.jpg out.png
#include <Velorin/Velorin.h>

#include <cstdio>

int main(int count, char** words) {
  if (count != 4) return std::fprintf(stderr, "run-model <model.onnx> <photo> <out.png>\n"), 2;
  const char* path = words[1];
  const auto photo = VLImage::imageWithContentsOfFile(words[2]);
  if (!photo) return std::fprintf(stderr, "%s is no image file that can be read.\n", words[2]), 1;

  Ref<BWError> error;
  const auto model = NQModel::modelWithContentsOfURL(BWURL::fileURLWithPath(path), nullptr, &error);
  if (!model) return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;

  // Arrays get linear values, but nearly all networks were trained with sRGB. Inputs of the type "image" are converted
  // automatically.
  const auto sRGB = LXColorSpaceCreateWithName(kLXColorSpaceSRGB);
  const bool takesArray = model->modelDescription().inputs[0].type == NQFeatureTypeMultiArray;
  const auto seen = takesArray ? photo->imageByColorMatchingWorkingSpaceToColorSpace(sRGB) : photo;
  auto answer = seen->imageByApplyingFilter("VLNeuralisModelFilter", {{"inputModel", model}});
  if (takesArray) answer = answer->imageByColorMatchingColorSpaceToWorkingSpace(sRGB);

  if (!VLContext::context()->writePNGRepresentationOfImage(answer, BWURL::fileURLWithPath(words[3]), kVLFormatRGBA8,
                                                           sRGB, nullptr, &error))
    return std::fprintf(stderr, "%s\n", error->localizedDescription().c_str()), 1;
}
