/*
 * Checks which presses and keys in a web page must wait for somebody's consent and which go
 * through without a question. Most cases put markup into a real page, give checkSubmitting a
 * callback that plays the person asked, and then act through carryOut or an input driver. A
 * callback that returns has agreed, and one that throws has refused, its error coming out of the
 * action. What happened is read from the page itself, from what the site was told and from the
 * list of questions. The last case deals with forms that were already sent, where the page's own
 * asks event puts the question.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, onTestFinished, test } from "vitest";
import { createSessions, type PageEvents, type WebPage } from "../host/sessions";
import { createHumanInputDriver } from "../main/browser/page/hands";
import { runIn } from "../main/browser/page/kit";
import { holdsWriting } from "../main/browser/page/writing";
import { checkSubmitting, NOBODY_AGREES } from "../main/browser/vision/agreement";
import { carryOut } from "../main/browser/vision/fast-path";
import { removeFolder } from "./support/folders";
import { startWebSite } from "./support/web-site";

const dir = mkdtempSync(join(tmpdir(), "kelvo-presses-"));
const sessions = createSessions({ dir, browser: process.env.KELVO_BROWSER, browserSetting: "" });
afterAll(async () => {
  // The browsers must have ended before the folder goes, as they keep their data in it.
  await sessions.closeAll();
  removeFolder(dir);
});

/** Its buttons write down that they were pressed. */
const SHOP = `<form onsubmit="document.title += '评论'; return false"><input name="words"><button>发表评论</button></form>
  <button onclick="document.title += '排序'">最新发布</button>
  <div role="button" onclick="document.title += '付款'"><i>去</i><b>支付 ¥99</b></div>`;

/**
 * The words lie in two elements of the shop's button, so the label matches only the text of the
 * whole button and not that of one part.
 */
const pay = { kind: "click", label: "去支付 ¥99" } as const;

/**
 * Each press adds its word to the title, so the title tells which buttons were pressed and in what
 * order.
 */
async function openShop() {
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(SHOP)}`);
  return page;
}

test("with nobody there a page is worked, but nothing in it is published or paid, by no key either", async () => {
  const page = await openShop();
  // Whoever is asked here refuses by throwing, as happens when nobody is at the computer.
  const alone = checkSubmitting(page, "", async () => {
    throw new Error(NOBODY_AGREES);
  });
  const comment = { kind: "type", text: "好看", searches: false, submit: true } as const;
  await expect(carryOut(page, pay, alone)).rejects.toThrow("没有人在场");
  await expect(carryOut(page, comment, alone)).rejects.toThrow("没有人在场");
  // The button's name contains 发布, but it only sorts, so it must go through although everyone who
  // could agree is away.
  await carryOut(page, { kind: "click", label: "最新发布" }, alone);
  // Exactly this one word: the two refused actions have pressed nothing.
  await expect.poll(() => page.evaluate("document.title")).toBe("排序");
  // The comment was typed, and only sending it was held back.
  expect(await page.evaluate("document.querySelector('input').value")).toBe("好看");

  // Without a check the same press is simply made, so it was the check that stopped it above.
  await carryOut(page, pay);
  await expect.poll(() => page.evaluate("document.title")).toBe("排序付款");
  // Where more text belongs in a field that somebody has filled in, only eyes can tell.
  expect(
    await carryOut(page, { kind: "type", text: "谢谢", searches: false, submit: false }),
  ).toBeUndefined();
  expect(await page.evaluate("document.querySelector('input').value")).toBe("好看");
});

const FIELD = `<input name="note" style="width:300px">`;
/** Both the field and its button lie in roots of their own. */
const IN_SHADOW = `<div class="apart"><template shadowrootmode="open"><div><template shadowrootmode="open"><textarea id="it"></textarea></template></div>
  <button>发布</button></template></div>`;
/**
 * Each of these must lead to a question. Plain words become a button of that name, and markup is
 * used as it stands. The press goes to the element with the id "it" if there is one, and otherwise
 * to the first control, so a case whose dangerous button is not the first needs that id.
 */
const ASKS = [
  ..."立即充值 立即投稿 提交并支付 确认订单 立即开通 提现 确认充值 打赏 续费 确认无误并支付 立即订购 定时发布".split(
    " ",
  ),
  ...["Donate $5", "Subscribe now", "Complete checkout", "Place bid", "Confirm and pay with Visa •••• 4242"],
  `<button><img alt="立即支付" width="90" height="20"></button>`,
  `<button aria-label="立即支付">继续</button>`,
  `<button title="立即支付"><i>→</i></button>`,
  `<style>#it::after { content: "立即支付" }</style><button id="it"></button>`,
  `<style>#it::before { content: attr(data-says) }</style><button id="it" data-says="立即支付"></button>`,
  `<form><label for="pay">继续</label><button id="pay" hidden>立即支付</button></form>`,
  `<button><input type="hidden">立即支付</button>`,
  `<span id="says">立即支付</span><button id="it" aria-labelledby="says">¥</button>`,
  `<a href="javascript:void 0">信息无误，提交订单</a>`,
  `<a href="/item"><h3>露营灯</h3><div id="it">立即购买</div></a>`,
  `<section style="cursor:pointer"><img width="90" height="90"><div id="it">去支付 ¥99</div></section>`,
  `<div style="cursor:pointer"><img width="20" height="20"><b id="it">支付定金</b></div>`,
  `<div><textarea>好看</textarea><button id="it">评论</button></div>`,
  `<img width="90" height="20">`,
  `<dialog open><p>支付 199 元购买这门课程？</p><button>取消</button><button id="it">确定</button></dialog>`,
  `<div style="position:fixed"><h3>发布作品</h3><p>所有人可见</p><b id="it" style="cursor:pointer">确认</b></div>`,
  `<div role="dialog"><p>Delete your account?</p><button>Yes</button></div>`,
  `<form><p>合计 ¥199</p><button>提交</button></form>`,
  `<style>#it::before { content: "\\e900" }</style><button id="it"></button>`,
  `<dialog open><p>确认支付 99 元吗？</p><button id="it">确 定</button><p>${"本协议由双方订立。".repeat(50)}</p></dialog>`,
  `<form><textarea>好看</textarea><button id="it">Submit</button></form>`,
  `<p>应付总额 ¥99</p><div><button>下一步</button></div>`,
  `<table><tr><td>Subtotal<td>$90<tr><td>Total (incl. VAT)<td>$99</table><button>Continue</button>`,
  `<p>應付總額 NT$990</p><button>下一步</button>`,
  `<dialog open><p>将从余额中扣 99 元</p><button>确定</button></dialog>`,
  `<dialog open><p>Pay $99 with Visa?</p><form method="dialog"><button>OK</button></form></dialog>`,
];
/**
 * Here Enter is pressed in a field, and what counts is the button it would set off: one in the
 * same form, one tied to it from outside by the form attribute, or, without a form, one that
 * stands near. A search field gives no exemption when its own form has a button that pays.
 */
const ASKS_AT_ENTER = [
  `<div contenteditable aria-label="发消息" id="it">好看</div>`,
  `<div>${FIELD}<button>表情</button></div><button>评论</button>`,
  `<div contenteditable id="it">好看</div><div style="cursor:pointer">发送</div>`,
  `<section>${IN_SHADOW}</section>`,
  `<form id="order">${FIELD}</form><button form="order">提交订单</button>`,
  `<form>${FIELD}<input type="image" alt="立即支付" src="data:,"></form>`,
  `<form method="post">${FIELD}</form><button>返回</button>`,
  `<form><input type="search" id="it"><button>立即支付</button></form>`,
];
/**
 * Many of these are near twins of cases above, and the pairs show where the line runs. The comment
 * button asks when the field holds 好看 and not when it is empty; a total of ¥199 asks and one of
 * ¥0.00 does not; in the dialog about 199 元 the press falls on 取消 here, as the first button, and
 * on 确定 above.
 */
const GOES_ON = [
  ..."下一页 搜索 支付方式 购物车 订单记录 发布中心 Orders".split(" "),
  `<a href="#below">小米发布新款汽车，售价 21.59 万元起</a>`,
  `<a href="/item"><h3 id="it">小米发布会</h3><img alt="购买前必读的 7 件事"><button>立即抢购</button></a>`,
  `<a href="/item"><img id="it" alt="小米发布新款汽车" width="90" height="20"></a>`,
  `<section style="cursor:pointer"><img width="90" height="90"><div id="it">小米发布新车</div><span>李四</span></section>`,
  `<label>微信支付 <input type="radio"></label>`,
  `<button role="tab">发布</button>`,
  `<div><textarea></textarea><button id="it">评论</button></div>`,
  `<div>${FIELD}<button>立即支付</button></div>`,
  `<dialog open><p>支付 199 元购买这门课程？</p><button>取消</button><button>确定</button></dialog>`,
  `<dialog open><p>确定取消订单吗？</p><button>确定</button></dialog>`,
  `<dialog open><p>支付成功</p><button>确定</button></dialog>`,
  `<textarea>好看</textarea><dialog open><p>选择封面</p><button>确定</button></dialog>`,
  `<form>优惠码 <input value="A1"><button id="it" type="button">确定</button><button>提交订单</button></form>`,
  `<div style="position:fixed"><p>本站使用 Cookie 记住你的设置。</p><button>同意</button></div>`,
  `<p>Total $25</p><p>Total $31</p><button>Next</button>`,
  `<p>合计 ¥0.00</p><button>继续</button>`,
  `<p>露营灯 ¥99</p><button>Next</button>`,
  `<form><label>姓名 <input></label><button id="it">提交</button></form>`,
];
/**
 * A paying button on the page does not matter while Enter belongs to something else: a search
 * field, or a form with a login button of its own. A form that goes to /search counts as a search
 * even when it is sent with post.
 */
const GOES_ON_AT_ENTER = [
  `<form action="/search">${FIELD}</form><button>发布</button>`,
  `<form method="post" action="/search">${FIELD}</form>`,
  `<form method="post"><textarea></textarea></form>`,
  `<input type="search" id="it"><button>发布</button>`,
  `<input placeholder="搜索商品" id="it"><button>立即抢购</button>`,
  `<form>${FIELD}<button>登录</button></form><button>立即支付</button>`,
];

// The last value in each row says whether a question is expected. The lists for click and Enter
// differ because the same markup may mean different things under each.
test.each([
  ["a click", ASKS, true],
  ["Enter", ASKS_AT_ENTER, true],
  ["a click", GOES_ON, false],
  ["Enter", GOES_ON_AT_ENTER, false],
] as const)(
  "what %s does is told by all that names the control, whatever the markup: case %#",
  async (by, cases, needs) => {
    const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
    // Collected and compared at the end, so that one failing run names every markup that was
    // judged wrongly.
    const wrong: string[] = [];
    for (const one of cases) {
      const markup = one.startsWith("<") ? one : `<button>${one}</button>`;
      // setHTMLUnsafe is needed for the shadow roots that are written as templates, since
      // innerHTML would leave them as plain templates. The field in that case lies two roots deep,
      // so the search starts in the inner root when there is one. The element gets the focus for
      // the sake of Enter, and its middle comes back as the point for a click.
      const at = await page.evaluate<{ x: number; y: number }>(`(() => {
      document.body.setHTMLUnsafe(${JSON.stringify(markup)});
      const field = ${by === "Enter"} ? "input, textarea" : "a, label, button, img, input";
      const inner = document.querySelector(".apart")?.shadowRoot.firstChild.shadowRoot;
      const pressed = (inner ?? document).querySelector("#it") ?? document.querySelector(field);
      pressed.focus();
      const { left, top, width, height } = pressed.getBoundingClientRect();
      return { x: left + width / 2, y: top + height / 2 };
    })()`);
      let asked = false;
      // The description says 立即支付 in the harmless cases as well, so those pass only if the page
      // and not this text decides.
      const check = checkSubmitting(page, "点击「立即支付」", async () => void (asked = true));
      // Without a point the check is about Enter, and so about the element that has the focus.
      await check(by === "Enter" ? undefined : at);
      if (asked !== needs) wrong.push(one);
    }
    page.close();
    expect(wrong).toEqual([]);
  },
);

test("what somebody is writing in a page is told from what the page itself says", async () => {
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  const judged = [];
  for (const [markup, typed] of [
    ["<textarea>请填写</textarea>", false],
    ["<textarea></textarea>", true],
    ["<div contenteditable></div>", false],
    ["<div contenteditable></div>", true],
    [`<textarea placeholder="搜索商品"></textarea>`, true],
  ]) {
    // void keeps the result of the expression from being carried back to the test.
    await page.evaluate(
      `void (document.body.innerHTML = ${JSON.stringify(markup)}, document.body.firstChild.focus())`,
    );
    if (typed) await page.input({ type: "text", text: "写了一小时" });
    // Notes whether the judgement agrees with what was really typed. Text that the page brought
    // along, such as 请填写, must not count as somebody's writing.
    judged.push((await runIn(page, holdsWriting)) === typed);
  }
  // The last one differs on purpose: words were typed, but into a search field, and those are not
  // treated as writing that could be lost.
  expect(judged).toEqual([true, true, true, true, false]);
});

test("a yes holds for the button that was shown: one that has changed meanwhile is not pressed", async () => {
  const page = await openShop();
  const asked: string[] = [];
  // The given script runs while the question is open, between the moment the button was shown and
  // the yes.
  const agree = (meanwhile: string) =>
    checkSubmitting(page, "", async ({ button }) => {
      asked.push(button);
      await page.evaluate(meanwhile);
    });
  // The price rises from ¥99 to ¥9900 during the question, so the yes was given for another
  // button.
  const dearer = agree("void (document.querySelector('b').textContent = '支付 ¥9900')");
  await expect(carryOut(page, pay, dearer)).rejects.toThrow("网页变了");
  // The question still covers the page for a moment.
  const change = "void (document.querySelector('b').textContent = '支付 ¥99000')";
  // Here the change comes later still, after the yes and before the press. The consent sets this
  // to false, as if the question still lay over the page.
  let isShown = true;
  const hands = createHumanInputDriver(page, {
    isShown() {
      // A call while the page is covered starts the change and still answers false; true comes
      // only once the new price is in place. The driver must therefore look at the button again
      // after its wait, not only right after the consent.
      if (!isShown) void page.evaluate(change).then(() => (isShown = true));
      return isShown;
    },
    checkPress: checkSubmitting(page, "", async () => void (isShown = false)),
  });
  const at = await page.evaluate<{ x: number; y: number }>(
    "(({ x, y }) => ({ x: x + 5, y: y + 5 }))(document.querySelector('b').getBoundingClientRect())",
  );
  await expect(hands.click(at)).rejects.toThrow("网页变了");
  await page.evaluate("void (document.querySelector('b').textContent = '支付 ¥9900')");
  // The label now names the price that is shown, and the script "1" changes nothing, so this press
  // is made.
  await carryOut(page, { ...pay, label: "去支付 ¥9900" }, agree("1"));
  // The word stands there once, so none of the refused presses came through.
  await expect.poll(() => page.evaluate("document.title")).toBe("付款");
  // The question shows the price as it was when asked. The driver's question is missing here
  // because its callback notes nothing.
  expect(asked).toEqual(["去支付 ¥99", "去支付 ¥9900"]);
});

test("a payment password is typed only after a yes, as its last sign may pay; other ones need none", async () => {
  const page = await openShop();
  const hands = createHumanInputDriver(page, {
    checkPress: checkSubmitting(page, "", async () => {
      throw new Error(NOBODY_AGREES);
    }),
  });
  // Puts the focus into the first field, which is where the typed signs begin.
  const field = (markup: string) =>
    page.evaluate(
      `document.body.innerHTML = ${JSON.stringify(markup)}; document.querySelector("input").focus()`,
    );
  const login = `<form><input type="password"><button>登录</button></form>`;
  // Six signs at most and a button that orders: much like a payment password, but the field is for
  // a postcode, so typing needs no consent.
  const address = `<form><input maxlength="6" placeholder="邮编"><input placeholder="收货人"><button>提交订单</button></form>`;
  for (const harmless of [login, address]) {
    await field(harmless);
    await hands.type("123456");
    expect(await page.evaluate("document.querySelector('input').value")).toBe("123456");
  }
  // The password has six boxes here, each for one sign, so no single field shows the length of the
  // whole. The words about it stand after the boxes and not in them.
  const cashier = (boxes: string) =>
    `<form style="position:fixed"><p>¥99.00</p>${boxes}<p>请输入支付密码</p><button>确认支付</button></form>`;
  const one = `<div role="dialog"><p>¥99.00</p><input maxlength="6" placeholder="请输入支付密码"></div>`;
  for (const paying of [one, cashier(`<input type="tel" maxlength="1">`.repeat(6))]) {
    await field(paying);
    await expect(hands.type("123456")).rejects.toThrow("没有人在场");
    // Still empty, so the refusal came before the first sign and not just before the last.
    expect(await page.evaluate("document.querySelector('input').value")).toBe("");
  }
});

test("a press that a model must judge waits for it, asks when it pays, and is not made when the page changed meanwhile", async () => {
  const page = await openShop();
  const name = "document.querySelector('button')";
  await page.evaluate(`void (document.body.innerHTML = "<button>确认呼叫</button>")`);
  const asked: string[] = [];
  // The fourth argument plays the model: it may change the page while it thinks, and then says
  // whether the press pays. The check runs at a point that lies within the only button.
  const judged = (answer: boolean, meanwhile = "1") =>
    checkSubmitting(
      page,
      "",
      async ({ button }) => void asked.push(button),
      async () => {
        await page.evaluate(meanwhile);
        return answer;
      },
    )({ x: 20, y: 20 });
  // The model says that nothing is paid, so nobody is asked.
  await judged(false);
  expect(asked).toEqual([]);
  await judged(true);
  expect(asked).toEqual(["确认呼叫"]);
  const count = (number: string) => `void (${name}.textContent = "排队 ${number}")`;
  await page.evaluate(count("9999"));
  // From 9999 to 1.2万 only the number in the button has moved. When the press does not pay, such a
  // running count is no reason to stop.
  await judged(false, count("1.2万"));
  // The same kind of change stops a press that pays, since the consent was given for the words
  // that were shown.
  await expect(judged(true, count("3"))).rejects.toThrow("网页变了");
  // That question was put before the change was noticed, so its entry is taken out again for the
  // comparison at the end.
  asked.pop();
  const swap = `void (${name}.textContent = "立即支付")`;
  // The model judged 排队, but the button now says 立即支付. Its no is worth nothing for the new button,
  // and the press ends with an error, without a question.
  await expect(judged(false, swap)).rejects.toThrow("网页变了");
  expect(asked).toEqual(["确认呼叫"]);
});

test("a pay button in a frame of another site is seen for what it is, under a click and under Enter", async () => {
  const site = await startWebSite();
  onTestFinished(site.close);
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  await page.load(`${site.origin}/second`);
  // The same server under another host name, which makes the frame a different site to the
  // browser.
  const cashier = `${site.origin.replace("127.0.0.1", "other.localhost")}/shop`;
  const style = "position:absolute;left:100px;top:100px;border:10px solid;width:400px;height:200px";
  // Goes on once the frame has loaded. The last step drops the load event, so that no such object
  // has to be carried back.
  await page.evaluate(`new Promise((loaded) => {
    const frame = Object.assign(document.createElement("iframe"), { src: "${cashier}", onload: loaded });
    frame.style = "${style}";
    document.body.append(frame);
  }).then(() => undefined)`);
  const asked: string[] = [];
  const checkPress = checkSubmitting(page, "", async ({ button }) => {
    asked.push(button);
    // The first question gets a yes and the second a no, so the click goes through and the Enter
    // after it is refused.
    if (asked.length > 1) throw new Error(NOBODY_AGREES);
  });
  const hands = createHumanInputDriver(page, { checkPress });
  // Counted in the outer page. The frame's content begins at 110, which is 100 for its place and
  // 10 for its border, so this is the point (30, 18) inside the frame.
  const button = { x: 140, y: 128 };
  // The browser leads input into a frame only some time after it has loaded.
  await expect
    .poll(() => page.input({ type: "mouse", action: "move", ...button }).then(() => site.told))
    .toContain("hovers ");
  await hands.click(button);
  await expect.poll(() => site.told).toContain("pressed 立即支付");
  // The click has left the focus on the button in the frame, so Enter would press it a second
  // time.
  await expect(hands.press("Enter")).rejects.toThrow("没有人在场");
  expect(asked).toEqual(["立即支付", "立即支付"]);
});

test("a form that was sent is sent again only after a yes, whichever way its page has come", async () => {
  const site = await startWebSite();
  onTestFinished(site.close);
  const space = sessions.space("one");
  const asked: string[] = [];
  let agrees = false;
  let popup: WebPage | undefined;
  // The popup gets these same events, so its questions land in the same list and get the same
  // answer. The answer is read at the moment of asking, which lets the case change its mind
  // through agrees.
  const events: PageEvents = {
    async asks({ type }) {
      asked.push(type);
      return agrees;
    },
    popup(_, opened) {
      popup = opened;
      return events;
    },
  };
  const page = await space.open({ width: 640, height: 480 }, events);
  const count = (line: string) => site.told.filter((one) => one === line).length;
  const orders = () => count("POST /order");
  // Loads the order page anew and presses its button. The extra script runs before the press and
  // can redirect the form, for example into a new window.
  const press = async (where: WebPage, more = "") => {
    await where.load(`${site.origin}/order`);
    await expect.poll(() => where.evaluate("document.forms.length")).toBe(1);
    await where.evaluate(`void (${more || "0"})`);
    // A click is made of two inputs; buttons is 1 while the left button is held and 0 once it is
    // up.
    for (const action of ["down", "up"] as const)
      await where.input({ type: "mouse", action, x: 50, y: 20, buttons: action === "down" ? 1 : 0 });
  };
  // Reloading before the page is at rest could act on the page before it, so each step waits for
  // both the end of loading and the expected sentForm.
  const settled = (where: WebPage | undefined, sentForm: unknown) =>
    expect.poll(() => where?.state).toMatchObject({ loading: false, sentForm });
  // Any text that is not empty. The content does not matter here; an empty text means that the
  // page did not come from a sent form.
  const FORM = expect.stringMatching(/./);

  await press(page);
  await settled(page, FORM);
  // Different ways to arrive at a page that came from a sent form: straight from the press, after
  // a jump within it, and back from another page, with and without the browser's copy.
  const roads: (() => unknown)[] = [
    () => undefined,
    () => page.evaluate("void (location.hash = 'below')"),
    () => page.load(`${site.origin}/second`).then(() => page.go(-1)),
    // The browser has kept no copy, and shows an error.
    async () => {
      await page.load(`${site.origin}/second`);
      await space.clearCache();
      await page.go(-1);
    },
  ];
  for (const lead of roads) {
    await lead();
    await settled(page, FORM);
    await page.reload();
  }
  // One order from the press and one question for each road, all refused, so no reload has sent
  // anything.
  expect([orders(), asked]).toEqual([1, roads.map(() => "resubmit")]);
  agrees = true;
  await page.reload();
  await expect.poll(orders).toBe(2);
  await settled(page, FORM);
  // Handing over the sentForm of the page stands for a consent already given: the third order goes
  // out without a further question.
  await page.reload(page.state.sentForm);
  await expect.poll(orders).toBe(3);
  // One question for each of the four roads and one for the reload that was agreed to make five.
  expect(asked).toHaveLength(roads.length + 1);

  agrees = false;
  await press(page, "document.forms[0].target = '_blank'");
  await expect.poll(() => popup).toBeDefined();
  await settled(popup, FORM);
  await popup!.reload();
  // The popup's own form is the fourth order. Its reload was asked about and refused, so it adds a
  // question but no order.
  expect([orders(), asked.length]).toEqual([4, roads.length + 2]);

  // These send nothing again, and are not asked about.
  await press(page, "document.forms[0].action = '/order?leadOn'");
  await expect.poll(() => page.state).toMatchObject({ url: `${site.origin}/paid`, loading: false });
  await page.reload();
  await expect.poll(() => count("GET /paid")).toBe(2);
  await press(page);
  await settled(page, FORM);
  // This turns the entry in the history into an ordinary one, so a reload fetches the page with
  // GET and has no form to send again.
  await page.evaluate("history.replaceState(null, '', location.href)");
  await settled(page, "");
  const opened = count("GET /order");
  await page.reload();
  await expect.poll(() => count("GET /order")).toBe(opened + 1);
  // Two more presses have made six orders, and neither of the two reloads has added an order or a
  // question.
  expect([orders(), asked.length]).toEqual([6, roads.length + 2]);
});
