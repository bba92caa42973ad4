// The rows of an inspector with which the user gives a picture, under the keys "imageData" and "stretchToFit".
#pragma once

#include <functional>

class Form;
class QString;

// The rows are enabled by `enabledKey`. The button calls `selectImage`.
void addPictureRows(Form& form, const QString& enabledKey, std::function<void()> selectImage);
