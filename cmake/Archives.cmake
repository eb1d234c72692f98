# Programs that are compiled ahead of time: those of the common filters, which every context looks for, and those of the
# features whose clients load an archive by name. A build with checks in it is for no client, and does without. They are
# made anew when kernels change, or what is named here as saying which programs to compile, not with each source: a
# program that an archive lacks is compiled when it is needed.
if(VELORIN_DEVICE AND NOT VELORIN_SANITIZE)
  add_executable(archiver tools/archiver/main.cpp)
  target_link_libraries(archiver PRIVATE velorin-inside)
  get_property(depended GLOBAL PROPERTY VELORIN_PRODUCT_FILES)
  file(GLOB redeye_repair_archive_recipes CONFIGURE_DEPENDS Framework/features/redeye/session/*.cpp
    Framework/features/redeye/two-image/*.cpp Framework/features/redeye/masks/*.cpp
    Framework/features/redeye/pairs/pupils.cpp)
  set(archives)
  foreach(name common_archive redeye_repair_archive portrait_filters_archive portrait_filters_fullsize_archive
      davadirova_archive)
    set(file ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${name}_bin.quarnlib)
    add_custom_command(OUTPUT ${file} COMMAND archiver ${name} ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}
      DEPENDS tools/archiver/main.cpp ${${name}_recipes} ${depended} VERBATIM)
    list(APPEND archives ${file})
  endforeach()
  add_custom_target(archives ALL DEPENDS ${archives})
  velorin_product_files(${archives})
endif()
