#include "Dequel/TextureBuffer.h"

BW_CLASS_IMPLEMENT(DQQuarnTexture, BWObject)
