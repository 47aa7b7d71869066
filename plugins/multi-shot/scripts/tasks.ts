import { recordsOf, textsOf } from "../../../common/values";
import { checkedSetup, type Setup } from "./cameras";

/** One press of the generate button, with the setup as it was then. */
export interface Task extends Partial<Setup> {
  id: string;
  createdAt: number;
  imageUrl: string;
  imagePath?: string;
  status: "creating" | "success" | "failed";
  /** In the order of their arrival. */
  images: string[];
  total: number;
  done: number;
}

export const parseHistory = (stored: unknown): Task[] =>
  recordsOf(stored).flatMap((record) => {
    const { id, imageUrl, createdAt, total } = record;
    const images = textsOf(record.images);
    const [imagePath] = textsOf([record.imagePath]);
    if (typeof id !== "string" || typeof imageUrl !== "string" || images.length === 0) return [];
    // An address of an earlier page's own origin leads nowhere now.
    if (/^\/(?!api\/plugins\/)/.test(imageUrl) && !imagePath) return [];
    return {
      id,
      imageUrl,
      imagePath,
      images,
      status: "success" as const,
      done: images.length,
      ...checkedSetup(record),
      createdAt: typeof createdAt === "number" ? createdAt : 0,
      total: typeof total === "number" ? total : images.length,
    };
  });

/** One more camera has answered, with or without a picture. */
export function advanced(task: Task, image?: string): Task {
  const images = image ? [...task.images, image] : task.images;
  const done = task.done + 1;
  const end = images.length > 0 ? "success" : "failed";
  return { ...task, images, done, status: done < task.total ? "creating" : end };
}

export const TICK_MS = 1200;

/** Nobody knows how far a picture is: the figure rises fast, slows down, and waits at 95. */
export function ticked(progress: number): number {
  const most = progress < 50 ? 3 : progress < 80 ? 2 : 1;
  return Math.min(95, progress + 1 + Math.floor(Math.random() * most));
}
