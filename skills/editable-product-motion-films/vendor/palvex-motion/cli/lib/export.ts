// A film's editable source, and an archive of it.
import { zipSync } from "fflate";
import { filesOf } from "./sources";

export interface ArchiveEntry {
  name: string;
  data: Uint8Array;
  mtime: Date;
}

/** The format knows no earlier time. */
const EARLIEST = new Date(1980, 0, 2);

export const sourceFiles = (filmDir: string) =>
  filesOf(filmDir, ["node_modules"]).filter((path) => !/^(?:out|snapshots)\//.test(path));

export const zip = (entries: ArchiveEntry[]) =>
  zipSync(
    Object.fromEntries(
      entries.map(({ name, data, mtime }) => [name, [data, { mtime: mtime < EARLIEST ? EARLIEST : mtime }]]),
    ),
  );
