// The fields of an inspector, a line of code each. A field shows a key of the object that is edited and writes to it;
// undo and everything else is the business of the object's setters. Main thread only.
//
//     form.title(tr("Attributes"));
//     form.text(tr("Name:"), "objectName").enabled("parametersActive");
//     form.color(tr("Color:"), "objectColor").shown("canHaveColor");
//     form.popUp(tr("Device:"), "deviceIndex", "deviceList");
//     form.setObject(inspector);
//
// A row disappears when the object has no such key, and a title with the last row below it, so that one form serves
// many kinds of objects. Rows follow every change that the object announces.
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

// What can be said of a row besides its field. Keys are the object's; "!isLocked" is true when "isLocked" is not.
class FormRow {
public:
    // Of several keys, all must hold.
    FormRow& enabled(const QString& key);
    FormRow& shown(const QString& key);
    FormRow& titleFrom(const QString& key);
    FormRow& toolTipFrom(const QString& key);
    FormRow& toolTip(const QString& text);

    QWidget* field() const { return m_field; }

private:
    friend class Form;
    Form* m_form = nullptr;
    QString m_key;
    QWidget* m_field = nullptr;
    QLabel* m_label = nullptr;
    QSet<QString> m_unmetKeys;  // of those that enable it
    bool m_isShown = true;
};

class Form : public QWidget {
    Q_OBJECT
public:
    explicit Form(QWidget* parent = nullptr);
    ~Form() override;

    // Edits this object from now on, or none. What the user is typing goes to the former one. Several objects are
    // edited as a Selection. A plain pointer is for a controller that outlives the form, or takes itself away before
    // it ends.
    void setObject(std::shared_ptr<Observable> object);
    void setObject(Observable* object) { setObject(std::shared_ptr<Observable>(std::shared_ptr<void>(), object)); }

    void title(const QString& text);
    FormRow& text(const QString& label, const QString& key);
    FormRow& number(const QString& label, const QString& key, const NumberRange& range = {});
    FormRow& slider(const QString& label, const QString& key, int minimum, int maximum);
    FormRow& checkBox(const QString& title, const QString& key);
    // The key is the position of the chosen title in the list, or the title itself. In the list, "-" is a separator,
    // "-Title" cannot be chosen, and "!Title" is only shown while it is the one chosen.
    FormRow& popUp(const QString& label, const QString& key, const QString& listKey);
    // The same with fixed titles and the value that each stands for.
    struct Choice {
        QString title;
        QVariant value;
    };
    FormRow& popUp(const QString& label, const QString& key, const QList<Choice>& choices);
    FormRow& color(const QString& label, const QString& key);
    // A text that explains something and cannot be edited.
    FormRow& note(const QString& key);
    // Any other field. `show` displays a value, which can be Multiple; the field's user changes it with write().
    FormRow& field(const QString& label, const QString& key, QWidget* field, std::function<void(const QVariant&)> show);

    // Writes a value that the user has chosen. Does nothing while the form itself changes its fields.
    void write(const QString& key, const QVariant& value);

    // The keys that none of the form's objects has had so far, sorted. A form's test gives it one object of each kind
    // and expects none: what is left is misspelt.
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
    std::vector<Binding> m_bindings;  // their order is that in which keys are read

    std::shared_ptr<Observable> m_object;
    Observation m_observation;
    QSet<QString> m_changedKeys;      // since they were last shown
    QSet<QString> m_keysToShow;       // just now
    QSet<QString> m_foundKeys;        // in any object so far
    bool m_isShowing = false;
};
