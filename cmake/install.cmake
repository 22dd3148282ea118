# cmake --install build/release: the programs with their engines in lib/torvane, their names in bin,
# and what a desktop shows of them.
set(home lib/torvane)
set(desktop ${CMAKE_SOURCE_DIR}/desktop)
set(id app.torvane.desktop)

# The list of what was installed may be another user's, who has installed it for all, and is needed by
# nobody: what is installed can remove itself.
install(CODE "file(REMOVE \"${CMAKE_BINARY_DIR}/install_manifest.txt\")")
# Everybody may use what is installed for all, also where the umask keeps new folders private.
install(CODE [[
  execute_process(COMMAND sh -c "umask 022 && mkdir -p \"$0\" && cd \"$0\" && mkdir -p \"$@\""
                          "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}" bin lib/torvane share/applications
                          share/metainfo share/icons/hicolor/scalable/apps)]])
install(PROGRAMS ${desktop}/uninstall DESTINATION ${home})
install(TARGETS merivon torvane DESTINATION ${home})
install(DIRECTORY ${CMAKE_SOURCE_DIR}/build/engines DESTINATION ${home} USE_SOURCE_PERMISSIONS)
install(FILES ${desktop}/terms-of-use.txt DESTINATION ${home}/legal)
install(FILES ${CMAKE_SOURCE_DIR}/docs/phone-link.md DESTINATION ${home}/docs)
install(CODE "
  execute_process(COMMAND chmod -R a+rX \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${home}\")")
# The programs look for the engines beside their own file, not beside its other names.
foreach(program merivon torvane)
  install(CODE "
    set(bin \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin\")
    file(CREATE_LINK ../${home}/${program} \${bin}/${program} SYMBOLIC)
    list(APPEND CMAKE_INSTALL_MANIFEST_FILES \${CMAKE_INSTALL_PREFIX}/bin/${program})")
endforeach()

install(FILES ${desktop}/${id}.desktop DESTINATION share/applications)
# A desktop that has begun before ~/.local/bin was there looks for no programs in it.
install(CODE "
  set(entry \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/share/applications/${id}.desktop\")
  file(READ \${entry} text)
  get_filename_component(prefix \"\${CMAKE_INSTALL_PREFIX}\" ABSOLUTE)
  string(REPLACE Exec=torvane \"Exec=\\\"\${prefix}/bin/torvane\\\"\" text \"\${text}\")
  file(WRITE \${entry} \"\${text}\")")
install(FILES ${CMAKE_SOURCE_DIR}/web/public/icon.svg RENAME ${id}.svg
        DESTINATION share/icons/hicolor/scalable/apps)
configure_file(${desktop}/${id}.metainfo.xml ${CMAKE_BINARY_DIR}/${id}.metainfo.xml @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/${id}.metainfo.xml DESTINATION share/metainfo)
