# Libraries from the system; scripts/setup installs them.
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
set(CMAKE_THREAD_PREFER_PTHREAD ON)
pkg_check_modules(XXHASH REQUIRED IMPORTED_TARGET libxxhash)
pkg_check_modules(LCMS2 REQUIRED IMPORTED_TARGET lcms2)
pkg_check_modules(PNG REQUIRED IMPORTED_TARGET libpng)
pkg_check_modules(ZLIB REQUIRED IMPORTED_TARGET zlib)
pkg_check_modules(ISAL REQUIRED IMPORTED_TARGET libisal)
pkg_check_modules(JPEG REQUIRED IMPORTED_TARGET libjpeg)
pkg_check_modules(TIFF REQUIRED IMPORTED_TARGET libtiff-4)
pkg_check_modules(HEIF REQUIRED IMPORTED_TARGET libheif)
pkg_check_modules(DE265 REQUIRED IMPORTED_TARGET libde265)
pkg_check_modules(LENSFUN REQUIRED IMPORTED_TARGET lensfun)
pkg_check_modules(PANGOCAIRO REQUIRED IMPORTED_TARGET pangocairo pangoft2 fontconfig)
pkg_check_modules(EXPAT REQUIRED IMPORTED_TARGET expat)
pkg_check_modules(LZMA REQUIRED IMPORTED_TARGET liblzma)
pkg_check_modules(ZXING REQUIRED IMPORTED_TARGET zxing)
find_library(ZINT zint REQUIRED)
pkg_check_modules(EGL REQUIRED IMPORTED_TARGET egl opengl)
find_package(Clang 19.1 REQUIRED CONFIG PATHS /usr/lib/llvm-19/lib/cmake/clang NO_DEFAULT_PATH)

# Clang's libraries ask for the shared LLVM, whose static objects are destroyed at the end of a process, also while it
# compiles on another thread. So the modules have LLVM inside.
get_property(libraries DIRECTORY PROPERTY IMPORTED_TARGETS)
list(FILTER libraries INCLUDE REGEX "^clang")
foreach(library IN LISTS libraries)
  get_target_property(links ${library} INTERFACE_LINK_LIBRARIES)
  if(links)
    list(REMOVE_ITEM links LLVM)
    set_target_properties(${library} PROPERTIES INTERFACE_LINK_LIBRARIES "${links}")
  endif()
endforeach()
file(GLOB LLVM_ARCHIVES ${LLVM_LIBRARY_DIR}/libLLVM*.a)
find_library(ZSTD zstd REQUIRED)
add_library(LLVMInside INTERFACE IMPORTED)
target_link_libraries(LLVMInside INTERFACE "$<LINK_GROUP:RESCAN,${LLVM_ARCHIVES}>" PkgConfig::ZLIB ${ZSTD})

# The C part of OpenEXR is one small library. The rest is for a module.
pkg_check_modules(OPENEXR REQUIRED IMPORTED_TARGET OpenEXR)
find_library(OPENEXR_CORE NAMES OpenEXRCore-3_1 OpenEXRCore REQUIRED)
add_library(OpenEXRCore INTERFACE IMPORTED)
target_link_libraries(OpenEXRCore INTERFACE ${OPENEXR_CORE})

# LibRaw for several threads. What it tells pkg-config would have us link with an OpenMP library of our own.
find_library(LIBRAW raw_r REQUIRED)
add_library(LibRaw INTERFACE IMPORTED)
target_link_libraries(LibRaw INTERFACE ${LIBRAW})

# Three parts of OpenCV. Debian describes it to CMake only in the package that brings all of them.
find_path(OPENCV_HEADERS opencv2/dnn.hpp PATH_SUFFIXES opencv4 REQUIRED)
add_library(OpenCV INTERFACE IMPORTED)
target_include_directories(OpenCV INTERFACE ${OPENCV_HEADERS})
foreach(part dnn imgproc core)
  find_library(OPENCV_${part} opencv_${part} REQUIRED)
  target_link_libraries(OpenCV INTERFACE ${OPENCV_${part}})
endforeach()

# The format of model files, and their checker.
pkg_check_modules(PROTOBUF REQUIRED IMPORTED_TARGET protobuf)
find_library(ONNX_PROTO onnx_proto REQUIRED)
find_library(ONNX_CHECKER onnx REQUIRED)
add_library(ONNX INTERFACE IMPORTED)
target_compile_definitions(ONNX INTERFACE ONNX_ML ONNX_NAMESPACE=onnx)
target_link_libraries(ONNX INTERFACE ${ONNX_CHECKER} ${ONNX_PROTO} PkgConfig::PROTOBUF)

# Its description for pkg-config names libraries that only static linking needs.
find_library(TESSERACT tesseract REQUIRED)
add_library(Tesseract INTERFACE IMPORTED)
target_link_libraries(Tesseract INTERFACE ${TESSERACT} ${CMAKE_DL_LIBS})
