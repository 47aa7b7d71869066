// Pebbo, the mascot: pebbo(x, y, u, options) draws it standing on (x, y), 10u wide and 8u tall.
// feel, emotions, turn and move answer options; lay them over each other with { ...a, ...b }. Null clears a field.
export * from "./body";
export * from "./dances";
export * from "./emotes";
export * from "./emotion-table";
export * from "./emotions";
export * from "./options";
export * from "./views";
