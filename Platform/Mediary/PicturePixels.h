// The pixels of pictures that files carry beside their main one, as Codexa's dictionaries describe them.
#pragma once
#include "Basework/Dictionary.h"
#include "Dequel/PixelBuffer.h"

// A new buffer with the bytes of the dictionary. Nil unless the format is one of those given (a code of four characters
// each) and the sizes fit the data.
Ref<DQPixelBuffer> RQPixelBufferWithInfo(const Ref<BWDictionary>& info, std::initializer_list<uint32_t> formats);
// The same pixels as they lie once an orientation from 1 to 8 is applied; nil when there is no memory for them.
Ref<DQPixelBuffer> RQPixelBufferMadeUpright(const Ref<DQPixelBuffer>&, int orientation);
// The dictionary of a buffer's pixels, with the metadata if there are any.
Ref<BWDictionary> RQInfoWithPixelBuffer(const Ref<DQPixelBuffer>&, const Ref<BWObject>& metadata);
