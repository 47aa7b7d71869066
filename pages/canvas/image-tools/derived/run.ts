import { IMAGE_TIERS } from "../../../../common/models/catalogue";
import { ratioOfPicture } from "../../../../common/models/image-size";
import { friendlyMessage } from "../../../friendly-message";
import { type Canvas, extend } from "../../core/canvas";
import { clonePlain } from "../../core/clone";
import type { CanvasNode, Reference } from "../../core/types";
import { mayPay } from "../../generation/access";
import type { AnyDraft, ToolbarTool } from "../../toolbar/tools";

declare module "../../core/canvas" {
  interface Canvas {
    /**
     * Has a model make a picture from another as the tool's settings on it say. Settles when that was refused or the
     * new node stands; how it goes on stands on that node.
     */
    runImageToolGeneration(source: CanvasNode, toolId: string): Promise<void>;
    /** Has a tool's new node generated. Nobody waits for that: the tool is free for its next run. */
    submitMade(node: CanvasNode, project: string): void;
  }
}

const REFERENCE = "ref-source";

/** The ratio that is asked for. */
export const ratioOf = (node: CanvasNode): string => ratioOfPicture(node, node.imageRatio);

/** An edit must not come back much smaller than what was edited. */
const tierOf = ({ mediaWidth = 0, mediaHeight = 0 }: CanvasNode) =>
  Math.max(mediaWidth, mediaHeight) > 1.1 * IMAGE_TIERS[0].long ? "2k" : "1k";

export function installToolRun(canvas: Canvas) {
  /** The new node's own fields; whatever the tool says of them counts. */
  function orderFor(
    source: CanvasNode,
    tool: ToolbarTool,
    draft: AnyDraft,
    prompt: string,
    references: Reference[],
  ) {
    const model = canvas.toolModel(tool, draft);
    return {
      title: `${source.title || "图片"} · ${tool.label}`,
      prompt,
      modelId: model.id,
      model: model.displayName || model.id,
      imageRatio: ratioOf(source),
      imageTier: tierOf(source),
      count: 1,
      references,
      derivedKind: tool.id,
      approximate: tool.approximate,
      ...tool.generation?.fields?.(source, draft),
    };
  }

  const ownPicture = ({ title, src = "" }: CanvasNode): Reference[] => [
    { id: REFERENCE, name: title || "图片", src, kind: "image" },
  ];

  async function runImageToolGeneration({ id }: CanvasNode, toolId: string) {
    const project = canvas.projectMark();
    const tool = canvas.toolbarTools.get(toolId);
    const source = canvas.nodeById(id);
    if (!source?.src || !tool?.generation) return;
    const { generation } = tool;
    // What was on the screen when the button was pressed is what is bought.
    const draft = clonePlain(canvas.toolDraft(source, toolId));
    const prompt = generation.prompt(source, draft).trim();
    const missing = generation.missing?.(source, draft) ?? (prompt ? "" : "先写一句想要的效果");
    if (missing) {
      canvas.toast(missing, "alert");
      return;
    }
    const references = generation.references?.(source, draft) ?? ownPicture(source);
    const order = orderFor(source, tool, draft, prompt, await references);
    if (!(await mayPay(canvas, "image", project))) return;

    const made = await canvas.workIn(project, () => {
      const now = canvas.nodeById(id);
      if (!now) return undefined;
      canvas.pushHistory();
      generation.started?.(now, canvas.toolDraft(now, toolId));
      const { width = now.width, height = now.height } = order as Partial<CanvasNode>;
      const node = canvas.addBeside(now, order, { width, height });
      canvas.ensureGeneration(node);
      canvas.showMade(node);
      return node;
    });
    if (!made) return;
    canvas.submitMade(made, project);
  }

  extend(canvas, {
    runImageToolGeneration,
    submitMade(node, originProject) {
      canvas
        .submitGeneration(node, { originProject, isPrepared: true })
        .catch((error) => canvas.toast(friendlyMessage(error), "alert"));
    },
  });
}
