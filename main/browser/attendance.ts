/*
 * Answers a web page's dialogs, file choosers and downloads in the name of its user. Each page
 * gets its own handlers, which ask `isShown` anew at every event, so the same page may be answered
 * by a dialog at one time and by a fixed reply at another.
 */
import { cutTo, reasonOf } from "../../common/values";
import type { Dialogs, PageEvents } from "../../host";
import type { OutboundPlaces } from "../workspace/outbound-paths";
import { pickedPaths } from "./page/upload-files";

export interface AttendanceOptions {
  dialogs: Pick<Dialogs, "message" | "pickFiles">;
  places: OutboundPlaces;
  /** Tells the user what was refused. */
  tell(message: string): void;
}

const LEAVES = { message: "要离开这个网页吗？没有保存的内容可能会丢失。", buttons: ["离开", "取消"] };
const RESUBMITS = {
  message: "重新提交表单？这个网页是提交表单后打开的，刷新会再提交一次，可能重复下单或付款。",
  buttons: ["重新提交", "取消"],
};

/** What a page asks of its user. One that nobody sees gets no answer, and no files. */
export const createAttendance =
  ({ dialogs, places, tell }: AttendanceOptions) =>
  (isShown: () => boolean): PageEvents => ({
    async asks({ type, message, url, signal }) {
      // A hidden page may be left without a question; whatever else it asks is answered with no.
      if (!isShown()) return type === "beforeunload";
      const own = { message: cutTo(message, 600), buttons: type === "alert" ? ["确定"] : ["确定", "取消"] };
      const pressed = await dialogs.message({
        title: `来自网页 ${URL.canParse(url) ? new URL(url).host : ""}`,
        ...(type === "beforeunload" ? LEAVES : type === "resubmit" ? RESUBMITS : own),
        signal,
      });
      // The first button is the one that agrees, so the order in each list of buttons matters.
      return pressed === 0;
    },
    async choosesFiles(multiple) {
      if (!isShown()) return [];
      try {
        const paths = await dialogs.pickFiles({ title: "选择要上传到网页的文件", multiple });
        return pickedPaths(paths, places);
      } catch (error) {
        // A refused path or a failed dialog becomes a message, and the page gets an empty choice
        // instead of an error.
        tell(reasonOf(error));
        return [];
      }
    },
    downloads() {
      if (isShown()) tell("内置浏览器不保存网页发起的下载；图片和视频请用左侧的「抓素材」");
    },
  });
