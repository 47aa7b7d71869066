/*
 * Turns the parsed turns of a shot into the clause that says who speaks, in which language and
 * with which voice sample. speechClause tries its cases in order: no turns, turns of which one
 * names a speaker or is off screen, then unnamed turns for several people, and last for one. It
 * reads tags and names from the subjects and changes nothing in them.
 */
import { calledName, isNarrator, NARRATOR, type Turn } from "../../prompts/turns";
import { cleanText } from "../../values";
import { type ClipSubjects, sanitizeCompiledClause } from "./clip-subjects";
import { type RoleBinding, stripRoleAppearance } from "./roles";

/* Who says a shot's line. Left unsaid, a model lets the wrong person mouth it. */

export const taggedRole = ({ tag, roleLabel }: RoleBinding) => `${tag} (${roleLabel})`;

/**
 * Inner double quotes become single ones, so the line ends at the next double quote. rewordsLine
 * in dialogue.ts finds lines that way, behind "speaks" or "dialogue" and a colon.
 */
const quoted = (line: string) => `"${cleanText(line).replaceAll('"', "'")}"`;

export function speechClause(
  turns: Turn[],
  isLast: boolean,
  language: string,
  subjects: ClipSubjects,
): string {
  if (turns.length === 0) {
    return " Natural eye-lines, unhurried blinking, and authentic physical micro-movements carry the beat through to a calm final hold.";
  }
  const { roles, unreplaced, voices, motion } = subjects;
  const hold = isLast ? " (finishing cleanly with >= 0.8s natural breathing hold before clip end)" : "";
  const heardAs = (own: typeof voices) =>
    own.length > 0 ? ` using vocal timbre from ${own.map(({ tag }) => tag).join(" and ")}` : "";
  /** Who has no sample gets nobody else's. */
  const voiceOf = (...names: (string | undefined)[]) =>
    heardAs(
      voices.filter(
        ({ speaker }) => !speaker || names.includes(speaker) || names.includes(stripRoleAppearance(speaker)),
      ),
    );
  // Serves for a turn without a name: the first replaced role, else the first keyframe, else plain
  // words.
  const speakerTag = roles[0]?.tag ?? subjects.keyframes[0] ?? "The presenter";

  // One such turn is enough to write all of them singly.
  if (turns.some(({ speaker, isOff }) => speaker || isOff)) {
    const said = turns.map(({ speaker = "", isOff, text }) => {
      const called = calledName(speaker);
      // Names must be equal, either as written or after the appearance is stripped; a part of a
      // name does not match.
      const role = roles.find(({ roleLabel, targetName, actor }) =>
        [roleLabel, targetName, actor].some(
          (name) => name === speaker || name === stripRoleAppearance(called),
        ),
      );
      const who = role
        ? taggedRole(role)
        : sanitizeCompiledClause(stripRoleAppearance(speaker)) || speakerTag;
      const { roleLabel, targetName, actor } = role ?? {};
      // The narrator is asked for by the fixed name that shotLines gives the samples of a narrated
      // film. Others are tried under each name they have, and undefined ones do no harm.
      const voice = isNarrator(speaker)
        ? voiceOf(NARRATOR)
        : voiceOf(speaker, stripRoleAppearance(called), roleLabel, targetName, actor);
      const off = isOff ? " off screen, with closed lips," : "";
      return `${who} speaks${off} in ${language}${voice} with natural conversational cadence: ${quoted(text)}`;
    });
    return ` Characters interact naturally in the scene${hold}: ${said.join("; ")}.`;
  }

  const dialogue = turns.map(({ text }) => text).join("\n");
  // Roles stand first, so the first entry is an unreplaced person just when there is no role.
  const cast = [...roles.map(taggedRole), ...unreplaced.map(stripRoleAppearance)];
  if (cast.length > 1) {
    const lips = motion ? ` following the lip-movement and speaker turn-taking in ${motion}` : "";
    return ` The on-screen characters (${cast.join(", ")}) deliver the dialogue in ${language} naturally in turn according to context${lips}${heardAs(voices)}${hold}, with each non-speaking character listening and reacting organically without the wrong person mouthing another character's lines: ${quoted(dialogue)}`;
  }
  const [role] = roles;
  // At most one person is left here. An unreplaced one is looked up both as written and without
  // appearance.
  const voice = role
    ? voiceOf(role.roleLabel, role.targetName, role.actor)
    : unreplaced.length > 0
      ? voiceOf(unreplaced[0], cast[0])
      : heardAs(voices);
  const speaks =
    unreplaced.length === 1
      ? `${cast[0]} speaks naturally`
      : `${speakerTag} inhales quietly, maintains natural eye contact, and speaks`;
  return ` ${speaks} in ${language}${voice} with grounded conversational cadence${hold}: ${quoted(dialogue)}`;
}
