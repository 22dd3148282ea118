# The desktop program's pages. The program's records give them their types, npm builds them into
# build/pages, and ${packed_pages} becomes part of the program.
set(web ${CMAKE_SOURCE_DIR}/web)
set(page_types ${web}/src/program/records.ts ${web}/src/program/commands.ts)
set(packed_pages ${CMAKE_BINARY_DIR}/pages.gresource)

add_executable(page_types bin/page_types/main.cpp bin/page_types/typescript.cpp)
target_link_libraries(page_types PRIVATE torvane_commands)
target_precompile_headers(page_types REUSE_FROM standard_headers)
add_custom_command(OUTPUT ${page_types} COMMAND page_types ${web}/src/program DEPENDS page_types)
add_custom_target(write_page_types ALL DEPENDS ${page_types})

# Else there would be another set of files after the first build, and all would be configured again.
# Ninja fills those that are older than the program that does it.
foreach(file ${page_types})
  if(NOT EXISTS ${file})
    execute_process(COMMAND touch -d @0 ${file})
  endif()
endforeach()
file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS ${web}/src/* ${web}/runtime/* ${web}/public/*)
file(GLOB page_settings CONFIGURE_DEPENDS ${web}/*.html ${web}/*.json ${web}/*.ts ${web}/*.js)
list(FILTER page_sources EXCLUDE REGEX "\\.test\\.ts$")
list(REMOVE_ITEM page_sources ${page_types})
add_custom_command(OUTPUT ${packed_pages}
                   COMMAND ${CMAKE_SOURCE_DIR}/tools/build-pages
                   COMMAND ${CMAKE_SOURCE_DIR}/tools/pack-pages ${packed_pages}
                   DEPENDS ${page_types} ${page_sources} ${page_settings}
                           ${CMAKE_SOURCE_DIR}/tools/build-pages
                           ${CMAKE_SOURCE_DIR}/tools/pack-pages
                   USES_TERMINAL COMMENT "Building the pages" VERBATIM)
add_custom_target(pages DEPENDS ${packed_pages})
