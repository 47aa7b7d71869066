/*
 * Keeps the account spaces and the active one in memory and writes both to the preferences
 * whenever one of them changes. Stored data is read once, when createProfiles runs, and passes
 * through the same trimming and cutting as later input. Callers receive the live objects: they
 * look one up and hand that same object back to activate, rename or remove, which compare by
 * identity, so a copy would not be recognised.
 */
import { randomBytes } from "node:crypto";
import { PLATFORM_ORDER } from "../../common/platforms";
import { type BrowserProfile, DEFAULT_PROFILE_ID, DEFAULT_PROFILE_NAME } from "../../common/records/browser";
import { asText, cutTo, fieldsOf, listOf, trimmedText } from "../../common/values";
import type { PreferencesStore } from "../shell/preferences";

const MAX_PROFILES = 12;
const PARTITION = "persist:kelvo-browser";
const PROFILE_ID_RE = /^[a-z0-9][a-z0-9-]{0,31}$/;

const nameOf = (value: unknown) => cutTo(trimmedText(value), 24);
const noteOf = (value: unknown) => cutTo(trimmedText(value), 40);
const normalizeProfilePlatform = (value: unknown) =>
  PLATFORM_ORDER.find((id) => id === trimmedText(value).toLowerCase()) ?? "all";

export interface ProfileFields {
  name?: unknown;
  platform?: unknown;
  note?: unknown;
  createdAt?: unknown;
}

const profileOf = (id: string, partition: string, fields: ProfileFields): BrowserProfile => ({
  id,
  name: nameOf(fields.name),
  platform: normalizeProfilePlatform(fields.platform),
  note: noteOf(fields.note),
  partition,
  createdAt: asText(fields.createdAt),
});

/** What breaks the rules is left out; the file is put right by the next change. */
function loadProfiles(stored: unknown): BrowserProfile[] {
  const entries = listOf(stored).map(fieldsOf);
  // Without a stored entry the default profile is built from nothing, so the list has at least
  // this one, at index 0.
  const first = entries.find((entry) => entry.id === DEFAULT_PROFILE_ID) ?? {};
  const list = [
    profileOf(DEFAULT_PROFILE_ID, PARTITION, { ...first, name: nameOf(first.name) || DEFAULT_PROFILE_NAME }),
  ];
  for (const entry of entries) {
    const id = trimmedText(entry.id);
    // The default is in the list already, so its own entry is skipped here as a duplicate. Of
    // several entries with one id the first wins.
    if (list.length === MAX_PROFILES || !PROFILE_ID_RE.test(id) || list.some((one) => one.id === id))
      continue;
    const kept = trimmedText(entry.partition);
    // A stored partition is kept even if it does not end in the id. One without the prefix is
    // replaced, so an entry cannot name a partition elsewhere.
    const partition = kept.startsWith(`${PARTITION}-`) ? kept : `${PARTITION}-${id}`;
    // A missing name falls back to the id. A name of blanks alone passes the ||, comes out empty
    // and drops the entry.
    const profile = profileOf(id, partition, { ...entry, name: entry.name || id });
    if (profile.name) list.push(profile);
  }
  return list;
}

/**
 * The longest result has 19 characters ("p-", 12 of the slug, a hyphen, 4 hex digits), within the
 * 32 that loading accepts. A name without Latin letters or digits leaves no slug and gets 8 hex
 * digits instead.
 */
function newId(name: string): string {
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, 12);
  return slug ? `p-${slug}-${randomBytes(2).toString("hex")}` : `p-${randomBytes(4).toString("hex")}`;
}

export type Profiles = ReturnType<typeof createProfiles>;

/** The list of account spaces, and which of them is active. What it refuses, it throws. */
export function createProfiles(preferences: PreferencesStore) {
  const stored = fieldsOf(preferences.read().browserProfiles);
  const list = loadProfiles(stored.profiles);
  let active = list.find(({ id }) => id === trimmedText(stored.activeProfileId)) ?? list[0];

  // The store gets a clone, because rename changes the profiles in place.
  const save = () =>
    preferences.patch("browserProfiles", { activeProfileId: active.id, profiles: structuredClone(list) });

  function checkedName(given: unknown): string {
    const name = nameOf(given);
    if (!name) throw new Error("账号空间名称不能为空");
    return name;
  }

  return {
    list: (): readonly BrowserProfile[] => list,
    active: () => active,
    /** By its id or its name; nothing means the active one. */
    getProfile(query?: unknown): BrowserProfile {
      const wanted = trimmedText(query);
      // An id goes before a name, so a profile named like another's id is not found by that name.
      const found = list.find(({ id }) => id === wanted) ?? list.find(({ name }) => name === wanted);
      if (wanted && !found) throw new Error(`找不到账号空间：${wanted}`);
      return found ?? active;
    },
    activate(profile: BrowserProfile) {
      if (profile === active) return;
      active = profile;
      save();
    },
    add(fields: ProfileFields): BrowserProfile {
      // Names are compared after trimming and cutting, so two that differ only beyond the cut
      // count as the same.
      const name = checkedName(fields.name);
      if (list.length >= MAX_PROFILES) throw new Error(`最多支持创建 ${MAX_PROFILES} 个独立账号空间`);
      if (list.some((one) => one.name === name)) throw new Error(`已存在名为「${name}」的账号空间`);
      const id = newId(name);
      const profile = profileOf(id, `${PARTITION}-${id}`, { ...fields, createdAt: new Date().toISOString() });
      list.push(profile);
      save();
      return profile;
    },
    rename(profile: BrowserProfile, { name: given, platform, note }: ProfileFields) {
      const name = checkedName(given);
      if (list.some((one) => one !== profile && one.name === name)) {
        throw new Error(`已有其它账号空间使用名称「${name}」`);
      }
      profile.name = name;
      // An undefined platform or note stays as it was, while an empty note clears the old one.
      if (platform !== undefined) profile.platform = normalizeProfilePlatform(platform);
      if (note !== undefined) profile.note = noteOf(note);
      save();
    },
    remove(profile: BrowserProfile) {
      if (list.includes(profile)) list.splice(list.indexOf(profile), 1);
      if (active === profile) active = list[0];
      save();
    },
  };
}
