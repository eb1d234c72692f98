// The pixels of auxiliary pictures, such as depth maps and mattes, which Codexa passes in dictionaries.
#pragma once
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"

// A new buffer with the pixels from the dictionary. Returns nil if the format isn't one of those given (codes of four
// characters), or if the data is too short for the size.
Ref<DQPixelBuffer> RQPixelBufferWithInfo(const Ref<BWDictionary>& info, std::initializer_list<uint32_t> formats);
// Applies an orientation from 1 to 8, as in Exif, to the pixels. Returns nil if there isn't enough memory.
Ref<DQPixelBuffer> RQPixelBufferMadeUpright(const Ref<DQPixelBuffer>&, int orientation);
// A dictionary with the buffer's pixels, and with the metadata unless it is nil.
Ref<BWDictionary> RQInfoWithPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWObject>& metadata);
