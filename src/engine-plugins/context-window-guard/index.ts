import type { Plugin } from "@opencode-ai/plugin";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { failOpen } from "../fail-open.ts";
import { omitMiddle } from "../omit-middle.ts";
import { isOff, limitSetting } from "../settings.ts";
import { leaveOutOlderPictures } from "./older-pictures.ts";

const MARKER = "[tovix: content trimmed to fit the model context window]";
const SMALLEST_CAP = 2000;
const MAX_HALVINGS = 6;

/** A text of the history that can grow. */
interface Slot {
  readonly owner: LooseRecord;
  readonly key: string;
  /** As it came, so that each notice names its true length. */
  readonly text: string;
}

/**
 * Trims long texts of the history until the request fits, and leaves out older pictures. Else a history can be too large both
 * to run and to compact.
 */
export const ContextWindowGuardPlugin: Plugin = async () => {
  const partCap = limitSetting("TOVIX_CONTEXT_PART_MAX_CHARS", 48_000, 4000);
  const budget = limitSetting("TOVIX_CONTEXT_TOKEN_BUDGET", 110_000, 1000);
  return {
    "experimental.chat.messages.transform": failOpen((_input, { messages }) => {
      if (isOff("TOVIX_CONTEXT_GUARD")) return;
      leaveOutOlderPictures(messages);
      const slots = messages.flatMap(({ parts }) => parts.flatMap(stringSlots));
      // The user's messages hold attached documents, whose heads say how much of them is shown.
      const given = new Set<object>(
        messages.flatMap(({ info, parts }) => (info.role === "user" ? parts : [])),
      );
      const found = slots.filter(({ owner }) => !given.has(owner));
      trim(found, partCap);

      // The messages that the engine writes around a compaction are not the user's request.
      const request = messages.findLast(
        ({ info, parts }) =>
          info.role === "user" && parts.some((part) => part.type === "text" && !part.synthetic),
      );
      const spared = new Set<object>(request?.parts);
      const newest = slots.filter(({ owner }) => spared.has(owner));
      // What the model has just read it has not seen yet: with its middle cut out it would take a part for the whole.
      const lastStep = messages.findLast(({ info }) => info.role === "assistant")?.parts ?? [];
      const step = new Set<object>(lastStep.flatMap(stringSlots).map(({ owner }) => owner));
      const justRead = slots.filter(({ owner }) => step.has(owner));
      const history = slots.filter(({ owner }) => !spared.has(owner) && !step.has(owner));
      // No room that the rest makes would be enough for it.
      if (tokensOf(newest) > budget) trim(newest, partCap);
      for (const part of [history, justRead, newest])
        for (let halvings = 0; halvings <= MAX_HALVINGS && tokensOf(slots) > budget; halvings += 1)
          trim(part, Math.max(SMALLEST_CAP, Math.floor(partCap / 2 ** halvings)));
    }),
  };
};

function slotsIn(owner: LooseRecord, keys: readonly string[]): Slot[] {
  return keys.map((key) => ({ owner, key, text: textOf(owner[key]) })).filter(({ text }) => text);
}

function stringSlots(part: LooseRecord): Slot[] {
  if (part.type === "text" || part.type === "reasoning") return slotsIn(part, ["text"]);
  if (part.type !== "tool") return [];
  const state = fieldsOf(part.state);
  const input = fieldsOf(state.input);
  return [...slotsIn(state, ["output", "error"]), ...slotsIn(input, Object.keys(input))];
}

function trim(slots: readonly Slot[], cap: number): void {
  const notice = ({ length }: string) =>
    `${MARKER}: ${length} chars; middle omitted. Re-read the source file/tool result if you need the rest.`;
  for (const { owner, key, text } of slots) {
    if (text.length > cap) owner[key] = omitMiddle(text, cap, 200, () => notice(text));
  }
}

const tokensOf = (slots: readonly Slot[]) =>
  slots.reduce((sum, { owner, key }) => sum + estimateTokens(textOf(owner[key])), 0);

/** A character of Chinese, Japanese or Korean is about one token. */
function estimateTokens(text: string): number {
  let dense = 0;
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if ((unit >= 0x3040 && unit <= 0x9fff) || (unit >= 0xac00 && unit <= 0xd7a3)) dense += 1;
  }
  return Math.ceil(dense + (text.length - dense) * 0.28);
}
