/*
 * Turns a colour space into an object for an archive and back. Both functions try the same two
 * tables in the same order, device spaces first, then spaces made of numbers, and leave what
 * matches neither to ICC data.
 */
#include "Velorin/filter/stored-color-space.h"

#include "Basework/Array.h"

using enum LXColorSpaceType;

// The words end up in archives, so a changed word would no longer match what existing archives
// contain.
static constexpr struct {
  LXColorSpaceType type;
  const char* word;
  Ref<LXColorSpace> (*create)();
} kDevices[] = {{DeviceGray, "cs_deviceGray", LXColorSpaceCreateDeviceGray},
                {DeviceRGB, "cs_deviceRGB", LXColorSpaceCreateDeviceRGB},
                {DeviceCMYK, "cs_deviceCMYK", LXColorSpaceCreateDeviceCMYK}};

// The graphics layer lists the type before these numbers. An archive only has the numbers, whose count tells the type.
static constexpr struct {
  LXColorSpaceType type;
  size_t count;
} kNumbered[] = {{CalibratedGray, 7}, {Lab, 10}, {CalibratedRGB, 18}};

Ref<BWObject> storedColorSpace(const Ref<LXColorSpace>& space) {
  for (const auto& device : kDevices)
    if (device.type == LXColorSpaceGetType(space)) return BWString::box(device.word);
  for (const auto& [type, count] : kNumbered)
    if (type == LXColorSpaceGetType(space)) {
      const auto list = as<BWArray>(LXColorSpaceCopyPropertyList(space));
      auto numbers = make<BWArray>();
      for (size_t i = 1; i <= count; ++i) numbers->push_back((*list)[i]);
      return numbers;
    }
  return LXColorSpaceCopyICCData(space);
}

Ref<LXColorSpace> restoredColorSpace(const Ref<BWObject>& form) {
  for (const auto& device : kDevices)
    if (as<BWString>(form)->str() == device.word) return device.create();
  const auto numbers = as<BWArray>(form);
  // The counts must stay different from each other, since they alone pick the type: 10 numbers are
  // Lab, and the list that is handed on has 11 entries, with the type first.
  for (const auto& [type, count] : kNumbered)
    if (numbers->count() == count) {
      const auto list = BWArray::of(static_cast<int>(type));
      for (const auto& number : *numbers) list->push_back(number);
      return LXColorSpaceCreateWithPropertyList(list);
    }
  return LXColorSpaceCreateWithICCData(as<BWData>(form));
}
