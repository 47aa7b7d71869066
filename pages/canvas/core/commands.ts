/** What the keyboard can ask of the canvas. A menu's entries are records of their own, which call the same functions. */
export interface Command {
  name: string;
  /** Keys as "Mod+Shift+G", "Delete", "N"; Mod is Ctrl or Cmd. */
  keys?: string[];
  /** Absent: always. */
  when?(): boolean;
  run(): void;
}

export interface Commands {
  add(...commands: Command[]): void;
  /** The command that a key press means now. */
  forKey(event: KeyboardEvent): Command | undefined;
}

export function keyName(event: KeyboardEvent): string {
  const key = /^Digit\d$/.test(event.code) ? event.code.slice(5) : event.key;
  return [
    (event.ctrlKey || event.metaKey) && "Mod",
    event.altKey && "Alt",
    event.shiftKey && "Shift",
    key.length === 1 ? key.toUpperCase() : key,
  ]
    .filter(Boolean)
    .join("+");
}

export function createCommands(): Commands {
  const commands = new Map<string, Command>();
  return {
    add(...more) {
      for (const command of more) commands.set(command.name, command);
    },
    forKey(event) {
      const pressed = keyName(event);
      // A tool that is open takes the canvas's keys: it was added later.
      return [...commands.values()]
        .reverse()
        .find((command) => command.keys?.includes(pressed) && (command.when?.() ?? true));
    },
  };
}
