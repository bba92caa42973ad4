// Callbacks of the audio engine about files: the project's folder, whether a sample may be deleted, and disk errors.
#pragma once

namespace pelion {

void installFileAnswers();

}  // namespace pelion
