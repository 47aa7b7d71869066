/*
 * Tests the agent's tools through createToolRegistry and validateArgs: how the registry names,
 * lists and replaces tools, what becomes of a model's arguments, and what the canvas tools answer.
 * Small tools come from the tool helper; elsewhere the registry's built-in ones are looked up by
 * name, so renaming one breaks its tests. No real canvas is touched, since run puts in a mock that
 * gives the same answer to each call.
 */
import { describe, expect, it, vi } from "vitest";
import type { ToolArgs } from "../../base/tools/record";
import type { AgentContext, AgentTool } from "../types";
import { createToolRegistry, validateArgs } from ".";

/**
 * Fills in what a tool needs to be registered; fields in more win over these defaults.
 */
const tool = (name: string, more: Partial<AgentTool> = {}): AgentTool => ({
  name,
  title: "工具",
  description: "做一件事情，供测试使用",
  args: {},
  sideEffect: "none",
  run: async () => ({ ok: true }),
  ...more,
});

describe("the registry", () => {
  it("tells the model each tool in one line", () => {
    const registry = createToolRegistry();
    registry.setToolGroup("x", [
      tool("a"),
      tool("b", {
        args: {
          one: { type: "string", required: true, enum: ["甲", "乙"], maxLength: 9, desc: "说明" },
          two: { type: "number", max: 40 },
          three: {},
        },
      }),
    ]);
    expect(registry.catalogText({ include: ["a", "b"] })).toBe(
      "- a（工具）：做一件事情，供测试使用 参数：无参数\n" +
        "- b（工具）：做一件事情，供测试使用 参数：one(必填,string,甲|乙,≤9字)：说明；two(number,~40)；three()",
    );
    expect(registry.catalogText({ include: [] })).toBe("");
    expect(registry.catalogText({ exclude: ["a"] })).toContain("- b（");
  });

  it.each(["functions.paint", "functions.paint:0", "default_api:paint"])("knows a tool by %s", (name) => {
    const registry = createToolRegistry();
    const paint = tool("paint");
    registry.setToolGroup("x", [paint]);
    // A prefix before the name and a call number after it are dropped, but re-paint is another
    // name and must not lead to paint.
    expect([registry.get(name), registry.get("re-paint")]).toEqual([paint, null]);
  });

  // One tool name covers list, clone and delete, so consent remembered by name alone would reach
  // from one action to another.
  it("takes a yes to a new voice for none to deleting one", () => {
    expect(createToolRegistry().get("audio_voice_op")).toMatchObject({ confirmEach: true });
  });

  it("replaces and removes groups; the later of two tools of one name is called", () => {
    const registry = createToolRegistry();
    const count = registry.list().length;
    const mine = tool("canvas_get_node");
    registry.setToolGroup("x", [mine]);
    // The empty object has no name or run; the count at the end shows that it is not listed.
    registry.setToolGroup("y", [tool("b"), {} as AgentTool]);
    expect(registry.get(" canvas_get_node ")).toBe(mine);
    registry.setToolGroup("x", [mine]);
    // Setting x again moves it behind y. The built-in tools do not appear as a group.
    expect(registry.groupIds()).toEqual(["y", "x"]);
    registry.setToolGroup("x", []);
    expect(registry.get("canvas_get_node")).not.toBe(mine);
    // Only b is left on top of the built-in tools: the group x is gone, and the built-in
    // canvas_get_node answers to its name again.
    expect(registry.list()).toHaveLength(count + 1);
    expect(() => registry.setToolGroup(" ", [])).toThrow("setToolGroup 需要 groupId");
  });
});

describe("arguments", () => {
  // The third choice is longer than maxLength on purpose: it is in the enum and still refused,
  // which shows that length is checked before choice.
  const declared = tool("x", {
    args: {
      text: { type: "string", required: true, maxLength: 4, enum: ["一", "二", "太长的文字"] },
      seconds: { type: "number", min: 1, max: 20 },
      flag: { type: "boolean" },
      ids: { type: "array" },
    },
  });

  // Either a prompt that is not blank or a reference node will do, so neither can be plainly
  // required in the declaration.
  it.each([
    [{}, false],
    [{ prompt: " " }, false],
    [{ prompt: "猫" }, true],
    [{ reference_node_ids: ["n1"] }, true],
  ])("for a picture say what to draw: %j", (args, ok) =>
    expect(validateArgs(createToolRegistry().get("generate_image")!, args).ok).toBe(ok),
  );

  // Three tools times two spellings make the six equal answers; 1080x1920 is reduced to 9:16.
  it("name a frame as it was meant", () =>
    expect(
      ["generate_image", "generate_video", "image_ai_tool"].flatMap((name) =>
        ["9：16 竖屏", "1080x1920"].map(
          (ratio) => validateArgs(createToolRegistry().get(name)!, { prompt: "猫", ratio }).args.ratio,
        ),
      ),
    ).toEqual(Array(6).fill("9:16")));

  // These words ask for no particular frame, so ratio is left out altogether instead of being
  // refused or passed on.
  it.each(["Auto", "原图"])("name no frame by %s", (ratio) =>
    expect(validateArgs(createToolRegistry().get("generate_video")!, { prompt: "猫", ratio }).args).toEqual({
      prompt: "猫",
    }),
  );

  // The first tool lists portrait among its own choices; the second belongs to an mcp group, whose
  // ratio is not interpreted at all.
  it("keep a frame that the tool has named itself, or that only a connected program can read", () => {
    const ratio = { type: "string" } as const;
    const own = tool("own", { args: { ratio: { ...ratio, enum: ["portrait"] } } });
    const outside = tool("mcp_x", { group: "mcp:x", args: { ratio } });
    for (const declared of [own, outside])
      expect(validateArgs(declared, { ratio: "portrait" }).args).toEqual({ ratio: "portrait" });
  });

  // The text "12" becomes a number and the empty ids count as not given. The remark thought is
  // dropped without being reported, while other is named as unknown.
  it("pass in the declared order, without what the tool does not know", () =>
    expect(validateArgs(declared, { thought: "想", other: 1, seconds: "12", ids: "", text: "一" })).toEqual({
      ok: true,
      args: { text: "一", seconds: 12 },
      errors: [],
      unknown: ["other"],
    }));

  // Each call breaks one rule and must give exactly one message. Number([5]) would be 5, so the
  // list has to be turned away by its type; "true" is not read as a boolean, although numbers may
  // come as text.
  it.each([
    [{}, "缺少必填参数 text"],
    [{ text: 1 }, "text 应为字符串"],
    [{ text: "太长的文字" }, "text 超过 4 字（当前 5）"],
    [{ text: "三" }, "text 只能是 一 / 二 / 太长的文字"],
    [{ text: "一", seconds: "abc" }, "seconds 应为数字"],
    [{ text: "一", seconds: [5] }, "seconds 应为数字"],
    [{ text: "一", seconds: 21 }, "seconds 不能大于 20"],
    [{ text: "一", flag: "true" }, "flag 应为 true / false"],
    [{ text: "一", ids: {} }, "ids 应为数组"],
  ])("%j are refused", (args, error) => expect(validateArgs(declared, args).errors).toEqual([error]));

  const write = createToolRegistry().get("canvas_write_table")!;
  const columns = ["镜号", "台词"];

  it("turn table rows into cells, or tell which shot is wrong", () => {
    // The record's keys stand in another order than the columns, and the cells must follow the
    // columns: 镜号 first, then 台词.
    const named = validateArgs(write, { columns: '["镜号","台词"]', rows: [{ 台词: "好", 镜号: 1 }] });
    expect(named.args).toEqual({ columns, rows: [[1, "好"]] });
    expect(validateArgs(write, { columns, rows: [["1", "好"], { 镜号: "2", 备注: "" }] }).errors).toEqual([
      "第 2 镜 的字段与 columns 不一致。缺少「台词」。多出「备注」。请按原列名逐项填写",
    ]);
    // A plain write lets lists of uneven length through when columns came as a list; the same rows
    // fail below, as an audit is strict.
    const loose = [["1"], ["2", "好", "多"]];
    expect(validateArgs(write, { columns, rows: loose }).args.rows).toEqual(loose);
    // The table is checked by the tool's name, so this tool gets the check even though it declares
    // no arguments.
    expect(validateArgs(tool("audit_dialogue"), { columns, rows: loose }).errors).toEqual([
      "第 1 镜 有 1 个单元格，按表头应有 2 个",
    ]);
    expect(validateArgs(write, {}).errors).toEqual(["缺少必填参数 columns", "缺少必填参数 rows"]);
  });

  it("take over an audited table only as it was", () => {
    const table = { columns, rows: [["1", "好"]] };
    // The same table written as records: it is brought into lists before the comparison and
    // therefore counts as unchanged.
    const same = { audited: true, columns, rows: [{ 台词: "好", 镜号: "1" }] };
    expect(validateArgs(write, { audited: true, title: "剧" }, table).args).toEqual({
      title: "剧",
      ...table,
    });
    expect(validateArgs(write, same, table).ok).toBe(true);
    // A number 1 in place of the text "1" is already a change, just like a new line of dialogue.
    for (const rows of [[[1, "好"]], [["1", "改"]]]) {
      expect(validateArgs(write, { ...same, rows }, table).errors).toContain(
        "audited:true 只能复用原表；修改后请先重新质检",
      );
    }
    // Only the first error is looked at, because messages about the missing table may follow it.
    expect(validateArgs(write, { audited: true }).errors[0]).toMatch(/^当前没有可复用的过审分镜/);
  });
});

describe("canvas tools", () => {
  // Runs a built-in tool directly, without validateArgs, in a context that holds nothing but the
  // canvas mock. A tool that reaches for more of the context would throw here.
  const run = async (name: string, args: ToolArgs, answer: object) => {
    const call = vi.fn(async () => answer);
    const result = await createToolRegistry()
      .get(name)!
      .run(args, { canvas: { call } } as unknown as AgentContext);
    return { call, result };
  };

  it("answer what the canvas did, and what it refused", async () => {
    const args = { kind: "text", content: "你好" };
    const made = await run("canvas_write_node", args, { ok: true, data: { node_id: "n1" }, error: "" });
    expect(made.call).toHaveBeenCalledWith("canvas_write_node", args, undefined);
    // The node's id is repeated at the top level of the answer, and the empty error is dropped.
    expect(made.result).toEqual({ ok: true, data: { node_id: "n1" }, node_id: "n1" });
    const refused = await run("canvas_get_node", { id: "x" }, { ok: false, error: "找不到节点 x" });
    expect(refused.result).toEqual({ ok: false, error: "找不到节点 x" });
  });

  // The old text is 10 characters times the count. Three characters over 700 hand the old text
  // back, 360 over 700 do not, and three over 20000 are refused after one call to the canvas,
  // where a change that goes through takes two.
  it.each([
    ["hands the old text back", 70, "加一句", true, true],
    ["has nothing to add", 70, "改过的手册。".repeat(60), true, false],
    ["is refused, since not all of it could be written back", 2000, "加一句", false, false],
  ])("whose new text takes the place of a longer one %s", async (_, times, content, ok, isTold) => {
    const text = "晨间开店先检查冰柜。".repeat(times);
    const answer = { ok: true, data: { node_id: "n1", type: "text", text }, error: "" };
    const { call, result } = await run("canvas_update_node", { id: "n1", content }, answer);
    expect([result.ok, result.text_before]).toEqual([ok, isTold ? text : undefined]);
    expect(call.mock.calls.length).toBe(ok ? 2 : 1);
  });

  // The id in this answer is one that cannot be ordered, so it must not reach the model; the
  // description stays.
  it("tell of a voice only what can be ordered", async () => {
    const data = { type: "audio", audioVoiceId: "made-up", voiceDesc: "低沉的男声" };
    const { result } = await run("canvas_get_node", { id: "n1" }, { ok: true, data, error: "" });
    expect(result.data).toEqual({ type: "audio", voiceDesc: "低沉的男声" });
  });

  // The mock would have answered ok, so the refusal has to come from the tool before it calls the
  // canvas.
  it("write no empty text that would pass for work done", async () => {
    const { call, result } = await run("canvas_write_node", { kind: "text" }, { ok: true });
    expect(result.ok).toBe(false);
    expect(call).not.toHaveBeenCalled();
  });
});
