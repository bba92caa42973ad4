// Forms side by side. Where the pane is too narrow for all their words, as with large letters, they stand below each
// other instead. The pane has to scroll vertically.
#pragma once

#include <QHBoxLayout>

class FormColumns : public QHBoxLayout {
public:
    using QHBoxLayout::QHBoxLayout;

    void setGeometry(const QRect& frame) override;

private:
    int widthSideBySide() const;
};
