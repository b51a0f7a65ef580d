# Compiler, processor level, linker and cache settings for the whole tree.

# Options for a processor hold, wherever they are given; without any, the build is for the machine at hand.
get_directory_property(options COMPILE_OPTIONS)
string(TOUPPER "CMAKE_CXX_FLAGS_${CMAKE_BUILD_TYPE}" flags_of_type)
string(REGEX REPLACE "[ :>]" ";" processor "${CMAKE_CXX_COMPILER_ARG1} ${CMAKE_CXX_FLAGS} ${${flags_of_type}} ${options}")
list(FILTER processor INCLUDE REGEX "^-m(arch|cpu|tune|sse|avx)")
if(VXDSP_ARCH)
  set(processor -march=${VXDSP_ARCH})
elseif(NOT DEFINED VXDSP_ARCH AND NOT processor AND CMAKE_SYSTEM_PROCESSOR MATCHES "x86_64|AMD64")
  set(processor -march=x86-64-v2)
  if(NOT CMAKE_CROSSCOMPILING)
    # The compiler asks the processor itself, because some virtual machines don't list all flags
    separate_arguments(first_words UNIX_COMMAND "${CMAKE_CXX_COMPILER_ARG1}")
    execute_process(COMMAND ${CMAKE_CXX_COMPILER} ${first_words} -march=native -dM -E -x c++ /dev/null
      OUTPUT_VARIABLE native ERROR_QUIET)
    string(REGEX MATCHALL "__[A-Z0-9_]+" native "${native}")
    if(native)                                          # some compilers don't know "native"
      set(missing_for_v2 __GCC_HAVE_SYNC_COMPARE_AND_SWAP_16 __LAHF_SAHF__ __POPCNT__ __SSE4_2__)
      set(missing_for_v3 __AVX2__ __BMI__ __BMI2__ __F16C__ __FMA__ __LZCNT__ __MOVBE__)
      list(REMOVE_ITEM missing_for_v2 ${native})
      list(REMOVE_ITEM missing_for_v3 ${native})
      if(missing_for_v2)
        set(processor -march=x86-64)
      elseif(NOT missing_for_v3)
        set(processor -march=x86-64-v3)
      endif()
    endif()
  endif()
  message(STATUS "Building with ${processor}; VXDSP_ARCH changes it")
endif()
add_compile_options(${processor})

# What the library needs, whatever a project around it sets for all its code
add_compile_options(-fexceptions -frtti -fvisibility=default -fno-visibility-inlines-hidden)
set(CMAKE_INTERPROCEDURAL_OPTIMIZATION OFF)             # some files have options of their own
set(CMAKE_UNITY_BUILD OFF)                              # some files disturb one another; VXDSP_GROUPS knows which
# Never -ffast-math: NaN, infinity and signed zero are relied on.
add_compile_options(-fno-fast-math -fno-math-errno -fno-trapping-math -ffp-contract=fast -fno-semantic-interposition
  -Wall -Wextra -Wno-unused-parameter -Wno-psabi -Wno-overloaded-virtual -Wno-restrict)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  add_compile_options(-fno-cx-limited-range -fno-allow-store-data-races) # what -Ofast adds besides
  # Two copies of the library in one process, as two products bring them, share no variables
  add_compile_options(-fno-gnu-unique)
endif()
if(CMAKE_CXX_COMPILER_ID MATCHES "Clang")
  # Fused within expressions only: what one loop does for each channel then rounds alike, however it is unrolled
  add_compile_options(-ffp-contract=on)
  # Hints for g++ alone, what a header of the standard library says of itself, `&` without a branch, short lists
  add_compile_options(-Wno-unknown-warning-option -Wno-unknown-pragmas -Wno-deprecated-declarations
    -Wno-bitwise-instead-of-logical -Wno-missing-braces)
endif()

if(VXDSP_GROUPS)                                        # what is meant for single files, or guessed from more inlining
  add_compile_options(-Wno-subobject-linkage -Wno-maybe-uninitialized -Wno-stringop-overflow)
endif()

if(VXDSP_SANITIZE STREQUAL "address")
  # vptr: the script engine's classes come without type information
  add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined -fno-omit-frame-pointer -g1 -O1)
  add_link_options(-fsanitize=address,undefined)
elseif(VXDSP_SANITIZE STREQUAL "thread")
  add_compile_options(-fsanitize=thread -g1 -O1)
  add_link_options(-fsanitize=thread)
elseif(VXDSP_SANITIZE)
  message(FATAL_ERROR "VXDSP_SANITIZE is '${VXDSP_SANITIZE}'; use address or thread")
endif()

# Checks that a build for people can do without: `assert`, and host calls on the right thread
if(VXDSP_SANITIZE OR CMAKE_BUILD_TYPE STREQUAL "Debug")
  add_compile_options(-UNDEBUG)
  add_compile_definitions(VXDSP_DEBUG)
endif()

# A launcher or linker that the builder chose is left alone
find_program(VXDSP_CCACHE ccache)
if(VXDSP_CCACHE)                                        # it compiles nothing where it can't write to its folder
  file(WRITE ${PROJECT_BINARY_DIR}/CMakeFiles/empty.cpp "")
  execute_process(COMMAND ${CMAKE_COMMAND} -E env CCACHE_RECACHE=1 ${VXDSP_CCACHE} ${CMAKE_CXX_COMPILER} -c empty.cpp
    WORKING_DIRECTORY ${PROJECT_BINARY_DIR}/CMakeFiles RESULT_VARIABLE ccache_fails OUTPUT_QUIET ERROR_QUIET)
endif()
if(VXDSP_CCACHE AND NOT ccache_fails AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # So that it works with precompiled headers, and one worktree finds what another has compiled
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
    CCACHE_SLOPPINESS=pch_defines,time_macros ${VXDSP_CCACHE})
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-fpch-preprocess)
  endif()
endif()
find_program(VXDSP_MOLD mold)
find_program(VXDSP_LLD ld.lld)
get_directory_property(link_options LINK_OPTIONS)
if(NOT "${CMAKE_CXX_FLAGS} ${CMAKE_EXE_LINKER_FLAGS} ${CMAKE_SHARED_LINKER_FLAGS} ${link_options}" MATCHES "-fuse-ld")
  if(VXDSP_MOLD)
    add_link_options(-fuse-ld=mold)
  elseif(VXDSP_LLD AND CMAKE_CXX_COMPILER_ID MATCHES "Clang")
    add_link_options(-fuse-ld=lld)
  endif()
endif()
