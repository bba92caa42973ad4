/*
 * Turns each entry of a table into a group of screen controls and writes it with its icon into the
 * folder. The controls are placed in a concert that serves only as a workbench: they are selected,
 * grouped and archived there, and the concert itself is never saved.
 */
#include "corvina/tools/templates/GroupedControls.h"

#include <QImage>

#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/tools/templates/TemplateConcert.h"

namespace {

// Rows of equal controls, one above the other; sizes are in blocks.
struct Row {
    const char* type;
    int count;
    QSizeF size;
};

struct Group {
    const char* name;
    std::vector<Row> rows;  // from the bottom
};

const Group groups[] = {
    {"Eight Knobs", {{"Directional Knob", 4, {10.8, 16.2}}, {"Directional Knob", 4, {10.8, 16.2}}}},
    {"Four Faders", {{"Vertical Fader", 4, {8, 26}}}},
    {"Mixer", {{"Button", 4, {10, 9}}, {"Vertical Fader", 4, {10, 24}}, {"Directional Knob", 4, {10, 15}}}},
    {"Sixteen Pads",
        {{"Drum Pad", 4, {9, 12}}, {"Drum Pad", 4, {9, 12}}, {"Drum Pad", 4, {9, 12}}, {"Drum Pad", 4, {9, 12}}}},
};

}  // namespace

void writeGroupedControls(const QString& folder)
{
    // Each group gets a new concert, because selecting everything on the stage must catch the
    // controls of this group and no others.
    for (const auto& [groupName, rows] : groups) {
        TemplateConcert concert;
        concert.document.workspaceManager()->viewState()->setWindowMode(WsWindowMode::Layout);
        double y = 10;
        for (const auto& [type, count, size] : rows) {
            for (int i = 0; i < count; ++i)
                concert.addControl(type, {{10 + i * (size.width() + 1), y}, size});
            y += size.height() + 1;
        }
        concert.stage().selectAllPluginElements();
        concert.stage().setGrouped(true);
        QString name = groupName;
        // The group's name also finds its picture, so renaming an entry of the table means
        // renaming the picture too.
        const QImage icon(TemplateConcert::pictures + '/' + name + ".png");
        if (const auto error =
                GroupedControl::write(concert.stage().encodedArchiveFromSelectedGroup(), icon, name, folder))
            qFatal("%s cannot be written: %s", groupName, error.message().c_str());
    }
}
