// Ten million additions in a script, as a multiple of the time that Lua takes for them (package lua5.4).

#include "board/memory.h"
#include "script/qnc/engine.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>

namespace {

double seconds_since(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double run_script(const std::string& text) {
    const script_console console = {[] { return EOF; }, [](std::string_view) { return true; },
                                    [] { return true; }};
    script_run run(console, {});
    const auto start = std::chrono::steady_clock::now();
    script_execute({"loop.c", text}, {}, run,
                   [](std::string&, bool) { return std::optional<std::string>(); });
    return seconds_since(start);
}

double run_lua(const char* text) {
    const auto start = std::chrono::steady_clock::now();
    return std::system((std::string("lua5.4 -e '") + text + "'").c_str()) == 0 ? seconds_since(start) : 0;
}

} // namespace

int main() {
    memory_map_fixed();
    const double script =
        run_script("int main() { int i, s = 0; for (i = 0; i < 10000000; i++) s += i; return 0; }\n");
    const double lua = run_lua("local s = 0 for i = 0, 9999999 do s = s + i end");
    const double nothing = run_lua("");
    std::printf("10,000,000 additions: %.0f ms, %.2f times the time of Lua\n", script * 1000,
                script / (lua - nothing));
}
