// Where the stage's meshes, shaders and pictures are. From any thread.
#pragma once

#include <QString>

// The path of a file in one of the program's resource folders, such as "Meshes". The file need not exist.
QString WsStageResourcePath(const QString& folder, const QString& fileName = {});
// True if the path is one of the program's own resources, and not from a concert.
bool WsIsProgramResource(const QString& path);

// Returns the first of the stage's files that is missing or has another size than the generator has listed; empty if
// all are intact. The program logs it when it starts. A damaged file affects only the picture, not the sound.
QString WsDamagedStageResource(const QString& folder = WsStageResourcePath({}));
