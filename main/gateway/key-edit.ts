import type { KeyEdit } from "../../common/channels/mirabo";
import { asText } from "../../common/values";
import type { ConfigPatch, MiraboConfig } from "./types";

/** However a user lists keys: blanks, lines, commas and semicolons of either width. */
const splitKeys = (text: unknown) => asText(text).split(/[\s,;，；]+/);

interface ListEdit {
  add?: unknown;
  removeIndex?: unknown;
  clear?: unknown;
  replace?: unknown;
  addLast?: unknown;
}

function editList(current: string[], edit: ListEdit): string[] {
  const joined = (list: string[], more: string[]) => [...new Set([...list, ...more])].filter(Boolean);
  let keys = joined(current, splitKeys(edit.add));
  if (Number.isInteger(edit.removeIndex)) keys = keys.filter((_, at) => at !== edit.removeIndex);
  if (edit.clear === true) keys = [];
  if (Array.isArray(edit.replace)) keys = joined([], edit.replace.map(asText));
  return joined(keys, splitKeys(edit.addLast));
}

/** The model centre's change to the key lists. It removes by place, since it never sees a whole key. */
export function applyKeyEdit(config: MiraboConfig, edit: KeyEdit): ConfigPatch {
  return {
    apiKeys: editList(config.apiKeys, {
      add: edit.addKeys,
      removeIndex: edit.removeIndex,
      clear: edit.clearKeys,
      replace: edit.apiKeys,
      addLast: edit.apiKey,
    }),
    mossApiKeys: editList(config.mossKeys, {
      add: edit.addMossKeys,
      removeIndex: edit.removeMossIndex,
      clear: edit.clearMossKeys,
      replace: edit.mossApiKeys,
    }),
    ...(edit.baseUrl ? { baseUrl: edit.baseUrl } : {}),
  };
}
