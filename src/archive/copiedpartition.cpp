#include "archive/copiedpartition.h"

#include "base/errors.h"
#include "store/partitionreader.h"

int64_t copied_partition::write(int64_t, const void*, size_t) {
    return -sys::eacces;
}

int64_t copied_partition::control(uint32_t command, void* argument) {
    return command == FILE_LACKS_SOME ? lacks_some : open_file::control(command, argument);
}

bool copied_partition::passes_damage() {
    const bool passes = sys::failure() == sys::eio && partition_reader().open(path) == 0;
    lacks_some |= passes;
    return passes;
}
