// The texture functions for CPUs of the level x86-64-v4; the build compiles this file for them.
#define quarn quarn_v4
#define QRN_TABLE kQuarnTextureFunctionsV4
#include "Quarn/TextureFunctions.inc"
