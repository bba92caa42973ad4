// Two number fields next to the mouse, for the input and output of a point. Return or a click elsewhere accepts the
// numbers, Escape discards them. Then the window deletes itself. Main thread only.
#pragma once

#include <QWidget>
#include <functional>

#include "corvina/Source/Mixer/Graph/WsEditableGraph.h"

class Scrubber;

class WsGraphPopUpEditorWindow : public QWidget {
    Q_OBJECT
public:
    // For the selected point of the graph. The fields show its numbers with the graph's formatters.
    WsGraphPopUpEditorWindow(WsEditableGraph& graph, QPoint values, std::function<void(QPoint)> take);

    // Places the lower left corner at this point of the screen, and focuses the first field.
    void openAtPoint(QPoint place);
    void endPopUpEditing() { close(); }
    void cancelPopUpEditing();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    // Used by the fields as long as they exist.
    const std::shared_ptr<const Formatter> m_xFormatter;
    const std::shared_ptr<const Formatter> m_yFormatter;
    Scrubber* m_xScrubber;
    Scrubber* m_yScrubber;
    std::function<void(QPoint)> m_take;  // empty after it was called, or after cancelling
};
