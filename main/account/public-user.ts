import type { PublicUser } from "../../common/channels/account";
import { isRecord } from "../../common/values";
import { givenText } from "./site";

export const PHONE_RE = /^1[3-9]\d{9}$/;
export const AVATAR_MAX_CHARS = 700 * 1024;
export const AVATAR_RE = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/=]+$/;

/** "138****0000", or empty when the text holds no valid mobile number. */
function maskPhone(text: unknown): string {
  const digits = givenText(text).replace(/\D/g, "");
  return PHONE_RE.test(digits) ? `${digits.slice(0, 3)}****${digits.slice(-4)}` : "";
}

/** The site's records can be edited by hand, so a picture is passed on only when it is one. */
function publicAvatar(value: unknown): string {
  const avatar = givenText(value).trim();
  return avatar.length <= AVATAR_MAX_CHARS && AVATAR_RE.test(avatar) ? avatar : "";
}

export function publicUser(user: unknown): PublicUser | null {
  if (!isRecord(user)) return null;
  const masked = maskPhone(givenText(user.phone) || user.username);
  return {
    username: givenText(user.username) || masked,
    phone: masked || givenText(user.phone),
    role: givenText(user.role) || "user",
    needsPassword: Boolean(user.needsPassword),
    avatar: publicAvatar(user.avatar),
  };
}
