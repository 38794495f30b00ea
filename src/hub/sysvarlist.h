#pragma once

// The registry behind hub/sysvar.h, for those who list, save or announce variables and for scripts that
// bring variables of their own.

#include "hub/sysvar.h"

#include <vector>

inline constexpr size_t SV_LONGEST_NAME = 29;

struct sysvar : sv_row {
    explicit sysvar(const sv_row& row) : sv_row(row) {}

    int group = SV_NONE;

    std::atomic<bool> marked = false; // is in the list of changes
    sysvar* next_change = nullptr;
    sysvar* next_in_bucket = nullptr;

    bool indexed() const { return flags & (SV_INDEXED | SV_INDEXED_WHOLE); }
    bool hidden() const { return flags & SV_NO_ECHO; }
    bool is_private() const { return flags & SV_PRIVATE; }
    bool takes_secrets() const { return hidden() || is_private() || keeps.of; } // so no log tells what is set
    bool listed() const {
        return !(flags & (SV_NO_ECHO | SV_STICKY));
    } // a sticky one is cleared by being shown
    bool stored() const { return !(flags & (SV_NO_STORE | SV_READ_ONLY)); }
};

// Registers a variable, or tells why that can't be.
sysvar* sysvar_add(int group, const sv_row& row, std::string& problem);

// Held while a value is set as text and its callback runs. Lock order: this one, then a module's own.
extern std::recursive_mutex sysvar_set_lock;

// "name" or "name[3]"; the index is -1 for "name[]". Null when unknown or out of range.
sysvar* find_sysvar(std::string_view name, int* index = nullptr);
std::vector<sysvar*> sysvar_list(); // in name order, without regard to letter case
std::vector<sysvar*> build_group_svar_list(int group);

int write_sysvar_value(sysvar* variable, int index, std::string_view text);
int set_sysvar_whole(std::string_view name, std::string_view text);    // a long text is refused, not cut
int set_sysvar_silently(std::string_view name, std::string_view text); // no callback, no change
int set_sysvar_saved(std::string_view name, std::string_view value);   // as a form has it
bool sysvar_take_default(sysvar& variable); // false when its limits don't allow that

// Calls what a change of a SV_MAY_WAIT variable calls, on the task of its group.
void sysvar_call_later(sysvar& variable, int index);
int sysvar_act_later(sysvar& variable, std::string text);

// Values as text, the real ones: whoever shows them looks at hidden() first.
enum class sv_style {
    bare,       // one text as it is
    plain,      // a line of name=value: texts of arrays in quotes
    quoted,     // all texts in quotes
    javascript, // quoted and made safe for a script
    form,       // plain, with what the form reader decodes as %XX
};
void sysvar_append_element(const sysvar& variable, int index, sv_style style, std::string& out);
void sysvar_append_value(const sysvar& variable, sv_style style, std::string& out);

// All variables changed since the last call, each once, in name order. Waits for the first one.
std::vector<sysvar*> sysvar_take_changes();
void sysvar_wake_changes(); // returns an empty list to the one who waits

// Fetches the value of a SV_PERIPHERAL, SV_VOLATILE variable before it is read: 0 or -1.
using sysvar_fetcher = int (*)(sysvar& variable);
void sysvar_set_fetcher(sysvar_fetcher fetcher);
int sysvar_refresh(sysvar& variable);

// Groups
int create_sysvar_group(const char* name); // the index, of an existing one too; -1 when there is no room
int find_sysvar_group(std::string_view name);
std::string sysvar_group_name(int group);
int sysvar_group_count();

// Variables of scripts, with storage that is never freed. Null for a bad parameter or a name that is taken.
std::atomic<int32_t>* sv_create_numeric(int group, const char* name, int count);
sv_text_store* sv_create_string(int group, const char* name, int size);
sv_text_store* sv_create_hexstr(int group, const char* name, int size);
sv_text_store* sv_create_string_array(int group, const char* name, int count, int size, uint32_t flags = 0,
                                      sv_changed changed = {});
