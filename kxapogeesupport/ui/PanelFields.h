// Fields that all panels share: a level with slider and number, and radio buttons. Main thread only.
#pragma once

#include <QStringList>
#include <QWidget>

class Form;
class FormRow;
class NumberField;
class QButtonGroup;
class QSlider;

// Accepts any number. The receiver of taken() must limit it.
class LevelField : public QWidget {
    Q_OBJECT
public:
    explicit LevelField(const QString& name);

    void setRange(std::pair<int, int> range);
    void showLevel(int decibels);

signals:
    void taken(int decibels);

private:
    QSlider* m_slider;
    NumberField* m_number;
};

class RadioButtons : public QWidget {
    Q_OBJECT
public:
    RadioButtons(const QString& name, const QStringList& titles);

    void showChoice(int index);

signals:
    void taken(int index);

private:
    QButtonGroup* m_buttons;
};

// Add a row with such a field. `range` is called each time the level is displayed.
FormRow& addLevel(Form& form, const QString& label, const QString& key, std::function<std::pair<int, int>()> range);
FormRow& addRadioButtons(Form& form, const QString& label, const QString& key, const QStringList& titles);
