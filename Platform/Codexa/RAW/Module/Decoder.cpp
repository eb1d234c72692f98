#include <algorithm>
#include <climits>

#include "BadPixels.h"
#include "Basework/Process/WithoutOpenMP.h"
#include "BeyondWhite.h"
#include "Black.h"
#include "HotPixels.h"
#include "Lenses.h"
#include "Shot.h"
#include "Stored.h"
#include "Unpacked.h"

namespace {

using codexa::kSensorBlack;
using codexa::kSensorWhite;

// Whether a mosaic has a Bayer pattern: red, green and blue in two rows of two, with the greens on a diagonal. Files
// may tell the two greens apart.
bool isBayer(unsigned filters) {
  constexpr unsigned kSecondGreen = 0x55555555, kPlans[] = {0x16161616, 0x49494949, 0x61616161, 0x94949494};
  return std::ranges::count(kPlans, filters & ~((filters & kSecondGreen) << 1)) > 0;
}

// `light` is 0 for black and 1 where the sensor is full.
uint16_t sensorValue(float light) {
  return static_cast<uint16_t>(
      std::clamp<float>(kSensorBlack + 0.5f + light * (kSensorWhite - kSensorBlack), 0, 65535));
}

// Whether LibRaw's default demosaicing can be used. It takes every mosaic for a Bayer one, and leaves pixels of
// others, which damaged files have, uninitialized. For mosaics of 6 × 6 it has another algorithm, which refuses
// images smaller than its tiles.
bool suitsUsualWay(const libraw_rawdata_t& raw) {
  constexpr unsigned kFewestFilters = 1000, kLeastSide = 512;
  const unsigned filters = raw.iparams.filters;
  if (filters == LIBRAW_XTRANS) return std::min(raw.sizes.width, raw.sizes.height) >= kLeastSide;
  return filters < kFewestFilters || isBayer(filters);
}

// A corner of a 6 × 6 mosaic may be surrounded by green pixels alone, and LibRaw finds no other colours for it. So the
// corner is copied from the next pixel inwards.
void fillCorners(libraw_processed_image_t& picture) {
  const size_t pixelBytes = size_t{picture.colors} * picture.bits / 8, width = picture.width, height = picture.height;
  if (width < 4 || height < 4) return;
  const auto at = [&](size_t x, size_t y) { return picture.data + (y * width + x) * pixelBytes; };
  for (const bool right : {false, true})
    for (const bool low : {false, true})
      std::copy_n(at(right ? width - 2 : 1, low ? height - 2 : 1), pixelBytes,
                  at(right ? width - 1 : 0, low ? height - 1 : 0));
}

// LibRaw recognises some old cameras' files only by their length, and would take any other file of that length for one,
// such as a video. It then also accepts zeroes of that length, which is tested here.
bool isKnownByLengthAlone(const libraw_image_sizes_t& found, codexa::File file) {
  const std::unique_ptr<void, decltype(&std::free)> zeroes(std::calloc(file.size(), 1), &std::free);
  if (!zeroes) throw std::bad_alloc();
  const auto raw = std::make_unique<Parser>();  // too large for the stack
  return raw->open({static_cast<const uint8_t*>(zeroes.get()), file.size()}) &&
         raw->imgdata.sizes.raw_width == found.raw_width && raw->imgdata.sizes.raw_height == found.raw_height;
}

class Decoder final : public codexa::RAWDecoder {
 public:
  bool open(codexa::File file) {
    auto& settings = raw_.imgdata.params;
    settings.coolscan_nef_gamma = 2.2F;
    settings.adjust_maximum_thr = 0;  // otherwise LibRaw would take the brightest pixel for white
    file_ = file;
    if (!raw_.open(file) || isKnownByLengthAlone(raw_.imgdata.sizes, file)) return false;
    shot_ = shotOf(raw_, file);
    settings.user_flip = 0;
    const auto& lens = raw_.imgdata.lens;
    lens_ = {*lens.Lens ? lens.Lens : lens.makernotes.Lens,
             lens.MinFocal > 0 ? lens.MinFocal : lens.makernotes.MinFocal,
             lens.MaxFocal > 0 ? lens.MaxFocal : lens.makernotes.MaxFocal};
    return shot_.width && shot_.height;
  }

  const codexa::RAWShot& shot() const override { return shot_; }
  codexa::RadialTable lens() const override { return lensCorrection(shot_, lens_); }

  void setNeutral(std::array<double, 3> neutral) override { shot_.neutral = told_ = neutral; }
  void setBlack(codexa::UnevenBlack black) override { black_ = std::move(black); }
  void setStoredCorrections(StoredCorrections stored) override { stored_ = std::move(stored); }
  void setCorrection(Correct correct) override { correct_ = std::move(correct); }
  void setRows(Rows rows) override { rows_ = std::move(rows); }
  void setTileWidth(size_t width) override { tileWidth_ = width; }
  void setAlone(bool alone) override { alone_ = alone; }
  void endIfEndless() override { raw_.endIfEndless(); }

  bool readSensor(uint8_t* pixels, size_t rowBytes) override {
    return withFile(
        [&] { return unpack() && (shot_.red ? readMosaic(pixels, rowBytes) : readDemosaiced(pixels, rowBytes)); });
  }

  bool finish(bool halfSize, const codexa::TakePicture& take) override {
    return withFile([&] {
      const auto picture = unpack() ? process(false, halfSize) : Processed(nullptr, nullptr);
      if (picture) takeColored(picture->data, picture->width, picture->height, picture->colors, take);
      return picture != nullptr;
    });
  }

  bool hasGuessed() const override { return hasGuessed_; }

  std::vector<uint8_t> previewJPEG() override {
    const auto& preview = this->preview();
    if (!preview.thumb || preview.tformat != LIBRAW_THUMBNAIL_JPEG) return {};
    return {preview.thumb, preview.thumb + preview.tlength};
  }

  bool previewPicture(const codexa::TakePicture& take) override {
    const auto& preview = this->preview();
    const size_t count = size_t{preview.twidth} * preview.theight, colors = preview.tlength >= 3 * count ? 3 : 1;
    if (!preview.thumb || preview.tformat != LIBRAW_THUMBNAIL_BITMAP || !count || preview.tlength < count) return false;
    takeColored(reinterpret_cast<const uint8_t*>(preview.thumb), preview.twidth, preview.theight, colors, take);
    return true;
  }

 private:
  using Processed = std::unique_ptr<libraw_processed_image_t, void (*)(libraw_processed_image_t*)>;
  static const uint8_t* bytesOf(const libraw_processed_image_t& picture) { return picture.data; }

  static void takeColored(const uint8_t* pixels, size_t width, size_t height, size_t colors,
                          const codexa::TakePicture& take) {
    std::vector<uint8_t> colored(colors == 1 ? 3 * width * height : 0);
    for (size_t i = 0; i < colored.size(); i++) colored[i] = pixels[i / 3];
    take(colored.empty() ? pixels : colored.data(), width, height);
  }

  // Calls f with the file open. LibRaw closes it whenever something fails, so it may have to be opened again;
  // damaged pixels aren't tried twice. Unpacked pixels are released afterwards: for hundreds of open files they
  // would take more memory than the files.
  bool withFile(auto&& f) {
    if (unpacked_.value_or(true) && !raw_.hasFile()) {
      unpacked_.reset();
      if (!raw_.open(file_)) return false;
    }
    if (!f()) return false;
    hasGuessed_ = raw_.hasGuessed();
    raw_.recycle();
    return true;
  }

  // The preview has a parser of its own, so that a damaged preview doesn't affect the image, nor the other way round.
  const libraw_thumbnail_t& preview() {
    if (!preview_) {
      auto parser = std::make_unique<Parser>();
      if (parser->open(file_)) parser->readPreview();
      preview_ = std::move(parser);
    }
    return preview_->imgdata.thumbnail;
  }

  // LibRaw's OpenMP loops end the process if a thread can't be started.
  std::optional<WithoutOpenMP> threads() const {
    return alone_ ? std::optional<WithoutOpenMP>(std::in_place) : std::nullopt;
  }

  bool unpack() {
    if (!unpacked_) {
      moveBlackPattern(raw_.imgdata.color, black_.moved);
      const auto linearization = stored_.empty() ? std::vector<uint16_t>() : takeLinearization(raw_.imgdata.color);
      const auto rows = rows_ ? rows_() : std::nullopt;
      const auto threads = this->threads();
      unpacked_ = rows ? raw_.readPixelsFrom(*rows) : raw_.readPixels(tileWidth_);
      if (*unpacked_) {
        if (!stored_.empty()) {
          correctStored(raw_.imgdata.rawdata, stored_, linearization);
          raw_.measureBlackAgain();
        }
        restoreWhite(raw_.imgdata.rawdata.color);
        // LibRaw spreads scanners' values over 16 bits, but still reports the white level from before.
        if (raw_.is_coolscan_nef()) raw_.imgdata.rawdata.color.maximum = 65535;
        evenBlack(raw_.imgdata.rawdata, black_);
        fillBadPixels(raw_.imgdata.rawdata, hotPixels(raw_.imgdata.rawdata));
        if (const auto sensor = spreadLight(raw_.imgdata.rawdata); sensor.values && correct_) correct_(sensor);
        dropCoveredRows(raw_.imgdata.rawdata);
      }
    }
    return *unpacked_;
  }

  bool readMosaic(uint8_t* pixels, size_t rowBytes) {
    const auto& data = raw_.imgdata.rawdata;
    const auto& sizes = data.sizes;
    if (!data.raw_image || sizes.left_margin + shot_.width > sizes.raw_width ||
        sizes.top_margin + shot_.height > sizes.raw_height)
      return false;
    for (size_t y = 0; y < shot_.height; y++)
      std::copy_n(data.raw_image + (y + sizes.top_margin) * (sizes.raw_pitch / 2) + sizes.left_margin, shot_.width,
                  reinterpret_cast<uint16_t*>(pixels + y * rowBytes));
    return true;
  }

  // Demosaicing needs balanced colours, so the balance is taken out again afterwards.
  bool readDemosaiced(uint8_t* pixels, size_t rowBytes) {
    constexpr unsigned kLeastShare = 16;
    auto& levels = raw_.imgdata.rawdata.color;
    std::array<double, 3> neutral = shot_.neutral;
    if (!(neutral[0] > 0))  // the file doesn't tell it: LibRaw then balances by `pre_mul`, too
      for (size_t c = 0; c < 3; c++) neutral[c] = 1 / levels.pre_mul[c];
    const BeyondWhite beyond(raw_.imgdata.rawdata, neutral, shot_.width, shot_.height);
    const auto told = levels;
    const unsigned black = lowerBlack(levels, UINT_MAX), range = std::max(told.maximum, black + 1) - black;
    levels = told;
    // LibRaw converts four colours to three by a matrix.
    const bool mixesColors = raw_.imgdata.rawdata.iparams.colors > 3;
    const unsigned below = mixesColors ? 0 : lowerBlack(levels, range / kLeastShare);
    const auto picture = process(true, false);
    levels = told;
    const float lifted = static_cast<float>(below) / static_cast<float>(range);
    if (!picture) return false;
    float scale[3];
    for (size_t c = 0; c < 3; c++) {
      const float balance = raw_.imgdata.color.pre_mul[c];
      scale[c] = (1 + lifted) / (65535 * (shot_.hasOwnColors && balance > 1e-6f ? balance : 1));
    }
    const size_t colors = picture->colors;
    for (size_t y = 0; y < shot_.height; y++) {
      const auto* row = reinterpret_cast<const uint16_t*>(bytesOf(*picture)) +
                        std::min<size_t>(y, picture->height - 1) * picture->width * colors;
      auto* to = reinterpret_cast<uint16_t*>(pixels + y * rowBytes);
      for (size_t x = 0; x < shot_.width; x++) {
        std::array<float, 3> light;
        for (size_t c = 0; c < 3; c++)
          light[c] = row[std::min<size_t>(x, picture->width - 1) * colors + c % colors] * scale[c] - lifted;
        beyond.addTo(light, x, y);
        for (size_t c = 0; c < 3; c++) to[4 * x + c] = sensorValue(light[c]);
      }
    }
    return true;
  }

  Processed process(bool linear, bool halfSize) {
    auto& unpacked = raw_.imgdata.rawdata;
    for (size_t c = 0; told_[0] > 0 && c < 3; c++) unpacked.color.cam_mul[c] = static_cast<float>(1 / told_[c]);
    auto& settings = raw_.imgdata.params;
    const bool isGray = unpacked.iparams.colors == 1;  // white balance would only lighten a gray image
    // If this is false, LibRaw balances for daylight.
    settings.use_camera_wb = !isGray && (!shot_.hasOwnColors || shot_.neutral[0] > 0);
    std::fill_n(settings.user_mul, std::size(settings.user_mul), isGray ? 1.0F : 0.0F);
    settings.half_size = halfSize;
    constexpr int kUsual = -1, kAnyMosaic = 1;
    settings.user_qual = suitsUsualWay(unpacked) ? kUsual : kAnyMosaic;
    settings.output_bps = linear ? 16 : 8;
    settings.output_color = !linear || !shot_.hasOwnColors;
    settings.no_auto_bright = true;  // it would turn the brightest 1 % of the pixels white
    // Images should be twice as bright as the sensor's values. Highlights are compressed, so that none are clipped.
    settings.exp_correc = !linear && !raw_.is_coolscan_nef();  // the scanner's values need no brightening
    settings.exp_shift = 2;
    settings.exp_preser = 1;
    // 1: white balance darkens channels, so that no highlights are clipped.
    settings.highlight = !settings.output_color;
    settings.gamm[0] = linear ? 1 : 1 / 2.4;
    settings.gamm[1] = linear ? 1 : 12.92;
    const auto threads = this->threads();
    Processed picture(raw_.develop(), &LibRaw::dcraw_clear_mem);
    raw_.free_image();
    if (picture && (!picture->width || !picture->height || (picture->colors != 1 && picture->colors != 3)))
      picture.reset();
    if (picture && unpacked.iparams.filters == LIBRAW_XTRANS) fillCorners(*picture);
    return picture;
  }

  codexa::File file_;
  Parser raw_;
  std::unique_ptr<Parser> preview_;
  codexa::RAWShot shot_;
  LensHints lens_;
  std::array<double, 3> told_{};
  codexa::UnevenBlack black_;
  StoredCorrections stored_;
  Correct correct_;
  Rows rows_;
  size_t tileWidth_ = 0;
  bool alone_ = false;
  std::optional<bool> unpacked_;
  bool hasGuessed_ = false;
};

std::unique_ptr<codexa::RAWDecoder> openFile(codexa::File file) {
  auto decoder = std::make_unique<Decoder>();
  return decoder->open(file) ? std::move(decoder) : nullptr;
}

std::vector<std::string> cameras() { return {LibRaw::cameraList(), LibRaw::cameraList() + LibRaw::cameraCount()}; }

}  // namespace

extern "C" __attribute__((visibility("default"))) const codexa::RAWModule codexa_module{&openFile, &cameras};
