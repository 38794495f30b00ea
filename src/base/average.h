#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// The mean of the last values, rounded upwards from a half.
class avg_window {
  public:
    explicit avg_window(size_t capacity) : capacity(capacity) {}

    void add(int32_t value) {
        if (values.size() < capacity) {
            values.push_back(value);
        } else {
            sum -= values[next];
            values[next] = value;
        }
        sum += value;
        next = (next + 1) % capacity;
    }

    int32_t mean() const { // 0 when empty
        const auto held = int64_t(values.size());
        return held ? int32_t((sum + held / 2) / held) : 0;
    }

  private:
    size_t capacity;
    std::vector<int32_t> values;
    size_t next = 0;
    int64_t sum = 0;
};
