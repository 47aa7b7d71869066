"""Puts a missing pywin32 into the registered package. Run by the package's own Python, since only an import proves it missing."""
import hashlib
import importlib
import io
import json
import os
import shutil
import site
import sys
import sysconfig
import tempfile
import urllib.request
import zipfile

# (address, SHA-256) of the wheel by interpreter, such as "cp311-win-amd64". Enter only a hash that was taken from the real file.
PINS = {}
LARGEST_WHEEL = 64 * 1024 * 1024


def reply(code, ok=False, **more):
    return {"ok": ok, "code": code, **more}


def missing_module(root):
    """The name of the module that the import lacks, or None."""
    site.addsitedir(root)
    importlib.invalidate_caches()
    try:
        importlib.import_module("pywintypes")
    except ModuleNotFoundError as error:
        return error.name
    return None


def download(address):
    with urllib.request.urlopen(address, timeout=120) as response:
        return response.read(LARGEST_WHEEL)


def unpack(wheel, root):
    """False when a file of the wheel would replace one of the package. All of it arrives, or nothing."""
    with zipfile.ZipFile(io.BytesIO(wheel)) as archive, tempfile.TemporaryDirectory(dir=root) as staging:
        archive.extractall(staging)
        names = os.listdir(staging)
        if any(os.path.lexists(os.path.join(root, name)) for name in names):
            return False
        moved = []
        try:
            for name in names:
                shutil.move(os.path.join(staging, name), root)
                moved.append(name)
        except OSError:
            for name in moved:
                shutil.move(os.path.join(root, name), staging)
            raise
    return True


def interpreter_tag():
    return "cp%d%d-%s" % (*sys.version_info[:2], sysconfig.get_platform())


def repair(root, pins=PINS, fetch=download):
    try:
        missing = missing_module(root)
    except Exception:
        return reply("dependency_conflict")
    if missing is None:
        return reply("dependencies_ready", True)
    if missing != "pywintypes":
        return reply("dependency_conflict")
    if interpreter_tag() not in pins:
        return reply("dependency_pin_missing")
    address, digest = pins[interpreter_tag()]
    try:
        wheel = fetch(address)
        if hashlib.sha256(wheel).hexdigest() != digest:
            return reply("dependency_hash_mismatch")
        if not unpack(wheel, root):
            return reply("dependency_conflict")
        if missing_module(root) is None:
            return reply("dependencies_ready", True, repaired=True)
    except Exception:
        pass
    return reply("dependency_repair_failed")


if __name__ == "__main__":
    is_order = len(sys.argv) == 3 and sys.argv[1] == "--repair"
    print(json.dumps(repair(sys.argv[2]) if is_order else reply("invalid_arguments")))
