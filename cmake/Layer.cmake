# velorin_layer(<folder> [USES <layer>...] [LINKS <target>...] [OPTIONS <flag>...])
#
# One object library for one folder, with all its .cpp files. A layer's headers are included by the folder's name,
# <layer>/<header>, and only by layers that name it in USES: any other include does not compile.
define_property(GLOBAL PROPERTY VELORIN_LAYERS BRIEF_DOCS "All layers with sources")

# The folder that holds nothing but the layer's own name, so that its include path shows no other layer.
function(velorin_include_root out layer folder)
  set(root ${CMAKE_BINARY_DIR}/include/${layer})
  file(MAKE_DIRECTORY ${root})
  file(CREATE_LINK ${CMAKE_SOURCE_DIR}/${folder} ${root}/${layer} SYMBOLIC)
  set(${out} ${root} PARENT_SCOPE)
endfunction()

function(velorin_layer folder)
  cmake_parse_arguments(ARG "" "" "USES;LINKS;OPTIONS" ${ARGN})
  get_filename_component(layer ${folder} NAME)
  velorin_include_root(root ${layer} ${folder})
  add_library(${layer}-headers INTERFACE)
  target_include_directories(${layer}-headers INTERFACE ${root})
  target_link_libraries(${layer}-headers INTERFACE ${ARG_LINKS})

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
  if(NOT sources)
    return()
  endif()
  add_library(${layer} OBJECT ${sources})
  target_compile_definitions(${layer} PRIVATE VL_BUILDING_LIBRARY)
  target_compile_options(${layer} PRIVATE ${ARG_OPTIONS})
  target_link_libraries(${layer} PRIVATE ${layer}-headers)
  foreach(used IN LISTS ARG_USES)
    target_link_libraries(${layer} PRIVATE ${used}-headers)
  endforeach()
  set_property(GLOBAL APPEND PROPERTY VELORIN_LAYERS ${layer})
endfunction()
