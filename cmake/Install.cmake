# What `cmake --install` gives. An application in C++ uses the target rtcsdk::rtcsdk or the pkg-config module rtcsdk,
# one in Objective-C rtcsdk::kit or rtcsdk-kit. The installed tree can be moved. testing/installed/check tries it all.

file(STRINGS rtcsdk/src/common/version.h version REGEX "kSdkVersion =")
string(REGEX MATCH "[0-9]+\\.[0-9.]+" version "${version}")

# Libraries with different interface versions can lie in one folder, each with its own platform.
get_target_property(interface_version rtcsdk SOVERSION)
set(platform_libraries lib/rtcsdk-${interface_version})  # apart, since their names are those of other software
set(platform_headers include/rtcsdk/platform)

install(TARGETS rtcsdk LIBRARY DESTINATION lib NAMELINK_SKIP)
set_target_properties(rtcsdk PROPERTIES INSTALL_RPATH $ORIGIN/rtcsdk-${interface_version})
# What `-lrtcsdk` finds. A text and no link: a program from before the library's name had a version looks for this one,
# and would follow a link to an interface that it may not know.
file(CONFIGURE OUTPUT package/librtcsdk.so CONTENT
  "/* GNU ld script: only the linker reads this. Programs run with the library that it names. */
INPUT(librtcsdk.so.${interface_version})
")
install(FILES ${CMAKE_BINARY_DIR}/package/librtcsdk.so DESTINATION lib)
install(DIRECTORY rtcsdk/include/ DESTINATION include)
# The media engine's other headers are between it and the SDK.
foreach(header IN ITEMS i_audio_frame_observer i_cm_file_observer i_string i_video_frame_observer i_video_render
                        video_source)
  install(FILES mediacore/include/mediacore/${header}.h DESTINATION include/mediacore)
endforeach()

# Each shared library of platform/ is named as its folder.
get_property(frameworks DIRECTORY platform PROPERTY SUBDIRECTORIES)
list(TRANSFORM frameworks REPLACE ".*/" "")
list(REMOVE_ITEM frameworks host)
install(TARGETS ${frameworks} LIBRARY DESTINATION ${platform_libraries})
set_target_properties(${frameworks} PROPERTIES INSTALL_RPATH $ORIGIN)

# The kit's headers and its views need these.
foreach(framework IN ITEMS app_kit core_foundation core_graphics foundation opengl)
  install(DIRECTORY platform/${framework}/include/ DESTINATION ${platform_headers})
endforeach()

get_target_property(foundation_libraries foundation INTERFACE_LINK_LIBRARIES)
list(JOIN foundation_libraries " " foundation_libraries_text)
list(JOIN objc_options " " objc_options_text)

# Fills in the template cmake/package/`name`.in.
function(install_description name folder)
  configure_file(cmake/package/${name}.in package/${name} @ONLY)
  install(FILES ${CMAKE_BINARY_DIR}/package/${name} DESTINATION ${folder})
endfunction()

install_description(rtcsdk-config.cmake lib/cmake/rtcsdk)
install_description(rtcsdk.pc lib/pkgconfig)
install_description(rtcsdk-kit.pc lib/pkgconfig)

include(CMakePackageConfigHelpers)
# Which versions have the same interface isn't told by their numbers.
write_basic_package_version_file(package/rtcsdk-config-version.cmake VERSION ${version} COMPATIBILITY ExactVersion)
install(FILES ${CMAKE_BINARY_DIR}/package/rtcsdk-config-version.cmake DESTINATION lib/cmake/rtcsdk)
