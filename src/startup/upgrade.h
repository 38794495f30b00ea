#pragma once

// An upgrade on a plugged drive takes over the web pages at the start and needs a person at the unit.
void upgrade_detect();
