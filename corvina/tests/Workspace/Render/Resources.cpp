/*
 * Checks how files and bytes become meshes, textures, mipmap chains and shader programs, and how
 * these are shared and freed. A test typically writes small files into a temporary folder, loads
 * them for the context of an offscreen stage, and then compares pixels, object identities or the
 * exact text of the log. Taking the log empties it, so an expected text covers what was logged
 * since the last look. OpenGL names pass through the deallocation helper, which collects them
 * until freeInContextObj() is called.
 */
#include <gmock/gmock.h>

#include <QBuffer>
#include <QDir>
#include <thread>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMesh.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLShaderUtility.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsStageResources.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/tests/Workspace/Render/OffscreenStage.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

template <typename Number>
QByteArray bytesOf(const std::vector<Number>& numbers)
{
    // Copies the numbers as they lie in memory, so the vector may be a temporary.
    return {reinterpret_cast<const char*>(numbers.data()), qsizetype(numbers.size() * sizeof(Number))};
}

// Start and count refer to entries of "Triangles", not to vertices: group(6, 6) covers the second
// six indices. They are signed, so that tests can also pass impossible values.
QVariantMap group(qlonglong start, qlonglong count, bool containsUV = false)
{
    return {{"VertexStart", start}, {"VertexCount", count}, {"ContainsUV", containsUV}};
}

// The squares "Left" and "Right", which together span x and y from -1 to 1. Each shows the whole texture.
QVariantMap twoSquares()
{
    // A vertex takes 12 floats, 48 bytes: its place, the direction (0, 0, 1), u and v, and four
    // zeros. With left = 0 and (u, v) = (1, 1) the place is (1, 1, 0).
    std::vector<float> vertices;
    for (const float left : {-1.0F, 0.0F})
        for (const auto& [u, v] : {std::pair(0.0F, 0.0F), {1, 0}, {1, 1}, {0, 1}})
            vertices.insert(vertices.end(), {left + u, 2 * v - 1, 0, 0, 0, 1, u, v, 0, 0, 0, 0});
    // Two triangles for a square, with the second square's indices four higher. The corners run
    // counterclockwise, so culling of back faces leaves them in.
    return {{"Vertices", bytesOf(vertices)}, {"Triangles", bytesOf<uint16_t>({0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7})},
        {"Groups", QVariantMap {{"Left", group(0, 6)}, {"Right", group(6, 6, true)}}},
        {"Textures", QVariantMap {{"Color", "Paint.png"}}}};
}

// The upper half is red, the lower one `below`.
QByteArray png(const QSize& size, const QColor& below = Qt::blue)
{
    QImage image(size, QImage::Format_ARGB32);
    image.fill(below);
    // Half the height is rounded down, so a picture one pixel high has no red at all. Writing QRgb
    // directly relies on the 32-bit format chosen above.
    for (int y = 0; y < size.height() / 2; ++y)
        std::fill_n(reinterpret_cast<QRgb*>(image.scanLine(y)), size.width(), qRgb(255, 0, 0));
    QBuffer buffer;
    image.save(&buffer, "PNG");
    return buffer.data();
}

class Resources : public testing::Test {
protected:
    QString write(const std::string& name, const QByteArray& contents) const
    {
        // The size is passed along because binary contents may hold zero bytes, at which a plain C
        // string would end.
        return QString::fromStdString(folder.write(name, {contents.constData(), size_t(contents.size())}));
    }
    // An empty name gives the folder itself with a slash at its end.
    QString pathOf(const char* name) const { return QString::fromStdString(folder.path() / name); }

    // The first pixel of a level as OpenGL has it.
    QRgb firstTexel(const WsGLAbstractTexture& texture, int level = 0)
    {
        // OpenGL writes the whole level without knowing the vector's size, so a level may have at
        // most 512 x 512 pixels.
        std::vector<QRgb> texels(512 * 512);
        texture.bindTextureInContextObj(gl);
        // This pair of format and type yields pixels laid out like QRgb, so they compare directly
        // with qRgba().
        gl.glGetTexImage(texture.textureTarget(), level, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, texels.data());
        return texels[0];
    }

    TemporaryFolder folder;
    // Declared before the stage, so that it hears the stage being built and outlives it.
    LogCapture log;
    OffscreenStage stage {{64, 64}};
    GLContext& gl = stage.cgl_ctx();
    const WsGLContextKey key = stage.contextKey();
    WsGLDeallocHelper& helper = *stage.glDeallocHelper();
};

}  // namespace

TEST_F(Resources, namedObjectIsDrawnWithTheTextureBesideItsMesh)
{
    const auto path = write("Theme/Squares.plist", writePropertyList(twoSquares(), PropertyListFormat::Binary));
    // The mesh asks for "Paint.png"; the size requested below is put before the ending to find
    // this file.
    write("Theme/Textures/Paint16x16.png", png({16, 16}));
    const auto mesh = WsGLMeshLoad::meshForPathWithKey(path, key);
    mesh->createTextureSetForSizeInContext({16, 16}, gl);

    const auto picture = stage.capture([&] {
        WsGLRenderer::loadProjection(gl, WsMatrix::identity());
        gl.glLoadIdentity();
        gl.glUseProgram(stage.renderer().shaders.PureTexture.program);
        mesh->bindMeshInContext(gl);
        mesh->bindMeshInContext(gl);  // as renderers do after drawing something else
        mesh->bindTexturesInCGLContextObj(gl);
        mesh->fastDrawObjectInCGLContextObj("Right", gl);
        // A name that the mesh does not have must draw nothing, which the black left half
        // confirms.
        mesh->fastDrawObjectInCGLContextObj("Unknown", gl);
        mesh->unbindMeshInContext(gl);
    });
    // The viewport is 64 pixels wide, so x = 48 lies in the right square. Red on top shows that
    // the picture's upper edge meets v = 1.
    EXPECT_EQ(picture.pixelColor(48, 16), QColor(Qt::red));
    EXPECT_EQ(picture.pixelColor(48, 48), QColor(Qt::blue));
    EXPECT_EQ(picture.pixelColor(16, 16), QColor(Qt::black));
    // Unbinding must bring back the resting state, with texture coordinates on and normals off.
    EXPECT_TRUE(gl.glIsEnabled(GL_TEXTURE_COORD_ARRAY) && !gl.glIsEnabled(GL_NORMAL_ARRAY));

    // The same path and key give the same object. Another key gives a new one for its own context,
    // but the loaded data behind both is shared.
    EXPECT_EQ(WsGLMeshLoad::meshForPathWithKey(path, key), mesh);
    const auto otherKey = WsGLNewContextKey();
    const auto other = WsGLMeshLoad::meshForPathWithKey(path, otherKey);
    WsGLAllocHelper::removeContextWithKey(otherKey);
    EXPECT_NE(other, mesh);
    EXPECT_EQ(other->mesh(), mesh->mesh());
    EXPECT_EQ(log.take(), "");
}

TEST_F(Resources, objectThatReachesBeyondItsMeshIsLeftOut)
{
    auto contents = twoSquares();
    // Of 8 x 48 = 384 bytes 383 remain, which makes seven whole vertices, numbers 0 to 6.
    contents["Vertices"] = contents["Vertices"].toByteArray().chopped(1);  // the last vertex is not whole
    // "Vertex" uses index 7, which is now cut off. "End" would need 15 of the 12 indices.
    // "Overflow" has a sum of start and count that does not fit into 64 bits, so a check that
    // simply adds them would fail.
    const QVariantMap bad {{"Vertex", group(6, 6)}, {"End", group(9, 6)}, {"Start", group(-3, 3)},
        {"Count", group(3, -3)}, {"Overflow", group(3, LLONG_MAX)}};
    auto groups = bad;
    // Covers the indices 4, 5 and 6, all of which are still whole vertices.
    groups["Good"] = group(6, 3, true);
    contents["Groups"] = groups;

    const WsGLMesh mesh("Bad.plist", contents);
    for (const auto& name : bad.keys())
        EXPECT_FALSE(mesh.dictionaryForName(name.toStdString())) << name.toStdString();
    // One line for each rejected group, and none for the good one.
    EXPECT_EQ(std::ranges::count(log.take(), '\n'), bad.size());
    ASSERT_TRUE(mesh.dictionaryForName("Good"));
    // These are the lowest and highest vertex that the group uses, not places in the list of
    // indices.
    EXPECT_EQ(mesh.dictionaryForName("Good")->indexStart, 4);
    EXPECT_EQ(mesh.dictionaryForName("Good")->indexEnd, 6);
}

TEST_F(Resources, damagedMeshAndMissingTextureOfAnotherFolderAreLoggedAndDrawNothing)
{
    const auto damaged = WsGLMeshLoad::meshForPathWithKey(write("Damaged.plist", "<plist"), key);
    EXPECT_THAT(log.take(), HasSubstr("Damaged.plist"));
    EXPECT_EQ(damaged->mesh()->sizeOfBlock(), 6);
    stage.capture([&] {
        damaged->bindMeshInContext(gl);
        // A mesh without texture coordinates switches their array off while it is bound; unbinding
        // has to switch it on again for those who draw next.
        EXPECT_FALSE(gl.glIsEnabled(GL_TEXTURE_COORD_ARRAY));
        damaged->fastDrawObjectInCGLContextObj("Left", gl);
        damaged->unbindMeshInContext(gl);
        EXPECT_TRUE(gl.glIsEnabled(GL_TEXTURE_COORD_ARRAY));
    });

    const auto path = write("Bare.plist", writePropertyList(twoSquares(), PropertyListFormat::Xml));
    WsGLMeshLoad::meshForPathWithKey(path, key)->createTextureSetForSizeInContext({16, 16}, gl);
    // The message names the path as the mesh gives it and the wanted size apart, although the file
    // looked for has the size in its name.
    EXPECT_EQ(log.take(), "Trying to load " + pathOf("Textures/Paint.png").toStdString() + " at size {16, 16}\n");
}

TEST_F(Resources, rayHitsOnlyObjectsThatWerePrepared)
{
    WsGLMesh mesh("Squares.plist", twoSquares());
    const auto depthAt = [&](float x, const char* name) {
        // The ray starts at height 5 and runs straight down to the squares at z = 0, so a hit has
        // depth 5.
        return mesh.tDepthOfHitForBaryIntersectRayInObjectWithKey({{x, 0.9F, 5}, {0, 0, -1}, {0, 0, -20}}, name);
    };
    // The ray would meet the square, but the object has not been prepared for hit testing yet.
    EXPECT_EQ(depthAt(0.9F, "Right"), WsGLMesh::noHit);
    mesh.createObjectNamedUseForHitTesting("Right", true);
    mesh.createObjectNamedUseForHitTesting("Unknown", true);
    EXPECT_EQ(depthAt(0.9F, "Right"), 5);
    // This point lies on the left square, which a question about "Right" must not find.
    EXPECT_EQ(depthAt(-0.1F, "Right"), WsGLMesh::noHit);
    EXPECT_EQ(depthAt(0, "Unknown"), WsGLMesh::noHit);

    const auto flat = [](const glPoint3f& point) { return QPointF(point.x + 10, point.y); };
    // Only prepared objects count. "Right" spans x from 0 to 1, moved by 10; once "Left" is
    // prepared too, the bounds begin at -1 + 10 = 9.
    EXPECT_EQ(mesh.windowBounds(flat), QRectF(10, -1, 1, 2));
    mesh.createObjectNamedUseForHitTesting("Left", true);
    EXPECT_EQ(mesh.windowBounds(flat), QRectF(9, -1, 2, 2));
}

TEST_F(Resources, equalPicturesAreOneTextureThatLeavesWithItsLastUser)
{
    const QColor halfBlue(0, 0, 255, 128);
    auto texture = WsGLTexture::delayedLoadTextureForDataWithKey(png({6, 4}, halfBlue), key);
    // The picture is encoded anew here, so it is the equal bytes that lead to the same texture,
    // not the same array.
    EXPECT_EQ(WsGLTexture::delayedLoadTextureForDataWithKey(png({6, 4}, halfBlue), key), texture);
    EXPECT_NE(WsGLTexture::delayedLoadTextureForDataWithKey(png({6, 4}), key), texture);
    // The size is known before anything is loaded into OpenGL.
    EXPECT_EQ(texture->size(), QSizeF(6, 4));
    EXPECT_FALSE(texture->isLoaded());

    // The second round shows that a texture can be loaded again after its last user had it
    // unloaded.
    for (int round = 0; round < 2; ++round) {
        texture->addUser();
        texture->addUser();
        texture->loadTextureInContextObjTextureTarget(gl, GL_TEXTURE_RECTANGLE);
        // Blue becomes 255 * 128 / 255 = 128.
        EXPECT_EQ(firstTexel(*texture), qRgba(0, 0, 128, 128)) << "the bottom row, premultiplied";
        // Two users were added, so the first release keeps the texture loaded and the second
        // unloads it.
        for (const bool staysLoaded : {true, false}) {
            helper.addReleaseAndRemoveUser(texture);
            helper.freeInContextObj(gl);
            EXPECT_EQ(texture->isLoaded(), staysLoaded);
        }
    }
    const std::weak_ptr gone = std::exchange(texture, nullptr);
    // The returned pointer is a temporary, so the weak one is expired after this line unless
    // something else still holds the data.
    const std::weak_ptr data = WsGLTextureStore::textureStore().textureResourceForData(png({6, 4}, halfBlue));
    EXPECT_TRUE(gone.expired() && data.expired());
    EXPECT_EQ(log.take(), "");
}

// As in a stranger's concert of a few kilobytes.
TEST_F(Resources, manyLargePicturesShareTheRoomThatThereIsForAll)
{
    const auto pictureOf = [&](int number) {
        QImage image(4096, 4096, QImage::Format_Mono);
        image.fill(0);
        // A dot in a different place makes each picture's bytes unique; equal ones would share a
        // single texture.
        image.setPixel(number, 0, 1);
        QBuffer buffer;
        image.save(&buffer, "PNG");
        return WsGLTexture::delayedLoadTextureForDataWithKey(buffer.data(), key);
    };
    std::vector<std::shared_ptr<WsGLTexture>> textures;
    double megabytes = 0;
    // At full size a picture takes 4 x 4096 x 4096 bytes, 64 megabytes. Thirty would need 1920,
    // but the limit of 1024 has room for 16.
    for (int i = 0; i < 30; ++i) {
        textures.push_back(pictureOf(i));
        ASSERT_TRUE(textures.back());
        megabytes += 4 * textures.back()->size().width() * textures.back()->size().height() / (1 << 20);
    }
    EXPECT_EQ(textures.front()->size(), QSizeF(4096, 4096));
    // The first picture keeps its full size, so later ones must have been made smaller, yet none
    // was refused.
    EXPECT_LE(megabytes, 1024);
    textures.clear();
    EXPECT_EQ(pictureOf(0)->size(), QSizeF(4096, 4096)) << "there is room again";
}

TEST_F(Resources, threadsShareAndDropOneTextureAtOnce)
{
    const auto data = png({4, 4});
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 3; ++thread) {
        // The pointer dies at the end of each round, so one thread may drop the last reference
        // while another looks the texture up. The threads are joined before `data` goes, as they
        // are declared after it.
        threads.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                const auto texture = WsGLTexture::delayedLoadTextureForDataWithKey(data, key);
                ASSERT_EQ(WsGLTexture::delayedLoadTextureForDataWithKey(data, key), texture);
            }
        });
    }
}

TEST_F(Resources, whatIsNoPictureGivesNoTextureAndOneLine)
{
    // The cut PNG keeps its signature and header, 8 + 25 bytes, so its size can be read but its
    // pixels cannot.
    for (const auto& data : {QByteArray(), QByteArray("text"), png({64, 64}).left(40)}) {
        EXPECT_FALSE(WsGLTexture::delayedLoadTextureForDataWithKey(data, key));
        EXPECT_EQ(log.take(), "Couldn't create texture from data.\n");
    }
    EXPECT_FALSE(WsGLTexture::textureForName("Missing.png", GL_TEXTURE_2D, gl, key));

    const WsForcedGraphics graphics({.maxTextureSize = 32});
    // Both sides are divided by 4, which brings the longer one to the limit and keeps the
    // proportions.
    EXPECT_EQ(WsGLTexture::delayedLoadTextureForDataWithKey(png({128, 64}), key)->size(), QSizeF(32, 16));
}

TEST_F(Resources, aPlainTextureStandsInForAMissingChainOfTheProgram)
{
    // Unlike a missing picture above, this yields a loaded chain in plain gray, and the log tells
    // which file it stands in for.
    const auto chain = WsGLTextureMipmap::textureMipMapChainName("Missing.png", {64, 64}, WsGLAlpha::Straight, gl, key);
    ASSERT_TRUE(chain->isLoaded());
    EXPECT_EQ(firstTexel(*chain, 0), QColor(Qt::gray).rgba());
    EXPECT_NE(log.take().find("Missing.png"), std::string::npos);
}

TEST_F(Resources, chainEndsAtItsFirstMissingLevel)
{
    write("Plate16x8.png", png({16, 8}, QColor(0, 0, 255, 128)));
    write("Plate8x4.png", png({30, 30}, Qt::green));  // not the size that it claims
    // The level 4x2 is missing, so the chain ends before it and this file must not be used.
    write("Plate2x1.png", png({2, 1}, Qt::white));
    const auto chain =
        WsGLTextureMipmap::textureMipMapChainPath(pathOf("Plate"), {16, 8}, WsGLAlpha::Straight, nullptr, key);
    // Without a context the chain is only found; asking again with one loads that same object.
    EXPECT_FALSE(chain->isLoaded());
    EXPECT_EQ(
        WsGLTextureMipmap::textureMipMapChainPath(pathOf("Plate"), {16, 8}, WsGLAlpha::Straight, &gl, key), chain);

    EXPECT_EQ(chain->levelCount(), 2);
    EXPECT_EQ(chain->size(), QSizeF(1, 1));
    // Straight alpha leaves the blue at 255, where a premultiplied texture would have 128.
    EXPECT_EQ(firstTexel(*chain, 0), qRgba(0, 0, 255, 128));
    EXPECT_EQ(firstTexel(*chain, 1), qRgb(0, 255, 0));
    // Neither the green of the level before nor the white of the 2x1 file may show up here.
    EXPECT_EQ(firstTexel(*chain, 2), qRgba(0, 0, 255, 128)) << "made from the first level";
    EXPECT_EQ(gl.glGetError(), GLenum(GL_NO_ERROR));
}

TEST_F(Resources, weakGraphicsBeginAChainWithASmallerLevel)
{
    // Level 2 limits the longer side to 256 and level 3 to 512, while level 4 takes the size as it
    // is. For 300 x 200 the other side is 200 * 256 / 300 = 170.7, cut to 170.
    const std::tuple<int, QSizeF, const char*> cases[] = {{2, {300, 200}, "A256x170.png"},
        {2, {200, 300}, "A170x256.png"}, {3, {1024, 512}, "A512x256.png"}, {3, {512, 512}, "A512x512.png"},
        {4, {1024, 512}, "A1024x512.png"}};
    int number = 0;
    for (const auto& [level, size, file] : cases) {
        const WsForcedGraphics graphics({.level = level});
        // A package of its own for each case, so that neither files nor chains of an earlier one
        // can be found.
        const auto package = std::to_string(++number) + ".rbx/";
        write(package + file, png({2, 2}));
        EXPECT_TRUE(WsGLTextureMipmap::textureMipMapChainPath(
            pathOf((package + "A.png").c_str()), size, WsGLAlpha::Premultiplied, nullptr, key))
            << file;
    }
}

TEST_F(Resources, imageFitsItsTargetAroundTheOrigin)
{
    // The smaller factor wins: 100 / 40 = 2.5 against 100 / 20 = 5, giving 100 x 50 with its
    // centre at the origin. Below it is 10 / 20 = 0.5.
    EXPECT_EQ(WsGLAspectFitRect({100, 100}, {40, 20}), QRectF(-50, -25, 100, 50));
    EXPECT_EQ(WsGLAspectFitRect({100, 10}, {40, 20}), QRectF(-10, -5, 20, 10));
}

TEST_F(Resources, shadersAreBuiltOnceAndFailuresAreLogged)
{
    write("A.vp", "void main() { gl_Position = ftransform(); }");
    write("A.fp", "void main() { gl_FragColor = vec4(1.0); }");
    write("Wrong.fp", "nonsense");
    // The function is declared but never defined, so the shader compiles and the failure comes
    // with linking.
    write("Unlinked.fp", "vec4 missing(); void main() { gl_FragColor = missing(); }");
    WsGLShaderUtility shaders(gl, pathOf(""));
    const auto attached = [&](GLuint program) {
        GLuint names[2] = {};
        gl.glGetAttachedShaders(program, 2, nullptr, names);
        return std::pair(names[0], names[1]);
    };

    const auto both = shaders.vertAndFragProgramForName("A");
    // Asked for as a pair, the shaders get a program of their own, but the compiled shaders in it
    // are the same two.
    const auto pair = shaders.programForVertProgramNameAndFragProgramName("A", "A");
    EXPECT_EQ(shaders.vertAndFragProgramForName("A"), both);
    EXPECT_NE(pair, both);
    EXPECT_EQ(attached(pair), attached(both));
    EXPECT_NE(shaders.vertexProgramForName("A"), shaders.fragmentProgramForName("A"));
    EXPECT_EQ(log.take(), "");

    // A missing or wrong fragment shader is logged, yet a program still comes back; only failed
    // linking gives 0.
    EXPECT_NE(shaders.programForVertProgramNameAndFragProgramName("A", "Missing"), 0);
    EXPECT_EQ(log.take(), "Couldn't find fragment program named Missing.\n");
    EXPECT_NE(shaders.programForVertProgramNameAndFragProgramName("A", "Wrong"), 0);
    EXPECT_THAT(log.take(), StartsWith("Compile error: "));
    EXPECT_EQ(shaders.programForVertProgramNameAndFragProgramName("A", "Unlinked"), 0);
    EXPECT_THAT(log.take(), StartsWith("Link error (A, Unlinked): "));
    EXPECT_EQ(shaders.programForVertProgramNameAndFragProgramName("A", "Unlinked"), 0);
    // The failure is remembered: the second request neither links nor logs again.
    EXPECT_EQ(log.take(), "");
    shaders.freeInContextObj(gl);
}

TEST_F(Resources, everyShaderIsValidForTheReferenceCompiler)
{
    const auto files = QDir(WsStageResourcePath("Shaders")).entryInfoList(QDir::Files);
    // Guards against an empty or wrong folder, where the loop would pass without checking a thing.
    EXPECT_GE(files.size(), 49);
    for (const auto& file : files) {
        const std::string kind = file.suffix() == "vp" ? "vert" : "frag";
        // The exit code is printed after the compiler's output, so "0" alone means success without
        // any message.
        EXPECT_EQ(
            outputOf("glslangValidator -S " + kind + " '" + file.filePath().toStdString() + "' 2>&1; echo $?"), "0\n");
    }
}

TEST_F(Resources, helperFreesAllKindsOfNamesAndWhatFreedObjectsHandOver)
{
    struct Owner : WsGLResource {
        Owner(WsGLDeallocHelper& queue, GLuint name) : helper(queue), buffer(name) {}
        // Runs while the helper is already freeing, so the buffer joins the queue in the middle of
        // its work.
        ~Owner() override { helper.addVBO(buffer); }
        WsGLDeallocHelper& helper;
        GLuint buffer;
    };
    const auto before = namesInContext(gl);
    GLuint texture = 0, framebuffer = 0, buffer = 0;
    gl.glGenTextures(1, &texture);
    // As with buffers, texture and framebuffer exist only once their names have been bound.
    gl.glBindTexture(GL_TEXTURE_2D, texture);
    gl.glGenFramebuffers(1, &framebuffer);
    gl.glBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    gl.glGenBuffers(1, &buffer);
    gl.glBindBuffer(GL_ARRAY_BUFFER, buffer);
    helper.addTexture(texture);
    helper.addFramebuffer(framebuffer);
    helper.addListsLength(gl.glGenLists(3), 3);
    helper.addAndReleaseObject(std::make_shared<Owner>(helper, buffer));

    helper.freeInContextObj(gl);
    // The one name left is the buffer that Owner handed over; the next call frees it.
    EXPECT_EQ(namesInContext(gl).size(), before.size() + 1);
    helper.freeInContextObj(gl);
    EXPECT_EQ(namesInContext(gl), before);

    // Zero names no texture, so nothing is queued and the helper may go silently. With 1 it is
    // destroyed at the end of the statement with work left, and says so.
    WsGLDeallocHelper().addTexture(0);
    EXPECT_EQ(log.take(), "");
    WsGLDeallocHelper().addTexture(1);
    EXPECT_EQ(log.take(), "DeallocHelper freed before all objects freed.\n");
}

TEST_F(Resources, missingOrCutFileOfTheProgramIsFoundBeforeItIsNeeded)
{
    EXPECT_EQ(WsDamagedStageResource(), "");

    // Without the list nothing can be compared, so the list itself is reported.
    EXPECT_EQ(WsDamagedStageResource(pathOf("")), pathOf("StageFiles.txt"));
    // A line holds the size in bytes and then the path, which may contain spaces. The first
    // damaged file in the order of the list is reported.
    write("StageFiles.txt", "3 Meshes/A knob.plist\n4 Textures/B.png\n");
    EXPECT_EQ(WsDamagedStageResource(pathOf("")), pathOf("Meshes/A knob.plist"));
    write("Meshes/A knob.plist", "abc");
    // It exists, but has 0 bytes instead of 4, while "abc" matches its 3.
    write("Textures/B.png", "");
    EXPECT_EQ(WsDamagedStageResource(pathOf("")), pathOf("Textures/B.png"));
}
