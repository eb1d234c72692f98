# velorin_embed(<file>)
#
# A text that the library carries. Its layer's sources read it as a string literal:
#   constexpr std::string_view text =
#   #include "<layer>/<name>.inc"
#   ;
function(velorin_embed file)
  get_filename_component(name ${file} NAME)
  get_filename_component(folder ${file} DIRECTORY)
  get_filename_component(layer ${folder} NAME)
  set(source ${PROJECT_SOURCE_DIR}/${file})
  set(out ${PROJECT_BINARY_DIR}/embedded/${layer}/${name}.inc)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
  if(NOT EXISTS ${out} OR ${source} IS_NEWER_THAN ${out})
    file(READ ${source} text)
    file(WRITE ${out} "R\"~~~~(${text})~~~~\"\n")
  endif()
  target_include_directories(velorin-${layer} PRIVATE ${PROJECT_BINARY_DIR}/embedded)
endfunction()
