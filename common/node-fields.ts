/** What becomes of a field of a node when its medium changes, when it is copied, and when the project is saved. */
export type Fate = "kept" | "ofMedium" | "ofRun" | "ofOriginal" | "ofPlan" | "passing" | "measured";

/** What agents have to do with a field; most are none of their business. */
interface ForAgents {
  /** They read it as it is. */
  isRead?: boolean;
  /** How what they say of it is taken; undefined says nothing. */
  take?(said: unknown): unknown;
  /** They may change it on a card that is there. What that shows, and what became of it, only the program says. */
  mayChange?: boolean;
}

export interface Field<Type = unknown> extends ForAgents {
  readonly fate: Fate;
  /** Only the compiler reads it. */
  readonly type?: Type;
}

/** What a node holds by such a record of fields. */
export type FieldsOf<Declared> = {
  [Name in keyof Declared]?: Declared[Name] extends Field<infer Type> ? Type : never;
};

const word =
  (fate: Fate) =>
  <Type>(forAgents: ForAgents = {}): Field<Type> => ({ fate, ...forAgents });

/** Stays until somebody changes it; a copy has it, too. */
export const kept = word("kept");
/** Tells of the picture, film or sound that the node shows, and goes with that. */
export const ofMedium = word("ofMedium");
/** Of the generation under way or still owed: a copy with it would be followed, or paid for, a second time. */
export const ofRun = word("ofRun");
/** Of this very node, and of no copy. */
export const ofOriginal = word("ofOriginal");
/** Makes the node part of a planner's group. */
export const ofPlan = word("ofPlan");
/** Lives as long as the page: it is no change to save, and no copy has it. */
export const passing = word("passing");
/** Noted when the node is drawn: it is no change to save. */
export const measured = word("measured");

/** An empty text says nothing. */
export const unlessEmpty = (said: unknown) => String(said) || undefined;
