// Filters stored and read again. "Stored", "Turned" and "Cropped" are filters of stored-filters.cpp.
#pragma once
#include <gtest/gtest.h>

#include "Basework/Coder.h"
#include "Basework/PropertyList.h"
#include "Velorin/VLFilterGenerator.h"
#include "support/folder.h"

template <class T>
Ref<T> archivedAndBack(const Ref<T>& object) {
  return as<T>(bwUnarchivedObject({&T::class_}, *bwArchivedData(object)));
}

// Saves a generator that has only this filter, and returns the filter as it was read back.
inline Ref<VLFilter> throughAGenerator(const Ref<VLFilter>& filter) {
  const auto generator = make<VLFilterGenerator>();
  generator->exportKey("inputImage", filter);
  generator->exportKey("outputImage", filter);
  const TestFolder folder;
  const auto url = BWURL::fileURLWithPath(folder / "outer.plist");
  const bool written = generator->writeToURL(url);
  EXPECT_EQ(static_cast<bool>(bwArchivedData(generator)), written);
  return written ? VLFilterGenerator::filterGeneratorWithContentsOfURL(url)->filter() : nullptr;
}
