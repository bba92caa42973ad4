// Where the stage's meshes, shaders and pictures are. From any thread.
#pragma once

#include <QString>

// The path of a file in one of the program's resource folders, such as "Meshes". The file need not exist.
QString WsStageResourcePath(const QString& folder, const QString& fileName = {});
// Whether the path lies among the program's own resources, and does not come from a concert.
bool WsIsProgramResource(const QString& path);

// The first of the stage's files that is missing or has not the size that the generator has listed; empty when all are
// there. The program logs it when it starts. A damaged file affects only the picture, not the sound.
QString WsDamagedStageResource(const QString& folder = WsStageResourcePath({}));
