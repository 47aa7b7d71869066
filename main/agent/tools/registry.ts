/*
 * Holds the tools of an agent in two layers, a fixed built-in list and groups that can change
 * while it runs. Lookups go through a map by name, which regroup rebuilds whenever the groups
 * change, while listings and the catalogue text read the full list each time. The map and the
 * groups must change together, so setToolGroup goes through regroup and does not touch either by
 * itself.
 */
import { trimmedText } from "../../../common/values";
import { catalogueLine } from "../../base/tools/catalogue";
import { bareName } from "../protocol/calls";
import type { AgentTool, ToolRegistry } from "../types";
import { withOperations } from "./built-in";
import { canvasTools, nodeTools } from "./canvas-tools";
import { generationTools } from "./generation-tools";
import { imageTools, mediaTools } from "./media-tools";
import { selfCheck } from "./self-check";
import { skillTools } from "./skill-tools";
import { validateArgs } from "./validation";
import { videoTools } from "./video-tools";

/**
 * The order here is also the order of list and catalogText.
 */
const builtInTools: readonly AgentTool[] = [
  ...skillTools,
  ...nodeTools,
  ...withOperations([...generationTools, ...mediaTools]),
  ...canvasTools,
  ...withOperations([...imageTools, ...videoTools]),
];

/**
 * Null means that no filter was given. An empty array is a filter, too: as include it lets no tool
 * through.
 */
const nameSet = (names: unknown): Set<string> | null => {
  if (names instanceof Set) return names;
  return Array.isArray(names) ? new Set(names.map(trimmedText).filter(Boolean)) : null;
};

/** All tools that the agent may call: the program's own, and groups that services add, replace and take away. */
export function createToolRegistry(log: (line: string) => void = () => {}) {
  let groups: { groupId: string; tools: AgentTool[] }[] = [];
  let byName = new Map<string, AgentTool>();

  const allTools = () => [...builtInTools, ...groups.flatMap(({ tools }) => tools)];
  function regroup(next: typeof groups) {
    groups = next;
    // A later tool of the same name wins, so a group can stand in for a built-in tool in get,
    // while allTools still has both.
    byName = new Map(allTools().map((tool) => [tool.name, tool]));
  }
  regroup([]);

  const registry = {
    allTools,
    // The full name is tried before the bare one, so a tool registered under a longer name is
    // found as itself.
    get: (name) => byName.get(trimmedText(name)) ?? byName.get(bareName(trimmedText(name))) ?? null,
    list: () =>
      allTools().map(({ name, title, description, args, sideEffect, needsConfirm, group }) => ({
        name,
        title,
        description,
        args,
        sideEffect,
        needsConfirm: !!needsConfirm,
        group: group || "builtin",
      })),
    setToolGroup(groupId, tools) {
      const id = trimmedText(groupId);
      if (!id) throw new Error("setToolGroup 需要 groupId");
      const kept = (Array.isArray(tools) ? tools : []).filter((tool) => typeof tool?.name === "string");
      const others = groups.filter((group) => group.groupId !== id);
      // A group set again moves to the end, and one without usable tools is removed. Findings
      // below are only logged; the group stays.
      regroup(kept.length > 0 ? [...others, { groupId: id, tools: kept }] : others);
      // Declarations come from connectors and plugins, too.
      for (const error of selfCheck(allTools()).errors) log(`[tools] ${error}`);
      return { ok: true, groupId: id, count: kept.length, total: allTools().length };
    },
    groupIds: () => groups.map(({ groupId }) => groupId),
    catalogText({ include, exclude, inDramas } = {}) {
      const [wanted, hidden] = [nameSet(include), nameSet(exclude)];
      return allTools()
        .filter(({ name }) => (!wanted || wanted.has(name)) && !hidden?.has(name))
        .filter((tool) => !inDramas || tool.inDramas)
        .map(catalogueLine)
        .join("\n");
    },
    validateArgs,
    selfCheck: () => selfCheck(allTools()),
  } satisfies ToolRegistry & Record<string, unknown>;
  return registry;
}
