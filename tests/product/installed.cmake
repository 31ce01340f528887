# Installs the library somewhere else, builds the examples there as hosts do, and runs them.
function(run)
  execute_process(COMMAND ${ARGN} OUTPUT_VARIABLE output ERROR_VARIABLE output RESULT_VARIABLE result)
  if(NOT result EQUAL 0)
    message(FATAL_ERROR "${ARGN}: ${result}\n${output}")
  endif()
endfunction()

set(place ${BUILD}/installed)
file(REMOVE_RECURSE ${place})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${place}/usr)
foreach(host examples examples/refocus)
  run(${CMAKE_COMMAND} -S ${SOURCE}/${host} -B ${place}/${host} -G ${GENERATOR} -DCMAKE_BUILD_TYPE=Release
      -DCMAKE_PREFIX_PATH=${place}/usr)
  run(${CMAKE_COMMAND} --build ${place}/${host})
endforeach()

set(pictures ${place}/pictures)
run(${place}/examples/portrait 400 ${pictures})
run(${place}/examples/refocus/refocus ${pictures}/picture.png ${pictures}/auxiliary.png ${pictures}/cameras.txt 160 120
    ${pictures}/refocused.png)
foreach(picture sheet refocused)
  if(NOT EXISTS ${pictures}/${picture}.png)
    message(FATAL_ERROR "The examples drew no ${picture}.png.")
  endif()
endforeach()

# What a host without CMake asks for names a library that is there.
find_program(PKG_CONFIG pkg-config)
if(PKG_CONFIG)
  file(GLOB_RECURSE package ${place}/usr/*/tovalin.pc)
  run(${PKG_CONFIG} --exists --print-errors ${package})
endif()
