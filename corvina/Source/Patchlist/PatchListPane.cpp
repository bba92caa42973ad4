/*
 * Builds the pane from a header and an outline view, and connects both to one controller. The
 * header's plus button calls the controller directly, while its menu names commands that are
 * looked up through the pane as their owner.
 */
#include "corvina/Source/Patchlist/PatchListPane.h"

#include <QMenu>
#include <QVBoxLayout>

#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/UI/Views/SegmentedProjectHeader.h"
#include "platform/ui/Commands.h"

PatchListPane::PatchListPane(WsDocument* document, QWidget* parent)
    : QWidget(parent)
    , m_header(new SegmentedProjectHeader)
    , m_outlineView(new WsPatchListOutlineView)
{
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_header);
    // Adding the widgets to the layout makes the pane their parent, which then deletes them. The
    // stretch of 1 gives the list all spare height.
    layout->addWidget(m_outlineView, 1);
    m_controller = new WsPatchListController(document, *m_outlineView, this);
    // The commands in the menu below are sought from this pane, and this leads them on to the
    // controller.
    Commands::setOwner(this, m_controller);
    // Focus given to the pane goes to the list, so the keyboard works there at once.
    setFocusProxy(m_outlineView);

    // The segments have to exist before segment() can be asked for them.
    m_header->setSegmentCount(3);
    m_header->setPrimaryPaneView(m_outlineView);
    m_header->segment(0).setLabel(tr("Patch List"));
    auto& add = m_header->segment(1);
    add.setImage(Picture::named("plus"));
    add.toolTip = tr("Add a new patch");
    add.action = [this](Click) { m_controller->addPatchFromPlusButton(this); };
    auto& actions = m_header->segment(2);
    actions.setImage(Picture::named("action"));
    actions.toolTip = tr("Patch list actions");
    // The second text of an entry is the name of a command, not a label, and must not be
    // translated. Empty entries separate the groups.
    actions.setMenu(Commands::menu(tr("Patch list actions"),
        {
            {tr("New Patch"), "addPatch"},
            {tr("New Patch with Channel Strip"), "addPatchWithChannelStrip"},
            {tr("New Patch from Selection"), "newPatchFromSelection"},
            {tr("New Set"), "addSet"},
            {tr("New Set from Selection"), "addSetFromSelection"},
            {},
            {tr("Skip"), "disableSelection"},
            {tr("Don't Skip"), "enableSelection"},
            {tr("Expand"), "expand"},
            {tr("Collapse"), "collapse"},
            {},
            {tr("Reset Program Change Numbers"), "renumberProgramChanges"},
            {},
            {tr("Delete"), "delete_"},
        },
        this));
}
