// The floating panel in which transform graphs are edited. There is one for the whole program. An inspector sets the
// graph, and receives changes as its delegate:
//
//     auto& panel = WsGraphPanelController::sharedInstance();
//     panel.graph().setDelegate(this);
//     panel.graph().setGraphXminXmaxYminYmax(channel->transformGraphControlPoints(), 0, 127, 0, 127);
//     panel.setTitle(tr("Transform"));
//     panel.openGraphPanel();
//
// The panel floats above the main window. It is hidden while that window is minimized or shows a sheet, and while
// another program is active. The preference "Graph Debug" adds a tool bar and the user's own presets. Main thread only.
#pragma once

#include <QPointer>
#include <array>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"
#include "corvina/Source/Mixer/Graph/WsGraphPresets.h"
#include "frameworks/KxCore/ui/JxSingleton.h"

class QLabel;
class QListWidget;
class Scrubber;
class WsGraphPopUpEditorWindow;
class WsMainWindowController;

class WsGraphPanelController : public QObject, public JxSingleton<WsGraphPanelController> {
    Q_OBJECT
public:
    ~WsGraphPanelController() override;

    static WsEditableGraph& graph() { return *sharedInstance().m_graph; }
    QWidget* graphPanel() const { return m_graphPanel.get(); }

    // Places the panel above this window, which receives the commands that the graph does not handle.
    void setMainWindowController(WsMainWindowController* controller);

    void openGraphPanel();
    void closeGraphPanel();
    void setTitle(const QString& title);

    // Shows an empty graph that cannot be edited and has no delegate.
    void clearGraph();
    // Like WsEditableGraph::setGraphXminXmaxYminYmax(), but shows the preset's graph if a preset with the name in that
    // path exists.
    void setGraphXminXmaxYminYmaxWithPreset(
        const TransformGraph& points, int xmin, int xmax, int ymin, int ymax, const QString& presetPath);
    // Shows the preset in that file and selects it in the list. False if there is none. An empty path only clears the
    // selection. The delegate is not notified.
    bool setCurrentGraphPreset(const QString& path);
    // Acts like a click on one of the buttons 1 to 6: the delegate is notified of the graph.
    void graphPresetButtonPressed(int button);

    // Lets the user type the numbers of the selected point, at this position of the screen.
    void openPopUpEditorAtPointWithXY(QPoint place, int x, int y);
    // Takes the numbers that were typed so far.
    void endPopUpEditing();
    void cancelPopUpEditing();

    // The range of outputs, which the user can change if the delegate allows it.
    bool yRangeIsEditable() const;
    void setYlow(int value);
    void setYhigh(int value);
    int ymin() const;
    int ymax() const;

    // ---- Offered: Corvina does not call these ----

    void toggleGraphPanel();

public slots:
    // Asks the user for a file.
    void saveAsPreset(QObject* sender = nullptr);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    friend class JxSingleton<WsGraphPanelController>;
    class OutputFormatter;
    WsGraphPanelController();
    void makePanel();
    QWidget* makePresetButtons();
    QWidget* makeCommandButtons();
    QWidget* makeRangeFields();
    void addDebugFeatures();

    void orderOut();
    void orderFront();
    void updateRanges();
    void updateLabels();
    void showPresets();
    void presetWasChosen();

    std::unique_ptr<OutputFormatter> m_outputFormatter;
    QStringList m_damagedPresets;  // paths of damaged presets among those that come with the program
    std::array<TransformGraph, WsGraphPresets::factoryPresetCount> m_buttonPresets;
    WsGraphPresets m_presets;

    std::unique_ptr<QWidget> m_graphPanel;
    QPointer<QWidget> m_mainWindow;
    QPointer<WsGraphPopUpEditorWindow> m_popupEditorWindow;
    WsEditableGraph* m_graph = nullptr;
    QListWidget* m_collectionView = nullptr;  // null without "Graph Debug"
    Scrubber* m_yminScrubber = nullptr;
    Scrubber* m_ymaxScrubber = nullptr;
    QLabel* m_xminLabel = nullptr;
    QLabel* m_xLabel = nullptr;
    QLabel* m_xmaxLabel = nullptr;
    QLabel* m_yLabel = nullptr;
    bool m_isActiveButHidden = false;
};
