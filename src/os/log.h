#pragma once

// The debug logger. No caller ever waits; a line is stamped with the millisecond tick and the thread's name.

#include <cstdarg>
#include <cstddef>

enum log_level : int { LOG_ERROR = 1, LOG_DEBUG = 16, LOG_DEBUG2 = 4096, LOG_USER = 8192 };

int log_printf(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
int log_vprintf(int level, const char* format, va_list arguments);

int logger_init(const char* output_path);
int logger_enable_output(bool enable);
void logger_set_output(const char* path);

// A consumer first receives the recent lines of its mask, then every new one.
struct logger_pipe;
logger_pipe* logger_attach(int mask);
size_t logger_read(logger_pipe* pipe, char* buffer, size_t length); // waits for data; 0: reading has ended
size_t logger_read_nowait(logger_pipe* pipe, char* buffer, size_t length);
void logger_end_reading(logger_pipe* pipe); // also for who waits in logger_read()
int logger_detach(logger_pipe* pipe);
