import koffi from "koffi";
import { CreateWindowExW, failureOf, library, SetForegroundWindow, SetProcessDPIAware } from "./library";

/** The icon's tooltip and menu; null stands for a separator. */
export interface IconMenu {
  tooltip: string;
  menu: ({ label: string; enabled: boolean } | null)[];
}

export interface IconWanted {
  /** An .ico file; without one, Windows' own for information. */
  file?: string;
  /** Stands beside the icon for a moment. */
  notice?: { title: string; body: string };
}

/** The place of a menu's entry that was chosen; the icon or its notice was pressed; the notice is gone. */
export type IconEvent = number | "pressed" | "gone";

const PROCEDURE = koffi.proto("__stdcall", "Procedure", "intptr", ["intptr", "uint32", "uintptr", "intptr"]);
const CLASS = koffi.struct({
  style: "uint32",
  procedure: koffi.pointer(PROCEDURE),
  classBytes: "int",
  windowBytes: "int",
  instance: "intptr",
  icon: "intptr",
  cursor: "intptr",
  background: "intptr",
  menu: "str16",
  name: "str16",
});
const text = (length: number) => koffi.array("char16_t", length, "String");
const ICON = koffi.struct({
  size: "uint32",
  window: "intptr",
  id: "uint32",
  parts: "uint32",
  message: "uint32",
  icon: "intptr",
  tooltip: text(128),
  state: "uint32",
  stateMask: "uint32",
  body: text(256),
  version: "uint32",
  title: text(64),
  kind: "uint32",
  guid: koffi.array("uint8_t", 16),
  noticeIcon: "intptr",
});
const [HAS_MESSAGE, HAS_ICON, HAS_TOOLTIP, HAS_NOTICE] = [1, 2, 4, 16];
const [ADD, CHANGE, REMOVE] = [0, 1, 2];

const GetModuleHandleW = library("kernel32.dll")("GetModuleHandleW", "intptr", "intptr");
const user32 = library("user32.dll");
const RegisterClassW = user32("RegisterClassW", "uint16", koffi.pointer(CLASS));
const RegisterWindowMessageW = user32("RegisterWindowMessageW", "uint32", "str16");
const DefWindowProcW = user32("DefWindowProcW", "intptr", "intptr", "uint32", "uintptr", "intptr");
const PeekMessageW = user32("PeekMessageW", "int", "void *", "intptr", "uint32", "uint32", "uint32");
const DispatchMessageW = user32("DispatchMessageW", "intptr", "void *");
const PostMessageW = user32("PostMessageW", "int", "intptr", "uint32", "uintptr", "intptr");
const LoadIconW = user32("LoadIconW", "intptr", "intptr", "intptr");
const LoadImageW = user32("LoadImageW", "intptr", "intptr", "str16", "uint32", "int", "int", "uint32");
const GetSystemMetrics = user32("GetSystemMetrics", "int", "int");
const GetCursorPos = user32("GetCursorPos", "int", "void *");
const CreatePopupMenu = user32("CreatePopupMenu", "intptr");
const AppendMenuW = user32("AppendMenuW", "int", "intptr", "uint32", "uintptr", "str16");
const TrackPopupMenu = user32(
  "TrackPopupMenu",
  "int",
  ...["intptr", "uint32", "int", "int", "int", "intptr", "intptr"],
);
const DestroyMenu = user32("DestroyMenu", "int", "intptr");
const Shell_NotifyIconW = library("shell32.dll")("Shell_NotifyIconW", "int", "uint32", koffi.pointer(ICON));

const HEARD = 0x8001;
const [LEFT_UP, RIGHT_UP, NOTICE_HIDDEN, NOTICE_OVER, NOTICE_PRESSED] = [0x202, 0x205, 0x403, 0x404, 0x405];
const [GREY, SEPARATOR] = [0x1, 0x800];
/** The chosen entry is answered, and either button chooses. */
const ANSWERS = 0x182;
const INFORMATION = 32516;
const INFORMS = 1;
const SMALL = 49;
const FROM_FILE = 0x10;
const TURN = 50;

/** Stands until the program goes or lets go of it; settles when it has appeared. */
export function showIcon({ file, notice }: IconWanted, say: (event: IconEvent) => void): Promise<void> {
  SetProcessDPIAware();
  const size = GetSystemMetrics(SMALL);
  const image = file ? LoadImageW(0, file, 1, size, size, FROM_FILE) : LoadIconW(0, INFORMATION);
  if (!image) throw failureOf();

  let stands = false;
  let menuWanted = false;
  let menu: IconMenu["menu"] = [];
  // The desktop's bar has begun anew, without our icon.
  const barAppeared = RegisterWindowMessageW("TaskbarCreated");
  function hear(window: number, message: number, first: number, second: number) {
    if (message === barAppeared) stands = false;
    if (message === HEARD) {
      if (second === LEFT_UP || second === NOTICE_PRESSED) say("pressed");
      if (second === RIGHT_UP) menuWanted = menu.length > 0;
      if (second === NOTICE_HIDDEN || second === NOTICE_OVER) say("gone");
    }
    return DefWindowProcW(window, message, first, second);
  }
  const name = "HostIcon";
  const instance = GetModuleHandleW(0);
  RegisterClassW({ procedure: koffi.register(hear, koffi.pointer(PROCEDURE)), instance, name });
  const window = CreateWindowExW(0, name, "", 0, 0, 0, 0, 0, 0, 0, instance, 0);
  if (!window) throw failureOf();

  const icon = {
    size: koffi.sizeof(ICON),
    window,
    id: 1,
    parts: HAS_MESSAGE | HAS_ICON | HAS_TOOLTIP,
    message: HEARD,
    icon: image,
    tooltip: "",
    title: notice?.title.slice(0, 63) ?? "",
    body: notice?.body.slice(0, 255) ?? "",
    kind: INFORMS,
  };
  process.on("message", (wanted: IconMenu) => {
    menu = wanted.menu;
    icon.tooltip = wanted.tooltip.slice(0, 127);
    if (stands) Shell_NotifyIconW(CHANGE, icon);
  });

  function openMenu() {
    const shown = CreatePopupMenu();
    menu.forEach((item, place) => {
      AppendMenuW(shown, item ? (item.enabled ? 0 : GREY) : SEPARATOR, place + 1, item?.label ?? "");
    });
    const at = new Int32Array(2);
    GetCursorPos(at);
    // Else it stays when its user presses elsewhere, and the next one goes at once.
    SetForegroundWindow(window);
    const chosen = TrackPopupMenu(shown, ANSWERS, at[0], at[1], 0, window, 0);
    PostMessageW(window, 0, 0, 0);
    DestroyMenu(shown);
    if (chosen) say(chosen - 1);
  }

  return new Promise((resolve) => {
    const message = Buffer.alloc(48);
    setInterval(() => {
      while (PeekMessageW(message, 0, 0, 0, 1)) DispatchMessageW(message);
      if (!process.connected) {
        Shell_NotifyIconW(REMOVE, icon);
        process.exit();
      }
      // The bar may not be there yet when its user has just signed in; one that begins anew may still have the icon.
      if (!stands && (Shell_NotifyIconW(ADD, icon) || Shell_NotifyIconW(CHANGE, icon))) {
        stands = true;
        if (notice) Shell_NotifyIconW(CHANGE, { ...icon, parts: HAS_NOTICE });
        resolve();
      }
      if (menuWanted) {
        menuWanted = false;
        openMenu();
      }
    }, TURN);
  });
}
