/*
 * Lets a caller hand a message to a small agent that works on one open panel. A question is
 * checked, the panel is opened, and the host is narrowed to that instance before the tools, the
 * registry and the prompt are built from it. The run's events and requests go out relabelled as
 * part of the asking run. Conversations live in one in-memory map, keyed by plugin and instance,
 * which the run reads at its start and writes at its end.
 */
import type { PluginReply } from "../../../common/channels/plugins";
import type { AgentEvent, AgentHistoryEntry, AgentRunSummary } from "../../../common/records/agent";
import { clamp, cutTo, trimmedText } from "../../../common/values";
import { createAgent } from "../../agent/run/agent";
import type { AgentServices } from "../../agent/run/state";
import { validateArgs } from "../../agent/tools/validation";
import type { AgentTool, AskConfirm, AskQuestion, ToolRegistry } from "../../agent/types";
import { catalogueLine } from "../../base/tools/catalogue";
import { type PanelHost, scopeHost } from "../panels";
import { buildPluginEditingContext, PANEL_NUDGE, panelAgentPrompt } from "./prompts";
import { createPluginTools } from "./tools";

/**
 * Events of other types stay inside the panel's run.
 */
const FORWARDED = /^agent:(?:tool_call|tool_result|confirm|invalid|error)$/;
/**
 * Eight messages are four turns, as a turn is stored as a user and an assistant entry.
 */
const KEPT_MESSAGES = 8;

export interface PanelQuestion {
  pluginId: string;
  instance?: string;
  message: string;
  runId: string;
  /** Without anybody to ask, the panel is only read. */
  confirm?: AskConfirm;
  askQuestion?: AskQuestion;
  emit?(event: AgentEvent): void;
  signal?: AbortSignal;
  maxSteps?: number;
  reset?: boolean;
}

/**
 * The run's figures and the panel's identity are optional because a refusal carries just ok, reply
 * and error.
 */
export type PanelAnswer = PluginReply &
  Partial<Pick<AgentRunSummary, "stopReason" | "steps" | "toolCalls" | "modelCredits">> & {
    pluginId?: string;
    instance?: string;
    name?: string;
  };

const registryOf = (tools: AgentTool[]): ToolRegistry => ({
  get: (name) => tools.find((tool) => tool.name === name.trim()) ?? null,
  // needsConfirm may be a function of the arguments; the listing reduces it to a boolean, so true
  // here means that a call may need a yes.
  list: () => tools.map((tool) => ({ ...tool, needsConfirm: !!tool.needsConfirm, group: "plugins" })),
  catalogText: () => tools.map(catalogueLine).join("\n"),
  // There is one fixed set of tools, so switching a group reports success and changes nothing.
  setToolGroup: () => ({ ok: true }),
  validateArgs,
});

type Options = Pick<AgentServices, "mirabo" | "canvas" | "protocol" | "log"> & { host: PanelHost };

/** An agent for each panel, which knows that panel's methods and nothing else. */
export function createPluginAgent({ host, ...services }: Options) {
  if (typeof services.protocol?.parseEnvelope !== "function")
    throw new Error("createPluginAgent 需要 protocol");
  const sessions = new Map<string, AgentHistoryEntry[]>();
  // The default instance has the plugin id alone as its key; "relight" with "node-12" gives
  // "relight-node-12".
  const keyOf = (pluginId: string, instance = "") => (instance ? `${pluginId}-${instance}` : pluginId);
  const refusal = (error: string) => ({ ok: false, reply: "", error });
  let counter = 0;

  // Problems found before the run come back as refusals with ok false, so a caller has to look at
  // ok and not just catch errors.
  async function ask(question: PanelQuestion): Promise<PanelAnswer> {
    const { pluginId, runId, confirm, askQuestion, signal } = question;
    const message = cutTo(trimmedText(question.message), 4000);
    if (!pluginId) return refusal("缺少插件 id");
    if (!message) return refusal("缺少要交给面板的话");
    const plugin = host.getPlugin(pluginId);
    if (!plugin) return refusal(`没有找到插件 ${pluginId}`);
    const { name } = plugin;
    if (!plugin.agentReady) {
      return refusal(`「${name}」没有声明 agent.instructions，对话驱动不了，只能在面板里手动操作`);
    }
    const opened = await host.openPanel(pluginId, question.instance);
    if (!opened.ok) return refusal(opened.error);

    // The instance that was really opened counts, not the one asked for, which may be absent. The
    // session key and the scoped host must both use it, or the history would land under another
    // panel.
    const { instance } = opened.data;
    const key = keyOf(pluginId, instance);
    const scoped = scopeHost(host, pluginId, instance);
    const registry = registryOf(createPluginTools(scoped).ofOnePanel);
    const history = question.reset ? [] : (sessions.get(key) ?? []);
    counter += 1;
    // Ids of the inner run can repeat from one run to the next; the counter keeps them apart in
    // the outer run, as in "plugin-relight-1-" and "plugin-relight-2-".
    const prefix = `plugin-${key}-${counter}-`;
    /** To the user it is part of the run that asked. */
    const outward = <Told extends { id?: string }>(told: Told) => ({
      ...told,
      runId,
      scope: "plugin",
      pluginId,
      instance,
      ...(told.id && { id: `${prefix}${told.id}` }),
    });
    const agent = createAgent(
      { ...services, registry, editingContext: (text) => buildPluginEditingContext(scoped, text) },
      { maxCredits: 1, stream: false, nudgeHint: PANEL_NUDGE },
    );
    const summary = await agent.run({
      message,
      history,
      signal,
      runId: `${runId}-plugin-${key}`,
      maxSteps: clamp(Number(question.maxSteps) || 6, 2, 12),
      systemPrompt: panelAgentPrompt(plugin, registry.catalogText()),
      // With nobody to confirm, the answer is no, so methods that need a yes are not carried out.
      confirm: async (request) => (confirm ? confirm(outward(request)) : false),
      askQuestion: askQuestion && ((request) => askQuestion(outward(request))),
      onEvent(event) {
        if (FORWARDED.test(event.type)) question.emit?.(outward(event as AgentEvent & { id?: string }));
      },
    });
    const { ok, error, stopReason, steps, toolCalls, modelCredits } = summary;
    const reply = cutTo(summary.reply, 8000);
    const turn: AgentHistoryEntry[] = [
      { role: "user", content: message },
      { role: "assistant", content: reply },
    ];
    // After a reset the history is empty, so this replaces the old session. The turn is kept even
    // when the summary says the run failed; if the run throws, the session stays as it was.
    sessions.set(key, [...history, ...turn].slice(-KEPT_MESSAGES));
    return { ok, pluginId, instance, name, reply, error, stopReason, steps, toolCalls, modelCredits };
  }

  return {
    ask,
    history: (pluginId: string, instance?: string) => sessions.get(keyOf(pluginId, instance)) ?? [],
    clearSession: (pluginId: string, instance?: string) => sessions.delete(keyOf(pluginId, instance)),
  };
}
