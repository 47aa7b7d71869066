/*
 * Gives out the legal texts and keeps the consent to them in the preferences. The record under
 * "legal" holds a version and a time, and status judges it anew on each call against
 * LEGAL_VERSION. The register function puts the document list, a single document, the status and
 * the consent on their channels, each through enveloped with toRecord for failures.
 */
import { channels as table } from "../../../common/channels";
import type { LegalStatus } from "../../../common/channels/shell";
import { failureOf } from "../../../common/values";
import { enveloped } from "../../base/enveloped";
import type { MainChannels } from "../../channels";
import type { PreferencesStore } from "../preferences";
import { createLegalDocs, LEGAL_UPDATED_AT, LEGAL_VERSION } from "./docs";

export interface LegalOptions {
  preferences: PreferencesStore;
  /** Where people write with questions about the documents. */
  contact: string;
  log: (line: string) => void;
}

const toRecord = (error: unknown) => ({ message: failureOf(error).message || "协议服务暂不可用" });

/** The terms, the privacy policy, and what was agreed to; a page can never choose the version it agrees to. */
export function createLegalService({ preferences, contact, log }: LegalOptions) {
  const { listDocs, getDoc } = createLegalDocs(contact);

  function status(): LegalStatus {
    const { version, acceptedAt } = preferences.read().legal ?? {};
    const acceptedVersion = String(version ?? "");
    // Only an exact match counts: with LEGAL_VERSION "2026-11-26", a stored "2025-01-01" is not
    // accepted but stale, while no record at all is neither.
    const accepted = acceptedVersion === LEGAL_VERSION;
    return {
      version: LEGAL_VERSION,
      updatedAt: LEGAL_UPDATED_AT,
      accepted,
      acceptedVersion,
      acceptedAt: String(acceptedAt ?? ""),
      stale: acceptedVersion !== "" && !accepted,
    };
  }

  function accept(): LegalStatus {
    preferences.patch("legal", { version: LEGAL_VERSION, acceptedAt: new Date().toISOString() });
    log(`[kelvo] legal accepted ${LEGAL_VERSION}`);
    // Read after the patch, so that the caller gets the consent just stored.
    return status();
  }

  function register({ handle }: MainChannels) {
    const { legal } = table;
    const docs = () => ({ version: LEGAL_VERSION, updatedAt: LEGAL_UPDATED_AT, docs: listDocs() });
    handle(legal.docs, enveloped(docs, toRecord));
    // A request without an id finds no document and gets null.
    handle(
      legal.doc,
      enveloped((request) => getDoc(String(request?.id ?? "")), toRecord),
    );
    handle(legal.status, enveloped(status, toRecord));
    handle(legal.accept, enveloped(accept, toRecord));
  }

  return { status, accept, register };
}
