/*
 * Turns a context of unknown shape into a frozen snapshot that macros can read, or refuses it as a
 * whole. The stored members are collected first, then their strings are measured, then each is
 * matched to a known field, and at last the date formatters are built. A null from one step ends
 * the chain, so a single bad member invalidates the context.
 */
import { types } from "node:util";
import type { MacroLimits } from "../limits/index.ts";
import { isBareRecord, isWellFormedUtf16, storedMember } from "../plain-data/index.ts";
import { buildFormatters, type DateFormatters, readInstant } from "./dates.ts";

const TEXT_FIELDS = ["char", "user", "original", "seed", "locale", "timeZone"] as const;
type TextFields = { [Name in (typeof TEXT_FIELDS)[number]]?: string };

/** `now`, `timeZone` and `locale` come together or not at all. */
export interface MacroContext extends Readonly<TextFields> {
  readonly now?: Date | number | string;
  /** Milliseconds. */
  readonly idleDuration?: number;
}

interface ContextFields extends TextFields {
  seed: string;
  now?: number;
  idleDuration?: number;
  formatters?: DateFormatters;
}
export type ContextSnapshot = Readonly<ContextFields>;

/** A checked copy of the caller's context, taken without running any code of it. Never throws. */
export function snapshotContext(
  context: unknown,
  limits: MacroLimits,
): { readonly ok: true; readonly value: ContextSnapshot } | { readonly ok: false } {
  try {
    const members = storedMembers(context ?? {});
    const fields = members && fitsLimits(members, limits) ? readFields(members) : null;
    const value = fields && withFormatters(fields);
    return value ? { ok: true, value: Object.freeze(value) } : { ok: false };
  } catch {
    // The locale data refuses a tag or a time zone by throwing. Each macro then reports the context as invalid.
    return { ok: false };
  }
}

type Members = readonly (readonly [string | symbol, unknown])[];

function storedMembers(context: unknown): Members | null {
  // The proxy test comes first because looking into a proxy would run its traps.
  if (types.isProxy(context) || !isBareRecord(context)) return null;
  const members: [string | symbol, unknown][] = [];
  // Symbol keys are listed too, so an unknown one cannot slip by unnoticed.
  for (const key of Reflect.ownKeys(context)) {
    const member = storedMember(context, key);
    if (!member) return null;
    // The type allows a field to be given as undefined, which means that it is absent.
    if (member.value !== undefined) members.push([key, member.value]);
  }
  return members;
}

function fitsLimits(members: Members, limits: MacroLimits): boolean {
  let total = 0;
  for (const [key, value] of members) {
    if (typeof value !== "string") continue;
    const bytes = Buffer.byteLength(value);
    total += bytes;
    // With the default limits a seed of 4097 bytes fails here, though another text of that size
    // would pass.
    if (bytes > (key === "seed" ? limits.maxSeedBytes : limits.maxContextStringBytes)) return false;
    if (total > limits.maxContextTotalBytes || !isWellFormedUtf16(value)) return false;
  }
  return true;
}

function readFields(members: Members): ContextFields | null {
  const fields: ContextFields = { seed: "" };
  for (const [key, value] of members) {
    const textField = TEXT_FIELDS.find((name) => name === key);
    // A bad `now` gives null and falls through to the refusal. The test below is against null
    // because instant 0 is valid.
    const instant = key === "now" ? readInstant(value) : null;
    if (textField && typeof value === "string") fields[textField] = value;
    else if (instant !== null) fields.now = instant;
    else if (
      key === "idleDuration" &&
      typeof value === "number" &&
      Number.isSafeInteger(value) &&
      value >= 0
    ) {
      fields.idleDuration = value;
    } else return null;
  }
  return fields;
}

function withFormatters(fields: ContextFields): ContextFields | null {
  const { now, locale, timeZone } = fields;
  if (now === undefined && locale === undefined && timeZone === undefined) return fields;
  // A `now` without a zone and a locale is refused, instead of borrowing the host's settings.
  if (now === undefined || locale === undefined || timeZone === undefined) return null;
  const formatters = buildFormatters(locale, timeZone);
  // Null here means that the locale is not supported as given, and it invalidates the whole
  // context.
  return formatters && { ...fields, formatters };
}
