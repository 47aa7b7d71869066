/*
 * Answers the panel's requests on the host's side, once boot has supplied the hub and the sdk. A
 * submit becomes a workflow run, whose course is told back as start, progress and result events;
 * requests for pictures or a script go straight to the inputs.
 */
import { type Fields, fieldsOf, reasonOf } from "../../common/values";
import { boot } from "../sdk/boot";
import { addressesOf, submitRun } from "../sdk/generation";
import { createInputs } from "./inputs";

const NSB_TOOL_ID = "r-avurirurad";
const NSB_DAG_ID = "528314069275138402";
const WORKFLOW = {
  dag_id: NSB_DAG_ID,
  asset_keys: [],
  placeholder: { prompt: "R-Avurirurad", model: NSB_TOOL_ID },
};
const HALF_WAY_MS = 5000;

void boot(NSB_TOOL_ID, "n-grids", (hub, sdk) => {
  const { notify } = sdk.ui;
  const inputs = createInputs(hub, sdk);

  async function handleGenerateSubmit({ taskId, params }: Fields) {
    // The taskId is spread last, so no payload can replace the id of the submit being answered.
    const tell = (event: string, payload: Fields = {}) =>
      sdk._dispatch(`generate:${event}`, { ...payload, taskId });
    // Returns nothing, which is why a failed submission leaves run undefined and ends the handler
    // below.
    const fail = (error: string) => {
      notify(error, "error");
      tell("result", { done: true, success: false, error });
    };
    const run = await submitRun(hub, sdk, WORKFLOW, fieldsOf(params)).catch((error) =>
      fail(`分镜提交失败：${reasonOf(error)}`),
    );
    if (!run) return;
    notify("分镜任务已提交，处理中…");
    tell("start");
    tell("progress", { progress: 5, message: "处理中…" });
    // The half-way mark comes from the clock, not from the run.
    const timer = setTimeout(() => tell("progress", { progress: 50, message: "生成中…" }), HALF_WAY_MS);
    const envelope = await run.done;
    // A run that ends within five seconds would otherwise fall back from 95 to 50 after its
    // result.
    clearTimeout(timer);
    if (envelope.status !== "succeeded") return fail(`分镜失败：${envelope.error}`);
    // The host has put it on the canvas, in the project where it was ordered.
    const images = addressesOf(envelope);
    tell("progress", { progress: 95, message: "即将完成…" });
    // A succeeded run can still carry an error; then this notice is left out, but the result still
    // reports success.
    if (!envelope.error) notify(`分镜完成：已放入画布 ${images.length} 张`);
    tell("result", { imageUrl: images[0], done: true, success: true });
  }

  return {
    inject: inputs.inject,
    answers: {
      "generate:submit": handleGenerateSubmit,
      "image:request": inputs.pickAndAppend,
      "script:request": inputs.pickScriptAndFill,
    },
  };
});
