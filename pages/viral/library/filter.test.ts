/*
 * Checks the library's search against three small templates and against the library that comes
 * with the program. The ids are joined in the order found, so the cases test ranking as well as
 * choice.
 */
import { expect, test } from "vitest";
import library from "../../../assets/viral-prompts/library.json";
import type { ViralTemplate } from "../../../common/records/viral";
import { filteredLibraryItems, NO_FILTER } from "./filter";

const templates = [
  { id: "prompt", durationSec: 10, hook: "pain-point", promptZh: "coffee 通勤" },
  {
    id: "title",
    durationSec: 10.5,
    hook: "question",
    hooks: ["pain-point"],
    titleZh: "Coffee 杯",
    promptEn: "通勤",
  },
  { id: "bare", hook: "question", title: "coffee" },
] as Partial<ViralTemplate>[] as ViralTemplate[];

// In the first case "title" scores 8 + 2 and "prompt" 2 + 2, which puts "title" in front; "bare"
// lacks the second word and drops out.
test.each([
  [{ query: " COFFEE  通勤" }, "title prompt"],
  [{ duration: "short" }, "prompt"],
  [{ duration: "medium" }, "title bare"],
  [{ hook: "pain-point" }, "prompt title"],
])("%j finds %s", (filter, ids) => {
  expect(
    filteredLibraryItems(templates, { ...NO_FILTER, ...filter })
      .map(({ id }) => id)
      .join(" "),
  ).toBe(ids);
});

test.each(["咖啡杯", "通勤"])(
  "the search's own example %s finds a template that comes with the program",
  (query) => {
    const found = filteredLibraryItems(library.items as unknown as ViralTemplate[], { ...NO_FILTER, query });
    expect(found).not.toEqual([]);
  },
);
