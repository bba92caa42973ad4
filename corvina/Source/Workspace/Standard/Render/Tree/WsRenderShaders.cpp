/*
 * Looks up programs and uniform locations by name once, at construction, so that drawing can use
 * plain numbers. On low-end graphics many entries get other programs, and some borrow the program
 * of an entry filled earlier, which makes the order of the calls matter. A uniform that the chosen
 * program lacks gets location -1, which glUniform calls ignore, so renderers can set the same
 * fields either way.
 */
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderShaders.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLShaderUtility.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "platform/ui/GLContext.h"

WsRenderShaders::WsRenderShaders(GLContext& gl, WsGLContextKey key)
{
    const auto utility = WsGLShaderUtility::shaderUtilityForCGLContextObjWithKey(gl, key);
    const auto named = [&](const char* name) { return utility->vertAndFragProgramForName(name); };
    const auto pair = [&](const char* vertex, const char* fragment) {
        return utility->programForVertProgramNameAndFragProgramName(vertex, fragment);
    };
    // The uniforms are named in the order of the entry's fields.
    const auto fill = [&](auto& entry, unsigned program, auto... uniforms) {
        // An entry is one program followed by one int for each uniform, so two names need 12 bytes
        // with 4-byte ints. This catches a missing or extra name, but not two that are swapped.
        static_assert(sizeof entry == (1 + sizeof...(uniforms)) * sizeof(int));
        // Program 0 is not queried, because glGetUniformLocation() would raise a GL error for it.
        entry = {program, (program != 0 ? gl.glGetUniformLocation(program, uniforms) : -1)...};
    };
    const bool reduced = WsLowEndGraphics();

    fill(LNormTexSpec, reduced ? pair("LTexSpecGMA", "LTexSpecGMA") : named("LNormTexSpec"), "normalTex", "colorTex",
        "brightness");
    // Reads LNormTexSpec.program, so it must stay below the line that fills it.
    fill(LTexSpec, reduced ? LNormTexSpec.program : named("LTexSpec"), "colorTex", "brightness");
    fill(LTexSpecCutoff, named("LTexSpecCutoff"), "colorTex", "brightness", "cutoff", "position");
    fill(PureColor, named("PureColor"), "color");
    fill(PureColorCutoff, named("PureColorCutoff"), "color", "cutoff", "position");
    fill(Lambert, named(reduced ? "LambertGMA" : "Lambert"));
    fill(TexLight, pair("CopyTexColor", "TexLight"), "color", "colorTex");
    fill(LSpecialTex, reduced ? pair("LTexSpecGMA", "LSpecialTexGMA") : pair("LTexSpec", "LSpecialTex"), "colorTex",
        "brightness");
    fill(PureTexture, pair("Texture", "PureTexture"), "colorTex");
    fill(TextureRect, pair("Texture", "TextureRect"), "colorTex");
    fill(Photo, reduced ? TextureRect.program : pair("Texture", "Photo"), "colorTex");
    fill(CompositeColor, pair("Texture", "CompositeColor"), "colorTex", "modifyTex", "overlayTex", "color");
    // Colour precedes normal here, unlike in LNormTexSpec. Locations are found by name, so both
    // orders work with the one shared program.
    fill(LNormTSLim, reduced ? LNormTexSpec.program : pair("LNormScalerTexSpec", "LNormTSLim"), "colorTex", "normalTex",
        "brightness", "scalerMatrix", "texStart", "texLength", "texMatrix");
    fill(LNormScalerTexSpec, reduced ? pair("LTexGMA", "LNormTexSpecGMA") : pair("LNormScalerTexSpec", "LNormTexSpec"),
        "colorTex", "normalTex", "brightness", "scalerMatrix", "texMatrix");
    fill(LambMatchBright, pair("LambMatchBright", "Lambert"), "brightness");
    fill(LambertColor, pair("LambertColor", "Lambert"));
    fill(Texture, named("Texture"), "colorTex", "brightness");
    fill(Keyboard, reduced ? pair("LTexSpecGMA", "KeyboardGMA") : named("Keyboard"), "colorTex", "ambient");
    fill(LTexSpecLight, named(reduced ? "LTexSpecLightGMA" : "LTexSpecLight"), "colorTex", "lightTex", "brightness");
    fill(LPartialTexSpec, named("LPartialTexSpec"), "color", "colorTex", "brightness", "percentage");
    fill(Layers, named("Layers"));
    fill(Selection, pair("Texture", "Selection"), "selectColor", "colorTex");
    // Chosen by WsGMAX3100Graphics() alone, whatever `reduced` says.
    fill(ProgressFill, WsGMAX3100Graphics() ? pair("ProgressFill", "ProgressFillX3100") : named("ProgressFill"),
        "percent", "color");
}
