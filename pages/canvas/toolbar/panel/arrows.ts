/** Where an arrow key points: one step to the right and down, or 0 for any other key. */
export function arrowOf(event: Event): [right: number, down: number] {
  const { key } = event as KeyboardEvent;
  return [
    Number(key === "ArrowRight") - Number(key === "ArrowLeft"),
    Number(key === "ArrowDown") - Number(key === "ArrowUp"),
  ];
}
