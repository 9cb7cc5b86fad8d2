import type { GeneratedMediaKind } from "../../shared/generated-media/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import { inLanguage, type Terminal } from "../base/index.ts";
import type { OpenOrder } from "./open-order.ts";

/** What the agent wrote to standard input. `prompt` is the trimmed description, or the text to speak. */
export type MediaRequest = LooseRecord & { readonly prompt: string };

export interface AdapterContext extends Pick<Terminal, "env" | "now" | "pause"> {
  readonly kind: GeneratedMediaKind;
  logProgress(english: string, chinese: string): void;
  /** Every order goes this way: it is not sent again when an earlier run has left the same one open. */
  readonly placeOrder: OpenOrder["place"];
}

export interface InlineMedia {
  readonly data: Buffer;
  /** Without the dot. */
  readonly ext: string;
}

export interface AdapterResult {
  readonly taskId?: string;
  /** Addresses to fetch, `file:` addresses or absolute paths. */
  readonly urls?: readonly string[];
  readonly buffers?: readonly InlineMedia[];
  /** The service runs on this machine, so its answer may name files of this machine. */
  readonly isLocal?: boolean;
  /** The answer's whole body was the one file, whose name then has no counter. */
  readonly isSingle?: boolean;
}

export interface ProviderAdapter {
  readonly id: string;
  /** Whether the environment names its key or its address. */
  isConfigured(context: AdapterContext): boolean;
  /** Orders once, and waits for the result. */
  generate(request: MediaRequest, context: AdapterContext): Promise<AdapterResult>;
}

export const indented = (answer: unknown) => JSON.stringify(answer, null, 2);

/** For an answer that lacks what was ordered: only the answer itself can show why. */
export function unusableAnswer(context: AdapterContext, answer: unknown, english: string, chinese = english) {
  return new Error(`${inLanguage(context, english, chinese)}\n${indented(answer)}`);
}

export const isGiven = (value: unknown) => value !== undefined && value !== null;

/** Undefined, and so absent from a JSON body, when it was not given. Zero counts as given. */
export const numberIfGiven = (value: unknown) => (isGiven(value) ? Number(value) : undefined);

export const positiveOr = (value: unknown, fallback: number) =>
  Number(value) > 0 ? Number(value) : fallback;

export const inlinePngs = (texts: readonly string[]): InlineMedia[] =>
  texts.map((text) => ({ data: Buffer.from(text, "base64"), ext: "png" }));
