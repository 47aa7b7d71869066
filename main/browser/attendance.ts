import { cutTo, reasonOf } from "../../common/values";
import type { Dialogs, PageEvents } from "../../host";
import type { OutboundPlaces } from "../workspace/outbound-paths";
import { resolveUploadFilePath } from "./page/upload-files";

export interface AttendanceOptions {
  dialogs: Pick<Dialogs, "message" | "pickFiles">;
  places: OutboundPlaces;
  /** Tells the user what was refused. */
  tell(message: string): void;
}

/** What a page asks of its user. One that nobody sees gets no answer, and no files. */
export const createAttendance =
  ({ dialogs, places, tell }: AttendanceOptions) =>
  (isShown: () => boolean): PageEvents => ({
    async asks({ type, message, url, signal }) {
      const leaves = type === "beforeunload";
      if (!isShown()) return leaves;
      const pressed = await dialogs.message({
        title: `来自网页 ${URL.canParse(url) ? new URL(url).host : ""}`,
        message: leaves ? "要离开这个网页吗？没有保存的内容可能会丢失。" : cutTo(message, 600),
        buttons: type === "alert" ? ["确定"] : [leaves ? "离开" : "确定", "取消"],
        signal,
      });
      return pressed === 0;
    },
    async choosesFiles(multiple) {
      if (!isShown()) return [];
      try {
        const paths = await dialogs.pickFiles({ title: "选择要上传到网页的文件", multiple });
        // How large a film may be that somebody chooses in the page's own dialog is for the site to say.
        return paths.map((path) => resolveUploadFilePath(path, places, Infinity).filePath);
      } catch (error) {
        tell(reasonOf(error));
        return [];
      }
    },
    downloads() {
      if (isShown()) tell("内置浏览器不保存网页发起的下载；图片和视频请用左侧的「抓素材」");
    },
  });
