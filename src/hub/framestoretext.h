#pragma once

// What the frame store's codes mean.

const char* fsto_error_text(int code);    // 0 or a negative error
const char* fsto_status_text(int status); // of a request: ended at 0 and below, in progress above
