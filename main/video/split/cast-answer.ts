/*
 * A model's free text is turned into a cast of roles, products and scenes whose fields are
 * trimmed, limited and checked. `parseCast` finds the JSON, `entriesOf` cleans each list, and
 * `ranked` orders roles and products before the corrections run. Those depend on that order, since
 * earlier roles take their shots first. What cannot be read is left out instead of failing the
 * whole answer.
 */
import { inCamelCase, namesIn, outermostObject } from "../../../common/lenient-json";
import { spokenLine } from "../../../common/prompts/turns";
import type { Box, CastAnalysis, CastEntry, ShotCast } from "../../../common/records/shots";
import { ROLE_TIERS } from "../../../common/records/shots";
import {
  asText,
  clamp,
  cleanText,
  cutTo,
  fieldsOf,
  isRecord,
  listOf,
  trimmedText,
} from "../../../common/values";
import { correctByCrowds, correctByFaces, type Evidence, type RoleDraft } from "./cast-corrections";

const PRODUCT_TIERS = ["hero", "prop"] as const;
const SMALLEST_BOX = 35;
const MAX_TEXTS = 12;

export const oneLine = (value: unknown, most = Number.POSITIVE_INFINITY) => cutTo(cleanText(value), most);

/**
 * Null, true and blank strings give NaN here, where `Number` alone would make them 0 or 1 and so
 * pass for coordinates.
 */
const numberOf = (value: unknown) =>
  typeof value === "number" || (typeof value === "string" && value.trim()) ? Number(value) : Number.NaN;
/** "SHOT #2", "第 2 段" */
const shotNumber = (value: unknown) => {
  // Text without a number gives NaN, which fails the comparison below just as 0 and -3 do. Shots
  // count from 1.
  const number = Math.round(Number(/-?\d+(?:\.\d+)?/.exec(asText(value))?.[0]));
  return number >= 1 ? number : undefined;
};

function boxOf(value: unknown): Box | undefined {
  const numbers = listOf(value).map(numberOf);
  if (numbers.length !== 4 || !numbers.every(Number.isFinite)) return undefined;
  const [top, left, bottom, right] = numbers.map((number) => clamp(Math.round(number), 0, 1000));
  // A box whose ends are swapped has a negative side, so it is dropped here along with those that
  // are too small.
  return Math.min(bottom - top, right - left) < SMALLEST_BOX ? undefined : [top, left, bottom, right];
}

/** What a model names where it was to name nothing. */
const NOTHING = /^(?:无|没有|none|n\/a|null)(?:明显)?(?:商品|产品|道具|人物|角色|人)?$/i;

/** Entries without what they lack, each beside what the model wrote for it. */
function entriesOf(list: unknown, kind: string, most: number, addresses: string[]) {
  return listOf(list)
    .flatMap((given, index) => {
      // Dropped entries still count in `index`, so a nameless third entry is called number 3 even
      // when the second was dropped. They take no place in the limit, which is applied afterwards.
      if (!isRecord(given) || NOTHING.test(oneLine(given.name))) return [];
      const frames = namesIn(given.frames).flatMap((frame) => shotNumber(frame) ?? []);
      const [duty, bestFrame, bbox] = [
        oneLine(given.duty, 44),
        shotNumber(given.bestFrame),
        boxOf(given.bbox),
      ];
      // Any other address would be one that the model chose for the page to load.
      const preview = addresses.find((address) => address === trimmedText(given.preview));
      // Optional fields are left out altogether when empty, so later spreads do not carry
      // undefined values.
      const entry: CastEntry = {
        name: oneLine(given.name, 28) || `${kind} ${index + 1}`,
        frames: [...new Set(frames)],
        ...(duty && { duty }),
        ...(bestFrame && { bestFrame }),
        ...(bbox && { bbox }),
        ...(preview && { preview }),
      };
      return [{ entry, given }];
    })
    .slice(0, most);
}

const tierOf = <Tier extends string>(value: unknown, tiers: readonly Tier[], usual: Tier) =>
  tiers.find((tier) => tier === trimmedText(value).toLowerCase()) ?? usual;

/**
 * Sorts the given array in place, by tier and then by the number of frames. The sort is stable, so
 * ties keep the model's order.
 */
const ranked = <Entry extends CastEntry & { tier: string }>(entries: Entry[], tiers: readonly string[]) =>
  entries.sort((a, b) => tiers.indexOf(a.tier) - tiers.indexOf(b.tier) || b.frames.length - a.frames.length);

function analysisOf(given: unknown): CastAnalysis | null {
  if (!isRecord(given)) return null;
  const spoken = (value: unknown) => {
    const lines = asText(value).split(/[\r\n]/);
    const said = lines.map((line) => spokenLine(oneLine(line))).filter(Boolean);
    return cutTo(said.join("\n"), 240);
  };
  // Empty texts stay in the list, because dropping one would move all later texts to another
  // position.
  const visuals = listOf(given.shotVisuals).map((text) => oneLine(text, 80));
  const [shotVisuals, shotDialogues] = [visuals, listOf(given.shotDialogues).map(spoken)].map((texts) =>
    texts.slice(0, MAX_TEXTS),
  );
  const duties = listOf(given.shotRoles).map((text) => oneLine(text, 30));
  return {
    hook: oneLine(given.hook, 60),
    rhythm: oneLine(given.rhythm, 90),
    protagonistSummary: oneLine(given.protagonistSummary, 90),
    shotRoles: duties.some(Boolean) ? duties.slice(0, MAX_TEXTS) : [],
    ...(shotVisuals.some(Boolean) && { shotVisuals }),
    ...(shotDialogues.some(Boolean) && { shotDialogues }),
  };
}

/** A model's answer as a cast that agrees with the faces that were counted; null when it names nothing. */
export function parseCast(
  text: string,
  evidence: Evidence | null,
  addresses: string[] = [],
): ShotCast | null {
  // The inside of a fenced block is preferred; without a fence, the whole text is searched for its
  // outermost object.
  const whole = fieldsOf(inCamelCase(outermostObject(/```(?:json)?([\s\S]*?)```/i.exec(text)?.[1] ?? text)));
  // Some models wrap their answer in something.
  const answer = [whole, ...Object.values(whole)]
    .filter(isRecord)
    .find(({ roles, products, scenes }) => roles ?? products ?? scenes);
  if (!answer) return null;
  // An unknown tier becomes "supporting", so a misspelt one cannot outrank the others. The
  // person's id is put in capitals because it is later compared exactly.
  const roles: RoleDraft[] = ranked(
    entriesOf(answer.roles, "角色", 9, addresses).map(({ entry, given }) => ({
      ...entry,
      tier: tierOf(given.tier, ROLE_TIERS, "supporting"),
      personId: trimmedText(given.bestPersonId).toUpperCase(),
    })),
    ROLE_TIERS,
  );
  // The first after ranking leads even if the model named no lead. Further leads that it named
  // keep their tier.
  if (roles.length > 0) roles[0].tier = "lead";
  const products = ranked(
    entriesOf(answer.products, "商品", 6, addresses).map(({ entry, given }) => ({
      ...entry,
      tier: tierOf(given.tier, PRODUCT_TIERS, "hero"),
    })),
    PRODUCT_TIERS,
  );
  const scenes = entriesOf(answer.scenes, "场景", 9, addresses).map(({ entry }) => entry);

  const drafts = { roles, products, scenes };
  const hasFaces = evidence?.shots.some(({ faceCount }) => faceCount > 0);
  // Face counts are used only if at least one shot has a face; `placeRoles` relies on that when it
  // looks for a shot to fall back on.
  const cast = evidence && hasFaces ? correctByFaces(drafts, evidence) : correctByCrowds(drafts, evidence);
  if (cast.roles.length + cast.products.length + cast.scenes.length === 0) return null;
  // `personId` served only to match faces and is taken out of the result.
  return {
    ...cast,
    roles: cast.roles.map(({ personId: _, ...role }) => role),
    analysis: analysisOf(answer.analysis),
  };
}
