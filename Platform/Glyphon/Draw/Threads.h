#pragma once

namespace glyphon {

void tellOfThreads(void (*begins)(), void (*ends)());
void tellOfThisThread();  // when it ends, as it drops its fonts then

}  // namespace glyphon
