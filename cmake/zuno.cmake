include(${CMAKE_CURRENT_LIST_DIR}/rooms.cmake)

# What nearly every source includes, compiled once: most of a source's time went into reading these.
set(zuno_common_headers <algorithm> <array> <atomic> <chrono> <condition_variable> <deque> <expected> <functional> <future>
    <map> <memory> <mutex> <optional> <ranges> <span> <string> <string_view> <thread> <variant> <vector> <fmt/format.h>)
file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/common_headers.cpp CONTENT "")
add_library(common_headers STATIC ${CMAKE_BINARY_DIR}/common_headers.cpp)
target_link_libraries(common_headers PRIVATE fmt::fmt Threads::Threads)
target_precompile_headers(common_headers PRIVATE ${zuno_common_headers})

# zuno_library(name [PACKAGES pkg-config names...])
#
# One room of the house: the library zuno_<name> of every source file below the calling folder, found by pattern. It is
# linked with the room before it, and so with all that it may include.
function(zuno_library name)
  cmake_parse_arguments(ARG "" "" "PACKAGES" ${ARGN})
  list(FIND ROOMS ${name} place)
  if(place EQUAL -1)
    message(FATAL_ERROR "cmake/rooms.cmake has no room ${name}")
  endif()
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
  add_library(zuno_${name} STATIC ${sources})
  if(NOT name STREQUAL platform)  # its compiler options are another library's
    target_precompile_headers(zuno_${name} REUSE_FROM common_headers)
  endif()
  target_include_directories(zuno_${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(zuno_${name} PUBLIC fmt::fmt Threads::Threads)
  set(before "")
  while(place GREATER 0 AND NOT before)  # a room that has no folder yet is passed over
    math(EXPR place "${place} - 1")
    list(GET ROOMS ${place} room)
    if(EXISTS ${CMAKE_SOURCE_DIR}/src/${room}/CMakeLists.txt)
      set(before zuno_${room})
    endif()
  endwhile()
  target_link_libraries(zuno_${name} PUBLIC ${before})
  if(ARG_PACKAGES)
    pkg_check_modules(pkg_${name} REQUIRED IMPORTED_TARGET ${ARG_PACKAGES})
    target_link_libraries(zuno_${name} PUBLIC PkgConfig::pkg_${name})
  endif()
endfunction()

# A program that works for Zuno and lies beside it; helper_path (platform/process.h) finds it.
function(zuno_helper name)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR} OUTPUT_NAME ${name}-${PROJECT_VERSION})
endfunction()
