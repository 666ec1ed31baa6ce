# The rooms of the house, in the order in which they may use one another: a room uses only rooms
# that stand before it.
set(KORVEL_ROOMS flow sql engines ui store ssh sessions connections editor schema grid designer
    import_export storage account sync support shell)

# Making a precompiled header takes as long as five sources save by it: one serves all rooms.
function(korvel_make_precompiled_header)
    add_library(KorvelPrecompiled STATIC "${CMAKE_SOURCE_DIR}/cmake/precompiled.cpp")
    target_link_libraries(KorvelPrecompiled PRIVATE Qt6::Core)
    set(headers <QByteArray> <QHash> <QJsonObject> <QList> <QObject> <QString> <QTimer> <QVariant>
        <chrono> <functional> <memory> <optional> <string_view> <vector>)
    target_precompile_headers(KorvelPrecompiled PRIVATE ${headers})
    # No two runs of gcc make the same file. ccache takes this for its sum, so that one checkout is
    # served what another compiled.
    file(WRITE "${CMAKE_BINARY_DIR}/CMakeFiles/KorvelPrecompiled.dir/cmake_pch.hxx.gch.sum"
        "${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}, Qt ${Qt6_VERSION}, ${headers}")
endfunction()

# korvel_room(<name> SOURCES ... [QML_FILES ...] [RESOURCES ...] [USES <rooms>] [LIBRARIES ...])
#
# Makes the static library Korvel<Name> of app/<name>. With QML files, or sources that register QML
# types (QML_TYPES), it is the QML module Korvel.<Name> too.
function(korvel_room name)
    cmake_parse_arguments(ROOM "QML_TYPES" "" "SOURCES;QML_FILES;RESOURCES;USES;LIBRARIES" ${ARGN})
    korvel_target_name(target ${name})
    list(FIND KORVEL_ROOMS ${name} own_place)
    if(own_place EQUAL -1)
        message(FATAL_ERROR "No room is called ${name}; KORVEL_ROOMS lists them")
    endif()

    set(used_targets KorvelPlatform)
    set(used_modules)
    foreach(used IN LISTS ROOM_USES)
        list(FIND KORVEL_ROOMS ${used} used_place)
        if(used_place EQUAL -1 OR NOT used_place LESS own_place)
            message(FATAL_ERROR "The room ${name} may not use ${used}: "
                "arrows between rooms point one way")
        endif()
        korvel_target_name(used_target ${used})
        list(APPEND used_targets ${used_target})
        get_property(qml_rooms GLOBAL PROPERTY KORVEL_QML_ROOMS)
        if(used IN_LIST qml_rooms)
            korvel_module_name(used_module ${used})
            list(APPEND used_modules Korvel.${used_module})
        endif()
    endforeach()
    korvel_check_includes(${name} "${ROOM_SOURCES}" "${ROOM_USES}")

    if(ROOM_QML_FILES OR ROOM_QML_TYPES)
        qt_add_library(${target} STATIC)
        korvel_module_name(module ${name})
        foreach(file IN LISTS ROOM_QML_FILES)
            get_filename_component(alias ${file} NAME)
            file(STRINGS ${file} singleton REGEX "^pragma Singleton")
            set_source_files_properties(${file} PROPERTIES QT_RESOURCE_ALIAS ${alias})
            if(singleton)
                set_source_files_properties(${file} PROPERTIES QT_QML_SINGLETON_TYPE TRUE)
            endif()
        endforeach()
        # The Translator reads the tables of all rooms.
        file(GLOB tables RELATIVE "${CMAKE_CURRENT_SOURCE_DIR}" CONFIGURE_DEPENDS
            "${CMAKE_CURRENT_SOURCE_DIR}/translations/*.json")
        list(APPEND ROOM_RESOURCES ${tables})
        # Compiled QML starts faster, but each file costs as much as the largest of our sources.
        set(compile_qml NO_CACHEGEN)
        if(CMAKE_BUILD_TYPE STREQUAL "Release")
            set(compile_qml)
        endif()
        qt_add_qml_module(${target} URI Korvel.${module} VERSION 1.0 RESOURCE_PREFIX /qt/qml
            DEPENDENCIES QtQuick ${used_modules}
            ${compile_qml}
            OUTPUT_DIRECTORY "${CMAKE_BINARY_DIR}/qml/Korvel/${module}"
            SOURCES ${ROOM_SOURCES} QML_FILES ${ROOM_QML_FILES} RESOURCES ${ROOM_RESOURCES})
        target_link_libraries(${target} PUBLIC Qt6::Qml Qt6::Quick)
        set_property(GLOBAL APPEND PROPERTY KORVEL_QML_ROOMS ${name})
    else()
        add_library(${target} STATIC ${ROOM_SOURCES})
    endif()
    set_property(GLOBAL APPEND PROPERTY KORVEL_BUILT_ROOMS ${name})

    # Other rooms write "room/header.h"; the type registration that Qt generates names bare headers.
    set(folders)
    foreach(source IN LISTS ROOM_SOURCES)
        get_filename_component(folder "${source}" DIRECTORY)
        list(APPEND folders "${CMAKE_CURRENT_SOURCE_DIR}/${folder}")
    endforeach()
    list(REMOVE_DUPLICATES folders)
    target_include_directories(${target} PUBLIC "${CMAKE_SOURCE_DIR}/app" PRIVATE ${folders})
    target_link_libraries(${target} PUBLIC Qt6::Core ${used_targets} ${ROOM_LIBRARIES})
    target_precompile_headers(${target} REUSE_FROM KorvelPrecompiled)
endfunction()

# korvel_plugin(<name> ROOM <room> SOURCES ... LIBRARIES ...)
#
# Makes the part of a room that needs a client library, for fromPlugin() in platform/plugin.h. It has
# its own copy of what it uses of the room, so keep no state there that both should see.
function(korvel_plugin name)
    cmake_parse_arguments(PLUGIN "" "ROOM" "SOURCES;LIBRARIES" ${ARGN})
    get_property(uses GLOBAL PROPERTY KORVEL_USES_${PLUGIN_ROOM})
    korvel_check_includes(${PLUGIN_ROOM} "${PLUGIN_SOURCES}" "${uses}")
    set(target korvel-${name})
    add_library(${target} MODULE ${PLUGIN_SOURCES})
    set_target_properties(${target} PROPERTIES PREFIX "" SUFFIX ".so" DEFINE_SYMBOL "" AUTOMOC OFF
        LIBRARY_OUTPUT_DIRECTORY "${KORVEL_PLUGIN_FOLDER}")
    # By file, since a room with views would bring its QML and pictures, which the program has.
    korvel_rooms_below(rooms ${PLUGIN_ROOM})
    set(archives)
    foreach(room IN LISTS rooms)
        korvel_target_name(room_target ${room})
        list(APPEND archives $<TARGET_FILE:${room_target}>)
        add_dependencies(${target} ${room_target})
    endforeach()
    if(UNIX AND NOT APPLE)
        set(archives -Wl,--start-group ${archives} -Wl,--end-group)
        # The linker of macOS refuses a plugin that leaves a symbol to others; so does this one.
        target_link_options(${target} PRIVATE -Wl,--exclude-libs,ALL -Wl,--as-needed -Wl,-z,defs)
    endif()
    target_include_directories(${target} PRIVATE "${CMAKE_SOURCE_DIR}/app")
    target_link_libraries(${target} PRIVATE ${archives} KorvelPlatform QCoro6::Core Qt6::Network
        ${PLUGIN_LIBRARIES})
    target_precompile_headers(${target} REUSE_FROM KorvelPrecompiled)
    set_property(GLOBAL APPEND PROPERTY KORVEL_PLUGINS_${PLUGIN_ROOM} ${target})
endfunction()

# korvel_test(<name> SOURCES ... ROOMS ... [LIBRARIES ...] [VIRTUAL_DISPLAY] [KEYRING]
#     [ROOT | AS_ROOT])
#
# One test program, run by CTest with a home folder of its own. VIRTUAL_DISPLAY runs it under Xvfb
# with a window manager instead of the offscreen platform, KEYRING with a real, unlocked keyring. ROOT
# is for those that use the SSH or FTP servers, and skips them where nobody can be root; AS_ROOT for
# those that change these servers' files from beside as well.
function(korvel_test name)
    cmake_parse_arguments(TEST "VIRTUAL_DISPLAY;KEYRING;ROOT;AS_ROOT" "TIMEOUT" "SOURCES;ROOMS;LIBRARIES" ${ARGN})
    add_executable(${name} ${TEST_SOURCES})
    korvel_link_rooms(${name} ${TEST_ROOMS})
    target_link_libraries(${name} PRIVATE Qt6::Test ${TEST_LIBRARIES})
    target_include_directories(${name} PRIVATE "${CMAKE_CURRENT_SOURCE_DIR}" "${CMAKE_SOURCE_DIR}")
    target_precompile_headers(${name} REUSE_FROM KorvelPrecompiled)
    if(NOT TEST_TIMEOUT)
        set(TEST_TIMEOUT 300)
    endif()
    set(mode offscreen)
    if(TEST_VIRTUAL_DISPLAY)
        set(mode display)
    endif()
    set(keyring)
    if(TEST_KEYRING)
        set(keyring "${CMAKE_SOURCE_DIR}/testing/with-keyring")
    endif()
    set(root)
    if(TEST_ROOT)
        set(root "${CMAKE_SOURCE_DIR}/testing/with-root")
    elseif(TEST_AS_ROOT)
        set(root "${CMAKE_SOURCE_DIR}/testing/with-root" --itself)
    endif()
    add_test(NAME ${name}
        COMMAND ${root} "${CMAKE_SOURCE_DIR}/testing/run-test" ${mode} ${keyring} $<TARGET_FILE:${name}>)
    # Qt's own limit is one for all rows of a function: a walk has one for each engine.
    set_tests_properties(${name} PROPERTIES TIMEOUT ${TEST_TIMEOUT} SKIP_RETURN_CODE 77
        ENVIRONMENT QTEST_FUNCTION_TIMEOUT=${TEST_TIMEOUT}000)
    if(TEST_VIRTUAL_DISPLAY)
        # The walks take longest, so they start first. Each has a program, a display and servers of its
        # own to feed.
        set_tests_properties(${name} PROPERTIES COST 100 PROCESSORS 2)
    endif()
endfunction()

# Links a program with rooms and, for those with a QML module, imports the module's plugin.
function(korvel_link_rooms target)
    set(imports "#include <QtPlugin>\n")
    foreach(room IN LISTS ARGN)
        korvel_target_name(room_target ${room})
        target_link_libraries(${target} PRIVATE ${room_target})
    endforeach()
    korvel_rooms_below(all_rooms ${ARGN})
    get_property(qml_rooms GLOBAL PROPERTY KORVEL_QML_ROOMS)
    foreach(room IN LISTS all_rooms)
        get_property(plugins GLOBAL PROPERTY KORVEL_PLUGINS_${room})
        if(plugins)
            add_dependencies(${target} ${plugins})
        endif()
        if(room IN_LIST qml_rooms)
            korvel_target_name(room_target ${room})
            korvel_module_name(module ${room})
            target_link_libraries(${target} PRIVATE ${room_target}plugin)
            string(APPEND imports "Q_IMPORT_QML_PLUGIN(Korvel_${module}Plugin)\n")
        endif()
    endforeach()
    if(imports MATCHES "Q_IMPORT")
        string(PREPEND imports "#include <QtQml/qqmlextensionplugin.h>\n")
        set(file "${CMAKE_CURRENT_BINARY_DIR}/${target}_qml_plugins.cpp")
        file(CONFIGURE OUTPUT "${file}" CONTENT "${imports}")
        target_sources(${target} PRIVATE "${file}")
    endif()
endfunction()

# The given rooms and all that they use, directly or not.
function(korvel_rooms_below out)
    set(found)
    set(open ${ARGN})
    while(open)
        list(POP_FRONT open room)
        if(NOT room IN_LIST found)
            list(APPEND found ${room})
            get_property(used GLOBAL PROPERTY KORVEL_USES_${room})
            list(APPEND open ${used})
        endif()
    endwhile()
    set(${out} ${found} PARENT_SCOPE)
endfunction()

# Linking alone would let a room read the headers of a room that it does not use.
function(korvel_check_includes name sources uses)
    set_property(GLOBAL PROPERTY KORVEL_USES_${name} ${uses})
    foreach(source IN LISTS sources)
        file(STRINGS "${source}" lines REGEX "^#include \"[a-z_]+/")
        foreach(line IN LISTS lines)
            string(REGEX REPLACE "^#include \"([a-z_]+)/.*" "\\1" other "${line}")
            if(other IN_LIST KORVEL_ROOMS AND NOT other STREQUAL name AND NOT other IN_LIST uses)
                message(FATAL_ERROR "${name}/${source} includes a header of ${other}, "
                    "which is not in its USES")
            endif()
        endforeach()
        korvel_check_awaits("${source}")
        korvel_check_singletons("${source}")
    endforeach()
endfunction()

# gcc 12 destroys a lambda or a braced list inside an awaited expression twice, and a function that
# awaits its condition may crash: all of these belong into a variable of their own, in the line before.
function(korvel_check_awaits source)
    file(READ "${source}" text)
    string(REGEX REPLACE "//[^\n]*" "" text "${text}")
    string(REGEX MATCH
        "co_await[^;{]*([A-Za-z0-9_>(]|,[ \n]+){|co_await[^;{]*\\[[^]]*\\][ \n]*[({]" found "${text}")
    if(found)
        message(FATAL_ERROR "${source} makes a lambda or a braced list inside a co_await, "
            "which gcc 12 destroys twice: ${found}")
    endif()
    if(text MATCHES "(if|while) \\(([^;{()]|\\([^()]*\\))*co_await")
        message(FATAL_ERROR "${source} awaits inside a condition, where gcc 12 makes functions that "
            "crash: ${CMAKE_MATCH_0}")
    endif()
    if(text MATCHES "#include <QCoroSignal>")
        message(FATAL_ERROR "${source} awaits a signal by itself: nextSignal() goes on only once")
    endif()
endfunction()

# Where Qt can make a QML singleton without arguments it does so, and never calls its create(): the
# object would be there, without what create() gives it.
function(korvel_check_singletons source)
    file(READ "${source}" text)
    if(NOT text MATCHES "QML_SINGLETON")
        return()
    endif()
    string(REGEX MATCHALL "static [A-Za-z]+ \\*create\\(" creators "${text}")
    foreach(creator IN LISTS creators)
        string(REGEX REPLACE "static ([A-Za-z]+) .*" "\\1" type "${creator}")
        set(constructor "\n    (explicit )?${type}\\(")
        if(NOT text MATCHES "${constructor}" OR text MATCHES "${constructor}([^,;{]*=|\\))")
            message(FATAL_ERROR "${source}: ${type} can be made without arguments, "
                "so Qt would never call its create()")
        endif()
    endforeach()
endfunction()

# ImportExport for import_export.
function(korvel_module_name out name)
    set(module)
    string(REPLACE "_" ";" words ${name})
    foreach(word IN LISTS words)
        string(SUBSTRING ${word} 0 1 first)
        string(SUBSTRING ${word} 1 -1 rest)
        string(TOUPPER ${first} first)
        string(APPEND module "${first}${rest}")
    endforeach()
    set(${out} ${module} PARENT_SCOPE)
endfunction()

function(korvel_target_name out name)
    korvel_module_name(module ${name})
    set(${out} "Korvel${module}" PARENT_SCOPE)
endfunction()
