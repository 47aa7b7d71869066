/*
 * Shows one storyboard entry: a board of its frames, an export bar below it and, once the entry
 * has succeeded, a strip of tiles to choose from. `hdCell` in the studio's store decides what is
 * seen: undefined stands for the whole board, a number for that enlarged frame. Choices are
 * written to the store or passed to the studio, and reach these components again through `state`.
 * The frames come from useCells, which hands out stored addresses or cuts the whole picture in the
 * browser.
 */
import { type CSSProperties, type ReactNode, useEffect, useState } from "react";
import { Button, ordering, useMenu } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { Picture, Tile } from "../../sdk/view/pictures";
import { type Entry, storedCells, wholeOf } from "./entries";
import { sliceGridImage } from "./frames";
import { aspectOf } from "./grid";
import type { Props } from "./settings";

type EntryProps = Props & { entry: Entry };

/** The stored frames, else frames that are cut here; null when the picture cannot be cut. */
function useCells(entry: Entry): string[] | null | undefined {
  const stored = storedCells(entry);
  // Frames that are on the screen are not loaded once more when their copies have been stored.
  const [wasStored] = useState(!!stored);
  // An empty address switches the effect below off. `wasStored` is the answer of the first render,
  // so copies that are stored later do not change it.
  const address = wasStored ? "" : (entry.imageUrl ?? wholeOf(entry));
  const { rows, cols } = entry.gridSetting;
  // Undefined while the picture is being cut, null when that failed, else one object URL for each
  // frame.
  const [cut, setCut] = useState<string[] | null>();
  useEffect(() => {
    if (!address) return undefined;
    let urls: string[] = [];
    let isWanted = true;
    sliceGridImage(address, { rows, cols }).then(
      (cells) => {
        if (!isWanted) return;
        urls = cells.map((cell) => URL.createObjectURL(cell));
        setCut(urls);
      },
      () => isWanted && setCut(null),
    );
    // Runs when the address or the layout changes, and on unmount. `isWanted` keeps a late result
    // from making object URLs that nobody would revoke. Those already made are revoked here, since
    // the browser would otherwise hold their blobs as long as the page lives, and `cut` is emptied
    // so that dead addresses are not drawn.
    return () => {
      isWanted = false;
      setCut(undefined);
      for (const url of urls) URL.revokeObjectURL(url);
    };
  }, [address, rows, cols]);
  // After a failed cut, copies that have been stored in the meantime still help; without them the
  // null goes on to the caller.
  return wasStored || cut === null ? (stored ?? cut) : cut;
}

/** As large as fits, with so many cells of that shape. */
const Board = (props: { aspect: number; rows?: number; cols?: number; children: ReactNode }) => (
  <div className="stage">
    <div
      className="board"
      style={
        { "--aspect": props.aspect, "--rows": props.rows ?? 1, "--cols": props.cols ?? 1 } as CSSProperties
      }
    >
      {props.children}
    </div>
  </div>
);

const Waiting = ({ failed = false }) => (
  <div className="cell">
    <span className="over">
      <Glyph name={failed ? "broken" : "spinner"} size={32} />
    </span>
  </div>
);

function MainArea({ studio, state: { hdCell }, entry, t }: EntryProps) {
  const cells = useCells(entry);
  const { rows, cols } = entry.gridSetting;
  const aspect = aspectOf(entry.gridSetting);
  // Compared with undefined because cell 0 is a valid choice. A chosen cell without an enlarged
  // version gives undefined too, and the board is shown instead.
  const hd = hdCell === undefined ? undefined : entry.hdSubs?.[hdCell];
  // `over` stands beside the button and not inside it, so a click on the HD button does not open
  // the preview as well.
  const frame = (url: string, alt: string, over?: ReactNode) => (
    <div className="cell" key={url}>
      <Button onClick={() => studio.store.set({ preview: url })}>
        <Picture url={url} alt={alt} />
      </Button>
      {over}
    </div>
  );
  // Cells count from 0. The button is locked while its frame is "creating", and can be pressed
  // again after a failure.
  const hdButton = (cell: number) => {
    const isRunning = entry.hdSubs?.[cell]?.status === "creating";
    return (
      <Button
        className="hd"
        title={t.hd}
        disabled={isRunning}
        onClick={() => studio.upscaleCell(entry, cell)}
      >
        <Glyph name={isRunning ? "spinner" : "spark"} size={12} />
        {isRunning ? t.hd : `2K ${t.hd}`}
      </Button>
    );
  };

  if (hd)
    return (
      <Board aspect={aspect}>
        {hd.url ? frame(hd.url, t.hd) : <Waiting failed={hd.status === "failed"} />}
      </Board>
    );
  if (cells) {
    return (
      <Board {...{ aspect, rows, cols }}>
        {cells.map((url, cell) => frame(url, `${t.resultAlt} ${cell + 1}`, hdButton(cell)))}
      </Board>
    );
  }
  // One background tile for each cell: 2 rows and 4 columns give a size of 25% by 50%.
  const lines = <span className="over lines" style={{ backgroundSize: `${100 / cols}% ${100 / rows}%` }} />;
  // The uncut picture fills a single cell, so its shape follows from that of one frame: 9:16 is
  // 0.5625, and in 2 rows and 4 columns that makes 0.5625 * 4 / 2 = 1.125.
  return (
    <Board aspect={(aspect * cols) / rows}>
      {cells === null ? frame(wholeOf(entry), t.resultAlt, lines) : <Waiting />}
    </Board>
  );
}

function ExportBar({ studio, state: { hdCell, isExporting, isSubmitting }, entry, t }: EntryProps) {
  const [isOpen, setOpen, anchor] = useMenu();
  const isHd = hdCell !== undefined;
  // Readiness follows what is on show: the enlarged frame has its own status, apart from that of
  // its board.
  const isReady = !isExporting && (isHd ? entry.hdSubs?.[hdCell] : entry)?.status === "success";
  // A number is the enlarged cell on show; the two words come from the menu, which is drawn for
  // the whole board only.
  function run(what: "full" | "separate" | number) {
    setOpen(false);
    void studio.exportToCanvas(entry, what);
  }
  return (
    <div className="row">
      <div
        className="anchor"
        ref={anchor}
        onPointerEnter={() => setOpen(true)}
        onPointerLeave={() => setOpen(false)}
      >
        <Button className="button" disabled={!isReady} onClick={() => (isHd ? run(hdCell) : setOpen(true))}>
          <Glyph name="download" />
          {isExporting ? t.exporting : t.download}
        </Button>
        {isOpen && isReady && !isHd && (
          <div className="menu is-above">
            <Button onClick={() => run("full")}>{t.downloadFull}</Button>
            <Button onClick={() => run("separate")}>{t.downloadSeparate}</Button>
          </div>
        )}
      </div>
      {!isHd && (
        <Button className="button" disabled={isSubmitting} {...ordering(studio.generateStoryboard)}>
          <Glyph name="reset" />
          {t.regenerate}
        </Button>
      )}
    </div>
  );
}

export function ResultView(props: EntryProps) {
  const { studio, state, entry, t } = props;
  // Without a recorded order the keys serve, which JavaScript lists in ascending order for whole
  // numbers. They are strings, and must be numbers again to equal `hdCell`.
  const { hdSubs = {}, hdOrder = Object.keys(hdSubs).map(Number) } = entry;
  const enlarged = hdOrder.filter((cell) => hdSubs[cell]);
  // Without an argument this stands for the whole board: active while `hdCell` is undefined, and a
  // click makes it undefined again.
  const choosing = (hdCell?: number) => ({
    active: state.hdCell === hdCell,
    onClick: () => studio.store.set({ hdCell }),
  });
  return (
    <>
      <MainArea {...props} />
      <ExportBar {...props} />
      {entry.status === "success" && (
        <div className="strip">
          <Tile label={t.fullImageLabel} cover={wholeOf(entry)} {...choosing()} />
          {enlarged.length > 0 && <hr />}
          {enlarged.map((cell) => (
            <Tile
              key={cell}
              label={`${t.hd} ${cell + 1}`}
              badge="HD"
              cover={hdSubs[cell].url}
              generating={hdSubs[cell].status === "creating"}
              failed={hdSubs[cell].status === "failed"}
              {...choosing(cell)}
            />
          ))}
        </div>
      )}
    </>
  );
}
