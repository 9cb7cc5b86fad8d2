/*
 * Condenses the record of one run into a card that tells a model how to do the task again, without
 * the values, addresses or selectors of that run. distillProcedureCard reads the loose record into
 * steps with plain texts, words each step through cardStepOf, and gathers criteria, pitfalls and
 * recovery hints from the feedback. Free text from the record passes through stripLeakage, mostly
 * by way of clamp, before it enters the card. Nothing is shared between calls.
 */
import {
  fieldsOf,
  firstText,
  type LooseRecord,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import type { Feedback } from "./live-page.ts";

export const VALUE_PLACEHOLDER = "<task-provided>";

const LONGEST_TEXT = 120;
const LONGEST_ID = 60;
const SIGNED_IN = "an authenticated session for the system (log in if redirected to a sign-in page)";
const ANY_SUCCESS = "the page confirms the action succeeded (success state / expected result visible)";

/** In this order: ids, tokens, personal data, then what breaks with the next layout. */
const LEAKS: readonly (readonly [RegExp, string])[] = [
  [/\b[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}\b/gi, "<id>"],
  [/\b[\da-f]{24,}\b/gi, "<id>"],
  [/\beyJ[\w.-]{10,}/g, "<token>"],
  [/Bearer\s+[\w.-]+/gi, "Bearer <token>"],
  [/[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, "<email>"],
  [/\+?\b\d[\d ()-]{7,}\d\b/g, "<phone>"],
  [/\bat *\(?\d{2,4} *, *\d{2,4}\)?/gi, ""],
  [/[#.][a-z_][\w-]*(?: *[>+~] *[#.][a-z_][\w-]*)*/gi, ""],
  [/\[[a-z-]+=(?:"[^"]*"|'[^']*')\]/gi, ""],
];

/**
 * The shape that an autonomous run records. distillProcedureCard does not rely on it and takes any
 * value.
 */
export interface TrajectoryStep {
  readonly observation: { readonly url: string; readonly title?: string };
  readonly action: {
    readonly type: string;
    readonly label: string;
    readonly target: string;
    readonly risk?: string;
    readonly note?: string;
  };
  readonly feedback?: Partial<Feedback>;
}

interface CardStep {
  readonly action: string;
  readonly target: string;
  readonly note: string;
}

/** One task in words, for a model that finds the controls on the live page. */
export interface WebProcedureCard {
  readonly schemaVersion: 1;
  readonly id: string;
  readonly intent: string;
  readonly preconditions: readonly string[];
  readonly steps: readonly (CardStep & { readonly order: number })[];
  readonly completionCriteria: readonly string[];
  readonly pitfalls: readonly string[];
  readonly recovery: readonly string[];
  /**
   * A new card starts with one run; merging an equal card into a graph raises the number.
   */
  readonly provenance: { readonly source: string; readonly runs: number; readonly success: boolean };
}

/**
 * Each pattern works on what the former ones left, so the order matters: the selector pattern, if
 * it came first, would cut the ending off an e-mail address and leave the rest unmasked. The last
 * line closes the gaps, so "Name #user > .field" ends as "Name".
 */
export function stripLeakage(text: string): string {
  const stripped = LEAKS.reduce((rest, [leak, replacement]) => rest.replace(leak, replacement), text);
  return stripped.replace(/\s{2,}/g, " ").trim();
}

/**
 * Strips before it cuts, since half a token might no longer match its pattern. A text of 130
 * characters keeps 119 and the ellipsis, 120 in all.
 */
function clamp(text: string): string {
  const stripped = stripLeakage(text);
  return stripped.length > LONGEST_TEXT ? `${stripped.slice(0, LONGEST_TEXT - 1)}…` : stripped;
}

/** Runs of letters and digits of any script, in lower case. */
export const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

/**
 * The fallback also serves a label that is nothing but a selector: "#save" is stripped to the
 * empty text.
 */
function semanticTarget({ label, role, locators }: LooseRecord): string {
  return stripLeakage(firstText(label, role, fieldsOf(locators).text)) || "the relevant control";
}

function cardStepOf(done: LooseRecord): CardStep {
  const action = textOf(done.type).toLowerCase();
  const target = semanticTarget(done);
  // An autonomous run keeps no value, only the note that there was one.
  const hasValue = String(done.value ?? "").trim() !== "" || done.note === VALUE_PLACEHOLDER;
  // Both names give the same step, so that cards from different recorders can be compared. The
  // typed value itself is left out.
  if (action === "fill" || action === "type")
    return {
      action: "fill",
      target,
      note: hasValue ? `enter the ${target} value ${VALUE_PLACEHOLDER}` : `fill ${target}`,
    };
  if (action === "goto")
    return { action: "navigate", target: "the target page", note: "open the relevant page" };
  if (action === "select") return { action, target, note: `choose the appropriate ${target}` };
  return {
    action,
    target,
    note: action === "submit" ? `submit via ${target}` : clamp(`${action} ${target}`),
  };
}

/**
 * Missing texts become empty ones, which the code below can test and drop without further checks.
 */
function readSteps(steps: unknown) {
  return recordsOf(steps).map(({ observation, action, feedback }) => {
    const [{ url, title }, { error, validation, success }] = [fieldsOf(observation), fieldsOf(feedback)];
    const texts = {
      title: textOf(title),
      error: textOf(error),
      validation: textOf(validation),
      success: textOf(success),
    };
    return { ...texts, url, action: fieldsOf(action) };
  });
}

/** The trajectory may come from any recorder, and may lack any field. */
export function distillProcedureCard(
  trajectory: unknown,
  options: { id?: string; intent?: string; success?: boolean } = {},
): WebProcedureCard {
  const { instruction, steps: recorded, finalState } = fieldsOf(trajectory);
  // The record's own success wins; the option counts only when the record has none.
  const { signal, success = options.success } = fieldsOf(finalState);
  const steps = readSteps(recorded);
  const intent = clamp(firstText(instruction, options.intent, "complete the task"));
  // Takes the first step that is a goto or has an address. If that one has no title, the card
  // names no start page.
  const startTitle = steps.find(({ action, url }) => action.type === "goto" || url)?.title;
  // The last step with a success text counts, even if silent steps follow it. Clamping comes
  // first, so texts that differ only in a masked part become one.
  const criteria = uniqueStrings(
    [textOf(signal), steps.findLast((step) => step.success)?.success ?? ""].map(clamp),
  );
  const pitfalls = steps.flatMap(({ validation, error }) => [
    validation && `validation: ${validation}`,
    error && `error: ${error}`,
  ]);
  const recovery = steps.map(
    ({ error, action }) =>
      error && `if "${error}" appears, re-check the preceding ${semanticTarget(action)} and retry`,
  );
  // The intent "Invite <email>" gives the id invite-email, and one without letters or digits gives
  // "procedure". Steps without a type are dropped before the numbering, so the order has no gaps,
  // though their errors still count as pitfalls.
  return {
    schemaVersion: 1,
    id: options.id || wordsOf(intent).join("-").slice(0, LONGEST_ID) || "procedure",
    intent,
    preconditions: startTitle ? [SIGNED_IN, `start from: ${clamp(startTitle)}`] : [SIGNED_IN],
    steps: steps
      .filter(({ action }) => textOf(action.type))
      .map(({ action }, index) => ({ order: index + 1, ...cardStepOf(action) })),
    completionCriteria: criteria.length > 0 ? criteria : [ANY_SUCCESS],
    pitfalls: uniqueStrings(pitfalls.map(clamp)),
    recovery: uniqueStrings(recovery.map(clamp)),
    provenance: { source: "demonstration", runs: 1, success: Boolean(success) },
  };
}
