# Every layer, from the ground up, with what it may include. Arrows point down only.

# Small layers on open libraries; they know nothing of Velorin.
velorin_layer(Platform/Work)
velorin_layer(Platform/Basework PUBLIC USES Work LINKS PkgConfig::EXPAT PkgConfig::LZMA)
velorin_layer(Platform/Lattix   PUBLIC USES Basework Work Plexa Pixway LINKS PkgConfig::LCMS2)
velorin_layer(Platform/Plexa    PUBLIC USES Basework Work)
velorin_layer(Platform/Pixway)
velorin_layer(Platform/WrapCL   USES Basework Pixway)
velorin_layer(Platform/Quill)
velorin_embed(Platform/Quill/stdlib.vlkl)
velorin_layer(Platform/Quarn PUBLIC USES Basework Work Plexa LINKS PkgConfig::XXHASH)
velorin_module(Platform/Quarn/Compiler quarn-compiler LINKS LLVMInside)
velorin_module(Platform/Quarn/Frontend quarn-frontend LINKS clangFrontend clangCodeGen LLVMInside)
foreach(level v3 v4)
  string(TOUPPER ${level} name)
  set_source_files_properties(Platform/Quarn/Processor${name}.cpp Platform/Quarn/Bank/Bank${name}.cpp
    PROPERTIES SKIP_PRECOMPILE_HEADERS ON
    COMPILE_OPTIONS "-w;-O3;-march=x86-64-${level};-mprefer-vector-width=512")
endforeach()
velorin_layer(Platform/WrapGL   PUBLIC USES Basework)
velorin_module(Platform/WrapGL/Module libWrapGL USES Basework LINKS PkgConfig::EGL)
velorin_layer(Platform/Dequel   PUBLIC USES Basework Plexa Lattix Quarn)
velorin_layer(Platform/Codexa   PUBLIC USES Basework Work Lattix Plexa Dequel Pixway LINKS PkgConfig::PNG PkgConfig::ZLIB PkgConfig::ISAL PkgConfig::JPEG PkgConfig::EXPAT OpenEXRCore)
velorin_module(Platform/Codexa/TIFF/Module codexa-tiff LINKS PkgConfig::TIFF)
velorin_module(Platform/Codexa/EXR/Module codexa-exr LINKS PkgConfig::OPENEXR)
velorin_module(Platform/Codexa/HEIF/Module codexa-heif USES Basework LINKS PkgConfig::HEIF)
velorin_module(Platform/Codexa/RAW/Module codexa-raw LINKS LibRaw PkgConfig::LENSFUN)
velorin_layer(Platform/Mediary  PUBLIC USES Basework Lattix Plexa Dequel Pixway Codexa)
velorin_layer(Platform/Tintwell USES Basework Lattix)
velorin_layer(Platform/Glyphon  PUBLIC USES Basework Lattix)
velorin_module(Platform/Glyphon/Draw glyphon-draw USES Basework Lattix LINKS PkgConfig::PANGOCAIRO)
velorin_layer(Platform/Sightline PUBLIC USES Basework Lattix Plexa Dequel)
velorin_module(Platform/Sightline/Vision sightline-vision USES Basework LINKS OpenCV ONNX)
velorin_product_data(Platform/Sightline/Vision/Models)
velorin_layer(Platform/Neuralis PUBLIC USES Basework Lattix Plexa Dequel Pixway Sightline LINKS PkgConfig::XXHASH)
velorin_layer(Platform/Strixel  USES Basework Lattix Plexa Dequel)
velorin_module(Platform/Strixel/Codes strixel-codes USES Basework LINKS PkgConfig::ZXING)
velorin_layer(Platform/Scribbet USES Basework Work Lattix Plexa Dequel Sightline)
velorin_module(Platform/Scribbet/Reader scribbet-reader USES Basework LINKS Tesseract)
velorin_layer(Platform/Plotwork USES Lattix)

# The road of a picture. The stations from image to software serve one another while a picture is rendered, so they see
# each other's headers; the ones before them see only what stands above.
set(platform Work Basework Lattix Plexa Dequel Pixway Quarn)
set(values core format color surface values kernel)
set(road image graph render software)
velorin_layer(Framework/internal/core    USES ${platform} Codexa LINKS PkgConfig::XXHASH)
velorin_layer(Framework/internal/format  USES ${platform} core)
velorin_layer(Framework/internal/color   USES ${platform} Tintwell core format)
velorin_layer(Framework/internal/surface USES ${platform} Codexa core format color)
velorin_layer(Framework/internal/values  USES ${platform} core format color surface)
velorin_layer(Framework/internal/kernel  USES ${platform} core format color surface values Quill)
velorin_layer(Framework/internal/image   USES ${platform} ${values} ${road})
velorin_layer(Framework/internal/graph   USES ${platform} ${values} ${road})
velorin_layer(Framework/internal/render  USES ${platform} ${values} ${road} graphviz Plotwork Glyphon)
velorin_layer(Framework/internal/software USES ${platform} ${values} ${road} OPTIONS -O3 -Wno-pass-failed)
velorin_layer(Framework/internal/kernel-library USES ${platform} ${values} ${road} Quill)
velorin_embed(Framework/internal/kernel-library/quarn-prelude.qrn)
velorin_embed(Framework/internal/kernel-library/quarn-runtime.qrn)
velorin_embed(Framework/internal/kernel-library/faulty-kernels.plist)
velorin_layer(Framework/internal/gpu USES ${platform} ${values} ${road} kernel-library)
velorin_layer(Framework/internal/opencl USES ${platform} ${values} ${road} kernel-library WrapCL WrapGL)
velorin_layer(Framework/internal/opengl USES ${platform} ${values} ${road} kernel-library WrapGL)
velorin_layer(Framework/internal/graphviz USES ${platform} ${values} ${road} gpu Plotwork Glyphon)

# The public classes: what clients include as <Velorin/VLImage.h>.
velorin_layer(Framework/api PUBLIC HEADERS_AS Velorin USES ${platform} Codexa Mediary Glyphon Neuralis ${values} ${road} kernel-library gpu Quill
  opencl WrapCL opengl WrapGL)

# What clients ask for by name. One layer for all families: a family is a folder.
get_property(whole_platform GLOBAL PROPERTY VELORIN_PLATFORM_LAYERS)
list(REMOVE_ITEM whole_platform Plotwork WrapCL WrapGL)  # each serves one station of the road
set(recipes ${whole_platform} core format color kernel api)
velorin_layer(Framework/filters USES ${recipes} surface)

# What is more than a filter. Each folder is a layer; features build on filters and on one another.
file(GLOB features RELATIVE ${CMAKE_SOURCE_DIR}/Framework/features CONFIGURE_DEPENDS Framework/features/*)
foreach(feature IN LISTS features)
  velorin_layer(Framework/features/${feature} USES ${recipes} filters ${features})
endforeach()
