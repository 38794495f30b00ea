#include "fs/fat.h"

#include "platform/errors.h"

int map_device_error(int status) {
    switch (status) {
    case 0:
        return 0;
    case -1:
        return sys::enxio;
    case -9:
    case -24:
        return sys::eacces;
    case -2:
    case -11:
    case -21:
    case -23:
        return sys::eagain;
    case -6:
        return sys::einval;
    case -12:
    case -14:
    case -15:
        return sys::enomedium;
    case -13:
        return sys::emediachanged;
    case -17:
        return sys::ebadformat;
    case -20:
        return sys::emediarequest;
    default:
        return sys::eio;
    }
}
