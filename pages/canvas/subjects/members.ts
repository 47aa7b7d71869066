import { isTiff, mediaKindOf } from "../../../common/records/media";
import { cutTo } from "../../../common/values";
import { timeMark } from "../core/lookups";
import type { CanvasNode } from "../core/types";
import type { SubjectFields, SubjectMember, SubjectVersion } from "./fields";

export type SubjectNode = CanvasNode & SubjectFields;

const SUBJECT_ROLES = ["角色", "场景", "道具", "风格"];
const NAME_LENGTH = 40;
const NAMELESS = "素材";

/** Never holds a "|", which parts it from a version's id in an attribute. */
export const subjectMemberId = () => `member-${timeMark()}-${Math.random().toString(36).slice(2, 8)}`;

export const versionOf = ({ src, name }: SubjectMember): SubjectVersion => ({
  id: `ver-${timeMark()}`,
  src,
  name,
});

/** Brings a stored or written record into shape, in place. Doing it twice changes nothing. */
export function ensureSubjectNode(node: CanvasNode): SubjectNode {
  const subject = node as SubjectNode;
  const given: unknown[] = Array.isArray(node.members) ? node.members : [];
  subject.members = given.filter((member): member is SubjectMember => !!(member as SubjectMember)?.src);
  for (const member of subject.members) {
    if (!Array.isArray(member.versions)) member.versions = [];
    if (typeof member.section !== "string") member.section = "";
  }
  if (!Array.isArray(node.subjectSections)) subject.subjectSections = [];
  if (typeof node.subjectSection !== "string") subject.subjectSection = "";
  if (node.subjectLayout !== "gallery") subject.subjectLayout = "grid";
  if (node.subjectView !== "preview") subject.subjectView = "grid";
  if (!(Number(node.subjectColumns) >= 2)) subject.subjectColumns = 3;
  if (node.coverShape !== "circle") subject.coverShape = "rounded";
  if (!(Number(node.coverZoom) >= 1 && Number.isFinite(Number(node.coverZoom)))) subject.coverZoom = 1;
  if (!Number.isFinite(node.coverOffsetY)) subject.coverOffsetY = 0;

  const has = (id: unknown) => subject.members.some((member) => member.id === id);
  if (!has(subject.coverId)) subject.coverId = subject.members[0]?.id ?? "";
  if (!has(subject.activeMemberId)) subject.activeMemberId = subject.coverId;
  if (!SUBJECT_ROLES.includes(subject.subjectRole)) subject.subjectRole = SUBJECT_ROLES[0];
  return subject;
}

export interface NewMember {
  src?: string;
  name?: string;
  role?: string;
  /** What it is called without a name. */
  nameless?: string;
}

const isFile = (name: string) => name.includes(".") && Boolean(mediaKindOf(name) || isTiff(name));

/** What a file is called when tools and copies have written on behind its name: 林夏.png · 高清. */
function fileIn(name: string): string {
  const words = name.split(" ");
  return words.slice(0, words.findIndex(isFile) + 1).join(" ") || name;
}

/** A file's name without its ending: "Dr. 林" and "精华液 2.0" have none. */
function memberName({ name = "", nameless = NAMELESS }: NewMember): string {
  return cutTo(isFile(name) ? name.replace(/\.[^.]+$/, "") : name, NAME_LENGTH) || nameless;
}

/** Takes in what is not there yet; answers the new members. They go into the section that is shown, or into none. */
export function addSubjectMembers(node: CanvasNode, items: NewMember[], isSeen = false): SubjectMember[] {
  const subject = ensureSubjectNode(node);
  // A role of the split workbench is played by its first picture, so there the latest choice comes first.
  const isRole = subject.splitSlot?.kind === "role";
  const chosen = new Set(isRole ? items.map((item) => item.src) : []);
  const kept = subject.members.filter((member) => !chosen.has(member.src));
  const added: SubjectMember[] = [];
  for (const item of items) {
    const src = String(item.src ?? "");
    if (!src || [...kept, ...added].some((member) => member.src === src)) continue;
    const role = SUBJECT_ROLES.includes(item.role ?? "") ? String(item.role) : subject.subjectRole;
    // Prompts that name the last picture of a subject go on to mean the one that comes in its place.
    const heir = kept.length + added.length === 0 ? subject.lastMemberId : "";
    const member = {
      id: heir || subjectMemberId(),
      // Lines call whoever is seen there by this name.
      name: memberName(isRole || subject.plevikSlot ? { ...item, name: fileIn(item.name ?? "") } : item),
      src,
      role,
      section: isSeen ? subject.subjectSection : "",
      versions: [],
    };
    added.push(member);
  }
  subject.members = isRole ? [...added, ...kept] : [...kept, ...added];
  ensureSubjectNode(subject);
  return added;
}

export function removeSubjectMember(node: CanvasNode, memberId: string): boolean {
  const subject = ensureSubjectNode(node);
  const left = subject.members.filter((member) => member.id !== memberId);
  if (left.length === subject.members.length) return false;
  if (left.length === 0) subject.lastMemberId = memberId;
  subject.members = left;
  ensureSubjectNode(subject);
  return true;
}

/** The chosen version and the present picture change places; the member keeps its name. */
export function swapVersion(member: SubjectMember, versionId: string): boolean {
  const index = member.versions.findIndex((version) => version.id === versionId);
  if (index < 0) return false;
  const { src } = member.versions[index];
  member.versions[index] = versionOf(member);
  member.src = src;
  return true;
}

export const nextRole = (role: string) =>
  SUBJECT_ROLES[(SUBJECT_ROLES.indexOf(role) + 1) % SUBJECT_ROLES.length];
