// Draws objects of a mesh file into a picture, from the front and as large as fits: with the mesh's colour texture of
// the given size if it names one, else with its paint.
//
//     drawMesh "share/corvina/Themes/Default.pte/VU Meter.plist" 1024x512 meter.png Meter Needle
#include <QGuiApplication>
#include <QSurfaceFormat>
#include <cstdio>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLCapture.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLUtilities.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsGLRenderer.h"
#include "platform/ui/GLContext.h"

namespace {

WsMatrix projectionAround(const WsGLMesh& mesh)
{
    const auto box = mesh.windowBounds([](const glPoint3f& point) { return QPointF(point.x, point.y); });
    const auto half = float(std::max(box.width(), box.height()) * 0.55);
    const auto x = float(box.center().x());
    const auto y = float(box.center().y());
    return WsMatrix::ortho(x - half, x + half, y - half, y + half, -20 * half, 20 * half);
}

QImage draw(
    GLContext& gl, WsGLContextKey key, const QString& path, const QSizeF& textureSize, const QStringList& objects)
{
    const auto mesh = WsGLMeshLoad::meshForPathWithKey(path, key);
    for (const auto& object : objects)
        mesh->createObjectUseForHitTesting(object.toStdString(), true);
    const auto isTextured = !mesh->mesh()->meshTexturesForKey("Color").isEmpty();
    mesh->createTextureSetForSizeInContext(textureSize, gl);

    WsGLSetRestingState(gl);
    const WsRenderShaders shaders(gl, key);
    WsGLCapture capture(gl, {512, 512}, 4);
    gl.glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    gl.glEnable(GL_DEPTH_TEST);
    WsGLRenderer::loadProjection(gl, projectionAround(*mesh->mesh()));
    gl.glUseProgram(isTextured ? shaders.PureTexture.program : shaders.LTexSpec.program);
    mesh->bindMeshInContext(gl);
    mesh->bindTexturesInCGLContextObj(gl);
    for (const auto& object : objects)
        mesh->fastDrawObjectInCGLContextObj(object.toStdString(), gl);
    mesh->unbindMeshInContext(gl);
    return capture.image();
}

}  // namespace

int main(int argc, char** argv)
{
    const QGuiApplication application(argc, argv);
    const auto arguments = QGuiApplication::arguments();
    const auto gl = GLContext::create(QSurfaceFormat());
    if (arguments.size() < 5 || !gl) {
        std::fputs(gl ? "usage: drawMesh MESH.plist WIDTHxHEIGHT PICTURE.png OBJECT...\n" : "There is no OpenGL 2.1.\n",
            stderr);
        return 1;
    }
    const auto key = WsGLNewContextKey();
    const QSizeF textureSize(arguments[2].section('x', 0, 0).toInt(), arguments[2].section('x', 1).toInt());
    const auto picture = draw(*gl, key, arguments[1], textureSize, arguments.mid(4));
    for (const auto& object : WsGLAllocHelper::allObjectsForKey(key))
        object->freeInContextObj(*gl);
    WsGLAllocHelper::removeContextWithKey(key);
    return picture.save(arguments[3]) ? 0 : 1;
}
