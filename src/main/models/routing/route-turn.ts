/*
 * Picks the model that answers one turn. routeTurn cleans the selection against the options,
 * measures the request and drops models that lack needed tools. A pinned or manual id is then
 * looked up directly, while an automatic selection is narrowed to its pool and handed to
 * chooseAutomatically for filtering and ranking. Refusals carry the same mode, selection and
 * workload as successes, so a caller can explain either. No state is kept between calls.
 */
import type { ModelOption } from "../../../shared/channels/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { ModelRoute, RouteReason, TurnModelRequest, TurnWorkload } from "../types.ts";
import { normalizeSelection } from "./selection.ts";

const COMPLEX_CHARS = 6000;
const COMPLEX_FILES = 4;
/**
 * The end anchor binds only the extensions, which are therefore matched at the end of the joined
 * text, where the path stands; "image/" counts anywhere in it.
 */
const IMAGE = /image\/|\.(?:png|jpe?g|gif|webp|bmp)$/i;

/** One locale for everybody, or two machines would route differently. */
const collator = new Intl.Collator("en");

export interface RouteQuestion extends Omit<TurnModelRequest, "sessionId"> {
  readonly options: readonly ModelOption[];
  /** The active preset's model: no automatic choice is worse than it. */
  readonly fallbackId?: string;
}

function estimateWorkload(text: string, files: readonly unknown[]): TurnWorkload {
  const hasImages = files
    .map(fieldsOf)
    .some(({ mime, type, path }) => IMAGE.test([mime, type, path].map(textOf).join(" ")));
  // The two limits differ at the edge: 6000 characters are still simple and 6001 are complex, but
  // the fourth file already counts.
  const complex = text.length > COMPLEX_CHARS || files.length >= COMPLEX_FILES;
  return { contentLength: text.length, fileCount: files.length, hasImages, complex };
}

/** The model of one turn. The same selection, options and request always give the same one. */
export function routeTurn(question: RouteQuestion): ModelRoute {
  const { options, fallbackId, pinnedModelId, requirements = {} } = question;
  const selection = normalizeSelection(question.selection, options, fallbackId);
  const workload = estimateWorkload(question.text ?? "", question.files ?? []);
  const facts = { mode: selection.mode, selection, workload };
  const fail = (error: string): ModelRoute => ({ ok: false, error, ...facts, model: null });
  if (options.length === 0) return fail("NO_MODEL_AVAILABLE");

  const serving = options.filter(({ capabilities }) => !requirements.tools || capabilities.toolCall);
  // A pinned id wins over a manual one. Both are searched in the tool-filtered list, so a named
  // model that cannot call needed tools is refused instead of being replaced.
  if (pinnedModelId || selection.mode === "manual") {
    const model = serving.find(({ id }) => id === (pinnedModelId || selection.manualModelId));
    const reason = pinnedModelId ? "inherited_turn" : "user_selected";
    return model ? { ok: true, ...facts, reason, model } : fail("INVALID_MODEL_SELECTION");
  }
  const allowedIds = new Set(selection.autoModelIds);
  const allowed = serving.filter(
    ({ id, capabilities }) => allowedIds.has(id) && (!requirements.nativeVision || capabilities.vision),
  );
  const { model, reason } = chooseAutomatically(allowed, question, workload);
  return model ? { ok: true, ...facts, reason, model } : fail("NO_ELIGIBLE_MODEL");
}

const isRated = ({ routing }: ModelOption) => routing.quality !== null;
const qualityOf = ({ routing }: ModelOption) => routing.quality ?? 0;

type Order = (one: ModelOption, other: ModelOption) => number;
const byId: Order = (one, other) => collator.compare(one.id, other.id);
/**
 * A difference of 0 falls through to the next order, so ties end at the id and the order of the
 * options does not matter. With equal cost and quality "cheap" comes before "Twin", which a plain
 * comparison of code units would reverse.
 */
const byQuality: Order = (one, other) => qualityOf(other) - qualityOf(one) || byId(one, other);
const byCost: Order = (one, other) =>
  (one.routing.cost ?? 0) - (other.routing.cost ?? 0) || byQuality(one, other);

/** Filters by what the turn needs, then ranks. A model without a rating is not taken for a weak one. */
function chooseAutomatically(
  allowed: readonly ModelOption[],
  { fallbackId, requirements = {} }: RouteQuestion,
  workload: TurnWorkload,
): { model: ModelOption | undefined; reason: RouteReason } {
  const baseline = allowed.find(({ id }) => id === fallbackId);
  // One unrated model among the allowed ones makes the comparison with the baseline meaningless,
  // so only the baseline stays.
  const keepsBaseline = baseline !== undefined && !allowed.every(isRated);
  // With a baseline of 0.7 a model of 0.6 is dropped however cheap it is. Without a baseline the
  // floor of 0 removes nobody.
  const floor = baseline ? qualityOf(baseline) : 0;
  const goodEnough = keepsBaseline ? [baseline] : allowed.filter((model) => qualityOf(model) >= floor);

  const needed = requirements.contextTokens ?? 0;
  const fitting = goodEnough.filter(
    ({ limits }) => limits.contextTokens === null || limits.contextTokens >= needed,
  );
  // The engine then keeps the turn inside the window by compaction.
  const roomy = fitting.length === 0 && requirements.allowContextMaintenance ? goodEnough : fitting;
  // Seeing images is a preference here: if no model left can see, the pool stays as it was. Only
  // requirements.nativeVision excludes models for it.
  const seeing = workload.hasImages ? roomy.filter(({ capabilities }) => capabilities.vision) : [];
  const pool = seeing.length > 0 ? seeing : roomy;

  const pick = (order: Order, reason: RouteReason) => ({
    model: pool.toSorted(order)[0],
    reason: seeing.length > 0 ? "vision_capability" : reason,
  });
  if (keepsBaseline || !pool.every(isRated)) return pick(byId, "baseline_no_ranking");
  // byCost would read an unknown price as 0 and favour it, so one such model switches the whole
  // pool to quality. An empty pool passes both checks and yields an undefined model, which
  // routeTurn turns into a refusal.
  if (workload.complex || pool.some(({ routing }) => routing.cost === null))
    return pick(byQuality, "quality_priority");
  return pick(byCost, "cost_with_quality_floor");
}
