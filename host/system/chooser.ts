/*
 * Asks the person for files, a folder or a place to save through whichever dialog the system
 * offers. The choice of dialog is made once, and what comes back is a function that turns a
 * question into the program's arguments and its output into paths. Exit codes keep a closed
 * dialog, an empty list, apart from one that did not open, undefined.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ChooserQuestion } from "../page/questions";
import type { CallWindows } from "../win32/call";
import { findProgram, type Run } from "./run";

/** The system's own file dialog. Answers no paths when the person closed it, undefined when it did not open. */
export type SystemChooser = (question: ChooserQuestion) => Promise<string[] | undefined>;

/**
 * Without a name the path ends in a slash, `/home/a/`, which marks it as the folder to start in
 * and not as an entry to select.
 */
const start = ({ folder, name }: ChooserQuestion) => join(folder, name || "/");
const lines = (text: Buffer) =>
  text
    .toString()
    .split(/\r?\n/)
    .filter((line) => line !== "");

/**
 * Spells out both cases of each letter, so that a case-sensitive match also finds `A.PNG`: `png`
 * becomes `*.[pP][nN][gG]`, and `mp4` becomes `*.[mM][pP]4`.
 */
const patterns = (extensions: string[]) =>
  extensions.map((one) =>
    one === "*" ? "*" : `*.${one.replace(/[a-z]/gi, (c) => `[${c.toLowerCase()}${c.toUpperCase()}]`)}`,
  );

const zenity =
  (program: string, run: Run): SystemChooser =>
  async (question) => {
    const args = ["--file-selection", `--title=${question.title}`, `--filename=${start(question)}`];
    if (question.kind === "folder") args.push("--directory");
    if (question.kind === "save") args.push("--save", "--confirm-overwrite");
    // `lines` splits the answer at line breaks, so the separator has to be one.
    if (question.multiple) args.push("--multiple", "--separator=\n");
    for (const { name, extensions } of question.filters) {
      // The first bar parts the name from its patterns, so a bar within the name is replaced.
      args.push(`--file-filter=${name.replaceAll("|", "/")} | ${patterns(extensions).join(" ")}`);
    }
    const { code, stdout } = await run(program, args);
    if (code === 0) return lines(stdout);
    // 1 is the person's cancel; any other code, also the -1 of a program that could not start,
    // counts as not opened.
    return code === 1 ? [] : undefined;
  };

const kdialog =
  (program: string, run: Run): SystemChooser =>
  async (question) => {
    const kinds = { folder: "--getexistingdirectory", files: "--getopenfilename", save: "--getsavefilename" };
    const args = ["--title", question.title, kinds[question.kind], start(question)];
    const filters = question.filters.map(
      ({ name, extensions }) => `${name} (${patterns(extensions).join(" ")})`,
    );
    // Goes right behind the start path, since its position alone tells what it is; the folder
    // dialog takes no filter.
    if (question.kind !== "folder" && filters.length > 0) args.push(filters.join("\n"));
    if (question.multiple) args.push("--multiple", "--separate-output");
    const { code, stdout } = await run(program, args);
    if (code === 0) return lines(stdout);
    return code === 1 ? [] : undefined;
  };

// Values come as arguments, so that a file name cannot become part of the script.
const MAC = `on run {kind, prompt, folder, fileName, multiple, endings}
  set AppleScript's text item delimiters to ","
  set types to text items of endings
  set place to POSIX file folder as alias
  activate
  try
    if kind is "folder" then
      return POSIX path of (choose folder with prompt prompt default location place)
    else if kind is "save" then
      return POSIX path of (choose file name with prompt prompt default location place default name fileName)
    end if
    if endings is "" then
      set found to choose file with prompt prompt default location place with multiple selections allowed
    else
      set found to choose file with prompt prompt of type types default location place with multiple selections allowed
    end if
    set answer to ""
    repeat with one in found
      set answer to answer & POSIX path of one & linefeed
      if multiple is "0" then exit repeat
    end repeat
    return answer
  on error number -128
    return ""
  end try
end run`;

const mac =
  (run: Run): SystemChooser =>
  async (question) => {
    // One `*` among the endings lifts the whole restriction: `png` and `*` together are sent as an
    // empty text, for which the script asks without types.
    const endings = question.filters.flatMap((filter) => filter.extensions);
    const { code, stdout } = await run("/usr/bin/osascript", [
      "-e",
      MAC,
      question.kind,
      question.title,
      question.folder,
      question.name || "未命名",
      question.multiple ? "1" : "0",
      endings.includes("*") ? "" : endings.join(","),
    ]);
    // The script catches the cancel itself and returns an empty text with code 0, which `lines`
    // makes an empty list.
    return code === 0 ? lines(stdout) : undefined;
  };

export function systemChooser(run: Run, callWindows?: CallWindows): SystemChooser | undefined {
  // A failed call is answered like a dialog that did not open.
  if (callWindows) return (question) => callWindows("choose", question).answer.catch(() => undefined);
  if (process.platform === "darwin") return existsSync("/usr/bin/osascript") ? mac(run) : undefined;
  const gnome = findProgram("zenity", "qarma");
  if (gnome) return zenity(gnome, run);
  const kde = findProgram("kdialog");
  return kde ? kdialog(kde, run) : undefined;
}
