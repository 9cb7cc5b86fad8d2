import type { AuthoringKind } from "../../../shared/channels/index.ts";
import { CHARACTER_DRAFT_TOOL } from "../../../shared/turn/index.ts";
import { requestEdges, Vocabulary, vocabulariesOf } from "../../words/index.ts";
import requestWords from "./request-words.json" with { type: "json" };

/** What a message asks the agent to write into the library. */
export interface AuthoringIntent {
  readonly kind: AuthoringKind;
  /** The draft to revise. Without one, a new entry is made. */
  readonly targetReceiptId?: string;
}

/** How far after the verb the thing made may begin. */
const MAX_DESCRIPTION_LENGTH = 48;
const PHRASE_END = /$|[\n,.;:!?("“，。；：！？（「—]|-\s/;
const SENTENCE_END = /[\n.;:!?。；：！？]/;

const words = vocabulariesOf(requestWords);
const characterAsObject = new Vocabulary([
  [requestWords.character, [...requestWords.afterCharacter, PHRASE_END]],
]);

/**
 * By the words alone. A turn with this intent fails unless it saves a character, so the character must be the very
 * thing that is made. A request that is missed here is an ordinary turn, in which the agent has the tool all the same.
 */
export function inferCharacterAuthoringIntent(message: string): AuthoringIntent | null {
  const text = requestEdges(message.trim());
  if (!asksForCharacter(text) || words.document.occursIn(text) || words.notOfLibrary.occursIn(text))
    return null;
  return { kind: "character" };
}

function asksForCharacter(text: string): boolean {
  let rest = text;
  for (let verb = words.creation.firstIn(rest); verb; verb = words.creation.firstIn(rest)) {
    rest = rest.slice(verb.end);
    // Twice the length, so that the cut is never taken for the end of the phrase.
    const made = characterAsObject.firstIn(rest.slice(0, 2 * MAX_DESCRIPTION_LENGTH));
    if (!made || made.start > MAX_DESCRIPTION_LENGTH) continue;
    const between = rest.slice(0, made.start);
    if (!SENTENCE_END.test(between) && !words.otherObject.occursIn(between)) return true;
  }
  return false;
}

/** The user's words behind the steps that the agent must follow. */
export function buildCharacterAuthoringEngineText(
  text: string,
  { kind, targetReceiptId }: AuthoringIntent,
): string {
  const call = `You must call ${CHARACTER_DRAFT_TOOL} with`;
  return [
    "[TOVIX CHARACTER AUTHORING WORKFLOW]",
    `kind=${kind}`,
    `This is a persistent Character Worlds library ${targetReceiptId ? "refinement" : "creation"} request.`,
    targetReceiptId
      ? `${call} action=revise, kind=${kind}, and targetReceiptId=${targetReceiptId}.`
      : `${call} action=create and the exact kind above.`,
    "Design a complete, coherent canonical from the user's natural-language intent.",
    "Do not create a Markdown, text, JSON, or workspace file as a substitute for the library entity.",
    `Do not claim that creation or saving succeeded unless ${CHARACTER_DRAFT_TOOL} returns ok:true.`,
    "If validation fails, repair the canonical and retry. If one critical preference is truly missing, ask one focused question.",
    "After ok:true, explain the designed result naturally and tell the user it is available in the character library for review and selection.",
    "[/TOVIX CHARACTER AUTHORING WORKFLOW]",
    "",
    text,
  ].join("\n");
}
