/*
 * Turns a template taken from a source video into studio segments and puts them on the desk. It
 * plans parts that fit the current model's duration range, cuts the source into matching clips
 * where they can be used, builds one segment for each part, and saves them all before showing the
 * first. Parts and clips are paired by index from start to end. A failed cut does not stop the
 * work: the segments are still made, and a warning takes the place of the success message.
 */
import { planSourceSegments, type SourceSegment } from "../../../common/planning/replicate/source-segments";
import type { TemplateShot, ViralTemplate } from "../../../common/records/viral";
import { LANG_NAMES } from "../../../common/records/viral-names";
import { asText, failureOf } from "../../../common/values";
import { dataOf } from "../../answer";
import type { TemplateTaker, Workshop } from "../workshop";
import type { Desk } from "./desk";
import { capsOf } from "./request";
import { buildCopyTextFromShots, emptyScript, newId, type Segment, type SegmentData } from "./segment";
import { read } from "./stored";

type Part = SourceSegment<TemplateShot>;

/** One segment for each part of the template, each with the materials and settings of `base`. */
function segmentsOf(template: ViralTemplate, parts: Part[], cuts: string[], base: SegmentData): Segment[] {
  const isDomestic = template.market === "cn" || template.regionGroup === "domestic";
  // Only the part before the region is kept: `pt-BR` and `pt_BR` both become `pt`.
  const [spoken] = (template.lang || (isDomestic ? "zh" : "en")).toLowerCase().split(/[-_]/);
  // The stored language is tried first, then the template's. A code that LANG_NAMES lacks is
  // passed over, and `en` is the last resort.
  const language = [asText(read("language")), spoken].find((code) => LANG_NAMES.has(code)) ?? "en";
  const groupId = newId("group");
  const isWhole = parts.length === 1;
  return parts.map(({ seconds, sourceStart: start, sourceEnd: end, shots: timed }, index) => {
    const shots = timed.map((shot) => ({
      ...shot,
      visual: shot.visual ?? "",
      camera: shot.camera ?? "",
      own: shot.own === true,
    }));
    // A single part uses the whole source video. Otherwise each part takes the clip at its index,
    // and an empty `cuts` leaves an empty URL, which also turns `useRefVideo` off below.
    const localVideoUrl = (isWhole ? template.localVideoUrl : cuts[index]) ?? "";
    // The order of the spreads matters: the blank script overrides what `base` holds, and the
    // fields after it override both.
    const data: SegmentData = {
      ...base,
      ...emptyScript(),
      language,
      shots,
      template: {
        ...template,
        ...(!isWhole && { promptZh: "", promptEn: "" }),
        durationSec: seconds,
        shots,
        localVideoUrl,
      },
      marketMode: isDomestic ? "cn_douyin" : "global_tiktok",
      sourceSegment: { groupId, index, count: parts.length, start, end },
      videoSeconds: seconds,
      shotsChanged: true,
      audioScript: buildCopyTextFromShots(shots),
      useRefVideo: !!localVideoUrl && !!capsOf(base).maxRefVideos,
    };
    // The JSON round trip gives each segment its own copy of the nested objects, so an edit to one
    // does not reach its siblings through `base` or `template`.
    return { id: newId("seg"), data: JSON.parse(JSON.stringify(data)), submittedSignature: "" };
  });
}

export function createTemplateTaker(
  { bridge, toast, warn, fail, openWorkshopTask }: Workshop,
  desk: Desk,
): TemplateTaker {
  let taken = "";

  async function cutSource(url: string, parts: Part[]): Promise<string[]> {
    const segments = parts.map(({ sourceStart: start, sourceEnd: end }) => ({ start, end }));
    // Character transfer takes over the source's sound.
    const slicing = bridge.videoTools.slice({ url, segments, label: "workshop-ref", keepAudio: true });
    const { clips } = await dataOf(slicing, "裁切原片参考失败");
    // Too few clips would leave some parts without a partner at their index, so this counts as a
    // failure of the whole cut.
    if (clips.length < parts.length) throw new Error("未能裁出全部原片参考");
    return clips.map(({ mediaUrl }) => mediaUrl);
  }

  async function applyTemplateToStudio(given: ViralTemplate, done: string) {
    if (desk.isBusy("batch", "source", "submit")) return warn("请等待合成台的当前操作完成后再带入模板。");
    const template = structuredClone(given);
    const { duration, maxRefVideos } = capsOf(desk.state.current.data);
    let parts: Part[];
    try {
      parts = planSourceSegments({
        shots: template.shots,
        durationSec: template.durationSec,
        durationRange: duration,
      });
    } catch (error) {
      return void fail(error, "无法按当前模型的时长规划原片。");
    }
    if (parts.length === 0) return warn("没有读到原片时长或镜头，请先拆解原片。");

    let cuts: string[] = [];
    let trouble = "";
    const { localVideoUrl } = template;
    if (localVideoUrl && parts.length > 1 && maxRefVideos) {
      taken = template.id;
      toast("正在裁切原片参考…");
      try {
        cuts = await desk.during("source", () => cutSource(localVideoUrl, parts));
      } catch (error) {
        trouble = `${failureOf(error).message || "本次未取得原片切片"}，已按原片分镜创建草稿，可使用商品和人物参考图。`;
      }
    }
    const segments = segmentsOf(template, parts, cuts, desk.state.current.data);
    // `state.saved` is read only after `putAside` has run. If either call fails, the desk stays on
    // the segment it was showing.
    if (!desk.putAside() || !desk.saveSegments([...desk.state.saved, ...segments])) return;
    desk.show(segments[0]);
    openWorkshopTask("studio");
    if (trouble) warn(trouble);
    else toast(done);
  }

  return {
    applyTemplate: applyTemplateToStudio,
    // `taken` is not cleared when cutting ends, so the busy check is needed as well.
    isTaking: ({ id }) => desk.isBusy("source") && id === taken,
  };
}
