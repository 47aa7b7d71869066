import { DEFAULT_IMAGE_MODEL, KELVO_CATALOG } from "../../../common/models/catalogue";
import { mediaModelName } from "../../../common/models/catalogue-rules";
import { DRAMA_SKILL_IDS } from "../../../common/skill-groups";
import type { AgentContext } from "../types";
import { allProjectsLine, canvasSummary, estimateCredits, standardPrice, workspaceDigest } from "./digests";
import type { Run } from "./state";
import { EXTRA_TOOL_INTENT } from "./vocabulary";

/** What the model is told of this step: its tools, the skill, and what lies around it now. */
export async function systemPrompt(run: Run): Promise<string> {
  const { input, services, context } = run;
  if (input.systemPrompt) return input.systemPrompt;
  const isDrama = DRAMA_SKILL_IDS.has(run.skillId);
  const needsAll = run.flow?.isChange || EXTRA_TOOL_INTENT.test(input.message);
  // An earlier film is gone on with by its own skill.
  const isChosen = run.skillId === (input.skillId ?? "");
  const [canvas, projects] = await Promise.all([canvasSummary(context.canvas), allProjectsLine(services)]);
  return services.protocol.buildSystemPrompt({
    tools: services.registry.catalogText({ inDramas: isDrama && !needsAll }),
    // A flow may replace the conversation in which its skill was loaded.
    skill: (isChosen && input.skillPrompt) || (run.flow?.leads() ? run.skillPrompt : ""),
    skills: isDrama ? "" : (services.skills?.catalogText() ?? ""),
    workspace: context.workspace,
    canvas,
    folder: await folder(run),
    projects,
    extraRules: [
      input.extraSystemRules,
      services.extraRules?.(),
      await chosenModels(run),
      await filmModel(context),
      presentTime(),
    ]
      .filter(Boolean)
      .join("\n\n"),
    hasCodeAgent: Boolean(input.codeAgent),
    unattended: context.unattended,
  });
}

function presentTime(): string {
  const now = new Date().toLocaleString("zh-CN", { dateStyle: "full", timeStyle: "short" });
  return `现在是 ${now}（时区 ${Intl.DateTimeFormat().resolvedOptions().timeZone}）。`;
}

/** Results name what tools have cost, and a sum of these would pass for all that was spent. */
const WHOLE_BILL =
  "和你对话也用额度，用了多少你看不到：用户问一共花了多少时，说明你算出的只是工具花的，全部用量在账号页的「用量明细」里，按天列出，按张、秒和次算，不换算成点。";

/** Calls do not choose them: whoever asks for another one must learn where it is chosen. */
async function chosenModels({ services, context }: Run): Promise<string> {
  const { imageModelId, audioModelId } = context;
  const draw = services.registry.get("generate_image");
  if (!draw) return "";
  const image = mediaModelName("image", imageModelId || DEFAULT_IMAGE_MODEL);
  const speech = audioModelId && `，语音模型是「${mediaModelName("audio", audioModelId)}」`;
  const price = await estimateCredits(draw, {}, context);
  const cost = price === null ? "" : `画一张图约 ${price} 点。`;
  return `用户选的图片模型是「${image}」${speech}。${cost}这些模型由用户在输入框下方换，你换不了。他要换个模型再画时，请他先在那里选好，不要用原来的模型再画一张。\n${WHOLE_BILL}`;
}

/** Lengths are asked about in round figures. */
const USUAL_SECONDS = 10;

/** A film that is there keeps its own model, unless a call names another. */
async function filmModel(context: AgentContext): Promise<string> {
  const { videoModelId: id } = context;
  const model = KELVO_CATALOG.video.find((one) => one.id === id);
  const priceOf = (settings: object) =>
    standardPrice({ name: "generate_video" }, { seconds: USUAL_SECONDS, ...settings }, context);
  const [price, sharp] = await Promise.all([priceOf({}), priceOf({ resolution: "1080P" })]);
  const dearer = sharp === null || sharp === price ? "" : `，1080P 的约 ${sharp} 点`;
  const cost = price === null ? "" : `做一条 ${USUAL_SECONDS} 秒的视频约 ${price} 点${dearer}。`;
  return model
    ? `用户选的视频模型是「${model.displayName}」（${id}）。${cost}已有的视频节点仍用它自己的模型；用户说换了模型、要重新生成时，submit_video_node 的 model 写 ${id}。`
    : cost;
}

/** With a folder the agent writes any file itself. */
const NO_FOLDER =
  "这个画布还没有归入文件夹。用户要表格或文案的文件时，请他先点画布顶栏的「归入文件夹」，再点「归档交付」：表格会存成 CSV。";

async function folder({ services, context }: Run): Promise<string> {
  const { workspaceRoot: root, workspace, unattended } = context;
  const listing = workspaceDigest(services, root);
  // Without its notes the work can still be done.
  const notes = (await services.folderContext?.(root, workspace).catch(() => "")) ?? "";
  return [
    !root && !notes && !unattended && NO_FOLDER,
    listing && `${root}\n${listing}`,
    notes && `用户为这个文件夹写的项目说明（KELVO.md），请遵守其中对作品的要求：\n${notes}`,
  ]
    .filter(Boolean)
    .join("\n\n");
}
