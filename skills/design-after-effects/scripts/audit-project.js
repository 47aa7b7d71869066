// Read-only. A function body for After Effects; to narrow it, put `var AUDIT_COMP_IDS = [1];` before it.
var LIMIT_PROPERTIES = 100000, LIMIT_LAYERS = 3000, visits = 0, seen = {}, seenFonts = {}, project = app.project;
/**
 * The report holds this same object, so each increment below shows up in report.counts without a
 * copy at the end.
 */
var counts = { layers: 0, textLayers: 0, shapeLayers: 0, keyframes: 0, expressions: 0 };
var report = {
  schemaVersion: 1, status: "inspected", projectPath: null, scope: "whole-project", comps: [], files: [], fonts: [],
  counts: counts, expressionErrors: [], unreadable: [], truncated: false,
  limitations: [
    "Expression errors are current-state only, not a full timeline evaluation.",
    "Font names do not prove font availability.",
    "Target scope follows source references, not expression-based comp references.",
    "This report does not verify visual quality, render success or editability by substitution."
  ]
};
/**
 * At most 100 entries are kept. The next failure only sets truncated, and either mark alone turns
 * the final status into "incomplete".
 */
function unreadable(at, error) {
  if (report.unreadable.length < 100) report.unreadable.push({ at: at, error: String(error) });
  else report.truncated = true;
}
/**
 * Walks a property tree depth first. The visit budget is one counter for the whole run, so a heavy
 * first composition leaves less for those after it; the depth bound ends a runaway nesting.
 */
function visitProperty(prop, at, depth) {
  if (!prop) return;
  if (++visits > LIMIT_PROPERTIES || depth > 64) { report.truncated = true; return; }
  try {
    if (prop.propertyType === PropertyType.PROPERTY) {
      counts.keyframes += prop.numKeys || 0;
      // A disabled expression is neither counted nor checked, so its error stays out of the
      // report.
      if (!prop.canSetExpression || !prop.expressionEnabled) return;
      counts.expressions++;
      if (prop.expressionError) report.expressionErrors.push({ at: at, error: prop.expressionError });
      return;
    }
    for (var p = 1; p <= prop.numProperties; p++) {
      if (visits >= LIMIT_PROPERTIES) { report.truncated = true; break; }
      var child = prop.property(p);
      // The path grows by index and match name: property 1 of a layer's first group, with match
      // name P, becomes "comp:1/layer:2/1/1:P".
      visitProperty(child, at + "/" + p + ":" + (child ? child.matchName : "null"), depth + 1);
    }
  } catch (error) { unreadable(at, error); }
}
function visitLayer(layer, at, layers) {
  var record = {
    id: layer.id, name: layer.name, matchName: layer.matchName, enabled: layer.enabled,
    parentId: layer.parent ? layer.parent.id : null, sourceId: layer.source ? layer.source.id : null
  };
  if (layer.audioEnabled !== undefined) record.audioEnabled = layer.audioEnabled;
  // Stored before the text and properties are read, so a layer that throws later on still appears
  // in its composition.
  layers.push(record);
  if (layer.matchName === "ADBE Vector Layer") counts.shapeLayers++;
  if (layer instanceof TextLayer) {
    counts.textLayers++;
    var font = layer.property("ADBE Text Properties").property("ADBE Text Document").value.font;
    if (seenFonts[font] !== true) report.fonts.push(font);
    seenFonts[font] = true;
  }
  for (var p = 1; p <= layer.numProperties; p++) visitProperty(layer.property(p), at + "/" + p, 0);
  // Following the source is what leads into nested compositions and footage, and so makes a
  // targeted audit cover what its compositions use.
  visitItem(layer.source);
}
function fileRecord(item, role, file) {
  return { itemId: item.id, name: item.name, role: role, path: file ? file.fsName : null, exists: file ? file.exists : null };
}
function visitItem(item) {
  // Marked before its layers are walked, so footage used by two layers, or a composition nested
  // twice, is reported and counted once.
  if (!item || seen[item.id]) return;
  seen[item.id] = true;
  try {
    if (item instanceof FootageItem && item.file) {
      var source = fileRecord(item, "source", item.file);
      source.hasVideo = item.hasVideo;
      source.hasAudio = item.hasAudio;
      report.files.push(source);
    }
  } catch (error) { unreadable("footage:" + item.id, error); }
  // Tried apart from the source file above, so a footage read that fails does not hide an active
  // proxy.
  try {
    if (item.useProxy) report.files.push(fileRecord(item, "active-proxy", item.proxySource && item.proxySource.file));
  } catch (error) { unreadable("proxy:" + item.id, error); }
  if (!(item instanceof CompItem)) return;
  var layers = [];
  report.comps.push({
    id: item.id, name: item.name, width: item.width, height: item.height, duration: item.duration,
    frameRate: item.frameRate, layerCount: item.numLayers, layers: layers
  });
  for (var n = 1; n <= item.numLayers; n++) {
    // The count runs across compositions. With 3001 layers in one, 3000 are recorded and the
    // report is marked truncated.
    if (counts.layers >= LIMIT_LAYERS) { report.truncated = true; break; }
    counts.layers++;
    var layer = item.layer(n), at = "comp:" + item.id + "/layer:" + layer.id;
    try { visitLayer(layer, at, layers); } catch (error) { unreadable(at, error); }
  }
}
function visitComp(id) {
  for (var i = 1; i <= project.numItems; i++) {
    // The comparison is strict: the string "1" does not find composition 1 and ends up under
    // unreadable.
    if (project.item(i) instanceof CompItem && project.item(i).id === id) return visitItem(project.item(i));
  }
  unreadable("AUDIT_COMP_IDS", "Composition not found: " + id);
}
// A return at this level is legal only because the text runs as a function body.
if (!project) { report.status = "no-project"; return report; }
if (project.file) report.projectPath = project.file.fsName;
var i;
if (typeof AUDIT_COMP_IDS === "undefined") {
  for (i = 1; i <= project.numItems; i++) visitItem(project.item(i));
} else {
  report.scope = "target-source-closure";
  if (!(AUDIT_COMP_IDS instanceof Array) || !AUDIT_COMP_IDS.length) {
    unreadable("AUDIT_COMP_IDS", "Expected a non-empty array of current composition IDs");
  } else for (i = 0; i < AUDIT_COMP_IDS.length; i++) visitComp(AUDIT_COMP_IDS[i]);
}
report.missingFiles = [];
// Null means that no file is attached, as with a proxy without one; only an explicit false counts
// as missing.
for (i = 0; i < report.files.length; i++) if (report.files[i].exists === false) report.missingFiles.push(report.files[i].path);
// The order is a ranking: a partial reading outranks every finding, and a project without
// compositions is "empty" even when footage is missing.
if (report.unreadable.length || report.truncated) report.status = "incomplete";
else if (!report.comps.length) report.status = "empty";
else if (report.missingFiles.length || report.expressionErrors.length) report.status = "issues-found";
return report;
