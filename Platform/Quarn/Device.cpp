/*
 * Provides the process's single software device and reports its abilities and limits. There is
 * none if quarnProcessorLevel() returns 0. The methods test isNil() and then answer with an empty
 * string, false or 0.
 */
#include "Quarn/Device.h"

#include "Quarn/CompilerModule.h"
#include "Quarn/TextureFunctions.h"
#include "Work/Limits.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"

BW_CLASS_IMPLEMENT(QRNDevice, BWObject)

const Ref<QRNDevice>& QRNCreateSystemDefaultDevice() {
  // Never deleted, so the reference stays valid while other static objects are destroyed at exit.
  static auto& device = *new Ref<QRNDevice>(quarnProcessorLevel() ? make<QRNDevice>() : nullptr);
  return device;
}
std::vector<Ref<QRNDevice>> QRNCopyAllDevices() {
  const auto& device = QRNCreateSystemDefaultDevice();
  return device ? std::vector{device} : std::vector<Ref<QRNDevice>>();
}

std::string QRNDevice::name() const { return isNil() ? "" : "Software device"; }
bool QRNDevice::canCompile() const { return !isNil() && quarn::hasCompiler(); }
void QRNDevice::prepareCompiler() const {
  if (!isNil()) work::async([] { work::tryAllocating(quarn::openCompiler); });
}
uint64_t QRNDevice::sharedMemorySize() const { return isNil() ? 0 : work::usableMemory(); }
uint64_t QRNDevice::maxBufferLength() const { return sharedMemorySize() / 2; }

QRNPixelFormatInfo QRNPixelFormatGetInfoForDevice(const QRNDevice*, uint32_t format) {
  switch (format) {
// Each listed format becomes a case; unlisted numbers get an empty info.
#define QRN_FORMAT(number, name, bytes, can) \
  case number: return {"QRNPixelFormat" #name, can, bytes};
    QRN_PIXEL_FORMATS(QRN_FORMAT)
#undef QRN_FORMAT
    default: return {};
  }
}
