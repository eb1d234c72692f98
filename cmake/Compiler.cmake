# How everything is compiled. The floating-point flags keep every form of a kernel equal bit for bit.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)

if(NOT CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  message(FATAL_ERROR "Velorin is built with Clang, as kernels are written in its vectors: set CMAKE_CXX_COMPILER to "
    "clang++. (This is ${CMAKE_CXX_COMPILER_ID}.) Programs that use the library may be built with any compiler.")
endif()

add_compile_options(
  -Wall -Wextra -Wno-unused-parameter -Wno-missing-field-initializers -Wno-mismatched-tags
  $<$<BOOL:${VELORIN_WERROR}>:-Werror>
  -ffp-contract=off -fno-math-errno -fno-trapping-math)
add_link_options(-fuse-ld=lld)
# Every build type is optimized: kernels always are, and files that share precompiled headers must be alike in that.
add_compile_options($<$<NOT:$<CONFIG:Release,RelWithDebInfo>>:-Og>)
add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:SHELL:-Xclang -fno-pch-timestamp>")
# CMake would also name the header's text, by a path that ties cached objects to one checkout.
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)
if(VELORIN_SANITIZE)
  # Checked loops need not vectorise.
  add_compile_options(-fsanitize=${VELORIN_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -Wno-pass-failed)
  add_link_options(-fsanitize=${VELORIN_SANITIZE})
  # Kernels and the kernel bank are unrolled loops over vectors. Four checks of each pointer took 60 % of the time to
  # compile them. AddressSanitizer still checks each access there.
  set(VELORIN_UNROLLED_OPTIONS -fno-sanitize=null,alignment,object-size,pointer-overflow)
endif()

# velorin_precompiled(<target> <header>...)
#
# Headers compiled once, for targets that reuse them. The result differs from checkout to checkout, so ccache knows it by
# a digest of the headers' text.
function(velorin_precompiled target)
  set(source ${PROJECT_BINARY_DIR}/${target}.cpp)
  list(TRANSFORM ARGN PREPEND "#include " OUTPUT_VARIABLE lines)
  list(JOIN lines "\n" lines)
  file(CONFIGURE OUTPUT ${source} CONTENT "${lines}\n")
  set(digest ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum)
  set(folders $<TARGET_PROPERTY:${target},INCLUDE_DIRECTORIES>)
  add_custom_command(OUTPUT ${digest} DEPENDS ${source} DEPFILE ${digest}.d COMMAND_EXPAND_LISTS
    COMMAND ${CMAKE_CXX_COMPILER} -std=c++20 "$<$<BOOL:${folders}>:-I$<JOIN:${folders},;-I>>" -E -P ${source}
      -MD -MF ${digest}.d -MT ${digest} | md5sum | cut -c -32 >${digest})
  add_library(${target} OBJECT ${source} ${digest})
  target_precompile_headers(${target} PRIVATE ${ARGN})
endfunction()
