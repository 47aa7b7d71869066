import koffi from "koffi";

export type Type = Parameters<typeof koffi.sizeof>[0];

// Under wine a call reads this many arguments, whether it has them or not. More than it has do no harm.
const READ = 5;

/** Answers what declares functions of a library. Handles are plain numbers. */
export function library(name: string) {
  const loaded = koffi.load(name);
  return (call: string, result: Type, ...types: Type[]) => {
    const further = Math.max(0, READ - types.length);
    const declared = loaded.func("__stdcall", call, result, [...types, ...Array(further).fill("intptr")]);
    return (...values: unknown[]) => declared(...values, ...Array(further).fill(0));
  };
}

const kernel32 = library("kernel32.dll");
const user32 = library("user32.dll");
const ole32 = library("ole32.dll");
const GetLastError = kernel32("GetLastError", "uint32");
const FormatMessageW = kernel32(
  "FormatMessageW",
  "uint32",
  ...["uint32", "intptr", "uint32", "uint32", "void *", "uint32", "intptr"],
);
export const CoInitializeEx = ole32("CoInitializeEx", "int32", "intptr", "uint32");
export const SetProcessDPIAware = user32("SetProcessDPIAware", "int");
export const CreateWindowExW = user32(
  "CreateWindowExW",
  "intptr",
  ...["uint32", "str16", "str16", "uint32", "int", "int", "int", "int"],
  ...["intptr", "intptr", "intptr", "intptr"],
);
export const SetForegroundWindow = user32("SetForegroundWindow", "int", "intptr");

const FROM_SYSTEM = 0x1200;
const LONGEST = 1024;

/** What Windows says of a failure, in its user's language. */
export function failureOf(code: number = GetLastError()): Error {
  const text = Buffer.alloc(2 * LONGEST);
  const length = FormatMessageW(FROM_SYSTEM, 0, code, 0, text, LONGEST, 0);
  return new Error(text.toString("utf16le", 0, 2 * length).trim() || `Windows: ${code}`);
}

/** Fails where Windows does. */
export function sure(result: number) {
  if (result < 0) throw failureOf(result);
}

export function guid(text: string): Buffer {
  const bytes = Buffer.from(text.replaceAll("-", ""), "hex");
  bytes.subarray(0, 4).reverse();
  bytes.subarray(4, 6).reverse();
  bytes.subarray(6, 8).reverse();
  return bytes;
}
