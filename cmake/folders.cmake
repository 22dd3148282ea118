# torvane_headers(name header...): these headers, compiled once for all targets that take them with
# target_precompile_headers(target REUSE_FROM name).
function(torvane_headers name)
  set(source ${CMAKE_BINARY_DIR}/${name}.cpp)
  file(GENERATE OUTPUT ${source} CONTENT "")
  add_library(${name} OBJECT EXCLUDE_FROM_ALL ${source})
  target_precompile_headers(${name} PRIVATE ${ARGN})
endfunction()

# torvane_folder(name [library...]): src/<name> as a static library that sees all folders declared
# before it, and its *_test.cpp files as the program <name>_test. The libraries are those that only
# this folder's .cpp files use.
function(torvane_folder name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${name}/*.cpp)
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")

  get_property(above GLOBAL PROPERTY TORVANE_FOLDER_ABOVE)
  set_property(GLOBAL PROPERTY TORVANE_FOLDER_ABOVE torvane_${name})

  add_library(torvane_${name} STATIC ${sources})
  target_include_directories(torvane_${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(torvane_${name} PUBLIC ${above} PRIVATE ${ARGN})
  target_precompile_headers(torvane_${name} REUSE_FROM standard_headers)

  if(tests)
    torvane_test(${name}_test torvane_${name} ${tests})
    target_link_libraries(${name}_test PRIVATE ${ARGN})
  endif()
endfunction()

# torvane_test(program library source...)
function(torvane_test program library)
  add_executable(${program} ${ARGN})
  if(NOT TORVANE_SANITIZE)
    set_target_properties(${program} PROPERTIES EXCLUDE_FROM_ALL ON)  # who installs needs no tests
  endif()
  target_link_libraries(${program} PRIVATE ${library} GTest::gmock GTest::gtest_main)
  target_compile_options(${program} PRIVATE ${TORVANE_TEST_OPTIONS})
  target_precompile_headers(${program} REUSE_FROM test_headers)
  gtest_discover_tests(${program} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 900 LABELS ${program})
endfunction()

# torvane_program(name [library...]): src/bin/<name> as a program over the whole library. Its tests
# run the program itself; they find it in MERIVON, TORVANE ...
function(torvane_program name)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/bin/${name}/*.cpp)
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")

  get_property(library GLOBAL PROPERTY TORVANE_FOLDER_ABOVE)
  add_executable(${name} ${sources})
  target_link_libraries(${name} PRIVATE ${library} ${ARGN})
  target_precompile_headers(${name} REUSE_FROM standard_headers)

  if(NOT tests)
    return()
  endif()
  torvane_test(${name}_test ${library} ${tests})
  add_dependencies(${name}_test ${name})
  string(TOUPPER ${name} variable)
  target_compile_definitions(${name}_test PRIVATE ${variable}="$<TARGET_FILE:${name}>")
endfunction()
