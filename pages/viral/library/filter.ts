/*
 * Picks and ranks the templates that the library lists. A template has to pass each filter that is
 * not "all" and contain every word of the search; what is left is ordered by its total score,
 * highest first. Without a search the scores are equal, and the stable sort keeps the order given.
 */
import type { ViralTemplate } from "../../../common/records/viral";
import { sum } from "../../../common/values";

/** "all" switches one off. */
export const NO_FILTER = {
  source: "all",
  market: "all",
  category: "all",
  videoType: "all",
  hook: "all",
  duration: "all",
  query: "",
};
export type LibraryFilter = typeof NO_FILTER;

/**
 * A missing or zero length counts as 15 seconds, hence medium. The limits belong to the shorter
 * side: 10 is short, 10.5 and 20 are medium.
 */
const lengthOf = ({ durationSec }: ViralTemplate) => {
  const seconds = durationSec || 15;
  return seconds <= 10 ? "short" : seconds <= 20 ? "medium" : "long";
};

/** A word counts by where it stands. */
function scoreOf(template: ViralTemplate, term: string): number {
  // A place counts once per word, even when both of its texts contain it: a word in the title and
  // the category gives 8 + 5 = 13.
  const places: [number, (string | undefined)[]][] = [
    [8, [template.titleZh, template.title]],
    [6, [template.openingLineZh, template.openingLine]],
    [6, [template.painPointZh, template.painPoint]],
    [5, [template.category, template.categoryLabel]],
    [4, template.keyVisuals ?? []],
    [2, [template.promptZh, template.promptEn]],
  ];
  return sum(places.map(([weight, texts]) => (texts.join(" ").toLowerCase().includes(term) ? weight : 0)));
}

export function filteredLibraryItems(templates: ViralTemplate[], filter: LibraryFilter): ViralTemplate[] {
  const allows = (wanted: string, ...values: string[]) => wanted === "all" || values.includes(wanted);
  // An empty search splits into one empty word, which would be found in every text;
  // filter(Boolean) removes it.
  const terms = filter.query.toLowerCase().split(/\s+/).filter(Boolean);
  return templates
    .filter(
      (template) =>
        allows(filter.source, template.origin) &&
        allows(filter.market, template.market) &&
        allows(filter.category, template.category) &&
        allows(filter.videoType, template.videoType) &&
        allows(filter.hook, template.hook, ...(template.hooks ?? [])) &&
        allows(filter.duration, lengthOf(template)),
    )
    .map((template) => ({ template, scores: terms.map((term) => scoreOf(template, term)) }))
    .filter(({ scores }) => !scores.includes(0))
    .sort((a, b) => sum(b.scores) - sum(a.scores))
    .map(({ template }) => template);
}
