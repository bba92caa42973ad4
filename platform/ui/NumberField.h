// A number that is typed, stepped with the arrow keys or turned with the wheel. One that is typed outside the range
// becomes the nearest in it. Main thread only.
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
    QString unit = {};                     // stands behind the number: " BPM"
    const Formatter* formatter = nullptr;  // for numbers that read otherwise, such as notes; outlives the field
};

class NumberField : public QDoubleSpinBox {
    Q_OBJECT
public:
    explicit NumberField(const NumberRange& range, QWidget* parent = nullptr);

    // Shows another number, unless the user is typing just now.
    void showNumber(double number);
    // Shows that there are several numbers; stepping starts at this one.
    void showMultiple(double first);

signals:
    // The user has chosen a number: with each step, on Return, or by leaving the field after a change.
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
    bool m_isTyped = false;  // and not yet taken
};
