import {
  normalizePlatform,
  normalizeTagTokenList,
  type Platform,
  type PlatformTable,
} from "../../../common/platforms";
import type { PublishPostRequest, SubmitMode } from "../../../common/records/browser";
import { asText, cutTo } from "../../../common/values";
import type { OutboundPlaces } from "../../workspace/outbound-paths";
import { inferUploadAcceptKind, resolveUploadFiles } from "../page/upload-files";
import { TITLE_RULES, TOPIC_LIMITS } from "./signs";

export interface Draft {
  platform: Platform;
  postType: "video" | "image";
  files: string[];
  /** Empty where the site would refuse it: it leads the content then. */
  title: string;
  content: string;
  /** Each with its "#". */
  tags: string[];
  submitMode: SubmitMode;
  aiGenerated: boolean;
}

/** Models write the topics under the content and list them, too. An address may hold a "#", and a sentence go on after one. */
const OWN_TOPICS = /(?<![\w/])(?:\s*#[^\s#\p{P}]+#?)+\s*$/u;

/** The post as it will be typed; fails for what no platform would take. */
export function normalizeDraft(
  request: PublishPostRequest,
  platforms: PlatformTable,
  places: OutboundPlaces,
): Draft {
  const platform = platforms[normalizePlatform(request.platform)];
  const files = resolveUploadFiles(request.files, places).map(({ filePath }) => filePath);
  const postType = inferUploadAcceptKind(files);
  if (postType !== "video" && postType !== "image") {
    throw new Error("一条作品只能是一个视频或一组图片，不能混用，也不能带其它文件");
  }
  if (postType === "video" && files.length > 1) throw new Error("一条作品只能带一个视频");
  if (request.postType && request.postType !== postType) {
    throw new Error(`作品类型是 ${request.postType}，但素材是${postType === "video" ? "视频" : "图片"}`);
  }
  const title = cutTo(asText(request.title).replace(/\s+/g, " ").trim(), platform.titleLimit).trim();
  if (!title) throw new Error("请填写作品标题");
  const content = asText(request.content).replace(/\r\n?/g, "\n").trim();
  const [topics = ""] = OWN_TOPICS.exec(content) ?? [];
  const text = content.replace(OWN_TOPICS, "");
  const written = `${title}\n${text}`.match(/(?<![\w/])#[^\s#\p{P}]+/gu)?.length ?? 0;
  const limit = TOPIC_LIMITS[platform.id];
  const rules = TITLE_RULES[platform.id];
  const allowed = rules ? title.replace(rules.refused, " ").trim() : title;
  const isRefused = rules && allowed.replaceAll(" ", "").length < rules.least;
  return {
    platform,
    postType,
    files,
    title: isRefused ? "" : allowed,
    content: isRefused ? [title, text].filter(Boolean).join("\n") : text,
    tags: normalizeTagTokenList([topics, request.tags].flat())
      .slice(0, limit && Math.max(0, limit - written))
      .map((tag) => `#${tag}`),
    submitMode:
      request.submitMode === "draft" || request.submitMode === "direct" ? request.submitMode : "preview",
    aiGenerated: request.aiGenerated === true,
  };
}
