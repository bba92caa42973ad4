// Copies of screen controls: written for the clipboard, drags and grouped controls, and pasted.
#include <algorithm>
#include <cmath>

#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"
#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"
#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsOpenGLStateDelegate.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelfManager.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/base/Log.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"
#include "platform/model/undo/UndoManager.h"
#include "platform/model/values/GeometryText.h"

// ---- Writing ----

WsStandardWorkspace::Controls WsStandardWorkspace::encodingGroupFromSelection() const
{
    // The loop walks the selection and not this list, so adding to the list cannot disturb the
    // walk. Objects held by a selected plate are added unless they are present already. A plate
    // that gets in this way is not searched for held objects of its own.
    auto group = keyPluginElementsSet();
    for (const auto& control : keyPluginElementsSet())
        if (control->isBackgroundObject() && control->constrainedResize())
            for (const auto& held : control->holdingPlugins())
                if (std::ranges::count(group, held) == 0)
                    group.push_back(held);
    return group;
}

QByteArray WsStandardWorkspace::encodedArchiveForCopyingTarget(const Control& target)
{
    // The target settles which shelf is copied: controls of the group that stand on another shelf
    // than the target are left out of the archive.
    return encodedArchiveForCopyingFromElementsTargetPlugin(encodingGroupFromSelection(), target);
}

QByteArray WsStandardWorkspace::encodedArchiveFromSelectedGroup()
{
    // The first selected control that lies on a background object decides the group, and later
    // ones are not looked at. Without such a control, the result is an empty array.
    for (const auto& control : keyPluginElementsSet()) {
        const auto plate = backgroundObjectForPlugin(*control);
        if (!plate)
            continue;
        // Setting the flag must not leave an undo step, because the user asked for a copy and not
        // for a change. The plate keeps the flag afterwards, so encodingGroupFromSelection() also
        // takes the held controls along when the plate itself is selected.
        const UndoRegistrationDisabled withoutUndo(undoManager());
        plate->setConstrainedResize(true);
        auto group = plate->holdingPlugins();
        group.push_back(plate);
        return encodedArchiveForCopyingFromElementsTargetPlugin(group);
    }
    return {};
}

QByteArray WsStandardWorkspace::encodedArchiveForCopyingFromElementsTargetPlugin(
    const Controls& elements, const Control& target)
{
    const EditingLock betweenTicks(*this);
    auto controls = elements;
    // The order in the archive is the order in which pasteControls() makes the controls. The sort
    // is stable, so controls with equal places keep the order in which they came.
    std::ranges::stable_sort(controls, [](auto& a, auto& b) { return a->sortByRenderLocation(*b) < 0; });
    // Without a target, the first control in sorted order gives the shelf. An empty group without
    // a target gives a null shelf and an archive with an empty list, which pasteControls() refuses
    // as damaged.
    const auto shelf = target ? target->shelf() : controls.empty() ? nullptr : controls.front()->shelf();
    const bool sitsOnShelf = shelf && !shelf->isBackgroundShelf();
    // Remembered so that a paste with retained identity can put the same shelf object back. The
    // offset returns to zero, so the steps of repeated pastes begin anew for this copy.
    m_dragging->copiedShelf = shelf;
    m_dragging->pasteOffsetLocation = {};

    QVariantList copies, metaData;
    QRectF rect;
    for (const auto& control : controls) {
        // One archive describes one shelf, with one row and one angle, so controls from elsewhere
        // cannot go into it.
        if (control->shelf() != shelf)
            continue;
        // The preparation for the archive is done on a copy of the model, and the place is read
        // from that copy afterwards.
        const auto model = control->pluginModel()->copy();
        model->archivePluginCopy();
        const QRectF place(model->renderLocation(), model->unitSize());
        const auto identity = control->identity();
        QVariantMap copy {{"Rect", textOfRect(place)}, {"PluginModel", variantOf(model)}};
        // This entry and the ones below are written just when there is something to store, and
        // pasteControl() tests for each before it uses it.
        if (const auto settings = m_workspaceManager->dictForIdentity(identity))
            copy["Attributes"] = variantOf(settings->copy());
        const auto setup = m_workspaceManager->hardwareSetup();
        if (const auto controller = setup->uncheckedControllerForPluginIdentity(identity))
            copy["WsController"] = QVariant::fromValue(*controller);
        // The presence of the output entry also stands for the enabled setting: pasteControl()
        // turns the setting on when it finds the entry. A controller that is assigned while
        // sending is off is therefore not copied.
        const bool sendsValue =
            setup->globalSettingValueForKeyAndIdentity(WsHardwareSetup::outputEnabledSetting, identity).toBool();
        if (const auto output = setup->uncheckedOutputControllerForPluginIdentity(identity); sendsValue && output)
            copy["WsOutputController"] = QVariant::fromValue(*output);
        if (const auto mappings = m_workspaceManager->parameterMappingMap()->objectsForKey(identity);
            !mappings.isEmpty())
            copy["Mappings"] = mappings;
        copies.append(copy);
        metaData.append(control->objectType());
        // A null rectangle does not count in a union, so the first control sets the bounds. Places
        // at (10, 20) of 30 by 10 and at (50, 5) of 10 by 10 give (10, 5) of 50 by 25.
        rect |= place;
    }
    try {
        KeyedArchiver archiver;
        // The row and angle are written for a real shelf alone. The paste reads SitsOnShelf first,
        // and asks for the row just when that is true.
        if (sitsOnShelf) {
            archiver.encodeIntForKey(int(shelf->row()), "ShelfRow");
            archiver.encodeFloatForKey(shelf->rotationAngle(), "ShelfAngle");
        }
        archiver.encodeBoolForKey(sitsOnShelf, "SitsOnShelf");
        archiver.encodeObjectForKey(copies, "keyPluginElementsSet");
        archiver.encodeObjectForKey(textOfRect(rect), "keyPluginElementsRect");
        archiver.encodeObjectForKey(metaData, "MetaData");
        return archiver.finishEncoding();
    } catch (const ArchiveError& problem) {
        // A failure gives an empty array, but the remembered shelf and the paste offset have been
        // changed by then.
        logMessage("Screen controls cannot be copied: %s", problem.what());
        return {};
    }
}

// ---- Pasting ----

namespace {

// The offset nearest to `offset` that keeps the rectangle on the stage, if it fits there.
QPointF offsetWithinStage(const QRectF& rect, const QPointF& offset, const QSizeF& stage)
{
    // For a span from 80 to 95 and an end of 100.5, an offset of 10 becomes 5, and an offset of
    // -90 becomes -80. The lower limit is applied last: a span from 0 to 120 does not fit, and
    // gets 0, so it begins at the edge and sticks out at the far end.
    const auto limited = [](double offset, double low, double high, double end) {
        return std::max(std::min(offset, std::floor(end) - high), -low);
    };
    return {limited(offset.x(), rect.left(), rect.right(), stage.width()),
        limited(offset.y(), rect.top(), rect.bottom(), stage.height())};
}

// Scope guard: removes the shelves that were added while it lives and that got no controls.
class NewShelves {
public:
    // The list is a snapshot from before the paste. The manager is held by reference and must
    // outlive the guard.
    explicit NewShelves(WsShelfManager& manager) : m_manager(manager), m_before(manager.shelves()) {}
    ~NewShelves()
    {
        for (const auto& shelf : m_manager.shelves())
            if (std::ranges::count(m_before, shelf) == 0 && !shelf->containsPlugins())
                m_manager.removeShelf(shelf);
    }
    NewShelves(const NewShelves&) = delete;

    // True for a shelf that was absent when the guard was made, which includes a removed shelf
    // that addShelf() has put back since.
    bool contains(const std::shared_ptr<WsShelf>& shelf) const { return std::ranges::count(m_before, shelf) == 0; }

private:
    WsShelfManager& m_manager;
    const WsShelfManager::Shelves m_before;
};

// Tilts a shelf for a paste. keep() registers undo for the tilt; without it, the destructor restores the angle.
class TiltForPaste {
public:
    ~TiltForPaste()
    {
        // A null shelf means that nothing was tilted or that keep() was called. Otherwise the
        // paste was refused or threw, and the angle goes back without an undo step.
        if (m_shelf)
            m_shelf->_setTrueRotationAngle(m_before);
    }

    void tilt(const std::shared_ptr<WsShelf>& shelf, float rotationAngle)
    {
        m_shelf = shelf;
        // The old angle has to be read before the new one is set. One object remembers a single
        // shelf.
        m_before = shelf->trueRotationAngle();
        shelf->setRotationAngle(rotationAngle);
    }
    void keep(WsShelfManager& manager)
    {
        // Clearing the member disarms the destructor, even if no undo is registered below.
        const auto shelf = std::exchange(m_shelf, nullptr);
        // The undo step is tied to the model of a control on the shelf, so an empty shelf gets
        // none. pasteControls() calls this before it adds controls, so they do not count here.
        if (shelf && shelf->containsPlugins() && shelf->trueRotationAngle() != m_before)
            manager.createUndoRotation({shelf->plugins().front()->pluginModel(), m_before});
    }

private:
    std::shared_ptr<WsShelf> m_shelf;
    float m_before = 0;
};

// The shelf for controls that stand on one: the chosen one, the one that they come from, or a new one. Null if that
// would lie outside the stage.
std::shared_ptr<WsShelf> shelfForPaste(Coder& archive, const WsStandardWorkspace::PastePlace& place,
    const WsStandardWorkspace& stage, const std::shared_ptr<WsShelf>& copied, const NewShelves& newShelves,
    TiltForPaste& tilt)
{
    auto& shelves = *stage.shelfManager();
    const int ownRow = archive.decodeIntForKey("ShelfRow");
    // A chosen shelf is used as it stands: the archived row and angle are not applied to it.
    if (place.inShelf && !place.inShelf->isBackgroundShelf())
        return place.inShelf;
    // The remembered shelf may belong to another copy than this archive, or may have been moved
    // since. It is put back just if it belongs to this stage and its row is the archived one;
    // otherwise a shelf is found by row.
    if (place.retainIdentity && copied && !copied->isBackgroundShelf() && copied->standardWorkspace() == &stage
        && int(copied->row()) == ownRow) {
        shelves.addShelf(copied);
        return copied;
    }
    // Repeated pastes step by two rows for each unit of the vertical offset. From row 10, the
    // offsets -2 and -4 give the rows 6 and 2; -6 would give -2, which is refused below, and the
    // caller then resets the offset.
    const double row = place.retainIdentity
        ? ownRow
        : place.shelfRow.value_or(std::rint(float(ownRow) + 2 * float(place.offsetLocation.y())));
    // The range is tested before the conversion to int, which would be undefined for a value that
    // does not fit.
    if (row < 0 || row >= stage.unitSize().height())
        return nullptr;
    const auto shelf = shelves.createShelfAtRow(int(row));
    // With retained identity, a shelf that was there before the paste keeps its angle, for the
    // sake of the controls on it. The other pastes take over the archived angle in either case.
    if (archive.containsValueForKey("ShelfAngle") && (!place.retainIdentity || newShelves.contains(shelf)))
        tilt.tilt(shelf, archive.decodeFloatForKey("ShelfAngle"));
    return shelf;
}

}  // namespace

WsStandardWorkspace::Controls WsStandardWorkspace::addObjectsFromEncodedData(
    const QByteArray& data, const PastePlace& place, QString* error)
{
    // This return leaves the caller's error text untouched. The later paths write to it.
    if (!viewState()->isInLayoutState())
        return {};
    Controls pasted;
    QString problem;
    try {
        // Both guards end with this block, before selectionChanged() is called below. If the
        // archive throws, the assignment does not happen and the result stays empty.
        const MultiPluginElementOp quiet(*this);
        const EditingLock betweenTicks(*this);
        pasted = pasteControls(data, place, problem);
    } catch (const ArchiveError& damage) {
        logMessage("Copied screen controls cannot be read: %s", damage.what());
        problem = damage.text();
    }
    // Success stores a null text, which clears an earlier problem. A text can also come with a
    // non-empty result, when some of the controls were left out.
    if (error)
        *error = problem;
    if (!pasted.empty())
        selectionChanged();
    return pasted;
}

WsStandardWorkspace::Controls WsStandardWorkspace::pasteControls(
    const QByteArray& data, PastePlace place, QString& problem)
{
    auto& shelves = *m_shelfManager;
    // Declared before the tilt, and so destroyed after it: a refused paste first restores the
    // angle, and then removes the new shelf if it is empty.
    const NewShelves newShelves(shelves);
    // The delegate is declared before the unarchiver that refers to it, so it outlives it, and it
    // gets its stage and shelves before objects are decoded.
    WsOpenGLStateDelegate delegate(*m_workspaceManager);
    delegate.setStandardWorkspace(this);
    delegate.setShelfManager(&shelves);
    KeyedUnarchiver unarchiver(data);
    unarchiver.setDelegate(&delegate);

    TiltForPaste tilt;
    auto shelf = shelves.backingShelf();
    if (unarchiver.decodeBoolForKey("SitsOnShelf")) {
        shelf = shelfForPaste(unarchiver, place, *this, m_dragging->copiedShelf, newShelves, tilt);
        if (!shelf) {
            m_dragging->pasteOffsetLocation = {};
            return {};
        }
        shelf->calculateDropSpotsTransformMatrix(calcDisplayMatrix(), true, {}, false);
    }
    // A missing or unreadable value also becomes an empty list here, and is reported in the same
    // way.
    const auto elements = unarchiver.decodeObjectForKey("keyPluginElementsSet").toList();
    if (elements.isEmpty())
        throw ArchiveError(QStringLiteral("The archive is damaged: it holds no screen controls."));
    // If the cut was undone, the same controls exist again, and the copy would cover them.
    if (place.retainIdentity && std::ranges::any_of(elements, [this](const QVariant& element) {
            const auto model = objectIn<WsPluginModel>(element.toMap()["PluginModel"]);
            return model && pluginForIdentity(model->pluginIdentity());
        })) {
        // The place is a copy of the caller's, and the flag is now off, so the second pass cannot
        // come here again. It decodes the archive anew, with the shelf chosen by the rules for new
        // controls.
        place.retainIdentity = false;
        return pasteControls(data, place, problem);
    }
    auto rect = rectFromText(unarchiver.decodeObjectForKey("keyPluginElementsRect").toString());
    // On a real shelf the offset has gone into the row already, and retained controls return to
    // their old place. Elsewhere, the first case limits the offset to the stage. The second leaves
    // it unlimited, so that a row of repeated pastes runs into the edge and is refused below.
    if (shelf->isBackgroundShelf() && !place.retainIdentity) {
        if (!place.resetToCenterIfOutsideBounds)
            place.offsetLocation = offsetWithinStage(rect, place.offsetLocation, unitSize());
        else if (!encloses({{0, 0}, unitSize()}, rect))  // the copy comes from a stage of other proportions
            place.offsetLocation += offsetWithinStage(rect, {}, unitSize());
        rect.translate(place.offsetLocation);
    }
    // An existing shelf may have room for its present controls, but not for deeper ones.
    if (place.resetToCenterIfOutsideBounds && !shelf->isBackgroundRectInBounds(rect)) {
        // No control has been added or deselected yet, so the guards can take back what was done.
        // The next paste starts from a zero offset.
        m_dragging->pasteOffsetLocation = {};
        return {};
    }

    // The last refusal of the whole paste is behind, so the tilt may stay.
    tilt.keep(shelves);
    // Taken before the selection is cleared, because undo has to bring it back.
    const auto selectedBefore = keyPluginElementsSet();
    removeAllKeyPluginElements();
    Controls pasted;
    for (const auto& element : elements)
        if (auto control = pasteControl(element.toMap(), shelf, place, problem))
            pasted.push_back(std::move(control));
    // The controls are handled together, once they all exist, because their positions relative to
    // one another decide the order of assignment.
    if (place.asMetaObject)
        assignDefaultControllers(pasted);
    if (!pasted.empty())
        registerModelUndo(&WsStandardWorkspace::selectModelItemsAgain, selectedBefore, tr("Add Screen Control"));
    addViewItems(pasted);
    lockedRegroupBackgroundObjects();
    return pasted;
}

WsStandardWorkspace::Control WsStandardWorkspace::pasteControl(
    const QVariantMap& element, const std::shared_ptr<WsShelf>& shelf, const PastePlace& place, QString& problem)
{
    // There is one text for the whole paste: several damaged controls give a single message, and
    // the others are still pasted.
    const auto leaveOut = [&] {
        problem = QStringLiteral("A screen control is damaged, and is left out.");
        return nullptr;
    };
    const auto model = objectIn<WsPluginModel>(element["PluginModel"]);
    // A model that has a control already cannot get a second one.
    if (!model || model->plugin())
        return leaveOut();
    const auto setup = m_workspaceManager->hardwareSetup();
    // This must come before the control is made, since its identity is read further down as the
    // key for mappings, controllers and attributes.
    if (setup->pluginIdentityExists(model->pluginIdentity()))  // identities must be unique
        model->regenerateIdentity();
    // Retained controls keep the archived shelf and place. On a real shelf, just the shelf is set,
    // as the offset has served to choose the row.
    if (!place.retainIdentity) {
        model->setShelf(shelf);
        if (shelf->isBackgroundShelf())
            model->setRenderLocation(model->renderLocation() + place.offsetLocation);
    }
    // A control wholly outside the stage is dropped without a message. Touching the edge is not
    // enough: on a stage 100 wide, a control at 100 is dropped, and one at 99.5 stays.
    if (!QRectF({0, 0}, unitSize()).intersects({model->renderLocation(), model->unitSize()}))
        return nullptr;
    auto control = model->unarchivePluginInStandardWorkspace(*this);
    if (!control)
        return leaveOut();

    const auto identity = control->identity();
    const auto mappings = objectsIn<WsMapping>(element["Mappings"]);
    // For a meta object, the archived mappings are taken over by a WsPSSPlugin alone, and archived
    // controllers by none: assignDefaultControllers() provides those.
    if (!mappings.empty() && (!place.asMetaObject || std::dynamic_pointer_cast<WsPSSPlugin>(control)))
        m_workspaceManager->parameterMappingMap()->setObjectsForKey(listOf(mappings), identity);
    if (const auto controller = element["WsController"]; !place.asMetaObject && controller.canConvert<WsController>())
        setup->setPluginIdentityForController(identity, controller.value<WsController>());
    if (const auto output = element["WsOutputController"]; !place.asMetaObject && output.canConvert<WsController>()) {
        setup->setGlobalSettingKeyWithValueAndIdentity(WsHardwareSetup::outputEnabledSetting, true, identity);
        setup->setPluginIdentityForOutputController(identity, output.value<WsController>());
    }
    if (const auto settings = objectIn<WsMaskedDictionary>(element["Attributes"])) {
        // The dictionary has to be stored under the identity before the control is told to reload
        // it.
        m_workspaceManager->setDictForIdentity(settings, identity);
        control->reloadAttributeDictionary();
    }
    return control;
}

// From the left to the right.
void WsStandardWorkspace::assignDefaultControllers(Controls controls)
{
    // The right edge decides, and the bottom edge settles ties: of two controls that end at 40,
    // the one with bottom 20 comes before the one with bottom 30. The list is a copy, so the
    // caller's order stays.
    std::ranges::stable_sort(controls, {}, [](const Control& control) {
        const auto rect = control->unitRect();
        return std::pair(rect.right(), rect.bottom());
    });
    for (const auto& control : controls) {
        const auto mixerControl = std::dynamic_pointer_cast<WsPMixerPlugin>(control);
        const auto item = mixerControl ? mixerControl->mixerItem() : nullptr;
        // The question is put to one control at a time, after the earlier ones have their
        // assignment. Controls without a mixer item or without a default are passed over.
        const auto controller = item ? item->defaultController() : std::nullopt;
        if (!controller)
            continue;
        m_workspaceManager->createAssignmentForPluginIdentityAndControllerOutputController(
            control->identity(), *controller);
        item->learnedController(*controller);
    }
}

WsStandardWorkspace::Controls WsStandardWorkspace::addObjectsFromEncodedDataRetainIdentity(
    const QByteArray& data, bool retainIdentity, QString* error)
{
    // The steps add up: the first paste after a copy uses (2, -2), the second (4, -4). A paste
    // with retained identity counts too; it needs the offset if its controls turn out to exist and
    // it falls back to new identities.
    m_dragging->pasteOffsetLocation += {2, -2};
    return addObjectsFromEncodedData(
        data, {.retainIdentity = retainIdentity, .offsetLocation = m_dragging->pasteOffsetLocation}, error);
}
