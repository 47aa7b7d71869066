/*
 * Wires the tab in which a reference video is taken apart into a template. The pipeline, the
 * markup and the handlers here share one state object: the pipeline fills it, the markup draws it,
 * and the handlers edit it in place. Buttons that work on the video in hand go through one
 * wrapper, which takes the study at the press, reports a failure and draws again. A finished
 * template leaves through the callbacks in `others`, either to the library or to the studio. A
 * link from outside comes in through openDeconstructUrl, which also starts the run.
 */
import type { ViralTemplate } from "../../../common/records/viral";
import { dataOf } from "../../answer";
import { copyPlainText } from "../../shell/clipboard";
import { pickPaths } from "../files";
import { writeShot } from "../studio/segment";
import { placeOnCanvas } from "../to-canvas";
import type { Tab, TemplateTaker, Workshop } from "../workshop";
import { deconstructMarkup } from "./markup";
import { createPipeline } from "./pipeline";
import type { DeconstructState, Study } from "./state";

/** A reference video is taken apart into a template. */
export function createDeconstructTab(
  workshop: Workshop,
  others: TemplateTaker & { saved(template: ViralTemplate): void },
) {
  const { bridge, render, toast, warn, fail } = workshop;
  // The pipeline keeps a reference to this very object, so change its fields and never replace it.
  const state: DeconstructState = { urlInput: "", withAiEnrich: true, withReverse: false, error: "" };
  const { importVideo, runDeconstructPipeline } = createPipeline(workshop, state);
  /** The title of a template whose source is being taken apart, and its link. */
  let brief = { url: "", title: "" };

  /** Works on the study that is shown at the press, whichever is shown when it ends. */
  const onStudy = (otherwise: string, work: (study: Study) => unknown) => async () => {
    try {
      if (state.study) await work(state.study);
    } catch (error) {
      // Only a toast: `state.error`, which the input panel shows, is left to the pipeline.
      fail(error, otherwise);
    }
    // The press itself is drawn before asynchronous work has ended, so its result needs this
    // second drawing.
    render();
  };

  // Throws on failure and so relies on onStudy to report it; a canceled dialog ends without a
  // word.
  async function exportFile(url: string, fileName: string, done: string) {
    const answer = await bridge.media.export({ url, fileName });
    if (answer.ok) toast(`${done}：${answer.data.name}`);
    else if (!answer.canceled) throw new Error(answer.error?.message || "导出失败");
  }

  async function upscale(study: Study) {
    toast("正在用本机 ffmpeg 放大画质...");
    const { mediaUrl, width, height } = await dataOf(
      bridge.videoTools.upscale({ url: study.video.mediaUrl, factor: 2 }),
      "画质放大失败",
    );
    // A download or an import puts a new study object in place, so comparing identity is enough to
    // notice the change.
    if (state.study !== study) return warn("参考视频已更换，放大的结果没有套用");
    Object.assign(study.video, { mediaUrl, width, height });
    // The template carries its own address of the video and would otherwise go on naming the
    // smaller file.
    if (study.template) study.template.localVideoUrl = mediaUrl;
    toast("2x 画质增强完成");
  }

  function recreate({ video }: Study) {
    const node = placeOnCanvas(workshop, "video", {
      title: video.title || "参考爆款视频",
      src: video.mediaUrl,
      status: "ready",
    });
    if (!node) return;
    toast("已打开画布并展开 Plevik 复刻泳道");
    // Returned so that onStudy waits for it and reports a rejection.
    return window.canvasDemo!.plevik.start(node.id);
  }

  // The template is looked up at each input, and without one the edit is dropped. Changing it in
  // place means that saving or using it later includes the edits.
  const editing =
    (change: (template: ViralTemplate, value: string, at: number) => unknown) =>
    (value: string, at: number) =>
      state.study?.template && change(state.study.template, value, at);

  const tab: Tab = {
    markup: () => deconstructMarkup(state, others.isTaking),
    dropped: importVideo,
    fields: {
      url: (value) => (state.urlInput = value),
      enrich: (on) => (state.withAiEnrich = !!on),
      reverse: (on) => (state.withReverse = !!on),
      title: editing((template, title) => Object.assign(template, { title })),
      pain: editing((template, painPoint) => Object.assign(template, { painPoint })),
      visual: editing(({ shots }, visual, at) => writeShot(shots[at], "visual", visual)),
      spoken: editing(({ shots }, spoken, at) => writeShot(shots[at], "spoken", spoken)),
    },
    actions: {
      run: () => runDeconstructPipeline(),
      download: () => runDeconstructPipeline({ onlyDownload: true }),
      // The second handler covers only the picker, since importVideo reports its own failures. A
      // canceled choice gives an empty list, which importVideo ignores.
      pick: () =>
        pickPaths(workshop, "video", "选择要拆解的本地视频").then(importVideo, (error) =>
          fail(error, "打开文件选择框失败"),
        ),
      export: onStudy("导出失败", ({ video }) =>
        exportFile(video.mediaUrl, `${video.title || "viral-video"}.mp4`, "视频已导出"),
      ),
      sound: onStudy("提取音频失败", async ({ video }) => {
        const sound = await dataOf(
          bridge.videoTools.audio({ url: video.mediaUrl, quality: "media" }),
          "分离音频失败",
        );
        await exportFile(sound.mediaUrl, `${video.title || "audio"}.m4a`, "原声音频已导出");
      }),
      upscale: onStudy("放大失败", upscale),
      recreate: onStudy("没能展开到画布", recreate),
      copy: onStudy("复制失败", async ({ transcript }) =>
        (await copyPlainText(transcript?.text)) ? toast("已复制转写台词") : warn("复制失败"),
      ),
      save: onStudy("保存失败", async ({ template }) => {
        if (!template) return;
        // The library receives the record that the store answered, not the draft that can still be
        // edited here.
        others.saved(await dataOf(bridge.viralStudio.saveCustom(template), "保存私有库失败"));
        toast("已存入「我的私有拆解库」");
      }),
      use: onStudy(
        "没能带入合成台",
        ({ template }) => template && others.applyTemplate(template, "已将拆解模板与原片带入合成台"),
      ),
    },
  };

  return {
    ...tab,
    // The title holds only while the field still has the link it came with; typing another or
    // importing a file ends it.
    studied: () => (brief.url === state.urlInput ? brief.title : ""),
    openDeconstructUrl(url: string, title: string) {
      // Checked before anything is changed: a second run would be ignored, yet the link and title
      // would already be those of the new video.
      if (state.progress) return warn("请先等当前视频拆解完成。");
      brief = { url: url.trim(), title };
      state.urlInput = brief.url;
      workshop.enterWorkshop("deconstruct");
      void runDeconstructPipeline();
    },
  };
}
