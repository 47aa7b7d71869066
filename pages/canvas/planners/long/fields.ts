import type { ReferenceRecord } from "../../../../common/models/types";
import { type FieldsOf, kept, ofPlan } from "../../../../common/node-fields";

interface OfGroup {
  groupId: string;
}

/** What is seen first in a shot, and who of its people is. */
export interface FirstMoment {
  text: string;
  people: string[];
  /** In words that are not the film's. */
  isOwn?: boolean;
}

/* Marks tell what a node is to a long video; titles do not, since a result renames its node. */

export const longFields = {
  /** A shot's first frame. */
  longfilmFrame: ofPlan<
    OfGroup & {
      index: number;
      /** It is filled with the last frame of the shot before. */
      isTailBridge?: boolean;
      /** What it is to show. */
      told?: FirstMoment;
      /** What its picture was drawn from. `unread`: what stood on its shot's card then, where nobody had read that yet. */
      drawn?: FirstMoment & { unread?: string };
    }
  >(),
  /** How the lead looks; `person` where several people must be told apart. */
  longfilmAnchor: ofPlan<
    OfGroup & {
      person?: string;
      /** The user's own of the lead. The card shows it until another picture is put there. */
      photo?: Pick<ReferenceRecord, "id" | "subjectId" | "src">;
    }
  >(),
  /** The empty scene. */
  longfilmSceneAnchor: ofPlan<OfGroup>(),
  /** What the picture of either shows, as the shots were told: an undo that brings an older one brings this back, too. */
  longfilmTold: kept<string>(),
  /**
   * What the lead's card said when the user put a photo of their own there, and a first frame's when the film wrote there or
   * its picture was drawn: anything else is its user's.
   */
  longfilmWritten: kept<string>(),
  /** One that was cut from a shot tells whose it is as that shot's prompt does. */
  longfilmVoiceAnchor: ofPlan<
    OfGroup & {
      speaker: string;
      voiceDesc?: string;
      rawAlias?: string;
      refNodeId?: string;
    }
  >(),
  /**
   * `lines` are those of the shots when it was written, `read` is what its sound `readIn` says; `isAnother`:
   * it has replaced the reading to which a script's film was cut.
   */
  longfilmNarration: ofPlan<
    OfGroup & { lines?: string; read?: string; readIn?: string; isAnother?: boolean }
  >(),
  /** A script, read out before its film was planned. */
  longfilmScriptAudio: ofPlan<{ sourceId: string }>(),
  /** `parts` are those that its film was joined from. */
  longformMaster: ofPlan<OfGroup & { parts?: string }>(),
  /** What a frame's result was called. */
  fileName: kept<string>(),
};

declare module "../../core/types" {
  interface CanvasNode extends FieldsOf<typeof longFields> {}
}
