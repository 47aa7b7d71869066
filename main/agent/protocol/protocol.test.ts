/*
 * Checks how raw model output becomes a step, from the text down to the exact calls, answers,
 * question cards and error messages. Most tables feed parseEnvelope, some after withoutThoughts
 * has removed the reasoning; the last ones test isProse and partialReply, which decide what a user
 * may read. Two concerns run through the cases: odd notations must still be understood, and a call
 * that is only half there, or only quoted, must not run. Where expectations use toMatchObject,
 * further fields of a step go unchecked.
 */
import { describe, expect, it } from "vitest";
import { withoutThoughts } from "../../../common/thoughts";
import { extractJsonObject, isProse, parseEnvelope, partialReply } from ".";

/**
 * A step that is no call is returned whole, so a failed comparison shows its error and raw text
 * instead of an empty list.
 */
const calls = (text: string) => {
  const step = parseEnvelope(withoutThoughts(text));
  return step.action === "call" ? step.calls : step;
};
const json = JSON.stringify;

// JSON.stringify drops a field that is undefined, so the last row tests a reply without the field
// at all.
it.each([
  ["第二句台词", true],
  [["第一段", "第三段"], true],
  [true, true],
  ["", false],
  [[], false],
  [false, false],
  [undefined, undefined],
])("a reply says itself whether it tells of a change: %j", (changed, isClaim) => {
  // The answer is still found under message because changed counts as a remark and not as a second
  // field.
  const step = parseEnvelope(json({ message: "好了。", changed }));
  expect(step).toMatchObject({ reply: "好了。" });
  // Asking for the key first keeps a missing mark apart from one that is false.
  expect("isClaim" in step ? step.isClaim : undefined).toBe(isClaim);
});

describe("what a reply asks for", () => {
  // toEqual compares the complete list of calls, so a stray argument fails the row. That matters
  // where arguments stand beside the tool's name: thought, type and id must vanish, while kind:
  // "text" must stay an argument and not choose another action.
  it.each([
    ["prose around it", '好的 {不是} ：{"tool":"a","args":{"x":1}} 完成', [{ tool: "a", args: { x: 1 } }]],
    [
      "a fence and a trailing comma",
      '```json\n{"tool":"a","args":{"x":[1,],},}\n```',
      [{ tool: "a", args: { x: [1] } }],
    ],
    [
      "a raw line break in a text",
      '{"tool":"a","args":{"x":"一\n二"}}',
      [{ tool: "a", args: { x: "一\n二" } }],
    ],
    [
      "quotation marks within a text",
      '{"tools":[{"tool":"a","args":{"x":"写着"猫"的牌子"}},{"tool":"a","args":{"x":"12" 屏"}}]}',
      [
        { tool: "a", args: { x: '写着"猫"的牌子' } },
        { tool: "a", args: { x: '12" 屏' } },
      ],
    ],
    ["other quotation marks", "{'tool': 'a', 'args': {'x': '猫'}}", [{ tool: "a", args: { x: "猫" } }]],
    ["Chinese marks", "好的：{“tool”：“a”，“args”：{“x”：“猫”}}", [{ tool: "a", args: { x: "猫" } }]],
    ["native notation", json({ name: "a", arguments: '{"x":1}' }), [{ tool: "a", args: { x: 1 } }]],
    [
      "a function record",
      json({ tool_calls: [{ function: { name: "a", arguments: "{}" } }] }),
      [{ tool: "a", args: {} }],
    ],
    [
      "a list of another name",
      json({ thought: "画", steps: [{ tool: "a" }, { tool: "b" }] }),
      [
        { tool: "a", args: {} },
        { tool: "b", args: {} },
      ],
    ],
    [
      "an empty list beside a full one",
      json({ tools: [], tool_calls: [{ name: "a" }] }),
      [{ tool: "a", args: {} }],
    ],
    [
      "wrapped arguments",
      json({ tool: "a", args: { args: { x: 1 }, note: "n" } }),
      [{ tool: "a", args: { x: 1 } }],
    ],
    [
      "a bare list",
      json([{ tool: "a" }, { tool: "b" }]),
      [
        { tool: "a", args: {} },
        { tool: "b", args: {} },
      ],
    ],
    [
      "what follows its thoughts",
      '<think>要不要 {"tool":"submit_video_node"}？先看看。</think>\n{"tool":"a"}',
      [{ tool: "a", args: {} }],
    ],
    [
      "what follows thoughts that were never opened",
      '要不要 {"tool":"submit_video_node"}？先看看。</think>\n{"tool":"a"}',
      [{ tool: "a", args: {} }],
    ],
    [
      "words about such thoughts",
      json({ tool: "a", args: { x: "</think>{}" } }),
      [{ tool: "a", args: { x: "</think>{}" } }],
    ],
    [
      "arguments beside the tool's name",
      json({ thought: "想", tool: "a", kind: "text", x: 1 }),
      [{ tool: "a", args: { kind: "text", x: 1 } }],
    ],
    [
      "such arguments in native notation",
      json({ type: "function", id: "call_1", name: "a", x: 1 }),
      [{ tool: "a", args: { x: 1 } }],
    ],
    ["a call beside a reply", json({ tool: "a", reply: "好了" }), [{ tool: "a", args: {} }]],
  ])("reads a call from %s", (_, text, expected) => expect(calls(text)).toEqual(expected));

  // The first rows hold quotation marks and line breaks that strict JSON forbids. The last two
  // differ in what the chat message carries: plain words are the answer as they stand, while a
  // text that holds an envelope is parsed once more.
  it.each([
    ['{"reply":"我最喜欢"雨后"，因为它静。"}', '我最喜欢"雨后"，因为它静。'],
    ['{"thought":"他问"词"","reply":"一是"雨\\n后"\n二是\\"静\\""}', '一是"雨\n后"\n二是"静"'],
    ['{"response":"你好"}', "你好"],
    ['{"reply":{"text":"你好"}}', "你好"],
    ['{"reply":["你好","再见"]}', "你好\n再见"],
    ['{"thought":"想","answer":{"content":"你好"}}', "你好"],
    ['{"type":"text","text":"你好"}', "你好"],
    ['[{"reply":"你好"}]', "你好"],
    ['{"role":"assistant","content":"你好"}', "你好"],
    [json({ role: "assistant", content: json({ reply: "你好" }) }), "你好"],
  ])("finds the answer in %s", (text, reply) =>
    expect(parseEnvelope(text)).toMatchObject({ action: "final", reply }),
  );

  // Here the inner marks could end the text or belong to it: "面":"10元" may be a field of its own
  // or part of the menu. Either reading would be a guess, so nothing runs.
  it.each(['{"tool":"a","args":{"x":"菜单："面":"10元""}}', '{"reply":"写成 "tool":"a""}'])(
    "guesses at no call: %s",
    (text) => expect(parseEnvelope(text).action).toBe("invalid"),
  );

  // A whole call, used beside the broken ones to show whether its presence changes the outcome.
  const cat = json({ tool: "a", args: { x: "猫" } });
  // Ends within the text of x, so neither the text nor any bracket is closed.
  const cut = '{"tool":"a","args":{"x":"狗';
  // Has all its brackets, but the quoted words followed by a colon look like another field.
  const quoting = `${cut}说"汪":"走""}}`;
  // Within one list a broken call takes the whole ones down with it, since the list as a whole is
  // unfinished. The last row has no list: a broken call standing first is not skipped in favour of
  // the whole one below it.
  it.each([
    ["that is cut off", `{"thought":"画","tools":[${cat},${cut}`],
    ["without its last brackets", `\`\`\`json\n{"tool_calls":[${cat},${cat}`],
    ["with a bracket too many", `好的：{"tools":[${cat}},${cat}]}`],
    ["with quotation marks in a text", `{"tools":[${cat},${quoting}]}`],
    ["that is bare and cut off", `[${cat},${cut}`],
    ["that quotes tags", '{"tool":"a","args":{"x":"写法：<tool_call>submit_video_node</tool_call>，还有'],
    ["whose arguments have a name", '{"tool":"a","args":{"name":"猫","text":"好"}'],
    ["whose arguments break off", json({ tools: [{ tool: "a", args: '{"x":"猫' }, { tool: "a" }] })],
    ["before a whole one", `${quoting}\n${cat}`],
  ])("does nothing by half of a call %s", (_, text) => expect(parseEnvelope(text).action).toBe("invalid"));

  // The order is the reverse of the row before: a whole call stands first and is carried out, and
  // the rest is only counted. In the tag rows the number comes from the tag reader: one opening
  // tag after the last complete element, or one complete element with a brace in it that gives no
  // call.
  it.each([
    ["below it", `${cat}\n${cut}`],
    ["below it, of which only the beginning is there", `${cat}\n{"to`],
    ["below it, of which only a thought is there", `${cat}\n{"thought":"再画小狗`],
    ["below it, in tags", `<tool_call>${cat}</tool_call><tool_call>${cut}`],
    ["in tags, with quotation marks", `<tool_call>${quoting}</tool_call><tool_call>${cat}</tool_call>`],
  ])("counts beside a whole call one that cannot be read %s", (_, text) =>
    expect(parseEnvelope(text)).toMatchObject({ calls: [{ tool: "a", args: { x: "猫" } }], others: 1 }),
  );

  // The keys 1 and 2 take the place of a list. The reply beside them must not turn the step into
  // an answer.
  it.each([{}, { reply: "我来画" }])(
    "carries out all calls that are numbered in place of listed, beside %j",
    (beside) => {
      const calls = ["猫", "狗"].map((x) => ({ tool: "a", args: { x } }));
      expect(parseEnvelope(json({ ...beside, tools: { 1: calls[0], 2: calls[1] } }))).toMatchObject({
        calls,
      });
    },
  );

  it("counts the calls that stand below the one that counts", () => {
    const call = (x: string) => json({ tool: "a", args: { x } });
    const others = (...objects: string[]) => {
      const step = parseEnvelope(objects.join("\n"));
      // The field is left out when nothing remains, which is read as 0 here.
      return "others" in step ? step.others : 0;
    };
    // Looks like a call because its data has a tool field, yet it is the result of one and must
    // not be counted.
    const result = '[tool:a] {"ok":true,"data":{"name":"猫","tool":"a"}}';
    // The first of the different calls is carried out, which leaves two.
    expect(others(call("猫"), call("狗"), call("鸟"))).toBe(2);
    // The answer is taken and no call is carried out, so the one below it counts in full.
    expect(others(json({ reply: "马上" }), call("猫"))).toBe(1);
    // Said twice, or followed by a result that the model only imagines.
    expect(others(call("猫"), call("猫"), result, json({ reply: "好了" }))).toBe(0);
    // Of 15 listed calls 12 are kept, and the 3 cut off are reported.
    expect(others(json({ tools: Array.from({ length: 15 }, (_, x) => ({ tool: "a", args: { x } })) }))).toBe(
      3,
    );
  });

  // In the second row the parameters are themselves a text that holds an object. In the third the
  // only key is the tool's name. In the last, say_hello doesn't end in an answering word, so its
  // message stays an argument.
  it.each([
    ['{"action":"a","action_input":{"x":1}}', { tool: "a", args: { x: 1 } }],
    ['{"tool_name":"a","params":"{\\"x\\":1}"}', { tool: "a", args: { x: 1 } }],
    ['{"write_card":{"x":1}}', { tool: "write_card", args: { x: 1 } }],
    ['{"tool":"say_hello","args":{"message":"你好"}}', { tool: "say_hello", args: { message: "你好" } }],
  ])("reads a call from fields of other names: %s", (text, call) => expect(calls(text)).toEqual([call]));

  // prompt is no answering word. The other rows have one in content, but title and kind are no
  // remarks, so a second field stands beside it and the record may be part of a call.
  it.each(['{"prompt":"一只猫"}', '{"title":"猫","content":"一只猫"}', '{"kind":"text","content":"猫"}'])(
    "takes no half of a call for the answer: %s",
    (text) => expect(parseEnvelope(text).action).toBe("invalid"),
  );

  it("keeps twelve calls", () => {
    const tools = Array.from({ length: 15 }, (_, index) => ({ tool: `t${index}` }));
    expect(calls(json({ tools }))).toHaveLength(12);
  });

  it("keeps code fences and commas that a text quotes", () => {
    // The fence and the comma before the bracket would be removed as noise outside a string;
    // inside one they are the user's text.
    const reply = "用法：\n```js\nf([1,])\n```";
    expect(parseEnvelope(json({ reply }))).toMatchObject({ action: "final", reply });
    // The comma before the bracket belongs to the text and stays, while the one before the closing
    // brace is dropped.
    expect(parseEnvelope(`{"reply":"a,]",}`)).toMatchObject({ action: "final", reply: "a,]" });
  });

  // Each text reaches a different refusal, so the messages also tell which check fired. An empty
  // reply counts as none, and a brief of one space counts as missing.
  it.each([
    ["", "模型没有返回内容"],
    ["我先看看画布", "输出不是合法的 JSON 对象"],
    ['{"reply":""}', "既没有 tool 也没有 reply"],
    ['{"kind":"question","options":["A"]}', "question 缺少 question 字段"],
    ['{"kind":"delegate","brief":" "}', "delegate 缺少 brief"],
    ['{"kind":"plugin","brief":"做"}', "plugin_delegate 缺少 plugin"],
    ['{"tool":"ask_user","args":{}}', "ask_user 缺少 question"],
    ['{"tool":"delegate_code_task"}', "delegate_code_task 缺少 brief"],
  ])("says what is wrong with %j", (text, error) =>
    expect(parseEnvelope(text)).toMatchObject({ action: "invalid", error }),
  );

  it("hands coding tasks over, named as a kind or as a tool", () => {
    const brief = "写".repeat(9000);
    // "Delegate" matches because kind is put in lower case, and the 1 among the wishes is dropped
    // as no text. The 9000 characters of the brief are cut to 8000.
    const asKind = parseEnvelope(json({ kind: "Delegate", agent: "x", brief, acceptance: ["通过", 1] }));
    expect(asKind).toMatchObject({ action: "delegate", agent: "x", acceptance: ["通过"] });
    expect(asKind).toHaveProperty("brief.length", 8000);
    // As a tool, the brief may stand under task, and the agent "x" gives way to code-agent.
    expect(parseEnvelope(json({ tool: "task", args: { task: "写", agent: "x" } }))).toMatchObject({
      action: "delegate",
      agent: "code-agent",
      brief: "写",
    });
  });

  // A reader that went one call deeper for each brace, or began anew at each, could overflow the
  // stack or take very long on 60,000 of them.
  it("does not get lost in braces", () =>
    expect(parseEnvelope("{".repeat(60_000))).toMatchObject({ action: "invalid" }));

  // Other readers want any object, so a plain one is accepted when there is no envelope; an
  // envelope wins even when it stands second.
  it("finds a plain object for other readers, and prefers an envelope", () => {
    expect(extractJsonObject('结果：{"title":"猫","tags":["a"]}')).toEqual({ title: "猫", tags: ["a"] });
    expect(extractJsonObject('{"title":"猫"} {"reply":"好"}')).toEqual({ reply: "好" });
  });
});

describe("tool calls written as tags", () => {
  // The full-width bar; the tag pattern accepts it as well as the ordinary one around DSML.
  const bar = "｜";
  // Tags carry text only, so the key decides the type: count becomes the number 3, while title
  // stays "3". options is parsed as a list although its string attribute is "true". Around the
  // value of text one line break goes at each end and the spaces stay. In the element that is cut
  // off, the unfinished parameter is dropped and the finished x: -2.5 is kept.
  it.each([
    [
      "invoke elements",
      '<function_calls><invoke name="a"><parameter name="count">3</parameter><parameter name="title">3</parameter></invoke><invoke name="b"></invoke></function_calls>',
      [
        { tool: "a", args: { count: 3, title: "3" } },
        { tool: "b", args: {} },
      ],
    ],
    [
      "framed tags",
      `<${bar}DSML${bar}invoke name="a"><${bar}DSML${bar}parameter name="options" string="true">["x"]</${bar}DSML${bar}parameter></${bar}DSML${bar}invoke>`,
      [{ tool: "a", args: { options: ["x"] } }],
    ],
    [
      "a tool-use block whose input holds records with names",
      '<tool_use><name>a</name><input>{"rows":[{"name":"x"}]}</input></tool_use>',
      [{ tool: "a", args: { rows: [{ name: "x" }] } }],
    ],
    [
      "a JSON call",
      '<tool_call>{"name":"a","arguments":{"x":1}}</tool_call>',
      [{ tool: "a", args: { x: 1 } }],
    ],
    ["a call expression", '<tool_call>a({"x":1})</tool_call>', [{ tool: "a", args: { x: 1 } }]],
    [
      "a function element",
      "<tool_call><function=a><parameter=text>\n 一 \n</parameter></function></tool_call>",
      [{ tool: "a", args: { text: " 一 " } }],
    ],
    [
      "a function element alone",
      "<function=a><parameter=x>1</parameter></function>",
      [{ tool: "a", args: { x: 1 } }],
    ],
    ["a function element with an object", '<function=a>{"x":1}</function>', [{ tool: "a", args: { x: 1 } }]],
    [
      "an element cut off",
      '<invoke name="a"><parameter name="x">-2.5</parameter><parameter name="t',
      [{ tool: "a", args: { x: -2.5 } }],
    ],
    ["a name at the end", "我来看 <tool_call>canvas_list_nodes", [{ tool: "canvas_list_nodes", args: {} }]],
  ])("reads %s", (_, text, expected) => {
    expect(calls(text)).toEqual(expected);
    // Shows that the call came through the tag reader and not through an object found within the
    // tags.
    expect(parseEnvelope(text)).toHaveProperty("recoveredFromXml", true);
  });

  // A bare name must fill the element up to its end or be followed by brackets; after "let" comes
  // a further word, so no tool is read.
  it("takes no prose for a tool", () =>
    expect(parseEnvelope("<tool_call>let me look</tool_call>").action).toBe("invalid"));

  // The text starts with a fence or with words, so tags are tried first. Because the tag lies
  // inside an object, the tag reader steps back and the object is read instead.
  it("runs nothing that an envelope only quotes", () => {
    const content = "写法：<tool_call>submit_video_node</tool_call>";
    const envelope = json({ tool: "canvas_write_node", args: { kind: "text", content } });
    const expected = [{ tool: "canvas_write_node", args: { kind: "text", content } }];
    expect(calls(`\`\`\`json\n${envelope}\n\`\`\``)).toEqual(expected);
    expect(calls(`好的：${envelope}`)).toEqual(expected);
  });
});

describe("questions", () => {
  // The given fields overwrite the default question, and a step that is no question gives
  // undefined, which the optional chaining below turns into a failed expectation.
  const card = (fields: object) => {
    const step = parseEnvelope(json({ kind: "question", question: "多长？", ...fields }));
    return step.action === "question" ? step.question : undefined;
  };

  it("reads fields whose names are misspelt, and drops options without a label", () => {
    const step = parseEnvelope(
      json({
        kind: "question",
        h34d3r: "标题",
        qv3st10n: "选哪个？",
        "0pt10ns": ["甲", {}, { value: "乙", d3sc: "说明" }],
      }),
    );
    // The empty record in second place is dropped, but the ids keep counting original places:
    // opt-1 is followed by opt-3.
    expect(step).toMatchObject({
      question: {
        header: "标题",
        question: "选哪个？",
        options: [
          { id: "opt-1", label: "甲", description: "" },
          { id: "opt-3", label: "乙", description: "说明" },
        ],
        multiple: false,
        allowCustom: true,
      },
    });
  });

  it("reads records for lists, and choices and figures that are texts", () => {
    const options = { A: "甲", B: { label: "乙", fields: { 钩子: "开门" } } };
    // A key of the record is no label when its value gives one: A yields 甲. The text "false" must
    // not count as true, and of "30 秒" only the number is used.
    const read = card({ options, multiple: "false", allowCustom: "false", slider: { value: "30 秒" } });
    expect(read).toMatchObject({
      options: [{ label: "甲" }, { label: "乙", fields: [{ label: "钩子", value: "开门" }] }],
      multiple: false,
      allowCustom: false,
      slider: { value: 30 },
    });
  });

  it("brings a slider within its bounds", () => {
    // An empty slider gets the default bounds, and its value starts at the lower one.
    expect(card({ slider: {} })?.slider).toEqual({
      min: 4,
      max: 120,
      step: 1,
      value: 4,
      unit: "s",
      presets: [],
    });
    // null is read as the number 0 and not as a missing bound, which would give 4.
    expect(card({ slider: { min: null } })?.slider?.min).toBe(0);
    // Numbers, numeric texts and records are mixed here; "x" is no number and 200 lies above the
    // upper bound, so both are left out.
    const presets = [5, "10", "x", 200, { value: 15, label: "短片" }, { seconds: 30 }];
    // A max of 3 below the min of 5 is replaced by 120, and the value of 500 is then brought down
    // to it. Presets without a label get one from their number and the unit, such as 10s.
    expect(card({ range: { min: 5, max: 3, value: 500, presets } })?.slider).toMatchObject({
      max: 120,
      value: 120,
      presets: [
        { label: "5s", value: 5 },
        { label: "10s", value: 10 },
        { label: "短片", value: 15 },
        { label: "30s", value: 30 },
      ],
    });
  });
});

// Each row gives the text, what is left without its thoughts, and whether that may be shown. A
// thought that never ends leaves nothing. An analysis that stands alone is kept, since it may be
// the answer itself, but not when it holds a call. Tags of other names and a quoted closing tag
// are left as they are.
it.each([
  ["<think>打个招呼</think>你好！", "你好！", true],
  ["打个招呼</think>你好！", "你好！", true],
  ["<thinking>一</thinking>\n<think>二</think>好的", "好的", true],
  ['<reasoning>要不要 {"tool":"a","args":{}}</reasoning>好的', "好的", true],
  ["<think>要不要问", "", false],
  ["<think>要不要问</think>", "", false],
  ["<analysis>先看光线</analysis>好的", "好的", true],
  ["<analysis>光线偏暗</analysis>", "<analysis>光线偏暗</analysis>", true],
  ["<分析报告>\n光线偏暗", "<分析报告>\n光线偏暗", true],
  ["<思考题>1+1</思考题>\n请作答", "<思考题>1+1</思考题>\n请作答", true],
  ['<analysis>要不要 {"tool":"a","args":{}}</analysis>', "", false],
  ["模型用 `</think>` 结束思考", "模型用 `</think>` 结束思考", true],
  ["他说“好”</think>你好！", "你好！", true],
  ["你好！</s><|im_end|>", "你好！", true],
  ["原价 <s>99</s>", "原价 <s>99</s>", true],
  ["好的：{'tool': 'a', 'args': {'x': '", "好的：{'tool': 'a', 'args': {'x': '", false],
  ["{“tool”：“a”，“args”", "{“tool”：“a”，“args”", false],
  ["{tool: a, args", "{tool: a, args", false],
  ["```\n床前明月光\n```", "```\n床前明月光\n```", true],
  ["[提示] 先选一张图", "[提示] 先选一张图", true],
  ["<b>粗体</b> 这样写", "<b>粗体</b> 这样写", true],
  ["null", "null", false],
  ['{"title":"猫"}', '{"title":"猫"}', false],
  ['"{\\"reply\\":\\"猫\\"}"', '"{\\"reply\\":\\"猫\\"}"', false],
  ["“好的，{甲} 来了”", "“好的，{甲} 来了”", true],
  ['好的 {"tool":"a", "args', '好的 {"tool":"a", "args', false],
  ["我来看 <tool_call>看", "我来看 <tool_call>看", false],
])("of %j the user may read %j: %s", (text, rest, isAnswer) => {
  // isProse gets the text after the thoughts are removed, so a call that was only thought about
  // doesn't spoil the answer after it.
  expect([withoutThoughts(text), isProse(withoutThoughts(text))]).toEqual([rest, isAnswer]);
});

// The buffer may stop anywhere. Before the reply begins nothing is shown, an open text is shown as
// far as it goes with its escapes resolved, and a closed one ends at its quotation mark, whatever
// fields follow.
it.each([
  ['{"thought":"想"', ""],
  ['{"thought":"想","reply" : "你好\\n世', "你好\n世"],
  ['{"reply":"他说\\"好\\"","x":1}', '他说"好"'],
  ['{"reply":"一\n二\\n三', "一\n二\n三"],
])("shows of the unfinished %j what the user may read", (buffer, shown) =>
  expect(partialReply(buffer)).toBe(shown),
);
