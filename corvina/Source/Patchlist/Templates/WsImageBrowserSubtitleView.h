// The strip below the grid: name and description of the chosen concert. Main thread only.
#pragma once

#include <QWidget>

class WsImageBrowserSubtitleView : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    void setCurrentTitle(const QString& title) { set(m_title, title); }
    void setCurrentSubtitle(const QString& subtitle) { set(m_subtitle, subtitle); }

    // ---- Offered: Corvina does not call these ----

    const QString& currentTitle() const { return m_title; }
    const QString& currentSubtitle() const { return m_subtitle; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void set(QString& text, const QString& newText);

    QString m_title;
    QString m_subtitle;
};
