#pragma once

// Memory cards usually end by taking no more writes: settings, events and logs then last until the next start
// only. Or they fill up, and take nothing new. People should know: on the terminal, by the lamp of the pages
// ("card_trouble") and by mail.

void card_trouble_init();
void card_trouble_start();
