# How every file is compiled. Only what holds for the whole tree stands here.
add_compile_options(-Wall -Wextra)
if(TORVANE_SANITIZE)
  add_compile_options(-Werror)  # but what people build never stops at a newer compiler's warning
endif()
add_compile_options(-Wnon-virtual-dtor -Wimplicit-fallthrough -Wno-missing-field-initializers)
add_compile_options(-fno-math-errno -fvisibility=hidden)
if(CMAKE_SYSTEM_PROCESSOR STREQUAL x86_64)
  # PCs from 2011 on. simdjson's fast path is chosen by these flags.
  add_compile_options(-march=x86-64-v2 -mpclmul)
endif()
if(TORVANE_SANITIZE)
  # The sanitizers' own code confuses this warning.
  add_compile_options(-fsanitize=${TORVANE_SANITIZERS} -fno-sanitize-recover=undefined
                      -fno-omit-frame-pointer -Wno-maybe-uninitialized)
  # What is under test needs them, the tests' own files only half of it, and compile in half the time.
  set(TORVANE_TEST_OPTIONS -fno-sanitize=undefined -O0 -D_GLIBCXX_ASSERTIONS)
  # Every test is a process, and at fixed addresses it starts in half the time.
  add_link_options(-fsanitize=${TORVANE_SANITIZERS} -no-pie)
else()
  add_compile_definitions(NDEBUG)  # simdjson's own checks cost half of its speed
  # Once GCC 12 optimises fully, it sees these in std::string where there are none.
  add_compile_options(-Wno-array-bounds -Wno-restrict -Wno-stringop-overflow
                      -Wno-stringop-overread)
endif()
if(TORVANE_FUZZ)
  add_compile_options(-fsanitize-coverage=trace-pc,trace-cmp)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
      CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})  # for every checkout
  add_compile_options(-fpch-preprocess)
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
