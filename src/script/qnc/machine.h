#pragma once

// Runs a script's code. Whoever runs it may set "stop" from another thread.

#include "script/qnc/hostcall.h"
#include "script/qnc/memory.h"
#include "script/qnc/program.h"

#include <atomic>
#include <vector>

class script_machine {
  public:
    script_machine(const script_program& run, script_memory& used, script_run& owner,
                   const std::atomic<bool>& stopped)
        : program(run), memory(used), host(owner), stop(stopped) {}

    // Gives the variables their first values, then calls main. What it returned; throws script_fault.
    int run(int count, uint32_t arguments);

  private:
    struct caller {
        const script_function* function;
        const script_instruction* next;
        const script_call* call;
        uint8_t* frame;
    };

    int32_t execute(const script_function& first, const std::vector<int32_t>& arguments);
    void enter(const script_call& call, int number);
    bool leave();
    void call_host(const script_call& call);

    const script_program& program;
    script_memory& memory;
    script_run& host;
    const std::atomic<bool>& stop;

    std::vector<caller> callers;
    const script_function* function = nullptr;
    const script_instruction* now = nullptr;
    uint8_t* frame = nullptr;
};
