// OpenGL itself is Mesa's, which draws in memory.
#pragma once

#define GL_GLEXT_PROTOTYPES
#include <GL/gl.h>

#define GL_TEXTURE_RECTANGLE_EXT GL_TEXTURE_RECTANGLE_ARB
