/*
 * Takes the multi-angle panel through a fixed list of steps, one a call. The whole plan is built
 * anew each time from the user's last wish, and the number of tool results since then picks the
 * step that is due. This holds only while each step leaves exactly one result.
 */
import type { Asked, Call } from "./asked";
import { fieldOf, hasFailed, withoutYes } from "./results";

const CONTEXT = /^<plugin_editing_context>[\s\S]*?<\/plugin_editing_context>\s*/;
const ANGLES = /特写|低角度|高角度|鸟瞰|左侧|右侧|背影|荷兰角/g;

/** What the user wrote, without what open panels say before it. */
export const withoutPanels = (text: string) => text.replace(CONTEXT, "");

const method = (name: string, args = {}): Call => ({
  tool: "call_plugin_method",
  args: { id: "multi-shot", method: name, args },
});

/** The panel's own agent, and the main agent when it hears "用多角度面板…"; undefined for every other request. */
export function panelStep({ system, turns }: Asked): object | undefined {
  // Tool results and system notes also come in the user's role, so they are skipped to find the
  // user's own words.
  const start = turns.findLastIndex(
    ({ role, text }) => role === "user" && !/^\[(?:tool:|system\])/.test(text),
  );
  const wish = withoutPanels(turns[start]?.text ?? "");
  const isPanelAgent = /^你是「.*」面板（插件 id：multi-shot）/.test(system);
  if (!isPanelAgent && !(/^(?:请|帮我)?用多角度面板/.test(wish) && /\bopen_plugin_panel\b/.test(system)))
    return undefined;

  const results = turns.slice(start + 1).flatMap(({ text }) => (text.startsWith("[tool:") ? text : []));
  const failure = results.find(hasFailed);
  if (failure) {
    const reason = fieldOf(failure, "error");
    return { reply: withoutYes(reason) ?? `面板没有照办：${reason}` };
  }
  const work = [
    ...(wish.match(ANGLES) ?? []).map((label) => method("angle.set", { label })),
    method("angle.generate"),
  ];
  // Read from the first result, the node listing, so it is undefined until that has come; the plan
  // needs it only in its second step.
  const picture = results[0]?.match(/"id":\s*"([^"]+)",\s*"type":\s*"image"/)?.[1];
  const opening: Call[] = [
    { tool: "canvas_list_nodes", args: {} },
    { tool: "open_plugin_panel", args: { id: "multi-shot", instance: picture } },
  ];
  const handsOver = !isPanelAgent && /交给/.test(wish);
  const plan = [
    ...(isPanelAgent ? [] : opening),
    ...(handsOver
      ? [{ kind: "plugin_delegate", plugin: "multi-shot", brief: wish }]
      : [method("state.get"), ...work]),
  ];
  const next = plan[results.length];
  if (next) return { thought: "在多角度面板里一步一步来", ...next };
  // The listing and the opening come first, so the third result is that of the delegate.
  return {
    reply: handsOver ? fieldOf(results[2], "reply") : "多角度面板收到了任务，图片会陆续出现在画布上。",
  };
}
