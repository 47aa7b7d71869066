// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { chooserBox } from "./chooser";
import type { ChooserQuestion, FolderListing } from "./questions";

test("a slow folder does not replace the one opened after it, and an input method keeps its Enter", async () => {
  const asked = new Map<string, (listing: FolderListing) => void>();
  const call = (_: string, { path }: { path: string }) =>
    new Promise((resolve) => void asked.set(path, resolve));
  const question = { kind: "files", folder: "/slow", name: "", filters: [], title: "", buttonLabel: "打开" };
  const { box } = chooserBox(
    { call } as never,
    "1",
    question as unknown as ChooserQuestion,
    async () => ({}),
  );
  document.body.append(box);
  const path = box.querySelector<HTMLInputElement>("[name=path]")!;
  const enter = (isComposing: boolean) =>
    path.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", isComposing }));
  path.value = "/quick";
  enter(true);
  expect([...asked.keys()]).toEqual(["/slow"]);
  enter(false);
  const answer = (folder: string) =>
    asked.get(folder)!({ path: folder, parent: "/", folders: [], files: [`${folder}.txt`] } as FolderListing);
  answer("/quick");
  await expect.poll(() => box.querySelector("[role=option]")?.textContent).toBe("/quick.txt");
  answer("/slow");
  await new Promise((resolve) => setTimeout(resolve));
  expect(box.querySelector("[role=option]")?.textContent).toBe("/quick.txt");
});
