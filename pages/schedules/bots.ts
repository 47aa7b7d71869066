/*
 * Runs the panel where chat bots are connected and their senders and recipients are managed.
 * Snapshots arrive in two ways, as answers to requests and as pushed changes, and both go through
 * paint, which redraws the parts and remembers the snapshot for the next comparison. Presses and
 * submitted forms become requests that pass through ask, so refusals and failures are reported in
 * one place. The input fields are treated apart from the redrawn parts, to keep half-typed text.
 */
import type { KelvoDesktop } from "../../common/channels";
import type { ScheduleReply } from "../../common/channels/schedules";
import { BOT_CHANNELS, type BotChannel, type ChatBotsSnapshot } from "../../common/records/chat-bots";
import { confirmRemoval, onPress, whileBusy } from "../shell/dialog-parts";
import { repaint } from "../shell/markup";
import type { Replica } from "../shell/replica";
import {
  headMarkup,
  loginMarkup,
  noticeMarkup,
  pendingMarkup,
  peopleMarkup,
  practiceMarkup,
} from "./bots-markup";

/** The tab of the QQ and WeChat bots. */
export function startBots(shell: Replica, bots: KelvoDesktop["channels"], panel: HTMLElement) {
  const part = (name: string) => panel.querySelector<HTMLElement>(`[data-part="${name}"]`)!;
  const field = (name: string) => panel.querySelector<HTMLInputElement>(`[name="${name}"]`)!;
  const remote = panel.querySelector("[data-bot='remote']")!;
  // Stays undefined until the first snapshot, which is how fill tells an unknown stored value from
  // an unchanged one.
  let shown: ChatBotsSnapshot | undefined;

  /** What is being typed stays until the stored value changes, also when it was begun before that was known. */
  function fill(name: string, stored: string | number, before: string | number | undefined) {
    const control = field(name);
    // Before the first snapshot only an untouched control is filled. Later, only a changed stored
    // value overwrites: with credits stored as 10 and 25 being typed, another snapshot with 10
    // leaves 25, while one with 20 replaces it.
    if (before === undefined ? control.value === control.defaultValue : stored !== before)
      control.value = String(stored);
  }

  function paint(next: ChatBotsSnapshot) {
    const { qqbot, weixin, remoteControl, practicePage } = next;
    fill("appId", qqbot.appId, shown?.qqbot.appId);
    fill("remoteCredits", remoteControl.maxCredits, shown?.remoteControl.maxCredits);
    // Must follow both fills, which compare the new values with the previous snapshot.
    shown = next;
    // Shown as a placeholder, not as a value, so credentials reads an empty string unless
    // something was typed.
    field("secret").placeholder = qqbot.secret;
    remote.setAttribute("aria-checked", String(remoteControl.enabled));
    repaint(part("notices"), noticeMarkup(next.problem) + practiceMarkup(practicePage));
    repaint(part("pending"), pendingMarkup(next.pendingSenders));
    repaint(part("weixin-head"), headMarkup("weixin", "微信", next, weixin.token !== ""));
    repaint(part("qqbot-head"), headMarkup("qqbot", "QQ Bot", next, qqbot.secret !== ""));
    repaint(part("login"), loginMarkup(weixin, practicePage));
    for (const channel of BOT_CHANNELS) repaint(part(`${channel}-people`), peopleMarkup(channel, next));
  }

  /** Shows how things stand after a request, or why it was refused; answers whether it was done. */
  async function ask(request: Promise<ScheduleReply<ChatBotsSnapshot>>, success = ""): Promise<boolean> {
    // A rejected request becomes undefined and takes the same path as a refusal, with the general
    // message in place of a reason. So ask answers false and does not reject with it.
    const answer = await request.catch(() => undefined);
    if (!answer?.ok) {
      shell.showToast(answer?.error || "操作没有完成，请重试", "alert");
      return false;
    }
    paint(answer.data);
    if (success) shell.showToast(success);
    return true;
  }

  const credentials = () => ({ appId: field("appId").value, secret: field("secret").value });

  // The keys are the data-bot values of the buttons. A button whose value has no entry here would
  // throw when pressed.
  const actions: Record<string, (channel: BotChannel, about: string) => unknown> = {
    // Sends the opposite of what is shown; before any snapshot that means switching on.
    remote: () => ask(bots.updateRemote({ enabled: !shown?.remoteControl.enabled })),
    toggle: (channel) =>
      ask((channel === "qqbot" ? bots.toggleQq : bots.toggleWeixin)({ enabled: !shown?.[channel].enabled })),
    verify: () => ask(bots.verifyQq(credentials()), "AppID 和密钥可用"),
    scan: () => ask(bots.startWeixinQr()),
    cancel: () => ask(bots.cancelWeixinQr()),
    logout: () =>
      confirmRemoval(shell, {
        title: "解除微信绑定",
        text: "<p>之后不再收发微信消息，已批准的发送者也会清空。已经生成的项目会保留。</p>",
        action: "解除绑定",
        run: () => ask(bots.logoutWeixin()),
      }),
    approve: (channel, senderId) =>
      ask(bots.approveSender({ channel, senderId }), "已批准，请对方再发一次消息"),
    reject: (channel, senderId) => ask(bots.rejectSender({ channel, senderId })),
    remove: (channel, senderId) => ask(bots.removeSender({ channel, senderId })),
    default: (channel, targetKey) => ask(bots.setDefaultTarget({ channel, targetKey })),
    test: (channel, targetKey) => ask(bots.testSend({ channel, targetKey }), "测试消息已发出"),
  };
  onPress(panel, "data-bot", (action, button) => {
    // The switches are drawn without data-about, hence the default.
    const { channel, about = "" } = button.dataset;
    return whileBusy(button, async () => actions[action](channel as BotChannel, about));
  });

  panel.addEventListener("submit", async (event) => {
    event.preventDefault();
    // One listener on the panel serves both forms, so it also works for the code form, which comes
    // and goes as the login part is repainted.
    if ((event.target as Element).matches("[data-code]"))
      return void ask(bots.verifyWeixinCode({ code: field("code").value }));
    // A refused save stops here, which leaves the typed secret in place for another try and does
    // not switch the bot on.
    if (!(await ask(bots.saveQq(credentials())))) return;
    field("secret").value = "";
    await ask(bots.toggleQq({ enabled: true }), "已保存");
  });
  field("remoteCredits").addEventListener("change", () => {
    void ask(bots.updateRemote({ maxCredits: Number(field("remoteCredits").value) }));
  });
  bots.onChanged(paint);
  return { refresh: () => ask(bots.status()), snapshot: () => shown };
}
