// Reading the payload of a QR code gives a text or nil. Reading an archive gives a barcode or nil.
#include "Velorin/VLBarcodeDescriptor.h"
#include "Velorin/VLFeature.h"
#include "fuzz/search.h"

std::vector<Ref<BWData>> samples() {
  const auto payload = BWData::withBytes("\x40\x14\x10", 3);
  return {payload, bwArchivedData(VLQRCodeDescriptor::descriptorWithPayload(payload, 1, 0, 'L')),
          bwArchivedData(VLAztecCodeDescriptor::descriptorWithPayload(payload, true, 2, 3)),
          bwArchivedData(VLPDF417CodeDescriptor::descriptorWithPayload(payload, false, 3, 3)),
          bwArchivedData(VLDataMatrixCodeDescriptor::descriptorWithPayload(payload, 10, 10, 200))};
}

static void read(const Ref<VLQRCodeDescriptor>& code) {
  if (code) VLQRCodeFeature::featureWithInternalRepresentation({.descriptor = code})->messageString();
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  for (const int version : {1, 10, 27})  // the length of a text has a different number of bits in each
    read(VLQRCodeDescriptor::descriptorWithPayload(BWData::withBytes(data, size), version, 0, 'L'));
  const auto code = bwUnarchivedObject({&VLBarcodeDescriptor::class_, &BWData::class_}, {data, size});
  read(as<VLQRCodeDescriptor>(code));
  if (code && !bwArchivedData(code->copy())) std::abort();
  return 0;
}
