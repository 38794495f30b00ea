"""The unit's pages as a browser sees them, once their scripts have run."""

import html
import os
import re
import subprocess
import tempfile
import time
import unittest

from unit import PATIENCE, Unit, becomes_true, put

# Saves settings as the pages do, and shows what they would say.
SAVING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><script type="module">
import { save } from "/unit.js";
for (const [name, value] of [["c_title[1]", 'Gate "north" & <b>'], ["c_title[1]", "x".repeat(40)], ["site_id", ""],
        ["nothing_such", "1"], ["live_cam", "1"], ["baudrate[0]", "7"], ["https_pass_phrase", "secret"]]) {
    const outcome = await save(name, value).catch(refusal => refusal.message);
    document.querySelector("pre").append(`${name}: ${outcome}\n`);
}
</script>"""
SAVED = """c_title[1]: Saved
c_title[1]: The unit has kept “xxxxxxxxxxxxxxxxxxxxxxxxxxxxxx”.
site_id: Saved
nothing_such: The unit has no setting of this name.
live_cam: Not changed: live_cam can't be set
baudrate[0]: Not changed: baudrate[0] takes 110 to 1000000
https_pass_phrase: Taken over; it is never shown
"""

# Opens one page after the other and keeps what each has become when its scripts have run.
SHOWING = b"""<!DOCTYPE html><meta charset="utf-8"><body><iframe width="1200" height="900"></iframe><script type="module">
const frame = document.querySelector("iframe");
for (const path of location.hash.slice(1).split(",")) {
    frame.src = path;
    await new Promise(done => setTimeout(done, 5000));
    const kept = document.createElement("pre");
    kept.textContent = frame.contentDocument.documentElement.outerHTML;
    document.body.append(kept);
}
</script>"""


def page(unit, path, seconds=5):
    """The page's text and elements when its scripts have run for so many seconds of the browser's own time."""
    options = ["--headless", "--disable-gpu", "--disable-background-networking", "--disable-component-update",
               "--disable-sync", "--no-first-run", f"--virtual-time-budget={seconds * 1000}", "--dump-dom"]
    if os.geteuid() == 0:
        options.append("--no-sandbox")  # the browser won't start as root with it
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as profile:
        return subprocess.run(["chromium", *options, f"--user-data-dir={profile}",
                               f"http://127.0.0.1:{unit.port(80)}{path}"],
                              stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, timeout=4 * PATIENCE,
                              check=True, text=True).stdout


def pages(unit, paths):
    """The same of several, of which each replaces the one before: a browser takes long to start."""
    kept = page(unit, f"/showing.html#{','.join(paths)}", 5 * len(paths) + 5)
    return [html.unescape(text) for text in re.findall("(?s)<pre>(.*?)</pre>", kept)]


class Pages(unittest.TestCase):
    def test_scripts_fill_in_what_the_unit_says(self):
        shown = {
            "/settings/variables.html": "cam_mode",
            "/settings/users.html": "nobody has an account",
            "/settings/system.html": "Time zone",
            "/settings/disks.html": "Records video",
            "/settings/motion.html": "Motion is an alarm",
            "/settings/recording.html": r" minutes?, from ",
            "/settings/messages.html": "The unit has started",
            "/settings/centre.html": "Second centre",
            "/settings/alarms.html": "Record Camera 4 as at an alarm",
            "/settings/upload.html": r"(?s)Now.*Off</output>.*Cameras",
            "/settings/site.html": r"(?s)Not set</output>.*Sunday",
            "/events.html?kind=system": r'(?s)href="/events.html">Alarm<.*Back door<.*The unit was switched on',
            "/recordings.html": r"(?s)Picture of camera 4.*Choose where the stretch",
        }
        with Unit() as recorder:
            recorder.stop()
            put(recorder, {"showing.html": SHOWING})
            recorder.start()
            # A clock that was a day ahead for a while makes the recordings reach back no further.
            for ahead in 86400, 0:
                clock = int(time.time()) + ahead
                recorder.get(f"/settings.frm?current_julian={clock}&NOCACHE=1")
                recorded = f"/vparts.cgi?format=csv&time={clock}&range=3600"
                self.assertTrue(becomes_true(lambda: b"VID" in recorder.get(recorded)[2]))
            alarm = "alarm_title[0]=Back+door&zone_base[0]=65&alarm_mode[0]=16&system_zone_input_mask[0]=1"
            recorder.get(f"/settings.frm?{alarm}&NOCACHE=1")

            def all_shown():
                for path, text in zip(list(shown), pages(recorder, shown), strict=True):
                    if re.search(shown[path], text):
                        del shown[path]
                return not shown

            self.assertTrue(becomes_true(all_shown), shown)

    def test_saved_means_that_the_unit_has_kept_it(self):
        with Unit() as recorder:
            recorder.stop()
            put(recorder, {"saving.html": SAVING})
            recorder.start()
            self.assertIn(SAVED, page(recorder, "/saving.html"))


if __name__ == "__main__":
    unittest.main()
