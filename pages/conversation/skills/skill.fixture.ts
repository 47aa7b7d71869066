/*
 * Builds a complete skill card from an id and a name; whatever is passed as a change wins.
 */
import type { SkillCard } from "../../../common/channels/agent";

export const skillCard = (id: string, name: string, change: Partial<SkillCard> = {}): SkillCard => ({
  id,
  name,
  description: `${name}的说明`,
  triggers: [],
  categories: [],
  cover: "",
  showcase: [],
  author: "",
  guide: "",
  isFeatured: false,
  showInGallery: true,
  ...change,
});
