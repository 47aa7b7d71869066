// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { openPage, press, type } from "../../../tests/support/page";
import { anna, data, desktop, overview, refusal, signedIn, text, title, toast } from "./account.fixture";

const label = () => text("#accountLabel");
const message = () => text("#authMessage");

test("signing in sends only what can be right, and says how long the code holds", async () => {
  const account = {
    session: async () => signedIn(null),
    sendSms: vi.fn(async (): Promise<any> => data({ validTime: 89, interval: 0 })),
    verifySms: vi.fn(async (): Promise<any> => refusal("验证码不正确", { hint: "请重新获取" })),
  };
  const replica = await openPage({ desktop: desktop({ account }) });
  replica.openLoginModal();
  type("#loginPhone", "128 0000-0001 99");
  // Thirteen digits that begin with 128: the page refuses them itself, puts the focus back in the
  // field and sends no request.
  press("#loginSend");
  expect([message(), document.activeElement!.id]).toEqual(["请输入正确的 11 位手机号。", "loginPhone"]);
  expect(account.sendSms).not.toHaveBeenCalled();

  // Pasted from an address book.
  type("#loginPhone", "+86 138 0000 0001");
  // Typing again takes the old complaint away before anything is sent.
  expect(message()).toBe("");
  press("#loginSend");
  // A validity of 89 is told as one minute, not rounded up to two, and an interval of 0 still
  // leads to a wait of 60 seconds.
  await vi.waitFor(() => expect(message()).toBe("验证码已发送，1 分钟内有效。"));
  expect(account.sendSms).toHaveBeenCalledWith({ phone: "13800000001" });
  expect(text("#loginSend")).toBe("60 秒后重发");

  type("#loginCode", "123");
  press("#loginSubmit");
  expect(message()).toBe("请输入收到的验证码。");
  // The whole text message is pasted. The six-digit code is picked out of it, and the 5 of "5 分钟"
  // must not end up in the code.
  type("#loginCode", "【Kelvo】验证码：482913，5 分钟内有效");
  press("#loginSubmit");
  await vi.waitFor(() => expect(message()).toBe("验证码不正确：请重新获取"));
  expect(account.verifySms).toHaveBeenCalledWith({ phone: "13800000001", code: "482913" });

  // The phone number carries markup, and the label must show it as plain characters.
  account.verifySms.mockResolvedValueOnce(data({ user: { ...anna, phone: "<b>138</b>" }, credits: 0 }));
  press("#loginSubmit");
  await vi.waitFor(() => expect(toast()).toBe("登录成功"));
  expect([label(), document.querySelector<HTMLElement>("#modalRoot")!.hidden]).toEqual(["<b>138</b>", true]);
});

test("a session that cannot be read signs nobody out; one that ended does", async () => {
  const session = vi.fn(async (): Promise<any> => signedIn());
  const replica = await openPage({ desktop: desktop({ account: { session } }) });
  await vi.waitFor(() => expect(label()).toBe("138****0001"));
  // A failed read says nothing about the account, so the label stays. Only an answer without a
  // user, as in the last step, signs out.
  session.mockRejectedValueOnce(new Error("断开"));
  await replica.refreshAccountSession();
  expect(label()).toBe("138****0001");
  session.mockResolvedValueOnce(data({ user: anna, credits: 0, offline: true }));
  await replica.refreshAccountSession();
  expect(label()).toBe("138****0001 · 离线");
  // Offline is marked in the label but still counts as signed in for using models.
  expect(replica.requireModelLogin()).toBe(true);
  session.mockResolvedValueOnce(signedIn(null));
  await replica.refreshAccountSession();
  expect(label()).toBe("登录");
});

test("an answer that was asked for before signing in changes nothing", async () => {
  // Holds the resolver of the session request, so the test can decide when that answer arrives:
  // here, after the sign-in.
  let answer = (_: unknown) => {};
  const session = () => new Promise((resolve) => (answer = resolve));
  const verifySms = async () => data({ user: anna, credits: 0 });
  const replica = await openPage({ desktop: desktop({ account: { session, verifySms } }) });
  replica.openLoginModal();
  type("#loginPhone", "13800000001");
  type("#loginCode", "1234");
  press("#loginSubmit");
  await vi.waitFor(() => expect(label()).toBe("138****0001"));
  answer(signedIn(null));
  // Lets the late answer run through its promise callbacks first; without this turn the check
  // would pass before anything could have gone wrong.
  await new Promise((resolve) => setTimeout(resolve));
  expect(label()).toBe("138****0001");
});

test("who was offline is confirmed by itself when the network is back", async () => {
  let offline = true;
  const session = async () => data({ user: anna, credits: 0, offline });
  const replica = await openPage({ desktop: desktop({ account: { session } }) });
  await replica.refreshAccountSession();
  expect(label()).toBe("138****0001 · 离线");
  offline = false;
  // The test asks for no refresh after this, so the event alone has to bring the new reading.
  window.dispatchEvent(new Event("online"));
  await vi.waitFor(() => expect(label()).toBe("138****0001"));
});

test("a key of another account is told until it was switched", async () => {
  // The key belongs to another account until the request is forced, which is what pressing the
  // switch button has to do.
  const ensureKey = vi.fn(async (request?: { force?: boolean }) =>
    data({ ownsKey: Boolean(request?.force) }),
  );
  const refreshGatewayLists = vi.fn();
  const replica = await openPage({
    desktop: desktop({ points: { ensureKey } }),
    canvas: { refreshGatewayLists },
  });
  await replica.refreshAccountSession();
  await replica.openAccount();
  const warning = document.querySelector<HTMLElement>("#ptsWarn")!;
  expect(warning.hidden).toBe(false);
  press("#ptsSwitchKey");
  await vi.waitFor(() => expect(toast()).toBe("已切回本账号的桌面 Key"));
  expect(warning.hidden).toBe(true);
  // Another key can mean other models and prices, so the canvas has to read its gateway lists
  // again.
  expect(refreshGatewayLists).toHaveBeenCalled();
});

// The columns are bucket, minimum, what is left, whether the call may go on, and the text shown.
// With a minimum of 1, half an image is too little; with a minimum of 0, having nothing left is
// still refused. An unread quota is refused too, but told as unread and not as zero.
test.each([
  ["enough", "images", 1, { images: 1 }, true, ""],
  [
    "a part of one",
    "images",
    1,
    { images: 0.5 },
    false,
    "当前可用图片额度为 0.5 张。补充对应额度后可以继续。",
  ],
  ["nothing", "videoSeconds", 0, {}, false, "当前可用视频额度为 0 秒。补充对应额度后可以继续。"],
  ["an unread quota", "tokens", 0, null, false, "暂未读到当前账号的文本额度，请在账号页刷新后重试。"],
  ["an unknown quota", "credits", 0, {}, false, ""],
] as const)("before a paid call: %s", async (_, bucket, minimum, left, allowed, told) => {
  const points = { overview: async () => overview(left) };
  const replica = await openPage({ desktop: desktop({ points }) });
  // The cast lets the unknown bucket of the last row past the type; it is refused without a word.
  expect(await replica.requireQuota(bucket as never, minimum)).toBe(allowed);
  // A shortfall is told in a dialog and an unread quota in a toast, so whichever has text is
  // compared.
  expect(text(".modal-lead") || toast()).toBe(told);
});

const LATER = "登录状态已失效，请重新登录";
// The columns after the error are the handler that takes it, the toast and the dialog title.
// Status 402 alone does not decide: with "Payment required" it counts as the user's shortfall,
// while the last two rows have the same status and must be left to the caller.
test.each([
  [{ code: "AUTH_UNVERIFIED", message: "" }, "auth", "登录校验没通过，请稍后重试", ""],
  [{ message: "请先使用手机号登录后再使用 AI 模型" }, "auth", LATER, "登录"],
  [{ message: "图片额度已用完，请补充后再试" }, "quota", "", "额度不足"],
  [{ status: 402, message: "Payment required" }, "quota", "", "额度不足"],
  // Neither is the user's to fill up.
  [{ status: 402, message: "上游账户欠费，视频通道暂不可用" }, "", "", ""],
  [{ code: "ACCOUNT_QUOTA_REQUIRED", status: 402, message: "暂时无法核对账户额度" }, "", "", ""],
])("a failed call %j is explained", async (error, handled, told, dialog) => {
  const replica = await openPage({ desktop: desktop() });
  await replica.refreshAccountSession();
  // The sign-in handler is asked first and the quota handler only when it declines, so the result
  // names the first one that took the error, or is empty when neither did.
  const by = (await replica.handleModelAuthError(error))
    ? "auth"
    : (await replica.handleQuotaShortfall(error))
      ? "quota"
      : "";
  expect([by, toast(), title()]).toEqual([handled, told, dialog]);
});
