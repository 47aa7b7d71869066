// The film's settings.

export interface Project {
  duration: number;
  bpm: number;
  offset: number;
  audio?: string;
}

export const PROJECT: Project = {
  // Seconds.
  duration: 11,
  // Moods and dances follow this beat: give the song's tempo, and the time of its first downbeat.
  bpm: 120,
  offset: 0,
  // The music, relative to the project folder. Write the path itself: encoding reads this file as text.
  // audio: "assets/song.mp3",
};
