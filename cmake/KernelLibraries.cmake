# The library's own functions for the device: what programs are made of besides kernels, and every built-in kernel. Each
# library exists twice, with functions to stitch and with functions to link by name.
set(texts ${PROJECT_SOURCE_DIR}/Framework/internal/kernel-library)
get_property(kernels GLOBAL PROPERTY VELORIN_GPU_TEXTS)
set(defines -D__VLKERNEL_QUARN_VERSION__=300 -D__BUILDING_RUNTIME_COMPILE_HEADER__)
velorin_quarn_library(vl_stdlib_stitchable EXTERN vl_stdlib DEFINES ${defines} TEXTS ${texts}/quarn-runtime.qrn)
velorin_quarn_library(vl_filters_stitchable EXTERN vl_filters DEFINES ${defines} -D_BUILDING_VELORIN_LIB_
  BEFORE ${texts}/quarn-runtime.qrn ${texts}/quarn-prelude.qrn TEXTS ${kernels})

# The compute functions of the backend, of filters and of features.
file(GLOB_RECURSE compute CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/Framework/internal/gpu/*.qrn
  ${PROJECT_SOURCE_DIR}/Framework/filters/*.qrn ${PROJECT_SOURCE_DIR}/Framework/features/*.qrn)
velorin_quarn_library(default TEXTS ${compute})

# The depth effect's kernels once more, for clients that fetch them by name.
set(portraitV2 ${kernels})
list(FILTER portraitV2 INCLUDE REGEX "/kernels/depth/")
set(portraitV3 ${portraitV2})
list(FILTER portraitV2 EXCLUDE REGEX "/sparse-refinement")
list(FILTER portraitV3 INCLUDE REGEX "/(sparse-refinement|lens-model)")
foreach(version V2 V3)
  velorin_quarn_library(VLPortraitBlurStitchable${version} EXTERN VLPortraitBlur${version}
    DEFINES ${defines} -D_BUILDING_VELORIN_LIB_
    BEFORE ${texts}/quarn-runtime.qrn ${texts}/quarn-prelude.qrn TEXTS ${portrait${version}})
endforeach()
