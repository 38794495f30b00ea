#pragma once

// "/tool/svars": a stream of "name=value" lines, all variables at first and then each change.

void svar_stream_init();
