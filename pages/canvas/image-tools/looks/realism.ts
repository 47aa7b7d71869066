/*
 * Adds the tool that redraws a picture with a more photographic surface, and has the user confirm
 * before the same picture goes through it again. The draft holds the choices: the panel is drawn
 * from it, the controls change it, and the order is worded from it. If the scene is left to be
 * guessed, it is read from the picture's prompt or from those of the pictures it was derived from.
 * A started run marks the node, and from then on a first press arms the draft and a second one
 * sends.
 */
import { DEAI_LEVELS, DEAI_SCENES } from "../../../../common/image-tools/realism";
import {
  genericRealismOrder,
  isMereOrder,
  realismOrder,
  realLevelOf,
  realSceneOf,
  resolveRealScene,
  sceneNamedIn,
} from "../../../../common/image-tools/realism-order";
import { isInternalModel } from "../../../../common/models/catalogue-rules";
import { html, icon, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { options } from "../../generation/card/sheet";

interface RealismDraft {
  level: string;
  /** People, whose skin and hair are rebuilt; else surfaces alone. */
  realism: boolean;
  scene: string;
  /** The user has read that a second run changes faces. */
  confirmRepeat: boolean;
  /**
   * Absent until a model has been set; the generation below names the portrait model as its own.
   */
  modelId?: string;
}

const PORTRAIT_MODEL = "nano-banana-2.1";
const GENERIC_HINT =
  "只去塑料感：还原真实的材质纹理、有方向的受光与过渡阴影，不往人脸方向改。适合产品图、静物、场景、插画质感。";
const REPEATED = "这张图已经跑过一次去AI味。再跑一次会累积变形，需要再点一次确认。";
const ARMED =
  "再点一次就会重跑。同一张图反复重绘会累积身份漂移——脸会慢慢变成另一个人，建议换一张源图或改档位。";

const LEVELS = DEAI_LEVELS.map(({ id, label, note, hint }) => ({
  value: id,
  label: `${label} · ${note}`,
  title: hint,
}));
const SCENES = Object.entries(DEAI_SCENES).map(([value, { name, short }]) => ({
  value,
  label: short,
  title: name,
}));

/**
 * Both are needed: a confirmation means nothing on a picture that has not been through the tool
 * yet.
 */
const isArmed = ({ deaiDone }: CanvasNode, { confirmRepeat }: RealismDraft) => !!deaiDone && confirmRepeat;

/** Gives a picture that looks generated the surface of a photo. */
export function installRealismTool(canvas: Canvas) {
  /** The words that tell a picture's scene. Those of one that a tool made are its order, so the source's count. */
  function toldBy(node: CanvasNode, seen: CanvasNode[] = []): string {
    const { derivedKind = "", derivedFrom } = node;
    const prompt = (!node.imported && node.prompt) || "";
    // The way back is taken just for pictures that a tool made; others are judged by their own
    // prompt.
    const source = derivedKind ? canvas.nodeById(derivedFrom) : undefined;
    const own = isMereOrder(derivedKind) ? "" : prompt;
    // The search ends at a picture without a source, at words that name a scene, or at a source
    // already visited, which keeps a ring of derivedFrom links from running forever. An upscaled
    // crop thus gets the scene of the picture that was cropped. If the search ends without a
    // scene, the last words found are returned, even empty ones.
    return !source || seen.includes(source) || sceneNamedIn(own) ? own : toldBy(source, [...seen, node]);
  }
  const sceneOf = (node: CanvasNode, { scene }: RealismDraft) => resolveRealScene(scene, toldBy(node));

  function body(node: CanvasNode, draft: RealismDraft): Markup {
    const { realism, scene, level, confirmRepeat } = draft;
    const person = html`<div class="tool-line"><span>真实人物</span><button type="button" class="switch" role="switch" data-deai-person aria-checked="${realism}" aria-label="真实人物" title="开：按人像五层真实感重建（毛孔 / 碎发 / 眼白 / 肤色不均）&#10;关：只去塑料感，不动人脸，产品图和静物用这个"></button></div>`;
    // The guess is shown beside the automatic choice, so the user can see what would be ordered
    // before paying for it.
    const guess = scene === "auto" ? ` · ${realSceneOf(sceneOf(node, draft)).short}` : "";
    const auto = { value: "auto", label: `自动${guess}`, title: "按节点上的生成提示词自动识别" };
    // Scene and strength go into the portrait order alone; the generic one takes neither, so both
    // rows vanish with the switch.
    const choices = realism
      ? html`${options("场景", "data-deai-scene", scene, [auto, ...SCENES])}${options("强度", "data-deai-level", level, LEVELS)}`
      : "";
    const hint = html`<p class="tool-hint">${realism ? realLevelOf(level).hint : GENERIC_HINT}</p>`;
    const warning = node.deaiDone
      ? html`<p class="notice warning" role="status">${icon("alert")}${confirmRepeat ? ARMED : REPEATED}</p>`
      : "";
    return html`${person}${choices}${hint}${warning}`;
  }

  canvas.toolbarTools.add({
    id: "de-ai",
    label: "去AI味",
    desc: "只重建质感，不改构图与主体",
    icon: "wand",
    place: "more",
    order: 60,
    isNew: true,
    // Fills in whatever a draft lacks: people are on unless switched off explicitly, the scene is
    // guessed if missing or empty, and a confirmation counts only if it is exactly true.
    draft: ({ level, realism, scene, confirmRepeat }: Partial<RealismDraft>) => ({
      level: realLevelOf(level).id,
      realism: realism !== false,
      scene: typeof scene === "string" && scene ? scene : "auto",
      confirmRepeat: confirmRepeat === true,
    }),
    panel: {
      body,
      send: {
        label: (node, draft) => (isArmed(node, draft) ? "确认再跑一次去AI味" : "开始去AI味"),
        isWarning: isArmed,
      },
      // Whoever comes back is asked again.
      opened(_, draft: RealismDraft) {
        // The panel has to be drawn again afterwards, or it could still show the armed warning and
        // label.
        draft.confirmRepeat = false;
        canvas.renderImageToolPanel();
      },
      controls: [
        {
          on: "click",
          control: "[data-deai-person]",
          run({ draft }) {
            draft.realism = !draft.realism;
            // Switching people on goes back to the portrait model, whichever was chosen; switching
            // them off leaves the model alone.
            if (draft.realism) draft.modelId = PORTRAIT_MODEL;
          },
        },
        {
          on: "click",
          control: "[data-deai-scene]",
          run: ({ draft, value }) => void (draft.scene = value),
        },
        {
          on: "click",
          control: "[data-deai-level]",
          run: ({ draft, value }) => void (draft.level = value),
        },
      ],
    },
    generation: {
      prompt: (node, draft: RealismDraft) =>
        draft.realism ? realismOrder(draft.level, sceneOf(node, draft)) : genericRealismOrder(),
      models: (all) => all.filter((entry) => !isInternalModel(entry)),
      model: () => PORTRAIT_MODEL,
      started(node, draft: RealismDraft) {
        // The mark is put on the picture that was sent, so its next run needs a confirmation.
        // Clearing the draft's flag makes each further run ask anew.
        node.deaiDone = Date.now();
        draft.confirmRepeat = false;
      },
    },
    send(node, draft: RealismDraft) {
      // A first run goes out at once. On a marked picture the first press falls through to the
      // arming below, and the next one ends up here.
      if (!node.deaiDone || draft.confirmRepeat) return canvas.runImageToolGeneration(node, "de-ai");
      draft.confirmRepeat = true;
      // Redraws nothing by itself here but reports the changed draft, by which the warning and the
      // button's label can follow.
      return canvas.toolDraftChanged();
    },
  });
}
