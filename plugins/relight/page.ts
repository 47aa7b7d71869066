/*
 * Connects the relight page to the host: it passes a chosen picture to the page and turns a submit
 * into one or more workflow runs. A submit first reports how many runs were accepted, then waits
 * for all of them and reports the outcome. Refused submissions and failed runs are counted apart.
 */
import { asText, clamp, type Fields, fieldsOf, reasonOf } from "../../common/values";
import { boot } from "../sdk/boot";
import { submitRun } from "../sdk/generation";
import { fetchPicture } from "../sdk/pictures";
import { followSourcePicture } from "../sdk/source-picture";

const RELIGHT_DAG_ID = "639425170386249513";
const WORKFLOW = {
  dag_id: RELIGHT_DAG_ID,
  asset_keys: ["relight_image_v4"],
  placeholder: { prompt: "Relight", model: "relight_image_v4" },
};

void boot("relight", "relight", (hub, sdk) => {
  const { notify } = sdk.ui;
  const source = followSourcePicture(hub, sdk, {
    pickFailed: "资源选取失败：",
    unreadable: "图片注入失败：",
    async deliver({ url }) {
      // A web picture can be sent on, but not read here.
      if (!url.startsWith("https:")) await fetchPicture(url);
      sdk._dispatch("params:inject", { input_img: url });
    },
  });

  /** Each picture is a run of its own, with its own card. */
  async function handleGenerateSubmit({ params }: Fields) {
    const { generate_count, ...inputs } = fieldsOf(params);
    // Between 1 and 5 runs: "3" gives 3, "9" gives 5, and "0" or text that is no number gives 1.
    const count = clamp(Number.parseInt(asText(generate_count), 10) || 1, 1, 5);
    // allSettled lets the accepted runs go on when others are refused; Promise.all would lose them
    // at the first refusal.
    const slots = await Promise.allSettled(
      Array.from({ length: count }, (_, at) => submitRun(hub, sdk, WORKFLOW, inputs, { at, of: count })),
    );
    const runs = slots.flatMap((slot) => (slot.status === "fulfilled" ? slot.value : []));
    const refusal = slots.find((slot) => slot.status === "rejected");
    if (runs.length === 0) return notify(`Relight 提交失败: ${reasonOf(refusal?.reason)}`, "error");
    if (refusal) notify(`Relight 提交部分失败: ${runs.length}/${count} 已入队`, "warning");
    else notify(`Relight 已提交 ${count} 个任务，处理中…`);

    // Runs that were refused are not in `runs`, so the final counts cover accepted ones only: 4
    // wanted, 1 refused and 1 failed gives 2 made and 1 failure.
    const failures = (await Promise.all(runs.map(({ done }) => done))).filter(
      ({ status }) => status !== "succeeded",
    );
    const made = runs.length - failures.length;
    // Several failures may have different reasons; the notice names the first.
    const reason = failures[0]?.error;
    if (failures.length === 0) notify(`Relight 完成：生成 ${made} 张`);
    else if (made > 0)
      notify(`Relight 部分完成：${made} 成功 / ${failures.length} 失败：${reason}`, "warning");
    else notify(`Relight 失败：${failures.length} 个任务均未成功：${reason}`, "error");
  }

  return {
    inject: source.inject,
    answers: { "image:request": source.pick, "generate:submit": handleGenerateSubmit },
  };
});
