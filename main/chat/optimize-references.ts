/*
 * Makes reference material usable for models, either as picture parts to send along or as notes
 * written by a small vision model. Both ways get their pictures through targetsOf, which turns a
 * rejected lookup into an empty list. The manifest is built separately from the references and the
 * parts already made. It recognises a shown reference by the text part placed before its pictures,
 * so the two sides must share the wording in announcement.
 */
import type { ChatPart, OptimizeReference } from "../../common/chat";
import type { Sight, VisionTarget } from "../media/sight";
import type { Clock } from "./clock";
import { type Complete, imagePart } from "./completion";
import { UNDERSTAND_MODEL } from "./looking";
import type { OptimizeCallHandlers } from "./optimize-call";

const KIND_LABELS: Record<string, string> = { image: "参考图", video: "参考视频", audio: "参考音频" };

/**
 * Compared with the clock before a call starts, so a call begun just in time may end after it.
 */
const UNDERSTAND_BUDGET_MS = 100_000;
const NOTE_TIMEOUT = 90_000;
const NOTE_MAX_TOKENS = 600;
const NOTE_MAX = 420;

const IMAGE_SEE_PROMPT =
  "客观描述这张参考图，供后面改写提示词使用。依次写：主体（人物写外貌、发型、服装、表情和姿势；产品、包装或物件写 ① 几何外形和天然的竖放或横放朝向，② 正面和侧面的色块与图案分区，以及露出的切面，③ 核心品牌标识和印刷文字的位置，④ 固定的开口边缘，以及抽出或打开的方向）；场景和背景里的物件；光线和色调；构图和景别；背景里哪些东西真的会动。不猜画面以外的内容，不给建议，最多 220 个汉字。";

const videoSeePrompt = (frames: number) =>
  `后面的 ${frames} 张图是同一段视频按时间顺序抽取的连续帧。客观描述这段视频：有几个镜头，各是什么景别；主体的外貌和服装；动作的时间线，谁先做什么，再做什么；镜头怎样运动；场景和光线；背景里什么在动，往哪个方向动（路人、车流、树叶、水汽、蒸汽、光的变化）。不编造，不给建议，最多 260 个汉字。`;

/**
 * The bracket stays open here: referenceManifest adds the marks that are not shown, if there are
 * any, and then closes it.
 */
const VISIBLE_HEADER =
  "[参考素材已经附在这条消息里：图片是原图，视频是按时间顺序抽取的连续帧。直接把看到的具体细节写进正文，不要索取。主体的身份和数量、服装的颜色、场景的陈设是事实基准：用户没有明确要求改变的，都照画面写，不换成别的东西";
const ATTACHED_HEADER = "[本次请求已附加的参考素材，生成模型会直接收到；你无需查看它们，也不需要索要]";
const NOTES_HEADER = "[参考素材实况：视觉模型看过素材后的客观记录。这些是画面事实，直接写成具体描述]";

export interface OptimizeReferencesOptions {
  sight: Pick<Sight, "materialTargets">;
  complete: Complete;
  clock: Clock;
}

type Billing = OptimizeCallHandlers["billing"];

/**
 * Audio does not count, so it is never reported as not shown and does not cause a lookup by
 * itself.
 */
const isVisible = ({ src, kind }: OptimizeReference) =>
  Boolean(src) && (kind === "image" || kind === "video");

const announcement = (label: string) => `@${label}（`;

/** What a model would invent the looks of: more than it may be shown, or unreadable. */
function notShown(references: OptimizeReference[], parts: ChatPart[]): string {
  const isShown = (label: string) =>
    parts.some((part) => part.type === "text" && part.text.startsWith(announcement(label)));
  const marks = references
    .filter((one) => isVisible(one) && !isShown(one.label))
    .map(({ label }) => `@${label}`);
  return marks.length > 0
    ? `。其中 ${marks.join("、")} 没有附在这里，只有生成模型会收到：在正文里保留它们的标记和用途，不描写它们的外观`
    : "";
}

/**
 * One line for each reference, so that a model knows which marks stand for something that is there. `shown` is what it
 * gets to see of them.
 */
export function referenceManifest(references: OptimizeReference[], shown: ChatPart[] = []): string {
  // A reference without a label cannot be cited, so it gets no line; if none has a label, even the
  // header is left out.
  const labelled = references.filter(({ label }) => label);
  if (labelled.length === 0) return "";
  const lines = labelled.map(({ label, kind }) => `- @${label} = ${KIND_LABELS[kind] ?? "参考素材"}`);
  // With no parts to show, be it for audio alone or after a failed lookup, the header says that
  // only the generating model gets the material.
  const header = shown.length > 0 ? `${VISIBLE_HEADER}${notShown(labelled, shown)}]` : ATTACHED_HEADER;
  return [header, ...lines].join("\n");
}

/** References as models can use them. Nothing here can make an optimisation fail. */
export function createOptimizeReferences({ sight, complete, clock }: OptimizeReferencesOptions) {
  async function targetsOf(references: OptimizeReference[], limit: number): Promise<VisionTarget[]> {
    if (!references.some(isVisible)) return [];
    return sight.materialTargets(references, limit).catch(() => []);
  }

  // Rejects when the call fails and gives an empty string for an empty answer;
  // understandReferences drops both.
  async function noteOn({ label, kind, images }: VisionTarget, billing: Billing) {
    const question = kind === "video" ? videoSeePrompt(images.length) : IMAGE_SEE_PROMPT;
    const { text } = await complete({
      model: UNDERSTAND_MODEL,
      user: [[{ type: "text", text: question }, ...images.map(imagePart)]],
      maxTokens: NOTE_MAX_TOKENS,
      timeout: NOTE_TIMEOUT,
      ...billing,
    });
    // Folding line breaks into spaces keeps a note on one line of the list. The cut comes after
    // that and does not count the label in front.
    return text && `- @${label}：${text.replace(/\s+/g, " ").slice(0, NOTE_MAX)}`;
  }

  return {
    /** The material itself, for models that can see. */
    async referenceVisionParts(references: OptimizeReference[], limit: number): Promise<ChatPart[]> {
      const targets = await targetsOf(references, limit);
      return targets.flatMap(({ label, kind, images }) => {
        const what = kind === "video" ? "按时间顺序抽取的连续帧" : "原图";
        // The announcement must stay directly before its pictures, as nothing else ties them to a
        // label.
        return [
          { type: "text" as const, text: `${announcement(label)}${what}）：` },
          ...images.map(imagePart),
        ];
      });
    },

    /** What a small model saw, for models that cannot. The optimisation's fee covers these calls, too. */
    async understandReferences(references: OptimizeReference[], limit: number, billing: Billing) {
      const targets = await targetsOf(references, limit);
      // Set after the pictures are loaded, so loading does not use up the budget.
      const end = clock.now() + UNDERSTAND_BUDGET_MS;
      const notes: string[] = [];
      for (const target of targets) {
        if (clock.now() > end) break;
        // A failure costs one note, and the loop goes on with the next target.
        notes.push(await noteOn(target, billing).catch(() => ""));
      }
      const written = notes.filter(Boolean);
      // A header without notes would promise facts that are not there, so nothing is returned
      // instead.
      return written.length > 0 ? [NOTES_HEADER, ...written].join("\n") : "";
    },
  };
}
