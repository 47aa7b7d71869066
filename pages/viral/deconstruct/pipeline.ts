/*
 * Brings a video in from a local path or a link and carries it through to a template, writing each
 * result into the shared state as it is reached. A run downloads first if the study in hand does
 * not fit the link, then probes, splits and transcribes, runs the deep analysis if asked, and has
 * the template built. `state.progress` is both the bar and the lock against a second job. A failed
 * split or build ends the run, while failed speech or deep analysis only leaves a note.
 */
import { failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import { friendlyMessage } from "../../friendly-message";
import { importPaths } from "../files";
import type { Workshop } from "../workshop";
import type { DeconstructState, Study } from "./state";

/** How a video comes in, and becomes a template. */
export function createPipeline(workshop: Workshop, state: DeconstructState) {
  const { shell, bridge, render, toast, warn, fail } = workshop;
  const { videoTools } = bridge;
  let reverseJob = "";

  /** The bar never goes back: the deep analysis fills nearly all of it. */
  function tell(percent: number, text = "") {
    // With the bar at 62, a report of 0.3 gives 30 and leaves it there; 0.9 moves it to 90, and
    // the later step at 86 keeps 90.
    state.progress = { percent: Math.max(percent, state.progress?.percent ?? 0), text };
    render();
  }

  videoTools.onReverseProgress(({ jobId, stage, percent = 0 }) => {
    // A late report must not set progress again after the job has ended, as nothing would then
    // clear it and the buttons would stay locked.
    if (jobId !== reverseJob || !state.progress) return;
    tell(Math.min(96, Math.round(percent * 100)), `diz-ozodo 取证中：${stage}`);
  });

  /** One at a time; what was reached before a failure stays. */
  async function busy(otherwise: string, work: () => Promise<unknown>) {
    if (state.progress) return;
    state.error = "";
    // Takes the lock. Nothing is awaited since the check above, so two quick presses cannot both
    // pass.
    tell(10);
    try {
      await work();
    } catch (error) {
      state.error = fail(error, otherwise);
    }
    // Reached after a failure too. Clearing it also lets the next bar start at 10 instead of where
    // this one stopped.
    state.progress = undefined;
    render();
  }

  async function importVideo([path]: string[]) {
    if (!path) return;
    await busy("导入失败", async () => {
      tell(15, "正在导入本地视频...");
      const [file] = await importPaths(workshop, "video", [path], "导入视频失败");
      if (!file) throw new Error("导入的文件不是有效的视频");
      // Facts are optional here: on failure they stay 0, and the analysis probes again.
      const facts = await dataOf(videoTools.probe({ url: file.src }), "").catch(() => undefined);
      const { durationSec = 0, width = 0, height = 0 } = facts ?? {};
      const title = file.name.replace(/\.[^.]*$/, "") || "本地参考视频";
      const origin = { platform: "local", sourceUrl: "", rawInput: "" };
      state.study = { video: { mediaUrl: file.src, title, durationSec, width, height, ...origin } };
      // With no link left, the next run takes this study instead of downloading.
      state.urlInput = "";
      toast("本地视频已导入，可点击一键拆解");
    });
  }

  async function download(link: string): Promise<Study> {
    state.study = undefined;
    tell(18, "1/5 正在解析分享链接并下载视频…");
    const got = await dataOf(bridge.media.download({ url: link }), "视频解析或下载失败，可尝试选择本地视频");
    if (got.kind === "image" || got.images?.length)
      throw new Error("该链接是图文作品，请使用视频链接或本地视频。");
    if (!got.mediaUrl) throw new Error("未获取到可播放的视频，可尝试选择本地视频。");
    const told = {
      title: got.title || "参考爆款视频",
      platform: got.platform || "social",
      sourceUrl: got.sourceUrl || link,
    };
    state.study = {
      video: {
        ...told,
        mediaUrl: got.mediaUrl,
        durationSec: got.durationSec ?? 0,
        width: 0,
        height: 0,
        rawInput: link,
      },
    };
    return state.study;
  }

  async function analyse(study: Study) {
    const { video } = study;
    // Fixed for the whole run, even if the video is enlarged meanwhile.
    const url = video.mediaUrl;
    const notes: string[] = [];
    /** The template is made without it, and the user is told so. */
    const without = (what: string) => (error: unknown) => {
      if (failureOf(error).code !== "NO_AUDIO") notes.push(`${what}：${friendlyMessage(error)}`);
      return undefined;
    };
    tell(38, "2/5 正在切镜抽帧并识别人物/商品/场景...");
    // A file that cannot be split must not be paid for as speech.
    const facts = await dataOf(videoTools.probe({ url }), "切镜与识景失败");
    if (!facts.width) throw new Error("这个文件没有画面，请换一条视频");
    // The split's answer is opened only after the transcript has been kept, so if it tells of a
    // failure, the next run need not transcribe again.
    const [splitting, transcript] = await Promise.all([
      videoTools.splitAll({ url, maxShots: 10, withDescribe: true }),
      study.transcript ?? dataOf(videoTools.transcribe({ url }), "转写失败").catch(without("没有台词")),
    ]);
    study.transcript = transcript;
    const split = await dataOf(Promise.resolve(splitting), "切镜与识景失败");
    Object.assign(study, { split, notes });
    Object.assign(video, {
      durationSec: split.durationSec || video.durationSec,
      width: split.width,
      height: split.height,
    });

    function investigate() {
      tell(62, "3/5 正在运行 diz-ozodo 深度拍摄取证...");
      // Set before the call, so that the first reports already match.
      reverseJob = `viral-${crypto.randomUUID()}`;
      return dataOf(videoTools.reverse({ url, jobId: reverseJob }), "逆向失败").catch(
        without("没有取证结论"),
      );
    }
    // Read only now, so a change of the option during the split still counts.
    const reverseResult = state.withReverse ? await investigate() : undefined;
    if (reverseResult?.review.reason) notes.push(reverseResult.review.reason);

    tell(86, "4/5 正在对齐时间轴并提炼爆款结构...");
    const { title, sourceUrl, durationSec } = video;
    const found = { splitResult: split, transcriptResult: transcript, reverseResult };
    const template = await dataOf(
      bridge.viralStudio.buildTemplate({
        title,
        sourceUrl,
        durationSec,
        ...found,
        useLlm: state.withAiEnrich,
      }),
      "结构化拆解失败",
    );
    // It may have been enlarged meanwhile.
    study.template = { ...template, localVideoUrl: video.mediaUrl };
    // Without a model, the cast is only numbered.
    if (split.model) toast("视频拆解完成，可直接存入私有库或换品复刻");
    else warn(split.note);
  }

  async function runDeconstructPipeline({ onlyDownload = false } = {}) {
    // Taken before the login, which may wait; later typing does not alter this run.
    const [link, known] = [state.urlInput.trim(), state.study];
    if (!link && !known) return warn("请先粘贴分享链接/口令，或导入本地视频");
    if (!onlyDownload && !(await shell.requireModelLogin())) return;
    await busy("拆解失败", async () => {
      // An imported file with an empty field, or the same link again, keeps the known study and
      // its transcript. A different link is downloaded.
      const study = known && (!link || link === known.video.rawInput) ? known : await download(link);
      return onlyDownload ? toast("无水印原片已下载到本地") : analyse(study);
    });
  }

  return { importVideo, runDeconstructPipeline };
}
