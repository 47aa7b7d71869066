/*
 * Gathers the drama module's audits and skill facts into two objects typed by the agent and the
 * skill store, so that those can use them through their own interfaces.
 */
import { DRAMA_BASE_SKILL_ID, isDramaGenreSkill } from "../../common/drama-genres";
import type { DramaAudits } from "../agent/types";
import type { DramaSkills } from "../skills/store";
import { auditVideoPrompt } from "./clips/audit";
import { LONG_DRAMA_SKILL_ID } from "./guard/skills";
import { auditStoryboardDialogue, isDialogueExcerpt } from "./storyboard/audit";

/** Short dramas and product films, made in stages: brief, outline, storyboard, pictures, clips. */

export { createDramaFlows } from "./flow";

export const dramaAudits: DramaAudits = { auditStoryboardDialogue, auditVideoPrompt, isDialogueExcerpt };

/**
 * Both the base skill and the long drama are listed as sectioned.
 */
export const dramaSkills: DramaSkills = {
  baseSkillId: DRAMA_BASE_SKILL_ID,
  isGenreSkill: isDramaGenreSkill,
  sectionedSkillIds: [DRAMA_BASE_SKILL_ID, LONG_DRAMA_SKILL_ID],
};
