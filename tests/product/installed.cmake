# Installs the library somewhere else, builds the example there as a host does, and runs it.
function(run)
  execute_process(COMMAND ${ARGN} OUTPUT_VARIABLE output ERROR_VARIABLE output RESULT_VARIABLE result)
  if(NOT result EQUAL 0)
    message(FATAL_ERROR "${ARGN}: ${result}\n${output}")
  endif()
endfunction()

set(place ${BUILD}/installed)
file(REMOVE_RECURSE ${place})
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${place}/usr)
run(${CMAKE_COMMAND} -S ${SOURCE}/examples -B ${place}/host -G ${GENERATOR} -DCMAKE_BUILD_TYPE=Release
    -DCMAKE_PREFIX_PATH=${place}/usr)
run(${CMAKE_COMMAND} --build ${place}/host)
run(${place}/host/portrait 400 ${place}/pictures)
if(NOT EXISTS ${place}/pictures/sheet.png)
  message(FATAL_ERROR "The example drew nothing.")
endif()
