/*
 * Checks that each system text still contains the words its readers depend on, so that rewording a
 * prompt cannot silently drop one.
 */
import { expect, it } from "vitest";
import { IMAGE_OPTIMIZE_SYSTEM, STORYBOARD_SHEET_SYSTEM, VIDEO_OPTIMIZE_SYSTEM } from "./index";

// What models write by these texts is read back by exactly these words.
it.each([
  [
    "video",
    VIDEO_OPTIMIZE_SYSTEM,
    "integrated_multimodal_description\noverall_soundscape\nnon_diegetic_music|subject_definitions\nsummary\nretention_analysis\ndetailed_description\noverall_soundscape\nnon_diegetic_music|<Subject 1>|<Picture N>|<Video N>|<Audio N>|[Shot 1]|[Shot 2] At 00:03.500,|fully_preserved|partially_preserved|attribute_transfer|weak_reference|fully_copy|partially_copy|Target duration|1600|N/A|@图1|@视频1|@音1",
  ],
  ["image", IMAGE_OPTIMIZE_SYSTEM, "参考素材实况|@图1|@视频2|@音1|120 到 260"],
  ["storyboard", STORYBOARD_SHEET_SYSTEM, '{"shots": [|18 到 40|正好九个|人物A|人物B|产品'],
])("the %s text names what its readers look for", (_, text, words) => {
  // Comparing the missing words with an empty list makes a failure show which ones are gone. Words
  // are split at "|", so an entry with line breaks must occur as one run, in that order.
  expect(words.split("|").filter((word) => !text.includes(word))).toEqual([]);
});
