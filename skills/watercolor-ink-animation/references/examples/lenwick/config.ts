// The example's settings: copy this file over the project's src/config.js.

export const PROJECT = {
  duration: 31.1,
  // The half-time pulse of a song at 154 BPM.
  bpm: 60 / 0.778,
  offset: 0,
  // No song ships with the example. Cut yours to the film's length and name it here.
  // audio: "assets/song.mp3",
};
