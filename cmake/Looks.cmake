# The colour cubes of the photo effects and the tile of film grain, in a folder beside the product. Only lookgen knows
# their names; the file that it writes last stands for all.
set(looks_folder ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/looks)
add_custom_command(OUTPUT ${looks_folder}/noiseImage.rgba
  COMMAND ${CMAKE_COMMAND} -E rm -rf ${looks_folder}
  COMMAND ${CMAKE_COMMAND} -E make_directory ${looks_folder}
  COMMAND lookgen ${looks_folder}
  DEPENDS lookgen VERBATIM)
add_custom_target(looks ALL DEPENDS ${looks_folder}/noiseImage.rgba)
add_dependencies(velorin looks)
add_dependencies(velorin-inside looks)
