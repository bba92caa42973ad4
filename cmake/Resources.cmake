# Files that programs read at run time are in the resources/ folders of the libraries. The build collects them in one
# folder, which programs find with resourceFolder() from platform/base/Folders.h.

# corvina_resources(LIBRARY)
# corvina_library() calls it for a folder that has resources/. Pictures are drawn as SVG and become PNGs:
#     pictures/NAME.svg            the picture NAME, in one, two and three times its size
#     pictures/FAMILY/PART.svg     one picture for each style sheet beside it: PART.svg and On.css make PARTOn
#     Images/NUMBER.svg            the icon of that number for channels and patches, in three times its size
#     stringdeck/NAME.svg          a graphic of the plug-ins' windows, likewise
# Other files are copied.
function(corvina_resources library)
    set(folder ${CMAKE_BINARY_DIR}/share/corvina)
    set(results "")
    file(GLOB_RECURSE files RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}/resources CONFIGURE_DEPENDS resources/*)
    foreach(file ${files})
        set(source ${CMAKE_CURRENT_SOURCE_DIR}/resources/${file})
        if(file MATCHES "^pictures/([^/]+)\\.svg$")
            corvina_picture(${source} ${folder}/pictures/${CMAKE_MATCH_1})
        elseif(file MATCHES "^(pictures/[^/]+)/([^/]+)\\.svg$")
            set(part ${CMAKE_MATCH_2})
            file(GLOB styles CONFIGURE_DEPENDS resources/${CMAKE_MATCH_1}/*.css)
            foreach(style ${styles})
                get_filename_component(variant ${style} NAME_WE)
                corvina_picture(${source} ${folder}/pictures/${part}${variant} ${style})
            endforeach()
        elseif(file MATCHES "^(Images|stringdeck)/([^/]+)\\.svg$")
            set(result ${folder}/${CMAKE_MATCH_1}/${CMAKE_MATCH_2}.png)
            add_custom_command(OUTPUT ${result} DEPENDS ${source} VERBATIM
                COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}/${CMAKE_MATCH_1}
                COMMAND ${RSVG_CONVERT} --zoom 3 --output ${result} ${source})
            list(APPEND results ${result})
        elseif(NOT file MATCHES "\\.css$")
            set(result ${folder}/${file})
            add_custom_command(OUTPUT ${result} DEPENDS ${source} VERBATIM
                COMMAND ${CMAKE_COMMAND} -E copy ${source} ${result})
            list(APPEND results ${result})
        endif()
    endforeach()
    add_custom_target(${library}_resources DEPENDS ${results})
    add_dependencies(${library} ${library}_resources)
endfunction()

# Makes PICTURE.png, PICTURE@2x.png and PICTURE@3x.png, and adds them to the caller's results.
function(corvina_picture source picture)
    set(style ${ARGN})
    get_filename_component(folder ${picture} DIRECTORY)
    set(convert ${RSVG_CONVERT} ${source})
    if(style)
        list(APPEND convert --stylesheet ${style})
    endif()
    set(result ${picture}.png ${picture}@2x.png ${picture}@3x.png)
    add_custom_command(OUTPUT ${result} DEPENDS ${source} ${style} VERBATIM
        COMMAND ${CMAKE_COMMAND} -E make_directory ${folder}
        COMMAND ${convert} --zoom 1 --output ${picture}.png
        COMMAND ${convert} --zoom 2 --output ${picture}@2x.png
        COMMAND ${convert} --zoom 3 --output ${picture}@3x.png)
    set(results ${results} ${result} PARENT_SCOPE)
endfunction()

find_program(RSVG_CONVERT rsvg-convert REQUIRED)
