// The shader programs that renderers draw with, and the locations of their uniforms:
//
//     gl.glUseProgram(renderer.shaders.PureColor.program);
//     gl.glUniform4fv(renderer.shaders.PureColor.color, 1, color.raw());
//
// A uniform that a program does not use has the location -1, which OpenGL ignores. Weak graphics get reduced variants.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

struct WsRenderShaders {
    WsRenderShaders(GLContext& gl, WsGLContextKey key);

    // clang-format off
    struct { unsigned program; int colorTex, brightness; } LTexSpec;
    struct { unsigned program; int colorTex, brightness, cutoff, position; } LTexSpecCutoff;
    struct { unsigned program; int normalTex, colorTex, brightness; } LNormTexSpec;
    struct { unsigned program; int color; } PureColor;
    struct { unsigned program; int color, cutoff, position; } PureColorCutoff;
    struct { unsigned program; } Lambert;
    struct { unsigned program; int color, colorTex; } TexLight;
    struct { unsigned program; int colorTex, brightness; } LSpecialTex;
    struct { unsigned program; int colorTex; } PureTexture;
    struct { unsigned program; int colorTex; } TextureRect;
    struct { unsigned program; int colorTex; } Photo;  // a rectangle texture that may be shown much smaller than it is
    struct { unsigned program; int colorTex, modifyTex, overlayTex, color; } CompositeColor;
    struct { unsigned program; int colorTex, normalTex, brightness, scalerMatrix, texStart, texLength, texMatrix; } LNormTSLim;
    struct { unsigned program; int colorTex, normalTex, brightness, scalerMatrix, texMatrix; } LNormScalerTexSpec;
    struct { unsigned program; int brightness; } LambMatchBright;
    struct { unsigned program; } LambertColor;
    struct { unsigned program; int colorTex, brightness; } Texture;
    struct { unsigned program; int colorTex, ambient; } Keyboard;
    struct { unsigned program; int colorTex, lightTex, brightness; } LTexSpecLight;
    struct { unsigned program; int color, colorTex, brightness, percentage; } LPartialTexSpec;
    struct { unsigned program; } Layers;
    struct { unsigned program; int selectColor, colorTex; } Selection;
    struct { unsigned program; int percent, color; } ProgressFill;
    // clang-format on
};
