/*
 * Builds a script that reads a page once and reports whether it looks like a creator's form or a
 * sign-in page. The patterns and the caller's marker words reach the reading function as
 * arguments.
 */
import { inPage, type Kit } from "../page/kit";
import { FIELDS, SIGNED_OUT } from "./signs";

type Markers = readonly (readonly string[])[];

function readPage(kit: Kit, fields: typeof FIELDS, signedOut: typeof SIGNED_OUT, markers: Markers) {
  const shown = (selector: string) => kit.all<HTMLInputElement>(selector).filter(kit.visible);
  const text = kit.text();
  const fileInputs = kit.all('input[type="file" i]').length;
  const hasTitleInput = shown(fields.title.kinds).some(({ placeholder }) =>
    fields.title.hint.test(placeholder),
  );
  const hasEditor = shown(fields.body.kinds).length > 0;
  // One group suffices, but each of its words must stand within the first 1200 characters.
  const hasCreatorOverview = markers.some((pair) =>
    pair.every((words) => text.slice(0, 1200).includes(words)),
  );
  // Any creator sign outweighs the sign-in signs, so a form whose text mentions 扫码登录 is not taken
  // for logged out.
  const isCreators = fileInputs > 0 || hasTitleInput || hasEditor || hasCreatorOverview;
  return {
    href: location.href,
    fileInputs,
    hasTitleInput,
    hasEditor,
    hasCreatorOverview,
    hasTitleOrEditor: hasTitleInput || hasEditor,
    looksLoggedOut: !isCreators && (signedOut.address.test(location.href) || signedOut.words.test(text)),
  };
}

export type PageReading = ReturnType<typeof readPage>;

/** Tells whether a page is a creator's or asks for a sign-in, and changes nothing in it. */
export const buildReadOnlyPageStateScript = (markers: Markers = []) =>
  inPage(readPage, FIELDS, SIGNED_OUT, markers);
