# Every outside library, found once. Modules link the imported target.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(ZLIB REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

foreach(library IN ITEMS libevent_core libevent_extra libevent_pthreads libcjson thrift opus fdk-aac speex
                         speexdsp libavcodec libavformat libavutil fftw3f libisal libpng codec2 egl gl)
  pkg_check_modules(${library} REQUIRED IMPORTED_TARGET ${library})
endforeach()

# libgsm and libyuv ship no description of themselves.
find_library(LIBGSM gsm REQUIRED)
find_library(LIBYUV yuv REQUIRED)
add_library(libyuv INTERFACE IMPORTED)
target_link_libraries(libyuv INTERFACE ${LIBYUV})
