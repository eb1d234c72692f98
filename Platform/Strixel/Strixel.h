// Barcodes: finds QR symbols in pictures, tells what their payloads say, and writes symbols of several kinds. Any
// thread may call these.
#pragma once
#include <vector>

#include "Basework/Data.h"
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"
#include "Lattix/Geometry.h"
#include "Strixel/CodesModule.h"

// The key of the array of symbols in a search's result.
inline constexpr const char* kSTXBSymbolDescriptionArray = "SymbolDescriptionArray";
// The keys of the dictionary that describes a symbol.
inline constexpr const char* kSTXBBarcodeType = "BarcodeType";        // the name of a symbology
inline constexpr const char* kSTXBBarcodeRawData = "BarcodeRawData";  // the data codewords after error correction
inline constexpr const char* kSTXBBarcodeString = "BarcodeString";
inline constexpr const char* kSTXBCodeProperties = "CodeProperties";
// The top left, bottom left, bottom right and top right corner of the upright symbol, each with "X" and "Y" in pixels
// from the buffer's top left corner.
inline constexpr const char* kSTXBCodeLocation = "CodeLocation";
// The properties of a QR symbol. A search gives the level as an index of "MLHQ".
inline constexpr const char* kSTXBErrorCorrectionLevel = "ErrorCorrectionLevel";
inline constexpr const char* kSTXBSymbolVersion = "SymbolVersion";
inline constexpr const char* kSTXBQRMask = "QRMASK";

inline constexpr const char* kSTXBSymbologyQR = "QR";

// The settings of a search. By default, no symbology is enabled.
struct STXBConfig;
STXBConfig* STXBConfigCreate();  // null if the module for codes is missing
void STXBConfigFree(STXBConfig*);
void STXBConfigSetSymbologiesEnabled(STXBConfig*, const std::vector<std::string_view>& names);
void STXBConfigSetMaxQRModuleSamples(STXBConfig*, int count);  // modules along a side; larger symbols are left out

// Searches the Y' plane of an 8-bit Y'CbCr buffer, within a rectangle that counts from its top left corner. Nil for
// other buffers, and when memory runs out.
Ref<BWDictionary> STXBCreateFrameInfoBySearchingForBarcodesInDQPixelBuffer(const STXBConfig*, const Ref<DQPixelBuffer>&,
                                                                           const LXRect&);

// Adds the text to a symbol that has its type, raw data and properties. If the payload names no encoding for its bytes,
// the given one, an iconv name, is tried first. Otherwise they are Shift JIS if they look like it, or Latin-1. Nil for
// a broken payload. Needs no module.
Ref<BWDictionary> STXBCreateSymbolDescriptorFromBasicDescriptorWithDefaultPayloadEncoding(
    const Ref<BWDictionary>& basic, const char* encoding = "UTF-8");

// Creates a symbol. If the module is missing, `problem` says so.
codes::Modules STXBWriteSymbol(const codes::Message&);
// Draws a QR symbol again that was read before. `level` is a letter of "MLHQ".
codes::Modules STXBDrawQRSymbol(const Ref<BWData>& payload, int version, char level, int mask);
