// A number field with arrow keys and mouse wheel. Typed numbers are clamped to the range. Main thread only.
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

    // Sets the displayed number, unless the user is typing.
    void showNumber(double number);
    // Shows that several objects have different numbers. Stepping starts at `first`.
    void showMultiple(double first);

signals:
    // Emitted when the user changes the number: on each step, on Return, or when leaving the field after a change.
    void taken(double number);

protected:
    bool event(QEvent* event) override;
    void stepBy(int steps) override;
    QString textFromValue(double value) const override;
    double valueFromText(const QString& text) const override;
    QValidator::State validate(QString& text, int& position) const override;
    void fixup(QString& text) const override;

private:
    std::optional<double> typedNumber(QString text) const;
    void show(double number, bool isMultiple);

    const Formatter* m_formatter;
    const QString m_unit;
    bool m_isMultiple = false;
    bool m_isTyped = false;  // the user has typed something that is not yet committed
};
