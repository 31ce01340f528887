# Compiler flags shared by every target.
#
# Contraction is off because thresholds must fall alike on every processor; where a formula needs a
# fused multiply-add it says so with std::fma. -ffast-math stays out for the same reason.
add_compile_options(-ffp-contract=off -fno-math-errno -fstack-protector-strong)
add_compile_options("$<$<COMPILE_LANGUAGE:CXX>:-Wall;-Wextra;-Wshadow>")
# Vectors wider than the registers are passed within one build only; -Wrestrict of GCC 12 warns of the
# standard library's own strings.
add_compile_options("$<$<CXX_COMPILER_ID:GNU>:-Wno-psabi;-Wno-restrict>")
# Clang says so where a loop that it was told about became something better than vector code, or nothing.
add_compile_options("$<$<CXX_COMPILER_ID:Clang>:-Wno-psabi;-Wno-pass-failed;-Wno-bitwise-conditional-parentheses>")

# Between a sanitizer's checks, GCC sees errors in its own headers.
if(TOV_WERROR AND NOT TOV_SANITIZE)
  add_compile_options(-Werror)
endif()
if(CMAKE_SYSTEM_PROCESSOR MATCHES "x86_64|AMD64")
  add_compile_options(-march=${TOV_X86_LEVEL})
endif()
if(ANDROID)
  add_link_options(-Wl,-z,max-page-size=16384) # devices with pages of 16 KB load nothing else
endif()
# Libraries show only what is theirs. Where the C++ runtime is linked into them, as on phones, one would take it from
# the other, and then load beside no other build of that one. Programs may have to show theirs, to sanitizers for
# example.
add_link_options("$<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,SHARED_LIBRARY>:\
-Wl,--exclude-libs,ALL;-Wl,--version-script=${CMAKE_CURRENT_LIST_DIR}/exports.map>")
set(CMAKE_CXX_FLAGS_RELEASE "-O3 -DNDEBUG")
set(CMAKE_C_FLAGS_RELEASE "-O3 -DNDEBUG")

if(TOV_SANITIZE)
  # -O1 keeps sanitizer builds quick to compile and still fast enough to run every test.
  set(CMAKE_CXX_FLAGS_RELEASE "-O1 -g1")
  set(CMAKE_C_FLAGS_RELEASE "-O1 -g1")
  add_compile_options(-fsanitize=${TOV_SANITIZE} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${TOV_SANITIZE})
  if(TOV_SANITIZE MATCHES "undefined")
    add_compile_options(-fno-sanitize-recover=undefined)
  endif()
endif()

if(TOV_FUZZ)
  # Without traced comparisons, which make pixel loops four times as slow.
  add_compile_options(-fsanitize-coverage=inline-8bit-counters,pc-table)
endif()
