/*
 * Binds a handful of Windows functions through koffi and wraps them as plain functions that take
 * and give strings: sealing bytes, reading copied files, finding a user's folder, opening a file
 * and keeping the machine awake. Results come back through out parameters, which are objects or
 * one-element arrays that koffi fills during the call. A failure that Windows reports is thrown as
 * an error, apart from an empty clipboard, which gives an empty list.
 */
import { setTimeout as sleep } from "node:timers/promises";
import koffi from "koffi";
import { CoInitializeEx, failureOf, guid, library, sure } from "./library";

const BYTES = koffi.struct({ length: "uint32", data: "uint8_t *" });
const crypt32 = library("crypt32.dll");
const CHANGE = [
  koffi.pointer(BYTES),
  "intptr",
  "intptr",
  "intptr",
  "intptr",
  "uint32",
  koffi.out(koffi.pointer(BYTES)),
];
const CryptProtectData = crypt32("CryptProtectData", "int", ...CHANGE);
const CryptUnprotectData = crypt32("CryptUnprotectData", "int", ...CHANGE);
const UNASKED = 1;

/** Both take and answer base64. */
const change = (verb: typeof CryptProtectData) => (value: string) => {
  const bytes = Buffer.from(value, "base64");
  const changed = { length: 0, data: null };
  if (!verb({ length: bytes.length, data: bytes }, 0, 0, 0, 0, UNASKED, changed)) throw failureOf();
  // Windows answers with an address and a length, so the bytes are read from its memory into an
  // array before they are encoded.
  const found: Uint8Array = koffi.decode(changed.data, koffi.array("uint8_t", changed.length));
  return Buffer.from(found).toString("base64");
};
export const protect = change(CryptProtectData);
export const unprotect = change(CryptUnprotectData);

const user32 = library("user32.dll");
const IsClipboardFormatAvailable = user32("IsClipboardFormatAvailable", "int", "uint32");
const OpenClipboard = user32("OpenClipboard", "int", "intptr");
const GetClipboardData = user32("GetClipboardData", "intptr", "uint32");
const CloseClipboard = user32("CloseClipboard", "int");
const shell32 = library("shell32.dll");
const DragQueryFileW = shell32("DragQueryFileW", "uint32", "intptr", "uint32", "void *", "uint32");
const FILES = 15;
const ALL = 0xffffffff;

export async function copiedFiles(): Promise<string[]> {
  if (!IsClipboardFormatAvailable(FILES)) return [];
  // Whatever else has it open is done with it in a moment.
  while (!OpenClipboard(0)) await sleep(50);
  const files = GetClipboardData(FILES);
  // The clipboard may have changed since the check above; the handle is then 0, and so is the
  // length, which gives an empty list.
  const paths = Array.from({ length: files && DragQueryFileW(files, ALL, null, 0) }, (_, place) => {
    // Without a buffer the call answers the length in characters, not counting the closing zero. A
    // path of 4 characters thus needs 2 * 5 = 10 bytes, of which the first 8 are decoded.
    const length = DragQueryFileW(files, place, null, 0);
    const path = Buffer.alloc(2 * (length + 1));
    DragQueryFileW(files, place, path, length + 1);
    return path.toString("utf16le", 0, 2 * length);
  });
  // The handle belongs to the clipboard, so the paths are copied out before this; until then no
  // other program can open it.
  CloseClipboard();
  return paths;
}

const SHGetKnownFolderPath = shell32(
  "SHGetKnownFolderPath",
  "int32",
  ...["void *", "uint32", "intptr", koffi.out(koffi.pointer("str16"))],
);
const FOLDERS = {
  Desktop: "b4bfcc3a-db2c-424c-b029-7fe99a87c641",
  Downloads: "374de290-123f-4565-9164-39c4925e467b",
};
/** Also when its drive is missing just now: what goes there must not land elsewhere. */
const UNSEEN = 0x4000;

export function userFolder(name: keyof typeof FOLDERS): string {
  const path = [""];
  sure(SHGetKnownFolderPath(guid(FOLDERS[name]), UNSEEN, 0, path));
  return path[0];
}

/**
 * Order and width of the fields must match the structure Windows expects, because koffi lays out
 * the memory from them.
 */
const OPENED = koffi.struct({
  size: "uint32",
  options: "uint32",
  window: "intptr",
  verb: "str16",
  file: "str16",
  parameters: "str16",
  folder: "str16",
  show: "int",
  instance: "intptr",
  list: "intptr",
  class: "str16",
  key: "intptr",
  hotKey: "uint32",
  icon: "intptr",
  process: "intptr",
});
const ShellExecuteExW = shell32("ShellExecuteExW", "int", koffi.inout(koffi.pointer(OPENED)));
/** This process may end at once, and the program tells of failures itself. */
const [NO_ASYNC, NO_DIALOG] = [0x100, 0x400];

export function open(file: string) {
  // Opening may pass through shell extensions that need COM, so it is set up on this thread first.
  CoInitializeEx(0, 2);
  const wanted = { size: koffi.sizeof(OPENED), options: NO_ASYNC | NO_DIALOG, file, show: 1 };
  if (!ShellExecuteExW(wanted)) throw failureOf();
}

const SetThreadExecutionState = library("kernel32.dll")("SetThreadExecutionState", "uint32", "uint32");
const AWAKE = 0x80000001;

/** Holds as long as this process runs. */
export function keepAwake() {
  if (!SetThreadExecutionState(AWAKE)) throw failureOf();
  // A listener for this event keeps Node's channel to the parent, and with it this otherwise idle
  // process, alive. Once the parent disconnects, nothing holds the process any more and the
  // machine may sleep again.
  process.on("disconnect", () => undefined);
}
