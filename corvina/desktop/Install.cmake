# The installed program finds its libraries and resources relative to itself, so the whole folder can be moved:
#     bin/corvina    lib/corvina/*.so    share/corvina/
# corvina_library() installs the libraries.
corvina_run_path(corvina "$ORIGIN/../lib/corvina:$ORIGIN/../lib")
install(TARGETS corvina DESTINATION bin)
install(DIRECTORY ${CMAKE_BINARY_DIR}/share/corvina DESTINATION share)

# What the desktop shows of it.
set(icons share/icons/hicolor/scalable)
install(FILES resources/pictures/Corvina.svg DESTINATION ${icons}/apps RENAME corvina.svg)
install(FILES resources/pictures/ConcertDocument.svg DESTINATION ${icons}/mimetypes RENAME corvina-document.svg)
install(FILES desktop/corvina.xml DESTINATION share/mime/packages)

# The entry names the program by its path, which is known only while installing.
set(entry ${CMAKE_CURRENT_BINARY_DIR}/corvina.desktop)
install(CODE "
    get_filename_component(program \"\${CMAKE_INSTALL_PREFIX}/bin/corvina\" ABSOLUTE)
    configure_file(\"${CMAKE_CURRENT_LIST_DIR}/corvina.desktop.in\" \"${entry}\" @ONLY)")
install(FILES ${entry} DESTINATION share/applications)

# When a package is made, its manager updates the desktop's indexes.
install(CODE [[
    if("$ENV{DESTDIR}" STREQUAL "")
        execute_process(COMMAND update-mime-database "${CMAKE_INSTALL_PREFIX}/share/mime" ERROR_QUIET)
        execute_process(COMMAND update-desktop-database "${CMAKE_INSTALL_PREFIX}/share/applications" ERROR_QUIET)
    endif()]])
