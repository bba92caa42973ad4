// The divider between the keywords and the loops that were found. In the button view it snaps to whole rows of buttons,
// and the table keeps a minimum height. Main thread only.
#pragma once

#include <QSplitter>

class LBProSplitView : public QSplitter {
    Q_OBJECT
public:
    static constexpr int minimumTableHeight = 95;

    explicit LBProSplitView(QWidget* parent = nullptr);

    // Whether the keywords are buttons.
    void setShowsButtonRows(bool showsButtonRows);

    // The height of the keywords.
    int position() const;
    void setPosition(int position);
    // The nearest height that is allowed while both parts together have `room`.
    int constrainedPosition(int position, int room) const;

protected:
    QSplitterHandle* createHandle() override;
    void resizeEvent(QResizeEvent* event) override;

private:
    class Handle;
    void adjustSubviewsToConstraints();

    bool m_showsButtonRows = true;
    int m_wantedPosition = 0;  // the height that the user has set; temporarily reduced while the window is too small
};
