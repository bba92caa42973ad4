// What the audio engine asks about files: the project's folder, whether a sample may be thrown away, and errors of the
// disk.
#pragma once

namespace pelion {

void installFileAnswers();

}  // namespace pelion
