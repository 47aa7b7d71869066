import { library } from "./library";

const kernel32 = library("kernel32.dll");
const FreeConsole = kernel32("FreeConsole", "int");
const AttachConsole = kernel32("AttachConsole", "int", "uint32");
const GetConsoleProcessList = kernel32("GetConsoleProcessList", "uint32", "void *", "uint32");
const CreateFileW = kernel32(
  "CreateFileW",
  "intptr",
  ...["str16", "uint32", "uint32", "intptr", "uint32", "uint32", "intptr"],
);
const GetConsoleMode = kernel32("GetConsoleMode", "int", "intptr", "void *");
const SetConsoleMode = kernel32("SetConsoleMode", "int", "intptr", "uint32");
const [READ_AND_WRITE, SHARED, EXISTING] = [0xc0000000, 3, 3];
const [QUICK_EDIT, EXTENDED] = [0x40, 0x80];

/**
 * A click into the program's black window selects text there, and the next line that is printed waits until a key is
 * pressed. A terminal that also holds `starter`, who started the program, is the user's own and stays as it is.
 */
export function passClicks(starter: number) {
  FreeConsole();
  if (!AttachConsole(process.ppid)) return;
  const attached = new Uint32Array(64);
  GetConsoleProcessList(attached, attached.length);
  if (attached.includes(starter)) return;
  const input = CreateFileW("CONIN$", READ_AND_WRITE, SHARED, 0, EXISTING, 0, 0);
  const mode = new Uint32Array(1);
  if (GetConsoleMode(input, mode)) SetConsoleMode(input, (mode[0] & ~QUICK_EDIT) | EXTENDED);
}
