import type { ReferenceRecord } from "../../../../common/models/types";

interface OfGroup {
  groupId: string;
}

/* Marks tell what a node is to a long video; titles do not, since a result renames its node. */
declare module "../../core/types" {
  interface CanvasNode {
    /** A shot's first frame. */
    longfilmFrame?: OfGroup & {
      index: number;
      /** It is filled with the last frame of the shot before. */
      isTailBridge?: boolean;
      /** Those on its picture, where others are in the shot since. */
      shows?: string[];
      /** What it was told, where the shot begins otherwise since. */
      begins?: string;
      /** What stood on the shot's card when the picture came, where nobody had ordered that yet. */
      of?: string;
      /** The words of its picture, where these are not the film's. */
      drawn?: string;
      /** The shot as its prompt tells it, where that goes on otherwise since, but begins the same. `people`: who is seen. */
      told?: { characters: string[]; people: string[]; looks: string; text: string };
    };
    /** How the lead looks; `person` where several people must be told apart. */
    longfilmAnchor?: OfGroup & {
      person?: string;
      /** The user's own of the lead. The card shows it until another picture is put there. */
      photo?: Pick<ReferenceRecord, "id" | "subjectId" | "src">;
    };
    /** The empty scene. */
    longfilmSceneAnchor?: OfGroup;
    /** What the picture of either shows, as the shots were told: an undo that brings an older one brings this back, too. */
    longfilmTold?: string;
    /** What the lead's card said when the user put a photo of their own there. */
    longfilmWritten?: string;
    /** One that was cut from a shot tells whose it is as that shot's prompt does. */
    longfilmVoiceAnchor?: OfGroup & {
      speaker: string;
      voiceDesc?: string;
      rawAlias?: string;
      refNodeId?: string;
    };
    /**
     * `lines` are those of the shots when it was written, `read` is what its sound `readIn` says; `isAnother`:
     * it has replaced the reading to which a script's film was cut.
     */
    longfilmNarration?: OfGroup & { lines?: string; read?: string; readIn?: string; isAnother?: boolean };
    /** A script, read out before its film was planned. */
    longfilmScriptAudio?: { sourceId: string };
    /** `parts` are those that its film was joined from. */
    longformMaster?: OfGroup & { parts?: string };
    /** What a frame's result was called. */
    fileName?: string;
  }
}
