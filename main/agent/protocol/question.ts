/*
 * Turns whatever a model wrote for a question into a card with settled fields and lengths.
 * normalizeQuestion looks fields up by forgiving names, then hands the values to small converters
 * for texts, numbers, options and the slider. Nothing is reported back: what cannot be read
 * becomes a default or an empty text, or is left off the card.
 */
import type { QuestionCard, QuestionOption, QuestionSlider } from "../../../common/records/agent";
import { cutTo, fieldsOf, isRecord } from "../../../common/values";

const MAX_OPTIONS = 24;
/**
 * The index is the digit and the letter is what it looks like: in "0pt10ns" the 0 gives o and the
 * 1 gives i. An l becomes i as well, so "s1ider" and "slider" both end as "siider".
 */
const LETTERS = "oizeasgtbg";

/** Some models write "0pt10ns" for "options"; a card whose fields are not found would lose all its options. */
const skeleton = (key: string) =>
  key
    .trim()
    .toLowerCase()
    .replace(/\d/g, (digit) => LETTERS[Number(digit)])
    .replaceAll("u", "v")
    .replaceAll("l", "i")
    .replaceAll("rn", "m");

/**
 * An exact name wins over one that looks alike, and among exact names the order of the arguments
 * decides. Among lookalikes it is the order of the source's keys, and those that hold undefined
 * are passed over.
 */
function field(source: unknown, ...names: string[]): unknown {
  if (!isRecord(source)) return undefined;
  const exact = names.find((name) => Object.hasOwn(source, name));
  if (exact) return source[exact];
  const wanted = names.map(skeleton);
  const alike = Object.keys(source).find(
    (key) => source[key] !== undefined && wanted.includes(skeleton(key)),
  );
  return alike && source[alike];
}

const textField = (source: unknown, longest: number, ...names: string[]) => {
  const value = field(source, ...names);
  return typeof value === "string" ? cutTo(value, longest) : "";
};

/** Models write it as a text, too. */
const isNo = (value: unknown) => /^(?:false|no|否)$/i.test(String(value));

/**
 * Gives a list of one or none, so that flatMap drops what has no label. The position counts
 * dropped entries too: "a", "", "b" become opt-1 and opt-3.
 */
function optionOf(given: unknown, index: number): QuestionOption[] {
  const position = `opt-${index + 1}`;
  if (typeof given === "string")
    return given ? [{ id: position, label: cutTo(given, 60), description: "" }] : [];
  const label = textField(given, 60, "label", "value", "name", "text", "title");
  if (!label) return [];
  const rows = field(given, "fields", "rows");
  const named = Object.entries(fieldsOf(rows)).map(([name, value]) => ({ label: name, value }));
  const details = (Array.isArray(rows) ? rows : named).map((row) => ({
    label: textField(row, 12, "label"),
    value: textField(row, 120, "value"),
  }));
  // The cast holds because a label was found, and field finds nothing in what is not a record.
  const { id } = given as Record<string, unknown>;
  return [
    {
      id: typeof id === "string" && id ? id : position,
      label,
      description: textField(given, 200, "description", "desc", "detail", "subtitle"),
      badge: textField(given, 12, "badge", "tag"),
      fields: details.filter((row) => row.label && row.value).slice(0, 4),
    },
  ];
}

/** "30 秒" */
function numberOf(value: unknown): number {
  // A min of null thus becomes 0, while one left out is NaN and falls back to 4.
  if (value === null) return 0;
  return isRecord(value) ? Number.NaN : Number(/-?\d+(?:\.\d+)?/.exec(String(value))?.[0]);
}

function sliderOf(given: unknown): QuestionSlider | null {
  if (!isRecord(given)) return null;
  const lowest = numberOf(given.min);
  const min = Number.isFinite(lowest) ? lowest : 4;
  const highest = numberOf(given.max);
  // The end has to lie above min: 200 and 100 give 201, and 5 without a max gives 120.
  const max = Number.isFinite(highest) && highest > min ? highest : Math.max(min + 1, 120);
  const step = numberOf(given.step);
  const start = numberOf(given.value ?? given.defaultValue ?? given.default);
  const unit = typeof given.unit === "string" ? cutTo(given.unit.trim(), 12) : "s";
  const presets = (Array.isArray(given.presets) ? given.presets : []).flatMap((preset: unknown) => {
    // Tested before numberOf, which would turn a null into a preset at 0.
    const isBare = typeof preset === "number" || (typeof preset === "string" && preset.trim() !== "");
    if (!isBare && !isRecord(preset)) return [];
    const { value, seconds, num, label } = isRecord(preset) ? preset : { value: preset };
    const number = numberOf(value ?? seconds ?? num);
    // Presets outside the range are dropped, not moved to its edge: of 3, "15s" and 90 between 5
    // and 60, 15 alone stays.
    if (!Number.isFinite(number) || number < min || number > max) return [];
    const own = typeof label === "string" ? cutTo(label.trim(), 24) : "";
    return [{ label: own || `${number}${unit}`, value: number }];
  });
  return {
    min,
    max,
    step: Number.isFinite(step) && step > 0 ? step : 1,
    value: Number.isFinite(start) ? Math.min(max, Math.max(min, start)) : min,
    unit,
    presets: presets.slice(0, 10),
  };
}

/** A question as the user can be shown it, from whatever the model wrote. */
export function normalizeQuestion(given: unknown): QuestionCard {
  const options = field(given, "options", "choices", "items");
  // Also by their letters: {"A": "水彩", "B": "油画"}
  const listed = Array.isArray(options) ? options : Object.values(fieldsOf(options));
  const slider = sliderOf(field(given, "slider") || field(given, "range"));
  return {
    header: textField(given, 40, "header", "title") || "确认一下",
    question: textField(given, 800, "question", "prompt", "text"),
    options: listed.flatMap(optionOf).slice(0, MAX_OPTIONS),
    multiple: Boolean(field(given, "multiple")) && !isNo(field(given, "multiple")),
    allowCustom: !isNo(field(given, "allowCustom")),
    ...(slider && { slider }),
  };
}
