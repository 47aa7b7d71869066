/*
 * Shows Windows' own dialog for opening or saving and answers the chosen paths. The dialog is a
 * COM object, so its methods are called by their place in its table, and choose takes it from
 * creation through its settings to the blocking call that shows it. Results arrive in one reused
 * array, so whatever is needed later must be taken out before the next call fills it.
 */
import koffi from "koffi";
import type { ChooserQuestion } from "../page/questions";
import {
  CoInitializeEx,
  CreateWindowExW,
  guid,
  library,
  SetForegroundWindow,
  SetProcessDPIAware,
  sure,
  type Type,
} from "./library";

const FOUND = koffi.out(koffi.pointer("void *"));
const CoCreateInstance = library("ole32.dll")(
  "CoCreateInstance",
  "int32",
  ...["void *", "intptr", "uint32", "void *", FOUND],
);
const SHCreateItemFromParsingName = library("shell32.dll")(
  "SHCreateItemFromParsingName",
  "int32",
  ...["str16", "intptr", "void *", FOUND],
);
const user32 = library("user32.dll");
const GetForegroundWindow = user32("GetForegroundWindow", "intptr");
const GetWindowRect = user32("GetWindowRect", "int", "intptr", "void *");
const FILTER = koffi.struct({ name: "str16", endings: "str16" });

const OPEN_DIALOG = "dc1c5a9c-e88a-4dde-a5a1-60f82a20aef7";
const SAVE_DIALOG = "c0b4e2f3-ba21-4773-8dba-335ec946eb8b";
const I_FILE_DIALOG = "42f85136-db7e-439c-85f1-e4075d135fc8";
const I_OPEN_DIALOG = "d57c7288-d4ad-4768-be02-9d969532d960";
const I_SHELL_ITEM = "43826d1e-e718-42ee-bc55-a1e261c37bfe";

/** A method of a COM object, by its place in the object's table. */
const method = (place: number, ...types: Type[]) => {
  const form = koffi.proto("__stdcall", null, "int32", ["void *", ...types]);
  return (object: unknown, ...values: unknown[]): number => {
    // An object begins with the address of its table. With pointers of 8 bytes, place 3 lies 24
    // bytes into it; the object itself goes along as the first argument.
    const table = koffi.decode(object, "void *");
    return koffi.call(koffi.decode(table, place * koffi.sizeof("void *"), "void *"), form, object, ...values);
  };
};
/**
 * The three methods of IUnknown fill places 0 to 2, so the dialog's begin at 3. getResults comes
 * after those that opening and saving share, and is used for opening alone.
 */
const dialog = {
  show: method(3, "intptr"),
  setFileTypes: method(4, "uint32", koffi.pointer(FILTER)),
  setOptions: method(9, "uint32"),
  setFolder: method(12, "void *"),
  setFileName: method(15, "str16"),
  setTitle: method(17, "str16"),
  getResult: method(20, FOUND),
  setDefaultExtension: method(22, "str16"),
  getResults: method(27, FOUND),
};
const list = {
  getCount: method(7, koffi.out(koffi.pointer("uint32"))),
  getItemAt: method(8, "uint32", FOUND),
};
const getDisplayName = method(5, "uint32", koffi.out(koffi.pointer("str16")));

const OPTIONS = { folder: 0x20, files: 0x1000, save: 0x8002 };
const ALWAYS = 0x40 | 0x8 | 0x800;
const SEVERAL = 0x200;
const FILE_PATH = 0x80058000;
/**
 * Methods answer signed 32-bit numbers. The "| 0" turns this code into -2147023673; without it the
 * comparison in choose would never match.
 */
const CLOSED = 0x800704c7 | 0;
const [POPUP, TOPMOST] = [0x80000000, 0x8];

function pathOf(item: unknown): string {
  const path = [""];
  sure(getDisplayName(item, FILE_PATH, path));
  return path[0];
}

/** Waits for the person; answers no paths when they closed the dialog. */
export function choose({ kind, title, folder, name, multiple, filters }: ChooserQuestion): string[] {
  // Must come before the first window is made, so that the positions read further down are in real
  // pixels.
  SetProcessDPIAware();
  CoInitializeEx(0, 2);
  const found = [null];
  const made = kind === "save" ? [SAVE_DIALOG, I_FILE_DIALOG] : [OPEN_DIALOG, I_OPEN_DIALOG];
  sure(CoCreateInstance(guid(made[0]), 0, 1, guid(made[1]), found));
  // Taken out here because the folder's lookup below writes into the same array.
  const [asked] = found;
  sure(dialog.setOptions(asked, OPTIONS[kind] | ALWAYS | (multiple ? SEVERAL : 0)));
  sure(dialog.setTitle(asked, title));
  // Its drive may be gone; the dialog then begins elsewhere.
  if (SHCreateItemFromParsingName(folder, 0, guid(I_SHELL_ITEM), found) >= 0)
    dialog.setFolder(asked, found[0]);
  if (name) sure(dialog.setFileName(asked, name));
  if (kind !== "folder" && filters.length > 0) {
    // Extensions "png" and "jpg" become "*.png;*.jpg", and a lone "*" becomes "*.*".
    const types = filters.map((filter) => ({
      name: filter.name,
      endings: filter.extensions.map((one) => (one === "*" ? "*.*" : `*.${one}`)).join(";"),
    }));
    sure(dialog.setFileTypes(asked, types.length, types));
    // Windows adds this ending to a name typed without one; "*" is no ending, so none is set for
    // it.
    const [first] = filters[0].extensions;
    if (first !== "*") sure(dialog.setDefaultExtension(asked, first));
  }
  // Windows hides the first window of a process that was started hidden, and shows a dialog at its owner: this one
  // lies unseen over the window that was pressed.
  const place = new Int32Array(4);
  GetWindowRect(GetForegroundWindow(), place);
  const [left, top, right, bottom] = place;
  // Windows gives edges but wants a width and height: 100, 50, 900, 650 becomes 100, 50, 800, 600.
  const size = [left, top, right - left, bottom - top];
  const owner = CreateWindowExW(TOPMOST, "STATIC", title, POPUP, ...size, 0, 0, 0, 0);
  SetForegroundWindow(owner);
  const ended = dialog.show(asked, owner);
  // Closing the dialog comes back as a failure code, so it has to be sorted out before sure would
  // throw.
  if (ended === CLOSED) return [];
  sure(ended);
  if (kind === "save") {
    sure(dialog.getResult(asked, found));
    return [pathOf(found[0])];
  }
  sure(dialog.getResults(asked, found));
  // The list is kept apart because each item below is written into the same array, then read by
  // pathOf before the next one arrives.
  const [all] = found;
  const count = [0];
  sure(list.getCount(all, count));
  return Array.from({ length: count[0] }, (_, place) => {
    sure(list.getItemAt(all, place, found));
    return pathOf(found[0]);
  });
}
