// The texture functions for CPUs of the level x86-64-v3; the build compiles this file for them.
#define quarn quarn_v3
#define QRN_TABLE kQuarnTextureFunctionsV3
#include "Quarn/TextureFunctions.inc"
