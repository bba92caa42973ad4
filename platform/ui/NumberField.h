// A number field with arrow keys and mouse wheel. Typed numbers are clamped to the range. Escape restores the old one.
// Main thread only.
#pragma once

#include <QDoubleSpinBox>
#include <limits>
#include <optional>

#include "platform/model/values/Formatter.h"

struct NumberRange {
    double minimum = 0;
    double maximum = std::numeric_limits<int>::max();
    double step = 1;
    int decimals = 0;
    QString unit = {};                     // suffix, such as " BPM"
    const Formatter* formatter = nullptr;  // for custom text, such as note names; must outlive the field
};

class NumberField : public QDoubleSpinBox {
    Q_OBJECT
public:
    explicit NumberField(const NumberRange& range, QWidget* parent = nullptr);

    // Sets the displayed number. While the user is typing, only sets the number that Escape restores.
    void showNumber(double number);
    // Shows that several objects have different numbers. Stepping starts at `first`.
    void showMultiple(double first);

signals:
    // Emitted when the user changes the number: on each step, on Return, or when leaving the field after a change.
    void taken(double number);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void stepBy(int steps) override;
    QString textFromValue(double value) const override;
    double valueFromText(const QString& text) const override;
    QValidator::State validate(QString& text, int& position) const override;
    void fixup(QString& text) const override;

private:
    struct Shown {
        double number = 0;
        bool isMultiple = false;
    };

    std::optional<double> typedNumber(QString text) const;
    void show(const Shown& shown);
    void take();

    const Formatter* m_formatter;
    const QString m_unit;
    Shown m_shown;  // as set by the program or last committed
    bool m_isMultiple = false;
    bool m_isTyped = false;  // the user has typed something that is not yet committed
};
