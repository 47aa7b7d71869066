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

export interface SubjectFields {
  members: SubjectMember[];
  subjectRole: string;
  subjectSections: string[];
  /** The section that is shown; empty for all. */
  subjectSection: string;
  subjectLayout: "grid" | "gallery";
  subjectView: "grid" | "preview";
  subjectColumns: number;
  coverId: string;
  coverShape: "rounded" | "circle";
  coverZoom: number;
  coverOffsetY: number;
  coverPanel?: boolean;
  activeMemberId: string;
  /** Of its only picture, since that was taken out. */
  lastMemberId?: string;
  historyMemberId?: string;
  /** The content for which its height was measured. */
  subjectFitKey?: string;
}

declare module "../core/types" {
  interface CanvasNode extends Partial<SubjectFields> {}
}
