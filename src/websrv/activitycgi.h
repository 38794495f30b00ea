#pragma once

// "activity.cgi" finds when something moved in recordings, by what each picture tells of it: for these
// cameras and, with "actmask", only in these cells. Pauses of up to "dwell" seconds don't end a stretch. With
// "state" OFF it finds when nothing moved. A line of the list has number, camera, time, UTC offset, and
// seconds.

void activity_cgi_init();
