# tov_embed(NAME file...)
#
# Builds files into the folder NAME, declared before by tov_folder: models and other data that the library
# carries with it. Each becomes a C++ source during the build, so any compiler takes it and a changed file is
# seen. The folder includes "<its path>/embedded.h"; there, models/haar_frontal.bin is
#
#   tov::embedded::haar_frontal    std::span<const uint8_t>, aligned to 64 bytes
#
# The object files only carry what is const: the data is mapped, not copied, and shared between processes.
function(tov_embed name)
  set(root ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/..)
  file(RELATIVE_PATH folder ${root}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "../tests/" "" folder ${folder})
  set(out ${CMAKE_CURRENT_BINARY_DIR}/embedded)
  set(declarations "")
  foreach(file ${ARGN})
    cmake_path(ABSOLUTE_PATH file BASE_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
    cmake_path(GET file STEM LAST_ONLY stem)
    string(MAKE_C_IDENTIFIER ${stem} symbol)
    add_custom_command(
      OUTPUT ${out}/${symbol}.cpp
      COMMAND ${CMAKE_COMMAND} -DIN=${file} -DOUT=${out}/${symbol}.cpp -DSYMBOL=${symbol}
              -P ${root}/cmake/embed_file.cmake
      DEPENDS ${file} ${root}/cmake/embed_file.cmake
      COMMENT "Embedding ${folder}/${stem}"
      VERBATIM)
    target_sources(tov_${name} PRIVATE ${out}/${symbol}.cpp)
    string(APPEND declarations "extern const std::span<const uint8_t> ${symbol};\n")
  endforeach()
  file(CONFIGURE OUTPUT ${out}/${folder}/embedded.h @ONLY CONTENT [[
#pragma once

#include <cstdint>
#include <span>

namespace tov::embedded {
@declarations@}
]])
  target_include_directories(tov_${name} PUBLIC ${out})
endfunction()
