# The three kinds of targets of this project.
include(GoogleTest)

# The folders of components/, lowest layer first: a folder includes headers of
# those above it in this list only.
set(RORI_CORE_FOLDERS
    runtime
    storage
    network_link
    gw_cntl
    svc_rori_cloud
    smart_frame
    svc_devos
    svc_gw_base
    subdev
    rori_iot_sdk
    standin)

# rori_library(NAME SOURCES a.cpp ... USES libraries ...)
# One folder, one library. Folders of components/ may call each other by name
# in both directions (see needs.h in the folders), so programs and tests link
# them all as one group, `rori_core`; USES says whose headers a folder may
# include.
function(rori_library name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  if(NOT ARG_SOURCES)
    return()
  endif()
  add_library(${name} STATIC ${ARG_SOURCES})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}
                                            ${PROJECT_SOURCE_DIR}/components)
  list(FIND RORI_CORE_FOLDERS ${name} own_layer)
  foreach(used ${ARG_USES})
    list(FIND RORI_CORE_FOLDERS ${used} layer)
    if(layer EQUAL -1)
      target_link_libraries(${name} PUBLIC ${used})
    elseif(layer GREATER own_layer AND NOT own_layer EQUAL -1)
      message(FATAL_ERROR "${name} may not use ${used}: it is a higher layer")
    endif()
  endforeach()
endfunction()

# rori_test(NAME [SOURCES more.cpp ...] [USES libraries] [LABELS concurrent server])
# NAME.cpp becomes one program; each test in it runs in a process of its own.
#   concurrent   repeated under the thread sanitizer
#   server       starts a program of the machine (a broker), so not under qemu
add_custom_target(concurrent_tests)
function(rori_test name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES;LABELS" ${ARGN})
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR}/tests ${CMAKE_CURRENT_SOURCE_DIR})
  add_executable(${name} ${name}.cpp ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/components
                                             ${PROJECT_SOURCE_DIR}/tests)
  # The standard library first: else the linker takes a template such as
  # std::string::append from any file of ours that has it, and that file's other
  # functions collide with those that the test replaces.
  target_link_libraries(${name} PRIVATE stdc++ ${ARG_USES} GTest::gmock GTest::gtest_main)
  # Only one label gets through to the tests; `ctest -L server` finds it in
  # "concurrent-server" too.
  list(JOIN ARG_LABELS "-" label)
  gtest_discover_tests(${name} TEST_PREFIX "${folder}/" DISCOVERY_TIMEOUT 60
                       PROPERTIES TIMEOUT 120 LABELS "${label}")
  if("concurrent" IN_LIST ARG_LABELS)
    add_dependencies(concurrent_tests ${name})
  endif()
endfunction()

# rori_bench(NAME [SOURCES more.cpp ...] [USES libraries]): NAME.cpp, run by the target `bench`.
function(rori_bench name)
  cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} EXCLUDE_FROM_ALL ${name}.cpp ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR} ${PROJECT_SOURCE_DIR}/components
                                             ${PROJECT_SOURCE_DIR}/tests)
  target_link_libraries(${name} PRIVATE ${ARG_USES} benchmark::benchmark_main)
  set_property(GLOBAL APPEND PROPERTY RORI_BENCHES ${name})
endfunction()
