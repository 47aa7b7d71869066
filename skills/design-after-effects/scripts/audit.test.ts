/*
 * Runs the built audit script against a small imitation of the After Effects object model and
 * compares the report it returns. Each case is a line of script that sets up app.project, and
 * sometimes AUDIT_COMP_IDS, before the audit text runs. Expected reports are partial, so a case
 * names only the fields it is about.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { builtFile } from "../../_shared/folder.fixture";
import { afterEffects } from "./after-effects.fixture";

const AUDIT = readFileSync(builtFile("design-after-effects/scripts/audit-project.js"), "utf8");
/**
 * TextLayer answers itself to every property call, so the audit's chained lookup ends at its own
 * value. The 3001 empty layers exceed the audit's layer limit by one.
 */
const MODEL = `var PropertyType = { PROPERTY: 1 };
function CompItem(id, layers) { this.id = id; this.numLayers = layers.length; this.layer = function (n) { return layers[n - 1]; }; }
function FootageItem(id) { this.id = id; this.file = { fsName: "/gone" + id, exists: false }; }
function TextLayer() { this.value = { font: "Song" }; this.property = function () { return this; }; }
function group(id, child) { return { id: id, matchName: "G", numProperties: 1, property: function () { return child; } }; }
function open() { var items = arguments; app.project = { numItems: items.length, item: function (i) { return items[i - 1]; } }; }
var shared = new FootageItem(5), many = [];
while (many.length < 3001) many.push({});
var broken = { matchName: "P", propertyType: 1, numKeys: 2, canSetExpression: true, expressionEnabled: true, expressionError: "No" };`;

// The layer that claims one property but has no property function makes the audit throw, which
// must cost that layer alone and give "incomplete".
test.each([
  ["app.project = null", { status: "no-project" }],
  ["open(shared)", { status: "empty", missingFiles: ["/gone5"] }],
  [
    "open(new CompItem(1, [new TextLayer(), new TextLayer()]))",
    { status: "inspected", projectPath: null, fonts: ["Song"] },
  ],
  [
    "open(new FootageItem(6), new CompItem(1, [{ source: shared }, { source: shared }])); var AUDIT_COMP_IDS = [1]",
    { status: "issues-found", scope: "target-source-closure", missingFiles: ["/gone5"] },
  ],
  [
    "open(new CompItem(1, [group(2, group(0, broken))]))",
    {
      status: "issues-found",
      counts: { keyframes: 2 },
      expressionErrors: [{ at: "comp:1/layer:2/1/1:P", error: "No" }],
    },
  ],
  ['open(new CompItem(1, [])); var AUDIT_COMP_IDS = ["1"]', { status: "incomplete" }],
  [
    "open(new CompItem(1, [{ id: 2, numProperties: 1 }]))",
    { status: "incomplete", unreadable: [{ at: "comp:1/layer:2" }] },
  ],
  ["open(new CompItem(1, many))", { status: "incomplete", truncated: true, counts: { layers: 3000 } }],
])("the audit of %s", (project, report) => {
  // The wrapping function gives the audit's top-level returns somewhere to return from.
  expect(afterEffects().evaluate(`${MODEL}\n${project};\n(function () {\n${AUDIT}})()`)).toMatchObject(
    report,
  );
});
