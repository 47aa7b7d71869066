import { expect, test, vi } from "vitest";
import { DEFAULT_VISION_CONFIG, type ViewportShot } from "../../../common/records/browser";
import { isSubmitting, ordersPress } from "./agreement";
import { readFastOrder } from "./fast-path";
import { prepareModel } from "./model";

test.each([
  ["向下滚动一屏", { kind: "scroll", direction: "down" }],
  ["滚动到最上面", { kind: "scroll", direction: "top" }],
  ["Scroll up", { kind: "scroll", direction: "up" }],
  ["搜索露营装备", { kind: "type", text: "露营装备", submit: true }],
  ["在搜索框输入“露营 装备”并按回车", { kind: "type", text: "露营 装备", submit: true }],
  ["在搜索框输入「确认订单」", { kind: "type", text: "确认订单", submit: false }],
  ["点击「搜索」旁边的「筛选」", undefined],
  ["点击「搜索」", { kind: "click", label: "搜索" }],
  ["找到第三个视频，点赞", undefined],
])("%s", (instruction, order) => expect(readFastOrder(instruction)).toEqual(order));

test.each([
  [["发布", "立即 购买", "¥99.00 确认支付", "同意并支付99元", "发布 (3)", "提交订单 →"], true],
  [["确认转账", "永久删除账号", "Buy now", "Pay $12.00", "Place your order", "Delete account"], true],
  [["转账记录", "删除", "注销", "Payment methods", "Orders", "Post a job", "Publisher"], false],
  [["最新发布", "发布笔记", "发布会", "支付方式", "支付宝", "购买记录", "取消发布", ""], false],
])("a control that says one of %j publishes or pays: %s", (names, submits) => {
  expect(names.filter((words) => isSubmitting(words) !== submits)).toEqual([]);
});

test.each([
  ["输入标题，点击「发布」", "发布", true],
  ["在当前页面点击右下角的“立即支付”按钮", "立即支付 ¥99", true],
  ["点击确认支付", "确认支付", true],
  ['Fill it in and click "Buy now"', "Buy Now", true],
  ["把笔记发布出去", "发布", false],
  ["点击「发布」", "立即支付", false],
  ["不要点击「发布」", "发布", false],
  ["填好，点击「发布」前停下", "发布", false],
  ["点击「发布」旁边的箭头", "发布", false],
  ["准备点击「支付」，先问我", "支付", false],
])("%s orders to press %s: %s", (words, button, orders) => expect(ordersPress(words, button)).toBe(orders));

const shot = { width: 800, height: 600, dataUrl: "data:image/jpeg;base64,AA" } as ViewportShot;
const OWN = {
  mode: "custom",
  customBaseUrl: "https://own.example/v1",
  customModel: "eye",
  apiKey: "sk-secret",
};

function modelWith(settings: object, response?: Response) {
  const fetch = vi.fn(async (_address: string, _init: RequestInit) => response!);
  const config = { plain: () => ({ ...DEFAULT_VISION_CONFIG, apiKey: "", ...settings }) };
  return { fetch, model: prepareModel({ config, fetch, chat: vi.fn() }) };
}

test.each([
  [{}, { x: 500, y: 500 }, { x: 400, y: 300 }],
  [
    { ...OWN, customFamily: "gpt-6" },
    { x: 500, y: 500 },
    { x: 500, y: 500 },
  ],
  [{ gatewayModel: "gpt-5-mini" }, { x: 900, y: 500 }, undefined],
  [{}, { x: "500", y: 500 }, undefined],
])("with %j the answer %j is the place %j", (settings, answer, place) => {
  expect(modelWith(settings).model.pointOf(answer, shot)).toEqual(place);
});

test("a model of the user's own gets the picture with its key, which no failure repeats", async () => {
  expect(() => modelWith({ ...OWN, apiKey: "" })).toThrow("自定义视觉模型配置不完整");
  const { model, fetch } = modelWith(
    OWN,
    Response.json({ choices: [{ message: { content: '好的 {"done":true}' } }] }),
  );
  expect(await model.ask("规则", "任务", shot)).toEqual({ done: true });
  expect(fetch.mock.calls[0]).toMatchObject([
    "https://own.example/v1/chat/completions",
    { headers: { authorization: "Bearer sk-secret" }, body: expect.stringContaining(shot.dataUrl) },
  ]);
  const refusal = Response.json({ error: { message: "bad key sk-secret" } }, { status: 401 });
  await expect(modelWith(OWN, refusal).model.ask("", "", shot)).rejects.toThrow(/HTTP 401：bad key ••••$/);
});
