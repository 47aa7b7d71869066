/*
 * Shows pictures with their loading and failure states, and builds the clickable squares of a
 * panel on top of them. `Picture` turns a stored address into a loadable one and tracks how the
 * load ended; `Tile` lays a status mark, a badge and a delete button around it. `OptionCard` uses
 * a plain image instead and keeps no state.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { served } from "../pictures";
import { Button } from "./controls";
import { Glyph, type GlyphName } from "./glyph";

/** A picture that pulses until it is there, and then fades in. What it is given lies over it. */
export function Picture(props: { url: string; alt?: string; className?: string; children?: ReactNode }) {
  const { url, alt = "", className = "" } = props;
  // The result is kept with the address it belongs to. When `url` changes from A to B, the result
  // of A no longer matches, so the status is "loading" again in that same render, with no effect
  // to reset it.
  const [ended, setEnded] = useState({ url: "", status: "" });
  const status = ended.url === url ? ended.status : "loading";
  return (
    <span className={`picture is-${status} ${className}`}>
      <img
        src={served(url)}
        alt={alt}
        loading="lazy"
        decoding="async"
        draggable={false}
        onLoad={() => setEnded({ url, status: "loaded" })}
        onError={() => setEnded({ url, status: "error" })}
      />
      {status === "error" && (
        <span className="over">
          <Glyph name="broken" size={48} />
        </span>
      )}
      {status !== "loading" && props.children}
    </span>
  );
}

interface TileProps {
  label: string;
  cover?: string;
  /**
   * Seen only when there is neither a cover nor a mark for generating or failed.
   */
  icon?: GlyphName;
  badge?: string;
  active: boolean;
  generating?: boolean;
  failed?: boolean;
  onClick(): void;
  /**
   * The delete button appears only if this is given, and stays away while the tile is generating
   * or has failed.
   */
  onDelete?(): void;
}

/** A small square that stands for a task or one of its pictures. */
export function Tile({ label, cover, icon = "image", badge, active, generating, failed, ...on }: TileProps) {
  const element = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // "nearest" scrolls no further than needed, and not at all if the tile is already in view.
    if (active) element.current?.scrollIntoView({ behavior: "smooth", block: "nearest", inline: "nearest" });
  }, [active]);
  // Generating wins over failed, so a task that is run again shows the spinner and not its earlier
  // failure.
  const mark = generating ? "spinner" : failed ? "broken" : undefined;
  return (
    <div className="tile" ref={element}>
      <Button aria-label={label} aria-pressed={active} onClick={on.onClick}>
        {cover && <Picture url={cover} />}
        {(mark || !cover) && (
          <span className={cover || failed ? "over is-veil" : "over"}>
            <Glyph name={mark ?? icon} size={20} />
          </span>
        )}
        {badge && <span className="badge">{badge}</span>}
      </Button>
      {on.onDelete && !mark && <RemoveButton label="Delete" onClick={on.onDelete} />}
    </div>
  );
}

export const RemoveButton = ({ label, onClick }: { label: string; onClick(): void }) => (
  <Button className="remove" aria-label={label} onClick={onClick}>
    <Glyph name="close" size={10} />
  </Button>
);

/** A preset: a square cover over one line of text. */
export function OptionCard(props: {
  label: string;
  /**
   * Goes to the image as it stands, without `served`, so it has to be an address the browser can
   * load by itself.
   */
  cover?: string;
  selected: boolean;
  dimmed?: boolean;
  /**
   * Shown as a badge; 0 counts as no order, so positions start at 1.
   */
  order?: number;
  onClick(): void;
}) {
  const { label, cover, selected, dimmed, order, onClick } = props;
  return (
    <Button
      className={dimmed ? "option is-dimmed" : "option"}
      title={label}
      aria-pressed={selected}
      onClick={onClick}
    >
      <span className="option-cover">
        {cover ? <img src={cover} alt="" draggable={false} /> : <Glyph name="none" size={24} />}
        {order ? <span className="badge">{order}</span> : null}
      </span>
      <span className="option-label">{label}</span>
    </Button>
  );
}
