/*
 * Tests how browser instructions are understood, judged and carried out, without a real page or
 * model. The first tables check which wordings turn straight into an order and which give none.
 * The next ones run names of buttons and links through two judges: one for presses that pay or
 * publish, one for presses whose effect is unclear. The rest feeds prepared answers to the model
 * wrapper and then to the whole `act` loop, with tab, picture and chat made by hand.
 */
import { expect, test, vi } from "vitest";
import { DEFAULT_VISION_CONFIG, type ViewportShot } from "../../../common/records/browser";
import { createBrowserVizdrive } from ".";
import { readFastOrder } from "./fast-path";
import { prepareModel } from "./model";
import { isSubmitting, isUnknown } from "./press-names";

/**
 * The defaults describe a search that is sent off. Plain typing passes false for both flags, and
 * typing into the search box without Enter only for `submit`.
 */
const types = (text: string, submit = true, searches = true) => ({ kind: "type", text, searches, submit });
const clicks = (label: string) => ({ kind: "click", label });

test.each([
  ["向下滚动一屏", { kind: "scroll", direction: "down" }],
  ["滚动到最上面", { kind: "scroll", direction: "top" }],
  ["请把页面滚动到底部。", { kind: "scroll", direction: "bottom" }],
  ["Scroll up", { kind: "scroll", direction: "up" }],
  ["搜索露营装备", types("露营装备")],
  ["搜索一下北京景点", types("北京景点")],
  ["搜一下滑雪教程", types("滑雪教程")],
  ["搜索「露营 装备」", types("露营 装备")],
  ["在搜索框输入“露营 装备”并按回车", types("露营 装备")],
  ["点击搜索框，输入「露营」，然后点击「搜索」按钮", types("露营")],
  ["输入「露营装备」并按回车搜索", types("露营装备")],
  ["在搜索框中输入关键词「露营」后按 Enter 键", types("露营")],
  ["在搜索框输入「确认订单」", types("确认订单", false)],
  ["在搜索框中输入「搜索」", types("搜索", false)],
  ["输入「你好」", types("你好", false, false)],
  ["点击「搜索」", clicks("搜索")],
  ["点击「关于」链接", clicks("关于")],
  ["请点击页面上的「发布」按钮", clicks("发布")],
])("%s needs no eyes", (instruction, order) => expect(readFastOrder(instruction)).toEqual(order));

// Each of these resembles an order from the table above but adds a place, a second step, a
// negation or an unnamed target. The answer must be undefined, because acting on the understood
// half would do the wrong thing.
test.each([
  "在留言框输入「下次也想来」",
  "填写手机号「13800000000」",
  "在对话框里输入「在吗」并按回车发送",
  "输入「你好」，不要提交",
  "在睡袋那一行点击「加入购物车」",
  "找到炉子，点击「删除」",
  "点击「搜索」旁边的「筛选」",
  "点击「历史」搜索",
  "搜索「露营」并打开第一个结果",
  "搜索露营并打开第一个结果",
  "搜索露营后点击第一个视频",
  "在搜索框继续输入「装备」",
  "点击「评论」中的链接",
  "搜索框输入露营",
  "搜索结果往下翻",
  "滚动到评论区",
  "滚动到底部并点击「加载更多」",
  "不要滚动",
  "向右滑动",
  "找到第三个视频，点赞",
])("%s says more than the quick hand can do", (instruction) =>
  expect(readFastOrder(instruction)).toBeUndefined(),
);

/**
 * A press with nothing around it, on a page that shows a price. Tests spread this and override
 * single fields. The price alone can turn a verdict: 选好了 is unknown with it and not without it.
 */
const BARE = { hasText: false, hasProse: false, around: "", total: "", hasPrice: true };
/**
 * Names are joined with slashes and split again in the tests, so no name may contain one. The
 * zero-width space inside 支付 checks that invisible characters do not hide a payment.
 */
const BUYS =
  "¥99.00 确认支付/同意并支付99元/信息无误，去支付/（限时）立即抢购/提交订单（共3件）/订单提交/加购并结算/付定金/我要捐款/出价/缴费/立即预约/立即报名/签约/立即购买工具/购买数字专辑/支付人民币 99/確認購買/結帳/支\u200b付/确认 ¥99/发红包/送礼物/升级会员/连续包月/确认收货/发起拼单/卖出/确认扣款/立即投放/Payer 25,00 €/₩12,000 결제" +
  "/Pay with PayPal/Apple Pay/Agree & Pay/BuyNow/Place your order/Pre-order now/Save card and pay/Proceed to Checkout/Accept bid/Boost this post/Rent movie for $3.99/Start 7-day free trial/Get Premium";
const SPEAKS =
  "发布 (3)/發佈/发表评价/提交评价/Submit review/定时发布/发微博/发送/分享到朋友圈/开始直播/Post/Publish changes/Schedule post/永久删除账号/注销/Delete my account";
const LISTS =
  "支付方式/支付宝/购物车/加入购物车/订单记录/我的订单/待付款/已购买/已购课程/已买到的宝贝/2027 元旦活动/发布中心/最新发布/取消发布/稍后支付/已支付订单/修改订单/打赏榜/排序（按发布时间）/如何购买会员？/欣赏更多" +
  "/Orders/Order history/Payment methods/Add to cart/Sort by order date/How do I pay for my order?/Like this post/Unsubscribe";
const WALKS =
  "搜索/下一页/展开全文/查看全部评论/下一步/继续/Next/Continue/报名须知/我的预约/已报名/取消预约/评论 (12)/回复/登录/获取验证码/发送验证码/价格从低到高/¥100-200/100元以下/开发文档/卖家信息/领红包/收货地址/直播" +
  "/Search/Load more/Sign in/Accept all/$25 to $50/Postal code/More options for post by Ann, 3 hours ago";
const HEADLINES =
  "小米发布新款汽车，售价 21.59 万元起/一文读懂微信支付/机票预订/投稿/京东支付/去购物/确认过眼神/2026 年买房攻略" +
  "/How to buy a house in 2026/Buy iPhone 16 - Apple/The Washington Post/Order of the Phoenix/Best Buy | Official Online Store";

// The kind matters as much as the words. Headlines about buying or publishing must not count when
// they are links, and names of lists and of harmless steps must not count for any of the three
// kinds.
test.each([
  ["button", `${BUYS}/${SPEAKS}`, true],
  ["button", `${LISTS}/${WALKS}`, false],
  ["link", "立即购买/去支付/提交订单/确认付款/Buy now/Place order/Checkout/Subscribe now", true],
  ["link", `${HEADLINES}/${LISTS}/${WALKS}`, false],
  ["part", "去支付 ¥99/立即购买/发布/Buy now/Confirm and pay with Visa •••• 4242", true],
  ["part", `小米发布新款汽车，售价 21.59 万元起/How to buy a house in 2026/${LISTS}/${WALKS}`, false],
] as const)("a %s that says one of %s pays or publishes: %s", (kind, names, submits) => {
  const judged = (name: string) => isSubmitting({ ...BARE, names: [name], kind });
  // Collects the names judged wrongly and compares them with an empty list, so a failure shows
  // which names broke instead of a bare false.
  expect(names.split("/").filter((name) => judged(name) !== submits)).toEqual([]);
});

test.each([
  ["button", "确认呼叫/叫车/选好了/Jetzt kaufen/결제하기", {}, true],
  ["button", "搜索/筛选/登录/下一页/展开全文/点击查看详情/Next/Sign in", {}, false],
  ["link", "立即用车/确认呼叫", {}, true],
  ["link", "女装/小米发布会/第 3 页", {}, false],
  // A car or a courier is called first, and paid later.
  ["button", "确认呼叫/立即寄件/一键叫车", { hasPrice: false }, true],
  ["button", "红色/选好了/确定/关于我们/开始", { hasPrice: false }, false],
] as const)(
  "what a %s that says one of %s does, with %j, must be looked at: %s",
  (kind, names, more, isOpen) => {
    const judged = (name: string) => isUnknown({ ...BARE, ...more, names: [name], kind });
    expect(names.split("/").filter((name) => judged(name) !== isOpen)).toEqual([]);
  },
);

test("a button that only goes on or agrees pays where the page names a sum that is owed", () => {
  // The sum in `total` is what makes the difference: 下一步 and 继续 are judged harmless in the table
  // above, where `total` is empty, and count as paying here.
  const judged = (name: string, more = {}) =>
    isSubmitting({
      names: [name],
      kind: "button",
      hasText: false,
      hasProse: false,
      around: "",
      total: "应付总额 ¥99",
      hasPrice: true,
      ...more,
    });
  const on = ["下一步", "继续", "Next", "Continue", "Save and continue", "确定"];
  expect(on.filter((name) => !judged(name))).toEqual([]);
  // These start like the words above but lead elsewhere: 继续 pays here, 继续购物 does not.
  const off = ["下一页", "搜索", "继续购物", "Next page", "Continue shopping", "Search"];
  expect(off.filter((name) => judged(name))).toEqual([]);
  expect(judged("下一步", { kind: "link" })).toBe(false);
  // What stands around the button can outweigh the sum owed: 确定 under a choice of address pays
  // nothing.
  expect(judged("确定", { around: "选择收货地址" })).toBe(false);
});

// The third value may be left out and then means true. Only the privacy notice sets it to false:
// it mentions deleting, but as a right of the user and not as what the button does.
test.each([
  ["删除我的帖子", ""],
  ["永久删除作品", ""],
  ["删除", "购物车 全选 删除 笔记本支架 x1"],
  ["Delete this video", ""],
  ["×/删除作品", ""],
  ["确定", "确定要删除这条作品吗？"],
  ["确定", "删除作品 此操作无法撤回 取消 确定"],
  ["同意", "我们重视您的隐私。您可以随时更正、删除您的信息", false],
])(
  "no list tells whether %s in 「%s」 takes down what somebody has published",
  (name, around, may = true) => {
    // Unlike in the tables above, the parts split here are several names of one button and are
    // judged together.
    const pressed = { ...BARE, names: name.split("/"), around, hasPrice: false };
    const judged = [isSubmitting, isUnknown].map((judge) => judge({ ...pressed, kind: "button" }));
    // The first judge must not claim these as submitting, and the second must hand them on as
    // unclear.
    expect(judged).toEqual([false, may]);
  },
);

const shot = { width: 800, height: 600, dataUrl: "data:image/jpeg;base64,AA" } as ViewportShot;
const OWN = {
  mode: "custom",
  customBaseUrl: "https://own.example/v1",
  customModel: "eye",
  apiKey: "sk-secret",
};

function modelWith(settings: object, response?: Response) {
  // One response serves all calls, and its body can be read only once, so a model made here is
  // good for a single question.
  const fetch = vi.fn(async (_address: string, _init: RequestInit) => response!);
  const config = { plain: () => ({ ...DEFAULT_VISION_CONFIG, apiKey: "", ...settings }) };
  return { fetch, model: prepareModel({ config, fetch, chat: vi.fn() }) };
}

// By default an answer is in thousandths of the picture: 500, 500 on 800 by 600 gives 400, 300.
// The two GPT families answer in pixels, so 500, 500 stays as it is and x 900 lies beyond the
// width of 800. A number given as text is no place.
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
  // Missing settings must show when the model is prepared, before any question is asked.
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
  // The service's own error text repeats the key, and the message passed on must have it masked.
  const refusal = Response.json({ error: { message: "bad key sk-secret" } }, { status: 401 });
  await expect(modelWith(OWN, refusal).model.ask("", "", shot)).rejects.toThrow(/HTTP 401：bad key ••••$/);
});

const press = { actions: [{ type: "click", x: 500, y: 500 }] };
/** Presses in each of its rounds, and then looks once more. */
async function pressesAndSees(seen: object) {
  const down = vi.fn();
  // Only the "down" half of a press is counted, so one press adds one however many input events it
  // sends.
  const page = { input: async ({ action }: { action: string }) => action === "down" && down() };
  const tab = { id: "tab", url: "https://form.example/", title: "报名", page };
  const ignore = async () => undefined;
  const core: any = {
    tabs: { byId: () => tab, getActiveTab: () => tab, pageOf: async () => page, waitForTabReady: ignore },
    view: { waitForRendererBounds: ignore, isViewAttached: () => true },
    bringUp: () => tab,
    setAiStatus: ignore,
  };
  // Four presses use up the rounds, and the fifth answer is for the last look. Each call to the
  // chat takes the next one.
  const answers = [press, press, press, press, seen];
  const chat = async () => ({ content: JSON.stringify(answers.shift()) }) as any;
  const config = { plain: () => ({ ...DEFAULT_VISION_CONFIG, apiKey: "" }) };
  const { act } = createBrowserVizdrive(core, async () => shot, { config, chat, fetch });
  // A failure is turned into its message, so the return below can tell it from a result by the
  // missing `output`.
  const told = await act("填好报名表并提交", { useVision: true }).catch(({ message }) => message);
  return [told.output ?? told, down.mock.calls.length];
}

test("a form that the last round has sent is no failure, and one that it has not sent is; neither is pressed again", async () => {
  const failed = ["视觉模型尝试了 4 轮，仍未确认操作完成", 4];
  // Only `done: true` counts as finished. A text in its place does not, and another press is not
  // carried out, so the count stays at four.
  const seen = [{ done: true, output: "报名成功" }, { done: false }, { done: "还没有提交" }, press];
  expect(await Promise.all(seen.map(pressesAndSees))).toEqual([["报名成功", 4], failed, failed, failed]);
});
