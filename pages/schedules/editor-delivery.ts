/*
 * Decides which chats a task can notify, and moves the publishing and chat settings between a
 * stored task and the editor's form. recipientsFor supplies the choices from which the checkboxes
 * are drawn, and keyOfChannel gives each one the text that serves as its value. After that,
 * deliveryFields can fill the form and later read it back. The form itself holds the values in
 * between; nothing is kept here.
 */
import { BOT_CHANNELS, type ChatBotsSnapshot } from "../../common/records/chat-bots";
import type { AutoPublish, NotifyChannel, ScheduledTask } from "../../common/records/schedules";

/** The editor's fields that say where a run's results go: the platforms, and the chats. */

type Task = Partial<ScheduledTask>;

/**
 * The default recipient has an empty target, so its key ends in the colon, as in "weixin:".
 */
export const keyOfChannel = ({ channel, targetKey }: NotifyChannel) => `${channel}:${targetKey}`;

/** The default recipient of each bot that is in use, those that it knows, and those that the task names already. */
export function recipientsFor(task: Task, bots?: ChatBotsSnapshot): NotifyChannel[] {
  const offered = BOT_CHANNELS.flatMap((channel) => {
    const { enabled = false, knownTargets: known = [] } = bots?.[channel] ?? {};
    if (!enabled) return [];
    // A single known recipient adds no choice beside the default: ["c"] gives only the default
    // entry, while ["c", "d"] gives three.
    return ["", ...(known.length > 1 ? known : [])].map((targetKey) => ({ channel, targetKey }));
  });
  // The map removes duplicates by key. A recipient that is both offered and named by the task
  // keeps its first place in the list, and one whose bot is switched off is still added at the
  // end.
  return [
    ...new Map(
      [...offered, ...(task.notify?.channels ?? [])].map((one) => [keyOfChannel(one), one]),
    ).values(),
  ];
}

export function deliveryFields(form: HTMLFormElement) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const boxes = (name: string) => [...form.querySelectorAll<HTMLInputElement>(`[name='${name}']`)];
  const ticked = (name: string) => boxes(name).flatMap(({ checked, value }) => (checked ? [value] : []));
  function tick(name: string, values: string[] = []) {
    // A value without a box is passed over silently, so the boxes must already include the task's
    // own recipients before fill runs. Boxes that are not named are cleared.
    for (const box of boxes(name)) box.checked = values.includes(box.value);
  }

  return {
    // Writes every field, also for a task without these settings, so that nothing from an earlier
    // filling remains.
    fill({ autoPublish, notify }: Task) {
      field("publishEnabled").checked = autoPublish?.enabled === true;
      tick("platform", autoPublish?.platforms);
      const profileId = autoPublish?.profileId ?? "";
      // Its name comes with the list of spaces; saving before that must not lose it.
      if (profileId) field("profileId").append(new Option(profileId, profileId));
      field("profileId").value = profileId;
      field("submitMode").value = autoPublish?.submitMode ?? "preview";
      field("aiGenerated").checked = autoPublish?.aiGenerated === true;
      field("titleTemplate").value = autoPublish?.titleTemplate ?? "";
      field("contentTemplate").value = autoPublish?.contentTemplate ?? "";
      field("tags").value = autoPublish?.tags?.join(" ") ?? "";
      tick("chat", notify?.channels?.map(keyOfChannel));
      field("autoNotifyConnected").checked = notify?.autoNotifyConnected === true;
    },
    // Tags may be parted by spaces, commas of either width or hash signs, and empty pieces are
    // dropped: "#a，b c" gives a, b and c.
    readPublishing: (): AutoPublish => ({
      enabled: field("publishEnabled").checked,
      platforms: ticked("platform"),
      profileId: field("profileId").value,
      submitMode: field("submitMode").value as AutoPublish["submitMode"],
      aiGenerated: field("aiGenerated").checked,
      titleTemplate: field("titleTemplate").value,
      contentTemplate: field("contentTemplate").value,
      tags: field("tags")
        .value.split(/[\s,，#]+/)
        .filter(Boolean),
    }),
    // The channels come back as keys, not as channel and target pairs; the caller has to map them.
    readChats: () => ({
      channels: ticked("chat"),
      autoNotifyConnected: field("autoNotifyConnected").checked,
    }),
  };
}
