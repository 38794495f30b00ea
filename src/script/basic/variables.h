#pragma once

// The variables of a program: those whose name ends in "@" belong to one process, all others to everybody.
// What isn't there yet is made when it is first named.

#include "script/basic/values.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

using basic_subscripts = std::vector<int32_t>;

struct basic_variable {
    std::string name;
    char type = '%';
    int32_t base = 0;
    std::vector<int32_t> sizes = {1};
    std::vector<basic_value> elements;

    basic_value& at(const basic_subscripts& place); // without subscripts: the first one
    bool is_array() const { return sizes.size() > 1 || sizes[0] > 1; }
};
using basic_scope = std::map<std::string, std::shared_ptr<basic_variable>>;

// One element that somebody waits for. It may be erased or get another type meanwhile.
struct basic_element {
    std::weak_ptr<basic_variable> variable;
    basic_subscripts place;

    basic_value* find() const; // null when it is gone, or isn't whole any more
};

class basic_variables {
  public:
    std::shared_ptr<basic_variable> find(basic_scope& local, const std::string& name);

    void dimension(basic_scope& local, const std::string& name, const std::vector<int32_t>& bounds);
    void set_base(basic_scope& local, int32_t base, int line);
    void define(basic_scope& local, char letter, char type);
    void erase(basic_scope& local, const std::string& name);
    void clear(basic_scope& local); // all become 0 or empty
    void forget_all();              // for a new program
    int32_t room() const;           // bytes that new variables may still take

    basic_scope global;

  private:
    static constexpr size_t MOST_BYTES = 32 << 20; // in all variables, those of processes too

    std::shared_ptr<basic_variable> make(basic_scope& scope, const std::string& name, char type,
                                         const std::vector<int32_t>& sizes);
    static bool is_local(const std::string& name);

    std::shared_ptr<size_t> taken = std::make_shared<size_t>(0);
    int32_t base = 0;
    bool dimensioned = false;
};
