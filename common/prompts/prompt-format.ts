/* The layout that the H3 video models expect of a prompt. */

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

/** What is wrong with a prompt for a request that carries these references; empty when nothing is. */
export function promptFormatIssue(
  text: string,
  references: { token?: string; label?: string }[] = [],
): string {
  const fields = references.length > 0 ? REFERENCE_FIELDS : TEXT_ONLY_FIELDS;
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

/** The largest number among the tags of a kind, such as <Subject 3>; 0 without any. */
export const lastTagNumber = (text: string, kind: "Subject" | "Audio") =>
  Math.max(0, ...[...text.matchAll(new RegExp(`<${kind}\\s*(\\d+)>`, "gi"))].map((tag) => Number(tag[1])));
