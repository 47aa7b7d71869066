/*
 * Reads and writes the settings of the vision model in the `browserVision` section of the
 * preferences, with the API key stored sealed. `stored` normalises the section, `plain` adds the
 * opened key for use, and `masked` replaces it with a hint. `save` merges a patch into what is
 * stored and answers in masked form.
 */
import {
  DEFAULT_VISION_CONFIG,
  type MaskedVisionConfig,
  type VisionPatch,
  type VisionSettings,
} from "../../../common/records/browser";
import { fieldsOf, trimmedText } from "../../../common/values";
import type { SecretStore } from "../../base/secret-store";
import type { PreferencesStore } from "../../shell/preferences";

const BULLETS = "••••";

function maskSecret(key: string): string {
  // An empty key stays empty; one of up to 8 characters shows none of them. "abcdefghijkl" becomes
  // "abcd••••ijkl".
  if (key.length <= 8) return key && BULLETS + BULLETS;
  return key.slice(0, 4) + BULLETS + key.slice(-4);
}

const settingsOf = (fields: Partial<Record<keyof VisionSettings, unknown>>): VisionSettings => ({
  mode: fields.mode === "custom" ? "custom" : "gateway",
  gatewayModel: trimmedText(fields.gatewayModel) || DEFAULT_VISION_CONFIG.gatewayModel,
  customBaseUrl: trimmedText(fields.customBaseUrl).replace(/\/+$/, ""),
  customModel: trimmedText(fields.customModel),
  customFamily: trimmedText(fields.customFamily) || DEFAULT_VISION_CONFIG.customFamily,
});

export type VisionConfig = ReturnType<typeof createVisionConfig>;

/** Which model looks at pages. Its key never leaves the main process. */
export function createVisionConfig(
  preferences: PreferencesStore,
  secrets: Pick<SecretStore, "seal" | "open">,
) {
  function stored() {
    const section = fieldsOf(preferences.read().browserVision);
    return {
      settings: settingsOf(section),
      sealed: typeof section.apiKey === "string" ? section.apiKey : "",
    };
  }

  function plain() {
    const { settings, sealed } = stored();
    return { ...settings, apiKey: secrets.open(sealed) };
  }

  function masked(): MaskedVisionConfig {
    const { apiKey, ...settings } = plain();
    return { ...settings, hasApiKey: apiKey !== "", apiKeyMasked: maskSecret(apiKey) };
  }

  function save(patch: VisionPatch): MaskedVisionConfig {
    const { settings, sealed } = stored();
    // A key that contains the bullets is the masked one coming back from a form, so it must not
    // replace the stored key.
    const typed = typeof patch.apiKey === "string" ? patch.apiKey.trim() : "";
    // What cannot be opened now may open again when the keychain does, so it stays as it is stored.
    const key = typed && !typed.includes(BULLETS) ? typed : sealed;
    // With `??` an empty custom address or model clears the stored one, while with `||` an empty
    // gateway model or family keeps it. `clearApiKey` wins over a key typed in the same patch.
    preferences.patch("browserVision", {
      ...settingsOf({
        mode: patch.mode,
        gatewayModel: patch.gatewayModel || settings.gatewayModel,
        customBaseUrl: patch.customBaseUrl ?? settings.customBaseUrl,
        customModel: patch.customModel ?? settings.customModel,
        customFamily: patch.customFamily || settings.customFamily,
      }),
      apiKey: patch.clearApiKey ? "" : secrets.seal(key),
    });
    return masked();
  }

  return { plain, masked, save };
}
