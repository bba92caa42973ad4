/*
 * Builds the floating panel around one editable graph and keeps its fields, labels and presets in
 * step with that graph. makePanel() creates the widgets before the constructor connects to the
 * graph, whose signals then refresh the range fields and axis labels. In the other direction,
 * preset buttons, preset list and range fields act on the graph, its delegate or both, and look up
 * the delegate at each use because it may be null. orderOut(), orderFront() and the open and close
 * methods share m_isActiveButHidden, which tells a panel that is hidden for a while from one that
 * is closed.
 */
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"

#include <QApplication>
#include <QEvent>
#include <QGridLayout>
#include <QLabel>
#include <QListWidget>
#include <QToolButton>
#include <QWindow>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Controllers/Window/DamagedFiles.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Graph/WsGraphPopUpEditorWindow.h"
#include "frameworks/Tessel/Scrubber.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/ToolBar.h"
#include "platform/ui/closeByKey.h"
#include "platform/ui/stayAbove.h"

namespace {

constexpr QSize panelSize(460, 360);
constexpr int rangeFieldWidth = 76;  // room for "(Portamento"
constexpr QSize presetImageSize(16, 16);
constexpr QSize presetIconSize(96, 96);

QWidget* newButtonRow()
{
    auto* buttons = new QWidget;
    buttons->setFixedHeight(24);
    auto* row = new QHBoxLayout(buttons);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(4);
    return buttons;
}

QToolButton* addButton(QWidget& row, const QString& name, const QIcon& icon)
{
    auto* button = new QToolButton;
    button->setFocusPolicy(Qt::NoFocus);
    button->setToolTip(name);
    button->setAccessibleName(name);
    button->setIconSize(presetImageSize);
    button->setIcon(icon);
    row.layout()->addWidget(button);
    return button;
}

}  // namespace

// Formats the fields for the range of outputs like the graph's outputs, with the graph's current formatter.
class WsGraphPanelController::OutputFormatter : public Formatter {
public:
    explicit OutputFormatter(const WsEditableGraph& graph) : m_graph(graph) {}

    QString stringForObjectValue(const QVariant& value) const override { return m_graph.outputText(value.toInt()); }
    QVariant getObjectValueForString(const QString& string) const override
    {
        // The formatter is looked up in the graph at each call and not kept, so the fields follow
        // a change of formatter without being rebuilt. Without one, the integer at the start of
        // the text counts.
        return m_graph.yFormatter() ? m_graph.yFormatter()->getObjectValueForString(string) : leadingInteger(string);
    }

private:
    const WsEditableGraph& m_graph;
};

// m_damagedPresets is declared before m_buttonPresets and therefore already exists when its
// address is passed here. Swapping the two declarations would let factoryPresets() write to a list
// that is not yet constructed.
WsGraphPanelController::WsGraphPanelController() : m_buttonPresets(WsGraphPresets::factoryPresets(&m_damagedPresets))
{
    makePanel();
    if (WsGraphPoint::isGraphDebugOn())
        addDebugFeatures();
    // The general title comes back whenever the graph emits this signal, so an inspector has to
    // call setTitle() after it has set up the graph, not before.
    connect(m_graph, &WsEditableGraph::editableWasSet, this, [this] { setTitle(tr("Graph")); });
    connect(m_graph, &WsEditableGraph::rangesChanged, this, &WsGraphPanelController::updateRanges);
    connect(m_graph, &WsEditableGraph::formattersChanged, this, &WsGraphPanelController::updateRanges);
    connect(m_graph, &WsEditableGraph::labelsChanged, this, &WsGraphPanelController::updateLabels);
    connect(m_graph, &WsEditableGraph::closeWanted, this, &WsGraphPanelController::closeGraphPanel);
    connect(m_graph, &WsEditableGraph::editorWanted, this,
        [this](QPoint place, QPoint values) { openPopUpEditorAtPointWithXY(place, values.x(), values.y()); });
    // Any state other than active hides the panel, not just a hidden or suspended program.
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this,
        [this](Qt::ApplicationState state) { state == Qt::ApplicationActive ? orderFront() : orderOut(); });
    clearGraph();
}

WsGraphPanelController::~WsGraphPanelController()
{
    if (m_mainWindow)
        m_mainWindow->removeEventFilter(this);
    m_graphPanel->removeEventFilter(this);
    // The panel, and the graph in it, are deleted with the members after this body has run.
    // Cutting the connections first keeps a late signal from reaching a controller that is half
    // destroyed.
    m_graph->disconnect(this);
}

// ---- The panel -----------------------------------------------------------------------------------------------------

void WsGraphPanelController::makePanel()
{
    m_graphPanel = std::make_unique<QWidget>(nullptr, Qt::Tool);
    m_graphPanel->setObjectName("Graph Panel");
    m_graphPanel->resize(panelSize);
    m_graphPanel->installEventFilter(this);
    closeByKey(*m_graphPanel);

    m_graph = new WsEditableGraph;
    m_graph->setHideXLabels(true);
    m_graph->setHideYLabels(true);
    m_graph->setMinimumSize(260, 200);
    // Must exist before makeRangeFields(), which hands its address to both fields. It is declared
    // before m_graphPanel, so it is also destroyed after the panel and the fields in it.
    m_outputFormatter = std::make_unique<OutputFormatter>(*m_graph);
    // The graph reserves space at its top for the buttons.
    auto* inGraph = new QHBoxLayout(m_graph);
    inGraph->setContentsMargins(6, 6, 6, 6);
    inGraph->addWidget(makePresetButtons(), 0, Qt::AlignTop | Qt::AlignLeft);
    inGraph->addWidget(makeCommandButtons(), 0, Qt::AlignTop | Qt::AlignRight);

    auto* layout = new QGridLayout(m_graphPanel.get());
    layout->setContentsMargins(8, 8, 8, 8);
    layout->addWidget(makeRangeFields(), 1, 0);
    layout->addWidget(m_graph, 1, 1);
    layout->setColumnStretch(1, 1);
    layout->setRowStretch(1, 1);

    auto* inputs = new QHBoxLayout;
    for (auto** label : {&m_xminLabel, &m_xLabel, &m_xmaxLabel}) {
        *label = new QLabel;
        inputs->addWidget(*label);
    }
    inputs->setStretchFactor(m_xLabel, 1);
    m_xLabel->setAlignment(Qt::AlignCenter);
    layout->addLayout(inputs, 2, 1);
    m_graphPanel->setFocusProxy(m_graph);
    Commands::setOwner(m_graphPanel.get(), m_graph);
    Commands::setOwner(m_graph, this);
}

QWidget* WsGraphPanelController::makePresetButtons()
{
    const QString names[] {tr("Linear"), tr("Soft Touch"), tr("Hard Touch"), tr("S-Curve"), tr("Inverse"), tr("Fixed")};
    auto* buttons = newButtonRow();
    // The position in m_buttonPresets selects both the name and the number of the button, so the
    // names must stay in the order of the preset files. A preset that could not be loaded keeps
    // its place as a disabled button without a picture, and the buttons after it keep their
    // numbers.
    for (size_t i = 0; i < m_buttonPresets.size(); ++i) {
        const auto& preset = m_buttonPresets[i];
        const auto icon = preset.isEmpty() ? QIcon() : graphThumbnail(preset, presetImageSize, false).icon();
        auto* button = addButton(*buttons, names[i], icon);
        button->setEnabled(!preset.isEmpty());
        connect(button, &QToolButton::clicked, this, [this, i] { graphPresetButtonPressed(int(i) + 1); });
    }
    return buttons;
}

QWidget* WsGraphPanelController::makeCommandButtons()
{
    auto* buttons = newButtonRow();
    // The command is a pointer to a method of the graph. Whether the graph can be edited is
    // checked at the click, because that can change while the buttons stay enabled.
    const auto add = [&](const QString& name, const char* picture, void (WsEditableGraph::*command)(QObject*)) {
        auto* button = addButton(*buttons, name, Picture::named(picture).icon());
        connect(button, &QToolButton::clicked, m_graph, [this, command] {
            if (m_graph->isEditable())
                (m_graph->*command)(nullptr);
        });
        return button;
    };
    // Replaces only the tool tip that addButton() has set. The short name remains the accessible
    // name.
    add(tr("Invert Graph"), "graph-inverse", &WsEditableGraph::buttonInvert)
        ->setToolTip(tr("Invert the input, or with Alt or Shift the output"));
    add(tr("Reset Graph"), "graph-reset", &WsEditableGraph::resetGraph);
    return buttons;
}

QWidget* WsGraphPanelController::makeRangeFields()
{
    auto* fields = new QWidget;
    auto* column = new QVBoxLayout(fields);
    column->setContentsMargins(0, 0, 0, 0);
    const auto makeScrubber = [this](const QString& name) {
        auto* scrubber = new Scrubber({.minimum = -1e9, .formatter = m_outputFormatter.get()});
        scrubber->setAccessibleName(name);
        scrubber->setButtonSymbols(QAbstractSpinBox::NoButtons);
        scrubber->setAlignment(Qt::AlignRight);
        scrubber->setFixedWidth(rangeFieldWidth);
        return scrubber;
    };
    m_ymaxScrubber = makeScrubber(tr("Highest Output"));
    m_yminScrubber = makeScrubber(tr("Lowest Output"));
    Scrubber::joinEnds(*m_yminScrubber, *m_ymaxScrubber);
    m_yLabel = new QLabel;
    m_yLabel->setWordWrap(true);
    m_yLabel->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    m_yLabel->setFixedWidth(rangeFieldWidth);
    // 30 is the graph's upper margin of 6 plus the 24 of its button row, so the upper field begins
    // about where the buttons end.
    column->addSpacing(30);
    column->addWidget(m_ymaxScrubber);
    column->addStretch();
    column->addWidget(m_yLabel);
    column->addStretch();
    column->addWidget(m_yminScrubber);
    // Fractions are cut off, as ranges are whole numbers. The value goes to the delegate through
    // setYlow(), and the field then shows what the graph really has.
    connect(m_yminScrubber, &Scrubber::taken, this, [this](double value) { setYlow(int(value)); });
    connect(m_ymaxScrubber, &Scrubber::taken, this, [this](double value) { setYhigh(int(value)); });
    return fields;
}

void WsGraphPanelController::openGraphPanel()
{
    // From here on the panel is open because it was asked for, so a later orderFront() has nothing
    // to restore.
    m_isActiveButHidden = false;
    if (m_mainWindow)
        placeAbove(*m_graphPanel, *m_mainWindow);
    m_graphPanel->showNormal();
    m_graphPanel->raise();
    m_graphPanel->activateWindow();
    m_graph->setFocus();
    tellOfDamagedFiles(m_graphPanel.get(), m_damagedPresets);
}

void WsGraphPanelController::closeGraphPanel()
{
    // Without this, a panel closed while it is hidden for a minimized window would come back with
    // that window. Hiding also cancels an open number editor, through eventFilter().
    m_isActiveButHidden = false;
    m_graphPanel->hide();
}

void WsGraphPanelController::toggleGraphPanel() { m_graphPanel->isVisible() ? closeGraphPanel() : openGraphPanel(); }

void WsGraphPanelController::setTitle(const QString& title)
{
    // A null string leaves the title as it is, while an empty string that is not null clears it.
    if (!title.isNull())
        m_graphPanel->setWindowTitle(title);
}

// ---- Following the main window -------------------------------------------------------------------------------------

// The panel is a child of the main window, so that it stays above it and shares its shortcuts.
void WsGraphPanelController::setMainWindowController(WsMainWindowController* controller)
{
    auto* mainWindow = controller ? controller->window() : nullptr;
    // Compares with the panel's real parent, not with m_mainWindow. A QPointer is already null
    // when its object emits destroyed(), so a comparison with it would return here and leave the
    // panel to be deleted by the dying window, although m_graphPanel owns it.
    if (mainWindow == m_graphPanel->parentWidget())
        return;
    if (m_mainWindow) {
        m_mainWindow->removeEventFilter(this);
        m_mainWindow->disconnect(this);
    }
    m_mainWindow = mainWindow;
    // Has to be read before setParent(), which hides the widget. The flags are passed along
    // because setParent() without them would turn the panel from a window into a plain child
    // inside the main window.
    const bool wasVisible = m_graphPanel->isVisible();
    m_graphPanel->setParent(mainWindow, m_graphPanel->windowFlags());
    if (!mainWindow)
        return;
    m_graphPanel->setVisible(wasVisible);
    mainWindow->installEventFilter(this);
    connect(mainWindow, &QObject::destroyed, this, [this] {
        // Closing first also clears m_isActiveButHidden, so the panel does not reappear on its own
        // once it has no main window.
        closeGraphPanel();
        setMainWindowController(nullptr);  // before the window deletes its children
    });
}

// Watches two objects: the panel, for being hidden in whatever way, and the main window, for
// sheets and minimizing. The events are only observed and go on to their receivers.
bool WsGraphPanelController::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver == m_graphPanel.get()) {
        if (event->type() == QEvent::Hide)
            cancelPopUpEditing();
    } else if (event->type() == QEvent::WindowBlocked) {
        // A window is also blocked by dialogs that are modal for the whole program. Those leave
        // the panel in place, and only one that is modal for its window hides it.
        const auto* modal = QGuiApplication::modalWindow();
        if (modal && modal->modality() == Qt::WindowModal)
            orderOut();
    } else if (event->type() == QEvent::WindowUnblocked) {
        orderFront();
    } else if (event->type() == QEvent::WindowStateChange) {
        m_mainWindow->isMinimized() ? orderOut() : orderFront();
    }
    return QObject::eventFilter(receiver, event);
}

void WsGraphPanelController::orderOut()
{
    // A panel that is not visible must not be marked, or one that the user has closed would appear
    // with the next orderFront(). If the window is minimized and then another program becomes
    // active, the second call ends here and the mark from the first one stays.
    if (!m_graphPanel->isVisible())
        return;
    m_graphPanel->hide();
    m_isActiveButHidden = true;
}

void WsGraphPanelController::orderFront()
{
    // While the window is minimized the mark is kept. Returning to the program then shows nothing
    // yet, and the panel follows when the window is restored.
    if (!m_isActiveButHidden || (m_mainWindow && m_mainWindow->isMinimized()))
        return;
    m_isActiveButHidden = false;
    // The panel returns without taking the keyboard focus from the window in which the user is
    // working. The attribute is removed again so that openGraphPanel() can activate the panel.
    m_graphPanel->setAttribute(Qt::WA_ShowWithoutActivating);
    m_graphPanel->showNormal();
    m_graphPanel->setAttribute(Qt::WA_ShowWithoutActivating, false);
}

// ---- The graph -----------------------------------------------------------------------------------------------------

void WsGraphPanelController::clearGraph()
{
    m_graph->setDelegate(nullptr);
    m_graph->setGraphXminXmaxYminYmax({}, 0, 127, 0, 127);
    m_graph->setEditable(false);
}

void WsGraphPanelController::setGraphXminXmaxYminYmaxWithPreset(
    const TransformGraph& points, int xmin, int xmax, int ymin, int ymax, const QString& presetPath)
{
    // Presets are found by name among those loaded so far. Without "Graph Debug" these are just
    // the ones that setCurrentGraphPreset() or saveAsPreset() has added. The range comes from the
    // arguments in either case.
    const auto* preset = m_presets.presetWithPath(presetPath);
    m_graph->setGraphXminXmaxYminYmax(preset ? preset->graph : points, xmin, xmax, ymin, ymax);
}

void WsGraphPanelController::graphPresetButtonPressed(int button)
{
    // The test for less than 1 matters for 0, which passes the comparison with the size but would
    // wrap around to a huge index in the subtraction below.
    if (button < 1 || size_t(button) > m_buttonPresets.size() || !m_graph->isEditable())
        return;
    const auto& preset = m_buttonPresets[size_t(button) - 1];
    if (preset.isEmpty())
        return;
    // The graph shows the preset before the delegate hears of it, so a delegate that reads the
    // graph finds the new points.
    m_graph->setGraphPoints(preset);
    if (auto* delegate = m_graph->delegate())
        delegate->editableGraphDidChange(preset);
}

void WsGraphPanelController::openPopUpEditorAtPointWithXY(QPoint place, int x, int y)
{
    cancelPopUpEditing();
    // The editor is a child of the graph and deletes itself when it closes, which turns the
    // QPointer null. Until it closes it can call back into this controller.
    m_popupEditorWindow = new WsGraphPopUpEditorWindow(
        *m_graph, {x, y}, [this](QPoint values) { m_graph->setSelectedPointXY(values.x(), values.y()); });
    m_popupEditorWindow->openAtPoint(place);
}

void WsGraphPanelController::endPopUpEditing()
{
    // Closing makes the editor pass its numbers to the function given above. Calling this again
    // before the editor is deleted does no harm, as it passes them once.
    if (m_popupEditorWindow)
        m_popupEditorWindow->endPopUpEditing();
}

void WsGraphPanelController::cancelPopUpEditing()
{
    if (m_popupEditorWindow)
        m_popupEditorWindow->cancelPopUpEditing();
    m_graph->hideToolTip();
}

// ---- Ranges and labels ---------------------------------------------------------------------------------------------

bool WsGraphPanelController::yRangeIsEditable() const
{
    return m_graph->delegate() && m_graph->delegate()->canEditYRange();
}

void WsGraphPanelController::setYlow(int value)
{
    if (yRangeIsEditable())
        m_graph->delegate()->setYMin(value);
    // Also runs when the delegate is missing or refuses, which puts the graph's own value back
    // into the field in place of the typed one.
    updateRanges();
}

void WsGraphPanelController::setYhigh(int value)
{
    if (yRangeIsEditable())
        m_graph->delegate()->setYMax(value);
    updateRanges();
}

int WsGraphPanelController::ymin() const
{
    const auto* delegate = m_graph->delegate();
    // This is the limit for what the user may enter, not the graph's current lower end. If the
    // delegate gives 0 and the graph starts at 20, the result is 0. If the delegate names no
    // limit, it is 20.
    return delegate ? delegate->minRange().value_or(m_graph->ymin()) : m_graph->ymin();
}

int WsGraphPanelController::ymax() const
{
    const auto* delegate = m_graph->delegate();
    return delegate ? delegate->maxRange().value_or(m_graph->ymax()) : m_graph->ymax();
}

void WsGraphPanelController::updateRanges()
{
    for (auto* scrubber : {m_yminScrubber, m_ymaxScrubber}) {
        const int value = scrubber == m_yminScrubber ? m_graph->ymin() : m_graph->ymax();
        scrubber->setEnabled(yRangeIsEditable());
        // The limits are widened to include the current value, which the field could not show
        // otherwise. With limits of 0 and 100 and a graph that reaches 127, the upper field
        // accepts 0 to 127.
        scrubber->setRange(std::min(ymin(), value), std::max(ymax(), value));
        // One step is about a hundredth of the upper limit, but at least 1: a limit of 127 gives
        // 1, and 16383 gives 163. Both fields use the same step.
        scrubber->setSingleStep(std::max(1.0, std::floor(ymax() / 100.0)));
        scrubber->showNumber(value);
    }
    updateLabels();
}

void WsGraphPanelController::updateLabels()
{
    m_xminLabel->setText(m_graph->inputText(m_graph->xmin()));
    m_xmaxLabel->setText(m_graph->inputText(m_graph->xmax()));
    m_xLabel->setText(m_graph->xAxisLabel());
    m_yLabel->setText(m_graph->yAxisLabel());
}

// ---- Presets and tool bar, with "Graph Debug" ----------------------------------------------------------------------

void WsGraphPanelController::addDebugFeatures()
{
    // The cast relies on makePanel() having installed a QGridLayout, so this must run after it.
    // Row 0 and column 2 were left free there for the tool bar and the list.
    auto& layout = static_cast<QGridLayout&>(*m_graphPanel->layout());
    layout.addWidget(new ToolBar("Graph"), 0, 0, 1, 3);

    m_collectionView = new QListWidget;
    m_collectionView->setAccessibleName(tr("Graph Presets"));
    m_collectionView->setIconSize(presetIconSize);
    m_collectionView->setFixedWidth(presetIconSize.width() + 100);
    m_collectionView->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_collectionView->setAlternatingRowColors(true);
    layout.addWidget(m_collectionView, 1, 2, 2, 1);
    m_graphPanel->resize(panelSize.width() + 300, panelSize.height() + 80);

    m_presets.reloadPresets();
    showPresets();
    connect(m_collectionView, &QListWidget::currentRowChanged, this, &WsGraphPanelController::presetWasChosen);
}

void WsGraphPanelController::showPresets()
{
    tellOfDamagedFiles(m_graphPanel.get(), m_presets.damagedFiles());
    // Clearing and filling the list moves the current row. Without the blocker that would count as
    // a choice by the user and replace the graph that is being edited.
    const QSignalBlocker blocker(m_collectionView);
    m_collectionView->clear();
    // Items are added in the order of presets(), because presetWasChosen() and
    // setCurrentGraphPreset() use the row as an index into it.
    for (const auto& preset : m_presets.presets())
        new QListWidgetItem(preset.icon.icon(), preset.name, m_collectionView);
    m_collectionView->setCurrentRow(-1);
}

void WsGraphPanelController::presetWasChosen()
{
    const int row = m_collectionView->currentRow();
    if (row < 0 || !m_graph->isEditable())
        return;
    // A copy, not a reference: the delegate may call setCurrentGraphPreset(), which can add a
    // preset and so move the elements of the list.
    const auto preset = m_presets.presets().at(size_t(row));
    if (auto* delegate = m_graph->delegate())
        delegate->presetSelectedWithGraph(preset.path, preset.graph);
    m_graph->setGraphPoints(preset.graph);
}

bool WsGraphPanelController::setCurrentGraphPreset(const QString& path)
{
    const auto* preset = m_presets.presetWithPath(path);
    // A preset that is not in the list yet is loaded from its file. It has to be looked up again
    // afterwards, since adding and sorting change where the presets are stored.
    if (!preset && !path.isEmpty() && m_presets.addPresetAtPath(path)) {
        if (m_collectionView)
            showPresets();
        preset = m_presets.presetWithPath(path);
    }
    if (!preset && !path.isEmpty()) {
        tellOfDamagedFiles(m_mainWindow, m_presets.damagedFiles());
        return false;
    }
    if (m_collectionView) {
        const QSignalBlocker blocker(m_collectionView);
        // The preset points into the list's own storage, so its distance from the start is its
        // row. An empty path leads to -1, which selects nothing, and then to the result false
        // below.
        m_collectionView->setCurrentRow(preset ? int(preset - m_presets.presets().data()) : -1);
        m_collectionView->viewport()->update();
    }
    if (!preset)
        return false;
    m_graph->setGraphPoints(preset->graph);
    return true;
}

void WsGraphPanelController::saveAsPreset(QObject*)
{
    // The points are taken before the user is asked for a file, so the file gets the graph as it
    // was when the command was given, even if another one is shown by the time a name is chosen.
    const auto points = m_graph->graphPoints();
    const auto path = askWhereToSaveFile(m_graphPanel.get(), tr("Save as Preset"),
        WsGraphPresets::presetsFolderPath() + '/', tr("Transform Graphs"), WsGraphPresets::extension);
    if (path.isEmpty())
        return;
    if (!WsGraphPresets::saveGraph(points, path)) {
        Alert(Alert::Warning, tr("The preset could not be saved."),
            tr("Nothing has changed at \"%1\". Check that you may write there and that the disk has room.").arg(path))
            .runModal();
        return;
    }
    // Reads the file back and replaces a preset of the same name. The refilled list has no
    // selection, which is why the preset is selected afterwards and not before.
    m_presets.addPresetAtPath(path);
    if (m_collectionView)
        showPresets();
    if (m_graph->graphPoints() == points)  // else the patch has changed, and this is another graph
        setCurrentGraphPreset(path);
}
