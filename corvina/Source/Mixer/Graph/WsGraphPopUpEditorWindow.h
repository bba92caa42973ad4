// Two number fields beside the mouse, for the input and output of a point. Return or a click elsewhere takes them,
// Escape drops them. The window deletes itself then. Main thread only.
#pragma once

#include <QWidget>
#include <functional>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"

class Scrubber;

class WsGraphPopUpEditorWindow : public QWidget {
    Q_OBJECT
public:
    // For the selected point of the graph, whose numbers and formatters the fields show.
    WsGraphPopUpEditorWindow(WsEditableGraph& graph, QPoint values, std::function<void(QPoint)> take);

    // With its lower left corner at that point of the screen, and the keyboard in the first field.
    void openAtPoint(QPoint place);
    void endPopUpEditing() { close(); }
    void cancelPopUpEditing();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    // The fields use them until the end.
    const std::shared_ptr<const Formatter> m_xFormatter;
    const std::shared_ptr<const Formatter> m_yFormatter;
    Scrubber* m_xScrubber;
    Scrubber* m_yScrubber;
    std::function<void(QPoint)> m_take;  // none once it was called, or cancelled
};
