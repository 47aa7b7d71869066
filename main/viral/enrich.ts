/*
 * Asks a chat model to name and describe a template that was already built from a film. Shots and
 * lines are laid out as text, the first JSON object is taken from the answer, and its usable
 * fields are laid over the template before it is normalized again. The caller gets a template
 * either way, since failures are logged and not thrown.
 */
import type { ChatRequest, ChatResult } from "../../common/chat";
import { outermostObject } from "../../common/lenient-json";
import type { ViralTemplate } from "../../common/records/viral";
import { CATEGORY_LABELS, VIDEO_TYPE_LABELS } from "../../common/records/viral-names";
import { reasonOf, trimmedText } from "../../common/values";
import { normalizeTemplateRecord } from "./template";

export type Chat = (request: ChatRequest) => Promise<Pick<ChatResult, "content" | "model">>;

const SYSTEM =
  "你是短视频拆解分析师。根据分镜画面与转写台词总结爆款钩子、痛点、视频形态及专业中英拍摄结构描述。只输出 JSON 对象。";
const ASKED = `请输出 JSON：{ title, hook, painPoint, videoType(${[...VIDEO_TYPE_LABELS.keys()].join("|")}), category(可选30个标准英文slug之一), style, environment, camera, lighting, bgm, openingLine }`;
/**
 * These fields are copied when the answer has text for them; a blank one leaves the template's
 * value standing. Pain point and category have rules of their own below.
 */
const TAKEN = [
  "title",
  "hook",
  "videoType",
  "style",
  "environment",
  "camera",
  "lighting",
  "bgm",
  "openingLine",
];

/** A model names what the template is about; whatever goes wrong, the template stays as it was. */
export async function enrichTemplateWithAi(template: ViralTemplate, chat: Chat, log: (line: string) => void) {
  const shots = template.shots.map(
    ({ index, startSec, endSec, visual, spoken }) =>
      `Shot ${index} (${startSec}s-${endSec}s): 画面=${visual} | 口播=${spoken}`,
  );
  const message = [
    `原片时长：${template.durationSec}s，语言：${template.lang}`,
    shots.join("\n"),
    ASKED,
  ].join("\n\n");
  try {
    const told = outermostObject(
      (await chat({ model: "gpt-6.2-sol", maxTokens: 1200, system: SYSTEM, message })).content,
    );
    if (!told) return template;
    // The label and the hooks are emptied because the normalizer keeps given ones; blank, they are
    // derived again from the new category and hook. The id and creation time survive through the
    // spread. The category must match a known slug exactly: "kitchenware" is taken, "Kitchenware"
    // is not.
    return normalizeTemplateRecord({
      ...template,
      ...Object.fromEntries(
        TAKEN.filter((field) => trimmedText(told[field])).map((field) => [field, told[field]]),
      ),
      painPoint: trimmedText(told.painPoint) || trimmedText(told.hook) || template.painPoint,
      category: CATEGORY_LABELS.has(trimmedText(told.category)) ? told.category : template.category,
      categoryLabel: "",
      hooks: [],
    });
  } catch (error) {
    log(`[viralStudio] enrichTemplateWithAi skipped: ${reasonOf(error)}`);
    return template;
  }
}
