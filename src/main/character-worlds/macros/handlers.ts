/*
 * Defines what each macro name does: a map from name to handler, where small wrappers check the
 * number of arguments before the real work. A handler gets arguments that are already expanded, a
 * context snapshot and its own source of random draws. It answers a string, a problem that is
 * passed on unchanged, or null, which missingValueProblem turns into a warning code by the macro's
 * name.
 */
import type { MacroLimits } from "../limits/index.ts";
import type { ContextSnapshot } from "./context.ts";
import { DATE_MACROS, formatDateMacro } from "./dates.ts";
import type { MacroProblem } from "./warnings.ts";

/** Names that read like reaching outside the text. They are reported apart from merely unknown ones. */
export const BLOCKED_NAMES: ReadonlySet<string> = new Set(
  "api command env eval exec fetch file http js shell system tool".split(" "),
);

export interface HandlerCall {
  readonly name: string;
  /** Already expanded. */
  readonly args: readonly string[];
  readonly context: ContextSnapshot;
  readonly limits: MacroLimits;
  /** The next uniform choice below `bound` from this macro's own stream. */
  draw(bound: number): number | MacroProblem;
}

/** Answers the macro's value, a problem that ended it, or null when the call has no value. */
export type Handler = (call: HandlerCall) => string | MacroProblem | null;

/**
 * An empty argument counts as one: "{{user::}}" parses to a single empty argument and so has no
 * value.
 */
const withoutArguments =
  (read: (context: ContextSnapshot) => string | null): Handler =>
  ({ args, context }) =>
    args.length === 0 ? read(context) : null;

const withOneArgument =
  (handle: (argument: string, call: HandlerCall) => string | MacroProblem): Handler =>
  (call) => {
    const [argument] = call.args;
    return argument !== undefined && call.args.length === 1 ? handle(argument, call) : null;
  };

/**
 * Every option must have text, so one empty option voids the whole call. With three options draw
 * answers 0, 1 or 2, which is the index of the chosen one.
 */
const choose: Handler = ({ args, draw }) => {
  if (args.length === 0 || args.includes("")) return null;
  const drawn = draw(args.length);
  return typeof drawn === "number" ? (args[drawn] ?? null) : drawn;
};

const DICE = /^(\d*)[dD](\d+)([+-]\d+)?$/;

function roll(notation: string, { name, limits, draw }: HandlerCall): string | MacroProblem {
  const parts = DICE.exec(notation);
  // A missing count is captured as an empty string, which Number would read as 0. The "||" makes
  // "d20" one die, while "0d6" stays 0 and is rejected below.
  const count = Number(parts?.[1] || 1);
  // Notation that does not match at all ends up with 0 sides and fails the same test as "2d0".
  const sides = Number(parts?.[2] ?? 0);
  let total = Number(parts?.[3] ?? 0);
  // Checked before the first draw, so the dice limit also bounds the loop.
  const isWithinLimits =
    count <= limits.maxDiceCount &&
    sides <= limits.maxDiceSides &&
    Math.abs(total) <= limits.maxDiceModifierAbs;
  if (count < 1 || sides < 1 || !isWithinLimits) return { code: "MACRO_DICE_INVALID", name };
  for (let die = 0; die < count; die += 1) {
    const drawn = draw(sides);
    if (typeof drawn !== "number") return drawn;
    // Draws start at 0 and faces at 1. For "2d6+3", draws of 0 and 4 give 3 + 1 + 5 = 9.
    total += drawn + 1;
  }
  return String(total);
}

function formatIdleDuration({ idleDuration }: ContextSnapshot): string | null {
  if (idleDuration === undefined) return null;
  // The duration is in milliseconds: 3725000 becomes 3725 seconds and then "1h 2m 5s".
  const seconds = Math.floor(idleDuration / 1000);
  const parts = [
    `${Math.floor(seconds / 3600)}h`,
    `${Math.floor((seconds % 3600) / 60)}m`,
    `${seconds % 60}s`,
  ];
  // Parts that are zero are dropped, so 3600 seconds read "1h". When nothing is left, "0s" stands
  // in.
  return parts.filter((part) => !part.startsWith("0")).join(" ") || "0s";
}

/** The whole language. */
export const HANDLERS: ReadonlyMap<string, Handler> = new Map<string, Handler>([
  ["char", withoutArguments(({ char = "" }) => char)],
  ["user", withoutArguments(({ user = "" }) => user)],
  ["original", withoutArguments(({ original = "" }) => original)],
  ["random", choose],
  ["pick", choose],
  ["trim", withOneArgument((text) => text.trim())],
  ["uppercase", withOneArgument((text) => text.toUpperCase())],
  ["lowercase", withOneArgument((text) => text.toLowerCase())],
  ["roll", withOneArgument(roll)],
  ["idle_duration", withoutArguments(formatIdleDuration)],
  ...DATE_MACROS.map(
    (name) => [name, withoutArguments((context) => formatDateMacro(context, name))] as const,
  ),
]);

/** Why a handler had no value. */
export function missingValueProblem(name: string): MacroProblem {
  if (name === "idle_duration") return { code: "MACRO_CONTEXT_INVALID" };
  return {
    code: DATE_MACROS.some((known) => known === name) ? "MACRO_CONTEXT_INVALID" : "MACRO_ARGUMENT_INVALID",
    name,
  };
}
