#pragma once
#include "Velorin/VLImageOptions.h"
#include "Velorin/VLKernel.h"

// Options of kernels whose results keep their format, whatever the context works in.
inline Ref<BWDictionary> storedAs(VLFormat format) { return BWDictionary::of({{kVLKernelOutputFormat, format}}); }
inline Ref<BWDictionary> storedAsMap() { return {{kVLKernelOutputFormat, kVLFormatRh}, {kVLImageAlphaOne, true}}; }
