// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { CanvasNode } from "../../../pages/canvas/core/types";
import { dramaAnswer } from "../../../practice/chat/drama";
import { openPageStudio } from "../../../tests/support/page-studio";
import { writeVideoNode } from "../../agent/generation/video-node";

// Makes one film, hangs a voice for each of two characters on its first clip, then orders a next
// episode and reads which audio its clips refer to. The second row puts an own recording beside
// those voices and expects it to win.
test.each([
  ["as before", ""],
  ["in the voice that its user has put in the place of the first", "林晚新录的声音"],
])(
  "who plays on in the next episode speaks %s, and a namesake with another face does not",
  async (_, own) => {
    const { canvas, studio } = await openPageStudio();
    const clips = (film: string) => studio.canvas.of("video").filter((clip) => clip.segment_group === film);
    const order = { skillId: "duanju-poxi", message: "目标时长：30秒。产品：旋转拖把" };
    await studio.run(order);
    const lead = canvas.state.nodes.find(({ title }) => title?.includes("林晚"))!;
    for (const voice_of of ["林晚", "周桂芬"])
      await studio.canvas.call("canvas_write_node", {
        kind: "audio",
        title: `角色音色 · ${voice_of}`,
        src: `kelvo-media://media/${voice_of}.wav`,
        status: "ready",
        reference_node_ids: [clips("《母亲离家》")[0]!.id],
        voice_of,
      });

    // An empty own does two things: the name falls back to the first voice, and recording stays
    // falsy, so no node is added or connected.
    const voice = own || "角色音色 · 林晚";
    const recording = own && canvas.addNode("audio", { title: own, src: "kelvo-media://media/own.wav" });
    if (recording) canvas.connectNodes(recording.id, clips("《母亲离家》")[0]!.id);

    // Must be set before the second run. Only the drawing titled like the lead is given her old
    // picture as reference; none is added here for 周桂芬, whose voice must then not carry over.
    studio.reading = { film: 1, wants: "new" };
    studio.prompter = (asked) => {
      const answer = dramaAnswer(asked) as { tools?: { args: Record<string, unknown> }[] };
      const drawn = answer?.tools?.find(({ args }) => args.title === lead.title);
      if (drawn) drawn.args.reference_node_ids = [lead.id];
      return answer;
    };
    await studio.run({ ...order, message: `再拍一集。${order.message}` });
    const voices = () =>
      clips("《母亲离家 2》").map((clip) =>
        canvas.videoAudioReferences(clip as CanvasNode).map(({ name }) => name),
      );
    // Two clips with exactly one voice each: a namesake's voice beside it would fail too.
    expect(voices()).toEqual([[voice], [voice]]);

    // One that is written anew is given its pictures alone.
    const [{ id, title, segment_group, segment_index, prompt, dialogue }] = clips("《母亲离家 2》");
    // These ids hold no audio, so a voice found after the rewrite was not passed in here.
    const pictures = canvas.videoImageReferences(canvas.nodeById(id)!).map((picture) => picture.id);
    const clip = { title, segment_group, segment_index, prompt, reference_node_ids: pictures };
    const storyboard = studio.canvas.of("table").at(-1)!.id;
    const again = await writeVideoNode(
      { ...clip, dialogue_lines: dialogue.split("\n") },
      { canvas: studio.canvas, xijuGuard: { isDuanju: true, storyboardOf: () => storyboard } as never },
    );
    // The same id shows that the clip was rewritten in place; voices() reads the canvas afresh.
    expect([again.node_id, voices()[0]]).toEqual([id, [voice]]);

    // Only who has no voice yet is listened for.
    const read = canvas.applyTool("canvas_get_node", { id, with_speakers: true });
    // toMatchObject compares array length, so listing 林晚 as well would fail.
    expect(read).toMatchObject({ data: { speakers: [{ name: "周桂芬" }] } });
  },
);
