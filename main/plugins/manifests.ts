/*
 * Reads the manifest.json of plugin folders into records, filling in defaults and collecting
 * errors instead of throwing. A scan keeps invalid records, so that they can be shown with their
 * reasons, while a lookup by id gives null for them. Nothing is cached, so each call reads the
 * disk.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isReadOnlyMethod, type PluginRecord } from "../../common/plugins/records";
import { clamp, type Fields, fieldsOf, isRecord, listOf, reasonOf, trimmedText } from "../../common/values";

const MOST_METHODS = 40;

/**
 * The id becomes a folder name in a path. Dots and slashes do not match, so getPlugin turns "../x"
 * away before it reads anything.
 */
export const isPluginId = (id: string) => /^[a-z0-9-]{1,40}$/.test(id);

function recordOf(id: string, manifest: Fields, errors: string[]): PluginRecord {
  const agent = fieldsOf(manifest.agent);
  // A timeout that is missing, zero or not a number becomes 15000 ms; others are held between 1000
  // and 300000, so 1 becomes 1000.
  const methods = listOf(agent.methods)
    .map(fieldsOf)
    .map(({ name, description, timeoutMs }) => ({
      name: trimmedText(name),
      description: trimmedText(description),
      timeoutMs: clamp(Number(timeoutMs) || 15_000, 1000, 300_000),
      readOnly: isReadOnlyMethod(trimmedText(name)),
    }));
  if (!isPluginId(id)) errors.push("文件夹名只能是 1 到 40 个小写字母、数字或 -");
  // Surplus methods stay in the record; the error is what makes the plugin invalid.
  if (methods.length > MOST_METHODS) errors.push(`最多声明 ${MOST_METHODS} 个方法`);
  for (const { name } of methods) if (!/^[\w.-]{1,60}$/.test(name)) errors.push(`方法名不合法：${name}`);
  return {
    id,
    name: trimmedText(manifest.name) || id,
    description: trimmedText(manifest.description),
    version: trimmedText(manifest.version),
    width: clamp(Number(manifest.width) || 1200, 320, 4000),
    height: clamp(Number(manifest.height) || 800, 240, 4000),
    displayMode: trimmedText(manifest.displayMode),
    instructions: trimmedText(agent.instructions),
    methods,
    methodCount: methods.length,
    agentReady: trimmedText(agent.instructions) !== "",
    ok: errors.length === 0,
    errors,
  };
}

/** The plugins as they lie on the disk at the moment of asking. */
export function createManifests(pluginDir: string) {
  const fileOf = (id: string) => join(pluginDir, id, "manifest.json");

  function read(id: string): PluginRecord {
    try {
      const manifest: unknown = JSON.parse(readFileSync(fileOf(id), "utf8"));
      return recordOf(id, fieldsOf(manifest), isRecord(manifest) ? [] : ["manifest 必须是一个对象"]);
    } catch (error) {
      // An unreadable file still gives a full record, built from defaults under the folder's name.
      return recordOf(id, {}, [`manifest 解析失败：${reasonOf(error)}`]);
    }
  }

  return {
    scan: () =>
      (existsSync(pluginDir) ? readdirSync(pluginDir) : [])
        .filter((id) => existsSync(fileOf(id)))
        .sort()
        .map(read),
    /** Null for one that is missing or invalid. */
    getPlugin(id: string): PluginRecord | null {
      const plugin = isPluginId(id) ? read(id) : null;
      return plugin?.ok ? plugin : null;
    },
  };
}

export type Manifests = ReturnType<typeof createManifests>;
