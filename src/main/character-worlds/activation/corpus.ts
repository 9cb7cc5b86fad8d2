import { numberOf, recordsOf, textOf } from "../../../shared/values/index.ts";
import type { WorldBookActivationLimits } from "../limits/index.ts";
import { codePointLength, firstCodePoints } from "../plain-data/index.ts";
import { DEFAULT_SCAN_DEPTH_MESSAGES, type ScanPolicy } from "../world-books/index.ts";
import { resolveActivationLimits } from "./budget.ts";
import { matchingCopy } from "./matching.ts";

export const MATCHING_SOURCE_NAMES = ["description", "personality", "scenario", "creatorNotes"] as const;
export type MatchingSourceName = (typeof MATCHING_SOURCE_NAMES)[number];

const MAX_PARTICIPANT_NAME_POINTS = 64;

/** One text that keys are matched against. No key matches across two units. */
export interface ScanUnit {
  readonly kind: "message" | "source" | "recursion";
  readonly scope: "chat" | "recursion" | MatchingSourceName;
  readonly seq: number | null;
  readonly insertable: boolean;
  /** Older than the scan depth: only a sweep for minimum activations reads it. */
  readonly extended: boolean;
  readonly text: string;
  /** The matching copies, with and without case. Those of a message begin with its participant frame. */
  readonly matchTextCs: string;
  readonly matchTextCi: string;
}

export interface ScanCorpus {
  /** Extended messages, primary messages, then matching sources. Messages stand oldest first. */
  readonly units: readonly ScanUnit[];
  readonly primaryMessageStart: number;
  readonly messageUnitCount: number;
  readonly stats: {
    readonly messagesProvided: number;
    readonly messagesIncluded: number;
    readonly primaryMessages: number;
    readonly extendedMessages: number;
    readonly sourcesIncluded: number;
    readonly corpusChars: number;
    /** Something that was given was cut or left out. */
    readonly truncated: boolean;
    /** The highest sequence number given, also of a message that was left out. */
    readonly sequenceNow: number;
  };
}

interface CorpusMessage {
  readonly seq: number;
  readonly role?: string;
  readonly speakerName?: string;
  readonly text?: string;
}

interface CorpusInput {
  readonly messages?: readonly CorpusMessage[];
  readonly matchingSources?: { readonly [Name in MatchingSourceName]?: string };
  readonly scanPolicy?: Partial<ScanPolicy>;
  readonly limits?: Partial<WorldBookActivationLimits>;
}

/** A value below 1 gives the default: lifting `minActivations` from 0 to 1 would switch off every book's recursion. */
function clampInt(value: unknown, fallback: number, maximum: number): number {
  const number = Math.floor(numberOf(value) ?? 0);
  return Math.min(number < 1 ? fallback : number, maximum);
}

const scanDepthOf = (policy: CorpusInput["scanPolicy"], { maxWindowMessages }: WorldBookActivationLimits) =>
  clampInt(policy?.scanDepthMessages, DEFAULT_SCAN_DEPTH_MESSAGES, maxWindowMessages);

/** How many of the newest messages the caller must fetch for this policy. */
export function resolveScanWindowMessages(
  policy: CorpusInput["scanPolicy"],
  overrides?: CorpusInput["limits"],
): number {
  const limits = resolveActivationLimits(overrides);
  const scanDepth = scanDepthOf(policy, limits);
  if (clampInt(policy?.minActivations, 0, Number.POSITIVE_INFINITY) === 0) return scanDepth;
  return Math.max(scanDepth, clampInt(policy?.maxDepthMessages, 0, limits.maxWindowMessages));
}

/** The bounded text of one turn. The newest messages are the first to get room, the matching sources the last. */
export function buildScanCorpus({
  messages: given,
  matchingSources,
  scanPolicy,
  limits: overrides,
}: CorpusInput): ScanCorpus {
  const limits = resolveActivationLimits(overrides);
  const messages = readMessages(given);
  const window = messages.slice(-resolveScanWindowMessages(scanPolicy, limits));
  const scanDepth = scanDepthOf(scanPolicy, limits);
  let truncated = window.length < messages.length;
  let corpusChars = 0;

  function admit(text: string): boolean {
    const total = corpusChars + codePointLength(text);
    if (total > limits.maxCorpusChars) truncated = true;
    else corpusChars = total;
    return total <= limits.maxCorpusChars;
  }

  const messageUnits = window
    .toReversed()
    .flatMap(({ seq, role, speakerName, text }, age): ScanUnit[] => {
      const framed =
        participantPrefix(role, scanPolicy?.includeParticipantNames === false ? "" : speakerName) + text;
      if (!admit(framed)) return [];
      return [
        {
          kind: "message",
          scope: "chat",
          seq,
          insertable: true,
          extended: age >= scanDepth,
          text,
          ...matchingCopies(framed),
        },
      ];
    })
    .reverse();
  const sourceUnits = MATCHING_SOURCE_NAMES.flatMap((name) => {
    const whole = textOf(matchingSources?.[name]);
    const text = firstCodePoints(whole, limits.maxSourceChars);
    truncated ||= text !== whole;
    return text && admit(text) ? [makeUnit(name, text)] : [];
  });

  const extendedMessages = messageUnits.filter(({ extended }) => extended).length;
  return {
    units: [...messageUnits, ...sourceUnits],
    primaryMessageStart: extendedMessages,
    messageUnitCount: messageUnits.length,
    stats: {
      messagesProvided: messages.length,
      messagesIncluded: messageUnits.length,
      primaryMessages: messageUnits.length - extendedMessages,
      extendedMessages,
      sourcesIncluded: sourceUnits.length,
      corpusChars,
      truncated,
      sequenceNow: messages.at(-1)?.seq ?? 0,
    },
  };
}

/** A unit that is no message: a matching source, or the content of an activated entry. */
export function makeUnit(scope: MatchingSourceName | "recursion", text: string): ScanUnit {
  const kind = scope === "recursion" ? "recursion" : "source";
  return { kind, scope, seq: null, insertable: false, extended: false, text, ...matchingCopies(text) };
}

function matchingCopies(text: string): Pick<ScanUnit, "matchTextCs" | "matchTextCi"> {
  return { matchTextCs: matchingCopy(text, true), matchTextCi: matchingCopy(text, false) };
}

function readMessages(messages: unknown): Required<CorpusMessage>[] {
  return recordsOf(messages)
    .map((message) => {
      const role = textOf(message.role) || "user";
      const speakerName = typeof message.speakerName === "string" ? message.speakerName : role;
      return { seq: Number(message.seq ?? Number.NaN), role, speakerName, text: textOf(message.text) };
    })
    .filter(({ seq }) => Number.isSafeInteger(seq) && seq >= 0)
    .sort((left, right) => left.seq - right.seq);
}

/** Lets a key that names a participant match what that participant says. */
function participantPrefix(role: string, speakerName: string): string {
  const name = sanitizeParticipantName(speakerName);
  return name ? `\u27e6${role}:${name}\u27e7 ` : `\u27e6${role}\u27e7 `;
}

/** Without the frame's brackets and invisible characters, so that a name cannot forge a frame. */
function sanitizeParticipantName(name: string): string {
  return firstCodePoints(
    name.replace(/[\u27e6\u27e7\p{Cc}\p{Cf}]/gu, "").trim(),
    MAX_PARTICIPANT_NAME_POINTS,
  );
}
