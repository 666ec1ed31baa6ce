# Warnings, sanitizers and ccache, the same for every target.

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers)
if(DEFINED ENV{CI})
    add_compile_options(-Werror)
endif()

# Qt's keywords would turn ordinary names such as "emit" and "slots" into macros.
add_compile_definitions(QT_NO_KEYWORDS QT_NO_CAST_FROM_BYTEARRAY QT_NO_FOREACH)

# Programs and libraries share one precompiled header, which newer compilers take for one of the two alone.
if(CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 13)
    set(CMAKE_CXX_COMPILE_OPTIONS_PIE -fPIC)
endif()

option(KORVEL_SANITIZE "Check addresses and undefined behaviour" OFF)
if(KORVEL_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-omit-frame-pointer)
    # The sanitizer calls dlopen in the program's place, where only the older kind of path counts.
    add_link_options(-fsanitize=address,undefined -Wl,--disable-new-dtags)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    # Precompiled headers only hit the cache with these; the base folder lets two checkouts share it.
    set(CMAKE_CXX_COMPILER_LAUNCHER "${CMAKE_COMMAND}" -E env
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime
        "CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}" CCACHE_NOHASHDIR=1
        CCACHE_PCH_EXTSUM=1 "${CCACHE}")
endif()

# Links in a third of the time.
find_program(LLD ld.lld)
if(LLD AND NOT APPLE)
    add_link_options(-fuse-ld=lld)
endif()
