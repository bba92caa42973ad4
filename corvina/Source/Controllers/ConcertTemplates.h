// What new concerts are made from: the concerts that come with the program, and those that the user keeps in a support
// folder "Corvina Concerts" or in folders therein. Main thread only.
#pragma once

#include <QStringList>
#include <functional>

class QWidget;

// Their paths, the program's own first.
QStringList concertTemplates();

// Lets the user choose one, and hands its path to `take`; an empty one when a concert is to be opened instead. Returns
// at once, with a list in front. A second call brings that to the front.
void chooseConcertTemplate(std::function<void(const QString& path)> take);
// Takes the list away, if there is one: a concert has come up in another way.
void endChoiceOfConcertTemplate();
