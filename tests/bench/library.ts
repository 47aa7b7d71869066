/*
 * Measures how long the project search takes to answer a keystroke when the list is long, beside
 * the 16.7 ms of one frame at 60 Hz. The projects are put straight into the page's state, and the
 * words are then typed one by one into the same field.
 */
import { startProgram } from "../support/rig";
import { median, type Row } from "./rows";

const PROJECTS = 1000;

export async function measureLibrary(): Promise<Row[]> {
  const program = await startProgram();
  try {
    const page = await program.page();
    await page.evaluate((count) => {
      const { state, registerProject, navigate } = window.replica!;
      registerProject("项目");
      const [one] = state.projects;
      // Starts at 1 because the registered project is the first of the thousand. The copies are
      // shallow and share whatever objects it holds.
      for (let at = 1; at < count; at += 1) state.projects.push({ ...one, id: `p${at}`, name: `项目 ${at}` });
      navigate("projects");
    }, PROJECTS);
    const times: number[] = [];
    // The words narrow the list and widen it again; the empty one brings back every project.
    for (const word of ["项", "项目", "项目 1", "项目 ", "项目 2", "项目 23", ""]) {
      const typed = (input: Element, value: string) =>
        new Promise<number>((done) =>
          requestAnimationFrame(() => {
            const start = performance.now();
            // Setting a value from a script fires no event, so it is sent by hand. It doesn't
            // bubble, so a plain listener has to sit on the field itself.
            Object.assign(input, { value }).dispatchEvent(new Event("input"));
            // After this frame's layout and painting.
            setTimeout(() => done(performance.now() - start));
          }),
        );
      times.push(await page.$eval("#projectSearch", typed, word));
    }
    const name = `library: a search keystroke among ${PROJECTS} projects, beside a frame`;
    return [{ name, value: median(times), unit: "ms", beside: 1000 / 60 }];
  } finally {
    await program.dispose();
  }
}
