/*
 * Opens a dialog in which the user picks one person from their own portraits and the stock ones,
 * on behalf of another page. Both lists are read side by side and joined once; typing or choosing
 * a hair length filters that joined list again and repaints the grid. A press on a person has the
 * picture copied, closes the dialog and then hands the copy to the caller.
 */
import { HAIR_LENGTHS, type ListedPortrait } from "../../common/records/gallery";
import { asText, failureOf } from "../../common/values";
import { dataOf } from "../answer";
import { closeDialog, onPress, whileBusy } from "../shell/dialog-parts";
import { modalTitle, repaint } from "../shell/markup";
import { gridMarkup } from "./grid";
import type { PeopleDialog } from "./import";
import { stockPeople } from "./stock";

export interface ChoosePerson {
  title: string;
  /** Also by the length of their hair. */
  byHair?: boolean;
  /** Hears of the chosen one, with a copy of the picture in the media folder. */
  use(person: { id: string; name: string; src: string }): void;
}

/**
 * Missing fields join as empty text. Lower case here and in the typed word makes the search ignore
 * case.
 */
const wordsOf = ({ 标题, 发型名称, 分区, 检索 }: ListedPortrait) =>
  [标题, 发型名称, 分区, 检索].join(" ").toLowerCase();

function searchMarkup(byHair?: boolean): string {
  const words = byHair ? "搜索人物名称 / 发长 / 风格..." : "搜索人物名称 / 用途...";
  // The empty first value means no limit on hair length; the filter skips the hair test when it is
  // chosen.
  const options = ["", ...HAIR_LENGTHS].map(
    (length) => `<option value="${length}">${length || "全部发长"}</option>`,
  );
  const hair = byHair ? `<select class="input" aria-label="发长">${options.join("")}</select>` : "";
  return `<div class="person-search"><input class="input" type="search" placeholder="${words}" aria-label="搜索人物" />${hair}</div>`;
}

const NOBODY = `<p class="empty">未匹配到人物，可先去侧边栏「人物库」导入自定义人像。</p>`;

/** Lets the user choose somebody for another page. */
export async function openChoice({ shell, gallery }: PeopleDialog, { title, byHair, use }: ChoosePerson) {
  const failed = (error: unknown) => shell.showToast(asText(failureOf(error).message), "alert");
  // The catch sits on the own list alone: when that cannot be read, the failure is told and the
  // stock people are still offered.
  const [own, stock] = await Promise.all([
    dataOf(gallery.listCustomPortraits(), "读取自定义人物库失败").catch((error) => {
      failed(error);
      return [];
    }),
    stockPeople(),
  ]);
  const people = [...own, ...stock];
  const dialog = shell.openModal(
    `${modalTitle(title, "users")}${
      people.length > 0
        ? `${searchMarkup(byHair)}<div class="person-grid"></div>`
        : `<p class="empty">当前没有预置人物缩略图，你可以点击下方打开「人物库」创建或挑选角色后再带入画布。</p>`
    }<div class="modal-actions"><button class="button quiet modal-aside" type="button" data-open-page>打开人物库页</button>` +
      `<button class="button" type="button" data-close-modal>关闭</button></div>`,
    { wide: true },
  );
  if (!dialog) return;
  // Either may be null: without people there is no search field, and without byHair there is no
  // select.
  const [search, hair] = [dialog.querySelector("input"), dialog.querySelector("select")];
  const paint = () => {
    const word = search?.value.trim().toLowerCase() ?? "";
    // An empty word is contained in any text, so it matches everybody. With 黑发 and 短发, a person
    // needs 黑发 somewhere in the joined text and exactly 短发 as the length.
    const found = people.filter(
      (person) => wordsOf(person).includes(word) && (!hair?.value || person.发长 === hair.value),
    );
    repaint(dialog.querySelector(".person-grid"), gridMarkup(found, shell.isNsfwUnlocked()) || NOBODY);
  };
  search?.addEventListener("input", paint);
  hair?.addEventListener("change", paint);
  paint();
  onPress(dialog, "data-open-page", () => {
    shell.closeModal();
    shell.navigate("characters");
  });
  onPress(dialog, "data-person", (id, button) =>
    whileBusy(button, async () => {
      try {
        const copy = await dataOf(gallery.copyCustomPortrait({ id }), "图片没有取到，请重试");
        // Closing the dialog while the copy is being made withdraws the choice, so the caller
        // hears nothing.
        if (!dialog.isConnected) return;
        closeDialog(shell, dialog);
        use({ id, name: copy.title, src: copy.mediaUrl });
      } catch (error) {
        failed(error);
      }
    }),
  );
}
