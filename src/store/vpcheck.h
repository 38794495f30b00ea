#pragma once

void vpcheck_init(); // the command VPCHECK, which looks at every partition file
