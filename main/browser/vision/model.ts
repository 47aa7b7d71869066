/*
 * Puts questions about a screenshot to a vision model and turns the reply into fields. The
 * settings are read once in prepareModel and choose the route: askOwn posts to the configured
 * endpoint, otherwise the injected chat function is called. places and pointOf share one
 * coordinate convention, so a prompt that asks for a position needs the text from places before
 * pointOf can read the answer.
 */
import type { ChatMessage, ChatRequest, ChatResult } from "../../../common/chat";
import { outermostObject } from "../../../common/lenient-json";
import type { ViewportShot } from "../../../common/records/browser";
import { withoutThoughts } from "../../../common/thoughts";
import { asText, at, type Fields } from "../../../common/values";
import type { Fetch } from "../../media/fetch-file";
import type { Point } from "../page/kit";
import type { VisionConfig } from "./config";
import { placesIn } from "./prompts";

const MODEL_TIMEOUT = 35_000;
const INCOMPLETE =
  "自定义视觉模型配置不完整：请在内置浏览器左侧栏底部的「设置」中填写 Base URL、模型名与 API Key";

export interface ModelOptions {
  config: Pick<VisionConfig, "plain">;
  chat(request: ChatRequest & { signal?: AbortSignal }): Promise<ChatResult>;
  fetch: Fetch;
}

export type VisionModel = ReturnType<typeof prepareModel>;

/** The model of one task, as the settings are at its beginning. */
export function prepareModel({ config, chat, fetch }: ModelOptions, signal?: AbortSignal) {
  const { mode, gatewayModel, customBaseUrl, customModel, customFamily, apiKey } = config.plain();
  if (mode === "custom" && !(customBaseUrl && customModel && apiKey)) throw new Error(INCOMPLETE);
  // Decides both what places tells the model and how pointOf reads its answer. With a custom model
  // the configured family counts, not the model's name.
  const countsPixels = /^gpt-[56]/.test(mode === "custom" ? customFamily : gatewayModel);

  async function askOwn(messages: ChatMessage[]): Promise<string> {
    // Kept apart from the combined signal, so that its aborted flag tells a timeout from other
    // failures.
    const late = AbortSignal.timeout(MODEL_TIMEOUT);
    const response = await fetch(`${customBaseUrl}/chat/completions`, {
      method: "POST",
      headers: { authorization: `Bearer ${apiKey}`, "content-type": "application/json" },
      body: JSON.stringify({ model: customModel, messages }),
      signal: signal ? AbortSignal.any([late, signal]) : late,
    }).catch(() => {
      throw new Error(late.aborted ? "自定义视觉模型响应超时" : "无法连接自定义视觉模型");
    });
    // A body that is no JSON becomes undefined, so a failed request still reports its HTTP status.
    const body: unknown = await response.json().catch(() => undefined);
    if (response.ok) return asText(at(body, "choices", 0, "message", "content"));
    // Some services repeat the key that they refuse.
    const said = asText(at(body, "error", "message"))
      .replaceAll(apiKey, "••••")
      .slice(0, 200);
    throw new Error(`自定义视觉模型请求失败 HTTP ${response.status}${said && `：${said}`}`);
  }

  return {
    places: (shot: ViewportShot) => placesIn(countsPixels, shot),
    /** The place in the page that an answer names; undefined when it names none that the picture shows. */
    pointOf(answer: Fields, { width, height }: ViewportShot): Point | undefined {
      if (typeof answer.x !== "number" || typeof answer.y !== "number") return undefined;
      // In thousandths, an x of 500 on a picture 1280 wide becomes 640; as a pixel it stays 500.
      const x = countsPixels ? answer.x : (answer.x * width) / 1000;
      const y = countsPixels ? answer.y : (answer.y * height) / 1000;
      // The edges count as inside. At width 1280, 1001 thousandths give 1281.28, hence undefined.
      return x >= 0 && y >= 0 && x <= width && y <= height ? { x, y } : undefined;
    },
    /** An answer that is no JSON object has no fields. */
    async ask(system: string, text: string, shot: ViewportShot): Promise<Fields> {
      const picture = { type: "image_url", image_url: { url: shot.dataUrl } } as const;
      const question: ChatMessage = { role: "user", content: [{ type: "text", text }, picture] };
      const request = {
        system,
        rawMessages: [question],
        model: gatewayModel,
        timeout: MODEL_TIMEOUT,
        signal,
      };
      const reply =
        mode === "custom"
          ? await askOwn([{ role: "system", content: system }, question])
          : (await chat(request)).content;
      // Thoughts go first, so that braces in them are not taken for the answer.
      return outermostObject(withoutThoughts(reply)) ?? {};
    },
  };
}
