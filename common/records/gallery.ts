/** What a picture of somebody is kept for. */
export const PORTRAIT_SECTIONS = ["正脸参考", "造型氛围"] as const;
export type PortraitSection = (typeof PORTRAIT_SECTIONS)[number];

export const PORTRAIT_NAME_LENGTH = 60;

/** Somebody whom the user keeps for later pictures, as the gallery's file names the fields. */
export interface Portrait {
  id: string;
  custom: true;
  标题: string;
  分区: PortraitSection;
  /** Gallery addresses of the picture, and of a small one for lists. */
  原图: string;
  缩略图: string;
  发长?: string;
  发型名称?: string;
  /** More words to be found by. */
  检索?: string;
}

export const HAIR_LENGTHS = ["短发", "中发", "中长发", "长发"];

export type ListedPortrait = Omit<Portrait, "custom"> & {
  /** Absent for those who come with the program: nobody can change them. */
  custom?: true;
  /** Covered until the hidden mode is open. */
  adult?: boolean;
};
