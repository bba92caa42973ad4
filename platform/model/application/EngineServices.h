// Gives engine code what it expects of its host.
#pragma once

// From now on settings of engine code are those of UserSettings::standard(), its calls for the main thread run in Qt's
// event loop, and its notices are posted on the default notification centre, on the main thread. Called once at the
// start.
void installEngineServices();
