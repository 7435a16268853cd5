#!/usr/bin/env python3
"""Stands for the reader's browser: signs in at the local provider and follows its answer back to the program."""
import http.client
import subprocess
import sys
from urllib.parse import urlsplit

page = urlsplit(sys.argv[1])
provider = http.client.HTTPConnection(page.netloc)
provider.request("GET", f"{page.path}?{page.query}")
if 'value="social"' not in provider.getresponse().read().decode():
    sys.exit("no social sign-in here")
form = {"Content-Type": "application/x-www-form-urlencoded"}
provider.request("POST", f"{page.path}?{page.query}", "choice=social", form)
subprocess.run(["xdg-open", provider.getresponse().headers["Location"]], check=True)
