"""Runs inside Blender: enables the connector's add-on for this session and starts its service."""
import hashlib
import json
import os
import time

import addon_utils
import bpy


def read(path, mode="r"):
    with open(path, mode, encoding=None if "b" in mode else "utf-8") as file:
        return file.read()


def is_wanted(job):
    """A console line may run long after the starter has given up."""
    try:
        return read(job["permit"]) == job["nonce"] and time.time() * 1000 < job["expiresAt"]
    except OSError:
        return False


def find_addon(digest):
    for module in addon_utils.modules(refresh=True):
        if hashlib.sha256(read(module.__file__, "rb")).hexdigest() == digest:
            return module.__name__
    return None


def start(job):
    name = find_addon(job["addonSha256"])
    if name is None:
        return "addon_not_installed"
    # Enabling a loaded add-on would register it anew. Without default_set no preference changes.
    if not addon_utils.check(name)[1] and addon_utils.enable(name, default_set=False) is None:
        return "addon_enable_failed"
    # Assumed, not checked against the real add-on: the port is a property of the scene, and this operator starts the service.
    scene = bpy.context.scene
    if getattr(scene, "blendermcp_port", job["port"]) != job["port"]:
        scene.blendermcp_port = job["port"]
    return "service_started" if "FINISHED" in bpy.ops.blendermcp.start_server() else "service_start_failed"


def run(job_file):
    job = json.loads(read(job_file))
    if not is_wanted(job):
        return
    try:
        outcome = {"code": start(job)}
    except Exception as error:
        outcome = {"code": "service_start_failed", "error": str(error)}
    ack = {"nonce": job["nonce"], "ok": outcome["code"] == "service_started", **outcome}
    with open(os.path.join(os.path.dirname(job_file), "ack.json"), "w", encoding="utf-8") as file:
        json.dump(ack, file)
