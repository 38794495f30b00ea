"""The unit's pages as a browser sees them, once their scripts have run."""

import os
import subprocess
import tempfile
import unittest

from unit import PATIENCE, Unit


def page(unit, path):
    """The page's text and elements after its scripts have run."""
    options = ["--headless", "--disable-gpu", "--disable-background-networking", "--disable-component-update",
               "--disable-sync", "--no-first-run", "--virtual-time-budget=5000", "--dump-dom"]
    if os.geteuid() == 0:
        options.append("--no-sandbox")  # the browser won't start as root with it
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as profile:
        return subprocess.run(["chromium", *options, f"--user-data-dir={profile}",
                               f"http://127.0.0.1:{unit.port(80)}{path}"],
                              stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, timeout=PATIENCE, check=True,
                              text=True).stdout


class Pages(unittest.TestCase):
    def test_scripts_fill_in_what_the_unit_says(self):
        with Unit() as recorder:
            self.assertIn("site_id", page(recorder, "/settings/variables.html"))
            self.assertIn("nobody has an account", page(recorder, "/settings/users.html"))


if __name__ == "__main__":
    unittest.main()
