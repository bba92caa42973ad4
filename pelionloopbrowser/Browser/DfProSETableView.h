// The table of loops that a search has found. Return does nothing in it, and the space bar is left to the window unless
// the browser plays the selected loop with it. Main thread only.
#pragma once

#include <QTableView>
#include <functional>

#include "platform/model/application/DelayedCalls.h"

class LoopResults;

class DfProSETableView : public QTableView {
    Q_OBJECT
public:
    explicit DfProSETableView(LoopResults& results, QWidget* parent = nullptr);

    // Asked about each key before the table uses it; returns whether it is a command of the browser. The second one
    // carries it out.
    std::function<bool(const QKeyEvent& event)> isKeyCommand;
    std::function<void()> doKeyCommand;

    // The row that the user has selected last, or -1.
    int selectedRow() const;
    void selectRowAndShow(int row);

signals:
    // The user drags loops out of the table, and has let go.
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
