// A form for inspectors, with one line of code per field. A field is bound to a key (property) of the edited object.
// Undo and all side effects belong into the object's setters. Main thread only.
//
//     form.title(tr("Attributes"));
//     form.text(tr("Name:"), "objectName").enabled("parametersActive");
//     form.color(tr("Color:"), "objectColor").shown("canHaveColor");
//     form.popUp(tr("Device:"), "deviceIndex", "deviceList");
//     form.setObject(inspector);
//
// Rows whose key the object lacks are hidden, and so are titles without visible rows. So one form serves many kinds of
// objects. Rows are updated whenever the object announces a change.
#pragma once

#include <QSet>
#include <QVariant>
#include <QWidget>
#include <functional>
#include <memory>
#include <vector>

#include "platform/model/observing/Observable.h"
#include "platform/ui/NumberField.h"

class Form;
class QComboBox;
class QFormLayout;
class QLabel;

// Options of a row. They refer to keys of the object; "!isLocked" negates "isLocked".
class FormRow {
public:
    // If one of these is called several times, all its keys must be true.
    FormRow& enabled(const QString& key);
    FormRow& shown(const QString& key);
    FormRow& titleFrom(const QString& key);
    FormRow& toolTipFrom(const QString& key);
    FormRow& toolTip(const QString& text);

    QWidget* field() const { return m_field; }

private:
    friend class Form;

    FormRow& require(const QString& key, QSet<QString>& unmetKeys, const std::function<void()>& update);

    Form* m_form = nullptr;
    QString m_key;
    QWidget* m_field = nullptr;
    QLabel* m_label = nullptr;
    QSet<QString> m_disablingKeys;  // keys for enabled() that are currently false
    QSet<QString> m_hidingKeys;     // the same for shown()
};

class Form : public QWidget {
    Q_OBJECT
public:
    explicit Form(QWidget* parent = nullptr);
    ~Form() override;

    // Sets the edited object, or null. Text that the user is typing is first committed to the previous object. Use a
    // Selection to edit several objects. A raw pointer must outlive the form, or be reset before it is destroyed.
    void setObject(std::shared_ptr<Observable> object);
    void setObject(Observable* object) { setObject(std::shared_ptr<Observable>(std::shared_ptr<void>(), object)); }

    void title(const QString& text);
    FormRow& text(const QString& label, const QString& key);
    FormRow& number(const QString& label, const QString& key, const NumberRange& range = {});
    FormRow& slider(const QString& label, const QString& key, int minimum, int maximum);
    FormRow& checkBox(const QString& title, const QString& key);
    // The value of `key` is the index of the selected title in the list, or the title itself. In the list, "-" is a
    // separator, "-Title" is disabled, and "!Title" is only listed while it is selected. See also literalTitle().
    FormRow& popUp(const QString& label, const QString& key, const QString& listKey);
    // A pop-up menu with fixed titles and a value for each.
    struct Choice {
        QString title;
        QVariant value;
    };
    FormRow& popUp(const QString& label, const QString& key, const QList<Choice>& choices);
    FormRow& color(const QString& label, const QString& key);
    // Read-only explanatory text.
    FormRow& note(const QString& key);
    // A custom field. `show` displays a value, which can be Multiple. Call write() when the user changes it.
    FormRow& field(const QString& label, const QString& key, QWidget* field, std::function<void(const QVariant&)> show);

    // Writes a value that the user has chosen. Does nothing while the form itself changes its fields.
    void write(const QString& key, const QVariant& value);

    // For tests: the sorted keys that no edited object has had so far. Set one object of each kind, then expect this to
    // be empty; remaining keys are misspelt.
    QStringList keysThatNoObjectHad() const;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    friend class FormRow;

    void bind(const QString& key, std::function<void(const QVariant&)> show);
    void keyChanged(const QString& key);
    void showChanges();
    FormRow& popUp(const QString& label, const QString& key, QComboBox* box);
    void updateRows();

    QFormLayout* m_layout;
    std::vector<std::unique_ptr<FormRow>> m_rows;
    struct Section {
        QLabel* title;
        size_t firstRow;
    };
    std::vector<Section> m_sections;
    struct Binding {
        QString key;
        std::function<void(const QVariant&)> show;
    };
    std::vector<Binding> m_bindings;  // in the order in which keys are read

    std::shared_ptr<Observable> m_object;
    Observation m_observation;
    QSet<QString> m_changedKeys;      // changed but not yet displayed
    QSet<QString> m_keysToShow;       // being displayed
    QSet<QString> m_foundKeys;        // keys that any object has had so far
    bool m_isShowing = false;
};
