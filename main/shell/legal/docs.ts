import type { LegalDoc } from "../../../common/channels/shell";
import { privacy } from "./privacy";
import { terms } from "./terms";

/** A change of the texts that people must agree to again needs a new version. */
export const LEGAL_VERSION = "2026-11-26";
export const LEGAL_UPDATED_AT = "2026 年 11 月 26 日";
const OPERATOR = "Kelvo Design 运营方";

export interface Parties {
  operator: string;
  contact: string;
}
export type LegalText = Pick<LegalDoc, "title" | "summary" | "sections">;

/** The documents as they ship with the program, so that they can be read offline. */
export function createLegalDocs(contact: string) {
  const parties = { operator: OPERATOR, contact };
  const listDocs = (): LegalDoc[] => [
    { id: "terms", version: LEGAL_VERSION, updatedAt: LEGAL_UPDATED_AT, ...terms(parties) },
    { id: "privacy", version: LEGAL_VERSION, updatedAt: LEGAL_UPDATED_AT, ...privacy(parties) },
  ];
  return { listDocs, getDoc: (id: string) => listDocs().find((doc) => doc.id === id) ?? null };
}
