# velorin_layer(<folder> [PUBLIC] [HEADERS_AS <name>] [USES <layer>...] [LINKS <target>...] [OPTIONS <flag>...])
#
# One object library for one folder, with all its .cpp files. A layer's headers are included by the folder's name (or the
# one given), <layer>/<header>, and only by layers that name it in USES: any other include does not compile. Clients of
# the product see the headers of public layers, and the product exports what those layers define. A layer that is not
# public may still own headers of the product, in a folder Velorin: they are included as <Velorin/...>, like those of api.
define_property(GLOBAL PROPERTY VELORIN_LAYERS BRIEF_DOCS "All layers with sources")
define_property(GLOBAL PROPERTY VELORIN_PUBLIC_LAYERS BRIEF_DOCS "Those that clients see")
define_property(GLOBAL PROPERTY VELORIN_PLATFORM_LAYERS BRIEF_DOCS "Those of Platform")

# The folder that holds nothing but the layer's own name, so that its include path shows no other layer.
function(velorin_include_root out layer folder name)
  set(root ${PROJECT_BINARY_DIR}/include/${layer})
  file(MAKE_DIRECTORY ${root})
  file(CREATE_LINK ${PROJECT_SOURCE_DIR}/${folder} ${root}/${name} SYMBOLIC)
  set(${out} ${root} PARENT_SCOPE)
endfunction()

# The kernels of a layer's .vlkl files: C++ that vlkgen makes, a header for each file, <layer>/<file>.h, which declares
# its kernel objects, and a text in the GPU language.
define_property(GLOBAL PROPERTY VELORIN_KERNELS BRIEF_DOCS "Object libraries of generated kernels")
define_property(GLOBAL PROPERTY VELORIN_GPU_TEXTS BRIEF_DOCS "The library's kernels in the GPU language")
function(velorin_kernels layer folder)
  file(GLOB_RECURSE texts CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/${folder} ${PROJECT_SOURCE_DIR}/${folder}/*.vlkl)
  if(NOT texts)
    return()
  endif()
  set(root ${PROJECT_BINARY_DIR}/kernels/${layer})
  set(sources)
  set(headers)
  foreach(text IN LISTS texts)
    set(out ${root}/${layer}/${text})
    get_filename_component(directory ${out} DIRECTORY)
    file(MAKE_DIRECTORY ${directory})
    add_custom_command(OUTPUT ${out}.cpp ${out}.h ${out}.qrn
      COMMAND vlkgen ${PROJECT_SOURCE_DIR}/${folder}/${text} ${layer}/${text} ${out}
      DEPENDS vlkgen ${PROJECT_SOURCE_DIR}/${folder}/${text} VERBATIM)
    list(APPEND sources ${out}.cpp)
    list(APPEND headers ${out}.h)
    if(folder MATCHES "^Framework/")
      set_property(GLOBAL APPEND PROPERTY VELORIN_GPU_TEXTS ${out}.qrn)
    endif()
  endforeach()
  add_custom_target(velorin-${layer}-kernel-headers DEPENDS ${headers})
  target_include_directories(velorin-${layer}-headers INTERFACE ${root})
  add_dependencies(velorin-${layer}-headers velorin-${layer}-kernel-headers)

  add_library(velorin-${layer}-kernels OBJECT ${sources})
  target_compile_options(velorin-${layer}-kernels PRIVATE -O3 -w ${VELORIN_UNROLLED_OPTIONS})
  target_precompile_headers(velorin-${layer}-kernels REUSE_FROM precompiled)
  foreach(used IN ITEMS ${layer} kernel software format core Lattix Basework)
    target_link_libraries(velorin-${layer}-kernels PRIVATE velorin-${used}-headers)
  endforeach()
  set_property(GLOBAL APPEND PROPERTY VELORIN_KERNELS velorin-${layer}-kernels)
endfunction()

# The standard headers that nearly every file includes, compiled once.
velorin_precompiled(precompiled
  <algorithm> <atomic> <cmath> <cstdint> <cstdio> <functional> <map> <memory> <mutex> <optional> <string> <string_view>
  <unordered_map> <utility> <vector>)

function(velorin_layer folder)
  cmake_parse_arguments(ARG "PUBLIC" "HEADERS_AS" "USES;LINKS;OPTIONS" ${ARGN})
  get_filename_component(layer ${folder} NAME)
  if(NOT ARG_HEADERS_AS)
    set(ARG_HEADERS_AS ${layer})
  endif()
  velorin_include_root(root ${layer} ${folder} ${ARG_HEADERS_AS})
  add_library(velorin-${layer}-headers INTERFACE)
  target_include_directories(velorin-${layer}-headers INTERFACE ${root})
  target_link_libraries(velorin-${layer}-headers INTERFACE ${ARG_LINKS})
  if(ARG_PUBLIC)
    set_property(GLOBAL APPEND PROPERTY VELORIN_PUBLIC_LAYERS velorin-${layer})
  endif()
  if(IS_DIRECTORY ${PROJECT_SOURCE_DIR}/${folder}/Velorin)
    velorin_include_root(root ${layer}-public ${folder}/Velorin Velorin)
    target_include_directories(velorin-api-headers INTERFACE ${root})
  endif()
  if(folder MATCHES "^Framework/")
    velorin_kernels(${layer} ${folder})
  else()
    set_property(GLOBAL APPEND PROPERTY VELORIN_PLATFORM_LAYERS ${layer})
  endif()

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_library(velorin-${layer} OBJECT ${sources})
  target_compile_definitions(velorin-${layer} PRIVATE VL_BUILDING_LIBRARY)
  target_compile_options(velorin-${layer} PRIVATE ${ARG_OPTIONS})
  target_precompile_headers(velorin-${layer} REUSE_FROM precompiled)
  target_link_libraries(velorin-${layer} PRIVATE velorin-${layer}-headers)
  if(ARG_PUBLIC)
    set_target_properties(velorin-${layer} PROPERTIES CXX_VISIBILITY_PRESET default)
  endif()
  foreach(used IN LISTS ARG_USES)
    target_link_libraries(velorin-${layer} PRIVATE velorin-${used}-headers)
  endforeach()
  set_property(GLOBAL APPEND PROPERTY VELORIN_LAYERS velorin-${layer})
endfunction()

# velorin_module(<part> <folder> <name> [USES <layer>...] LINKS <target>...)
#
# Code that is opened on first need, <name>.so beside the product, because of what it links with. Its folder lies inside
# a layer of Platform, which is declared first and does without these sources. It shares plain headers with that layer
# and those it names, and links with none of them. A digest of these headers is in the module and in the library, which
# uses no module with another one. There is none when VELORIN_<part> is off.
define_property(GLOBAL PROPERTY VELORIN_MODULES BRIEF_DOCS "All modules")
define_property(GLOBAL PROPERTY VELORIN_MODULE_DIGESTS BRIEF_DOCS "What the library expects of them")

function(velorin_module part folder name)
  cmake_parse_arguments(ARG "" "" "USES;LINKS" ${ARGN})
  string(REGEX REPLACE "^Platform/([^/]+)/.*" "\\1" layer ${folder})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*.cpp)
  get_target_property(others velorin-${layer} SOURCES)
  list(REMOVE_ITEM others ${sources})
  set_target_properties(velorin-${layer} PROPERTIES SOURCES "${others}")
  if(NOT VELORIN_${part})
    return()
  endif()

  file(GLOB_RECURSE files ${PROJECT_SOURCE_DIR}/${folder}/*.cpp ${PROJECT_SOURCE_DIR}/${folder}/*.h)
  velorin_included(headers ${files})
  set(digests ${name})
  foreach(header IN LISTS headers)
    velorin_header(file ${header})
    if(NOT file IN_LIST files)
      file(MD5 ${file} digest)
      string(APPEND digests ${header} ${digest})
    endif()
  endforeach()
  string(MD5 digest "${digests}")
  set_property(GLOBAL APPEND_STRING PROPERTY VELORIN_MODULE_DIGESTS "{\"${name}.so\", \"${digest}\"},\n")
  set(source ${PROJECT_BINARY_DIR}/embedded/Basework/${name}-digest.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT
    "extern \"C\" __attribute__((visibility(\"default\"))) const char velorin_module_digest[] = \"${digest}\";\n")

  add_library(${name} MODULE ${sources} ${source})
  set_target_properties(${name} PROPERTIES PREFIX "")
  foreach(used IN LISTS layer ARG_USES)
    target_include_directories(${name} PRIVATE ${PROJECT_BINARY_DIR}/include/${used})
  endforeach()
  target_link_libraries(${name} PRIVATE ${ARG_LINKS})
  set_property(GLOBAL APPEND PROPERTY VELORIN_MODULES ${name})
endfunction()

# velorin_product_files(<file>...)
#
# Files in the build's lib folder that the library finds by bwProductFile; they are installed beside the modules.
define_property(GLOBAL PROPERTY VELORIN_PRODUCT_FILES BRIEF_DOCS "What the library opens besides modules")

function(velorin_product_files)
  set_property(GLOBAL APPEND PROPERTY VELORIN_PRODUCT_FILES ${ARGN})
endfunction()

# velorin_product_data(<folder>)
#
# The files of a folder of the sources, as they are, become such files.
function(velorin_product_data folder)
  file(GLOB names RELATIVE ${PROJECT_SOURCE_DIR}/${folder} CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*)
  foreach(name IN LISTS names)
    configure_file(${PROJECT_SOURCE_DIR}/${folder}/${name} ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${name} COPYONLY)
    velorin_product_files(${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${name})
  endforeach()
endfunction()
