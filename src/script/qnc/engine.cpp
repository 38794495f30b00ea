#include "script/qnc/engine.h"

#include "base/format.h"
#include "script/qnc/machine.h"
#include "script/qnc/parser.h"

#include <algorithm>
#include <cstring>

namespace {

uint32_t put_arguments(script_memory& memory, const std::vector<std::string>& arguments) {
    const uint32_t list = memory.allocate(uint32_t(arguments.size() + 1) * 4);
    for (size_t i = 0; i < arguments.size(); i++) {
        const uint32_t text = memory.keep_text(arguments[i]);
        memcpy(memory.at(list + uint32_t(i) * 4, 4), &text, 4);
    }
    return list;
}

std::string told(const script_fault& fault, const preprocessed_script& source) {
    const std::string& file = source.files[std::min(size_t(fault.place.file), source.files.size() - 1)];
    return (source.error_text.empty() ? "" : source.error_text + "\n") +
           strprintf("Veltrun: error %d : %s (%s:%d)", fault.error, script_error_text(fault.error),
                     file.c_str(), fault.place.line);
}

} // namespace

script_end script_execute(const script_text& script, const std::vector<std::string>& arguments,
                          script_run& run, const include_reader& read) {
    preprocessed_script source;
    script_end end;
    try {
        if (script.is_prepared) {
            source.text = script.text;
            source.files = {script.file};
        } else {
            preprocess(source, script.file, script.text, read);
        }
        if (source.text.size() > LONGEST_SCRIPT) {
            throw script_fault{OUT_OF_MEMORY, {}};
        }
        end.prepared = source.text;
        script_program program;
        script_parser(script_tokens(source.text), program).run();
        run.memory.begin(program.data);
        script_machine machine(program, run.memory, run, run.stop);
        end.result = machine.run(int(arguments.size()), put_arguments(run.memory, arguments));
    } catch (const script_exit& exit) {
        end.result = exit.result;
    } catch (const script_fault& fault) {
        end.result = fault.error;
        end.fault = told(fault, source);
    }
    return end;
}
