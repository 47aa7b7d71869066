/*
 * Pins where joinSpeech puts blanks between pieces.
 */
import { expect, it } from "vitest";
import { joinSpeech } from "./timed-words";

// Single digits close up, as in 20年, but a number after a Latin word keeps its blank.
it.each([
  [["你好", "世界"], "你好世界"],
  [["Hello,", "world", "!"], "Hello, world!"],
  [["Hello", " world"], "Hello world"],
  [["买", "iPhone", "15", "Pro", "吧"], "买iPhone 15 Pro吧"],
  [["2", "0", "年"], "20年"],
  [["コー", "ヒー"], "コーヒー"],
  [["안녕", "친구"], "안녕 친구"],
])("%j reads %s", (words, text) => {
  expect(joinSpeech(words)).toBe(text);
});
