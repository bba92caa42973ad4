// The row of an inspector's form with a "Learn" button, which turns a key on and off.
#pragma once

#include <QString>

class Form;
class FormRow;

FormRow& addLearnRow(Form& form, const QString& key, const QString& accessibleName, const QString& toolTip);
