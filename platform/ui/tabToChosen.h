// Tab goes to the chosen button of a group, whose neighbours the arrow keys choose. Qt does so only from the moment
// when one of them has the focus.
#pragma once

class QButtonGroup;

void tabToChosen(QButtonGroup& group);
