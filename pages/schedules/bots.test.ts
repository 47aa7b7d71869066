// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ChatBotsSnapshot } from "../../common/records/chat-bots";
import { wholeBridge } from "../../tests/support/bridge";
import { startBots } from "./bots";

test("an AppID that is typed before the program has said how things stand is not taken away", () => {
  document.body.innerHTML = readFileSync(join(import.meta.dirname, "page.html"), "utf8");
  // Stands in until startBots registers its own listener through onChanged; after that, calling
  // paint delivers a snapshot to the panel as the program would.
  let paint = (_: ChatBotsSnapshot) => {};
  const { channels } = wholeBridge({
    channels: { onChanged: (listener: typeof paint) => void (paint = listener) },
  });
  startBots(window.replica!, channels, document.querySelector("#scheduleChannels")!);
  const field = document.querySelector<HTMLInputElement>("[name='appId']")!;
  const runtime = { state: "disconnected", lastError: "", lastInboundAt: "", lastOutboundAt: "" } as const;
  const bot = { enabled: false, whitelist: [], knownTargets: [], defaultTarget: "", runtime };
  const loginState = { status: "idle", qrImage: "", error: "" } as const;
  const tell = (appId: string) =>
    paint({
      qqbot: { ...bot, appId, secret: "" },
      weixin: { ...bot, botId: "", userId: "", token: "", loginState },
      remoteControl: { enabled: false, maxCredits: 10 },
      pendingSenders: [],
      activeCount: 0,
      problem: "",
      practicePage: "",
    });
  field.value = "10";
  // The first snapshot finds a field that already differs from its default value, so the typed 10
  // stays although the stored AppID is empty.
  tell("");
  expect(field.value).toBe("10");
  // Now the stored value goes from empty to 1024. That is a real change, and it wins over what was
  // typed.
  tell("1024");
  expect(field.value).toBe("1024");
});
