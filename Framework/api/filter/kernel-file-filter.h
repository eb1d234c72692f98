// Filters of plug-ins that have no code: a kernel file and a list of inputs, which are the kernel's arguments in order.
#pragma once
#include "Basework/Bundle.h"
#include "Velorin/VLFilter.h"

// Makes the filter. Nil, and logged, if the kernel file is missing or an input can't be made.
Ref<VLFilter> kernelFileFilter(const Ref<BWDictionary>& description, std::string_view kernelFile, const Ref<BWBundle>&);
