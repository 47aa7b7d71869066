import { failureOf } from "../../common/values";

/** One take from the microphone. Whatever way it ends, the microphone is closed. */
export interface Take {
  readonly startedAt: number;
  /** How loud it was, from 0 to 1, oldest first; empty where the page cannot measure it. */
  readonly levels: number[];
  /** The compressed sound, once the take has ended: by a call, or because the microphone went away. */
  readonly sound: Promise<Blob>;
  stop(): void;
}

const FORMATS = ["audio/webm;codecs=opus", "audio/webm", "audio/ogg;codecs=opus"];
const LEVELS_MAX = 600;

/** How a take is listened to: each `every` milliseconds the latest samples, from -1 to 1, give one level. */
export interface Meter {
  every: number;
  samples: number;
  levelOf(samples: Float32Array): number;
}

const PEAKS: Meter = {
  every: 25,
  samples: 1024,
  levelOf: (samples) =>
    Math.min(1, 1.35 * samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0)),
};

export const formatClock = (seconds: number) =>
  `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;

export const recordingSupported = () =>
  typeof MediaRecorder !== "undefined" && Boolean(navigator.mediaDevices?.getUserMedia);

const ERRORS: Record<string, string> = {
  NotAllowedError: "没拿到麦克风权限：在系统设置里允许后重试",
  SecurityError: "没拿到麦克风权限：在系统设置里允许后重试",
  NotFoundError: "没有找到麦克风设备",
  NotReadableError: "麦克风被其他程序占用了",
  OverconstrainedError: "麦克风不支持当前参数，换个设备试试",
};

export const recordingErrorText = (error: unknown): string =>
  ERRORS[failureOf(error).name ?? ""] ?? `录音失败：${failureOf(error).message || "未知错误"}`;

/** Listens along, on its own timer: frames are not drawn while the window is hidden. */
function measure(stream: MediaStream, levels: number[], meter: Meter): () => void {
  const context = new AudioContext();
  const analyser = context.createAnalyser();
  analyser.fftSize = meter.samples;
  context.createMediaStreamSource(stream).connect(analyser);
  void context.resume().catch(() => undefined);
  const samples = new Float32Array(meter.samples);
  const timer = setInterval(() => {
    analyser.getFloatTimeDomainData(samples);
    levels.push(meter.levelOf(samples));
    if (levels.length > LEVELS_MAX) levels.shift();
  }, meter.every);
  return () => {
    clearInterval(timer);
    void context.close().catch(() => undefined);
  };
}

/** `isWanted` is asked once the user has allowed it: that may take long, and nothing may listen for nobody. */
export async function openTake(isWanted: () => boolean, meter = PEAKS): Promise<Take | undefined> {
  const audio = { channelCount: 1, echoCancellation: true, noiseSuppression: true };
  const stream = await navigator.mediaDevices.getUserMedia({ audio });
  const levels: number[] = [];
  let endMeasuring = () => undefined as void;
  const release = () => {
    endMeasuring();
    for (const track of stream.getTracks()) track.stop();
  };
  if (!isWanted()) {
    release();
    return undefined;
  }
  try {
    const mimeType = FORMATS.find((format) => MediaRecorder.isTypeSupported?.(format));
    const recorder = new MediaRecorder(stream, mimeType ? { mimeType } : undefined);
    const pieces: Blob[] = [];
    const sound = new Promise<Blob>((resolve) => {
      recorder.ondataavailable = ({ data }) => void (data.size > 0 && pieces.push(data));
      recorder.onstop = () => {
        release();
        resolve(new Blob(pieces, { type: recorder.mimeType || "audio/webm" }));
      };
    });
    recorder.start();
    try {
      endMeasuring = measure(stream, levels, meter);
    } catch {
      // The take goes on without its waveform.
    }
    const stop = () => {
      if (recorder.state !== "inactive") recorder.stop();
      release();
    };
    return { startedAt: Date.now(), levels, sound, stop };
  } catch (error) {
    release();
    throw error;
  }
}
