/*
 * Sorts the parts of a keyboard by type and draws them in this order: cases, keys, zones, labels.
 * addGLItem() puts keys under the mesh of their shape, zones into m_layers and other items into
 * the base class's map, and raises flags that update() turns into label textures and vertex
 * uploads. So update() has to run before drawPass1() for a change to show. Both passes send the
 * zones through drawZones(), which takes the way to set a colour as a parameter and leaves marks
 * in the stencil buffer.
 */
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderKeyboard.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/GL/WsGLMeshLoad.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRKeyTypeItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRKeyboardItem.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRLayerItem.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/Drawing.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/ItemResources.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoFit.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTexture.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureMipmap.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsRenderHost.h"
#include "corvina/Source/Workspace/Standard/Render/Tree/WsStencil.h"

using namespace drawing;

namespace {

// Pairs the name of a mesh object with the member of the item that places it. The constructor
// creates the objects from this table and drawCase() walks it again, so both follow a new row.
constexpr std::pair<std::string_view, WsMatrix WsRKeyboardItem::*> casePieces[] = {
    {"KeyArea", &WsRKeyboardItem::keyAreaMatrix},
    {"LCaseL", &WsRKeyboardItem::lCaseLMatrix},
    {"LCaseSizeable", &WsRKeyboardItem::lCaseSizeableMatrix},
    {"LCaseR", &WsRKeyboardItem::lCaseRMatrix},
    {"RCaseL", &WsRKeyboardItem::rCaseLMatrix},
    {"RCaseSizeable", &WsRKeyboardItem::rCaseSizeableMatrix},
    {"RCaseR", &WsRKeyboardItem::rCaseRMatrix},
};

// In the order of the item's matrices.
template <size_t count>
using Pieces = std::array<std::string_view, count>;
constexpr Pieces<8> barPieces {
    "ZoneDL", "ZoneLeft", "ZoneTL", "ZoneBottom", "ZoneTop", "ZoneDR", "ZoneRight", "ZoneTR"};
// Lacks ZoneBottom, so the indexes shift against barPieces: index 3 is ZoneTop here but ZoneBottom
// there, and fillMatrices has to follow this order. The names all occur in barPieces too, which is
// why the constructor creates no objects for this array.
constexpr Pieces<7> fillPieces {"ZoneDL", "ZoneLeft", "ZoneTL", "ZoneTop", "ZoneDR", "ZoneRight", "ZoneTR"};
constexpr Pieces<9> frontPieces {
    "ZoneDFL", "ZoneFL", "ZoneTFL", "ZoneDF", "ZoneFront", "ZoneTF", "ZoneDFR", "ZoneFR", "ZoneTFR"};

class WsGLLayerItem : public WsGLBufferedItem {
public:
    using WsGLBufferedItem::WsGLBufferedItem;

    void freeGL(WsGLDeallocHelper& helper) override
    {
        label.free(helper);
        WsGLBufferedItem::freeGL(helper);
    }

    LoadedText label;
    bool needsTextRender = true;
};

}  // namespace

std::shared_ptr<WsGLItem> WsRLayerItem::createGLItem() { return std::make_shared<WsGLLayerItem>(shared_from_this()); }

WsRenderKeyboard::Keys::Keys(const WsRenderHost& workspace, const QString& meshName)
    : mesh(WsGLMeshLoad::meshForNameWithKey(meshName, workspace.contextKey()))
{
    createObject(mesh.get(), "Key");
    mesh->createObjectUseForHitTesting("Key", true);
}

template <typename Prepare>
void WsRenderKeyboard::Keys::draw(GLContext& gl, Prepare prepare) const
{
    if (items.empty())
        return;
    mesh->bindMeshInContext(gl);
    for (const auto& key : items.rtItems<WsRKeyTypeItem>()) {
        prepare(key);
        loadMatrix(gl, key.keyMatrix);
        mesh->fastDrawObjectInCGLContextObj("Key", gl);
    }
    mesh->unbindMeshInContext(gl);
}

WsRenderKeyboard::WsRenderKeyboard(WsRenderHost& workspace)
    : WsMeshRenderer(workspace, themeMesh(workspace, "Keyboard Case")),
      m_blackKeys(workspace, "PianoKeyBlack"),
      m_blackKeyTexture(WsGLTextureMipmap::textureMipMapChainName(
          "PianoKeyBlackColor.png", {256, 256}, WsGLAlpha::Straight, workspace.cgl_ctx(), workspace.contextKey())),
      m_whiteKeyTexture(WsGLTexture::textureForName(
          "PianoKeyWhiteColor32x32.png", GL_TEXTURE_2D, workspace.cgl_ctx(), workspace.contextKey())),
      m_zoneMesh(WsGLMeshLoad::meshForNameWithKey("VelocityBar", workspace.contextKey()))
{
    createTextureSet(workspace, {1024, 1024});
    createObjects({"Mask"});
    for (const auto& [name, matrix] : casePieces)
        createObjects({name});
    // The full name is both the map's key and the name of the mesh: "C" gives "PianoKeyWhiteC",
    // and addGLItem() looks for exactly this string in the key's meshName.
    for (const char* shape : {"As", "Af", "A", "B", "C", "Ds", "Df", "D", "E", "F", "Gs", "Gf", "G", "N"}) {
        const QString name = QString("PianoKeyWhite") + shape;
        m_whiteKeys.try_emplace(name, workspace, name);
    }
    for (const auto name : barPieces)
        createObject(m_zoneMesh.get(), name);
    for (const auto name : frontPieces)
        createObject(m_zoneMesh.get(), name);
}

WsRenderKeyboard::~WsRenderKeyboard()
{
    deallocHelper().addObjectsFromSet(std::array {m_blackKeyTexture, m_whiteKeyTexture});
    deallocHelper().addObjectsFromSet(std::array {m_blackKeys.mesh, m_zoneMesh});
    for (const auto& [shape, keys] : m_whiteKeys)
        deallocHelper().addAndReleaseObject(keys.mesh);
}

void WsRenderKeyboard::addGLItem(const std::shared_ptr<WsGLItem>& item)
{
    // A white key whose meshName has no entry in m_whiteKeys is dropped here without a message, so
    // neither drawing nor removal will meet it.
    if (const auto* key = dynamic_cast<WsRKeyTypeItem*>(&item->rtItem())) {
        if (key->isBlack)
            m_blackKeys.items.add(item);
        else if (const auto shape = m_whiteKeys.find(key->meshName); shape != m_whiteKeys.end())
            shape->second.items.add(item);
    } else if (const auto* zone = dynamic_cast<WsRLayerItem*>(&item->rtItem())) {
        m_layers.add(item);
        auto& layer = static_cast<WsGLLayerItem&>(*item);
        // Or-ing keeps a flag that is still waiting for update() when the item comes in again with
        // nothing changed.
        layer.needsUpload |= zone->labelVertsChanged;
        layer.needsTextRender |= zone->textChanged;
    } else {
        WsMeshRenderer::addGLItem(item);
    }
}

void WsRenderKeyboard::removeGLItem(WsCreator creator)
{
    for (auto& [shape, keys] : m_whiteKeys)
        keys.items.take(creator);
    m_blackKeys.items.take(creator);
    m_layers.take(creator);
    WsMeshRenderer::removeGLItem(creator);
}

void WsRenderKeyboard::update(GLContext& gl)
{
    for (auto& layer : m_layers.as<WsGLLayerItem>()) {
        const auto& zone = layer.rtItem<WsRLayerItem>();
        // The two flags are separate, so a label that only moved gets new vertices without its
        // text being rendered again. exchange() clears a flag as it reads it, so the work is done
        // once per change.
        if (std::exchange(layer.needsTextRender, false))
            layer.label.update(gl, deallocHelper(), zone.textRenderer);
        if (std::exchange(layer.needsUpload, false))
            upload(gl, layer.vertexBuffer, zone.labelVertices);
    }
}

void WsRenderKeyboard::drawPass1(GLContext& gl, WsGLRenderer& renderer)
{
    WsMeshRenderer::drawPass1(gl, renderer);
    drawKeys(gl, renderer);
    if (m_layers.empty())
        return;
    {
        // The zones are mixed by their alpha with what is already in the frame, so cases and keys
        // have to be drawn before them. The block ends both states before the labels.
        const Blending glass(gl, GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA);
        const Disabled bothSides(gl, GL_CULL_FACE);
        useProgram(gl, renderer.shaders.Layers);
        drawZones(gl, [&](const glColor& color) { gl.glColor4fv(color.raw()); });
    }
    drawZoneLabels(gl, renderer);
}

void WsRenderKeyboard::drawPass2(GLContext& gl, WsGLRenderer& renderer)
{
    if (!m_layers.empty())
        drawZones(gl, [&](const glColor& color) { setPureColor(gl, renderer, color); });
}

// ---- Cases and keys ------------------------------------------------------------------------------------------------

void WsRenderKeyboard::drawItems(GLContext& gl, WsGLRenderer& renderer)
{
    useProgram(gl, renderer.shaders.LTexSpec, 1);
    for (const auto& keyboard : glItems().rtItems<WsRKeyboardItem>())
        drawCase(gl, keyboard);
    const DepthOnly depthOnly(gl);
    for (const auto& keyboard : glItems().rtItems<WsRKeyboardItem>())
        draw(gl, keyboard.keyAreaMatrix, {"Mask"});
}

void WsRenderKeyboard::drawOutlineItems(GLContext& gl, WsGLRenderer&)
{
    for (const auto& keyboard : glItems().rtItems<WsRKeyboardItem>())
        if (keyboard.isSelected)
            drawCase(gl, keyboard);
}

void WsRenderKeyboard::drawCase(GLContext& gl, const WsRKeyboardItem& keyboard) const
{
    for (const auto& [name, matrix] : casePieces)
        draw(gl, keyboard.*matrix, {name});
}

void WsRenderKeyboard::drawKeys(GLContext& gl, WsGLRenderer& renderer) const
{
    const auto& shader = useProgram(gl, renderer.shaders.Keyboard);
    m_blackKeyTexture->bindTextureInContextObj(gl);
    setSpecular(gl, grey(0.25F), 2.5F);
    // The travel of a black key is too short to be seen from the stage, so a pressed one is lit. With the key's
    // texture, this light gives the colour that a pressed white key uncovers.
    m_blackKeys.draw(gl, [&](const WsRKeyTypeItem& key) {
        // A uniform keeps its value from one draw to the next, so a released key has to set black
        // explicitly, or it would inherit the light of a pressed one before it.
        key.isPressed ? gl.glUniform3f(shader.ambient, 0.5F, 0.8F, 1) : gl.glUniform3f(shader.ambient, 0, 0, 0);
    });

    if (m_whiteKeyTexture)
        m_whiteKeyTexture->bindTextureInContextObj(gl);
    // The black keys may have left either of their two values here. White keys share one value, so
    // their prepare function is empty.
    gl.glUniform3f(shader.ambient, 0.25F, 0.25F, 0.25F);
    setSpecular(gl, grey(0.125F), 50);
    for (const auto& [shape, keys] : m_whiteKeys)
        keys.draw(gl, [](const WsRKeyTypeItem&) {});
}

// ---- Zones ---------------------------------------------------------------------------------------------------------

// The fill is the bar, drawn again in another colour where the fill's pieces have set the stencil mask.
template <typename SetColor>
void WsRenderKeyboard::drawZones(GLContext& gl, SetColor setColor) const
{
    const auto drawPieces = [&](const auto& names, const auto& matrices) {
        for (size_t piece = 0; piece < names.size(); ++piece) {
            loadMatrix(gl, matrices[piece]);
            m_zoneMesh->fastDrawObjectInCGLContextObj(names[piece], gl);
        }
    };
    const auto drawBar = [&](const WsRLayerItem& zone, const glColor& color) {
        setColor(color);
        drawPieces(barPieces, zone.barMatrices);
        drawPieces(frontPieces, zone.frontMatrices);
    };
    const auto isFilled = [](const WsRLayerItem& zone) { return zone.isVisible && zone.fillLevel > 0; };
    // The lower ones first, as they shine through those above.
    std::vector<std::reference_wrapper<const WsRLayerItem>> zones;
    for (const auto& zone : m_layers.rtItems<WsRLayerItem>())
        zones.push_back(zone);
    // Ascending offsets: 2, 0, 1 are drawn as 0, 1, 2. Being stable, the sort keeps zones with
    // equal offsets in the order of m_layers.
    std::ranges::stable_sort(zones, {}, &WsRLayerItem::rowOffset);

    setSpecular(gl, grey(0, 0.125F), 12);
    m_zoneMesh->bindMeshInContext(gl);
    m_zoneMesh->bindTexturesInCGLContextObj(gl);
    const Stencil fills(gl, stencil::allBits);

    fills.showAndMark(stencil::noGlow);
    for (const WsRLayerItem& zone : zones)
        if (zone.isVisible)
            drawBar(zone, zone.barColor);

    // Marks the filled part of the zones. The front pieces are marked whole at any level above 0;
    // on the bar, fillMatrices give the part that is filled.
    fills.mark(stencil::noGlow | stencil::mask);
    for (const WsRLayerItem& zone : zones) {
        if (isFilled(zone)) {
            drawPieces(fillPieces, zone.fillMatrices);
            drawPieces(frontPieces, zone.frontMatrices);
        }
    }

    // Drawing a pixel clears its mask, so that each pixel is filled only once.
    fills.showInside(stencil::mask);
    // Limits stencil writes to the mask, so GL_ZERO clears that bit and leaves noGlow standing.
    // Where two filled zones overlap, the one drawn first, which has the lower offset or an equal
    // one, takes the pixel and the second finds the mask gone.
    gl.glStencilMask(stencil::mask);
    gl.glStencilOp(GL_KEEP, GL_KEEP, GL_ZERO);
    for (const WsRLayerItem& zone : zones)
        if (isFilled(zone))
            drawBar(zone, zone.fillColor);
    m_zoneMesh->unbindMeshInContext(gl);
}

void WsRenderKeyboard::drawZoneLabels(GLContext& gl, WsGLRenderer& renderer) const
{
    const Enabled inFrontOfBar(gl, GL_POLYGON_OFFSET_FILL);
    // A negative offset pulls the label's depth slightly towards the viewer, so it wins the depth
    // test against a bar surface in the same plane instead of flickering with it.
    gl.glPolygonOffset(-1, -1);
    useProgram(gl, renderer.shaders.PureTexture);
    for (const auto& layer : m_layers.as<WsGLLayerItem>()) {
        const auto& zone = layer.rtItem<WsRLayerItem>();
        // bind() comes last, so a hidden zone binds nothing, and false from it skips the label.
        // labelVertices holds two places for the text: quad 0 for text on top, quad 1 otherwise.
        if (zone.isVisible && layer.label.bind(gl)) {
            loadMatrix(gl, zone.labelMatrix);
            drawSpaceQuads(gl, layer.vertexBuffer, zone.showTextOnTop ? 0 : 1);
        }
    }
}
