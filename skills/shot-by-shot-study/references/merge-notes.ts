// Writes what was seen into a study, shot by shot. Times are measured, so it takes none.

import { readJson, replaceFile } from "../../_shared/files";
import { runAsProgram } from "../../_shared/front";
import { listOf, type ShotsDoc } from "../study/document";
import { readStudy } from "../study/files";

/**
 * The fields a note may carry. Start, end and seconds are left out, so a note that brings one is
 * refused by name; id is here because it finds the shot.
 */
const JUDGED =
  "id size category camera transitionIn subjects frame onscreenText audio rhythm rhythmNote note".split(" ");

await runAsProgram(import.meta.url, ([file, notesFile]) => {
  if (!notesFile) throw new Error("node merge-notes.mjs shots.json notes.json");
  const doc = readStudy(file);
  const notes = readJson<Partial<ShotsDoc>>(notesFile);
  if (!notes?.title && !notes?.cast && !notes?.shots)
    throw new Error(`${notesFile} 里要有 shots、cast 或 title`);
  for (const note of listOf(notes.shots)) {
    const shot = doc.shots.find(({ id }) => id === note.id);
    if (!shot) throw new Error(`${note.id}：底稿里没有这个镜头`);
    const foreign = Object.keys(note).find((field) => !JUDGED.includes(field));
    if (foreign) throw new Error(`${note.id}：${foreign} 不是标注字段（可写：${JUDGED.join(" / ")}）`);
    // Fields absent from the note keep their old value. The change is in memory until replaceFile
    // runs, so a bad third note leaves the file as it was, even after two good ones.
    Object.assign(shot, note);
  }
  // For a repeated id the Map keeps the first position but the last value, so a noted member
  // replaces the old one whole, without merging fields.
  doc.cast = [
    ...new Map([...listOf(doc.cast), ...listOf(notes.cast)].map((member) => [member.id, member])).values(),
  ];
  doc.title = notes.title ?? doc.title;
  replaceFile(file, `${JSON.stringify(doc, null, 2)}\n`);
  console.error(`[notes] ${listOf(notes.shots).length} 镜 → ${file}`);
});
