import { outermostObject } from "../lenient-json";
import { type Fields, isRecord, trimmedText } from "../values";

/* The layout that the H3 video models expect of a prompt. */

type References = { token?: string; label?: string }[];

export const REFERENCE_FIELDS = [
  "subject_definitions",
  "summary",
  "retention_analysis",
  "detailed_description",
  "overall_soundscape",
  "non_diegetic_music",
];
export const TEXT_ONLY_FIELDS = ["integrated_multimodal_description", ...REFERENCE_FIELDS.slice(4)];

const HEADING = new RegExp(
  `^[ \\t]*(${[TEXT_ONLY_FIELDS[0], ...REFERENCE_FIELDS].join("|")})[ \\t]*[:：]`,
  "gm",
);

const fieldsFor = (references: References) => (references.length > 0 ? REFERENCE_FIELDS : TEXT_ONLY_FIELDS);

/** What is wrong with a prompt for a request that carries these references; empty when nothing is. */
export function promptFormatIssue(text: string, references: References = []): string {
  const fields = fieldsFor(references);
  const headings = [...text.matchAll(HEADING)];
  const isWhole =
    headings.length === fields.length &&
    headings.every(
      (heading, at) =>
        heading[1] === fields[at] &&
        text.slice(heading.index + heading[0].length, headings[at + 1]?.index).trim(),
    );
  if (!isWhole) return "提示词缺少本段 H3 所需的完整字段，或字段顺序有误。";

  const carried = new Set(references.map(({ token, label }) => token || `@${label}`));
  const stray = text.match(/@(?:图|音|视频)\d+/g)?.find((token) => !carried.has(token));
  return stray ? `提示词引用了未选择的素材 ${stray}。` : "";
}

/** A field's name as models decorate it, alone on its line or before a colon. */
const LOOSE_HEADING = new RegExp(
  `^[^\\p{L}\\n]*(${[TEXT_ONLY_FIELDS[0], ...REFERENCE_FIELDS].join("|").replaceAll("_", "[_ ]")})[*_\`"' \\t]*(?:[:：][*_ \\t]*|$)`,
  "gimu",
);

/** Behind the last field's paragraph. */
const REMARK = /(^[ \t]*non_diegetic_music[ \t]*[:：]\s*\S.*(?:\n[ \t]*\S.*)*)\n[ \t]*\n[\s\S]*$/m;

/** The fields alone: what a model says to the user around them would be filmed. */
const fieldsOnly = (text: string) => text.slice(text.search(HEADING)).replace(REMARK, "$1").trim();

/** A model's prompt in that layout, when it has all fields but in another order or dress; else as it is. */
export function inPromptFormat(text: string, references: References = []): string {
  if (!promptFormatIssue(text, references)) return fieldsOnly(text);
  const fields = fieldsFor(references);
  const headings = [...text.matchAll(LOOSE_HEADING)];
  const sections = headings.map((heading, at) => [
    heading[1].toLowerCase().replaceAll(" ", "_"),
    text.slice(heading.index + heading[0].length, headings[at + 1]?.index),
  ]);
  const object = outermostObject(text) ?? {};
  // The fields may lie one level deeper, or be one text there.
  const inner = Object.values(object);
  for (const value of inner) {
    const prompt = typeof value === "string" ? inPromptFormat(value, references) : "";
    if (prompt && !promptFormatIssue(prompt, references)) return prompt;
  }
  const holder = [object, ...inner].filter(isRecord).find((one) => fields[0] in one);
  const written: Fields = holder ?? Object.fromEntries(sections);
  const bodies = fields.map((field) => trimmedText(written[field]));
  const isWhole = bodies.every(Boolean) && (written === holder || sections.length === fields.length);
  return isWhole ? fieldsOnly(fields.map((field, at) => `${field}: ${bodies[at]}`).join("\n\n")) : text;
}

/** The largest number among the tags of a kind, such as <Subject 3>; 0 without any. */
export const lastTagNumber = (text: string, kind: "Subject" | "Audio") =>
  Math.max(0, ...[...text.matchAll(new RegExp(`<${kind}\\s*(\\d+)>`, "gi"))].map((tag) => Number(tag[1])));
