// Barcodes as pictures: black and white, a pixel for each module, which keeps its edges however much it is enlarged.
#include <cmath>

#include "Basework/Null.h"
#include "Strixel/Strixel.h"
#include "Velorin/VLBarcodeDescriptor.h"
#include "core/complaints.h"
#include "filters/filter-kit.h"

namespace {

using codes::Message, codes::Modules;

struct Margins {
  int across = 0, along = 0;  // modules on the left and on the right; above and below
};

// Draws the modules of an encoded symbol into a gray bitmap, one byte for each pixel. A failed
// encoding arrives here as `problem`, so callers may pass the encoder's result on unchecked.
Ref<VLImage> pictureOf(const BWObject& filter, const Modules& code, int rowHeight, Margins margins) {
  if (!code.problem.empty()) return refuse("%{public}s: %{public}s", filter.isa().name, code.problem);
  // Only the rows are stretched by `rowHeight`; the margins are added as plain pixels. A QR code
  // of 21 modules with margins of 4 becomes 29 by 29 pixels, and a PDF417 code of 10 rows with
  // margins of 2 becomes 34 pixels high.
  const int width = code.width + 2 * margins.across, height = code.height * rowHeight + 2 * margins.along;
  // Everything starts out white, so the margins need no drawing and the loops only set dark
  // pixels.
  std::vector<uint8_t> pixels(static_cast<size_t>(width) * static_cast<size_t>(height), 255);
  // Runs over pixel rows, and the whole-number division finds the row of modules: with a row
  // height of 3, y 0 to 2 read row 0 and y 3 to 5 read row 1.
  for (int y = 0; y < code.height * rowHeight; y++)
    for (int x = 0; x < code.width; x++)
      if (code.dark[static_cast<size_t>(y / rowHeight * code.width + x)])
        pixels[static_cast<size_t>((y + margins.along) * width + x + margins.across)] = 0;
  const auto data = BWData::withBytes(pixels.data(), pixels.size());
  // The rows have no padding, so the width is also the number of bytes in a row.
  return VLImage::imageWithBitmapData(data, static_cast<size_t>(width),
                                      {static_cast<double>(width), static_cast<double>(height)}, kVLFormatL8,
                                      {{kVLImageColorSpace, BWNull::null()}, {kVLImageContentDigest, data}})
      ->imageBySamplingNearest();
}

class CodeGenerator : public VLFilter {
  VL_FILTER(CodeGenerator, VLFilter, "7", "10.9", {Generator, StillImage, BuiltIn})
  VL_INPUT(BWString, inputMessage, .orClass = "BWData",
           .about = "What the code says: a BWString, or BWData whose bytes are taken as they are.");
  Ref<VLImage> output() override = 0;

 protected:
  // Returns nothing if the filter has no message.
  std::optional<Message> message(Message::Kind kind) const {
    // The input may hold either class. `text` is empty if it holds something other than a string,
    // which is why the object itself is looked at next.
    const Ref<BWString> text = inputMessage;
    const auto data = as<BWData>(inputMessage.object());
    // An input that isn't set is no error and passes silently; only an object of a wrong class is
    // complained about.
    if (inputMessage.object() && !text && !data)
      complain("%{public}s: inputMessage must be a BWString or BWData.", isa().name);
    if (text) return Message{.kind = kind, .bytes = text->str()};
    if (data) return Message{.kind = kind, .bytes = data->text(), .isText = false};
    return std::nullopt;
  }
};

int wholeOf(const VLInput<BWNumber>& input, int least, int most) {
  const double value = input->doubleValue();
  // The upper limit is applied before rounding, so that a huge value can't overflow the
  // conversion. NaN fails the comparison and gives `least`.
  return value >= least ? static_cast<int>(std::lround(std::min<double>(value, most))) : least;
}

class VLQRCodeGenerator final : public CodeGenerator {
  VL_FILTER(VLQRCodeGenerator, CodeGenerator, .about = "Draws a message as a QR code, a pixel for each module.")
  VL_INPUT(BWString, inputCorrectionLevel, .def = "M",
           .about = "How much of the code may be damaged: L, M, Q or H, for 7, 15, 25 or 30 percent.");

  Ref<VLImage> output() override {
    constexpr std::string_view kLevels = "LMQH";
    auto wanted = message(Message::QR);
    if (!wanted) return nullptr;
    const std::string letter = inputCorrectionLevel->str();
    // The length has to be checked first, because find() would also accept an empty string or
    // "LM", both at position 0.
    const size_t level = letter.size() == 1 ? kLevels.find(letter) : kLevels.npos;
    if (level == kLevels.npos) return refuse("%{public}s: inputCorrectionLevel must be L, M, Q or H.", isa().name);
    // The encoder's levels start at 1: L is 1, M is 2, Q is 3 and H is 4.
    wanted->correction = static_cast<int>(level) + 1;
    // The QR code standard asks for a quiet zone of four modules on every side.
    return pictureOf(*this, STXBWriteSymbol(*wanted), 1, {4, 4});
  }
};

class VLAztecCodeGenerator final : public CodeGenerator {
  VL_FILTER(VLAztecCodeGenerator, CodeGenerator, .about = "Draws a message as an Aztec code, a pixel for each module.")
  VL_INPUT(BWNumber, inputCorrectionLevel, .type = Integer, .def = 23, .min = 5, .max = 95, .sliderMin = 5,
           .sliderMax = 95,
           .about = "The percentage of the code that corrects errors, at least; it is raised to 10, 23, 36 or 50.");
  VL_INPUT(BWNumber, inputLayers, .type = Integer, .min = 1, .max = 32,
           .about = "The rings around its middle; without it, as many as the message needs.");
  VL_INPUT(BWNumber, inputCompactStyle, .type = Boolean,
           .about = "Whether the middle is the smaller one; without it, whichever gives the smaller code.");

  Ref<VLImage> output() override {
    auto wanted = message(Message::Aztec);
    if (!wanted) return nullptr;
    constexpr int kMostCompactLayers = 4;
    const bool isStyled = static_cast<bool>(inputCompactStyle), isCompact = inputCompactStyle->boolValue();
    // Zero layers means that no number is set and the encoder may choose.
    const int percent = wholeOf(inputCorrectionLevel, 0, 100), layers = wholeOf(inputLayers, 0, 32);
    // Turns the percentage into one of four steps, rounding up: up to 10 gives 1, up to 23 gives
    // 2, up to 36 gives 3, and more gives 4. The default of 23 therefore gives 2.
    wanted->correction = 1 + (percent > 10) + (percent > 23) + (percent > 36);
    if (isCompact && layers > kMostCompactLayers)
      return refuse("%{public}s: a compact code has at most %d layers.", isa().name, kMostCompactLayers);
    // Sizes 1 to 4 are the compact codes and 5 to 36 the full ones with 1 to 32 layers. Three
    // layers become size 3 if compact and 7 if not.
    if (layers) wanted->size = isCompact ? layers : kMostCompactLayers + layers;
    Modules code = STXBWriteSymbol(*wanted);
    // Unless a size is set, the encoder chooses a compact code whenever the message fits into one.
    const int compactLayers = (code.width - 11) / 4;
    // Only a style without a number of layers needs this second look, as the encoder may have
    // chosen the other style. A compact code is 11 modules wide plus 4 for each layer, so a result
    // above 4 layers means a full code.
    if (!layers && isStyled && code.problem.empty() && isCompact != (compactLayers <= kMostCompactLayers)) {
      if (isCompact) return refuse("%{public}s: the message is too long for a compact code.", isa().name);
      // A full code holds more than a compact one with as many layers, so the message still fits.
      // A compact code 19 wide has 2 layers and is encoded again as size 6, the full code with 2
      // layers.
      wanted->size = kMostCompactLayers + compactLayers;
      code = STXBWriteSymbol(*wanted);
    }
    return pictureOf(*this, code, 1, {});
  }
};

class VLPDF417BarcodeGenerator final : public CodeGenerator {
  VL_FILTER(VLPDF417BarcodeGenerator, CodeGenerator,
            .about = "Draws a message as a PDF417 code, whose rows are three modules high, a pixel for each module.")
  VL_INPUT(BWNumber, inputMinWidth, .about = "The least width in pixels.");
  VL_INPUT(BWNumber, inputMaxWidth, .about = "The greatest width in pixels.");
  VL_INPUT(BWNumber, inputMinHeight, .about = "The least height in pixels.");
  VL_INPUT(BWNumber, inputMaxHeight, .about = "The greatest height in pixels.");
  VL_INPUT(BWNumber, inputDataColumns, .type = Integer, .min = 1, .max = 30, .about = "The columns of data.");
  VL_INPUT(BWNumber, inputRows, .type = Integer, .min = 3, .max = 90, .about = "The least number of rows.");
  VL_INPUT(BWNumber, inputPreferredAspectRatio, .about = "The width over the height that the code comes near to.");
  VL_INPUT(BWNumber, inputCompactionMode, .type = Integer, .about = "Changes nothing: the shortest form is taken.");
  VL_INPUT(BWNumber, inputCompactStyle, .type = Boolean, .about = "Whether the right edge is left out.");
  VL_INPUT(BWNumber, inputCorrectionLevel, .type = Integer, .min = 0, .max = 8,
           .about = "How many errors can be corrected; without it, as many as the message's length recommends.");
  VL_INPUT(BWNumber, inputAlwaysSpecifyCompaction, .type = Boolean, .about = "Changes nothing.");

  static constexpr int kRowHeight = 3;
  // Two modules are the quiet zone that PDF417 asks for. misfitOf() and highEnough() count it too,
  // so the limits of size apply to the finished picture.
  static constexpr Margins kMargins{2, 2};

  // Returns how far the code's aspect ratio is from the preferred one; nothing if the code exceeds a limit of size.
  std::optional<double> misfitOf(const Modules& code) const {
    // Must follow the same formula as pictureOf(), or codes would be judged by a size that they
    // aren't drawn with.
    const double width = code.width + 2 * kMargins.across, height = code.height * kRowHeight + 2 * kMargins.along;
    const auto isWithin = [](double length, const VLInput<BWNumber>& least, const VLInput<BWNumber>& most) {
      // A limit that isn't set restricts nothing, and a length equal to a limit is still allowed.
      return !(least && length < least->doubleValue()) && !(most && length > most->doubleValue());
    };
    if (!code.problem.empty() || !isWithin(width, inputMinWidth, inputMaxWidth) ||
        !isWithin(height, inputMinHeight, inputMaxHeight))
      return std::nullopt;
    // A ratio that isn't above zero is replaced by 3. The logarithm makes too wide and too narrow
    // count alike: against 3, ratios of 6 and 1.5 both miss by log 2, about 0.69.
    const double ratio = inputPreferredAspectRatio->doubleValue();
    return std::abs(std::log(width / height / (ratio > 0 ? ratio : 3)));
  }

  // Encodes the message with more rows than it needs, if the minimum height asks for them.
  Modules highEnough(Message wanted) const {
    // Encodes once to learn how many rows the message needs by itself. `wanted` is a copy, so the
    // rows set below don't carry over to the caller's next try.
    const Modules code = STXBWriteSymbol(wanted);
    constexpr int kMostRows = 90;
    // Reverses the height formula and rounds up: a minimum of 100 pixels needs (100 - 4) / 3 = 32
    // rows, and 101 needs 33.
    const double rows = std::ceil((inputMinHeight->doubleValue() - 2 * kMargins.along) / kRowHeight);
    // If more than 90 rows were needed, the lower code is returned, and misfitOf() then turns it
    // down for its height.
    if (!code.problem.empty() || !(rows > code.height && rows <= kMostRows)) return code;
    wanted.rows = static_cast<int>(rows);
    return STXBWriteSymbol(wanted);
  }

  Ref<VLImage> output() override {
    auto wanted = message(inputCompactStyle->boolValue() ? Message::CompactPDF417 : Message::PDF417);
    if (!wanted) return nullptr;
    constexpr int kMostColumns = 30;
    // Shifted by one, because 0 leaves the level to the encoder: level 0 is passed as 1 and level
    // 8 as 9.
    wanted->correction = inputCorrectionLevel ? 1 + wholeOf(inputCorrectionLevel, 0, 8) : 0;
    wanted->size = wholeOf(inputDataColumns, 0, kMostColumns);
    wanted->rows = wholeOf(inputRows, 0, 90);
    Modules code = STXBWriteSymbol(*wanted);
    // Without any wish about the shape, the encoder's first result is drawn as it is.
    const bool isShaped =
        inputMinWidth || inputMaxWidth || inputMinHeight || inputMaxHeight || inputPreferredAspectRatio;
    if (isShaped && code.problem.empty()) {
      std::optional<double> least;
      // A given number of columns is the only one tried; otherwise all from 1 to 30 are. It is
      // saved first because the loop changes `wanted->size`.
      const int given = wanted->size, last = given ? given : kMostColumns;
      for (wanted->size = given ? given : 1; wanted->size <= last; wanted->size++) {
        Modules other = highEnough(*wanted);
        const auto misfit = misfitOf(other);
        // Keeps the best code so far. The comparison is strict, so of two equally good codes the
        // one with fewer columns stays.
        if (misfit && (!least || *misfit < *least)) code = std::move(other), least = misfit;
      }
      // Reached without a value if each try either failed to encode or broke a limit.
      if (!least) return refuse("%{public}s: no code for the message has such a size.", isa().name);
    }
    return pictureOf(*this, code, kRowHeight, kMargins);
  }
};

class VLCode128BarcodeGenerator final : public CodeGenerator {
  VL_FILTER(VLCode128BarcodeGenerator, CodeGenerator,
            .about = "Draws a message in ASCII as a Code 128 barcode, whose narrowest bars are a pixel wide.")
  VL_INPUT(BWNumber, inputQuietSpace, .type = Integer, .def = 10, .min = 0, .max = 100, .sliderMin = 0, .sliderMax = 20,
           .about = "The white pixels to the left and right; scanners want 10.");
  VL_INPUT(BWNumber, inputBarcodeHeight, .type = Integer, .def = 32, .min = 1, .max = 500, .sliderMin = 1,
           .sliderMax = 500, .about = "The height of the bars in pixels.");

  Ref<VLImage> output() override {
    const auto wanted = message(Message::Code128);
    // The height of the bars is passed as the row height, which stretches the modules downwards.
    // The quiet space goes to the left and right only.
    return wanted ? pictureOf(*this, STXBWriteSymbol(*wanted), wholeOf(inputBarcodeHeight, 1, 500),
                              {wholeOf(inputQuietSpace, 0, 100), 0})
                  : nullptr;
  }
};

class VLBarcodeGenerator final : public VLFilter {
  VL_FILTER(VLBarcodeGenerator, VLFilter, "11", "10.13", {Generator, StillImage, BuiltIn},
            "Draws a QR code as it was detected, module for module.")
  VL_INPUT(VLBarcodeDescriptor, inputBarcodeDescriptor,
           .about = "A VLQRCodeDescriptor, as features of detected codes have them. Other codes are not drawn.");

  Ref<VLImage> output() override {
    const Ref<BWObject>& given = inputBarcodeDescriptor.object();
    const auto code = as<VLQRCodeDescriptor>(given);
    // A descriptor of another kind is refused by name, while an input that isn't set just gives no
    // picture.
    if (!code) return given ? refuse("%{public}s draws no %{public}s.", isa().name, given->isa().name) : nullptr;
    // Takes the version, level and mask from the descriptor instead of choosing them anew, since
    // other values would arrange the same payload differently. The level is a letter kept as a
    // number, hence the cast to char.
    return pictureOf(*this,
                     STXBDrawQRSymbol(code->errorCorrectedPayload(), static_cast<int>(code->symbolVersion()),
                                      static_cast<char>(code->errorCorrectionLevel()), code->maskPattern()),
                     1, {4, 4});
  }
};

}  // namespace
