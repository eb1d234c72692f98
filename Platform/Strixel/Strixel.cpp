/*
 * Connects the barcode interface to a module, opened at run time, that finds and draws the
 * symbols. A search takes the module's functions and its settings from a config, reads the luma of
 * a pixel buffer and returns dictionaries. Text is added in a separate step, from the type, raw
 * data and properties in such a dictionary, without the module. Writing and drawing take no
 * config: they open the module themselves and return failures as text.
 */
#include "Strixel/Strixel.h"

#include <algorithm>
#include <climits>

#include "Basework/Array.h"
#include "Basework/Data.h"
#include "Basework/Log.h"
#include "Basework/Process/Module.h"
#include "Dequel/LockedLuma.h"
#include "Strixel/CodesModule.h"
#include "Strixel/QRPayload.h"
#include "Work/DefaultFPEnvironment.h"

struct STXBConfig {
  // Belongs to the module; freeing a config leaves it alone.
  const codes::Module& engine;
  bool findsQR = false;
  int maxQRModuleSamples = INT_MAX;
};

// Returns null on failure and puts the reason in `problem`, which drawn() passes on to its caller
// and STXBConfigCreate() drops.
static const codes::Module* module(std::string& problem) {
  std::string reason;
  const auto tell = [&] {
    BWLog("org.velorin", "codes").log(BWLog::Error, "The module for codes can't be opened: %s", reason);
  };
  const auto* found = bwModuleFunctions<codes::Module>("strixel-codes.so", codes::kModuleSymbol, reason, tell);
  if (!found) problem = "The module for codes can't be opened: " + reason;
  return found;
}

STXBConfig* STXBConfigCreate() {
  std::string problem;
  const auto* engine = module(problem);
  return engine ? new STXBConfig{*engine} : nullptr;
}

void STXBConfigFree(STXBConfig* config) { delete config; }

void STXBConfigSetSymbologiesEnabled(STXBConfig* config, const std::vector<std::string_view>& names) {
  // Each call replaces the earlier choice, so a list without QR turns the search off again.
  config->findsQR = std::ranges::count(names, kSTXBSymbologyQR);
}

void STXBConfigSetMaxQRModuleSamples(STXBConfig* config, int count) { config->maxQRModuleSamples = count; }

static Ref<BWDictionary> descriptionOf(const codes::QRSymbol& symbol, const LXRect& searched) {
  const auto location = make<BWArray>();
  // The module counts from the corner of the part it was given, so the origin of that part is
  // added: x = 12 in a part that starts at 100 becomes 112.
  for (const codes::Point& p : symbol.corners)
    location->push_back(BWDictionary::of({{"X", p.x + searched.x}, {"Y", p.y + searched.y}}));
  const auto properties = BWDictionary::of(
      {{kSTXBErrorCorrectionLevel, symbol.level}, {kSTXBSymbolVersion, symbol.version}, {kSTXBQRMask, symbol.mask}});
  const auto payload =
      symbol.payload.empty() ? nullptr : BWData::withBytes(symbol.payload.data(), symbol.payload.size());
  return {{kSTXBBarcodeType, kSTXBSymbologyQR},
          {kSTXBCodeLocation, location},
          {kSTXBCodeProperties, properties},
          {kSTXBBarcodeRawData, payload}};
}

Ref<BWDictionary> STXBCreateFrameInfoBySearchingForBarcodesInDQPixelBuffer(const STXBConfig* config,
                                                                           const Ref<DQPixelBuffer>& buffer,
                                                                           const LXRect& rect) try {
  const LockedLuma luma(buffer, rect);
  const work::DefaultFPEnvironment fpEnvironment;
  if (!luma.pixels) return nullptr;
  const auto symbols = make<BWArray>();
  // With QR disabled, the result is an empty array rather than nil.
  if (config->findsQR)
    for (const auto& symbol : config->engine.qrSymbols({luma.pixels, luma.width, luma.height, luma.rowBytes}))
      if (codes::modulesAcross(symbol.version) <= config->maxQRModuleSamples)
        symbols->push_back(descriptionOf(symbol, luma.rect));
  return {{kSTXBSymbolDescriptionArray, symbols}};
} catch (const std::exception&) {
  return nullptr;
}

Ref<BWDictionary> STXBCreateSymbolDescriptorFromBasicDescriptorWithDefaultPayloadEncoding(
    const Ref<BWDictionary>& basic, const char* encoding) {
  const auto payload = as<BWData>((*basic)[kSTXBBarcodeRawData]);
  if (!payload || as<BWString>((*basic)[kSTXBBarcodeType])->str() != kSTXBSymbologyQR) return nullptr;
  const auto properties = as<BWDictionary>((*basic)[kSTXBCodeProperties]);
  const auto text = codes::textOfQRPayload(*payload, (*properties)[kSTXBSymbolVersion]->intValue(), encoding);
  if (!text) return nullptr;
  // The text goes into a copy, so the caller's dictionary stays as it was.
  const auto symbol = as<BWDictionary>(basic->copy());
  symbol->set(kSTXBBarcodeString, *text);
  return symbol;
}

// Turns both a module that can't be opened and an exception from `draw` into a `problem`, so that
// callers get a result either way.
static codes::Modules drawn(auto&& draw) try {
  std::string problem;
  if (const auto* engine = module(problem)) return draw(*engine);
  return {.problem = problem};
} catch (const std::exception&) {
  return {.problem = "There is not enough memory."};
}

codes::Modules STXBWriteSymbol(const codes::Message& message) {
  return drawn([&](const codes::Module& m) { return m.write(message); });
}

codes::Modules STXBDrawQRSymbol(const Ref<BWData>& payload, int version, char level, int mask) {
  const auto* bytes = static_cast<const uint8_t*>(payload->bytes());
  return drawn([&](const codes::Module& m) {
    // The corners stay unset, because drawing ignores them. The level becomes its index in
    // kLevels, such as 2 for H.
    return m.drawQR({.version = version,
                     .level = static_cast<int>(codes::kLevels.find(level)),
                     .mask = mask,
                     .payload = {bytes, bytes + payload->length()}});
  });
}
