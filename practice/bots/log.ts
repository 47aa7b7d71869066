/** A message for the bot, as if somebody had typed it. */
export interface Said {
  channel: "weixin" | "qqbot";
  /** By default the person who scans the code. */
  from?: string;
  text?: string;
  /** Given again, the same message is delivered again. */
  id?: string;
  /** QQ: the group in which the bot is named. */
  group?: string;
  /** A picture, in base64. */
  image?: string;
}

/** What the bot has sent, as its reader gets it. */
export interface Sent {
  channel: Said["channel"];
  to: string;
  text?: string;
  /** The message that it answers, or the token of its conversation. */
  context: string;
  /** Decrypted; `address` shows it. */
  file?: { kind: string; name: string; bytes: number; sha256: string; address: string };
}

export const PRACTICE_USER = "practice-user";

const REMEMBERED = 200;

/** Files and sent messages of both services. Nothing of it outlives the gateway. */
export function createBotLog() {
  const sent: Sent[] = [];
  const files = new Map<string, Buffer>();
  let last = 0;
  /** More digits than a number keeps, as the real ids have. */
  const newId = () => `${Date.now()}${String(++last).padStart(6, "0")}`;
  return {
    sent,
    newId,
    note(message: Sent) {
      if (sent.push(message) > REMEMBERED) sent.shift();
    },
    keep(bytes: Buffer): string {
      const id = newId();
      files.set(id, bytes);
      if (files.size > REMEMBERED) files.delete(files.keys().next().value!);
      return id;
    },
    file: (id: string) => files.get(id),
  };
}

export type BotLog = ReturnType<typeof createBotLog>;
