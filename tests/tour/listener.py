#!/usr/bin/python3
"""A screen reader's ears: prints what the desktop's accessibility bus tells, one line each.

focus WORDS     something has got the focus
appears WORDS   something is to be read out at once
comes late WORDS  the same, but after all else in its dialog
changes WORDS   another name, value or state of what has the focus
slips into WORDS  a cursor has moved where the focus was not told of yet
window WORDS    another window is in front
tells ...       any other event

With --all it prints all that can be found in the windows now, and ends.
"""
import os
import sys

import gi

gi.require_version("Atspi", "2.0")
from gi.repository import Atspi, Gio, GLib

STATES = {Atspi.StateType.CHECKED: "checked", Atspi.StateType.SELECTED: "selected",
          Atspi.StateType.EXPANDED: "expanded"}
focused = None


def say(kind, words=""):
    try:
        print(f"{kind} {words}".strip().replace("\n", " "), flush=True)
    except BrokenPipeError:  # the tour has ended
        os._exit(0)


def describe(thing):
    role = thing.get_role_name()
    words = [thing.get_name(), role, thing.get_description()]
    if role == "text":
        words.append("“" + Atspi.Text.get_text(thing, 0, -1) + "”")
    if "Value" in thing.get_interfaces():
        words.append(f"{Atspi.Value.get_current_value(thing):g}")
    states = thing.get_state_set()
    words += [word for state, word in STATES.items() if states.contains(state)]
    return ", ".join(word for word in words if word)


def heard(event):
    global focused
    try:
        if event.type == "object:state-changed:focused":
            if event.detail1 and event.source != focused:
                focused = event.source
                say("focus", describe(focused))
        elif event.type.startswith("object:text-caret-moved"):
            # Readers go along silently, and have no name to say when the focus is told of afterwards.
            if event.source != focused and event.source.get_state_set().contains(Atspi.StateType.FOCUSED):
                focused = event.source
                say("slips into", describe(focused))
        elif event.type == "object:state-changed:showing" and event.source.get_role() == Atspi.Role.NOTIFICATION:
            in_sheet = event.source.get_parent().get_role() == Atspi.Role.DIALOG  # all of which is read first
            say("comes late" if in_sheet else "appears", event.source.get_name())
        elif event.type == "window:activate":
            say("window", event.source.get_name())
        elif event.source == focused and event.type.startswith(("object:property-change", "object:state-changed")):
            say("changes", describe(focused))
        else:
            say("tells", f"{event.type} {event.source.get_role_name()} {event.source.get_name()}")
    except GLib.Error:
        pass  # it has gone meanwhile


def read(thing):
    for i in range(thing.get_child_count()):
        try:
            child = thing.get_child_at_index(i)
            if child:
                say(describe(child))
                read(child)
        except GLib.Error:
            pass


Atspi.init()
if "--all" in sys.argv:
    read(Atspi.get_desktop(0))
    sys.exit()
Gio.bus_get_sync(Gio.BusType.SESSION).call_sync(
    "org.a11y.Bus", "/org/a11y/bus", "org.freedesktop.DBus.Properties", "Set",
    GLib.Variant("(ssv)", ("org.a11y.Status", "ScreenReaderEnabled", GLib.Variant("b", True))), None, 0, -1)
listener = Atspi.EventListener.new(heard)
for kind in ("state-changed", "property-change", "text-changed", "text-caret-moved", "children-changed",
             "selection-changed"):
    listener.register("object:" + kind)
listener.register("window:activate")
GLib.io_add_watch(sys.stdout.fileno(), GLib.IO_ERR, lambda *_: os._exit(0))
say("ready")
Atspi.event_main()
