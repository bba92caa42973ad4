// The shader programs of one context. NAME.vp and NAME.fp in the resource folder "Shaders" are compiled and linked when
// they are first asked for. On the thread that has the context.
//
// A shader stage that is missing or does not compile is logged and left out. A program that does not link is logged
// once and is 0 from then on.
#pragma once

#include <QHash>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLAllocHelper.h"

class WsGLShaderUtility : public WsGLAllocHelper {
public:
    static std::shared_ptr<WsGLShaderUtility> shaderUtilityForCGLContextObjWithKey(GLContext& gl, WsGLContextKey key);
    WsGLShaderUtility(GLContext& gl, const QString& sourceFolder);

    unsigned vertAndFragProgramForName(const QString& name);
    unsigned programForVertProgramNameAndFragProgramName(const QString& vertexName, const QString& fragmentName);

    void freeInContextObj(GLContext& gl) override;

    // ---- Offered: Corvina does not call these ----

    unsigned vertexProgramForName(const QString& name);
    unsigned fragmentProgramForName(const QString& name);

private:
    using Handles = QHash<QString, unsigned>;
    struct Stage {
        unsigned type;
        const char* extension;
        const char* missingText;
        Handles shaders;
    };

    // A null name leaves out that shader stage.
    unsigned cachedProgram(Handles& cache, const QString& key, const QString& vertexName, const QString& fragmentName);
    unsigned linkAndReturnVertProgramNamedFragProgramNamed(const QString& vertexName, const QString& fragmentName);
    void loadProgramNamedInProgram(Stage& stage, const QString& name, unsigned program);
    unsigned compile(const Stage& stage, const QString& name);

    GLContext& m_gl;
    QString m_sourceFolder;
    Handles m_vertexProgramDict;
    Handles m_fragmentProgramDict;
    Handles m_vertAndFragProgramDict;
    Stage m_vertexPrograms;
    Stage m_fragmentPrograms;
};
