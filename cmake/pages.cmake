# What the desktop program's pages know of the program: types of all commands and records.
set(web ${CMAKE_SOURCE_DIR}/web)
set(page_types ${web}/src/program/records.ts ${web}/src/program/commands.ts)

add_executable(page_types bin/page_types/main.cpp bin/page_types/typescript.cpp)
target_link_libraries(page_types PRIVATE torvane_commands)
target_precompile_headers(page_types REUSE_FROM standard_headers)
add_custom_command(OUTPUT ${page_types} COMMAND page_types ${web}/src/program DEPENDS page_types)
add_custom_target(write_page_types ALL DEPENDS ${page_types})
