// Grouping, aligning and distributing the selected controls, and finding those that overlap.
#include <QPolygonF>
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsAlignment.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Standard/Selection/Overlaps.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspaceParts.h"
#include "platform/model/undo/UndoManager.h"

namespace {

using Controls = WsPluginFactory::Controls;

double startOf(const QRectF& rect, Qt::Orientation axis) { return axis == Qt::Horizontal ? rect.x() : rect.y(); }

double lengthOf(const QRectF& rect, Qt::Orientation axis)
{
    return axis == Qt::Horizontal ? rect.width() : rect.height();
}

// Sorts controls by their far edges along the axis, and then by those across it.
Controls inDistributionOrder(Controls controls, Qt::Orientation axis)
{
    // A control from 10 to 30 comes before one from 0 to 50, as its far edge is nearer. The stable
    // sort keeps controls with equal edges in the order of the selection.
    std::ranges::stable_sort(controls, {}, [axis](const auto& control) {
        const auto rect = control->unitRect();
        return axis == Qt::Horizontal ? std::pair(rect.right(), rect.bottom()) : std::pair(rect.bottom(), rect.right());
    });
    return controls;
}

void placeAlong(WsPluginFactory& control, Qt::Orientation axis, double position, const QString& undoName)
{
    // Starts from the present location, so the coordinate across the axis is carried over.
    auto location = control.renderLocation();
    (axis == Qt::Horizontal ? location.rx() : location.ry()) = position;
    control.standardWorkspace()->setPluginModelToRenderLocationUndoString(
        control.pluginModel(), withoutRoundingError(location), undoName);
}

}  // namespace

// ---- Groups ----

bool WsStandardWorkspace::isGrouped() const
{
    // A mixed selection makes both this and isUngrouped true. A control that lies on an
    // unconstrained plate, selected without the plate, makes neither true, and so does an empty
    // selection.
    return std::ranges::any_of(keyPluginElementsSet(), [this](const Control& control) {
        const auto plate = backgroundObjectForPlugin(*control);
        return plate && plate->constrainedResize();
    });
}

bool WsStandardWorkspace::isUngrouped() const
{
    return std::ranges::any_of(keyPluginElementsSet(), [this](const Control& control) {
        const auto plate = backgroundObjectForPlugin(*control);
        return !plate || (plate == control && !plate->constrainedResize());
    });
}

bool WsStandardWorkspace::itemsFromMultipleShelvesSelected() const
{
    const auto selected = keyPluginElementsSet();
    // With an empty selection the predicate does not run, so the first element is not read.
    return std::ranges::any_of(
        selected, [&](const Control& control) { return control->shelf() != selected[0]->shelf(); });
}

void WsStandardWorkspace::setGrouped(bool isGrouped)
{
    // This is a copy, because grouping changes the selection while it still works through the
    // original controls.
    if (const auto selected = keyPluginElementsSet(); !selected.empty()) {
        const EditingLock lock(*this);
        if (isGrouped)
            _groupObjects(selected);
        else
            _ungroupObjects(selected);
        lockedRegroupBackgroundObjects();  // others may lie on the plate too
        setUpdateMatrix();  // handles and outlines differ in groups
    }
    // Runs after the editing lock has gone out of scope, and for an empty selection too.
    selectionChanged();
}

void WsStandardWorkspace::_ungroupObjects(const Controls& controls)
{
    for (const auto& control : controls) {
        // Once a plate is released, further controls on it fail this test, so a plate with several
        // selected members is changed once. The undo name is set just when something was released.
        if (const auto plate = backgroundObjectForPlugin(*control); plate && plate->constrainedResize()) {
            plate->setConstrainedResize(false);
            undoManager()->setActionName(tr("Ungroup"));
        }
    }
}

// The first plate among them takes all, or else a new one does.
void WsStandardWorkspace::_groupObjects(const Controls& controls)
{
    Control plate;
    for (const auto& control : controls)
        plate = plate ? plate : backgroundObjectForPlugin(*control);
    auto rest = controls;
    // Leaves the controls that still have to join. Without a plate nothing is erased, and the rest
    // is the whole selection.
    std::erase_if(rest, [&](const Control& control) { return plate && backgroundObjectForPlugin(*control) == plate; });

    if (!plate) {
        const auto group = m_pluginGroups->createNewGroupWithPluginSet(controls);
        if (!group)
            return;
        plate = group->backgroundPlugin();
        // The new plate is constrained before the undo step is registered. Undoing removes the
        // plate itself, so its constraint needs no step of its own.
        plate->setInitialConstrainedResize(true);
        registerModelUndo(&WsStandardWorkspace::removePluginModelItems, {plate}, tr("Group"));
    } else if (!rest.empty()) {
        // Selecting the members of the other groups first brings them along: the loop below reads
        // the selection anew, and members that were not selected would otherwise miss the new
        // plate.
        for (const auto& control : rest)
            if (const auto other = m_pluginGroups->groupForPlugin(*control))
                std::ranges::for_each(*other, [this](const Control& member) { _selectPlugin(member); });
        _removeGroups(rest);
        // The undo state has to be taken before members are added and the rectangle changes. It is
        // registered after both.
        plate->createDictionaryForUndo({plate});
        for (const auto& control : keyPluginElementsSet())
            m_pluginGroups->addPluginToBackground(control, *plate);
        plate->setUnitRect(WsPluginGroups::rectContainingPlugins(plate->holdingPlugins()));
        plate->registerUndoWithNameShelves(tr("Regroup"));
    }
    // This must be read before the plate is constrained below, or the second half would be false
    // each time. If the controls already lie on a constrained plate, nothing joins and the undo
    // name stays as it is.
    const bool joins = !rest.empty() || !plate->constrainedResize();
    if (!plate->constrainedResize())
        plate->setConstrainedResize(true);
    _addKeyPluginElement(plate);
    if (joins)
        undoManager()->setActionName(tr("Group"));
}

// ---- Overlaps ----

Controls overlappingAmong(const Controls& controls)
{
    Controls found;
    // Each control is compared with the others, so both partners of an overlap are found, in the
    // order of the input. The shelves must match because equal rectangles on two shelves do not
    // touch. The work grows with the square of the number of controls.
    std::ranges::copy_if(controls, std::back_inserter(found), [&](const auto& control) {
        return std::ranges::any_of(controls, [&](const auto& other) {
            return other != control && other->shelf() == control->shelf()
                && overlaps(other->unitRect(), control->unitRect());
        });
    });
    return found;
}

bool WsStandardWorkspace::containsOverlappingObjects() const { return !overlappingAmong(viewObjects()).empty(); }

void WsStandardWorkspace::selectOverlappingObjects()
{
    if (_smartSelectUnselectSet(overlappingAmong(viewObjects())))
        selectionChanged();
}

// ---- Aligning and distributing ----

Controls WsStandardWorkspace::arrangingElements(bool flipsGroups) const
{
    Controls elements;
    for (const auto& control : keyPluginElementsSet()) {
        const auto plate = backgroundObjectForPlugin(*control);
        // A constrained plate stands in for its members, while a control on an unconstrained plate
        // stands for itself; `flipsGroups` reverses the two cases. The count below drops repeats,
        // so three selected members of one group yield a single element.
        const auto& element = plate && plate->constrainedResize() != flipsGroups ? plate : control;
        if (std::ranges::count(elements, element) == 0)
            elements.push_back(element);
    }
    return elements;
}

QRectF WsStandardWorkspace::dimensionsRect(bool ofCenters) const
{
    QPolygonF points;
    for (const auto& element : arrangingElements()) {
        const auto rect = element->unitRect();
        // For centres the result spans from the outermost centre to the opposite one, and a single
        // element gives a rectangle without extent.
        points << (ofCenters ? QList {rect.center()} : QList {rect.topLeft(), rect.bottomRight()});
    }
    return points.boundingRect();
}

// `fraction`: 0 aligns the left or bottom edges with those of the common bounds, 0.5 the centres, 1 the other edges.
void WsStandardWorkspace::align(Qt::Orientation axis, double fraction, const QString& undoName)
{
    const auto elements = arrangingElements();
    // The bounds are taken before anything moves, since they are computed from the present
    // rectangles and would shift during the loop.
    const auto bounds = dimensionsRect(false);
    // On a shelf y grows towards the viewer, which is downwards.
    if (axis == Qt::Vertical && std::ranges::all_of(elements, &WsPluginFactory::sitsOnShelf))
        fraction = 1 - fraction;
    for (const auto& element : elements) {
        // The room is how far the element can slide within the bounds. With bounds from 0 to 100
        // and a length of 20 it is 80, so a fraction of 0.5 places the element at 40.
        const double room = lengthOf(bounds, axis) - lengthOf(element->unitRect(), axis);
        placeAlong(*element, axis, startOf(bounds, axis) + fraction * room, undoName);
    }
}

void WsStandardWorkspace::distributeSpacing(Qt::Orientation axis, const QString& undoName)
{
    const auto elements = inDistributionOrder(arrangingElements(), axis);
    const auto bounds = dimensionsRect(false);
    double room = lengthOf(bounds, axis);
    for (const auto& element : elements)
        room -= lengthOf(element->unitRect(), axis);
    // Nothing moves if the elements fill or exceed the bounds, as there is no space to share out.
    // Two elements are the least for which the division by the number of gaps makes sense.
    if (room <= 0 || elements.size() < 2)
        return;
    double position = startOf(bounds, axis);
    for (const auto& element : elements) {
        placeAlong(*element, axis, position, undoName);
        // Three elements of length 20 within 0 to 100 leave a room of 40, so two gaps of 20, and
        // they start at 0, 40 and 80.
        position += lengthOf(element->unitRect(), axis) + room / double(elements.size() - 1);
    }
}

void WsStandardWorkspace::distributeCenters(Qt::Orientation axis, const QString& undoName)
{
    const auto elements = inDistributionOrder(arrangingElements(), axis);
    const auto centers = dimensionsRect(true);
    // Guards the division below, which would be by zero for a single element.
    if (elements.size() < 2)
        return;
    for (size_t i = 0; i < elements.size(); ++i) {
        // The centres are spread evenly between the outermost ones: three elements with centres
        // between 10 and 90 get 10, 50 and 90. Half the length is then subtracted, because
        // placeAlong expects the starting edge. Lengths do not affect the spacing, so large
        // elements can end up overlapping.
        const double center =
            startOf(centers, axis) + lengthOf(centers, axis) * double(i) / double(elements.size() - 1);
        placeAlong(*elements[i], axis, center - lengthOf(elements[i]->unitRect(), axis) / 2, undoName);
    }
}
