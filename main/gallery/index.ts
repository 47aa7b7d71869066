/*
 * Joins the address lookup, the user's people and the stock into one gallery and connects it to
 * the channels of the main process. The lookup is made by the caller and handed to both sides, so
 * they resolve addresses alike and share its running downloads.
 */
import { channels as table } from "../../common/channels";
import { enveloped } from "../base/enveloped";
import type { MainChannels } from "../channels";
import { toPlainError } from "../media/errors";
import type { createGalleryFiles } from "./files";
import { createPeople, type PeopleOptions } from "./people";
import { createStock } from "./stock";

export type CharacterGallery = ReturnType<typeof createCharacterGallery>;

/** The people whom the user keeps for later pictures. Theirs stay on this computer until somebody uses them. */
export function createCharacterGallery({
  files,
  ...options
}: { files: ReturnType<typeof createGalleryFiles> } & Omit<PeopleOptions, "ensureCachedFile">) {
  // The spread of files supplies the ensureCachedFile that the parameter type leaves out of the
  // options.
  const people = createPeople({ ...options, ...files });
  const stock = createStock({ ...options, ...files });

  /** Of the user's people, or of those who come with the program. */
  const copyPortrait = async (person: { id: string }) =>
    (await stock.copy("portraits", person.id)) ?? people.copyCustomPortrait(person);

  function registerIpc({ handle }: MainChannels) {
    const { characterGallery: gallery } = table;
    // One wrapper for every channel, so their errors all go through toPlainError.
    const answering = <Request, Data>(operation: (request: Request) => Data | Promise<Data>) =>
      enveloped(operation, toPlainError);
    handle(gallery.listCustomPortraits, answering(people.listCustomPortraits));
    handle(gallery.importCustomPortrait, answering(people.importCustomPortrait));
    handle(gallery.updateCustomPortrait, answering(people.updateCustomPortrait));
    handle(gallery.deleteCustomPortrait, answering(people.deleteCustomPortrait));
    // The only operation that asks the stock first; the user's people are tried when it answers
    // null or undefined.
    handle(gallery.copyCustomPortrait, answering(copyPortrait));
  }

  // The copyCustomPortrait handed out here knows the user's people alone; only the channel above
  // also covers the stock.
  return { ...files, ...people, stock, registerIpc };
}
