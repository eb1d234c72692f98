// Tags as properties, by the names of their standard, and back. For this layer.
#pragma once
#include "Basework/Dictionary.h"
#include "Codexa/Metadata/ExifBlock.h"

void LXAddTagProperties(const LXTagBlock&, BWDictionary& properties);
// What the properties hold of a camera's tags, without those that only the written file can know.
LXTagBlock LXTagsWithProperties(const Ref<BWDictionary>& properties);
LXTag LXTagWithNumber(LXTagType, double);
