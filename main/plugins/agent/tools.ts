/*
 * Defines the tools by which an agent finds, opens, reads and drives plugin panels. They keep no
 * state of their own: what they report is taken from the host at the time of the call, and opening
 * and method calls are passed on to it. Long results are cut, and failures are given a hint on the
 * next step. The set is handed out whole and as a smaller one for an agent bound to a single
 * panel.
 */
import type { PluginRecord } from "../../../common/plugins/records";
import { cutTo } from "../../../common/values";
import { defineTool, type ToolResult } from "../../base/tools/record";
import type { PanelHost } from "../panels";

const MAX_OUTPUT = 6000;

/**
 * Keyed by the host's error code; a code without an entry is passed on without a hint.
 */
const PLUGIN_ERROR_HINT: Record<string, string> = {
  plugin_not_open: "面板没打开。先调 open_plugin_panel 打开它，然后再试一次（只重试一次）。",
  method_not_found: "方法名不对。用 describe_plugin 查出真实方法名，不要猜。",
  timeout: "调用超时。先读一次该插件的只读方法确认改动是否已经生效，再决定要不要重发。",
  cancelled: "面板已关闭或调用被取消。需要继续时先 open_plugin_panel。",
};
const CARD_NOTE =
  "这个插件是启动卡形态，现在只弹出了一张卡片，面板还没展开。要操作它请调 expand_plugin_panel（直接调 call_plugin_method 也会自动展开）。";
const BY_HAND = "这个插件没有声明 agent.instructions，无法从对话驱动；只能请用户在面板里手动操作。";
const CALL_RULES = [
  "在已打开的面板插件里执行一个方法，读取它的状态或修改它的内容。插件管理的内容只能经它修改，不要绕回画布或文件工具。",
  "参数按方法自己的说明给。只读方法不用确认；写入方法每次都弹一张确认卡，所以把改动合并成一次调用。",
  "一个插件可以有多个实例：把 editor_state 标签的 instance 属性填进 instance 来指定其中一个。",
  "失败时按错误码处理，不要盲目重试。",
];

const PANEL = {
  id: { type: "string", required: true, maxLength: 40, desc: "插件 id" },
  instance: { type: "string", maxLength: 64, desc: "实例所属的画布节点 id，例如 node-12；不填是默认实例" },
} as const;

/**
 * Null means that no time is known, which differs from 0, a state of this very moment.
 */
const ageOf = (at?: number | null) => (at ? Math.max(0, Date.now() - at) : null);

/**
 * Plugins that are not ok are left out. Those with methods get a block each, those without share
 * one closing line, and with no plugins at all the result is an empty string.
 */
function pluginMethodCatalog(host: PanelHost): string {
  const valid = host.scan().filter(({ ok }) => ok);
  const block = ({ id, name, methods }: PluginRecord) =>
    [
      `- ${id}（${name}）· ${host.openInstances(id).length > 0 ? "面板已打开" : "面板未打开"}`,
      ...methods.map(
        ({ name, readOnly, description }) =>
          `    · ${name}${readOnly ? "（只读）" : ""} — ${cutTo(description.split("\n")[0], 90) || "无说明"}`,
      ),
    ].join("\n");
  const blocks = valid.filter(({ methodCount }) => methodCount > 0).map(block);
  const silent = valid.filter(({ methodCount }) => methodCount === 0).map(({ id }) => id);
  return [
    blocks.length > 0 && "已安装面板插件的方法目录：",
    ...blocks,
    silent.length > 0 && `（这些插件没有声明 agent 方法，只能请用户在面板里手动操作：${silent.join(" / ")}）`,
  ]
    .filter(Boolean)
    .join("\n");
}

/** The agent's handles on the panel plugins. */
export function createPluginTools(host: PanelHost) {
  const list = defineTool({
    name: "list_plugin_panels",
    title: "查看面板插件",
    description: "列出已安装的面板插件（有自己界面的创作面板）、各自是否打开，以及它们提供给 Agent 的方法。",
    args: {},
    sideEffect: "none",
    async run() {
      // Unlike the method catalogue, this also lists plugins that are not ok, along with their
      // errors.
      const items = host.scan().map((plugin) => {
        const { id, name, version, ok, displayMode, agentReady, methodCount, errors } = plugin;
        const instances = host.openInstances(id);
        return {
          id,
          name,
          version,
          ok,
          open: instances.length > 0,
          instances,
          cards: instances.filter((instance) => host.isCard(id, instance)),
          displayMode,
          agentReady,
          methodCount,
          methods: plugin.methods.map((method) => method.name),
          stateAgeMs: ageOf(host.getState(id)?.at),
          errors,
        };
      });
      return { ok: true, data: { count: items.length, items } };
    },
  });

  const open = defineTool({
    name: "open_plugin_panel",
    title: "打开面板插件",
    description:
      "打开或聚焦一个插件的面板，它成为当前可编辑的面板；只有打开的面板才能 call_plugin_method。不填 instance 时聚焦已经打开的实例。要处理画布上的某张图，把它的节点 id 填进 instance，那张图就是面板的源图。",
    args: PANEL,
    sideEffect: "none",
    async run({ id, instance }) {
      const answer = await host.openPanel(id, instance);
      // A launcher opens as a card and not as the full panel, so the note tells the model how to
      // go on. Other answers, failures included, pass through untouched.
      return answer.ok && answer.data.card ? { ok: true, data: { ...answer.data, note: CARD_NOTE } } : answer;
    },
  });

  const expand = defineTool({
    name: "expand_plugin_panel",
    title: "展开面板插件",
    description:
      "把启动卡形态（displayMode 为 launcher）的插件展开成完整面板；对完整面板没有作用。call_plugin_method 会自动展开，所以不是必须的。",
    args: PANEL,
    sideEffect: "none",
    run: ({ id, instance }) => host.expandPanel(id, instance),
  });

  const describe = defineTool({
    name: "describe_plugin",
    title: "查看面板插件说明",
    description:
      "读取插件的操作说明、每个方法的参数说明与超时，以及当前状态快照。上下文里没有 plugin_editing_context，或要确认方法名和参数时用它，不要猜方法名。",
    args: PANEL,
    sideEffect: "none",
    resultLimit: 11_500,
    async run({ id, instance: wanted }) {
      // The instance may be left out; the answer names the one that the host described.
      const found = host.describe(id, wanted);
      if (!found) return { ok: false, error: `没有找到插件 ${id}。先调 list_plugin_panels 确认 id。` };
      const { name, instance, open, card, displayMode, openInstances, agentReady, methods, state } = found;
      const data = {
        id,
        name,
        instance,
        open,
        card,
        displayMode,
        openInstances,
        agentReady,
        instructions: cutTo(found.instructions, MAX_OUTPUT),
        methods,
        state,
        stateAgeMs: ageOf(found.stateAt),
        ...(!agentReady && { note: BY_HAND }),
      };
      return { ok: true, data };
    },
  });

  const call = defineTool({
    name: "call_plugin_method",
    title: "调用面板插件方法",
    // A getter, so the catalogue is built anew at each reading. A plain string would freeze which
    // plugins are installed and which panels are open at the time the tools were made.
    get description() {
      return [...CALL_RULES, pluginMethodCatalog(host)].filter(Boolean).join("\n\n");
    },
    args: {
      ...PANEL,
      method: { type: "string", required: true, maxLength: 60, desc: "方法名" },
      args: { type: "object", desc: "方法的参数" },
    },
    sideEffect: "external",
    mayRepeat: true,
    // Goes without a yes just when the method is found and marked read-only. An unknown plugin or
    // a misspelt method yields undefined or false here, and so asks.
    needsConfirm: ({ id, method }) =>
      !host.getPlugin(id)?.methods.some(({ name, readOnly }) => name === method && readOnly),
    // A yes to choosing a camera is none to paying for its picture.
    confirmEach: true,
    // Matches "generate" and "image.generate" in any case, but not "regenerate", so the note on
    // cost depends on how the plugin names its method.
    confirmDetails: ({ method }): Record<string, string> =>
      /(?:^|\.)generate$/i.test(method) ? { 费用: "会按面板当前的设置生成图片，每张都消耗点数" } : {},
    resultLimit: 11_500,
    async run({ id, method, args, instance }): Promise<ToolResult> {
      const answer = await host.callMethod(id, method, args, instance);
      if (!answer.ok) {
        const { code = "", error } = answer;
        const hint = PLUGIN_ERROR_HINT[code];
        // An answer with the code "timeout" reads "timeout: ", the reason, and the hint on a line
        // of its own. Without a code the reason stands alone.
        return { ok: false, error: `${code && `${code}: `}${error}${hint ? `\n→ ${hint}` : ""}` };
      }
      // Missing data is measured as "null", since JSON.stringify would return undefined for it and
      // the length could not be read.
      const text = JSON.stringify(answer.data ?? null);
      if (text.length <= MAX_OUTPUT) return answer;
      // The preview is the beginning of the JSON text, not data: cut at the limit, it may no
      // longer parse.
      return { ok: true, data: { truncated: true, preview: cutTo(text, MAX_OUTPUT) } };
    },
  });

  // An agent for one panel gets it already opened, so listing, opening and expanding are kept from
  // it.
  return { all: [list, open, expand, describe, call], ofOnePanel: [describe, call] };
}
