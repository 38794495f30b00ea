#include "store/pendingtext.h"

#include <mutex>

namespace {

std::mutex hooks_lock;
store_text_hook text_hook;

} // namespace

void store_text_hook_set(const store_text_hook& hook) {
    std::lock_guard guard(hooks_lock);
    text_hook = hook;
}

store_text_hook get_text_hook() {
    std::lock_guard guard(hooks_lock);
    return text_hook;
}

size_t pending_text(domain_number domain) {
    const store_text_hook hook = get_text_hook();
    return hook.pending ? hook.pending(domain) : 0;
}
