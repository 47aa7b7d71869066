/*
 * Lists the file inputs of a page and fills one of them through the debugging protocol. An upload
 * resolves its files, picks the tab, scans the page for inputs, chooses one and hands its
 * reference to `setFiles`. Success is judged by the names that the input itself reports, not by
 * the command having run. Most refusals carry the inputs that were found, so that the caller can
 * choose another.
 */
import type { FileInputList, UploadFilesRequest, UploadFilesResult } from "../../../common/records/browser";
import { reasonOf, trimmedText } from "../../../common/values";
import type { WebPage } from "../../../host";
import type { BrowserCore } from "../core";
import { ignore, refused } from "../outcomes";
import { NO_PAGE, noSuchTab } from "../tabs";
import { chooseFileInput, fileInputAt, scanFileInputs } from "./file-inputs";
import { inPage, runIn } from "./kit";
import { inferUploadAcceptKind, resolveUploadFiles, type UploadLimits } from "./upload-files";

const NO_INPUT =
  '当前页面暂未发现文件上传控件（<input type="file">）。请先用 browser_act 进入上传/发布页面或点开上传区域后再重试。';

/** Many pages empty the input as soon as they have heard of its files, so the names are noted before they hear. */
const NOTE_FILES = `function () {
  const root = this.getRootNode();
  const note = (event) => {
    if (event.target === this) this.given = [...this.files].map((file) => file.name);
  };
  this.given = [];
  (root.defaultView ?? root).addEventListener("input", note, { capture: true, once: true });
}`;
/**
 * An input that still holds files answers for itself; an emptied one answers with the names noted
 * by the listener. Both are empty when nothing arrived.
 */
const READ_FILES =
  "function () { return this.files.length ? [...this.files].map((file) => file.name) : this.given; }";

/** Answers the names of the files that the input got. */
async function setFiles(page: WebPage, objectId: string, files: string[]): Promise<string[]> {
  // The function runs with the element as `this`, and its result comes back as a value, not as a
  // reference.
  const callOn = (functionDeclaration: string) =>
    page.send<{ result: { value?: string[] } }>("Runtime.callFunctionOn", {
      objectId,
      functionDeclaration,
      returnByValue: true,
    });
  try {
    // Has to come before the files are set, as their `input` event is heard only once. The
    // listener sits on the window, or on the shadow root, in the capture phase, ahead of handlers
    // on the input itself.
    await callOn(NOTE_FILES);
    await page.send("DOM.setFileInputFiles", { files, objectId }, 15_000);
    return (await callOn(READ_FILES)).result.value ?? [];
  } finally {
    // The reference is given up here, so callers cannot use `objectId` afterwards. It is not
    // awaited and its failure is ignored, as neither may delay or replace the result of the
    // upload.
    page.send("Runtime.releaseObject", { objectId }, 3000).catch(ignore);
  }
}

export type Uploads = ReturnType<typeof createUploads>;

/** Puts files into a page's file input without a file dialog. */
export function createUploads({ tabs, places }: BrowserCore) {
  async function listFileInputs({ tabId = "" } = {}): Promise<FileInputList> {
    try {
      const tab = tabs.find(tabId);
      if (!tab) throw new Error(NO_PAGE);
      const { inputs } = await runIn(await tabs.pageOf(tab), scanFileInputs, "");
      return { ok: true, url: tab.url, title: tab.title, count: inputs.length, inputs };
    } catch (error) {
      // Keeps `count` and `inputs` present, so a failed listing can be read like an empty one.
      return { ...refused(reasonOf(error) || "扫描上传控件失败"), count: 0, inputs: [] };
    }
  }

  /** A refused file and a command that fails are thrown. */
  async function uploadFilesToInput(
    request: UploadFilesRequest,
    limits?: UploadLimits,
  ): Promise<UploadFilesResult> {
    // Comes first, so that a refused file throws before any tab is touched.
    const files = resolveUploadFiles(request.files, places, limits);
    const paths = files.map(({ filePath }) => filePath);
    // Another tab may be another site, or another account.
    const tab = request.tabId ? tabs.byId(request.tabId) : tabs.getActiveTab();
    // A tab that was named but is gone is reported as such; the active one does not take its
    // place.
    if (!tab) return refused(request.tabId ? noSuchTab(request.tabId) : NO_PAGE);
    const page = await tabs.pageOf(tab);
    const selector = trimmedText(request.selector);

    const { inputs, matching, selectorError } = await runIn(page, scanFileInputs, selector);
    const refuse = (error: string) => ({ ok: false, error, inputs });
    if (selectorError) return refuse(`上传控件选择器无效：${selectorError}`);
    if (inputs.length === 0) return refuse(NO_INPUT);
    // The kind comes from `request.accept` if that names one, else from the extensions: two ".mp4"
    // files look for a video input, a mixed list for no special kind.
    const matchedInput = chooseFileInput(
      matching,
      inferUploadAcceptKind(paths, request.accept),
      request.index,
    );
    if (!matchedInput) {
      return refuse(selector ? `未找到匹配选择器 ${selector} 的文件上传控件` : "未匹配到可用的文件上传控件");
    }
    // Refused as a whole: three files for a single input are not cut down to the first.
    if (files.length > 1 && !matchedInput.multiple) {
      return refuse(
        `目标上传控件仅支持单文件上传（multiple=false），当前传入了 ${files.length} 个文件，请改为只传 1 个文件`,
      );
    }
    // The scan answers only data, so the element is looked up again by its `idx`. The page may
    // have changed in between, hence the check for nothing found.
    const element = await page.reference(inPage(fileInputAt, matchedInput.idx));
    if (!element) return refuse('未能定位目标 <input type="file"> 元素');

    // These names can be fewer than the files sent, so `inputCount` and `uploaded` are reported
    // apart.
    const inputNames = await setFiles(page, element, paths);
    return {
      ok: inputNames.length > 0,
      ...(inputNames.length === 0 && { error: "浏览器未能将文件写入上传控件，请确认控件未被禁用" }),
      url: tab.url,
      title: tab.title,
      inputNames,
      matchedInput,
      inputs,
      uploaded: files.map(({ fileName, bytes }) => ({ fileName, bytes })),
      inputCount: inputNames.length,
      totalInputs: inputs.length,
    };
  }

  return { listFileInputs, uploadFilesToInput };
}
