/*
 * Supplies the class implementations for both texture wrappers, derived from BWObject.
 */
#include "Dequel/TextureBuffer.h"

BW_CLASS_IMPLEMENT(DQQuarnTexture, BWObject)
BW_CLASS_IMPLEMENT(DQOpenGLTexture, BWObject)
