// The table of search results. It ignores Return, and passes the space bar to the window unless the browser uses it to
// play the selected loop. Main thread only.
#pragma once

#include <QTableView>
#include <functional>

#include "platform/model/application/DelayedCalls.h"

class LoopResults;

class DfProSETableView : public QTableView {
    Q_OBJECT
public:
    explicit DfProSETableView(LoopResults& results, QWidget* parent = nullptr);

    // The first is called for each key press and returns whether it is a command of the browser; the second executes
    // it.
    std::function<bool(const QKeyEvent& event)> isKeyCommand;
    std::function<void()> doKeyCommand;

    // The row that the user has selected last, or -1.
    int selectedRow() const;
    void selectRowAndShow(int row);

signals:
    // Emitted when the user starts and ends dragging loops out of the table.
    void dragStarted();
    void dragEnded();
    void deletePressed(int row);

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void startDrag(Qt::DropActions actions) override;

private:
    void storeColumns();

    LoopResults& m_results;
    DelayedCalls m_delayed;
};
