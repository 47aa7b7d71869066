// The motion engine's command line.
import { realpathSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { CommandError } from "../../../../_shared/front";
import { readOptions } from "../../../../_shared/options";
import { type Command, qa, render, sound, still, studio } from "./lib/commands";
import { filmFolder } from "./lib/composition";

/**
 * A Map, so that a word like "constructor" finds nothing, where a plain object would answer with
 * an inherited property.
 */
const COMMANDS = new Map<string, Command>(Object.entries({ studio, still, render, sound, qa }));

const USAGE = `om <command> [film folder]
  studio [--port 4720]                    serves the film with a player and prints its address
  still  --at 0.5,2,4                     out/still-<time>s.png
  render [--fps 30] [--out out/film.mp4]  run it again after an interruption: finished frames are kept
  sound  [--out out/sound.wav]            the mix alone
  qa     [--file out/film.mp4]            the file's size, length and sound against the page`;

/**
 * Help is answered before the command is looked up, so it works without one. A missing folder
 * falls back to the current one in filmFolder.
 */
export async function main(args: string[]): Promise<number | void> {
  const options = readOptions(args, ["no-open", "help"]);
  if (options.has("help")) return console.log(USAGE);
  const [name, folder] = options.words;
  const command = COMMANDS.get(name);
  if (!command) throw new CommandError(USAGE);
  // The folder above cli/, where the runtime/ scripts are read from.
  const engine = fileURLToPath(new URL("..", import.meta.url));
  // The real path is needed because fileAt holds the real path of each file against this root.
  return command({ root: realpathSync(filmFolder(folder)), engine }, options);
}
