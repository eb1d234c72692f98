// For use by the library only.
#pragma once
#include "Plexa/Plexa.h"

// Keeps an object, such as the owner of its memory, alive for as long as the surface. Unlike release blocks, which
// clients add, the object is released on the same thread as the surface, at once.
void PlexaKeep(const Ref<Plexa>&, std::shared_ptr<const void>);
