# tov_folder(NAME [USES folder...] [LABELS label...] [THREADS filter])
#
# Declares the folder that calls it: one static library tov_NAME from its sources, one test program
# test_NAME from the same folder below tests/, one benchmark bench_NAME from the folder below bench/.
# Sources are found by name; after adding a file nothing needs editing. USES names the folders whose
# headers this one includes, in the order that docs/architecture.md allows. LABELS: "quick" marks tests that
# CI also runs on emulated Arm. THREADS: the tests, as a filter of GoogleTest, that CI also runs under the
# thread sanitizer, where they take a hundred times as long.
function(tov_folder name)
  cmake_parse_arguments(ARG "" "THREADS" "USES;LABELS" ${ARGN})
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  set(uses ${ARG_USES})
  list(TRANSFORM uses PREPEND tov_)

  if(sources)
    add_library(tov_${name} STATIC ${sources})
    target_include_directories(tov_${name} PUBLIC ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include)
    target_link_libraries(tov_${name} PUBLIC ${uses})
    set_property(GLOBAL APPEND PROPERTY TOV_FOLDERS tov_${name})
  else()
    add_library(tov_${name} INTERFACE)
    target_include_directories(tov_${name} INTERFACE ${PROJECT_SOURCE_DIR}/src ${PROJECT_SOURCE_DIR}/include)
    target_link_libraries(tov_${name} INTERFACE ${uses})
  endif()

  if(TOV_TESTS)
    file(GLOB tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${folder}/*_test.cpp)
    if(tests)
      add_executable(test_${name} ${tests})
      target_link_libraries(test_${name} PRIVATE tov_${name} tov_test_support tov_scene)
      add_test(NAME ${name} COMMAND test_${name})
      if(ARG_THREADS AND TOV_SANITIZE STREQUAL "thread")
        add_test(NAME ${name}_threads COMMAND test_${name} --gtest_filter=${ARG_THREADS})
        set_tests_properties(${name}_threads PROPERTIES TIMEOUT 1200 LABELS threads)
      endif()
      set_tests_properties(${name} PROPERTIES TIMEOUT 600 LABELS "${ARG_LABELS}")
    endif()
  endif()

  if(TOV_BENCH)
    file(GLOB benches CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/bench/${folder}/*_bench.cpp)
    if(benches)
      add_executable(bench_${name} ${benches})
      target_include_directories(bench_${name} PRIVATE ${PROJECT_SOURCE_DIR}/bench)
      target_link_libraries(bench_${name} PRIVATE tov_${name} tov_test_support tov_scene
                                                 benchmark::benchmark_main)
      if(OpenCV_FOUND)
        target_compile_definitions(bench_${name} PRIVATE TOV_HAVE_OPENCV)
        target_include_directories(bench_${name} SYSTEM PRIVATE ${OpenCV_INCLUDE_DIRS})
        target_link_libraries(bench_${name} PRIVATE ${OpenCV_LIBS})
      endif()
      if(DNNL_LIBRARY AND DNNL_INCLUDE)
        target_compile_definitions(bench_${name} PRIVATE TOV_HAVE_DNNL)
        target_link_libraries(bench_${name} PRIVATE ${DNNL_LIBRARY})
      endif()
    endif()
  endif()
endfunction()
