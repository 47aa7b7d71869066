// The keyboard's layout. A key is named by the value that the page compares with; its width is in key units.
type Key = [name: string, width: number];

const plain = (characters: string) => [...characters].map((character): Key => [character, 1]);

export const ROWS: Key[][] = [
  [...plain("`1234567890-="), ["Backspace", 2]],
  [["Tab", 1.5], ...plain("qwertyuiop[]"), ["\\", 1.5]],
  [["CapsLock", 1.75], ...plain("asdfghjkl;'"), ["Enter", 2.25]],
  [["Shift", 2.25], ...plain("zxcvbnm,./"), ["ShiftRight", 2.75]],
  [
    ["Alt", 1.5],
    ["Meta", 1.5],
    [" ", 9],
    ["NumpadEnter", 1.5],
    ["AltRight", 1.5],
  ],
];

export const KEYS = ROWS.flat().map(([name]) => name);

/** Each character, and the key that makes it with Shift. */
export const SHIFTED: Record<string, string> = Object.fromEntries(
  [...'~!@#$%^&*()_+{}|:"<>?'].map((character, i) => [character, "`1234567890-=[]\\;',./"[i]]),
);
