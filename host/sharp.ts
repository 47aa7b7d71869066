import sharp from "sharp";

// Its cache keeps files open, which on Windows nobody can then change, and shows some as they were before a change.
sharp.cache(false);

export default sharp;
