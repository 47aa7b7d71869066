import { PORTRAIT_SECTIONS } from "../../common/records/gallery";

const NOTES = ["认人：正面、清晰、五官没有遮挡", "看造型：穿着、发型和整体感觉"];

/** What the pictures are for, as a choice in a dialog. */
export const sectionChoice = (current: string = PORTRAIT_SECTIONS[0]): string =>
  `<fieldset class="person-sections"><legend class="sr-only">用途</legend>${PORTRAIT_SECTIONS.map(
    (section, index) =>
      `<label><input type="radio" name="section" value="${section}" ${section === current ? "checked" : ""} />` +
      `<span><strong>${section}</strong><small>${NOTES[index]}</small></span></label>`,
  ).join("")}</fieldset>`;
