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

# The kernels of a layer's .vlkl files: C++ that vlkgen makes, and a header for each file, <layer>/<file>.h, which declares
# its kernel objects.
define_property(GLOBAL PROPERTY VELORIN_KERNELS BRIEF_DOCS "Object libraries of generated kernels")
function(velorin_kernels layer folder)
  file(GLOB_RECURSE texts CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/${folder} ${CMAKE_SOURCE_DIR}/${folder}/*.vlkl)
  if(NOT texts)
    return()
  endif()
  set(root ${CMAKE_BINARY_DIR}/kernels/${layer})
  set(sources)
  set(headers)
  foreach(text IN LISTS texts)
    set(out ${root}/${layer}/${text})
    get_filename_component(directory ${out} DIRECTORY)
    file(MAKE_DIRECTORY ${directory})
    add_custom_command(OUTPUT ${out}.cpp ${out}.h
      COMMAND vlkgen ${CMAKE_SOURCE_DIR}/${folder}/${text} ${layer}/${text} ${out}
      DEPENDS vlkgen ${CMAKE_SOURCE_DIR}/${folder}/${text} VERBATIM)
    list(APPEND sources ${out}.cpp)
    list(APPEND headers ${out}.h)
  endforeach()
  add_custom_target(${layer}-kernel-headers DEPENDS ${headers})
  target_include_directories(${layer}-headers INTERFACE ${root})
  add_dependencies(${layer}-headers ${layer}-kernel-headers)

  add_library(${layer}-kernels OBJECT ${sources})
  target_compile_options(${layer}-kernels PRIVATE -O3 -w)
  target_link_libraries(${layer}-kernels PRIVATE
    ${layer}-headers kernel-headers software-headers format-headers core-headers Lattix-headers Basework-headers)
  set_property(GLOBAL APPEND PROPERTY VELORIN_KERNELS ${layer}-kernels)
endfunction()

function(velorin_layer folder)
  cmake_parse_arguments(ARG "" "" "USES;LINKS;OPTIONS" ${ARGN})
  get_filename_component(layer ${folder} NAME)
  velorin_include_root(root ${layer} ${folder})
  add_library(${layer}-headers INTERFACE)
  target_include_directories(${layer}-headers INTERFACE ${root})
  target_link_libraries(${layer}-headers INTERFACE ${ARG_LINKS})
  if(folder MATCHES "^Framework/")
    velorin_kernels(${layer} ${folder})
  endif()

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
