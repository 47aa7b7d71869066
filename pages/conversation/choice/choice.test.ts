// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { key, press, type } from "../../../tests/support/page";
import { list, openQuestion, option, settled } from "../pane.fixture";
import { choiceLayout } from "./layout";
import { splitChoiceOptions } from "./options";

const area = () => document.querySelector<HTMLElement>("#chatSuggestion")!;
/**
 * Elements that are hidden themselves are left out; a hidden ancestor is not noticed.
 */
const texts = (selector: string) =>
  [...area().querySelectorAll<HTMLElement>(selector)].flatMap((one) => (one.hidden ? [] : one.textContent));
/**
 * Makes 选项1, 选项2 and so on; the factory gets the label alone.
 */
const some = (count: number, make = (label: string) => option(label)) =>
  Array.from({ length: count }, (_, index) => make(`选项${index + 1}`));
const told = (label: string) => option(label, "", { fields: [{ label: "钩子", value: "误会" }] });

// The cases sit on both sides of the limits: seven short names are pills and eight options a
// carousel; a 48-character text makes a wall among four options but not among three; fields need
// three options, unless the header is the one for drawn ideas.
test.each([
  ["few options", some(3), "", "list"],
  ["short words", some(7), "", "pills"],
  ["something to read", [...some(4), option("甲", "说明")], "", "rows"],
  ["one long text", [...some(3), option("甲", "字".repeat(48))], "", "wall"],
  ["a long text among three", [...some(2), option("甲", "字".repeat(48))], "", "list"],
  ["three with fields", some(3, told), "", "wall"],
  ["two with fields", some(2, told), "", "list"],
  ["drawn ideas", some(2, told), "抽一组祝福创意", "wall"],
  ["many", some(8), "", "carousel"],
])("%s", (_, options, header, layout) => {
  expect(choiceLayout(options, header)).toBe(layout);
});

test("options that ask for something else stand apart, unless there is nothing else", () => {
  const split = (...labels: string[]) => {
    const { mainOptions, actionOptions } = splitChoiceOptions(labels.map((label) => option(label)));
    return [mainOptions.length, actionOptions.length];
  };
  // Four options with one action split into 3 and 1. Two options are too few to set an action
  // apart, and when all are actions they stay together as the main ones.
  expect(split("甲", "乙", "丙", "🔄 换一批")).toEqual([3, 1]);
  expect(split("甲", "换一批")).toEqual([2, 0]);
  expect(split("换一批", "重抽", "查看全部")).toEqual([3, 0]);
});

test("a closed card tells what its badge does not", async () => {
  const fields = [
    { label: "子标签", value: "痛点破局" },
    { label: "主体载体", value: "磨穿的棉手套" },
  ];
  // The first field repeats the badge, so the summary is expected to show the value of the second.
  await openQuestion({ options: some(3, (label) => option(label, "", { badge: "痛点破局", fields })) });
  expect(texts(".choice-card summary small")).toEqual(Array(3).fill("磨穿的棉手套"));
});

test("a question takes the place of the text box, and one key answers it", async () => {
  const { answerQuestion, page } = await openQuestion({ options: [...some(2), option("01 家庭伦理")] });
  const composer = document.querySelector("#chatComposer")!;
  expect([area().hidden, composer.matches(".is-choosing")]).toEqual([false, true]);
  expect(list().querySelector(".chat-question")).toBeNull();
  // The leading number is dropped for display only; the answer below still carries the full label
  // "01 家庭伦理".
  expect(texts(".choice-option strong")).toEqual(["选项1", "选项2", "家庭伦理"]);
  page.setProject("乙");
  expect(texts(".choice-option")).toEqual([]);
  page.setProject("甲");
  // Number keys answer only on the canvas route.
  window.replica!.state.route = "canvas";
  // A key pressed inside a field is no answer, but it still counts as typing and starts the pause.
  key("3", document.querySelector("#chatInput")!);
  // Somebody who was typing has not chosen.
  key("3");
  expect(answerQuestion).not.toHaveBeenCalled();
  // Real time has to pass: the panel wants more than 1500 ms since the last character key, and the
  // ignored press just before restarted that wait.
  await new Promise((resolve) => setTimeout(resolve, 1600));
  key("3");
  await settled();
  expect(answerQuestion.mock.calls).toEqual([[expect.objectContaining({ answer: "01 家庭伦理" })]]);
  expect([area().hidden, composer.matches(".is-choosing")]).toEqual([true, false]);
});

test("a panel that was put aside leaves its question in the conversation; the next one is seen again", async () => {
  const { run } = await openQuestion({ options: some(2) });
  // Writing an own answer closes the panel and moves the focus to the input of the question's
  // card.
  press("[data-choice-custom-write]");
  expect(area().hidden).toBe(true);
  expect(document.activeElement?.matches("#chatMessages .chat-question-custom input")).toBe(true);
  // Putting the first question aside must not hide the second one.
  run.tell({ type: "agent:question_answered", id: "q-1", answer: "都行" });
  run.tell({ type: "agent:question", id: "q-2", step: 2, header: "再问", options: some(2), skillId: "" });
  expect([area().hidden, texts(".choice-head strong")]).toEqual([false, ["再问"]]);
  // Its run was stopped: nobody waits for the answer.
  await run.end({ stopReason: "cancelled" });
  expect(texts(".choice-option")).toEqual([]);
});

test("a long list is searched, and its reader keeps their place", async () => {
  const { answerQuestion, run } = await openQuestion({ options: [...some(9), option("古装", "宫斗")] });
  // The word is found in the option's description, not its name, and the spaces around it do not
  // matter.
  type("[data-choice-filter]", " 宫斗 ");
  expect([texts("[data-choice-count]"), texts("[data-choice-jump]")]).toEqual([["1 / 10 项"], ["古装"]]);
  expect(texts("[data-choice-preview] strong")).toEqual(["古装"]);
  // With no match the count drops to zero, while the preview keeps the last option found.
  type("[data-choice-filter]", "没有");
  expect([texts("[data-choice-count]"), texts("[data-choice-preview] strong")]).toEqual([
    ["0 / 10 项"],
    ["古装"],
  ]);
  // The deadline arrives after the question was drawn. Its badge must appear without emptying the
  // search field or moving the preview.
  const deadline = Date.now() + 30_000;
  run.tell({
    type: "agent:question_deadline",
    id: "q-1",
    deadline,
    extended: false,
    autoSelectLabel: "选项1",
  });
  // Seconds are rounded up, so this reads 30 as long as less than a second has passed.
  expect(texts(".choice-countdown")).toEqual(["30s 后自动选「选项1」"]);
  expect(area().querySelector("input")!.value).toBe("没有");
  press("[data-choice-preview] button");
  await settled();
  expect(answerQuestion.mock.calls).toEqual([[expect.objectContaining({ answer: "古装" })]]);
});

test("a slider keeps its value while the panel is drawn again", async () => {
  // The value lies below the minimum, so the readout starts at 4.
  const slider = { min: 4, max: 120, step: 1, value: 0, unit: "s", presets: [{ label: "", value: 90 }] };
  const { answerQuestion, page } = await openQuestion({ slider });
  expect(texts("[data-choice-slider-readout]")).toEqual(["4s"]);
  press("[data-choice-slider-preset]");
  // Leaving the project and coming back draws the panel again; the chosen 90 survives because it
  // was written into the question's slider.
  page.setProject("乙");
  page.setProject("甲");
  expect(texts("[data-choice-slider-readout]")).toEqual(["90s（1 分 30 秒）"]);
  press("[data-choice-slider-confirm]");
  await settled();
  // The answer is the bare "90s", without the minutes that the readout adds.
  expect(answerQuestion.mock.calls).toEqual([[expect.objectContaining({ answer: "90s" })]]);
});
