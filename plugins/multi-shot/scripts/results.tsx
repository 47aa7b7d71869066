/*
 * Shows the open task with its pictures, or else the uploaded picture, or else an invitation to
 * upload, next to a rail of tasks. What is open follows from activeTaskId and source in the
 * studio's state; the view selected within a task is the one thing remembered here. Clicks go to
 * the studio's methods, and the changed state comes back as props.
 */
import { useState } from "react";
import { Button } from "../../sdk/view/controls";
import { Glyph } from "../../sdk/view/glyph";
import { Picture, Tile } from "../../sdk/view/pictures";
import { PRESETS } from "./presets";
import { type Studio, type StudioState, tasksOf } from "./studio";
import type { Task } from "./tasks";
import type { Texts } from "./texts";

/**
 * Views count from 0, so -1 can stand for the original picture without clashing with one of them.
 */
const SOURCE_SLOT = -1;

type Props = { studio: Studio; state: StudioState; t: Texts };

/**
 * With pathLength set to 100, the dash length is a percentage of the circle whatever its radius: a
 * value of 40 draws two fifths of the ring.
 */
const ProgressRing = ({ value, t }: { value: number; t: Texts }) => (
  <span className="over is-veil">
    <span className="ring">
      <svg width={42} height={42} aria-hidden="true">
        <circle cx={21} cy={21} r={20} opacity={0.3} />
        <circle cx={21} cy={21} r={20} pathLength={100} strokeDasharray={`${value} 100`} />
      </svg>
      <Glyph name="image" />
    </span>
    <span>{value}%</span>
    <span>{t.generating_wait}</span>
  </span>
);

/**
 * The chosen slot is local state. The parent keys this component by task id, so opening another
 * task mounts it afresh at the first view.
 */
function TaskView({ studio, state, t, task }: Props & { task: Task }) {
  const [slot, setSlot] = useState(0);
  const isRunning = task.status === "creating";
  // Pictures fill the slots in the order they arrive, so a slot's number does not tell which
  // camera made the picture. A slot not yet filled gives undefined.
  const image: string | undefined = slot === SOURCE_SLOT ? task.imageUrl : task.images[slot];
  // The original is tested first because it is there whatever the status. With four views and two
  // pictures in, the last two slots read as generating while the task runs and as failed once it
  // has ended.
  const kind = slot === SOURCE_SLOT ? "original" : image ? "result" : isRunning ? "generating" : "failed";
  const name = `multi-shot-${task.id}-${slot === SOURCE_SLOT ? "original" : `view-${slot + 1}`}`;
  // One slot per expected view from the start, so the strip keeps its length while pictures come
  // in.
  const slots = Array.from({ length: task.total }, (_, index) => index);

  // A slot without a picture shows the original underneath the progress or failure veil, and its
  // download button is disabled. The button is also disabled during an export, whichever task
  // started it.
  return (
    <>
      <Picture className="result" url={image ?? task.imageUrl} alt={`tracking-multiview-${kind}`}>
        {kind === "generating" && <ProgressRing value={state.progress[task.id] ?? 0} t={t} />}
        {kind === "failed" && (
          <span className="over is-veil">
            <Glyph name="broken" size={48} />
            {t.failed_retry}
          </span>
        )}
      </Picture>
      <Button
        className="button"
        disabled={!image || state.isExporting}
        onClick={() => image && studio.exportImage(image, name)}
      >
        <Glyph name="download" />
        {state.isExporting ? t.exporting : t.download}
      </Button>
      <div className="strip">
        <Tile
          label="Original image"
          cover={task.imageUrl}
          active={slot === SOURCE_SLOT}
          onClick={() => setSlot(SOURCE_SLOT)}
        />
        <hr />
        {slots.map((one) => (
          <Tile
            key={one}
            label={`View ${one + 1}`}
            cover={task.images[one] ?? task.imageUrl}
            active={slot === one}
            generating={!task.images[one] && isRunning}
            failed={!task.images[one]}
            onClick={() => setSlot(one)}
          />
        ))}
      </div>
    </>
  );
}

/**
 * Skips the first preset and uses the other covers as decoration; their empty alt text keeps them
 * out of what a screen reader announces.
 */
const EmptyState = ({ studio, t }: Props) => (
  <>
    <h1>{t.title}</h1>
    <p className="caption">{t.subtitle}</p>
    <div className="empty-cover">
      {PRESETS.slice(1).map(({ id, thumbUrl }) => (
        <img key={id} src={thumbUrl} alt="" />
      ))}
    </div>
    <Button className="button empty-upload" onClick={studio.requestImage}>
      <Glyph name="upload" />
      {t.upload}
    </Button>
  </>
);

export function ResultArea(props: Props) {
  const { studio, state, t } = props;
  const tasks = tasksOf(state);
  // An id that matches no task gives undefined, as when the open task has been removed from the
  // history. The page then falls back to the source picture or the empty state.
  const active = tasks.find(({ id }) => id === state.activeTaskId);
  return (
    <>
      <main className="main">
        {active && <TaskView key={active.id} task={active} {...props} />}
        {!active && state.source && (
          <Picture className="result" url={state.source.imageUrl} alt="tracking-multiview-uploaded" />
        )}
        {!active && !state.source && <EmptyState {...props} />}
      </main>
      <nav className="rail">
        <Tile label={t.new_creation} icon="plus" active={!active} onClick={studio.newCreation} />
        {tasks.map((task) => (
          <Tile
            key={task.id}
            label={task.id}
            cover={task.images[0] ?? task.imageUrl}
            active={task === active}
            generating={task.status === "creating"}
            failed={task.status === "failed"}
            onClick={() => studio.selectTask(task)}
            onDelete={() => studio.deleteTask(task.id)}
          />
        ))}
      </nav>
    </>
  );
}
