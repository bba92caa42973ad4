// For tests that begin as a user does: with the template that the chooser offers.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>

#include "corvina/Source/Controllers/WsDocumentController.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowWindowController.h"
#include "platform/testing/Eventually.h"

// Returns when its concert is open. One must be shown.
inline void chooseTemplate(const WsDocumentController& documents)
{
    for (auto* window : QApplication::topLevelWidgets()) {
        if (auto* chooser = qobject_cast<WsFanshowWindowController*>(window); chooser && chooser->isVisible())
            chooser->chooseTemplate();
    }
    ASSERT_TRUE(eventually([&] { return documents.currentDocument() != nullptr; }));
}
