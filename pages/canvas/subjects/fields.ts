import { type FieldsOf, kept, measured } from "../../../common/node-fields";
/** An earlier picture of a member. */
export interface SubjectVersion {
  id: string;
  src: string;
  name: string;
}

export interface SubjectMember {
  id: string;
  name: string;
  src: string;
  role: string;
  section: string;
  /** The newest first. */
  versions: SubjectVersion[];
}

const always = {
  members: kept<SubjectMember[]>(),
  subjectRole: kept<string>(),
  subjectSections: kept<string[]>(),
  /** The section that is shown; empty for all. */
  subjectSection: kept<string>(),
  subjectLayout: kept<"grid" | "gallery">(),
  subjectView: kept<"grid" | "preview">(),
  subjectColumns: kept<number>(),
  coverId: kept<string>(),
  coverShape: kept<"rounded" | "circle">(),
  coverZoom: kept<number>(),
  coverOffsetY: kept<number>(),
  activeMemberId: kept<string>(),
};
export type SubjectFields = Required<FieldsOf<typeof always>>;

export const subjectFields = {
  ...always,
  coverPanel: kept<boolean>(),
  /** Of its only picture, since that was taken out. */
  lastMemberId: kept<string>(),
  historyMemberId: kept<string>(),
  /** The content for which its height was measured. */
  subjectFitKey: measured<string>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof subjectFields> {}
}
