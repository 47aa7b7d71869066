import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from "react";
import { Glyph } from "./glyph";

export const Button = (props: ComponentProps<"button">) => <button type="button" {...props} />;

/** A row of buttons of which one is chosen; its class says how it looks. */
export function Choice<Value extends string | number>(props: {
  look: "tabs" | "segmented" | "segmented is-large" | "chips" | "swatches";
  options: [Value, ReactNode][];
  value: Value;
  onChange(value: Value): void;
  children?: ReactNode;
}) {
  return (
    <div className={props.look}>
      {props.options.map(([value, label]) => (
        <Button key={value} aria-pressed={value === props.value} onClick={() => props.onChange(value)}>
          {label}
        </Button>
      ))}
      {props.children}
    </div>
  );
}

export const Field = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="field">
    <span className="caption">{label}</span>
    {children}
  </div>
);

/** For a button that costs: a double click is one order, and so is an Enter that is held. */
export const ordering = (order: () => unknown) => ({
  onClick({ detail }: MouseEvent) {
    if (detail < 2) order();
  },
  onKeyDown(press: KeyboardEvent) {
    if (press.repeat) press.preventDefault();
  },
});

/** The button that the window's Run button presses too. */
export const GenerateButton = (props: {
  label: string;
  busy?: boolean;
  disabled: boolean;
  onClick(): void;
}) => (
  <Button
    className="generate"
    data-run-action=""
    aria-label={props.label}
    title={props.label}
    disabled={props.disabled}
    {...ordering(props.onClick)}
  >
    {props.busy ? <Glyph name="spinner" size={14} /> : <span aria-hidden="true">↑</span>}
  </Button>
);

/** A menu's state; a press outside the element and Escape close it. */
export function useMenu(): [boolean, (open: boolean) => void, RefObject<HTMLDivElement | null>] {
  const [isOpen, setOpen] = useState(false);
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!isOpen) return undefined;
    const closing = new AbortController();
    const { signal } = closing;
    const press = ({ target }: Event) => {
      const menu = element.current;
      if (menu?.contains(target as Node)) return;
      // What was typed counts before the press does. A field that is taken away never tells that it was left.
      const focused = document.activeElement;
      if (focused instanceof HTMLElement && menu?.contains(focused)) focused.blur();
      setOpen(false);
    };
    document.addEventListener("pointerdown", press, { signal });
    document.addEventListener("keydown", ({ key }) => key === "Escape" && setOpen(false), { signal });
    return () => closing.abort();
  }, [isOpen]);
  return [isOpen, setOpen, element];
}

/** Follows the pointer everywhere until it is released. */
export function followDrag(move: (event: PointerEvent) => void, end?: (event: PointerEvent) => void) {
  const dragging = new AbortController();
  const { signal } = dragging;
  const release = (event: PointerEvent) => {
    dragging.abort();
    end?.(event);
  };
  window.addEventListener("pointermove", move, { signal });
  window.addEventListener("pointerup", release, { signal });
  window.addEventListener("pointercancel", release, { signal });
}
