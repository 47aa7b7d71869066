/*
 * Turns a study into the HTML page that the browser lays out as the table. `panelData` flattens
 * the document into plain values and ready-made labels, so that the page's script needs no
 * vocabulary or lookup of names. `panelHtml` then rewrites the thumbnail paths for use in a URL
 * and puts data, layout, styles and title into the template. The page's script reads the same
 * `PanelData` type, so a field changed here must be changed there too.
 */
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import {
  castName,
  castOf,
  lengthOf,
  type ShotsDoc,
  type StudyContext,
  shotsOf,
  subjectsOf,
  textOf,
} from "../study/document";
import { readSkillFile } from "../study/files";
import { esc, scriptJson } from "../study/markup";
import { fmtTime } from "../study/numbers";
import { COLORS, labelsOf } from "../study/vocabularies";
import type { LayoutPlan } from "./layout";

const WORDS = {
  zh: { headShot: "镜头", headFrame: "关键帧", headDesc: "画面", rhythm: "节奏", subjects: "主体" },
  en: { headShot: "Shot", headFrame: "Still", headDesc: "Frame", rhythm: "Rhythm", subjects: "Subjects" },
};

export type PanelData = ReturnType<typeof panelData>;

export function panelData(
  doc: ShotsDoc,
  { lang: asked, frameDir = null, frameExists = {} }: StudyContext = {},
) {
  // The language asked for comes first, then the document's. Labels get it as it is, while the
  // headings know only "en" and fall back to Chinese.
  const lang = asked || doc.lang || "zh";
  return {
    title: doc.title || doc.source || "",
    source: doc.source || "",
    total: lengthOf(doc),
    lang,
    words: WORDS[lang === "en" ? "en" : "zh"],
    frameDir,
    cast: Object.fromEntries(castOf(doc).map(({ id, name }) => [id, name])),
    ...COLORS,
    shots: shotsOf(doc).map((shot) => {
      const labels = labelsOf(shot, lang);
      // An empty string stands for nothing to show: a plain cut, a missing rhythm, or a thumbnail
      // whose keyframe (`S1a` for shot `S1`) was not found.
      return {
        id: shot.id,
        start: Number(shot.start),
        end: Number(shot.end),
        seconds: Number(shot.seconds),
        size: labels.size,
        sizeKey: shot.size,
        category: labels.category,
        camera: labels.camera,
        transition: shot.transitionIn && shot.transitionIn !== "cut" ? labels.transitionIn : "",
        frame: textOf(shot.frame),
        subjects: subjectsOf(shot).map((id) => castName(doc, id)),
        onscreenText: textOf(shot.onscreenText),
        audio: textOf(shot.audio),
        motion: shot.motion ?? null,
        rhythm: shot.rhythm ? labels.rhythm : "",
        rhythmKey: textOf(shot.rhythm),
        rhythmNote: textOf(shot.rhythmNote),
        thumb: frameDir && frameExists[`${shot.id}a`] ? join(frameDir, `${shot.id}a.jpg`) : "",
        startText: fmtTime(shot.start),
        endText: fmtTime(shot.end),
      };
    }),
  };
}

export function panelHtml(doc: ShotsDoc, layout: LayoutPlan, context?: StudyContext): string {
  const data = panelData(doc, context);
  // A "#" or "%" in a folder's name would make the plain path name another file.
  const shots = data.shots.map((shot) => ({
    ...shot,
    thumb: shot.thumb && pathToFileURL(shot.thumb).href.slice("file://".length),
  }));
  const asset = (name: string) => readSkillFile(`vendor/video-sync/scripts/${name}`);
  // The quotes belong to the DATA and LAYOUT placeholders, so a whole string literal in the
  // template gives way to an object. Title and language go in as markup, hence the escaping.
  const texts = new Map([
    ["/*__CSS__*/", asset("panel.css")],
    ['"__DATA__"', scriptJson({ ...data, shots })],
    ['"__LAYOUT__"', scriptJson(layout)],
    ["__TITLE__", esc(data.title || "panel")],
    ["__LANG__", data.lang === "en" ? "en" : "zh-CN"],
  ]);
  // In one pass, so that a description is never taken for a placeholder.
  return asset("panel.html").replace(
    /\/\*__CSS__\*\/|"__(?:DATA|LAYOUT)__"|__(?:TITLE|LANG)__/g,
    (placeholder) => {
      // Returned from a function, the text is inserted literally; as a replacement string, a "$&"
      // in a description would be expanded.
      const text = texts.get(placeholder) ?? placeholder;
      // Each placeholder is filled once; a later one of the same name stays as it stands.
      texts.delete(placeholder);
      return text;
    },
  );
}
