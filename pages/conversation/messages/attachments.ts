import { escapeHtml } from "../../markup";
import { attachmentPicture } from "../attachments/chips";
import type { ChatAttachment, UserEntry } from "../records";

type Shown = Partial<ChatAttachment>;
type Sent = Pick<UserEntry, "attachments" | "mentions">;

/** As they were sent; a picture's inline data is not stored with the project, its own address is. */
function shownAttachments({ attachments = [], mentions = [] }: Sent): Shown[] {
  if (attachments.length === 0) return mentions;
  return attachments.map((sent) => {
    const own = mentions.find(({ id }) => id && id === sent.id);
    return { ...sent, src: own?.src || sent.src, poster: own?.poster || sent.poster };
  });
}

/** What went along with a message or an answer of the user. */
export function attachmentRow(message: Sent): HTMLElement | null {
  const shown = shownAttachments(message);
  if (shown.length === 0) return null;
  const chips = shown.map(
    (one) =>
      `<span class="chip">${attachmentPicture(one)}<span>${escapeHtml(one.title || one.name)}</span></span>`,
  );
  const row = document.createElement("div");
  row.className = "chat-attachments";
  row.innerHTML = chips.join("");
  return row;
}
