// These files run inside After Effects, whose old dialect has no JSON and no trailing commas.
function designReadiness() {
  var key = "Pref_SCRIPTING_FILE_NETWORK_SECURITY";
  var record = {
    aeVersion: String(app.version),
    aeLanguage: String(app.isoLanguage),
    scriptAccess: null,
    rendering: false,
    status: "permission_unverified"
  };
  try {
    record.rendering = !!(app.project && app.project.renderQueue.rendering);
    // The v2 section wins wherever it has the key, as the older section may hold a different
    // answer.
    var section = app.preferences.havePref("Main Pref Section v2", key) ? "Main Pref Section v2" : "Main Pref Section";
    if (app.preferences.havePref(section, key)) {
      // If the key is not found, scriptAccess stays null, which is why callers compare with true
      // or false strictly: null means unknown, not refused.
      record.scriptAccess = app.preferences.getPrefAsLong(section, key) === 1;
      record.permissionSection = section;
      record.status = record.scriptAccess ? "script_access_ready" : "script_permission_required";
    }
    // Rendering replaces the permission status but leaves scriptAccess as it was read.
    if (record.rendering) record.status = "ae_rendering";
  } catch (error) {
    record.error = String(error);
  }
  return record;
}

/**
 * Handles flat records only: null, booleans and numbers are written bare, and any other value is
 * quoted as its String() text.
 */
function designEncode(record) {
  function quoted(value) {
    var text = String(value).replace(/[\\"]/g, "\\$&").replace(/[\u0000-\u001f\u2028\u2029]/g, function (sign) {
      return "\\u" + ("000" + sign.charCodeAt(0).toString(16)).slice(-4);
    });
    return '"' + text + '"';
  }
  var members = [];
  for (var key in record) {
    if (!record.hasOwnProperty(key)) continue;
    var value = record[key];
    var isPlain = value === null || typeof value === "boolean" || typeof value === "number";
    members.push(quoted(key) + ":" + (isPlain ? String(value) : quoted(value)));
  }
  return "{" + members.join(",") + "}";
}
