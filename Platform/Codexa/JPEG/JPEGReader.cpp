#include <algorithm>
#include <atomic>
#include <cmath>
#include <csetjmp>
#include <cstdio>
#include <cstring>

extern "C" {
#include <jerror.h>
#include <jpeglib.h>
}

#include "Basework/Log.h"
#include "Codexa/AuxiliaryPicture.h"
#include "Codexa/Budget.h"
#include "Codexa/ConvertedPixels.h"
#include "Codexa/FileFormat.h"
#include "Codexa/JPEG/JPEGBands.h"
#include "Codexa/JPEG/JPEGSegments.h"
#include "Codexa/Metadata/GainMapNumbers.h"
#include "Codexa/Metadata/GainMapXMP.h"
#include "Work/ForEach.h"
#include "Work/Limits.h"

namespace {

Ref<LXImage> noMemory(Ref<BWError>* error) {
  return LXImageFail(error, kLXImageErrorNoMemory, "There is no memory for the picture.");
}

// Decodes one file with libjpeg. Its errors leave by longjmp, so no object that needs a destructor may be
// created between setjmp and the call.
class Decoder {
 public:
  explicit Decoder(std::span<const uint8_t> file) {
    jpeg_.err = jpeg_std_error(&errors_);
    jpeg_.client_data = this;
    errors_.error_exit = [](j_common_ptr j) {
      auto& decoder = *static_cast<Decoder*>(j->client_data);
      decoder.reason_ = j->err->msg_code;
      longjmp(decoder.jump_, 1);
    };
    errors_.output_message = [](j_common_ptr) {};
    errors_.emit_message = [](j_common_ptr j, int level) {
      if (level < 0) static_cast<Decoder*>(j->client_data)->heed(j->err->msg_code);
    };
    if (setjmp(jump_)) return;
    jpeg_create_decompress(&jpeg_);
    // A short file can hold any number of scans, and each costs as much as the whole picture.
    progress_.progress_monitor = [](j_common_ptr j) {
      if (reinterpret_cast<j_decompress_ptr>(j)->input_scan_number > kMostScans ||
          static_cast<Decoder*>(j->client_data)->repeatsItself())
        j->err->error_exit(j);
    };
    jpeg_.progress = &progress_;
    jpeg_mem_src(&jpeg_, file.data(), file.size());
    made_ = true;
  }
  ~Decoder() { jpeg_destroy_decompress(&jpeg_); }
  Decoder(const Decoder&) = delete;
  Decoder& operator=(const Decoder&) = delete;

  bool readHeader() {
    if (!made_ || setjmp(jump_)) return false;
    jpeg_read_header(&jpeg_, TRUE);
    return true;
  }
  // Whether libjpeg found the same size and components as LXReadJPEGSegments, by which the
  // memory for the pixels is allocated.
  bool isOf(const LXFileInfo& info) const {
    const int components = info.colors == LXStoredColors::Inks ? 4 : info.kind.gray ? 1 : 3;
    return jpeg_.num_components == components && jpeg_.image_width == info.width && jpeg_.image_height == info.height;
  }
  // The bytes that libjpeg needs to collect the coefficients of several scans. A smaller
  // output size doesn't reduce them.
  uint64_t bytesBetweenScans() {
    uint64_t blocks = 0;
    for (int c = 0; c < jpeg_.num_components && jpeg_has_multiple_scans(&jpeg_); c++)
      blocks += uint64_t{jpeg_.comp_info[c].width_in_blocks} * jpeg_.comp_info[c].height_in_blocks;
    return blocks * sizeof(JBLOCK);
  }

  bool start(size_t factor) {
    if (setjmp(jump_)) return false;
    jpeg_.out_color_space = jpeg_.num_components == 1   ? JCS_GRAYSCALE
                            : jpeg_.num_components == 4 ? JCS_CMYK
                                                        : JCS_EXT_RGBX;
    jpeg_.scale_denom = static_cast<unsigned>(factor);
    jpeg_start_decompress(&jpeg_);
    return !ended_ || hasAllScans();
  }
  size_t width() const { return jpeg_.output_width; }
  size_t height() const { return jpeg_.output_height; }
  const jpeg_decompress_struct& state() const { return jpeg_; }
  bool read(const LXDecodedPixels& pixels) {
    return readRows(pixels.row(0), pixels.rowBytes(), height()) &&
           !(ended_ && jpeg_.arith_code);  // libjpeg's arithmetic decoder doesn't report missing data
  }
  // Decodes one band. This decoder must have been created for the band's file.
  bool read(const LXDecodedPixels& pixels, const LXJPEGBands::Band& band) {
    jpeg_.src->resync_to_restart = [](j_decompress_ptr j, int) -> boolean { return j->unread_marker = 0, TRUE; };
    const size_t unit = DCTSIZE * jpeg_.max_v_samp_factor / jpeg_.scale_denom, first = band.first * unit;
    return readRows(pixels.row(first), 0, first - band.top * unit) &&
           readRows(pixels.row(first), pixels.rowBytes(), std::min(band.end * unit, pixels.height()) - first) &&
           !guessed_;
  }
  bool hasGuessed() const { return guessed_; }
  // Reports why decoding failed.
  Ref<LXImage> fail(Ref<BWError>* error) const {
    if (reason_ == JERR_OUT_OF_MEMORY) return noMemory(error);
    if (reason_ == JERR_SOF_UNSUPPORTED || reason_ == JERR_BAD_PRECISION)  // a lossless or 12-bit JPEG file
      return LXImageFail(error, kLXImageErrorUnsupported, "The JPEG file is of a kind that can't be read.");
    return LXImageFail(error, kLXImageErrorDamaged, "The JPEG file is damaged.");
  }

 private:
  static constexpr int kMostScans = 100;  // progressive files usually have about ten

  bool readRows(uint8_t* first, size_t rowBytes, size_t count) {
    if (setjmp(jump_)) return false;
    for (size_t y = 0; y < count; y++) {
      JSAMPROW row = first + y * rowBytes;
      jpeg_read_scanlines(&jpeg_, &row, 1);
      if (jpeg_.out_color_space == JCS_CMYK) widenInks(row);
    }
    return true;
  }
  // Whether arithmetic-coded scans go through the coefficients too often. They take a hundred times as long as
  // Huffman-coded ones, even without any data. Progressive files have a first scan of each coefficient and up to two
  // refinements, which take about half as long.
  bool repeatsItself() {
    constexpr int kFirst = 2, kRefinement = 1, kMost = kFirst + 2 * kRefinement;
    if (!jpeg_.arith_code || std::exchange(scan_, jpeg_.input_scan_number) == jpeg_.input_scan_number) return false;
    const int each = jpeg_.progressive_mode ? jpeg_.Se - jpeg_.Ss + 1 : DCTSIZE2;
    coefficients_ += jpeg_.comps_in_scan * each * (jpeg_.progressive_mode && jpeg_.Ah ? kRefinement : kFirst);
    return coefficients_ > kMost * DCTSIZE2 * jpeg_.num_components;
  }
  // libjpeg warns about damage and goes on with guessed pixels. That is accepted, unless the file is truncated.
  void heed(int warning) {
    ended_ |= warning == JWRN_JPEG_EOF;
    if (warning != JWRN_HIT_MARKER && warning != JWRN_HUFF_BAD_CODE && warning != JWRN_MUST_RESYNC) return;
    if (ended_) longjmp(jump_, 1);
    guessed_ = true;
  }
  bool hasAllScans() const {
    for (int c = 0; c < jpeg_.num_components; c++) {
      if (!jpeg_.comp_info[c].quant_table) return false;  // libjpeg sets it at the component's first scan
      if (jpeg_.progressive_mode && std::ranges::count(jpeg_.coef_bits[c], 0) != DCTSIZE2) return false;
    }
    return true;
  }
  // Widens a row to 16 bits in place. Files with an Adobe marker store inverted values, with 0 for full ink.
  void widenInks(uint8_t* row) const {
    const uint8_t inversion = jpeg_.saw_Adobe_marker ? 0xff : 0;
    for (size_t i = 4 * width(); i-- > 0;) row[2 * i] = row[2 * i + 1] = row[i] ^ inversion;
  }

  jpeg_decompress_struct jpeg_{};
  jpeg_error_mgr errors_{};
  jpeg_progress_mgr progress_{};
  jmp_buf jump_;
  bool made_ = false, ended_ = false, guessed_ = false;
  int reason_ = 0;                   // libjpeg's error code
  int scan_ = 0, coefficients_ = 0;  // for repeatsItself
};

// The number of threads for one image. Decoding on several cores takes half as much CPU time again, so images that are
// decoded at the same time share the cores.
class Share {
 public:
  Share() : threads_(work::processorCount() / ++decoding) {}
  ~Share() { decoding--; }
  Share(const Share&) = delete;
  Share& operator=(const Share&) = delete;
  size_t threads() const { return threads_; }

 private:
  static inline std::atomic<size_t> decoding = 0;
  const size_t threads_;
};

// Decodes bands on several threads. Returns false if the file can't be cut, or is damaged: after damage, the pixels
// depend on everything before them, so the file must be decoded as a whole.
bool readOnCores(size_t threads, std::span<const uint8_t> file, const Decoder& whole, size_t factor,
                 const LXDecodedPixels& pixels) {
  if (threads < 2 || !LXJPEGBands::suit(file, whole.state())) return false;
  LXJPEGBands bands(file, whole.state());
  std::atomic<bool> sound = true;
  work::forEach(threads, threads, [&](size_t) {
    while (const auto band = bands.next())
      if (Decoder d(band->file); !d.readHeader() || !d.start(factor) || !d.read(pixels, *band)) sound = false;
  });
  return sound && bands.isComplete();
}

Ref<LXImage> decode(std::span<const uint8_t> file, const LXFileInfo& info, size_t factor, Ref<BWError>* error) {
  // A block of 64 pixels takes a bit at least; twice that is allowed for.
  constexpr size_t kMostPixelsPerByte = 1024;
  if (info.width * info.height / kMostPixelsPerByte > file.size())
    return LXImageFail(error, kLXImageErrorDamaged, "The JPEG file is too short for its size.");
  Decoder d(file);
  if (!d.readHeader() || !d.isOf(info)) return d.fail(error);
  const uint64_t pixelBytes = info.width * info.height * info.kind.bytes() / (factor * factor);
  if (!work::mayTakeMemory(d.bytesBetweenScans() + pixelBytes)) return noMemory(error);
  if (!d.start(factor)) return d.fail(error);
  const LXDecodedPixels pixels(d.width(), d.height(), info.kind);
  if (!pixels) return noMemory(error);
  const Share share;
  if (!readOnCores(share.threads(), file, d, factor, pixels) && !d.read(pixels)) return d.fail(error);
  if (d.hasGuessed()) BWLog("codexa", "jpeg").log(BWLog::Default, "The JPEG file is damaged; some pixels are guessed.");
  const auto space = LXConvertStoredColors(pixels, info);
  if (info.colors != LXStoredColors::GrayOrRGB) pixels.fillUnused();
  return pixels.image(space);
}

class Reader : public LXFileReader {
 public:
  explicit Reader(const Ref<BWData>& file) : file_(file) {}

  bool open() {
    if (!LXReadJPEGSegments(*file_, s_)) return false;
    s_.info.colorSpace = LXColorSpaceCreateWithICCData(BWData::withBytes(s_.profile.data(), s_.profile.size()));
    if (!s_.info.colorSpace) s_.info.colorSpace = LXColorSpaceByTags(s_.info.tags, s_.info.kind.gray);
    return true;
  }

  Ref<BWDictionary> properties(size_t) const override {
    const auto properties = LXPropertiesOf(s_.info, file_->length());
    if (s_.components == 3)
      properties->set(kLXImagePropertyJPEGDictionary,
                      BWDictionary::of({{kLXImagePropertyJPEGChromaSubsamplingX, s_.samplingX},
                                        {kLXImagePropertyJPEGChromaSubsamplingY, s_.samplingY}}));
    return properties;
  }

  std::optional<LXPictureForm> form(size_t) const override { return LXFormOf(s_.info); }

  Ref<LXImage> image(size_t, size_t factor, Ref<BWError>* error) const override {
    if (s_.components != 1 && s_.components != 3 && s_.components != 4)
      return LXImageFail(error, kLXImageErrorUnsupported, "Only gray, RGB and CMYK pictures can be read.");
    return decode(*file_, s_.info, factor, error);
  }

  Ref<LXImage> thumbnail(size_t) const override {
    LXJPEGSegments own;
    if (!LXReadJPEGSegments(s_.info.tags.thumbnail, own) || (own.components != 1 && own.components != 3))
      return nullptr;
    if (!isOfUsualSize(own.info)) return nullptr;
    own.info.colorSpace = s_.info.colorSpace;
    return withoutBars(decode(s_.info.tags.thumbnail, own.info, 1, nullptr));
  }

  Ref<BWDictionary> auxiliary(size_t, std::string_view type) const override {
    for (const auto& file : LXPicturesBehindJPEG(*file_, s_.pictureIndex)) {
      LXJPEGSegments other;
      if (!LXReadJPEGSegments(file, other) || (other.components != 1 && other.components != 3)) continue;
      if (!isOfUsualSize(other.info)) continue;
      const auto metadata = LXImageMetadataCreateFromXMPData(other.info.xmp);
      auto ofGainMap = LXGainMapFromCommonForm(metadata);
      if (!ofGainMap && LXAuxiliaryTypeOf(metadata).empty()) ofGainMap = LXReadGainMapNumbers(other.gainMapNumbers);
      if ((ofGainMap ? kLXImageAuxiliaryDataTypeISOGainMap : LXAuxiliaryTypeOf(metadata)) != type) continue;
      return LXAuxiliaryInfo(type, decode(file, other.info, 1, nullptr), ofGainMap ? ofGainMap : metadata);
    }
    return nullptr;
  }

 private:
  bool isOfUsualSize(const LXFileInfo& beside) const {
    return codexa::mayHoldBeside(file_->length(), s_.info.width * s_.info.height, beside.width * beside.height);
  }

  // Crops a thumbnail to the proportions of the photo. Many cameras store 160 × 120 pixels for all photos, as the DCF
  // standard demands, and add black bars to those of other proportions.
  Ref<LXImage> withoutBars(const Ref<LXImage>& small) const {
    const auto width = static_cast<double>(small->width()), height = static_cast<double>(small->height());
    const double ratio = static_cast<double>(s_.info.width) / static_cast<double>(s_.info.height);
    const auto bar = [](double all, double photo) { return all - photo < 2 ? 0 : std::ceil((all - photo) / 2); };
    return LXImageCreateWithImageInRect(
        small, LXRectInset({0, 0, width, height}, bar(width, height * ratio), bar(height, width / ratio)));
  }

  Ref<BWData> file_;
  LXJPEGSegments s_;
};

}  // namespace

bool LXIsJPEG(std::span<const uint8_t> f) { return f.size() >= 3 && f[0] == 0xFF && f[1] == 0xD8 && f[2] == 0xFF; }

std::unique_ptr<LXFileReader> LXOpenJPEG(const Ref<BWData>& file, Ref<BWError>* error) {
  auto reader = std::make_unique<Reader>(file);
  if (reader->open()) return reader;
  return LXImageFail(error, kLXImageErrorDamaged, "The JPEG file is damaged.");
}
