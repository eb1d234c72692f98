// For the library.
#pragma once
#include "Plexa/Plexa.h"

// Lives as long as the surface, whose memory it holds. Unlike a client's release block it is let go at once, wherever
// the surface is.
void PlexaKeep(const Ref<Plexa>&, std::shared_ptr<const void>);
