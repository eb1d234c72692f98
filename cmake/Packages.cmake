# Libraries from the system; scripts/setup installs them.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
set(CMAKE_THREAD_PREFER_PTHREAD ON)
pkg_check_modules(XXHASH REQUIRED IMPORTED_TARGET libxxhash)
pkg_check_modules(LCMS2 REQUIRED IMPORTED_TARGET lcms2)
pkg_check_modules(PNG REQUIRED IMPORTED_TARGET libpng)
pkg_check_modules(JPEG REQUIRED IMPORTED_TARGET libjpeg)
pkg_check_modules(TIFF REQUIRED IMPORTED_TARGET libtiff-4)
pkg_check_modules(HEIF REQUIRED IMPORTED_TARGET libheif)
pkg_check_modules(PANGOCAIRO REQUIRED IMPORTED_TARGET pangocairo)
pkg_check_modules(EXPAT REQUIRED IMPORTED_TARGET expat)
find_package(Clang 19.1 REQUIRED CONFIG PATHS /usr/lib/llvm-19/lib/cmake/clang NO_DEFAULT_PATH)

# Only the C part of OpenEXR, which is one small library.
find_library(OPENEXR_CORE NAMES OpenEXRCore-3_1 OpenEXRCore REQUIRED)
add_library(OpenEXRCore INTERFACE IMPORTED)
target_link_libraries(OpenEXRCore INTERFACE ${OPENEXR_CORE})
