#include "Scribbet/TextDetector.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "Basework/Log.h"
#include "Basework/Process/Module.h"
#include "Dequel/LockedLuma.h"
#include "Scribbet/Languages.h"
#include "Sightline/Engines.h"
#include "Work/DefaultFPEnvironment.h"
#include "Work/ForEach.h"

namespace scribbet {
namespace {

constexpr size_t kMostReaders = 4;  // each has its own copy of a language's data
constexpr float kSureConfidence = 0.7f, kVerySure = 0.9f, kLeastConfidence = 0.1f;
constexpr size_t kLongestFigment = 5;  // false detections, as in petals or buttons, have so many characters at most

const reader::Module* readerModule() {
  std::string problem;
  return bwModuleFunctions<reader::Module>("scribbet-reader.so", reader::kModuleSymbol, problem, [&] {
    BWLog("org.velorin", "text").log(BWLog::Error, "The module that reads can't be opened: %s", problem);
  });
}

using Words = std::vector<reader::Word>;

std::vector<Words> readAll(const std::vector<vision::TextLine>& lines, const reader::Language& language) {
  std::vector<Words> words(lines.size());
  std::vector<std::exception_ptr> failures(lines.size());
  work::forEach(lines.size(), kMostReaders, [&](size_t i) {
    try {
      words[i] = readerModule()->read({lines[i].gray.data(), lines[i].width, lines[i].height}, language);
    } catch (...) {
      failures[i] = std::current_exception();
    }
  });
  for (const std::exception_ptr& failure : failures)
    if (failure) std::rethrow_exception(failure);
  return words;
}

// Joins the words to one. Its confidence is the mean of theirs, weighted by length.
reader::Word joined(const Words& words) {
  reader::Word all = words[0];
  for (const reader::Word& word : std::span(words).subspan(1)) {
    const float share = static_cast<float>(word.text.size()) / (all.text.size() + word.text.size());
    all = {all.text + " " + word.text,        std::min(all.left, word.left),
           std::min(all.top, word.top),       std::max(all.right, word.right),
           std::max(all.bottom, word.bottom), std::lerp(all.confidence, word.confidence, share)};
  }
  return all;
}

// Whether the text reaches from one edge of its cutout to the other. Real text has some background around it. What has
// none is rather a part of something larger, such as a face, or the legs of an animal.
bool reachesAcross(const reader::Word& word, const vision::TextLine& cutout) {
  const int margin = vision::TextLine::kMargin;
  return (word.left <= margin && word.right >= cutout.width - margin) ||
         (word.top <= margin && word.bottom >= cutout.height - margin);
}

// Whether a line is probably a false detection. The recogniser finds letters in petals, waves or stains as well, so
// short lines need a higher confidence.
bool isFigment(const reader::Word& line, const vision::TextLine& cutout, bool inDoubt) {
  const size_t characters = reader::lettersAndDigitsIn(line.text);
  if (inDoubt && !characters) return true;
  const bool isLong = line.text.size() > kLongestFigment;
  if (!inDoubt && isLong) return line.confidence < kLeastConfidence;
  const bool isOne = characters == 1 || line.text.size() == 1;
  // Marks aren't tested, since a dash always fills the height of its cutout.
  const bool isPartOfMore = characters && !isLong && reachesAcross(line, cutout);
  return line.confidence < (isOne || isPartOfMore ? kVerySure : kSureConfidence);
}

Feature featureOf(const reader::Word& word, const LXAffineTransform& fromStrip, const Options& options) {
  const auto at = [&](double x, double y) { return LXPointApplyAffineTransform({x, y}, fromStrip); };
  return {LXRectApplyAffineTransform(LXRectMake(word.left, word.top, word.right - word.left, word.bottom - word.top),
                                     fromStrip),
          {at(word.left, word.top), at(word.left, word.bottom), at(word.right, word.bottom), at(word.right, word.top)},
          options.detectDiacritics ? word.text : reader::withoutDiacritics(word.text)};
}

std::vector<Feature> detect(const LockedLuma& luma, const LXAffineTransform& normalizing, const Options& options) {
  const auto lines = sightline::engines(nullptr)->textLines({luma.pixels, luma.width, luma.height, luma.rowBytes});
  const std::vector<Words> words = readAll(lines, reader::languageFor(options.recognitionLanguage));

  std::vector<Feature> features;
  for (size_t i = 0; i < lines.size(); i++) {
    if (words[i].empty()) continue;
    const auto &origin = lines[i].origin, &across = lines[i].across, &down = lines[i].down;
    const reader::Word whole = joined(words[i]);
    const double height = std::round((whole.bottom - whole.top) * std::hypot(down.x, down.y));
    if (height < static_cast<double>(options.minimumCharacterHeight)) continue;
    if (isFigment(whole, lines[i], options.minimizeFalseDetections)) continue;

    const auto fromStrip =
        LXAffineTransformConcat({across.x, across.y, down.x, down.y, origin.x, origin.y}, normalizing);
    Feature& line = features.emplace_back(featureOf(whole, fromStrip, options));
    if (options.returnSubFeatures)
      for (const reader::Word& word : words[i]) line.subFeatures.push_back(featureOf(word, fromStrip, options));
  }
  return features;
}

}  // namespace

bool isAvailable() { return readerModule() && sightline::engines(nullptr); }

std::vector<Feature> detectFeaturesInBuffer(const Ref<DQPixelBuffer>& buffer, const LXRect& region,
                                            const Options& options, Ref<BWError>* error) {
  const auto fail = [&](int64_t code, const char* why) {
    BWError::set(error, kErrorDomain, code, why);
    return std::vector<Feature>();
  };
  if (!isAvailable()) return fail(kErrorMissingModule, "The modules that read text can't be opened.");
  const LockedLuma luma(buffer, region);
  const work::DefaultFPEnvironment fpEnvironment;
  if (!luma.pixels) return fail(kErrorInvalidArgument, "There is no picture of Y'CbCr pixels in the region.");
  const auto scale =
      LXAffineTransformMakeScale(1.0 / PlexaGetWidth(buffer->plexa()), 1.0 / PlexaGetHeight(buffer->plexa()));
  try {
    return detect(luma, LXAffineTransformTranslate(scale, luma.rect.x, luma.rect.y), options);
  } catch (const std::exception& failure) {
    return fail(kErrorOperationFailed, failure.what());
  }
}

}  // namespace scribbet
