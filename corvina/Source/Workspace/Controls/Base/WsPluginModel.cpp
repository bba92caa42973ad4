/*
 * Holds the place, size, identity and shelf of a screen control, and links to the live control or
 * keeps it as archived bytes. setPlugin() and setShelf() keep the shelves' contents in step with
 * these links. For deletion the control is archived and taken off its shelf; to bring it back, a
 * shelf is found first and the bytes are decoded after that. Undo steps hold the model, not the
 * control, and look the control up when they run.
 */
#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

namespace {

// No stage has that many blocks.
constexpr int largestCoordinate = 1'000'000;

// NaN fails the comparison and infinity exceeds the limit, so both are refused. Negative numbers
// within the limit pass, also for the size, which initWithCoder() then raises to at least 1.
bool isPlausible(const QRectF& rect)
{
    const double numbers[] = {rect.x(), rect.y(), rect.width(), rect.height()};
    return std::ranges::all_of(numbers, [](double number) { return std::abs(number) <= largestCoordinate; });
}

QRectF decodeRect(Coder& coder)
{
    // An archive holds either a point and a size as whole values or four separate numbers; the key
    // of the point decides which form is read.
    if (coder.containsValueForKey("RenderLocation"))
        return {coder.decodeObjectForKey("RenderLocation").toPointF(), coder.decodeObjectForKey("UnitSize").toSizeF()};
    return {coder.decodeFloatForKey("RenderLocationX"), coder.decodeFloatForKey("RenderLocationY"),
        coder.decodeFloatForKey("UnitSizeWidth"), coder.decodeFloatForKey("UnitSizeHeight")};
}

// A damaged row is forced into range instead of being refused: -3 becomes 0.
int decodeShelfRow(Coder& coder) { return std::clamp(coder.decodeIntForKey("shelfRow"), 0, largestCoordinate); }

}  // namespace

void WsPluginModel::initWithRectInShelf(const QRectF& rect, const std::shared_ptr<WsShelf>& shelf)
{
    setRenderLocation(rect.topLeft());
    setUnitSize(rect.size());
    regenerateIdentity();
    setShelf(shelf);
}

std::shared_ptr<WsPluginModel> WsPluginModel::copy() const
{
    // The registry creates an object of this model's actual class, so a derived model is copied as
    // its own kind.
    const auto other = std::static_pointer_cast<WsPluginModel>(ClassRegistry::infoOf(*this)->create());
    other->initWithRectInShelf({renderLocation(), unitSize()}, shelf());
    // Replaces the fresh identity from initWithRectInShelf(), so the copy has the same identity as
    // the original.
    other->setPluginIdentity(pluginIdentity());
    copyAttributesTo(*other);
    // Set directly and not through setPlugin(), which would add the control to the shelf again.
    // The copy only points at the control; ownsPlugin() stays false while the control names
    // another model as its own.
    other->m_plugin = m_plugin;
    return other;
}

void WsPluginModel::scaleBy(float factor)
{
    setRenderLocation(renderLocation() * factor);
    setUnitSize(unitSize() * factor);
}

void WsPluginModel::regenerateIdentity() { setPluginIdentity(std::make_shared<WsPluginIdentity>()); }

// Several models can point at one control after copy(). Only the one that the control names as its
// model may take it off a shelf or move it to another.
bool WsPluginModel::ownsPlugin() const { return m_plugin && m_plugin->pluginModel().get() == this; }

void WsPluginModel::setPlugin(WsPluginFactory* plugin)
{
    if (plugin == m_plugin)
        return;
    // Must be worked out before m_plugin changes, because ownsPlugin() looks at the current
    // m_plugin. A control that belongs to another model is left on the shelf.
    auto* old = ownsPlugin() ? m_plugin : nullptr;
    m_plugin = plugin;
    const auto shelf = this->shelf();
    // Add before removing: a shelf without controls leaves the stage.
    if (shelf && plugin)
        shelf->addPlugin(plugin);
    if (shelf && old)
        shelf->removePlugin(old);
}

void WsPluginModel::setShelf(const std::shared_ptr<WsShelf>& shelf)
{
    // The local pointer keeps the previous shelf alive until removePlugin() has run, even if
    // m_shelf held the last reference.
    const auto old = m_shelf.exchange(shelf);
    // The new shelf is stored even when this model does not own the control; only the shelves' own
    // contents are then left alone.
    if (shelf == old || !ownsPlugin())
        return;
    if (old)
        old->removePlugin(m_plugin);
    if (shelf)
        shelf->addPlugin(m_plugin);
}

WsStandardWorkspace* WsPluginModel::standardWorkspace() const
{
    return m_plugin ? m_plugin->standardWorkspace() : nullptr;
}

std::shared_ptr<WsAbstractNode> WsPluginModel::currentNode() const
{
    // standardWorkspace() is null without a control, so this test also protects the use of
    // m_plugin.
    return standardWorkspace() ? m_plugin->workspaceManager().currentNode() : nullptr;
}

// ---- A control that is deleted or copied ----

void WsPluginModel::archivePlugin()
{
    if (!m_plugin)
        return logText("Trying to archive plugin for undo when current plugin is nil.");
    const auto shelf = this->shelf();
    // Row, rotation and kind of shelf are noted while the shelf is still set, so that
    // unarchiveShelfIntoStandardWorkspace() can make a similar one later.
    m_sitsOnShelf = shelf && !shelf->isBackgroundShelf();
    m_shelfRow = shelf ? int(shelf->row()) : 0;
    m_shelfRotation = shelf ? shelf->rotationAngle() : 0;
    // Old bytes go first, since encodeWithCoder() would write them into the new archive if
    // encoding reaches this model.
    m_pluginData.clear();
    m_plugin->endEvent();
    KeyedArchiver archiver;
    archiver.encodeObjectForKey(self(m_plugin), "Plugin");
    m_pluginData = archiver.finishEncoding();
}

void WsPluginModel::archiveAndRemovePlugin()
{
    if (!m_plugin)
        return logText("Trying to archive and remove plugin for undo when current plugin is nil.");
    // The order matters. Archiving needs the control and its shelf, m_formerShelf must be noted
    // before the shelf is cleared, and setPlugin(nullptr) can take the control off the shelf only
    // while shelf() still returns it.
    archivePlugin();
    m_formerShelf = shelf();
    setPlugin(nullptr);
    setShelf(nullptr);
}

void WsPluginModel::archivePluginCopy()
{
    archivePlugin();
    // Only the pointer is dropped, without setPlugin(), so the live control stays on its shelf.
    // This suits a model made by copy(), which shares the control with its original.
    m_plugin = nullptr;
}

std::shared_ptr<WsPluginFactory> WsPluginModel::unarchivePluginInStandardWorkspace(WsStandardWorkspace& workspace)
{
    if (m_plugin) {
        logText("Trying to unarchive plugin when current plugin is not nil.");
        return nullptr;
    }
    // The delegate gives the decoding its stage, its shelves and this model. It is declared
    // outside the try block, so it outlives the unarchiver that refers to it.
    WsOpenGLStateDelegate delegate(workspace.workspaceManager());
    delegate.setStandardWorkspace(&workspace);
    delegate.setShelfManager(workspace.shelfManager().get());
    delegate.setPluginModel(this);
    try {
        // The bytes are used up by the attempt, even a failed one. A model whose control is live
        // again therefore no longer writes pluginData in encodeWithCoder().
        KeyedUnarchiver unarchiver(std::exchange(m_pluginData, {}));
        unarchiver.setDelegate(&delegate);
        const auto control = unarchiver.decodeObjectForKey<WsPluginFactory>("Plugin");
        if (control)
            control->didEnterWorkspace();
        return control;
    } catch (const ArchiveError& problem) {  // it may have come from the clipboard or a file
        logMessage("A screen control cannot be read: %s", problem.what());
        return nullptr;
    }
}

std::shared_ptr<WsShelf> WsPluginModel::unarchiveShelfIntoStandardWorkspace(WsStandardWorkspace& workspace) const
{
    auto& shelves = *workspace.shelfManager();
    // The former shelf is reused only on its own stage. On another stage, a control that stood on
    // a shelf gets one at the noted row and rotation, and any other control goes to the backing
    // shelf.
    if (m_formerShelf && m_formerShelf->standardWorkspace() == &workspace) {
        shelves.addShelf(m_formerShelf);
        return m_formerShelf;
    }
    return m_sitsOnShelf ? shelves.createShelfAtRowWithRotation(m_shelfRow, m_shelfRotation) : shelves.backingShelf();
}

std::shared_ptr<WsPluginFactory> WsPluginModel::unarchivePluginIntoShelfInStandardWorkspace(
    WsStandardWorkspace& workspace)
{
    if (m_plugin) {
        logText("Trying to unarchive undo plugin when current plugin is not nil.");
        return nullptr;
    }
    // The shelf is set before the control is decoded, so the model already has it when the
    // delegate hands the model over. With no control yet, setShelf() only stores it.
    setShelf(unarchiveShelfIntoStandardWorkspace(workspace));
    return unarchivePluginInStandardWorkspace(workspace);
}

// ---- Undo ----

UndoScope WsPluginModel::undoScope() const
{
    // A control that is not in a workspace gives a scope with a null document.
    return {standardWorkspace() && m_plugin->isInWorkspace() ? m_plugin->workspaceManager().document() : nullptr};
}

void WsPluginModel::performRegisterUndoWithInvocationAndName(
    Invocation invocation, const QString& actionName, const std::shared_ptr<WsAbstractNode>& node)
{
    // The step shares ownership of the model and takes no pointer to the control, because the
    // control may be archived and decoded anew before the undo runs.
    registerUndo([model = self(this), invocation, node] { model->undoInControl(invocation, node); }, actionName);
}

void WsPluginModel::undoInControl(const Invocation& invocation, const std::shared_ptr<WsAbstractNode>& node)
{
    if (!standardWorkspace())
        return;
    // A step with a node shows that node; one without a node switches the window to layout mode.
    // Both then select the control.
    if (node)
        performBothModeAction(node);
    else
        performLayoutModeAction();
    willReloadValues();
    // The change is made between the two reload calls, so the controller hears of it before and
    // after. The invocation has to register the opposite step itself, as the one in
    // setOverrideParent() does.
    invocation(*m_plugin);
    didReloadValues();
}

void WsPluginModel::registerSizeAndShapeUndo(
    const WsPluginPlaces& places, const QString& actionName, const std::vector<WsShelfUndoRecord>& shelves)
{
    if (!standardWorkspace())
        return;
    for (const auto& shelf : shelves)
        standardWorkspace()->shelfManager()->createUndoRowMovement(shelf);
    registerUndo([model = self(this), places, actionName] { model->revertPluginsToPointsAndSizes(places, actionName); },
        actionName);
}

void WsPluginModel::revertPluginsToPointsAndSizes(const WsPluginPlaces& places, const QString& actionName)
{
    if (standardWorkspace())
        standardWorkspace()->revertPluginDictForPluginModel(places, actionName, *this);
}

void WsPluginModel::performRevertPluginsToPointsAndSizes(const WsPluginPlaces& places, const QString& actionName)
{
    WsPluginFactory::Controls controls;
    // Places whose model has no control at the moment are left out.
    for (const auto& place : places)
        if (satisfied(place.model->plugin() != nullptr, "[anObject plugin]"))
            controls.push_back(self(place.model->plugin()));
    // Taken before the selection changes below, because each place also records whether its
    // control is selected. Registering these present places is what makes the revert itself
    // undoable.
    const auto before = m_plugin->undoDictionaryForSet(controls).places;
    performLayoutModeAction();  // selects this control alone
    registerSizeAndShapeUndo(before, actionName);
}

void WsPluginModel::performLayoutModeAction()
{
    if (!standardWorkspace())
        return;
    // A document may have no window; the control is selected all the same.
    if (auto* window = m_plugin->workspaceManager().document()->mainWindowController())
        window->setWindowMode(WsWindowMode::Layout);
    standardWorkspace()->selectForUndo(self(m_plugin));
}

void WsPluginModel::performBothModeAction(const std::shared_ptr<WsAbstractNode>& node)
{
    if (!standardWorkspace())
        return;
    m_plugin->workspaceManager().document()->showNode(node);
    standardWorkspace()->selectForUndo(self(m_plugin));
}

void WsPluginModel::willReloadValues()
{
    if (!standardWorkspace())
        return;
    m_plugin->controller()->willReloadValues();
    m_plugin->reloadAttributeDictionary();
}

void WsPluginModel::didReloadValues()
{
    if (standardWorkspace())
        m_plugin->controller()->didReloadValues();
}

void WsPluginModel::setOverrideParent(bool overrides)
{
    const auto node = currentNode();
    if (!node)
        return;
    const Key identity = pluginIdentity();
    // The old value makes the step reversible. Changing false to true registers a call with false;
    // when that runs, it reads true here and registers a call with true.
    const bool old = node->overrideParentMappingForIdentity(identity);
    performRegisterUndoWithInvocationAndName(
        [old](WsPluginFactory& control) { control.pluginModel()->setOverrideParent(old); }, tr("Override Parent"),
        node);
    node->engineNode()->parameterMappingMap()->setOverrideForKey(overrides, identity);
    // Read after the override is set, so these are the mappings that apply from now on, and each
    // one is announced.
    const auto mappings = node->effectiveParameterMappingsForPluginIdentity(identity);
    for (const auto& mapping : mappings)
        node->parameterMappingDidChangeForPluginIdentity(mapping, identity);
    if (mappings.empty())  // the inherited ones no longer apply
        node->parameterMappingDidChangeForPluginIdentity(nullptr, identity);
    m_plugin->reloadAttributeDictionary();
}

// ---- Archives ----

void WsPluginModel::encodeWithCoder(Coder& coder) const
{
    const auto shelf = this->shelf();
    coder.encodeObjectForKey(renderLocation(), "RenderLocation");
    coder.encodeObjectForKey(unitSize(), "UnitSize");
    coder.encodeObjectForKey(pluginIdentity(), "pluginIdentity");
    // A model without a shelf is written as standing on the panel, with the row that was last
    // noted in m_shelfRow.
    coder.encodeBoolForKey(!shelf || shelf->isBackgroundShelf(), "isOnPanel");
    coder.encodeIntForKey(shelf ? int(shelf->row()) : m_shelfRow, "shelfRow");
    // A shelf that was moved can lie between two rows, so its row number alone does not identify it.
    if (shelf)
        coder.encodeObjectForKey(shelf->uuidString(), "shelfUUID");
    // Bytes exist only while the control is archived, and the rotation is written only along with
    // them.
    if (!m_pluginData.isEmpty()) {
        coder.encodeObjectForKey(m_pluginData, "pluginData");
        coder.encodeFloatForKey(m_shelfRotation, "shelfRotation");
    }
}

std::shared_ptr<WsShelf> WsPluginModel::decodeShelf(Coder& coder) const
{
    auto* shelves = stageOfCoder(coder).shelfManager();
    // Without a shelf manager there is nothing to fall back on, so reading stops with an error
    // instead of leaving the model without a shelf.
    if (!shelves)
        throw ArchiveError(QStringLiteral("The archive is damaged: a screen control has no shelf to stand on."));
    if (coder.decodeBoolForKey("isOnPanel"))
        return shelves->backingShelf();
    // The UUID is tried before the row, so controls from one shelf find the same shelf again. Only
    // if no shelf has it is one created at the row, and an archive without the isOnPanel key falls
    // back to the backing shelf.
    if (const auto shelf = shelves->shelfWithUUID(coder.decodeObjectForKey("shelfUUID").toString()))
        return shelf;
    return coder.containsValueForKey("isOnPanel") ? shelves->createShelfAtRow(decodeShelfRow(coder))
                                                  : shelves->backingShelf();
}

std::shared_ptr<Object> WsPluginModel::initWithCoder(Coder& coder)
{
    const auto rect = decodeRect(coder);
    // An impossible place gives up this one object by returning null, while a missing identity
    // below throws an ArchiveError.
    if (!isPlausible(rect)) {
        logText("The place or size of a screen control is no number that a stage can have.");
        return nullptr;
    }
    setRenderLocation(rect.topLeft());
    // Each side is raised to at least 1, so a size of 0 by 3 becomes 1 by 3.
    setUnitSize(rect.size().expandedTo({1, 1}));
    setPluginIdentity(coder.decodeObjectForKey<WsPluginIdentity>("pluginIdentity"));
    if (!pluginIdentity())
        throw ArchiveError(QStringLiteral("The archive is damaged: a screen control has no identity."));
    setShelf(decodeShelf(coder));

    if (coder.containsValueForKey("pluginData")) {
        m_pluginData = coder.decodeObjectForKey("pluginData").toByteArray();
        m_shelfRow = decodeShelfRow(coder);
        const float rotation = coder.decodeFloatForKey("shelfRotation");
        // NaN or an infinite angle is replaced by the default, so that a shelf created from it
        // later has a usable rotation.
        m_shelfRotation = std::isfinite(rotation) ? rotation : WsShelf::defaultRotationAngle;
    }
    return self(this);
}
