// The rows of an inspector with which the user gives a picture, under the keys "imageData" and "stretchToFit".
#pragma once

#include <functional>

class Form;
class QString;

// They are enabled by that key. `selectImage` is what the button does.
void addPictureRows(Form& form, const QString& enabledKey, std::function<void()> selectImage);
