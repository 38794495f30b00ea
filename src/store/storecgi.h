#pragma once

// Web functions that tell what is recorded: partition_info.cgi, vrealms.cgi, vindex.cgi, vparts.cgi. Each
// user sees only the cameras whose recordings he may see.

void storecgi_init();
