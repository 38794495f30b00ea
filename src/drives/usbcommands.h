#pragma once

// The console's commands for USB drives: USB_ALLOC, USB_RESERVE, USB_LIST and others.

void usb_commands_init();
