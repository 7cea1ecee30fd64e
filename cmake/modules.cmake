# What a module's CMakeLists.txt says:
#
#   firmware_sources(tray.cpp tray_tables.cpp)     sources of the firmware and its board
#   firmware_sources(io.cpp FAST rows.cpp)         those after FAST are optimised in every build
#   firmware_test(tray_test.cpp)                   tests that run on the simulated board
#   client_test(tray_client.sh --network nat)      a script that gets a running printer with these
#                                                  options (see scripts/with-printer)
#   firmware_benchmark(tray_benchmark.cpp)
#   firmware_fuzzer(tray_fuzz.cpp)
#
# The page-description interpreter stands alone, so its modules say interpreter_sources(),
# interpreter_test(), interpreter_benchmark() and interpreter_fuzzer(). Also:
#
#   producer_test(ghostscript_jobs.sh ARGUMENT...)  a script that makes jobs with a real producer and
#                                                  gives them to scripts/compare-job
#
# Modules call each other in both directions (a lower layer declares what a higher one defines), so
# all of the firmware is one archive, from which each program takes what it needs.

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)

add_library(build_flags INTERFACE)
target_include_directories(build_flags INTERFACE ${CMAKE_SOURCE_DIR})
set(is_program $<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>)
set(is_shared $<STREQUAL:$<TARGET_PROPERTY:TYPE>,SHARED_LIBRARY>)
# Pointers into the program must fit the 32-bit registers of the hardware: no PIE. Newer libraries
# deprecate functions that have no successor in older ones.
target_compile_options(build_flags INTERFACE $<$<NOT:${is_shared}>:-fno-pie> -Wall -Wextra
                       -Wno-missing-field-initializers -Wno-deprecated-declarations)
# Reports name sources from the project's folder on. ccache may call the compiler with relative paths.
file(RELATIVE_PATH way_to_sources ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR})
target_compile_options(build_flags INTERFACE -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/=
                       -fmacro-prefix-map=${way_to_sources}=)
# Backtraces follow the frame pointers and show every caller.
target_compile_options(build_flags INTERFACE -fno-omit-frame-pointer -fno-optimize-sibling-calls)
# A large stack frame must not jump over the guard page of a thread's stack.
target_compile_options(build_flags INTERFACE -fstack-clash-protection)
# The same floating-point results, and so the same pixels, with every compiler and processor.
target_compile_options(build_flags INTERFACE -ffp-contract=off)
# The check build keeps line tables only, except where describe_for_gdb() adds more. Without -Og the
# sanitizers would guard, and describe, each access anew: that more than doubles the size.
target_compile_options(build_flags INTERFACE $<IF:$<BOOL:${PRINTER_TESTS}>,-g1,-gsplit-dwarf>)
if(PRINTER_TESTS)
    string(APPEND CMAKE_CXX_FLAGS_DEBUG " -Og")
    target_link_options(build_flags INTERFACE LINKER:--compress-debug-sections=zlib)
endif()
# The table of library calls is read-only before the firmware starts.
target_link_options(build_flags INTERFACE LINKER:-z,relro,-z,now LINKER:--as-needed)
target_link_options(build_flags INTERFACE $<${is_program}:-no-pie>)
find_program(MOLD mold)
if(MOLD)
    target_link_options(build_flags INTERFACE $<${is_program}:-fuse-ld=mold>)
endif()
if(PRINTER_SANITIZE)
    set(sanitizers -fsanitize=address,undefined,float-cast-overflow -fno-sanitize-recover=undefined,float-cast-overflow
        -fno-sanitize=null)
    # The variables of threads stay on their stacks, in the memory that the board's devices reach.
    target_compile_options(build_flags INTERFACE ${sanitizers}
                           $<$<CXX_COMPILER_ID:GNU>:--param=asan-use-after-return=0>
                           $<$<CXX_COMPILER_ID:Clang>:-fsanitize-address-use-after-return=never>)
    target_link_options(build_flags INTERFACE ${sanitizers})
endif()
if(PRINTER_FUZZ)
    target_compile_options(build_flags INTERFACE -fsanitize=fuzzer-no-link)
endif()

# Thin archives name their objects instead of copying them.
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcT <TARGET> <LINK_FLAGS> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_APPEND "<CMAKE_AR> qT <TARGET> <LINK_FLAGS> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_FINISH "")

# All test programs share one copy of the firmware. The loader puts it where it was linked, so that its
# pointers fit too; mold can't choose the place.
function(add_layers name address)
    if(PRINTER_TESTS)
        add_library(${name} SHARED)
        target_link_options(${name} PRIVATE -fuse-ld=lld LINKER:--image-base=${address},--apply-dynamic-relocs)
        add_custom_command(TARGET ${name} POST_BUILD
                           COMMAND python3 ${CMAKE_SOURCE_DIR}/cmake/fix_address.py $<TARGET_FILE:${name}>
                           VERBATIM)
    else()
        add_library(${name} STATIC)
    endif()
    target_link_libraries(${name} PUBLIC build_flags)
endfunction()
add_layers(firmware 0x10000000)
target_link_libraries(firmware PUBLIC Threads::Threads)
add_layers(interpreter 0x08000000)

# In test builds, gdb sees the variables of the kernel, from which scripts/gdb.py lists the threads, and
# those of the folders in PRINTER_DEBUG, which aren't optimised either.
function(describe_for_gdb target)
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE folder)
    set(options "")
    if(folder STREQUAL "kits/kernel")
        set(options -g2)
    endif()
    foreach(wanted IN LISTS PRINTER_DEBUG)
        cmake_path(IS_PREFIX wanted ${folder} NORMALIZE is_wanted)
        if(is_wanted)
            set(options -g2 -O0)
            # The precompiled headers are for -Og.
            set_source_files_properties(${ARGN} TARGET_DIRECTORY ${target} PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
        endif()
    endforeach()
    if(PRINTER_TESTS AND options)
        set_property(SOURCE ${ARGN} TARGET_DIRECTORY ${target} APPEND PROPERTY COMPILE_OPTIONS ${options})
    endif()
endfunction()

function(add_module_sources library)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "FAST")
    target_sources(${library} PRIVATE ${arg_UNPARSED_ARGUMENTS} ${arg_FAST})
    if(arg_FAST)
        set_source_files_properties(${arg_FAST} TARGET_DIRECTORY ${library} PROPERTIES
                                    COMPILE_OPTIONS $<IF:$<CONFIG:Debug>,-O2,-O3>)
    endif()
    describe_for_gdb(${library} ${arg_UNPARSED_ARGUMENTS} ${arg_FAST})
endfunction()

function(firmware_sources)
    add_module_sources(firmware ${ARGN})
endfunction()

function(interpreter_sources)
    add_module_sources(interpreter ${ARGN})
    # A fuzzer is told the operands of every comparison. That helps only where bytes are parsed, and
    # would take half of the time in the start-up and in the loops over pixels.
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE folder)
    if(PRINTER_FUZZ AND NOT folder MATCHES "/(languages|fonts|compression)")
        list(REMOVE_ITEM ARGN FAST)
        set_property(SOURCE ${ARGN} TARGET_DIRECTORY interpreter APPEND PROPERTY
                     COMPILE_OPTIONS -fno-sanitize-coverage=trace-cmp)
    endif()
endfunction()

# The module in common/print/tray is named common_print_tray.
function(get_module_name result)
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE name)
    string(REPLACE "/" "_" name ${name})
    set(${result} ${name} PARENT_SCOPE)
endfunction()

# Adds one test program for this directory; CTest runs each case in a process of its own.
function(add_module_test)
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "LIBRARIES;SOURCES")
    if(NOT PRINTER_TESTS)
        return()
    endif()
    get_module_name(name)
    add_executable(${name}_test ${arg_SOURCES})
    describe_for_gdb(${name}_test ${arg_SOURCES})
    target_link_libraries(${name}_test PRIVATE ${arg_LIBRARIES})
    target_precompile_headers(${name}_test REUSE_FROM test_headers)
    set_target_properties(${name}_test PROPERTIES LINK_DEPENDS_NO_SHARED ON)
    gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_TIMEOUT 120
                         NO_PRETTY_VALUES PROPERTIES TIMEOUT 120 LABELS ${name})
endfunction()

function(firmware_test)
    add_module_test(SOURCES ${ARGN} LIBRARIES firmware_testing)
endfunction()

# Comes after the directory's firmware_test(): building that builds the printer too.
function(client_test script)
    if(NOT PRINTER_TESTS)
        return()
    endif()
    get_module_name(name)
    add_dependencies(${name}_test printer)
    add_test(NAME ${name}.${script}
             COMMAND ${CMAKE_SOURCE_DIR}/scripts/with-printer $<TARGET_FILE:printer> ${ARGN} --
                     ${CMAKE_CURRENT_SOURCE_DIR}/${script})
    # Some download packages first.
    set_tests_properties(${name}.${script} PROPERTIES TIMEOUT 900 LABELS ${name})
endfunction()

function(interpreter_test)
    add_module_test(SOURCES ${ARGN} LIBRARIES interpreter GTest::gtest GTest::gmock GTest::gtest_main)
endfunction()

# Comes after the directory's interpreter_test(): building that builds interpreter_alone too.
function(producer_test script)
    if(NOT PRINTER_TESTS)
        return()
    endif()
    get_module_name(name)
    add_dependencies(${name}_test interpreter_alone)
    string(JOIN . case ${name} ${script} ${ARGN})
    add_test(NAME ${case} COMMAND ${CMAKE_CURRENT_SOURCE_DIR}/${script} ${ARGN})
    set_tests_properties(${case} PROPERTIES TIMEOUT 300 LABELS ${name}
                         ENVIRONMENT INTERPRETER_ALONE=$<TARGET_FILE:interpreter_alone>)
endfunction()

# Each benchmark and each fuzzer is one source and one program, named after the source.
function(add_module_program source library)
    cmake_path(GET source STEM name)
    add_executable(${name} ${source})
    target_link_libraries(${name} PRIVATE ${library} ${ARGN})
endfunction()

function(firmware_benchmark source)
    if(PRINTER_BENCHMARKS)
        add_module_program(${source} firmware_benchmarking)
    endif()
endfunction()

function(interpreter_benchmark source)
    if(PRINTER_BENCHMARKS)
        add_module_program(${source} interpreter benchmark::benchmark_main benchmark::benchmark)
    endif()
endfunction()

function(firmware_fuzzer source)
    if(PRINTER_FUZZ)
        add_module_program(${source} firmware -fsanitize=fuzzer)
    endif()
endfunction()

function(interpreter_fuzzer source)
    if(PRINTER_FUZZ)
        add_module_program(${source} interpreter -fsanitize=fuzzer)
    endif()
endfunction()

if(PRINTER_TESTS)
    enable_testing()
    find_package(GTest REQUIRED)
    include(GoogleTest)

    # GoogleTest's headers are compiled once for all tests.
    file(CONFIGURE OUTPUT test_headers.cpp CONTENT "")
    add_library(test_headers OBJECT ${CMAKE_BINARY_DIR}/test_headers.cpp)
    target_link_libraries(test_headers PRIVATE build_flags GTest::gtest GTest::gmock)
    target_precompile_headers(test_headers PRIVATE <gmock/gmock.h> <gtest/gtest.h>)
endif()
if(PRINTER_BENCHMARKS)
    find_package(benchmark REQUIRED)
endif()
