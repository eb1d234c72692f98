# What `cmake --install` puts in place: the library, the files that it opens later, the public headers, the compiler of
# kernel libraries, and a package each for CMake and pkg-config.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)
set(product_folder velorin-${PROJECT_VERSION_MAJOR})  # where bwProductFile looks; other major versions have their own
set(own_folder ${CMAKE_INSTALL_LIBDIR}/${product_folder})
set(header_folder ${CMAKE_INSTALL_INCLUDEDIR}/velorin)
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Velorin)

set_target_properties(velorin PROPERTIES EXPORT_NAME Velorin)
install(TARGETS velorin EXPORT Velorin INCLUDES DESTINATION ${header_folder})

# The documentation; the attributes of each filter refer to its place in filters.md.
configure_file(${PROJECT_SOURCE_DIR}/docs/filters.md ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/filters.md COPYONLY)
install(DIRECTORY ${PROJECT_SOURCE_DIR}/docs/ DESTINATION ${own_folder})

get_property(modules GLOBAL PROPERTY VELORIN_MODULES)
get_property(files GLOBAL PROPERTY VELORIN_PRODUCT_FILES)
if(modules)
  install(TARGETS ${modules} DESTINATION ${own_folder})
endif()
install(FILES ${files} DESTINATION ${own_folder})
install(DIRECTORY ${looks_folder} DESTINATION ${own_folder})

# The compiler stands beside its module, and a link leads there from where programs are looked for.
if(VELORIN_DEVICE)
  install(TARGETS quarnc EXPORT Velorin DESTINATION ${own_folder})
  cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_LIBDIR BASE_DIRECTORY ${CMAKE_INSTALL_FULL_BINDIR} OUTPUT_VARIABLE way)
  file(CREATE_LINK ${way}/${product_folder}/quarnc ${PROJECT_BINARY_DIR}/quarnc-link SYMBOLIC)
  install(FILES ${PROJECT_BINARY_DIR}/quarnc-link DESTINATION ${CMAKE_INSTALL_BINDIR} RENAME quarnc)
endif()

# A header is public when <Velorin/Velorin.h> includes it, directly or not.
velorin_header(main Velorin/Velorin.h)
velorin_included(headers ${main})
foreach(header IN LISTS headers ITEMS Velorin/Velorin.h)
  velorin_header(file ${header})
  cmake_path(GET header PARENT_PATH folder)
  install(FILES ${file} DESTINATION ${header_folder}/${folder})
endforeach()

install(EXPORT Velorin NAMESPACE Velorin:: FILE VelorinConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(VelorinConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/VelorinConfigVersion.cmake DESTINATION ${package_folder})

# Paths count from the file itself, so that the prefix can be chosen when installing.
cmake_path(RELATIVE_PATH CMAKE_INSTALL_FULL_INCLUDEDIR BASE_DIRECTORY ${CMAKE_INSTALL_FULL_LIBDIR} OUTPUT_VARIABLE way)
file(CONFIGURE OUTPUT velorin.pc @ONLY CONTENT [[
libdir=${pcfiledir}/..
includedir=${libdir}/@way@/velorin

Name: Velorin
Description: Image processing by recipes
Version: @PROJECT_VERSION@
Cflags: -I${includedir}
Libs: -L${libdir} -lvelorin
]])
install(FILES ${PROJECT_BINARY_DIR}/velorin.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
