#include "board/memory.h"
#include "fs/fileapi.h"
#include "script/qnc/engine.h"

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <random>
#include <string>
#include <thread>

namespace {

using namespace std::chrono_literals;

struct outcome {
    int result;
    std::string printed;
    std::string fault;
};

// Ends scripts that would run for ever.
class time_limit {
  public:
    time_limit(script_run& watched, std::chrono::milliseconds longest)
        : thread([this, &watched, longest] {
              std::unique_lock guard(lock);
              if (!changed.wait_for(guard, longest, [this] { return done; })) {
                  watched.stop = true;
              }
          }) {}
    ~time_limit() {
        {
            std::lock_guard guard(lock);
            done = true;
        }
        changed.notify_all();
        thread.join();
    }

  private:
    std::mutex lock;
    std::condition_variable changed;
    bool done = false;
    std::thread thread;
};

outcome run(const std::string& text, std::chrono::milliseconds longest = 60s,
            const std::vector<std::string>& arguments = {}) {
    memory_map_fixed();
    outcome seen;
    const script_console console = {[] { return EOF; },
                                    [&](std::string_view printed) {
                                        seen.printed += printed;
                                        return seen.printed.size() < 100000;
                                    },
                                    [] { return true; }};
    script_run used(console, {});
    const time_limit limit(used, longest);
    const script_end end = script_execute({"x.c", text}, arguments, used, [](std::string& name, bool) {
        return name == "two.h" ? std::optional<std::string>("#define TWO 2\nint deep = 1 / 0;\n")
                               : std::nullopt;
    });
    seen.result = end.result;
    seen.fault = end.fault;
    return seen;
}

outcome run_main(const std::string& body, const std::string& outside = "") {
    return run(outside + "\nint main(int argc, char **argv) {\n" + body + "\n}\n");
}

TEST(Scripts, FollowTheLanguage) {
    struct {
        const char* outside;
        const char* body;
        const char* printed;
    } const programs[] = {
        {"", "int i, s = 0; for (i = 0; i < 10; i++) { if (i == 5) continue; s += i; } printf(\"%d\", s);",
         "40"},
        {"", "int x = 0; switch (2) { case 1: x = 1; case 2: x = 2; case 3: x = 3; } printf(\"%d\", x);",
         "3"},
        {"", "int a = 5, b = 3; printf(\"%d %d\", a - -b, a / *&b);", "8 1"},
        {"enum { A, B = 5, C };", "printf(\"%d %d %d\", A, B, C);", "0 5 6"},
        {"int t[2][3] = {{1, 2, 3}, {4, 5, 6}}; char s[] = \"abc\";",
         "int *p = &t[0][0]; printf(\"%d %d %d\", p[5], sizeof(s), &t[1][1] - p);", "6 4 4"},
        {"struct p { char c; int x; double d; };",
         "struct p a; printf(\"%d %d\", sizeof(struct p), (char*)&a.d - (char*)&a);", "16 8"},
        {"#define JOIN(a, b) a ## b\n#define TEXT(x) #x",
         "int xy = 7; printf(\"%d%s\", JOIN(x, y), TEXT( a b ));", "7a b"},
        {"#define N 3 // three", "int a[N]; printf(\"%d\", sizeof(a));", "12"},
        {"int even(int n) { return n == 0 ? 1 : odd(n - 1); } int odd(int n) { return n == 0 ? 0 : even(n - "
         "1); }",
         "printf(\"%d%d\", even(10), odd(10));", "10"},
        {"double half(int x) { return x / 2.0; }", "double (*f)(int) = half; printf(\"%.2f\", f(5));",
         "2.50"},
        {"", "int n = 0; static int k = 3; do { n++; } while (n < 10 && n != k); printf(\"%d\", n);", "3"},
        {"",
         "unsigned u = 0xFFFFFFFF; char c = 200; short s = 40000; printf(\"%u %d %d %d\", u, u > 1, c, s);",
         "4294967295 1 -56 -25536"},
        {"", "printf(\"%d %d %d %d\", 4294967295, 010, '\\101', 0x1F);", "2147483647 8 65 31"},
        {"", "printf(\"%u %d\", 3000000000u, 3000000000u / 2 == 1500000000);", "3000000000 1"},
        {"",
         "char b[20]; int i; double d; sscanf(\"12 ab 3.5\", \"%d %s %lf\", &i, b, &d); printf(\"%d%s%g\", "
         "i, b, d);",
         "12ab3.5"},
        {"", "int i = 0; again: if (i++ < 3) goto again; printf(\"%d\", i);", "4"},
        {"", "printf(\"%.4f %g\", atan2(1.0, 1.0), pow(2.0, 10.0));", "0.7854 1024"},
        {"int x = 1, g = 7;", "extern int g; g++; printf(\"%d %d\", x, g);", "1 8"},
        {"", "printf(\"%d %d %d\", -1u > 0, (argc ? 1u : -1) > (argc ? -1 : 1u), ((1 ? 1 : 2.0) / 2) > 0);",
         "1 1 1"},
        {"#define MAX(a, b) ((a) > (b) ? (a) : (b))\n#define SQUARE(x) ((x) * (x))\n#define CALL(f) f(3)",
         "printf(\"%d %d\", MAX(MAX(1, 5), /* one, ) */\n  MAX(2, // another\n 3)), CALL(SQUARE));", "5 9"},
        {"int count = 5;\n#define count count + 1\n#define SAME(x) x\n#define TEXT(x) #x\n#define SHOW(x) "
         "TEXT(x)",
         "printf(\"%d %s\", SAME(count), SHOW(count));", "6 count+1"},
        {"char names[][8] = {\"one\", \"two\"}; struct { int a[2], b; } list[] = {1, 2, 3, 4, 5, 6, {{7}, "
         "8}};",
         "printf(\"%s %d %d\", names[1], sizeof(names), list[sizeof(list) / 12 - 1].b);", "two 16 8"},
        {"enum { A = 1 || 0, B = A && 1 / 1, C = 0 || 5 }; int t[2 && 3];\ntwice(x) { return 2 * x; }",
         "switch (1) { case 0 || 1: printf(\"%d%d%d %d %d\", A, B, C, sizeof(t), twice(21)); }", "111 4 42"},
        {"#define x 5\n#define JOIN(a, b) a ## b\n#define SAME(x) x",
         "int xy = 7, yx = 8; printf(SAME(\"%d%d)\"), JOIN(x, y), JOIN(y, x));", "78)"},
        {"#if !defined N && -2 < ~0 && +1\nint a = 5;\n#else\nint a = 6;\n#endif", "printf(\"%d\", a);", "5"},
        {"int called() { printf(\"called \"); return 1; }",
         "int t[] = {1, 2,}; printf(\"%d%d %d\", 1 || called(), 0 && called(), sizeof(t));", "10 8"},
        {"unsigned char one = 1; unsigned two = 2; int eight = 8;",
         "printf(\"%d %d %.0f\", (1 ? one : 1) - 2 < 0, -eight >> two, argc == 0 ? 3000000000u : 1.0);",
         "1 -2 3000000000"},
        // No camera moves here: what can't be asked for is refused first.
        {"",
         "printf(\"%d %d %d %d\", tlm_motion_control(0, 257, 256), tlm_zoom_relative(0, 257, 50), "
         "tlm_zoom_relative(0, 257, 100), tlm_assign_port(2, 2, 39));",
         "-3 -3 -1 -1"},
    };
    for (const auto& [outside, body, printed] : programs) {
        const outcome seen = run_main(std::string(body) + " return 0;", outside);
        EXPECT_EQ(seen.printed, printed) << body << seen.fault;
    }
    EXPECT_EQ(run("int main(int argc, char **argv) { return argc; }\n", 60s, {"a", "b"}).result, 2);
    EXPECT_EQ(run("int main() { exit(7); }\n").result, 7);
}

TEST(Scripts, TellWhatIsWrongAndWhere) {
    struct {
        const char* text;
        int error;
        int line;
    } const mistakes[] = {
        {"int main() {\n  int a = 0;\n  return 1 / a;\n}\n", DIVIDE_BY_ZERO, 3},
        {"int main() {\n  double a = 0;\n  a = 1 / a;\n  return 0;\n}\n", DIVIDE_BY_ZERO, 3},
        {"int main() {\n  int *p = 0;\n  return *p;\n}\n", NOT_AN_ADDRESS, 3},
        {"int main() {\n  char *p = malloc(10);\n  p[5000000] = 1;\n  return 0;\n}\n", NOT_AN_ADDRESS, 3},
        {"int f(int n) { return f(n + 1) + 1; }\nint main() { return f(0); }\n", STACK_EXHAUSTED, 1},
        {"int g();\nint main() { return g(); }\n", UNDEFINED_FUNCTION, 1},
        {"int main() {\n  return h();\n}\n", UNKNOWN_FUNCTION, 2},
        {"int main() {\n  return strlen();\n}\n", ARGUMENT_MISMATCH, 2},
        {"int main() {\n  x = 1;\n}\n", UNKNOWN_IDENTIFIER, 2},
        {"int main() {\n  int a;\n  a = 1;\n  int b;\n}\n", MISPLACED_DECLARATION, 4},
        {"int main() {\n  extern int nowhere;\n  return nowhere;\n}\n", UNRESOLVED_EXTERN, 2},
        {"const volatile int a;\nint main() { return 0; }\n", DECLARATION_ERROR, 1},
        {"#include \"two.h\"\nint main() { return TWO; }\n", DIVIDE_BY_ZERO,
         2}, // line 2 of the included file
        {"#define A 1\n#define A 2\nint main() { return A; }\n", MACRO_REDEFINED, 2},
        {"#if 1\nint main() { return 0; }\n", IF_WITHOUT_ENDIF, 2},
        {"#if 1 <\n#endif\n", IF_ERROR, 1},
        {"int main() { return 0; }", LINE_TOO_LONG, 1},
        {"int main() { return ` 0; }\n", LEXICAL_ERROR, 1},
        {"#error too old\n", ERROR_DIRECTIVE, 1},
        {"int main() {\n  int place[9];\n  if (setjmp(place) == 0)\n    longjmp(place, 1);\n}\n",
         LONGJMP_WITHOUT_SETJMP, 4},
    };
    for (const auto& [text, error, line] : mistakes) {
        const outcome seen = run(text);
        EXPECT_EQ(seen.result, error) << text << seen.fault;
        EXPECT_NE(seen.fault.find(":" + std::to_string(line) + ")"), std::string::npos) << text << seen.fault;
    }
    EXPECT_EQ(run("int main() { while (1) ; }\n", 50ms).result, INTERRUPTED);
    EXPECT_EQ(
        run("int f(int n) { return n < 2 ? n : f(n - 1) + f(n - 2); }\nint main() { return f(60); }\n", 50ms)
            .result,
        INTERRUPTED);
    std::string deep;
    for (int i = 0; i < 100000; i++) {
        deep += "(";
    }
    EXPECT_EQ(run("int main() { return " + deep + ";\n}\n").result, NESTING_TOO_DEEP);
}

// Writes behind its blocks, runs out of memory, and hands anything to the functions that it calls.
TEST(Scripts, HarmOnlyThemselves) {
    EXPECT_EQ(
        run_main("char *p = malloc(10), *q = malloc(10); memset(p, 65, 60); free(p); free(q); p = malloc(10);"
                 " return p != 0;")
            .result,
        1);
    EXPECT_EQ(run_main("int n = 0; while (malloc(1000)) n++; return n > 2000;").result, 1);
    for (const char* call :
         {"strlen((char*)3)", "memset((char*)&argc, 0, 5000000)", "memcpy(&argc, &argc, -1)",
          "sprintf((char*)&argc, \"%0500000d\", 1)", "printf(\"%s\", 5)", "free((char*)&argc)",
          "((int (*)(int))12345)(1)", "strcpy((char*)-1, \"a\")", "fgets((char*)1, 100, 0)"}) {
        const outcome seen = run_main(std::string("return ") + call + ";");
        EXPECT_TRUE(seen.result > 0 || seen.fault.empty()) << call;
    }
}

std::string repeated(const char* text, int count) {
    std::string all;
    for (int i = 0; i < count; i++) {
        all += text;
    }
    return all;
}

// Whatever grows without end, in the text or while it runs, ends with a fault of its own.
TEST(Scripts, TakeNoMoreThanTheirShare) {
    std::string doubling;
    for (int i = 0; i < 40; i++) {
        doubling += "#define A" + std::to_string(i) + " A" + std::to_string(i + 1) + " A" +
                    std::to_string(i + 1) + "\n";
    }
    const std::pair<std::string, int> texts[] = {
        {doubling + "int main() { return A0; }\n", OUT_OF_MEMORY},
        {doubling + "#define A40\nint main() { return 1 A0; }\n", OUT_OF_MEMORY},
        {"int main(int c, char **v) { return " + repeated("c ? 1 : ", 200000) + "2; }\n", NESTING_TOO_DEEP},
        {"int " + repeated("*", 400000) + "a; int " + repeated("*", 400000) + "b; int main() { a = b; }\n",
         NESTING_TOO_DEEP},
        {"int a" + repeated("[1]", 100000) + "; int main() { return 0; }\n", NESTING_TOO_DEEP},
        {"#define F(x) x\nint main() { return " + repeated("F(", 100000) + repeated(")", 100000) + "; }\n",
         NESTING_TOO_DEEP},
    };
    for (const auto& [text, error] : texts) {
        EXPECT_EQ(run(text).result, error) << text.substr(0, 80);
    }
    const std::pair<const char*, int> bodies[] = {
        {"while (1) xml_doc_create(\"a\");", OUT_OF_MEMORY},
        {"void *n = xml_doc_create(\"a\"); while (1) n = xml_doc_add_child(n, \"a\");", NESTING_TOO_DEEP},
        {"while (1) create_events(\"a\");", OUT_OF_MEMORY},
        {"int i; for (i = 0; i < 200000; i++) xml_doc_delete(xml_doc_create(\"a\")); return 1;", 1},
        {"*(int*)0x60000000 = 1;", NOT_AN_ADDRESS}, // where variables of all scripts would begin
    };
    for (const auto& [body, result] : bodies) {
        EXPECT_EQ(run_main(body).result, result) << body;
    }
    EXPECT_EQ(run_main("char *p = malloc(2900000); memset(p, 65, 2899999); printf(\"" + repeated("%s", 100) +
                       "\"" + repeated(", p", 100) + ");")
                  .result,
              OUT_OF_MEMORY);
}

TEST(Scripts, LeaveFilesToTheUnit) {
    const int owner = 0;
    fs_open_for(&owner);
    std::vector<int> files;
    for (int file; (file = sys::open("/tool/nil", sys::open_read)) >= 0;) {
        files.push_back(file);
    }
    fs_open_for(nullptr);
    files.push_back(sys::open("/tool/nil", sys::open_read));
    EXPECT_GE(files.back(), 0);
    for (const int file : files) {
        sys::close(file);
    }
}

const std::string SAMPLE = R"(#define MAX(a, b) ((a) > (b) ? (a) : (b))
struct item { int n; struct item *next; char name[8]; union { int i; double d; } u; };
typedef struct item item_t;
static int total = 3 + 4, table[3] = {1, 2};
int add(int a, char *b, ...) { return a + b[0]; }
int main(int argc, char **argv)
{
    int i, *p; item_t x, *q = &x; char text[10] = "ab\n";
    unsigned char c = 'x';
    for (i = 0; i < 5 && total; i++, total--) { if (i % 2) continue; else q->n += MAX(i, total) << 1; }
    switch (i) { case 5: p = &table[i - 4]; *p++ ^= ~i; break; default: goto out; }
    while (i-- > 0) do { c += add(i, text, 1.5, q); } while (0);
    q->u.d = c / 3.0; x.next = q; table[1] |= x.next->next->n, i = sizeof(item_t);
out: return printf("%d %s %5.2f", i, text, q->u.d);
}
)";

TEST(Scripts, survives_any_damage) {
    EXPECT_EQ(run(SAMPLE).fault, "");
    for (size_t length = 0; length < SAMPLE.size(); length++) {
        run(SAMPLE.substr(0, length) + "\n", 5ms);
    }
    std::minstd_rand random(1);
    for (int round = 0; round < 1500; round++) {
        std::string text = SAMPLE;
        for (int changes = 0; changes < 3; changes++) {
            const size_t at = random() % text.size(), other = random() % text.size();
            switch (random() % 3) {
            case 0:
                text[at] = "(){}[];,*&=+-0129'\"a#\n"[random() % 22];
                break;
            case 1:
                text.erase(at, random() % 12);
                break;
            default:
                text.insert(at, text.substr(other, random() % 20));
                break;
            }
        }
        run(text + "\n", 5ms);
    }
}

} // namespace
