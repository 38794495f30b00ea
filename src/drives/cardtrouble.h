#pragma once

// Memory cards usually end by taking no more writes, or fill up. Settings, events and logs then last until
// the next start only, which people should know: on the terminal, by the lamp of the pages ("card_trouble")
// and by mail.

void card_trouble_init();
void card_trouble_start();
