/*
 * Places, hit-tests and labels an item that stands on a shelf. Initialization looks up the body
 * and the optional moving part in the mesh, and must come before hit tests and ticks, which use
 * the body without a null check. On each tick the subclass's movement() gives the pose of the
 * moving part; the test objects and the render item get the same matrices, so the mouse hits what
 * is drawn.
 */
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMShelfItem.h"

#include <cmath>

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsGLMeshInstance.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"

WsPMixerItemType WsPMShelfItem::shelfType(
    const QString& pluginName, const QString& objectName, const WsRenderClass& node)
{
    return {
        .pluginName = pluginName,
        .objectType = {{WsPluginObjectNameKey, objectName}},
        .typeClass = node,
        .unitSize = {10, 20},
        .minSize = {4, 8},
        .controlSize = {measures::wheel::width, measures::wheel::depth},
        .sitsOnShelf = true,
    };
}

void WsPMShelfItem::initWithMixerPlugin(WsPMixerPlugin& control)
{
    WsPMixerItem::initWithMixerPlugin(control);
    // The mesh is looked up by the plugin name, so the name in type() must be that of a mesh which
    // contains the objects in the shape.
    const auto mesh = meshInWorkspace(*control.standardWorkspace(), type().pluginName);
    m_mainObject = WsGLMeshInstance::createTestedObjectNamedWithMesh(m_shape.mainObject, mesh);
    if (m_shape.movingObject)
        m_movingObject = WsGLMeshInstance::createTestedObjectNamedWithMesh(m_shape.movingObject, mesh);
}

void WsPMShelfItem::setDefaultsForMixerItem()
{
    // The base class goes first, so that its defaults cannot replace the colour set here.
    WsPMixerItem::setDefaultsForMixerItem();
    setObjectColor(QColor::fromRgbF(0.152941F, 0.152941F, 0.152941F));
}

bool WsPMShelfItem::isPointInEvent(const WsMouseEvent& event) const
{
    return m_mainObject->isPointInEvent(event) || (m_movingObject && m_movingObject->isPointInEvent(event));
}

std::optional<QRectF> WsPMShelfItem::viewBoundsRect() const
{
    const auto& stage = *control().standardWorkspace();
    const auto bounds = m_mainObject->viewBoundsRectInWorkspace(stage);
    // A shape that changes its outline must also name a moving object, because the pointer is used
    // here without a check.
    return m_shape.changesOutline ? bounds.united(m_movingObject->viewBoundsRectInWorkspace(stage)) : bounds;
}

// ---- Controllers ----

std::optional<WsController> WsPMShelfItem::mainController() const
{
    const auto shelf = control().shelf();
    // Without a shelf there is no keyboard to derive a controller from, so the result is empty.
    return shelf ? control().workspaceManager().controllerForPluginIdentity(shelf->keyboardIdentity()) : std::nullopt;
}

std::optional<WsController> WsPMShelfItem::firstFreeController(std::initializer_list<Proposal> proposals) const
{
    const auto setup = control().workspaceManager().hardwareSetup();
    const auto main = mainController();
    // The order of the proposals is their priority. If each one is already mapped to some element,
    // the result is empty.
    for (const auto propose : proposals)
        if (const auto controller = propose(main); setup->pluginElementIdentitiesForController(controller).isEmpty())
            return controller;
    return {};
}

// ---- Ticks ----

WsMatrix WsPMShelfItem::turnedAbout(const glPoint3f& hinge, float angle)
{
    return WsMatrix::translation(0, hinge.y, hinge.z) * WsMatrix::rotationX(angle)
        * WsMatrix::translation(0, -hinge.y, -hinge.z);
}

// The flap hangs from the front edge, one block below it, and faces the player however the shelf is tilted.
void WsPMShelfItem::resetTextMatrix(const WsMatrix& drawMatrix)
{
    constexpr float textScale = 4;  // meshes on shelves are drawn at a quarter of their size
    constexpr float block = measures::block;
    const float tilt = control().rotationAngle();
    // Zero when the shelf is tilted by 90 degrees. With no tilt it is -90 degrees: the sine then
    // moves the flap one block down, and the cosine adds nothing to z.
    const float fromUpright = tilt - 90 * measures::degrees;
    const float shift = block / 2 * std::max(textUnitHeight(), 0.0F) * std::cos(fromUpright);
    const float y = -labelLocation() / (2 * control().viewState()->scaling()) + shift + block * std::sin(fromUpright);
    const float z = float(control().unitSize().height()) * block / 2 + shift + block * std::cos(fromUpright);
    // The last rotation undoes the tilt, after the flap has been placed relative to the front
    // edge.
    setLabelMatrix(WsMultiplyMatrices({drawMatrix, WsMatrix::scale(textScale), rotateMatrix(),
        WsMatrix::translation(0, y, z), WsMatrix::rotationX(-tilt), labelScale()}));
}

void WsPMShelfItem::calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool)
{
    const auto partMatrix = displayMatrix * movement();
    m_mainObject->setDrawMatrix(displayMatrix);
    if (m_movingObject)
        m_movingObject->setDrawMatrix(partMatrix);
    // The exchange comes first in the condition so that the drawn value is updated for each shape,
    // not only for those whose outline changes. The selection is rendered again only if the moving
    // part has altered the outline.
    if (std::exchange(m_drawnValue, value()) != value() && m_shape.changesOutline)
        renderItem().forceRerenderSelection = true;
    fillRenderItem(displayMatrix, partMatrix);
    queueRenderItem();
}
