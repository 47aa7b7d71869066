const ray = (degrees: number) => `<path d="M12 3.5v5" transform="rotate(${degrees} 12 12)"/>`;

const MARKS: Record<string, string> = {
  gemini:
    '<path d="M12 3c.7 5.3 3.7 8.3 9 9-5.3.7-8.3 3.7-9 9-.7-5.3-3.7-8.3-9-9 5.3-.7 8.3-3.7 9-9Z" fill="currentColor" stroke="none"/>',
  claude: [0, 45, 90, 135, 180, 225, 270, 315].map(ray).join(""),
  openai: '<path d="m12 3.5 7.4 4.2v8.6L12 20.5l-7.4-4.2V7.7Z"/><circle cx="12" cy="12" r="3"/>',
  grok: '<circle cx="12" cy="12" r="7.5"/><path d="M5 19 19 5"/>',
};

/** A small tile for the maker of a model. */
export const brandMark = (mark: string): string => {
  const name = Object.hasOwn(MARKS, mark) ? mark : "grok";
  return `<svg class="brand-mark is-${name}" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2.2" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${MARKS[name]}</svg>`;
};
