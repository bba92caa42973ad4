# What programs read at run time stands in the resources/ folders of the libraries. The build gathers it in one
# folder, which programs find with resourceFolder() from platform/base/Folders.h.

# corvina_resources(LIBRARY)
# corvina_library() calls it for a folder that has resources/. Of a picture resources/images/NAME.svg it makes
# images/NAME.png, NAME@2x.png and NAME@3x.png, of one, two and three times its size; other files are copied.
function(corvina_resources library)
    set(folder ${CMAKE_BINARY_DIR}/share/corvina)
    set(results "")
    file(GLOB_RECURSE files RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}/resources CONFIGURE_DEPENDS resources/*)
    foreach(file ${files})
        set(source ${CMAKE_CURRENT_SOURCE_DIR}/resources/${file})
        if(file MATCHES "^images/(.+)\\.svg$")
            set(picture ${folder}/images/${CMAKE_MATCH_1})
            get_filename_component(parent ${picture} DIRECTORY)
            set(result ${picture}.png ${picture}@2x.png ${picture}@3x.png)
            add_custom_command(OUTPUT ${result} DEPENDS ${source} VERBATIM
                COMMAND ${CMAKE_COMMAND} -E make_directory ${parent}
                COMMAND ${RSVG_CONVERT} --zoom 1 --output ${picture}.png ${source}
                COMMAND ${RSVG_CONVERT} --zoom 2 --output ${picture}@2x.png ${source}
                COMMAND ${RSVG_CONVERT} --zoom 3 --output ${picture}@3x.png ${source})
        else()
            set(result ${folder}/${file})
            add_custom_command(OUTPUT ${result} DEPENDS ${source} VERBATIM
                COMMAND ${CMAKE_COMMAND} -E copy ${source} ${result})
        endif()
        list(APPEND results ${result})
    endforeach()
    add_custom_target(${library}_resources DEPENDS ${results})
    add_dependencies(${library} ${library}_resources)
endfunction()

find_program(RSVG_CONVERT rsvg-convert REQUIRED)
