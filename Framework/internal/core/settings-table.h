// One row for each plain setting: its kind, its name, its built-in default, and what it does. The name is that of the
// environment variable, of the key in the user's defaults, and of the function that returns the value. Settings with
// "no effect" exist for people who still set them.
#pragma once

// clang-format off
#define VL_SETTINGS(X) \
  X(EnvInt, DUMP_AUTO_ENHANCE_ARRAY, 0, "log the filters that automatic adjustment proposes") \
  X(EnvInt, EDLINES_DEBUG, 0, "write the stages of the line detector to files") \
  X(Bool, QUILL_DUMP_GRAPH, false, "dump the kernel-language compiler library's graph when a shader is built") \
  X(Bool, QUILL_PRINT_GRAPH, false, "print that graph") \
  X(Bool, QUILL_PRINT_KERNEL_AST, false, "print the syntax tree of kernels compiled by that library") \
  X(Bool, VL_ADD_PROCESS_NAME_TO_BIN_ARCHIVE, true, "add the process name to the names of harvested binary archives") \
  X(EnvInt, VL_ASSEMBLE_INPUT_TILES, 1, "assemble tiled leaf inputs from their tiles") \
  X(Int, VL_ASYNC_KERNEL_COMPILE, 2, "mode of asynchronous program creation and compilation") \
  X(EnvText, VL_AUTOPERSPECTIVE_DEBUG, nullptr, "any value: write the stages of perspective estimation to files") \
  X(Bool, VL_AUTOTEST_ROI, false, "self-test of region-of-interest callbacks when warp kernels are applied") \
  X(Text, VL_AUTO_ADJUST_PHONE_MODEL_PREFIX, nullptr, "how the names of phones begin that lift the shadows of their HDR photos themselves") \
  X(Text, VL_AUTO_ADJUST_TABLET_MODEL_PREFIX, nullptr, "the same for tablets") \
  X(Double, VL_BIN_ARCHIVE_SERIALIZATION_DELAY, 10.0, "milliseconds before harvested binary archives are written") \
  X(Int, VL_BIN_ARCHIVE_SERIALIZATION_METHOD, 2, "how harvested binary archives are written") \
  X(EnvText, VL_COMMAND_QUEUE_PRIORITY, nullptr, "priority of OpenCL queues, high or low, where the driver has any") \
  X(EnvText, VL_DAVADIROVA_PATH, nullptr, "bundle whose classes render portraits of version 4 and up") \
  X(EnvInt, VL_DEBUG_AUTOCROP, 0, "debugging output of automatic cropping") \
  X(Int, VL_DEBUG_CONTEXT_COLOR, 0, "tint a context's output with a backend-dependent colour matrix (1 or 2 choose the form)") \
  X(EnvInt, VL_DEBUG_MEM_OBJECTS, 0, "log the making and the release of OpenCL images") \
  X(Bool, VL_DISABLE_CRUFT_COMPATABILITY, false, "turn off the compatibility rewrites of known faulty client kernels") \
  X(Bool, VL_DISABLE_LOADING_ARCHIVES, false, "refuse to load kernel archives") \
  X(Text, VL_DISABLE_LOADING_ARCHIVES_BY_NAME, nullptr, "names of kernel archives not to load") \
  X(Bool, VL_DISABLE_MERGING, false, "append a no-op node behind every image's render node, so that images' nodes are not merged into one program") \
  X(Bool, VL_DISABLE_MERGING_POST_GENERAL, false, "no merging of nodes after general kernels in program graphs") \
  X(Bool, VL_DISABLE_MERGING_PRE_GENERAL, false, "no merging of nodes before general kernels in program graphs") \
  X(EnvInt, VL_DISABLE_PORTRAIT_QUARN, 0, "portraits are blurred without the kernel bank") \
  X(Int, VL_DISABLE_REDEYE_SEARCH, 0, "turn off the search step of red-eye repair") \
  X(EnvInt, VL_DISABLE_SEGMENTATION_FUSION, 0, "blur maps of version 2 are not corrected with the person matte") \
  X(Int, VL_DISABLE_WORKAROUND, 0, "turn off a workaround in the OpenGL backend's sRGB-texture check") \
  X(EnvInt, VL_DONT_ZERO_FILL_VEC3, 0, "no effect (the compiler sets vectors of three to zero before their use)") \
  X(EnvInt, VL_ENABLE_CL_CPU, 1, "allow the OpenCL CPU device") \
  X(Bool, VL_ENABLE_CRUFT_OVERRIDE, true, "allow the overrides of the kernel compatibility rewrites") \
  X(EnvInt, VL_ENABLE_FILTER_INTERPOSING, 0, "allow other filters to be put before, behind or in place of a class's") \
  X(Bool, VL_ENABLE_FUNCTION_STITCHING, true, "GPU function stitching") \
  X(Bool, VL_ENABLE_HALF_KERNELS, true, "no effect (half-float variants of precompiled and stitchable GPU kernels)") \
  X(Bool, VL_ENABLE_KERNEL_CACHE, true, "cache of compiled programs") \
  X(EnvInt, VL_ENABLE_NEW_PORTRAIT, 1, "portraits of versions 2 and 3 are blurred with rings of samples") \
  X(Bool, VL_ENABLE_QKB, true, "use of the GPU image-kernel bank by filters") \
  X(Bool, VL_ENABLE_QUARN_BLIT, true, "GPU blits when surface nodes supply regions") \
  X(Bool, VL_ENABLE_QUARN_CAPTURE, false, "no effect (GPU frame capture around context lock and unlock)") \
  X(Bool, VL_ENABLE_QUARN_CONVERT, false, "GPU conversion of buffers to textures") \
  X(Int, VL_ENABLE_QUARN_DAG, 1, "build GPU programs as stitched function graphs") \
  X(Bool, VL_ENABLE_QUARN_DEBUG, false, "GPU debugging aids") \
  X(EnvInt, VL_ENABLE_QUARN_GPU, 1, "allow the GPU interface at all") \
  X(Int, VL_ENABLE_QUARN_IMAGEBLOCKS, 0, "no effect (GPU image blocks for suitable formats)") \
  X(Bool, VL_ENABLE_QUARN_LABEL, true, "descriptive labels on GPU objects") \
  X(Bool, VL_ENABLE_SUBDIVIDE_ROI, true, "split program regions of interest to stay within the memory budget") \
  X(Bool, VL_ENABLE_WRITE_420, true, "render directly into two-plane 4:2:0 destinations") \
  X(EnvInt, VL_EXTENDED_PCS, 1, "extended linear sRGB as the connection space of colour conversions") \
  X(Bool, VL_FLIP_IMAGE_PROCESSOR, true, "flip image-processor inputs and outputs vertically") \
  X(YesNo, VL_FORCE_INSERT_NOOPS, 0, "whether a colour kernel ends its pass; unset, if several images read it") \
  X(Bool, VL_GRAPHVIZ_INTERNAL, false, "internal detail in graph descriptions") \
  X(Bool, VL_GRAPH_ALLOW_REORDER, true, "allow reordering when image graphs become render graphs") \
  X(Bool, VL_GRAPH_FORCE_CROP, false, "crop images always add a crop node") \
  X(Text, VL_HARVESTING_SPECIFIC_LIBRARY_LIST, nullptr, "kernel libraries whose functions are harvested into binary archives") \
  X(Int, VL_HARVEST_BIN_ARCHIVE, 0, "harvest compiled GPU functions into binary archives") \
  X(EnvText, VL_HARVEST_BIN_ARCHIVE_ABSOLUTE_PATH, nullptr, "absolute path of harvested binary archives") \
  X(EnvText, VL_HARVEST_BIN_ARCHIVE_FOLDER_NAME, nullptr, "folder name of harvested binary archives") \
  X(Int, VL_HARVEST_BIN_ARCHIVE_PROGRAM_TYPE, 0, "which program type is harvested") \
  X(Text, VL_HARVEST_PROCESS_NAME_LIST, nullptr, "processes in which harvesting is done") \
  X(Bool, VL_HARVEST_SPECIALIZED_QRN_FUNCTIONS, true, "no effect (harvest specialised GPU functions)") \
  X(Int, VL_INPUT_CACHE_SIZE, 4, "input cache kept by the OpenGL context after a render") \
  X(Int, VL_INPUT_SRGB_TEXTURES, 2, "sRGB-texture decoding of source images") \
  X(ULong, VL_INTERMEDIATE_CACHE_SIZE, 256, "intermediate cache kept by the GPU and OpenGL contexts after a render") \
  X(Bool, VL_INTERMEDIATE_SRGB_TEXTURES, true, "sRGB-encoded intermediate textures where supported") \
  X(Int, VL_KDEBUG, 1, "kernel trace points") \
  X(Int, VL_LIMIT_RENDER, 0, "debug limit that shrinks every draw or dispatch") \
  X(Bool, VL_LIMIT_SAMPLERS, false, "debug limit on sampler binding") \
  X(Int, VL_LOG_BIN_ARCHIVE_MISS, 0, "log misses of the GPU binary archives") \
  X(Bool, VL_LOG_CRUFT_OVERRIDE, false, "log the overrides of the kernel compatibility rewrites") \
  X(Int, VL_LOG_DUALRED, 0, "logging level of two-image red-eye repair") \
  X(Bool, VL_LOG_IMAGE_PROVIDER, false, "log images made from image providers") \
  X(Bool, VL_LOG_QIR_ARCHIVE_ACTIVITY, false, "log loading and use of intermediate-code kernel archives") \
  X(Bool, VL_LOG_QIR_ARCHIVE_MISS, false, "log kernels missing from those archives") \
  X(Bool, VL_LOG_QUARN_FUNCTION_HASH, false, "log the hash of each GPU function") \
  X(Int, VL_LOG_SURFACE_CACHE, 0, "logging level of the surface cache") \
  X(Bool, VL_LOG_TEXTURE_CACHE, false, "log lookups of source textures") \
  X(Bool, VL_LOSSLESS_COMPRESSED_INTERMEDIATES, false, "no effect (GPU intermediates with lossless compression)") \
  X(Bool, VL_LOSSY_COMPRESSED_INTERMEDIATES, false, "no effect (GPU intermediates with lossy compression)") \
  X(Int, VL_MAX_CL_COMPLEXITY, 45, "largest code complexity of one OpenCL program") \
  X(Int, VL_MAX_CPU_RENDER_SIZE, 512, "largest size rendered on the CPU when a render task starts") \
  X(Int, VL_MAX_PROGRAM_DEPTH, 128, "largest depth of one program in program graphs") \
  X(Int, VL_MAX_PROGRAM_INPUT_TEXTURES, 32, "most input textures of one GPU program") \
  X(Int, VL_MAX_TEXTURE_SIZE, INT32_MAX, "upper bound of the texture size the backends report") \
  X(Bool, VL_NAME_SURFACES, true, "descriptive names on created surfaces") \
  X(EnvInt, VL_NATIVE_FOCAL_PLANE, 0, "the focal plane comes from the lens model, without a processor") \
  X(Bool, VL_NO_CM, false, "turn colour management off") \
  X(Bool, VL_NO_RENDER, false, "skip every draw or dispatch") \
  X(Bool, VL_OUTPUT_SRGB_TEXTURES, true, "sRGB-encoded output textures where supported") \
  X(Bool, VL_PLEXA_INTERMEDIATES, true, "shared-surface-backed intermediates in the OpenGL and OpenCL backends") \
  X(Int, VL_PLEXA_WRAPPING, 1, "wrap client memory in shared surfaces; callers pass their own flag too") \
  X(Bool, VL_PREVENT_HARVEST_DUPLICATE_ENTRIES, false, "no duplicate entries in harvested binary archives") \
  X(EnvInt, VL_QUARN_SDOF, 0, "the older disparity filters work with compute functions") \
  X(Bool, VL_RECYCLE_OPENGL_TEXTURES, true, "recycling of OpenGL intermediate textures") \
  X(Bool, VL_RECYCLE_QUARN_TEXTURES, true, "recycling of GPU intermediate textures") \
  X(ULong, VL_RENDER_MB_LIMIT, 0, "memory budget of a render in megabytes") \
  X(EnvInt, VL_SAFE_DIVIDE, 0, "half-precision reciprocals of OpenCL programs keep away from zero") \
  X(EnvInt, VL_SAVE_IMAGES, 0, "write the stages of the depth effect to files") \
  X(EnvInt, VL_SDOF_LUT, 0, "the ring renderer reads its samples' places from tables") \
  X(EnvInt, VL_SHADER_REPLACEMENT, 1, "no effect (OpenCL programs convert sRGB by functions of the runtime)") \
  X(EnvInt, VL_SHOULD_INLINE, 0, "leave it to the driver which functions of generated programs are inlined") \
  X(EnvInt, VL_SHOW_RENDER_STATS, 0, "print what an OpenCL context has made and rendered after each tile") \
  X(Bool, VL_SKIP_PREWARMING_SDOF_RENDERING, false, "skip prewarming of the depth-blur effect") \
  X(EnvInt, VL_SMART_COLOR_USE_CUBE, -1, "unless negative, stands in for inputUseCube of the smart colour filter") \
  X(EnvInt, VL_SMART_TONE_USE_CUBE, -1, "unless negative, stands in for inputUseCube of the smart tone filter") \
  X(EnvText, VL_SUBDIVIDE_QUADS, nullptr, "side in pixels of the pieces into which the OpenGL context cuts what it draws") \
  X(ULong, VL_SURFACE_CACHE_CAPACITY, UINT64_MAX, "capacity of the surface cache") \
  X(Bool, VL_TRACE_PEAK_SURFACE_CACHE, false, "trace the peak size of the surface cache") \
  X(EnvInt, VL_TRASH_SURFACES_ON_SETVOLATILE, 0, "fill surfaces with a marker byte before they are made purgeable") \
  X(Int, VL_USE_ARCHIVED_KERNELS, 2, "use of archived precompiled GPU kernels") \
  X(Bool, VL_USE_INFLIGHT_INTERMEDIATES, true, "surface cache may hand out intermediates still in flight") \
  X(Bool, VL_USE_QRN_DAG_FOR_VLKL_SRC, true, "kernel-language source kernels take the stitched GPU path") \
  X(YesNo, VL_USE_SW, 0, "force ('Y') or forbid ('N') the software renderer") \
  X(Bool, VL_VERBOSE_SIGNPOSTS, false, "detailed signpost intervals")
// clang-format on
