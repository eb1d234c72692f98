# By which the library knows its modules.
get_property(digests GLOBAL PROPERTY VELORIN_MODULE_DIGESTS)
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/embedded/Basework/module-digests.inc CONTENT "${digests}" @ONLY)
set_source_files_properties(Platform/Basework/Process/Module.cpp PROPERTIES
  INCLUDE_DIRECTORIES ${PROJECT_BINARY_DIR}/embedded)

# The product: one shared library of all layers.
get_property(layers GLOBAL PROPERTY VELORIN_LAYERS)
set(objects)
set(headers)
foreach(layer IN LISTS layers)
  list(APPEND objects $<TARGET_OBJECTS:${layer}>)
  list(APPEND headers ${layer}-headers)
endforeach()
get_property(kernels GLOBAL PROPERTY VELORIN_KERNELS)
foreach(layer IN LISTS kernels)
  list(APPEND objects $<TARGET_OBJECTS:${layer}>)
endforeach()

# What tests of the inside link with: every layer's objects, and every layer's headers.
add_library(velorin-inside INTERFACE)
target_sources(velorin-inside INTERFACE ${objects})
target_link_libraries(velorin-inside INTERFACE ${headers} ${CMAKE_DL_LIBS} Threads::Threads)

add_library(velorin SHARED ${objects})
add_library(Velorin::Velorin ALIAS velorin)
set_target_properties(velorin PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR} LINKER_LANGUAGE CXX)
get_property(modules GLOBAL PROPERTY VELORIN_MODULES)
foreach(module IN LISTS modules)
  add_dependencies(velorin-inside ${module})
  add_dependencies(velorin ${module})
endforeach()
target_link_libraries(velorin PRIVATE ${headers} ${CMAKE_DL_LIBS} Threads::Threads)
get_property(public GLOBAL PROPERTY VELORIN_PUBLIC_LAYERS)
foreach(layer IN LISTS public)
  target_include_directories(velorin INTERFACE
    $<BUILD_INTERFACE:$<TARGET_PROPERTY:${layer}-headers,INTERFACE_INCLUDE_DIRECTORIES>>)
endforeach()
target_compile_features(velorin INTERFACE cxx_std_20)
# Worker threads outlive static destructors, so the library stays loaded. Only functions bind within it: a client's program
# may hold the one copy of a class record, which the library must then use too.
target_link_options(velorin PRIVATE -Wl,-z,nodelete -Wl,-Bsymbolic-functions)
