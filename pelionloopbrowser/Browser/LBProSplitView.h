// The divider between the keywords and the loops that were found. When keywords are buttons it shows whole rows of
// them, and the table keeps some room. Main thread only.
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
    int m_wantedPosition = 0;  // a low window makes it lower for as long as it is
};
