# The compiler of the device's programs, and Clang in front of it for sources: modules that are opened on first need, so
# that nobody else carries them.
file(GLOB language CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/Platform/Quarn/Language/*.h)
set(folders ${PROJECT_SOURCE_DIR}/Platform/Quarn/Compiler ${PROJECT_SOURCE_DIR}/Platform/Quarn/Frontend)
list(TRANSFORM folders APPEND /*.cpp OUTPUT_VARIABLE sources)
list(TRANSFORM folders APPEND /*.h OUTPUT_VARIABLE headers)
foreach(header Code Reflection Serial)  # the form of what they return
  list(APPEND headers ${PROJECT_SOURCE_DIR}/Platform/Quarn/${header}.h)
endforeach()
file(GLOB sources CONFIGURE_DEPENDS ${sources})
file(GLOB headers CONFIGURE_DEPENDS ${headers})
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${language} ${sources} ${headers})

# Its texts, and a number that tells code of one build from that of another.
set(embedded ${PROJECT_BINARY_DIR}/embedded/Quarn)
set(texts "")
set(digests "${CLANG_PACKAGE_VERSION}${LLVM_PACKAGE_VERSION}")
foreach(file IN LISTS language)
  get_filename_component(name ${file} NAME)
  file(READ ${file} text)
  string(APPEND texts "{\"${name}\", R\"~~~~(${text})~~~~\"},\n")
endforeach()
foreach(file IN LISTS language sources headers)
  file(MD5 ${file} digest)
  string(APPEND digests ${digest})
endforeach()
string(MD5 build "${digests}")
string(SUBSTRING ${build} 0 16 build)
file(CONFIGURE OUTPUT ${embedded}/language-files.inc CONTENT "${texts}" @ONLY)
file(CONFIGURE OUTPUT ${embedded}/compiler-build.inc CONTENT "0x${build}\n")
target_include_directories(velorin-Quarn PRIVATE ${embedded})
if(NOT VELORIN_DEVICE)
  return()
endif()

velorin_precompiled(precompiled-llvm <clang/Frontend/CompilerInstance.h> <clang/Sema/Sema.h>
  <llvm/Analysis/VectorUtils.h> <llvm/IR/IRBuilder.h> <llvm/IR/IntrinsicInst.h> <llvm/Passes/PassBuilder.h>)
foreach(target precompiled-llvm quarn-compiler quarn-frontend)
  target_include_directories(${target} SYSTEM PRIVATE ${LLVM_INCLUDE_DIRS} ${CLANG_INCLUDE_DIRS})
  target_compile_options(${target} PRIVATE -fno-rtti -ffunction-sections -fdata-sections -fno-sanitize=all)
endforeach()
foreach(module quarn-compiler quarn-frontend)
  set_target_properties(${module} PROPERTIES PRECOMPILE_HEADERS_REUSE_FROM precompiled-llvm)
  target_include_directories(${module} PRIVATE ${embedded})
  target_link_options(${module} PRIVATE -Wl,--gc-sections -s
    -Wl,--version-script=${PROJECT_SOURCE_DIR}/Platform/Quarn/exports.map)
endforeach()

# quarnc: texts to library files, at build time and for clients. It carries the runtime header.
add_executable(quarnc tools/quarnc/main.cpp Platform/Quarn/CompilerModule.cpp Platform/Quarn/LibraryFile.cpp
  Platform/Work/Limits.cpp Platform/Work/Stack.cpp Platform/Basework/Process/Module.cpp
  Framework/internal/kernel-library/kernel-source.cpp)
target_include_directories(quarnc PRIVATE ${PROJECT_SOURCE_DIR}/Platform ${PROJECT_SOURCE_DIR}/Framework/internal
  ${PROJECT_BINARY_DIR}/embedded)
target_link_libraries(quarnc PRIVATE PkgConfig::XXHASH ${CMAKE_DL_LIBS} Threads::Threads)

# The headers of the language and of kernels as Clang reads them fastest. The compiler does without, but then starts
# slower.
set(precompiled ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/quarn-language.pch ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/quarn-kernels.pch)
list(GET precompiled 0 language)
list(GET precompiled 1 kernels)
add_custom_command(OUTPUT ${precompiled}
  COMMAND quarnc --language ${language} COMMAND quarnc -vlkernel --language ${kernels}
  DEPENDS quarnc quarn-frontend VERBATIM)
add_custom_target(quarn-language ALL DEPENDS ${precompiled})
add_dependencies(velorin quarn-language)
add_dependencies(velorin-inside quarn-language)
velorin_product_files(${precompiled})

# velorin_quarn_library(<name> [EXTERN <name>] [BEFORE <text>...] [DEFINES <-Dname>...] TEXTS <text>...)
#
# A library of functions beside the product, <name>.quarnlib. Each text is compiled by itself, after those of BEFORE.
# EXTERN makes a second one, whose functions can be linked by name instead of stitched.
function(velorin_quarn_library name)
  cmake_parse_arguments(ARG "" "EXTERN" "BEFORE;DEFINES;TEXTS" ${ARGN})
  set(out ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${name}.quarnlib)
  set(outputs ${out})
  set(extern)
  if(ARG_EXTERN)
    list(APPEND outputs ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${ARG_EXTERN}.quarnlib)
    set(extern --extern ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/${ARG_EXTERN}.quarnlib)
  endif()
  set(arguments ${ARG_DEFINES})
  foreach(text IN LISTS ARG_BEFORE)
    list(APPEND arguments --before ${text})
  endforeach()
  # A small library of each text first, so that a changed text is compiled alone.
  set(folder ${PROJECT_BINARY_DIR}/functions/${name})
  file(MAKE_DIRECTORY ${folder})
  set(parts)
  foreach(text IN LISTS ARG_TEXTS)
    cmake_path(GET text STEM stem)
    string(MD5 place ${text})
    string(SUBSTRING ${place} 0 6 place)
    set(part ${folder}/${stem}-${place}.quarnlib)
    add_custom_command(OUTPUT ${part} COMMAND quarnc -o ${part} ${arguments} ${text}
      DEPENDS quarnc quarn-language ${precompiled} ${ARG_BEFORE} ${text} VERBATIM)
    list(APPEND parts ${part})
  endforeach()
  add_custom_command(OUTPUT ${outputs} COMMAND quarnc -o ${out} ${extern} ${parts} DEPENDS quarnc ${parts} VERBATIM)
  add_custom_target(${name}-quarnlib ALL DEPENDS ${outputs})
  add_dependencies(velorin ${name}-quarnlib)
  add_dependencies(velorin-inside ${name}-quarnlib)
  velorin_product_files(${outputs})
endfunction()
