/*
 * Turns the bytes of a layout archive into a set of new model objects and back, and can rescale
 * such a set to the default view size. Reading first unwraps the data and settles the version,
 * possibly by asking the user, and only then decodes objects. The view state has to come before
 * the workspace, because its size defines the stage against which the delegate checks each decoded
 * control. Damage travels as an ArchiveError up to the public reader, which turns it into an error
 * text, while a refusal is an empty result without text.
 */
#include "corvina/Source/Workspace/Standard/Layout/LayoutArchive.h"

#include <QCoreApplication>
#include <cmath>

#include "corvina/Source/Controllers/Document/FileVersion.h"
#include "corvina/Source/Engine/WsLayoutProxyEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsMapping.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/ui/Alert.h"

namespace {

// Gives the free functions here a tr() whose translations are looked up in the context
// "WsWorkspaceManager".
struct Texts {
    Q_DECLARE_TR_FUNCTIONS(WsWorkspaceManager)
};

// Archives up to this version have their direct mappings decoded as translating ones; see
// decodeLayout().
constexpr int lastVersionWithDirectMappings = 2;

bool confirmVersion(int version)
{
    const int current = WsWorkspaceManager::version();
    const auto fate = openFileVersion(version, current, current);
    // There are three outcomes: a layout that is too new is refused with an alert, one that opens
    // passes silently, and anything else is left to the user. Both alerts are modal, so decoding
    // waits for the answer.
    if (fate == FileFate::IsTooNew) {
        Alert(Alert::Warning, Texts::tr("Can't open Layout"),
            Texts::tr("The layout you are trying to import was created with an newer version of Corvina and cannot be "
                      "imported. Please recreate your layout."))
            .runModal();
        return false;
    }
    if (fate == FileFate::Opens)
        return true;
    Alert question(Alert::Warning, Texts::tr("Layout created with newer version of Corvina."),
        Texts::tr("This layout was created using a newer version of Corvina. It may not play or behave as intended "
                  "using your current version of Corvina. We recommend that you update Corvina to the latest version "
                  "to use and edit this layout."));
    question.setButtons(Texts::tr("Open"), Texts::tr("Cancel"));
    return question.runModal() == Alert::Default;
}

// Leaves out controls that nobody could see or reach.
class LayoutDelegate : public WsOpenGLStateDelegate {
public:
    using WsOpenGLStateDelegate::WsOpenGLStateDelegate;

    QVariant didDecodeObject(const QVariant& object) override
    {
        const auto control = objectIn<WsPluginFactory>(object);
        // Objects that are not controls pass unchanged. A control that is partly on the stage
        // stays, but one that merely touches its edge does not intersect it: on a stage 64 blocks
        // wide, a control that starts at x = 64 is dropped.
        if (!control || stage.intersects(control->unitRect()))
            return object;
        logMessage(
            "The screen control %s is left out, as it lies outside the stage.", qPrintable(control->description()));
        control->teardown();
        return {};
    }

    // Must be set before the workspace is decoded. An empty rectangle intersects nothing, so every
    // control would be left out.
    QRectF stage;  // in blocks
};

std::shared_ptr<WsViewState> decodeViewState(Coder& coder)
{
    if (coder.containsValueForKey("viewState"))
        return coder.decodeObjectForKey<WsViewState>("viewState");
    // Older layouts store the two values separately. Both are checked, as they determine the
    // stage; a comparison with NaN is false, so NaN is refused too. Null makes decodeLayout()
    // report an incomplete layout.
    const auto size = coder.decodeObjectForKey("TargetScreenSize").toSizeF();
    const float blockSize = coder.decodeFloatForKey("BuildingBlockSize");
    const auto isLength = [](double length) { return length >= 1 && length <= 100'000; };
    if (!isLength(size.width()) || !isLength(size.height()) || !isLength(blockSize))
        return nullptr;
    const auto viewState = make<WsViewState>();
    viewState->setViewSize(size);
    viewState->setBuildingBlockSize(blockSize);
    return viewState;
}

// The screen controls of a layout never choose patches by themselves.
void removeActionMappings(WsReversingHierarchicalDictionary& map)
{
    for (const auto& identity : map.allKeys()) {
        for (const auto& mapping : objectsIn<WsMapping>(map.objectsForKey(identity))) {
            if (mapping->kind() != WsMapping::Kind::Action)
                continue;
            logMessage("Removing action mapping for identity %s from layout proxy mappings",
                qPrintable(identity.description()));
            // The index is looked up anew for each removal, because the mappings behind a removed
            // one move up: of two actions at 1 and 2, the second is at 1 once the first is gone.
            map.removeObjectAtIndexForKey(size_t(map.objectsForKey(identity).indexOf(variantOf(mapping))), identity);
        }
    }
}

// Older layouts have no node, but store its mappings and settings separately.
std::shared_ptr<WsLayoutProxyEngine> decodeProxyEngineNode(Coder& coder)
{
    const bool hasNode = coder.containsValueForKey("proxyEngineNode");
    const auto node =
        hasNode ? coder.decodeObjectForKey<WsLayoutProxyEngine>("proxyEngineNode") : make<WsLayoutProxyEngine>();
    // This happens if the archive has the key but its value does not decode to a node. The layout
    // then counts as incomplete, instead of silently starting with an empty node.
    if (!node)
        return nullptr;
    const auto stored = hasNode ? node->parameterMappingMap()
                                : coder.decodeObjectForKey<WsReversingHierarchicalDictionary>("parameterMappingMap");
    if (stored) {
        // The action mappings are removed from a copy, which then replaces the node's map, whether
        // the original came from the node or from its own key.
        const auto mappings = std::static_pointer_cast<WsReversingHierarchicalDictionary>(stored->copy());
        removeActionMappings(*mappings);
        node->setParameterMappingMap(mappings);
    }
    if (coder.containsValueForKey("PluginStateData"))
        node->setUIPluginDataDictionary(coder.decodeObjectForKey("PluginStateData").value<Dictionary>());
    return node;
}

QByteArray withoutWrapper(const QByteArray& data)
{
    // Some archives hold the real layout as a byte array inside an outer archive, recognised by
    // its "VersionLayout" key. Other data is returned as it is.
    KeyedUnarchiver outer(data);
    return outer.containsValueForKey("VersionLayout") ? outer.decodeObjectForKey("liveModePlacement").toByteArray()
                                                      : data;
}

std::optional<WsLayout> decodeLayout(const QByteArray& data, WsWorkspaceManager& manager)
{
    WsLayout layout;  // declared first: the stage must outlive the other objects of the archive
    LayoutDelegate delegate(manager);
    KeyedUnarchiver unarchiver(withoutWrapper(data));
    unarchiver.setDelegate(&delegate);
    const int version = unarchiver.decodeIntForKey("HardwareVersion");
    if (!confirmVersion(version))
        return std::nullopt;
    // Class names must be redirected before the first object is decoded, since the unarchiver
    // picks the class by the stored name. Version 2 still gets this replacement, version 3 does
    // not.
    if (version <= lastVersionWithDirectMappings)
        unarchiver.setClassForClassName(
            ClassRegistry::find("WsTranslatingMIDIParameterMapping"), "WsDirectMIDIParameterMapping");
    unarchiver.setClassForClassName(ClassRegistry::infoOf<WsStandardWorkspace>(), "WsGLPlacement");

    layout.hardwareSetup = unarchiver.decodeObjectForKey<WsHardwareSetup>("HardwareSetup");
    layout.proxyEngineNode = decodeProxyEngineNode(unarchiver);
    layout.viewState = decodeViewState(unarchiver);
    if (layout.viewState) {
        // The stage is the view size converted to blocks, the unit of the controls' rectangles.
        delegate.stage.setSize(layout.viewState->scaledSizeForSize(layout.viewState->viewSize()));
        layout.workspace = unarchiver.decodeObjectForKey<WsStandardWorkspace>("OnScreenObjects");
    }
    // A missing view state is caught here as well, because the workspace is then not decoded and
    // stays null.
    if (!layout.hardwareSetup || !layout.proxyEngineNode || !layout.workspace)
        throw ArchiveError(Texts::tr("The layout is incomplete."));
    return layout;
}

}  // namespace

std::optional<WsLayout> readLayoutArchive(const QByteArray& data, WsWorkspaceManager& manager, QString* error)
{
    try {
        return decodeLayout(data, manager);
    } catch (const ArchiveError& problem) {
        // A caller may pass null if it does not need the text. After a refusal the text is left
        // untouched, so it should be empty beforehand to tell the two cases apart.
        if (error)
            *error = problem.text();
        return std::nullopt;
    }
}

// Writes only the present form, with a node and a view state, under the same keys that
// decodeLayout() reads.
QByteArray writeLayoutArchive(const WsLayout& layout)
{
    KeyedArchiver archiver;
    archiver.encodeIntForKey(WsWorkspaceManager::version(), "HardwareVersion");
    archiver.encodeObjectForKey(layout.hardwareSetup, "HardwareSetup");
    archiver.encodeObjectForKey(layout.proxyEngineNode, "proxyEngineNode");
    archiver.encodeObjectForKey(layout.viewState, "viewState");
    archiver.encodeObjectForKey(layout.workspace, "OnScreenObjects");
    return archiver.finishEncoding();
}

void convertToStandardResolution(const WsLayout& layout)
{
    const auto size = layout.viewState->viewSize();
    const auto standard = WsViewState::defaultViewSize();
    // The proportions are compared as floats, so that rounding in the last digits of a double does
    // not prevent scaling. The view state must not be null; readLayoutArchive() ensures that for
    // the layouts it returns.
    if (size == standard || float(size.width() / size.height()) != float(standard.width() / standard.height()))
        return;
    // If the default width were 1024, a layout 2048 wide would get the factor 0.5, and a shelf at
    // row 20 would move to row 10.
    const auto factor = float(standard.width() / size.width());
    for (const auto& shelf : layout.workspace->shelfManager()->shelves())
        if (!shelf->isBackgroundShelf())
            shelf->_setRow(shelf->row() * factor);
    for (const auto& control : layout.workspace->viewObjects())
        control->pluginModel()->scaleBy(factor);
    // The background plates are kept apart from the controls, in the plugin groups, and need the
    // same factor to stay aligned with them.
    for (const auto& plate : layout.workspace->pluginGroups()->backgroundObjectsSet())
        plate->pluginModel()->scaleBy(factor);
    // Set after the factor has been computed from the old size. A second call finds the default
    // size and returns early, so nothing is scaled twice.
    layout.viewState->setViewSize(standard);
    layout.viewState->setRescaleTextFactor(factor);
}
