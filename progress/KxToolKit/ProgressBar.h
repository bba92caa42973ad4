// One bar of a KxTkProgressGroup, with its texts, its abort button and a line below it.
#pragma once

#include <QWidget>

#include "progress/KxToolKit/KxTkProgressGroup.h"

class QLabel;
class QProgressBar;
class QToolButton;

class ProgressBar : public QWidget {
public:
    explicit ProgressBar(KxTkToolkit toolkit);

    KxTkPBarID pbID() const { return m_id; }

    void setProgress(double value);
    double progress() const { return m_value; }
    void setMinValue(double value);
    double minValue() const { return m_minimum; }
    void setMaxValue(double value);
    double maxValue() const { return m_maximum; }
    double fractionalProgress() const;
    void setIndeterminate(bool isIndeterminate);
    bool indeterminate() const { return m_isIndeterminate; }
    void setLabel(const QString& label);
    void setProgressInfo(const QString& info);

    void setAbortEnabled(bool isEnabled);
    bool abortEnabled() const { return m_isAbortEnabled; }
    // Changes only the flag; unlike abortTask(), it posts nothing.
    void setAborted(bool isAborted) { m_isAborted = isAborted; }
    bool aborted() const { return m_isAborted; }
    // What the button does.
    void abortTask();
    // Shared by all bars of all groups.
    static void showAbortButtons(bool areShown) { s_showsAbortButtons = areShown; }

    void showSeparatorLine(bool isShown);

private:
    void showValue();

    static inline bool s_showsAbortButtons = false;
    const KxTkPBarID m_id;
    // The child widgets belong to this widget through its layouts, so Qt deletes them with it.
    QLabel* m_label;
    QProgressBar* m_indicator;
    // Null if the buttons were switched off when the bar was created.
    QToolButton* m_abortButton = nullptr;
    QLabel* m_info;
    QWidget* m_separator;
    double m_minimum = 0;
    double m_maximum = 1;
    // Stays within the two limits, which never cross.
    double m_value = 0;
    // Setting progress does not end this state: the value is stored, but the indicator stays
    // animated until setIndeterminate(false).
    bool m_isIndeterminate = true;
    bool m_isAbortEnabled = false;
    bool m_isAborted = false;
};
