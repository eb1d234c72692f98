#include "Codexa/RAW/RAWFile.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <thread>

#include "Basework/Log.h"
#include "Codexa/Budget.h"
#include "Codexa/DecodedPixels.h"
#include "Codexa/FileInfo.h"
#include "Codexa/Metadata/ExifProperties.h"
#include "Codexa/Metadata/PhotoResources.h"
#include "Codexa/ModuleAccess.h"
#include "Codexa/RAW/DNGTags.h"
#include "Codexa/RAWDecoding.h"
#include "Work/Limits.h"
#include "Work/Stack.h"
#include "Work/Thread.h"

namespace {

constexpr size_t kMostPixelsInAByte = 1024;
// The bytes that LibRaw needs for each pixel: the sensor's value, four colours, and the three that are shown. Images in
// half size have the colours of every fourth pixel.
constexpr uint64_t kSensorBytes = 2, kDevelopedBytes = kSensorBytes + 8 + 3, kHalvedBytes = kSensorBytes + (8 + 3) / 4;
constexpr LXPixelKind kFinished;  // the pixels of images that LibRaw has developed
constexpr const char* kNoMemory = "There is no memory for the picture.";
// LibRaw has large tables on its stack, and recurses into nested headers.
constexpr size_t kStackBytes = 1 << 20;

// LibRaw would take the invalid orientation 0 for a rotation.
bool isOrientation(double v) { return v >= 1 && v <= 8; }

// Adds Exif tags to files that aren't TIFF, from what LibRaw has read.
void complete(LXTagBlock& tags, codexa::RAWShot& shot) {
  constexpr uint16_t kMake = 271, kModel = 272, kOrientation = 274;
  constexpr uint16_t kSeconds = 0x829A, kAperture = 0x829D, kSensitivity = 0x8827, kFocalLength = 0x920A;
  const auto text = [&](uint16_t tag, const std::string& s) {
    if (!s.empty()) tags.main.insert({tag, {LXTagType::Text, {s.c_str(), s.c_str() + s.size() + 1}}});
  };
  const auto number = [&](uint16_t tag, LXTagType type, double v) {
    if (v > 0 && v < 65536) tags.exif.insert({tag, LXTagWithNumber(type, v)});
  };
  text(kMake, shot.make);
  text(kModel, shot.model);
  number(kSeconds, LXTagType::Rational, shot.seconds);
  number(kAperture, LXTagType::Rational, shot.aperture);
  number(kSensitivity, LXTagType::Short, shot.sensitivity);
  number(kFocalLength, LXTagType::Rational, shot.focalLength);
  if (tags.main.contains(kOrientation) && !isOrientation(tags.main[kOrientation].number())) shot.orientation = 1;
  tags.main[kOrientation] = LXTagWithNumber(LXTagType::Short, shot.orientation);
}

// Threads that wait inside LibRaw's loops keep cores busy, so that pictures that are developed at the same time are
// done sooner on a thread each.
class Share {
 public:
  Share() : hasAllCores_(developing++ == 0) {}
  ~Share() { developing--; }
  Share(const Share&) = delete;
  Share& operator=(const Share&) = delete;
  bool hasAllCores() const { return hasAllCores_; }

 private:
  static inline std::atomic<int> developing = 0;
  const bool hasAllCores_;
};

class Reader : public LXFileReader {
 public:
  Reader(const Ref<BWData>& file, std::unique_ptr<codexa::RAWDecoder> decoder, LXTagBlock tags)
      : file_(file), dng_(*file, tags.main), decoder_(std::move(decoder)) {
    development_.shot = decoder_->shot();
    dng_.describe(development_);
    if (dng_.tellsLight())
      if (const auto neutral = development_.colors.neutralOf(development_.light)) decoder_->setNeutral(*neutral);
    decoder_->setBlack(dng_.unevenBlack(development_.shot));
    decoder_->setStoredCorrections(dng_.storedCorrections());
    decoder_->setCorrection(dng_.correction(development_.shot));
    decoder_->setRows([file = file_, dng = &dng_] { return dng->rowsOfTiles(*file); });
    decoder_->setTileWidth(dng_.widthOfCompressedTiles());
    complete(tags, development_.shot);
    constexpr uint16_t kXMP = 700, kMakerNote = 0x927C;
    tags.exif.erase(kMakerNote);  // it is large, and points to places in this file
    LXFileInfo info;
    info.width = development_.shot.crop.width;
    info.height = development_.shot.crop.height;
    info.depth = 16;
    info.colorSpace = LXUntaggedColorSpace(false);
    info.tags = std::move(tags);
    if (info.tags.main.contains(kXMP)) info.xmp = info.tags.main[kXMP].bytes;
    info.resources = LXResourcesInTags(info.tags.main);
    properties_ = LXPropertiesOf(info, file_->length());
  }

  Ref<BWDictionary> properties(size_t) const override { return as<BWDictionary>(properties_->copy()); }

  std::optional<LXPictureForm> form(size_t) const override {
    if (dng_.whyUnsupported()) return {};
    const auto& crop = development_.shot.crop;
    return LXPictureForm{crop.width, crop.height, kFinished, LXUntaggedColorSpace(false)};
  }

  Ref<BWDictionary> sensorProperties(const Ref<BWDictionary>& options) const override {
    const std::lock_guard turn(lock_);
    if (!std::exchange(lookedUpLens_, true) && development_.lens.table.empty()) {
      const auto& crop = decoder_->shot().crop;  // its middle is taken for the lens's optical centre
      const double x = static_cast<double>(crop.width) / 2, y = static_cast<double>(crop.height) / 2;
      auto& lens = development_.lens;
      lens.table = decoder_->lens();
      lens.distortion =
          lens.vignette = {static_cast<double>(crop.left) + x, static_cast<double>(crop.top) + y, std::hypot(x, y)};
    }
    return development_.described(properties_, options);
  }

  // Always the same object, so that caches know it again.
  Ref<LXImage> sensorImage(Ref<BWError>* error) const override {
    const std::lock_guard turn(lock_);
    if (sensor_) return sensor_;
    if (const char* why = dng_.whyUnsupported()) return LXImageFail(error, kLXImageErrorUnsupported, why);
    const auto& shot = development_.shot;
    const LXDecodedPixels pixels(shot.width, shot.height, {LXSample::Integer16, shot.red.has_value()});
    if (!pixels) return LXImageFail(error, kLXImageErrorNoMemory, kNoMemory);
    const auto read = [&] { return decoder_->readSensor(pixels.row(0), pixels.rowBytes()); };
    if (!develop(read, shot.red ? kSensorBytes : kDevelopedBytes, error)) return nullptr;
    tellOfGuesses();
    pixels.fillUnused();
    return sensor_ = pixels.image(nullptr);
  }

  Ref<LXImage> image(size_t, size_t factor, Ref<BWError>* error) const override {
    const std::lock_guard turn(lock_);
    if (const char* why = dng_.whyUnsupported()) return LXImageFail(error, kLXImageErrorUnsupported, why);
    Ref<LXImage> image;
    const auto take = [&](const uint8_t* pixels, size_t width, size_t height) {
      image = cropped(pixels, width, height);
    };
    const auto finish = [&] { return decoder_->finish(factor > 1, take); };
    if (!develop(finish, factor > 1 ? kHalvedBytes : kDevelopedBytes, error)) return nullptr;
    tellOfGuesses();
    return image ? image : LXImageFail(error, kLXImageErrorNoMemory, kNoMemory);
  }

  Ref<LXImage> thumbnail(size_t) const override try {
    const std::lock_guard turn(lock_);
    std::vector<uint8_t> preview;
    work::callWithStack(kStackBytes, [&] { preview = decoder_->previewJPEG(); });
    const auto jpeg = LXDataWithVector(std::move(preview));
    const auto reader = LXIsJPEG(*jpeg) ? LXOpenJPEG(jpeg, nullptr) : nullptr;
    if (reader) {
      const auto form = reader->form(0);
      return form && isPlausible(form->width * form->height) ? reader->image(0, 1, nullptr) : nullptr;
    }
    Ref<LXImage> image;
    const auto take = [&](const uint8_t* colors, size_t width, size_t height) {
      image = pictureOf(colors, width, height, {0, 0, width, height}, 1);
    };
    work::callWithStack(kStackBytes, [&] { decoder_->previewPicture(take); });
    return image;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }

 private:
  // Whether the sensor or a preview may have so many pixels, by the size of the crop, which the file shows.
  bool isPlausible(size_t pixels) const {
    const auto& crop = development_.shot.crop;
    return codexa::mayHoldBeside(file_->length(), crop.width * crop.height, pixels);
  }

  // Runs f on a thread of its own, because LibRaw's OpenMP threads end with the one that started them, and a child of
  // fork() would wait for them. Meanwhile this thread ends endless loops.
  bool develop(const std::function<bool()>& f, uint64_t bytesOfPixel, Ref<BWError>* error) const try {
    const uint64_t pixels = uint64_t{development_.shot.width} * development_.shot.height;
    if (!isPlausible(development_.shot.unpacked))
      return LXImageFail(error, kLXImageErrorDamaged, "The RAW file holds a larger picture than it says."), false;
    if (!work::mayTakeMemory(bytesOfPixel * pixels)) throw std::bad_alloc();
    const Share share;
    decoder_->setAlone(!share.hasAllCores() || !work::canStartThreads(std::thread::hardware_concurrency() + 1));
    bool good = false;
    const auto call = [&] { work::callWithStack(kStackBytes, [&] { good = f(); }); };
    if (!work::callOnThread("codexa-raw", call, [&] { decoder_->endIfEndless(); })) throw std::bad_alloc();
    if (!good) LXImageFail(error, kLXImageErrorDamaged, "The RAW file is damaged.");
    return good;
  } catch (const std::bad_alloc&) {
    LXImageFail(error, kLXImageErrorNoMemory, kNoMemory);
    return false;
  }

  void tellOfGuesses() const {
    if (decoder_->hasGuessed())
      BWLog("codexa", "raw").log(BWLog::Default, "The RAW file is damaged; some pixels are guessed.");
  }

  // Cuts the crop out of a developed image. If half the size was asked for, LibRaw only reduces mosaics; others come in
  // full size.
  Ref<LXImage> cropped(const uint8_t* colors, size_t width, size_t height) const {
    const auto& crop = development_.shot.crop;
    const size_t step = 3 * width < 2 * development_.shot.width ? 2 : 1;
    return pictureOf(colors, width, height, crop, step);
  }

  // `crop` counts in pixels of the full image; `colors` has every `step`-th of them.
  static Ref<LXImage> pictureOf(const uint8_t* colors, size_t width, size_t height, const codexa::Area& crop,
                                size_t step) {
    const LXDecodedPixels pixels((crop.width + step - 1) / step, (crop.height + step - 1) / step, kFinished);
    if (!pixels) return nullptr;
    for (size_t y = 0; y < pixels.height(); y++) {
      const uint8_t* row = colors + 3 * width * std::min(crop.top / step + y, height - 1);
      for (size_t x = 0; x < pixels.width(); x++)
        std::copy_n(row + 3 * std::min(crop.left / step + x, width - 1), 3, pixels.row(y) + 4 * x);
    }
    pixels.fillUnused();
    return pixels.image(LXUntaggedColorSpace(false));
  }

  const Ref<BWData> file_;
  const LXDNGTags dng_;
  Ref<BWDictionary> properties_;
  mutable std::mutex lock_;  // guards the members below
  const std::unique_ptr<codexa::RAWDecoder> decoder_;
  mutable LXDevelopment development_;
  mutable bool lookedUpLens_ = false;
  mutable Ref<LXImage> sensor_;
};

}  // namespace

std::unique_ptr<LXFileReader> LXOpenRAW(const Ref<BWData>& file, Ref<BWError>* error) try {
  if (LXIsTIFF(*file) && !LXTIFFMayBeRAW(*file)) return nullptr;
  const auto* module = LXGetRAWModule(error);
  if (!module) return nullptr;
  std::unique_ptr<codexa::RAWDecoder> decoder;
  work::callWithStack(kStackBytes, [&] { decoder = module->open(*file); });
  if (!decoder && LXIsTIFF(*file) && LXTIFFHasOnlySensorsPicture(*file)) {
    const char* why = LXDNGTags(*file, LXReadTags(*file).main).whyUnsupported();
    return LXImageFail(error, kLXImageErrorUnsupported, why ? why : "The RAW file is of a kind that can't be read.");
  }
  if (!decoder || decoder->shot().width * decoder->shot().height / kMostPixelsInAByte > file->length()) return nullptr;
  return std::make_unique<Reader>(file, std::move(decoder), LXReadTags(*file));
} catch (const std::bad_alloc&) {
  return LXImageFail(error, kLXImageErrorNoMemory, kNoMemory);
}

Ref<BWDictionary> CreateListOfSupportedCamerasAndVersions() {
  const auto* module = LXGetRAWModule(nullptr);
  if (!module) return nullptr;
  const auto list = make<BWDictionary>();
  for (const auto& camera : module->cameras()) list->set(camera, BWArray::of(kLXRAWDecoderVersion));
  return list;
}
