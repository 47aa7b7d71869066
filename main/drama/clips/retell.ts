import { promptMarker } from "../../../common/prompts/prompt-tokens";
import type { DramaImageRecord } from "../pictures";
import { formatSlotEnglishDesc } from "./specs";

const SUBJECT = /^(<Subject \d+>): .*? from (@<ref:[^<>]+>|@图\d+)/;

/** The line that introduces a picture tells its look. Only the host's own words are known to speak of nothing else. */
export function retellLook(
  prompt: string,
  pictures: readonly string[],
  old: DramaImageRecord,
  fresh: DramaImageRecord,
): string {
  const names = [promptMarker(old.node_id), `@图${pictures.indexOf(old.node_id) + 1}`];
  const retold = (line: string) => {
    const [, subjectTag = "", refTag = ""] = SUBJECT.exec(line) ?? [];
    // Behind it a voice may have been locked since.
    const introduce = (image: DramaImageRecord) =>
      formatSlotEnglishDesc({
        ...image,
        slot: 0,
        subjectTag,
        refTag,
        anchorHint: image.visualAnchor ?? "",
      }).replace(/\.$/, "");
    const known = introduce(old);
    return names.includes(refTag) && line.startsWith(known)
      ? introduce(fresh) + line.slice(known.length)
      : line;
  };
  return prompt.split("\n").map(retold).join("\n");
}
