# torvane_embed(folder file name): the text of a file, its path seen from src/<folder>/, as the
# constant <name>, declared by the folder's own code as `extern const std::string_view <name>;` in
# its namespace.
function(torvane_embed folder file name)
  set(path ${CMAKE_CURRENT_SOURCE_DIR}/${folder}/${file})
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${path})
  file(READ ${path} text)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${folder}/${name}.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT
       "#include <string_view>
namespace torvane::@folder@ {
extern const std::string_view @name@;
const std::string_view @name@ = R\"embedded(@text@)embedded\";
}
")
  target_sources(torvane_${folder} PRIVATE ${source})
endfunction()
