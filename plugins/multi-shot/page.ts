/*
 * Joins the multi-shot panel to the plugin host: it hands the panel a source picture and runs one
 * generation for each camera that the panel submits. A picture passes through `deliver`, which
 * swaps its address for a lasting one before the panel hears of it. A submission is reported back
 * by events that carry its `taskId`, first the start, then either the result or an error.
 */
import type { HubResource, InRow } from "../../common/plugins/records";
import { asText, type Fields, fieldsOf, reasonOf } from "../../common/values";
import { boot } from "../sdk/boot";
import { addressesOf, submitRun } from "../sdk/generation";
import { extensionOf, fetchPicture } from "../sdk/pictures";
import { followSourcePicture } from "../sdk/source-picture";

const MULTI_SHOT_DAG_ID = "417203958164027391";
const WORKFLOW = {
  dag_id: MULTI_SHOT_DAG_ID,
  asset_keys: [],
  placeholder: { prompt: "Multi-Shot", model: "multi_shot" },
};
/**
 * Only these parameters are sent on; whatever else the panel passes along is dropped.
 */
const INPUTS = ["image_url", "horizontal_angle", "vertical_angle", "zoom", "prompt"];

void boot("multi-shot", "multi-shot", (hub, sdk) => {
  const { notify } = sdk.ui;
  // From the address of a picture to that of its copy, so choosing it again does not copy it
  // again.
  const copies = new Map<string, string>();

  /** The history shows its source long after the canvas has lost it. */
  async function persistInputResource({ url, assetId }: HubResource): Promise<string> {
    // A web picture can be shown and sent on, but not read here.
    if (url.startsWith("https:")) return url;
    const source = await fetchPicture(url);
    // Turns an id or address into a usable file name: `canvas/a b.png` becomes `canvas-a-b-png`,
    // cut at 96 characters.
    const stem = (assetId || url).replace(/[^\w-]+/g, "-").slice(0, 96);
    const path = `inputs/${stem}.${extensionOf(source)}`;
    // A copy that cannot be written is no reason to stop: the original address is used instead.
    return (await hub.files.writeToPluginDir({ path, source }).catch(sdk.warn("copy failed")))?.url ?? url;
  }

  const source = followSourcePicture(hub, sdk, {
    pickFailed: "打开资源选择面板失败: ",
    unreadable: "多角度读不了这张图：",
    async deliver(resource) {
      const image_url = copies.get(resource.url) ?? (await persistInputResource(resource));
      copies.set(resource.url, image_url);
      sdk._dispatch("params:inject", { params: { image_url, image_path: resource.path } });
    },
  });

  /** One camera. */
  async function handleGenerateSubmit({ taskId, params, row }: Fields) {
    // Returns nothing, so a failed submission leaves `run` undefined and ends the handler below.
    const fail = (message: string, runId?: string) => {
      sdk._dispatch("generate:error", { taskId, runId, message });
      notify(message, "error");
    };
    const inputs = Object.fromEntries(INPUTS.map((name) => [name, asText(fieldsOf(params)[name])]));
    const run = await submitRun(hub, sdk, WORKFLOW, inputs, row as InRow).catch((error) =>
      fail(`多角度提交失败: ${reasonOf(error)}`),
    );
    if (!run) return;
    const { runId } = run;
    // Sent before the wait for the outcome, so the panel knows the run's id while it is still
    // working.
    sdk._dispatch("generate:start", { taskId, runId });
    notify("多角度任务已提交，正在生成新视角…");
    const envelope = await run.done;
    if (envelope.status !== "succeeded") return fail(`多角度生成失败：${envelope.error}`, runId);
    sdk._dispatch("generate:result", { taskId, runId, images: addressesOf(envelope) });
    notify("多角度完成：已生成新视角");
  }

  // Cancelling only tells the user that the run goes on; nothing is stopped.
  return {
    inject: source.inject,
    answers: {
      "image:request": source.pick,
      "generate:submit": handleGenerateSubmit,
      "generate:cancel": () => notify("多角度任务无法中途取消，仍会在后台继续生成", "warning"),
    },
  };
});
