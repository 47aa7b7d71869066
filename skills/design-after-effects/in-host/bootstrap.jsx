/**
 * Loads the bridge panel inside After Effects if the attempt has not expired and its permit file
 * still exists. designAttempt, designReadiness and designEncode must already be global. The result
 * starts as startup_expired, is replaced by a fresh readiness record, and becomes
 * panel_loaded_unverified once the panel has been evaluated. It leaves by two ways: as the
 * acknowledgement file when script access is granted, and as the value of the last expression.
 */
function designFreshResult() {
  var result = designReadiness();
  result.nonce = designAttempt.nonce;
  result.loaded = false;
  return result;
}

var designPanelLoadResult = { nonce: designAttempt.nonce, loaded: false, status: "startup_expired" };

// After Effects may get to this script long after whoever sent it has given up.
if (new Date().getTime() < designAttempt.expiresAt && new File(designAttempt.permit).exists) {
  if (designAttempt.keepApplicationOpen) app.exitAfterLaunchAndEval = false;
  designPanelLoadResult = designFreshResult();
  try {
    if (designPanelLoadResult.rendering) throw new Error("AE is rendering; bridge was not reloaded.");
    if (designAttempt.enableScriptAccess && designPanelLoadResult.scriptAccess === false) {
      app.preferences.savePrefAsLong(designPanelLoadResult.permissionSection, "Pref_SCRIPTING_FILE_NETWORK_SECURITY", 1);
      app.preferences.saveToDisk();
      // The preference is read back after saving, and the panel is loaded only if the change is
      // seen to have held.
      designPanelLoadResult = designFreshResult();
    }
    if (designPanelLoadResult.scriptAccess === true) {
      // At the top level: the panel later calls its own functions by their global names.
      $.evalFile(new File(designAttempt.panel));
      designPanelLoadResult.bridgeVersion = BRIDGE_VERSION;
      designPanelLoadResult.loaded = true;
      designPanelLoadResult.status = "panel_loaded_unverified";
    }
  } catch (designError) {
    // A more telling status, such as ae_rendering, is kept; only the ready status would contradict
    // the error.
    if (designPanelLoadResult.status === "script_access_ready") designPanelLoadResult.status = "panel_load_failed";
    designPanelLoadResult.error = String(designError);
  }
  if (designPanelLoadResult.scriptAccess === true) {
    var designAck = new File(designAttempt.ack);
    designAck.encoding = "UTF-8";
    if (designAck.open("w")) {
      designAck.write(designEncode(designPanelLoadResult));
      designAck.close();
    } else {
      designPanelLoadResult.error = "Cannot write panel acknowledgement.";
      designPanelLoadResult.status = "ack_write_failed";
    }
  }
}
designEncode(designPanelLoadResult);
