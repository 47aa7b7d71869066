/*
 * Decides where a source film is cut, trying three ways in turn. `planReshoot` asks a model, goes
 * over to the film's events if that gives no plan, and to the spoken words if the events give no
 * shots. A failed request is not thrown on but comes back as a `PlannerInfo` with `ok: false` and
 * a reason, so the caller gets a plan as well as the news of how it came about.
 */
import { LONGFILM_SINGLE_SHOT_MAX, LONGFORM_PLANNER_MODEL } from "../../../../../common/models/catalogue";
import { videoCapsOf } from "../../../../../common/models/catalogue-rules";
import { LONGFORM_MIN_SPAN, LONGFORM_TARGET_SPAN } from "../../../../../common/models/segment-models";
import type { ContentEvent } from "../../../../../common/planning/long/events";
import { tokensFor } from "../../../../../common/planning/long/film-requests";
import {
  LONGFORM_PLAN_RETRY,
  LONGFORM_PLAN_SYSTEM,
  longformPlanMessage,
  normalizeGeminiPlan,
  type PlanQuestion,
  parseLongformPlanJson,
} from "../../../../../common/planning/long/model-plan";
import type { PlannerInfo } from "../../../../../common/planning/long/records";
import { planShots } from "../../../../../common/planning/long/shot-planner";
import { planSegments } from "../../../../../common/planning/long/source-planner";
import { asNumber, failureOf } from "../../../../../common/values";
import type { Canvas } from "../../../core/canvas";
import { paidOnce, videoToolsOf } from "../../plan/source";
import type { ClipStudy } from "../analysis/analyze";

/* Where a re-shoot is cut: by a model, else by the film's events, else by its pauses. */

export interface Cutting {
  duration: number;
  modelId: string;
  modelMax: number;
  /**
   * Unset means one shot per segment, which is also how the first plan is made.
   */
  multiShot?: boolean;
}

/**
 * The shortest shot is what the model can make, but at least 4 seconds, also for a model that is
 * not in the catalogue. `maxShots` follows from the length: 100 seconds allow 25.
 */
export const planOnEvents = (events: ContentEvent[], { duration, modelId, modelMax, multiShot }: Cutting) =>
  planShots({
    events,
    duration,
    modelMax,
    multiShot,
    modelMin: Math.max(4, videoCapsOf(modelId)?.duration.min ?? 4),
    singleMax: LONGFILM_SINGLE_SHOT_MAX,
    // The usual cap would merge a long film into segments that no model makes.
    maxShots: Math.floor(duration / 4),
  });

/** A plan that breaks a rule is not asked for again; an answer that is no plan is, once. */
async function requestLongformPlanFromGemini(
  canvas: Canvas,
  question: PlanQuestion,
  message: string,
  once: string,
) {
  // Starts as a failure and becomes `ok` only with a plan that has passed the rules.
  const planner: PlannerInfo = { model: LONGFORM_PLANNER_MODEL, ok: false, credits: 0 };
  async function ask(...more: string[]) {
    // Room for twice the least number of segments: 60 seconds with a longest segment of 15 reckon
    // with 8.
    const maxTokens = tokensFor((2 * question.duration) / question.modelMax);
    const request = { system: LONGFORM_PLAN_SYSTEM, model: planner.model, maxTokens, once };
    const reply = await canvas.bridge!.mirabo.planChat({
      ...request,
      message: [message, ...more].join("\n\n"),
    });
    // Added up and not set, so a second question counts too, and the sum is kept when the request
    // fails in the end.
    planner.credits += asNumber(reply.credits);
    return parseLongformPlanJson(reply.content);
  }
  try {
    let segments = await ask();
    if (!segments) {
      // The second question goes out under the same `once`, so that key has to be forgotten before
      // it.
      await videoToolsOf(canvas).forget({ once });
      segments = await ask(LONGFORM_PLAN_RETRY);
    }
    if (!segments) throw new Error("两次都没有返回可解析的 JSON");
    // Parsing shows only that the answer is a list of segments; whether they fit the film's length
    // and cuts is settled here, and a breach ends in the catch below.
    const checked = normalizeGeminiPlan(segments, question);
    if (!checked.ok) throw new Error(checked.reason);
    return { planner: { ...planner, ok: true }, plan: checked.plan };
  } catch (error) {
    return { planner: { ...planner, reason: failureOf(error).message || "调用失败" } };
  }
}

/** The model is asked once for each version of a plan. */
export async function planReshoot(
  canvas: Canvas,
  { analysis, events, words }: ClipStudy,
  cutting: Cutting,
  version: number,
) {
  const { duration, modelMax } = cutting;
  const question = { duration, modelMax, cuts: analysis.sceneCuts };
  const message = longformPlanMessage(question, analysis.samples, words);
  // The key holds the version and the whole message, so a new version, or a film that was heard
  // otherwise, is another question. The last callback tells `paidOnce` whether an answer is a
  // success.
  const { planner, plan: asked } = await paidOnce(
    canvas,
    `plan ${version} ${message}`,
    (once) => requestLongformPlanFromGemini(canvas, question, message, once),
    (answer) => answer.planner.ok,
  );
  // The `planner` of a failed request goes along unchanged, which lets the panel give the reason
  // beside the plan that came instead.
  const plan = asked ?? planOnEvents(events, cutting);
  if (plan.shots.length > 0) return { planner, plan };
  const spans = { targetSpan: LONGFORM_TARGET_SPAN, minSpan: LONGFORM_MIN_SPAN, maxSpan: modelMax };
  // This planner calls its result `segments`; it is renamed so that the three ways return the same
  // shape.
  const { segments, ...rest } = planSegments({ ...question, ...spans, words });
  return { planner, plan: { ...rest, shots: segments } };
}
