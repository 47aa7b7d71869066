/*
 * Hosts the panel plugins and links them with the agent in both directions. The main agent gets a
 * tool group, rules, an editing context and a way to pass a brief to a plugin; a page can put a
 * question to a plugin directly through a channel. Both routes end in the same panel agent, but
 * the page's route asks for confirmation in a desktop dialog. Open panels are closed with the
 * window, at the stop and at exit.
 */
import { join } from "node:path";
import { channels as table } from "../../common/channels";
import { reasonOf, trimmedText } from "../../common/values";
import * as protocol from "../agent/protocol";
import type { AskConfirm } from "../agent/types";
import { createPluginHost } from "../plugins";
import { createPluginAgent } from "../plugins/agent";
import { buildPluginEditingContext, PLUGIN_RULES } from "../plugins/agent/prompts";
import { createPluginTools } from "../plugins/agent/tools";
import type { AgentStage } from "./agent";

/** The panel plugins, and the agent's ways to them. */
export function startPlugins(earlier: AgentStage) {
  const { host, life, mainWindow, settings, appRoot, log, channels, gateway, chat, canvas, agent } = earlier;
  const plugins = createPluginHost({
    ...earlier,
    pluginDir: settings.pluginDir || join(appRoot, "plugins"),
    openLimit: settings.panelOpenLimit,
    media: gateway.core.media,
    paidPictures: earlier.generation.paidPictures,
    optimizePrompt: (request) => chat.optimizePrompt(request),
  });
  mainWindow.onClosed(plugins.closeAll);
  life.onStop(plugins.closeAll);
  // A relaunch skips the clean-up.
  host.lifecycle.onExit(async () => plugins.closeAll());

  const panelAgent = createPluginAgent({
    host: plugins,
    mirabo: { ...gateway, ...chat },
    canvas,
    protocol,
    log,
  });
  agent.registry.setToolGroup("plugins", createPluginTools(plugins).all);
  agent.joinPanels({
    rules: PLUGIN_RULES,
    // The context is built per message, from the plugins as they are at that time.
    editingContext: (message) => buildPluginEditingContext(plugins, message),
    // Translates the main agent's wording: plugin becomes pluginId and brief becomes message,
    // while the other run fields pass through unchanged. Both come after the spread, so they win
    // over fields of the same name.
    askPlugin: ({ plugin, brief, ...run }) => panelAgent.ask({ ...run, pluginId: plugin, message: brief }),
  });

  /** Such a question belongs to no conversation that could show a card. */
  const askUser: AskConfirm = async ({ title, args }) => {
    // Each argument becomes one line of the dialog; { count: 3 } is shown as "count：3".
    const detail = Object.entries(args).map(([name, value]) => `${name}：${JSON.stringify(value)}`);
    // Index 1 is the confirming button and the only answer taken as consent. cancelId 0 makes
    // dismissing the dialog count as the first button, a refusal.
    const question = { message: title, detail: detail.join("\n"), buttons: ["取消", "确认"], cancelId: 0 };
    return (await host.dialogs.message(question)) === 1;
  };
  channels.handle(table.plugins.ask, ({ id, pluginId: named, instance, message = "", reset, maxSteps }) => {
    const pluginId = trimmedText(id || named);
    const runId = `ui-${Date.now().toString(36)}`;
    // A failure is logged and turned into a normal reply with ok false and an empty text, so the
    // page's call does not reject. Only a literal true resets the conversation.
    return panelAgent
      .ask({ pluginId, instance, message, runId, maxSteps, reset: reset === true, confirm: askUser })
      .catch((error) => {
        log(`[plugin-agent] ${pluginId} 调用失败：${reasonOf(error)}`);
        return { ok: false, error: reasonOf(error), reply: "" };
      });
  });
  return { plugins };
}
