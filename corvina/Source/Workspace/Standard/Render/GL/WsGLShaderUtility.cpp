/*
 * Compiles shader files, links them into programs and keeps both by name for one context. The four
 * lookups differ only in their dictionary, key and stages; all go through cachedProgram, which
 * links on the first request. Shaders are kept per stage, apart from the programs, so one that
 * several programs use is compiled once. freeInContextObj empties all of it, and a later request
 * would build anew.
 */
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLShaderUtility.h"

#include <QFile>
#include <QStringList>
#include <utility>

#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "platform/base/Log.h"
#include "platform/ui/GLContext.h"

namespace {

// Longer logs are cut to 1023 characters and the terminating zero.
constexpr GLsizei infoLogSize = 1024;

}  // namespace

std::shared_ptr<WsGLShaderUtility> WsGLShaderUtility::shaderUtilityForCGLContextObjWithKey(
    GLContext& gl, WsGLContextKey key)
{
    return glObjectWithContextKey<WsGLShaderUtility>(
        key, {}, [&] { return std::make_shared<WsGLShaderUtility>(gl, WsStageResourcePath("Shaders")); });
}

WsGLShaderUtility::WsGLShaderUtility(GLContext& gl, const QString& sourceFolder)
    : m_gl(gl),
      m_sourceFolder(sourceFolder),
      m_vertexPrograms {GL_VERTEX_SHADER, ".vp", "Couldn't find vertex program named", {}},
      m_fragmentPrograms {GL_FRAGMENT_SHADER, ".fp", "Couldn't find fragment program named", {}}
{
}

unsigned WsGLShaderUtility::vertAndFragProgramForName(const QString& name)
{
    return cachedProgram(m_vertAndFragProgramDict, name, name, name);
}

unsigned WsGLShaderUtility::programForVertProgramNameAndFragProgramName(
    const QString& vertexName, const QString& fragmentName)
{
    // Pairs share the dictionary with single names. The slash keeps them apart as long as no name
    // contains one: "A" and "A/A" are separate entries, linked separately from the same files.
    return cachedProgram(m_vertAndFragProgramDict, vertexName + '/' + fragmentName, vertexName, fragmentName);
}

unsigned WsGLShaderUtility::vertexProgramForName(const QString& name)
{
    // The null name leaves the other stage to OpenGL's fixed functions. A dictionary of its own is
    // needed because the same name means a different program in each of the three.
    return cachedProgram(m_vertexProgramDict, name, name, {});
}

unsigned WsGLShaderUtility::fragmentProgramForName(const QString& name)
{
    return cachedProgram(m_fragmentProgramDict, name, {}, name);
}

unsigned WsGLShaderUtility::cachedProgram(
    Handles& cache, const QString& key, const QString& vertexName, const QString& fragmentName)
{
    // Tests for the key and not for the value, since 0 is a stored result too and must not lead to
    // another attempt.
    if (!cache.contains(key))
        cache.insert(key, linkAndReturnVertProgramNamedFragProgramNamed(vertexName, fragmentName));
    return cache.value(key);
}

unsigned WsGLShaderUtility::linkAndReturnVertProgramNamedFragProgramNamed(
    const QString& vertexName, const QString& fragmentName)
{
    const GLuint program = m_gl.glCreateProgram();
    QStringList names;
    for (const auto& [stage, name] : {std::pair(&m_vertexPrograms, vertexName), {&m_fragmentPrograms, fragmentName}}) {
        if (name.isNull())
            continue;
        loadProgramNamedInProgram(*stage, name, program);
        // Added even if the shader could not be loaded, so that a link error names all stages that
        // were requested.
        names << name;
    }
    m_gl.glLinkProgram(program);
    GLint isLinked = GL_FALSE;
    m_gl.glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    if (isLinked)
        return program;

    char infoLog[infoLogSize] = {};
    m_gl.glGetProgramInfoLog(program, infoLogSize, nullptr, infoLog);
    logMessage("Link error (%s): %s", qPrintable(names.join(", ")), infoLog);
    // Deleting the program only detaches its shaders. They stay valid in the stage's cache for
    // other programs.
    m_gl.glDeleteProgram(program);
    return 0;
}

void WsGLShaderUtility::loadProgramNamedInProgram(Stage& stage, const QString& name, unsigned program)
{
    // Only successful shaders are stored. One that failed is read and compiled again, and logged
    // again, for the next program that names it.
    const GLuint shader = stage.shaders.contains(name) ? stage.shaders.value(name) : compile(stage, name);
    if (shader == 0)
        return;
    stage.shaders.insert(name, shader);
    m_gl.glAttachShader(program, shader);
}

unsigned WsGLShaderUtility::compile(const Stage& stage, const QString& name)
{
    QFile file(m_sourceFolder + '/' + name + stage.extension);
    if (!file.open(QIODevice::ReadOnly)) {
        logMessage("%s %s.", stage.missingText, qPrintable(name));
        return 0;
    }
    const QByteArray source = file.readAll();
    const char* text = source.constData();
    const auto length = GLint(source.size());
    const GLuint shader = m_gl.glCreateShader(stage.type);
    // OpenGL copies the text during this call, so the byte array may go afterwards. With the
    // length given, no terminating zero is needed.
    m_gl.glShaderSource(shader, 1, &text, &length);
    m_gl.glCompileShader(shader);
    GLint isCompiled = GL_FALSE;
    m_gl.glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (isCompiled)
        return shader;

    char infoLog[infoLogSize] = {};
    m_gl.glGetShaderInfoLog(shader, infoLogSize, nullptr, infoLog);
    logMessage("Compile error: %s", infoLog);
    m_gl.glDeleteShader(shader);
    return 0;
}

void WsGLShaderUtility::freeInContextObj(GLContext& gl)
{
    // A program in use would only be marked for deletion and live on until another replaced it.
    gl.glUseProgram(0);
    for (auto* cache : {&m_vertexProgramDict, &m_fragmentProgramDict, &m_vertAndFragProgramDict})
        for (const GLuint program : std::exchange(*cache, {}))
            gl.glDeleteProgram(program);
    for (auto* stage : {&m_vertexPrograms, &m_fragmentPrograms})
        for (const GLuint shader : std::exchange(stage->shaders, {}))
            gl.glDeleteShader(shader);
}
