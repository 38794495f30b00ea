#pragma once

// Writes the code of one function after the other. The parser says what is to be computed; here stands how.

#include "script/qnc/program.h"

#include <cstddef>
#include <vector>

// Something that an expression speaks of. What lies in memory is fetched only when it is used.
struct script_operand {
    enum class where : uint8_t {
        constant, // number; of a real type: real
        frame,    // number: its place in the frame
        data,     // number: its place in the script's data
        memory,   // number: the place in the frame of an address, to which offset is added
        function, // number: which one
        host,     // function: one that the script hasn't written
    };
    where at = where::constant;
    bool is_place = false; // it can be assigned to, and has an address
    bool is_const = false;
    const script_type* type = nullptr;
    int32_t number = 0;
    int32_t offset = 0;
    double real = 0;
    const host_function* function = nullptr;
};

class script_generator {
  public:
    // What is written of one function
    struct work {
        script_function* function = nullptr;
        int top = 0;        // of the frame in use
        int variables = 0;  // above it lie only results of the present expression
        size_t label = 0;   // the last place that a jump may lead to
        size_t copy_at = 0; // the last result of "x++", and where it was copied
        int32_t copy = -1;
    };

    explicit script_generator(script_program& into) : program(into) {}

    work now;
    source_place place;

    int new_data(int size);
    script_operand new_variable(const script_type* type); // in the frame
    void forget_results() { now.top = now.variables; }
    void forget_unused(const script_operand& result); // of an expression that stands alone

    static script_operand constant(int32_t number);
    static script_operand real(double number);

    script_operand
    value(const script_operand& of); // fetched, so that it is a constant or stands in the frame
    script_operand convert(const script_operand& from, const script_type* to, bool is_cast = false);
    script_operand assign(const script_operand& to, const script_operand& from);
    script_operand binary(int sign, script_operand a, script_operand b); // signs are tokens
    script_operand negate(const script_operand& of);
    script_operand complement(const script_operand& of);
    script_operand is_zero(const script_operand& of);
    script_operand step(const script_operand& what, int sign, bool gives_old); // ++ and --
    script_operand address(const script_operand& of);
    script_operand target(const script_operand& pointer);
    script_operand element(const script_operand& of, const script_operand& index);
    script_operand member(const script_operand& of, const std::string& name);
    script_operand call(const script_operand& function, const std::vector<script_operand>& arguments);
    void clear(const script_operand& what);

    // One result that is written in two places, first here, then there
    struct either {
        script_operand value;
        size_t written = SIZE_MAX; // where the first one was copied
    };
    void keep(either& result, const script_operand& given);
    void copy(const script_operand& to, const script_operand& from); // two arrays of one size
    void give_back(const script_operand* result);                    // return
    void leave_function() { emit(OP_RETURN); }                       // at its end

    // A jump whose target is still to come, and a place that one jumps back to
    size_t jump();
    size_t jump_if(const script_operand& condition, bool when);
    size_t jump_if_equal(const script_operand& value, int32_t constant);
    size_t here();
    void lead(size_t jump, size_t to);
    void lead_here(size_t jump) { lead(jump, here()); }

    // For what is only looked at: all that was written since goes.
    size_t written() const { return now.function->code.size(); }
    void drop_since(size_t size);

    [[noreturn]] void fail(script_error error) const { throw script_fault{error, place}; }

  private:
    script_instruction& emit(int operation, int32_t a = 0, int32_t b = 0, int32_t c = 0);
    int32_t new_result(int size);
    script_operand in_frame(const script_type* type, int32_t place) const;
    script_operand result(int operation, const script_type* type, int32_t b, int32_t c = 0);
    int32_t slot(const script_operand& of); // where in the frame its value stands
    script_operand whole(const script_operand& record);
    script_operand combine(int sign, const script_operand& a, const script_operand& b);
    script_operand combine_reals(int sign, const script_operand& a, const script_operand& b);
    script_operand combine_pointers(int sign, const script_operand& a, const script_operand& b);
    void agree(either& result, const script_type* second) const;
    bool redirect(const script_operand& from, int32_t to);
    script_operand condition_value(const script_operand& of);

    script_program& program;
};
