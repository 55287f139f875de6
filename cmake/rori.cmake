# The three kinds of targets of this project.
include(GoogleTest)
include(${CMAKE_CURRENT_LIST_DIR}/folders.cmake)

set(RORI_INCLUDES ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/components)

# Most of a compiler's time would go into these, so they are compiled once for
# the product and once for the tests. A file still includes what it uses.
set(standard_headers
    <algorithm> <array> <atomic> <chrono> <condition_variable> <deque> <functional> <map> <memory>
    <mutex> <optional> <set> <span> <string> <string_view> <thread> <vector>)
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/empty.cpp CONTENT "")
add_library(product_headers OBJECT ${PROJECT_BINARY_DIR}/empty.cpp)
target_precompile_headers(product_headers PRIVATE ${standard_headers})
add_library(test_headers OBJECT ${PROJECT_BINARY_DIR}/empty.cpp)
target_precompile_headers(test_headers PRIVATE ${standard_headers} <filesystem> <fstream> <future>
                                               <gmock/gmock.h> <gtest/gtest.h>)
target_compile_options(test_headers PRIVATE -O0)
target_link_libraries(test_headers PRIVATE GTest::gmock)

# rori_add_folders(): every folder below this one that has a build file.
function(rori_add_folders)
  file(GLOB build_files CONFIGURE_DEPENDS */CMakeLists.txt)
  foreach(build_file ${build_files})
    cmake_path(GET build_file PARENT_PATH folder)
    add_subdirectory(${folder})
  endforeach()
endfunction()

# rori_library(NAME [SUBFOLDERS low high ...] SOURCES a.cpp ... USES libraries ...)
# One folder, one library; a second one that only one program links is FOLDER_master
# or FOLDER_kembr.
# SUBFOLDERS is read by tests/layers.sh alone: it names the subfolders in order, lowest
# first, so that each includes only lower ones. "." are the folder's own files; one of
# them that stands elsewhere, such as the entry above all, is named without its ending.
# Subfolders that need each other by nature are joined (`lists+views`), with a comment why.
# Folders of the core may call each other by name in both directions (see needs.h
# in the folders), so programs and tests link them all as one group; USES says
# whose headers a folder may include.
function(rori_library name)
  cmake_parse_arguments(ARG "" "" "SUBFOLDERS;SOURCES;USES" ${ARGN})
  if(NOT ARG_SOURCES)
    return()
  endif()
  add_library(${name} STATIC ${ARG_SOURCES})
  target_include_directories(${name} PUBLIC ${RORI_INCLUDES})
  target_precompile_headers(${name} REUSE_FROM product_headers)
  string(REGEX REPLACE "_(master|kembr)$" "" folder ${name})
  list(FIND RORI_CORE_FOLDERS ${folder} own_layer)
  foreach(used ${ARG_USES})
    list(FIND RORI_CORE_FOLDERS ${used} layer)
    if(layer EQUAL -1)
      target_link_libraries(${name} PUBLIC ${used})
    elseif(layer GREATER own_layer AND NOT own_layer EQUAL -1)
      message(FATAL_ERROR "${name} may not use ${used}: it is a higher layer")
    endif()
  endforeach()
endfunction()

# rori_test(NAME [SOURCES more.cpp ...] [USES libraries] [LABELS concurrent input server])
# One program, of NAME.cpp if there is one and the SOURCES; each test in it runs
# in a process of its own. So one program will do for a folder and a set of fakes.
#   concurrent   repeated under the thread sanitizer
#   input        feeds outside bytes: repeated under the address sanitizer
#   server       starts a program of the machine (a broker), so not under qemu
add_custom_target(concurrent_tests)
add_custom_target(input_tests)
function(rori_test name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES;LABELS" ${ARGN})
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${name}.cpp)
    list(PREPEND ARG_SOURCES ${name}.cpp)
  endif()
  add_executable(${name} ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${RORI_INCLUDES} ${PROJECT_SOURCE_DIR}/tests)
  target_compile_options(${name} PRIVATE -O0)
  target_precompile_headers(${name} REUSE_FROM test_headers)
  # A test's own definition wins, also when something else needs the real file.
  target_link_options(${name} PRIVATE -Wl,--allow-multiple-definition)
  # The standard library first: else the linker takes a template such as
  # std::string::append from any file of ours that has it, with all that file needs.
  target_link_libraries(${name} PRIVATE stdc++ ${ARG_USES} GTest::gmock test_main)
  # Only one label gets through to the tests; `ctest -L server` finds it in
  # "concurrent-server" too.
  list(JOIN ARG_LABELS "-" label)
  # On a busy machine a home, a sanitizer and qemu take long. Any other test that does hangs.
  set(timeout_s 120)
  if(folder MATCHES "^home" OR CMAKE_BUILD_TYPE STREQUAL "Debug" OR CMAKE_CROSSCOMPILING)
    set(timeout_s 400)
  endif()
  gtest_discover_tests(${name} TEST_PREFIX "${folder}/" DISCOVERY_TIMEOUT 60
                       PROPERTIES TIMEOUT ${timeout_s} LABELS "${label}")
  foreach(repeated concurrent input)
    if(repeated IN_LIST ARG_LABELS)
      add_dependencies(${repeated}_tests ${name})
    endif()
  endforeach()
endfunction()

# rori_bench(NAME [SOURCES more.cpp ...] [USES libraries]): NAME.cpp, run by the target `bench`.
function(rori_bench name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} EXCLUDE_FROM_ALL ${name}.cpp ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${RORI_INCLUDES} ${PROJECT_SOURCE_DIR}/tests)
  target_precompile_headers(${name} REUSE_FROM product_headers)
  target_link_options(${name} PRIVATE -Wl,--allow-multiple-definition)
  target_link_libraries(${name} PRIVATE ${ARG_USES} benchmark::benchmark_main)
  set_property(GLOBAL APPEND PROPERTY RORI_BENCHES ${name})
endfunction()
