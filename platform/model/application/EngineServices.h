// Connects engine code to the Qt application.
#pragma once

// Engine code then uses UserSettings::standard() for its settings and Qt's event loop for calls on the main thread; its
// notices are posted on the default notification centre, on the main thread. Call it once at start-up.
void installEngineServices();
