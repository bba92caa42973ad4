# Has generate.py write the stage's meshes, shaders, pictures and plates before the program's library is built.
find_program(PYTHON3 python3 REQUIRED)
file(GLOB stage_sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/*.py ${CMAKE_CURRENT_LIST_DIR}/shaders/*)
set(stage_stamp ${CMAKE_CURRENT_BINARY_DIR}/stage.stamp)
add_custom_command(OUTPUT ${stage_stamp} DEPENDS ${stage_sources} VERBATIM
    COMMAND ${PYTHON3} -B ${CMAKE_CURRENT_LIST_DIR}/generate.py ${CMAKE_BINARY_DIR}/share/corvina ${RSVG_CONVERT}
    COMMAND ${CMAKE_COMMAND} -E touch ${stage_stamp})
add_custom_target(corvina_stage DEPENDS ${stage_stamp})
add_dependencies(corvina_source corvina_stage)
